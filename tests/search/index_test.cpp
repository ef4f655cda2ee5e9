#include "search/index.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "base/bytes.h"
#include "base/datei.h"
#include "base/testordner.h"
#include "search/bestand.h"
#include "search/queue.h"
#include "search/sprache.h"
#include "search/textpflege.h"
#include "search/vektorindex.h"
#include "store/kennungen.h"
#include "store/nachrichten.h"

namespace tamrek_search {
namespace {

using testing::HasSubstr;

Document mail(const std::string& id, const std::string& betreff = "Angebot") {
  return {"anna/" + id, "anna", betreff, "Sehr geehrte Frau Berg, anbei der Bericht.", "Bernd", 5, {}};
}

auto oeffnen(const std::filesystem::path& ordner) {
  std::filesystem::create_directories(ordner);
  return Volltext::open(ordner, IndexSettings().writer_heap);
}

TEST(Volltext, ReplacesRemovesAndCountsWhatIsCommitted) {
  const Testordner ordner;
  const std::string lang(2000, 'k');  // ids of some servers are longer than a term may be
  {
    auto index = oeffnen(ordner.pfad);
    ASSERT_TRUE(index) << index.error().text();
    for (const std::string& id : {std::string("1"), std::string("1"), std::string("2"), lang})
      ASSERT_TRUE(index->upsert(mail(id)));
    EXPECT_EQ(index->doc_count(), 0u);
    ASSERT_TRUE(index->commit());
    EXPECT_EQ(index->doc_count(), 3u);
    const auto zweiter = oeffnen(ordner.pfad);
    ASSERT_FALSE(zweiter);
    EXPECT_THAT(zweiter.error().text(), HasSubstr("Volltextindex: "));
  }
  auto index = oeffnen(ordner.pfad);
  ASSERT_TRUE(index) << index.error().text();
  ASSERT_TRUE(index->remove("anna/" + lang));
  ASSERT_TRUE(index->remove("anna/nie da"));
  ASSERT_TRUE(index->commit());
  EXPECT_EQ(index->doc_count(), 2u);
  ASSERT_TRUE(index->leeren());
  EXPECT_EQ(index->doc_count(), 0u);
}

// Most damage shows only when the index is used.
TEST(Volltext, DamagedIndexStartsAfresh) {
  for (const char* datei : {"iamglass", "docdata.glass"}) {
    const Testordner ordner;
    {
      auto index = oeffnen(ordner.pfad);
      ASSERT_TRUE(index);
      for (int i = 0; i < 1000; ++i) ASSERT_TRUE(index->upsert(mail(std::to_string(i))));
      ASSERT_TRUE(index->commit());
    }
    const auto pfad = ordner.pfad / datei;
    std::string inhalt = *base::datei_lesen(pfad);
    std::fill(inhalt.begin() + static_cast<ptrdiff_t>(inhalt.size() / 2), inhalt.end(), '\0');
    std::ofstream(pfad) << inhalt;
    auto index = oeffnen(ordner.pfad);
    ASSERT_TRUE(index) << datei << ": " << index.error().text();
    for (int i = 0; i < 1000; ++i) ASSERT_TRUE(index->upsert(mail(std::to_string(i)))) << datei;
    EXPECT_TRUE(index->commit()) << datei;
    EXPECT_GT(index->doc_count(), 0u) << datei;
  }
}

// The program may be ended while it makes its first index. Any of the files may be missing then, empty or cut
// off.
TEST(Volltext, HalfMadeIndexStartsAfresh) {
  namespace fs = std::filesystem;
  const Testordner fertig, ordner;
  { ASSERT_TRUE(oeffnen(fertig.pfad)); }
  size_t versuche = 0;
  for (const auto& datei : fs::directory_iterator(fertig.pfad))
    for (const int rest : {-1, 0, 1, 30}) {
      fs::remove_all(ordner.pfad);
      fs::copy(fertig.pfad, ordner.pfad);
      const fs::path diese = ordner.pfad / datei.path().filename();
      if (rest < 0)
        fs::remove(diese);
      else if (fs::file_size(diese) >= static_cast<uintmax_t>(rest))
        fs::resize_file(diese, static_cast<uintmax_t>(rest));
      auto index = oeffnen(ordner.pfad);
      ASSERT_TRUE(index) << diese << " " << rest << ": " << index.error().text();
      ASSERT_TRUE(index->upsert(mail("1"))) << diese << " " << rest;
      ASSERT_TRUE(index->commit()) << diese << " " << rest;
      ++versuche;
    }
  EXPECT_GE(versuche, 8u);
}

TEST(Sprache, CommonWordsDecide) {
  std::string viele;
  for (int i = 0; i < 400; ++i) viele += "der ";
  for (int i = 0; i < 1000; ++i) viele += "the ";
  const std::pair<std::string, lang::Sprache> faelle[] = {
      {"Dear customer, please find the report attached. Best regards", lang::Sprache::Englisch},
      {"Sehr geehrte Damen und Herren, anbei der Bericht", lang::Sprache::Deutsch},
      {"THE AND", lang::Sprache::Englisch},
      {"the Über", lang::Sprache::Deutsch},
      {"", lang::Sprache::Deutsch},
      {viele, lang::Sprache::Deutsch},
  };
  for (const auto& [text, sprache] : faelle) EXPECT_EQ(lang::detect(text), sprache) << text.substr(0, 60);
}

TEST(Demo, SameWordsSameVector) {
  auto einzeln = embed_text("");
  EXPECT_EQ(einzeln[0], 1.0f);
  EXPECT_EQ(embed_text("Grüße, GRÜSSE"), embed_text("grüße! grüsse"));
  EXPECT_EQ(embed_text("Angebot, angebot"), embed_text("ANGEBOT"));
}

std::vector<float> richtung(size_t achse, size_t breite = 64) {
  std::vector<float> vektor(breite, 0.01f);
  vektor[achse] = 1;
  return vektor;
}

bool gesichert(Vektorindex& index) {
  return index.sichern(true) && index.abwarten();
}

TEST(Vektoren, FindTheNearestAcrossRestarts) {
  const Testordner ordner;
  {
    Vektorindex index(ordner.pfad, IndexSettings{});
    EXPECT_EQ(index.stand().art, Vektorstand::Art::Neu);
    EXPECT_TRUE(index.suchen(richtung(1), 3)->empty());
    for (size_t i = 0; i < 3000; ++i)  // several times the room reserved at first
      ASSERT_TRUE(index.ablegen("anna/" + std::to_string(i), richtung(i % 64)));
    ASSERT_TRUE(index.ablegen("anna/7", richtung(8)));  // moves
    index.entfernen("anna/8");
    EXPECT_EQ(index.anzahl(), 2999u);
    EXPECT_EQ(index.ablegen("anna/9", richtung(1, 63)).error().text(),
              "Falsche Vektorlänge: erwartet 64, bekommen 63");
    EXPECT_EQ(index.sichern(false), false);
    EXPECT_EQ(index.sichern(true), true);
    EXPECT_EQ(index.sichern(true), false);
    ASSERT_TRUE(index.abwarten());
  }
  Vektorindex index(ordner.pfad, IndexSettings{});
  EXPECT_EQ(index.stand().art, Vektorstand::Art::Geladen);
  EXPECT_TRUE(index.hat("anna/7"));
  EXPECT_FALSE(index.hat("anna/8"));
  ASSERT_TRUE(index.ablegen("anna/neu", richtung(8)));
  auto treffer = index.suchen(richtung(8), 100);
  ASSERT_TRUE(treffer);
  std::set<std::string> nah;
  for (const Hit& hit : *treffer)
    if (hit.score > 0.99f) nah.insert(hit.key);
  EXPECT_TRUE(nah.contains("anna/7") && nah.contains("anna/neu") && nah.contains("anna/72"));
  EXPECT_FALSE(nah.contains("anna/8"));
  EXPECT_EQ(nah.size(), 48u);  // 47 from the start less one, and two
}

// To read the vectors of a large mailbox takes longer than the rest of the program's start.
TEST(Vektoren, FilesAreReadWhenTheyAreNeeded) {
  const Testordner ordner;
  {
    Vektorindex index(ordner.pfad, {});
    ASSERT_TRUE(index.ablegen("anna/1", richtung(1)) && gesichert(index));
  }
  const IndexSettings spaeter{.geduld = {}};
  {
    Vektorindex index(ordner.pfad, spaeter);
    EXPECT_FALSE(index.sichern(true));
    EXPECT_TRUE(index.abwarten());
    EXPECT_FALSE(index.geladen());
  }
  Vektorindex suchender(ordner.pfad, spaeter);
  EXPECT_EQ(suchender.suchen(richtung(1), 5)->size(), 1u);
  suchender.schliessen();
  Vektorindex aendernder(ordner.pfad, spaeter);
  aendernder.entfernen("anna/1");
  ASSERT_TRUE(gesichert(aendernder));
  EXPECT_EQ(aendernder.anzahl(), 0u);
  aendernder.schliessen();
  EXPECT_EQ(Vektorindex(ordner.pfad, {}).anzahl(), 0u);
}

// The library marks each place that a vector leaves, and without an unmarked one it looked for ever.
TEST(Vektoren, MailComesAndGoesAsLongAsTheProgramRuns) {
  Vektorindex index(std::nullopt, {});
  constexpr int da = 100;
  for (int i = 0; i < 20'000; ++i) {
    ASSERT_TRUE(index.ablegen("anna/" + std::to_string(i), richtung(static_cast<size_t>(i % 64))));
    if (i >= da) index.entfernen("anna/" + std::to_string(i - da));
  }
  ASSERT_TRUE(index.abwarten());
  EXPECT_EQ(index.anzahl(), da);
  EXPECT_FALSE(index.hat("anna/19899"));
  EXPECT_EQ(index.suchen(richtung(5), da)->size(), da);
}

// An index that is still busy with a folder stands for a library that doesn't come back.
TEST(Vektoren, NobodyWaitsForALibraryThatHangs) {
  const Testordner ordner;
  using namespace std::chrono_literals;
  std::filesystem::create_directories(ordner.pfad);
  auto haengt = std::make_unique<Vektorindex>(ordner.pfad, IndexSettings{});
  ASSERT_TRUE(haengt->ablegen("anna/alt", richtung(1)) && haengt->sichern(true));
  Vektorindex neuer(ordner.pfad, {.geduld = 1ms});
  EXPECT_FALSE(neuer.geladen());
  for (const char* key : {"anna/1", "anna/2"}) ASSERT_TRUE(neuer.ablegen(key, richtung(2)));
  neuer.entfernen("anna/2");
  EXPECT_EQ(neuer.anzahl(), 1u);
  EXPECT_FALSE(neuer.abwarten(1ms));

  haengt.reset();
  ASSERT_TRUE(neuer.abwarten());
  EXPECT_EQ(neuer.anzahl(), 2u);
  EXPECT_EQ(neuer.suchen(richtung(1), 5)->front().key, "anna/alt");
}

// An account was removed, for instance because the computer passes on to somebody else.
TEST(Konto, LeavesNoTraceInTheFiles) {
  const Testordner ordner;
  const auto datei = ordner.pfad / "tamrek.db";
  const std::vector<float> geheim(64, 1234.5f), bleibt(64, -2.0f);
  const auto spuren = [&](std::string_view was) {
    int anzahl = 0;
    for (const auto& eine : std::filesystem::directory_iterator(ordner.pfad / "index"))
      if (const auto inhalt = base::datei_lesen(eine.path())) anzahl += inhalt->contains(was);
    return anzahl;
  };
  const std::string_view vektor(reinterpret_cast<const char*>(geheim.data()), 64 * sizeof(float));
  std::filesystem::create_directories(ordner.pfad);
  auto store = tamrek_store::Store::open(datei);
  ASSERT_TRUE(store);
  for (const char* konto : {"weg", "weg@anderswo"})
    ASSERT_TRUE(upsert_message(
        *store, {.id = "1", .account = konto, .folder = "f", .subject = std::string("Geheim") + konto}));
  Vektorindex vektoren(ordner.pfad / "index", IndexSettings{});
  ASSERT_TRUE(vektoren.ablegen("weg/1", geheim) && vektoren.ablegen("weg@anderswo/1", bleibt) &&
              gesichert(vektoren));
  Textpflege text([&] { return tamrek_store::Store::open(datei); }, ordner.pfad / "index", {});
  const auto im_text = [&](uint64_t anzahl) {
    text.anstossen();
    for (int i = 0; i < 3000 && text.anzahl() != anzahl; ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return text.anzahl() == anzahl;
  };
  ASSERT_TRUE(im_text(2));
  ASSERT_GT(spuren(vektor), 0);
  ASSERT_GT(spuren("geheimweg"), 0);

  ASSERT_TRUE(austragen(*store, tamrek_store::Eintragsart::mail, "weg", "1"));
  auto weg = vektoren.konto_entfernen("weg");
  const auto geleert = text.leeren();
  ASSERT_TRUE(geleert) << geleert.error().text();
  ASSERT_TRUE(abgeholt(weg));
  EXPECT_EQ(spuren(vektor), 0);
  EXPECT_EQ(vektoren.anzahl(), 1u);
  EXPECT_EQ(vektoren.suchen(bleibt, 5)->size(), 1u);
  EXPECT_TRUE(im_text(1));
  EXPECT_EQ(spuren("weg/1"), 0);
}

// A sync that is over in a moment may come at any point.
TEST(Textpflege, WhateverIsInterruptedIsDoneNextTime) {
  for (int punkt = 0, fertig = 0; !fertig; ++punkt) {
    const Testordner ordner;
    auto store = tamrek_store::Store::open_in_memory();
    auto volltext = Volltext::open(ordner.pfad, IndexSettings{}.writer_heap);
    ASSERT_TRUE(store && volltext);
    for (const char* id : {"1", "2", "3"})
      ASSERT_TRUE(upsert_message(*store, {.id = id, .account = "anna", .folder = "f", .subject = "Brief"}));
    const auto nachziehen = [&](int stoerung) {
      int frage = 0;
      const auto ergebnis = textindex_nachziehen(
          *store, *volltext, [](const auto& arbeit) { arbeit(); }, [&] { return frage++ == stoerung; });
      EXPECT_TRUE(ergebnis);
      return ergebnis.value_or(true);
    };
    fertig = nachziehen(punkt);
    EXPECT_TRUE(nachziehen(-1));
    EXPECT_EQ(volltext->doc_count(), 3u) << punkt;
  }
}

// Others wait for the index, too, and must not get to hear of it instead.
TEST(Konto, WhoeverRemovesItHearsWhenThatFailed) {
  const Testordner ordner;
  Vektorindex vektoren(ordner.pfad, IndexSettings{});
  ASSERT_TRUE(vektoren.ablegen("weg/1", richtung(1)));
  std::filesystem::create_directories(ordner.pfad / "vektoren.journal" / "darin");
  auto weg = vektoren.konto_entfernen("weg");
  (void)vektoren.abwarten();
  EXPECT_FALSE(abgeholt(weg));
}

// Few removed ones are written over, for many the set is built anew.
TEST(Vektoren, RemovedOnesLeaveNoTracesAndOthersAreFoundMeanwhile) {
  const auto eigener = [](int i) {  // as long as no other one
    auto vektor = richtung(static_cast<size_t>(i));
    for (float& wert : vektor) wert *= 1 + static_cast<float>(i) / 100;
    return vektor;
  };
  for (const int weg : {3, 30}) {
    const Testordner ordner;
    std::filesystem::create_directories(ordner.pfad);
    auto bestand = Vektorbestand::neu(64, IndexSettings().scalar).value();
    for (int i = 0; i < weg; ++i) ASSERT_TRUE(bestand.ablegen("weg/" + std::to_string(i), eigener(i)));
    for (int i = 30; i < 60; ++i) ASSERT_TRUE(bestand.ablegen("da/" + std::to_string(i), eigener(i)));
    const auto finden = [&] {
      for (int i = 30; i < 60; ++i) {
        const auto hits = bestand.suchen(eigener(i), 1);
        EXPECT_TRUE(hits && hits->size() == 1 && hits->front().key == "da/" + std::to_string(i)) << i;
      }
      return true;
    };
    for (int i = 0; i < weg; ++i) bestand.entfernen("weg/" + std::to_string(i));
    int schritte = 0;
    EXPECT_FALSE(bestand.spuren_tilgen([&] { return ++schritte < 2; }));  // the program ends
    finden();
    EXPECT_TRUE(bestand.spuren_tilgen(finden));
    finden();
    ASSERT_TRUE(bestand.menge().save(ordner.pfad / "menge"));
    const std::string datei = *base::datei_lesen(ordner.pfad / "menge");
    for (int i = 0; i < 60; ++i) {
      const auto vektor = eigener(i);
      const std::string_view bytes(reinterpret_cast<const char*>(vektor.data()), 64 * sizeof(float));
      EXPECT_EQ(datei.contains(bytes), i >= 30) << i;
    }
  }
}

// The library takes bare pointers and believes its file.
TEST(Vektoren, UnusableFilesAreDroppedAndNeverRead) {
  const Testordner ordner;
  const auto vektoren = ordner.pfad / "vektoren.usearch",
             schluessel = ordner.pfad / "vektoren.schluessel.json";
  {
    Vektorindex index(ordner.pfad, IndexSettings{});
    ASSERT_TRUE(index.ablegen("anna/1", richtung(1)) && gesichert(index));
  }
  const std::string gut = *base::datei_lesen(vektoren), zuordnung = *base::datei_lesen(schluessel);
  std::string riesig = gut;
  riesig.replace(0, 4, "\xff\xff\xff\x7f");
  struct {
    std::string vektoren, schluessel;
    uint64_t breite;
    const char* grund;
  } faelle[] = {
      {gut, zuordnung, 128, "Vektoren unlesbar: "},
      {gut.substr(0, gut.size() / 2), zuordnung, 64, "Vektoren unlesbar: "},
      {"", zuordnung, 64, "Vektoren unlesbar: "},
      {riesig, zuordnung, 64, "Vektoren unlesbar: "},
      {std::string(5000, 'x'), zuordnung, 64, "Vektoren unlesbar: "},
      {gut, "[[0]]", 64, "Zuordnung unlesbar: "},
      {gut, zuordnung, 64, ""},
  };
  for (const auto& fall : faelle) {
    ASSERT_TRUE(base::datei_ersetzen(vektoren, fall.vektoren));
    ASSERT_TRUE(base::datei_ersetzen(schluessel, fall.schluessel));
    Vektorindex index(ordner.pfad, {.dimensions = fall.breite});
    EXPECT_THAT(index.stand().grund, testing::StartsWith(fall.grund));
    EXPECT_EQ(index.anzahl(), *fall.grund ? 0u : 1u);
    EXPECT_TRUE(index.ablegen("anna/1", richtung(1, fall.breite)));
    EXPECT_EQ(index.suchen(richtung(1, fall.breite), 5)->size(), 1u);
  }
  Vektorindex index(ordner.pfad, IndexSettings{});
  EXPECT_EQ(index.breite_setzen(64), false);
  EXPECT_EQ(index.breite_setzen(128), true);
  EXPECT_TRUE(index.abwarten());
  EXPECT_EQ(index.anzahl(), 0u);
  EXPECT_EQ(base::datei_lesen(schluessel), "[]");
  EXPECT_TRUE(index.ablegen("anna/1", richtung(1, 128)));
}

}  // namespace
}  // namespace tamrek_search
