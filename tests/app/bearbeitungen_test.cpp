#include "app/bearbeitungen.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "base/datei.h"
#include "base/testordner.h"

using tamrek_app::Bearbeitungen;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
namespace fs = std::filesystem;

namespace {

struct ImEditor : testing::Test {
  ImEditor() { neuer_start(); }

  std::string beginnen(int64_t jetzt, const std::string& inhalt = "alt") {
    return tabelle->beginnen({.name = "Plan.docx", .art = "", .inhalt = inhalt}, {}, jetzt).value();
  }
  void neuer_start() {
    tabelle.emplace(ordner(), [] {});
  }
  fs::path ordner() const { return daten.pfad / "bearbeitungen"; }

  Testordner daten;
  std::optional<Bearbeitungen> tabelle;
};

std::string marke_geben(std::string* inhalt, Bearbeitungen::Dokument dokument) {
  *inhalt = dokument.inhalt;
  return "wl-1";
}

TEST_F(ImEditor, ASavedDocumentStaysUntilItIsSomewhereElse) {
  const std::string schluessel = beginnen(1);
  beginnen(2);
  ASSERT_TRUE(tabelle->ergebnis_ablegen(schluessel, "neu\nund mehr"));
  EXPECT_FALSE(tabelle->ergebnis_ablegen(schluessel, ""));
  neuer_start();
  ASSERT_THAT(tabelle->offene(), SizeIs(1));
  EXPECT_EQ(tabelle->quelle(schluessel)->inhalt, "neu\nund mehr");
  EXPECT_EQ(tabelle->stand(schluessel)->groesse, 12);

  // A message has it, but is given up, then lost, then sent.
  std::string angehaengt;
  const auto anhaengen = [&](Bearbeitungen::Dokument dokument) -> tamrek_app::Result<std::string> {
    return marke_geben(&angehaengt, std::move(dokument));
  };
  const auto voll = [](const auto&) -> tamrek_app::Result<std::string> {
    return std::unexpected(tamrek_app::ApiError::ablage("voll"));
  };
  EXPECT_FALSE(tabelle->abschliessen(schluessel, voll));
  EXPECT_EQ(tabelle->abschliessen(schluessel, anhaengen), "wl-1");
  EXPECT_EQ(angehaengt, "neu\nund mehr");
  EXPECT_THAT(tabelle->stand(schluessel).error().text(), HasSubstr("schon angehängt"));
  tabelle->verwerfen(schluessel);  // its window is closed
  tabelle->zurueckgeben("wl-1");
  EXPECT_THAT(tabelle->offene(), SizeIs(1));
  ASSERT_TRUE(tabelle->abschliessen(schluessel, anhaengen));
  neuer_start();
  ASSERT_TRUE(tabelle->abschliessen(schluessel, anhaengen));
  tabelle->versandt("wl-1");
  neuer_start();
  EXPECT_THAT(tabelle->offene(), IsEmpty());
}

TEST_F(ImEditor, WhatWasSavedAgainMeanwhileDoesNotCountAsPutAway) {
  const std::string schluessel = beginnen(1);
  ASSERT_TRUE(tabelle->ergebnis_ablegen(schluessel, "eins"));
  auto erste = tabelle->ergebnis(schluessel).value();
  ASSERT_TRUE(tabelle->ergebnis_ablegen(schluessel, "zwei"));
  tabelle->abgelegt(schluessel, std::move(erste), "/a");
  EXPECT_EQ(tabelle->offene().size(), 1);
  tabelle->abgelegt(schluessel, tabelle->ergebnis(schluessel).value(), "/a");
  EXPECT_THAT(tabelle->offene(), IsEmpty());
  EXPECT_EQ(tabelle->quelle(schluessel)->inhalt, "zwei");
  EXPECT_TRUE(fs::is_empty(ordner()));
}

TEST_F(ImEditor, OnlyUnchangedDocumentsGiveWay) {
  constexpr int64_t halber_tag = 12 * 3600 * 1000;
  const std::string geaendert = beginnen(0), alt = beginnen(0), erste = beginnen(1);
  ASSERT_TRUE(tabelle->ergebnis_ablegen(geaendert, "neu"));
  for (int i = 0; i < 63; ++i) beginnen(halber_tag);
  EXPECT_THAT(tabelle->stand(alt).error().text(), HasSubstr("länger als 12 Stunden"));
  EXPECT_TRUE(tabelle->stand(erste));
  beginnen(2);
  EXPECT_THAT(tabelle->stand(erste).error().text(), HasSubstr("mehr als 400 MB"));
  EXPECT_TRUE(tabelle->stand(geaendert));
  // What its window still held and saves now is kept.
  ASSERT_TRUE(tabelle->ergebnis_ablegen(alt, "spät"));
  EXPECT_EQ(tabelle->ergebnis(alt)->inhalt, "spät");
}

TEST_F(ImEditor, AFileThatAnotherProgramChangedIsNoticedOnceForEachChange) {
  const std::string schluessel =
      tabelle->beginnen({.name = "a", .art = "", .inhalt = "alt"}, {.pfad = "/a"}, 1).value();
  ASSERT_TRUE(tabelle->ergebnis_ablegen(schluessel, "neu"));
  neuer_start();
  EXPECT_FALSE(tabelle->fremd_geaendert(schluessel, "alt"));
  EXPECT_TRUE(tabelle->fremd_geaendert(schluessel, "fremd"));
  EXPECT_FALSE(tabelle->fremd_geaendert(schluessel, "fremd"));
  tabelle->abgelegt(schluessel, tabelle->ergebnis(schluessel).value(), "/a");
  EXPECT_FALSE(tabelle->fremd_geaendert(schluessel, "neu"));
}

TEST_F(ImEditor, WithoutRoomOnTheDiskADocumentLivesOnInMemory) {
  ASSERT_TRUE(base::datei_ersetzen(ordner(), "no folder can be made here"));
  const std::string schluessel = beginnen(0);
  ASSERT_TRUE(tabelle->ergebnis_ablegen(schluessel, "neu"));
  EXPECT_FALSE(tabelle->stand(schluessel)->gesichert);
  EXPECT_EQ(tabelle->ergebnis(schluessel)->inhalt, "neu");
  fs::remove(ordner());
  tabelle->nachsichern();
  neuer_start();
  EXPECT_EQ(tabelle->ergebnis(schluessel)->inhalt, "neu");
}

}  // namespace
