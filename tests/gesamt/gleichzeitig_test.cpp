// A sync hangs for as long as the test runs. Whatever is not about syncing or accounts goes on as ever.
#include "gesamt/gesamt.h"
#include "store/store.h"

using base::Json;
using namespace std::chrono_literals;

namespace {

struct Gleichzeitig : Gesamt {};

TEST_F(Gleichzeitig, AHangingSyncHoldsUpNothingElse) {
  box.deliver("bernd@kunde.example", "Angebot", "Anbei der Preis.");
  box.deliver("bernd@kunde.example", "Weg damit", "Nichts weiter.");
  starten();
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  std::map<std::string, std::string> ids;
  const Json liste = programm->rufen("messages");
  for (size_t i = 0; i < liste.size(); ++i)
    ids[liste.at(i)["subject"].text_or()] = liste.at(i)["id"].text_or();

  ews.fault({.kind = server::Fault::Kind::delay, .match = "SyncFolderItems", .duration = 10min, .times = -1});
  const size_t vorher = ews.count("SyncFolderItems");
  const auto abgleich = programm->beginnen("sync_now");
  ASSERT_TRUE(bald([&] { return ews.count("SyncFolderItems") > vorher; }));

  // In their order: ANTWORT is what the command before answered.
  const std::pair<const char*, const char*> befehle[] = {
      {"status", "{}"},
      {"folders", "{}"},
      {"messages", "{}"},
      {"message", R"({"id":"MAIL"})"},
      {"suche", R"({"query":"Preis","bereich":"postfach"})"},
      {"gelesen", R"({"id":"MAIL","gelesen":true})"},
      {"loeschen", R"({"id":"WEG"})"},
      {"senden", R"({"an":["bernd@kunde.example"],"betreff":"Eilig","html":"<p>Hallo</p>"})"},
      {"entwurf_speichern", R"({"an":[],"betreff":"Entwurf","html":"<p>Hallo</p>"})"},
      {"postausgang_anstossen", "{}"},
      {"postausgang", "{}"},
      {"regeln", "{}"},
      {"kann_abwesenheit", "{}"},
      {"abwesenheit", "{}"},
      {"ordner_anlegen", R"({"name":"Projekte"})"},
      {"termin_speichern", R"({"titel":"Treffen","beginnMs":1893456000000,"endeMs":1893459600000,
                               "ganztaegig":false})"},
      {"termin_holen", R"({"id":"ANTWORT"})"},
      {"erinnerungen", "{}"},
      {"erinnerung_vorlauf", "{}"},
      {"kontakt_speichern", R"({"name":"Bernd","adressen":["bernd@kunde.example"],"telefone":[]})"},
      {"kontakt_entfernen", R"({"id":"ANTWORT"})"},
      {"aufgabe_merken", R"({"titel":"Angebot","erledigt":false})"},
      {"aufgabe_loeschen", R"({"id":"ANTWORT"})"},
      {"notiz_merken", R"({"titel":"Merken","text":"x"})"},
      {"notiz_loeschen", R"({"id":"ANTWORT"})"},
      {"termine", R"({"vonMs":1893450000000,"bisMs":1893460000000})"},
      {"trennen_verlust", "{}"},
  };
  std::string antwort;
  for (const auto& [befehl, vorlage] : befehle) {
    std::string argumente = vorlage;
    for (const auto& [platz, wert] :
         {std::pair("MAIL", ids["Angebot"]), {"WEG", ids["Weg damit"]}, {"ANTWORT", antwort}})
      if (const size_t hier = argumente.find(platz); hier != argumente.npos)
        argumente.replace(hier, std::string_view(platz).size(), wert);
    auto laufend = programm->beginnen(befehl, *Json::parse(argumente));
    ASSERT_EQ(laufend.wait_for(1min), std::future_status::ready) << befehl << " waits for the sync";
    const auto ergebnis = laufend.get();
    EXPECT_TRUE(ergebnis) << befehl << ": " << ergebnis.error().write();
    antwort = ergebnis ? ergebnis->text_or() : "";
  }
  EXPECT_TRUE(bald([&] { return site.sent().size() == 1 && box.count("drafts") == 1; }));
  EXPECT_TRUE(bald([&] { return box.count("inbox") == 1; }));
  EXPECT_EQ(abgleich.wait_for(0s), std::future_status::timeout) << "the sync did not hang";
  programm->abbrechen();
}

TEST_F(Gleichzeitig, WhatIsLookedAtNeverWaitsForAChangeThatHasToWait) {
  box.deliver("bernd@kunde.example", "Angebot", "Anbei der Preis.");
  starten();
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  const Json id = nachricht("Angebot")["id"];
  auto store = tamrek_store::Store::open(daten / "TAMREK" / "tamrek.db");
  ASSERT_TRUE(store);
  std::future<Programm::Antwort> aenderung;
  const auto geschrieben = store->gebuendelt([&]() -> tamrek_store::Result<void> {
    aenderung = programm->beginnen("gelesen", Json::object({{"id", id}, {"gelesen", true}}));
    for (int i = 0; i < 5; ++i) {
      std::this_thread::sleep_for(20ms);
      rufen("folders");
      rufen("messages");
      rufen("message", {{"id", id}});
    }
    EXPECT_EQ(aenderung.wait_for(0s), std::future_status::timeout) << "they waited with it";
    return {};
  });
  EXPECT_TRUE(geschrieben);
  aenderung.wait();
}

}  // namespace
