// What the assistant remembers, and what of it a request to the model gets.
#include "mitarbeiter/gedaechtnis.h"

#include <gmock/gmock.h>

#include "app/anbindungen/konfiguration.h"
#include "mitarbeiter/kontext.h"

namespace tamrek::mitarbeiter {
namespace {

using base::Json;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

template <class T>
T ok(Ergebnis<T> ergebnis) {
  if (!ergebnis) throw std::runtime_error(ergebnis.error().text());
  if constexpr (!std::is_void_v<T>) return std::move(*ergebnis);
}

struct Gedaechtnis : testing::Test {
  std::filesystem::path ordner = [] {
    std::string vorlage = testing::TempDir() + "gedaechtnis.XXXXXX";
    return std::filesystem::path(mkdtemp(vorlage.data()));
  }();
  Speicher speicher = ok(Speicher::oeffnen(ordner));
  int64_t jetzt = 1'700'000'000'000;
  ~Gedaechtnis() override { std::filesystem::remove_all(ordner); }

  // A message of the user with the job that answers it.
  Analyseherkunft gesagt(const std::string& text) {
    ok(speicher.chat_kontext(text, {}, jetzt));
    return {.nachricht = ok(speicher.verlauf(1)).at(0).id,
            .arbeit = speicher.db().one<int64_t>("SELECT max(id) FROM arbeit").value(),
            .revision = ok(speicher.gedaechtnis_revision()),
            .modell = "m"};
  }
  std::string lernen(const Analyseherkunft& herkunft, ThemenAnalyse analyse) {
    const auto ergebnis = analyse_speichern(speicher, herkunft, analyse, jetzt);
    return ergebnis ? "" : ergebnis.error().text();
  }
  std::string budget(const std::string& wert, double sicherheit = 0.9) {
    const std::string satz = "Das Budget ist " + wert;
    return lernen(gesagt(satz),
                  {{{"Atlas", 0.9}}, {{"atlas", "Atlas/Budget", satz, satz, 0, sicherheit, "neu"}}});
  }

  tamrek_agent::JsonRequest anfrage(const std::string& frage, KontextEinstellungen grenzen = {},
                                    std::optional<int64_t> bis = {}) {
    return ok(zusammenstellen(speicher, grenzen,
                              {.system = "s", .schema = Json(), .max_tokens = grenzen.antwortToken},
                              Json::object({{"art", "chat"}, {"nutzerauftrag", frage}}), bis));
  }
  static Json gezeigt(const tamrek_agent::JsonRequest& anfrage) { return Json::parse(anfrage.user).value(); }
};

TEST_F(Gedaechtnis, keeps_a_contradiction_open_instead_of_overwriting) {
  EXPECT_EQ(budget("10 Euro"), "");
  EXPECT_EQ(budget("10 Euro"), "");  // nothing new
  ASSERT_THAT(ok(fakten(speicher)), SizeIs(1));
  EXPECT_EQ(budget("20 Euro"), "");
  EXPECT_EQ(budget("20 Euro"), "");
  EXPECT_EQ(budget("30 Euro", 0.79), "");  // not sure enough
  const auto alle = ok(fakten(speicher));
  ASSERT_THAT(alle, SizeIs(2));
  EXPECT_EQ(alle[0].text, "Das Budget ist 20 Euro");
  EXPECT_TRUE(alle[0].widerspruch && alle[1].widerspruch);
  EXPECT_EQ(alle[0].aktuell, alle[1].version);
  EXPECT_EQ(alle[0].pflege.zustand, "gegenbehauptung");
  EXPECT_EQ(alle[1].pflege.zustand, "aus_chat");
  EXPECT_EQ(ok(faeden(speicher)).at(0).nachrichten, 5);
}

TEST_F(Gedaechtnis, takes_only_what_the_user_has_said) {
  const ThemenVorschlag thema{"Atlas", 0.8};
  const auto fakt = [](std::string zitat, int64_t bestehend = 0, std::string im_thema = "Atlas") {
    return FaktVorschlag{std::move(im_thema), "k", "Text", std::move(zitat), bestehend, 0.9, ""};
  };
  const auto falsch = [&](ThemenAnalyse analyse) {
    return lernen(gesagt("Alles bleibt."), std::move(analyse));
  };
  EXPECT_EQ(falsch({{thema}, {fakt("alles bleibt")}}), "Erinnerung ohne gültigen Originalbeleg.");
  EXPECT_EQ(falsch({{thema}, {fakt("Alles", 0, "Anderes")}}), "Erinnerung ohne sicheres Thema.");
  EXPECT_EQ(falsch({{thema}, {fakt("Alles", 7)}}),
            "Erinnerungsverweis liegt außerhalb der geprüften Auswahl.");
  EXPECT_EQ(falsch({{{"Atlas", 1.5}}, {}}), "Ungültige Themenzuordnung.");
  EXPECT_EQ(falsch({std::vector(5, thema), {}}), "Zu viele Themen oder Erinnerungen in einer Analyse.");
  EXPECT_THAT(ok(faeden(speicher)), SizeIs(0));  // one fault rejects all of it

  auto herkunft = gesagt("Neu.");
  ok(speicher.revision_erhoehen(jetzt));
  EXPECT_THAT(lernen(herkunft, {{thema}, {}}), HasSubstr("Analyse verworfen"));
  herkunft = gesagt("Neu.");
  ok(speicher.abbrechen(jetzt));
  EXPECT_THAT(lernen(herkunft, {{thema}, {}}), HasSubstr("Analyse verworfen"));
}

TEST_F(Gedaechtnis, follows_merged_threads_and_topics) {
  budget("10 Euro");
  auto& db = speicher.db();
  const int64_t faden = ok(faeden(speicher)).at(0).id;
  db.run("INSERT INTO gedaechtnis_faden_alias VALUES(90,91),(91,?),(80,81),(81,80)", faden).value();
  EXPECT_EQ(ok(faden_ziel(speicher, 90)), faden);
  EXPECT_EQ(faden_ziel(speicher, 80).error().text(), "Ungültige Themenverknüpfung.");

  const int64_t neues = ok(speicher.gespraech_neu("Bau", jetzt));
  speicher.gespraech = neues;
  EXPECT_THAT(ok(fakten(speicher)), SizeIs(0));
  ok(speicher.auftrag("chat", Json::object(), jetzt));
  EXPECT_THAT(thema_verbinden(speicher, 1, jetzt).error().text(), HasSubstr("laufende Aufträge"));
  ok(speicher.abbrechen(jetzt));
  ok(thema_verbinden(speicher, 1, jetzt));
  EXPECT_THAT(ok(fakten(speicher)), SizeIs(1));
}

TEST_F(Gedaechtnis, knows_when_a_fact_needs_another_look) {
  budget("10 Euro");
  const Fakt fakt = ok(fakten(speicher)).at(0);
  const auto zustand = [&](const std::string& spalten, const std::string& werte) {
    speicher.db()
        .script("DELETE FROM gedaechtnis_pflege; INSERT INTO gedaechtnis_pflege(erinnerung," + spalten +
                ") VALUES(" + std::to_string(fakt.erinnerung) + "," + werte + ")")
        .value();
    return ok(pflege_info(speicher, fakt.erinnerung, fakt.version, jetzt)).zustand;
  };
  EXPECT_EQ(zustand("gueltig_bis", std::to_string(jetzt)), "abgelaufen");
  EXPECT_EQ(zustand("gueltig_bis", std::to_string(jetzt + 1)), "aus_chat");
  EXPECT_EQ(zustand("referenz", "'{}'"), "aus_chat");

  using namespace tamrek_app::anbindungen;
  const Verbindung crm{.kennung = "crm",
                       .name = "CRM",
                       .basisUrl = "https://crm.example",
                       .aktiv = true,
                       .werkzeuge = {{.kennung = "kunde",
                                      .beschreibung = "Kunde",
                                      .aktiv = true,
                                      .wirkung = Wirkung::lesen,
                                      .pfad = "kunde"}}};
  ASSERT_TRUE((Konfiguration{.verbindungen = {crm}}.speichern(ordner)));
  const std::string stand = Konfiguration::laden(ordner)->verbindungen.at(0).stand();
  const auto bestaetigt = [&](int64_t wann, const std::string& wobei) {
    return zustand("referenz,status,version,geprueft,intervall,stand",
                   "'" + base::to_json(Fachreferenz{.anbindung = "crm", .werkzeug = "kunde"}) +
                       "','bestaetigt'," + std::to_string(fakt.version) + "," + std::to_string(wann) +
                       ",1,'" + wobei + "'");
  };
  EXPECT_EQ(bestaetigt(jetzt - 86'399'999, stand), "feld_bestaetigt");
  EXPECT_EQ(bestaetigt(jetzt - 86'400'000, stand), "pruefen");
  EXPECT_EQ(bestaetigt(jetzt, "eine andere"), "pruefen");
}

// ---- the request

TEST_F(Gedaechtnis, gives_the_model_whole_rounds_from_the_newest_back) {
  for (int i = 0; i < 40; ++i) {
    ok(speicher.nachricht("nutzer", "Frage " + std::to_string(i), jetzt));
    ok(speicher.nachricht("assistent", std::string(3'000, 'x'), jetzt));
    ok(speicher.nachricht("freigabe", "{}", jetzt));
  }
  const KontextEinstellungen klein{.fensterToken = 30'000, .antwortToken = 2'000, .erinnerungToken = 1'000};
  const auto fertig = anfrage("Und?", klein);
  const Json verlauf = gezeigt(fertig)["verlauf"];
  EXPECT_EQ(verlauf.at(0)["rolle"], Json("nutzer"));
  EXPECT_EQ(verlauf.at(verlauf.size() - 2)["text"], Json("Frage 39"));
  EXPECT_EQ(gezeigt(fertig)["archivierteNachrichten"], Json(uint64_t{80 - verlauf.size()}));
  EXPECT_GT(verlauf.size(), 20u);
  EXPECT_LE(request_token(fertig), 30'000u * 85 / 100 - 2'000);
  const Json stand = Json::parse(*ok(speicher.meta("kontextStand:1"))).value();
  EXPECT_EQ(stand["genutzt"], Json(uint64_t{request_token(fertig)}));

  EXPECT_THAT(zusammenstellen(speicher, klein, {.system = std::string(80'000, 'x'), .max_tokens = 2'000},
                              Json::object(), {})
                  .error()
                  .text(),
              HasSubstr("Nichts wurde abgeschnitten."));
}

TEST_F(Gedaechtnis, leaves_out_what_later_jobs_have_said) {
  const auto erste = gesagt("Erstens"), zweite = gesagt("Zweitens");
  ok(speicher.antworten(erste.arbeit, "Antwort eins", jetzt));
  ok(speicher.antworten(zweite.arbeit, "Antwort zwei", jetzt));
  const auto texte = [&](int64_t bis) {
    std::vector<std::string> alle;
    for (const auto& jede : ok(kontext_nachrichten(speicher, bis))) alle.push_back(jede.text);
    return alle;
  };
  EXPECT_THAT(texte(erste.nachricht), ElementsAre("Erstens"));
  EXPECT_THAT(texte(zweite.nachricht), ElementsAre("Erstens", "Zweitens", "Antwort eins"));
}

TEST_F(Gedaechtnis, puts_pinned_facts_first_and_finds_the_rest_by_words) {
  ok(speicher.merken("regel", "Kurz fassen", "Nutzer", jetzt));
  ok(speicher.merken("erinnerung", "Mag Tee", "Nutzer", jetzt));
  for (const char* was : {"Kran", "Halle", "Tor"}) {
    const std::string satz = std::string(was) + " ist bestellt";
    lernen(gesagt(satz), {{{was, 0.9}}, {{was, was, satz, satz, 0, 0.9, ""}}});
  }
  const auto erste = [&] {
    return gezeigt(anfrage("Wo bleibt der Kran?"))["gedaechtnis"].at(0)["aussagen"].at(0)["thema"];
  };
  EXPECT_EQ(erste(), Json("Kran"));
  speicher.db().run("INSERT INTO gedaechtnis_pflege(erinnerung,wichtig) VALUES(2,1)").value();
  EXPECT_EQ(erste(), Json("Halle"));
  const Json alles = gezeigt(anfrage("Kran"));
  EXPECT_EQ(alles["regeln"].at(0)["text"], Json("Kurz fassen"));
  EXPECT_EQ(alles["gedaechtnis"].at(3)["text"], Json("Mag Tee"));
  const Json gefunden = ok(gedaechtnis_suchen(speicher, "Ist der \"Kran\" OR da?"));
  EXPECT_EQ(gefunden["originale"].at(0)["auszug"], Json("Kran ist bestellt"));
  EXPECT_EQ(gefunden["erinnerungen"].at(0)["schluessel"], Json("kran"));
}

TEST_F(Gedaechtnis, puts_long_results_into_the_archive_and_reads_them_by_pages) {
  const std::string lang(2'999, 'x');
  const Json schritte =
      Json::list({Json::object({{"ergebnis", lang + "äüö"}}), Json::object({{"ergebnis", lang}})});
  const Json kurz = ok(dialog(speicher, 1, schritte));
  EXPECT_EQ(kurz.at(1), schritte.at(1));  // the last one stays
  const Json objekt = kurz.at(0)["archivObjekt"];
  EXPECT_EQ(ok(dialog(speicher, 1, schritte)).at(0)["archivObjekt"], objekt);

  const auto lesen = [&](std::initializer_list<Json::Member> was) {
    const auto ergebnis = gedaechtnis_lesen(speicher, Json::object(was));
    return ergebnis ? *ergebnis : Json(ergebnis.error().text());
  };
  const Json seite = lesen({{"objekt", objekt}});
  EXPECT_EQ(seite["weiterAb"], Json(3'000));
  EXPECT_EQ(lesen({{"objekt", objekt}, {"start", 3'000}})["text"], Json("xxxxxxxxxxxxäüö\"}"));
  EXPECT_EQ(lesen({{"objekt", objekt}, {"start", std::numeric_limits<uint64_t>::max()}})["weiterAb"], Json());
  EXPECT_THAT(lesen({}).text_or(), HasSubstr("Genau eine"));
  speicher.gespraech = ok(speicher.gespraech_neu("Anderes", jetzt));
  EXPECT_THAT(lesen({{"objekt", objekt}}).text_or(), HasSubstr("gehört nicht zu diesem Thema"));
}

}  // namespace
}  // namespace tamrek::mitarbeiter
