#include "shell/rahmen/verteiler.h"

#include <gmock/gmock.h>

#include <future>
#include <iostream>
#include <latch>
#include <numeric>
#include <set>
#include <stdexcept>

#include "base/datei.h"
#include "base/grund.h"
#include "ohne_fenster.h"
#include "shell/konten/verbindenfehler.h"
#include "shell/rahmen/fassung.h"

namespace tamrek {
namespace {

struct Verteilung : testing::Test {
  OhneFenster plattform;
  base::Pool pool;
  AppState state;

  static std::string text(const Befehlsantwort& antwort) {
    if (antwort.grund == base::Grund::aufruf)
      return "falsch gerufen: " + base::Json::parse(antwort.json).value()["text"].text_or();
    return (antwort.gelungen ? "ok " : "err ") + antwort.json;
  }
  std::string rufen(Verteiler& verteiler, std::string_view name, std::string argumente = "{}",
                    std::string fenster = "main") {
    std::promise<std::string> antwort;
    verteiler.rufen(name, std::move(argumente), std::move(fenster),
                    [&](Befehlsantwort a) { antwort.set_value(text(a)); });
    return antwort.get_future().get();
  }
};

struct Anfrage {
  std::string query;
  std::optional<std::string> konto;
  uint32_t tage = 7;
  std::optional<int64_t> vonMs;
  FIELDS(query, konto, tage, vonMs)
  DEFAULTED(tage)
};

std::string suche(AppState&, const Anfrage& anfrage, bool an, std::span<const std::string> liste) {
  return anfrage.query + "|" + anfrage.konto.value_or("-") + "|" + std::to_string(anfrage.tage) + "|" +
         std::to_string(anfrage.vonMs.value_or(-1)) + "|" + (an ? "ja" : "nein") + "|" +
         std::to_string(liste.size());
}

TEST_F(Verteilung, ReadsTheArgumentsStrictlyAndInTheirOrder) {
  Verteiler verteiler(&state, plattform, pool, {befehl("suche", suche, "an", "liste")});
  const auto falsch = [](std::string key, std::string ursache) {
    return "falsch gerufen: invalid args `" + key + "` for command `suche`: " + ursache;
  };
  const std::string gut = R"({"query":"a","tage":0,"an":true,"liste":[])";
  const std::pair<std::string, std::string> faelle[] = {
      {gut + "}", "ok \"a|-|0|-1|ja|0\""},
      {gut + R"(,"konto":null,"vonMs":null,"fremd":{}})", "ok \"a|-|0|-1|ja|0\""},
      {gut + R"(,"konto":"","vonMs":253402214400000})", "ok \"a||0|253402214400000|ja|0\""},
      {gut + R"(,"vonMs":253436860800000})", "err \"Dieser Zeitpunkt ist ungültig.\""},
      {R"({"query":"a","tage":null,"an":true,"liste":[]})", "ok \"a|-|7|-1|ja|0\""},
      {"{}", falsch("query", "command suche missing required key query")},
      {"[1]", falsch("query", "command suche missing required key query")},
      {R"({"Query":"a"})", falsch("query", "command suche missing required key query")},
      {R"({"query":null})", falsch("query", "invalid type: null, expected a string")},
      {R"({"query":"a","konto":5,"tage":"x"})",
       falsch("konto", "invalid type: an integer, expected a string")},
      {R"({"query":"a","tage":4294967295,"an":1})",
       falsch("an", "invalid type: an integer, expected a boolean")},
      {R"({"query":"a","tage":4294967296})",
       falsch("tage", "invalid value: integer `4294967296`, out of range")},
      {R"({"query":"a","tage":-1})", falsch("tage", "invalid value: integer `-1`, out of range")},
      {R"({"query":"a","tage":7.5})",
       falsch("tage", "invalid type: a floating point number, expected an integer")},
      {R"({"query":"a","tage":0,"an":true,"liste":["a",1]})",
       falsch("liste", "invalid type: an integer, expected a string at 1")},
  };
  for (const auto& [argumente, erwartet] : faelle)
    EXPECT_EQ(rufen(verteiler, "suche", argumente), erwartet) << argumente;

  for (std::string kaputt : {"", "{", "{\"query\":\"\xff\"}", R"({"query":"\ud800"})", "{}{}"})
    EXPECT_TRUE(
        rufen(verteiler, "suche", kaputt).starts_with("falsch gerufen: invalid args for command `suche`: "))
        << kaputt;
  EXPECT_TRUE(rufen(verteiler, "suche", std::string(100'000, '[')).starts_with("falsch gerufen: "));
  EXPECT_EQ(rufen(verteiler, "suche",
                  R"({"tage":1,"an":false,"liste":[],"query":")" + std::string(12'000'000, 'x') + "\"}")
                .size(),
            12'000'000 + std::string_view("ok \"|-|1|-1|nein|0\"").size());
}

TEST_F(Verteilung, FindsCommandsByTheirExactName) {
  Verteiler verteiler(&state, plattform, pool, {befehl("suche", [] { return 1; })});
  for (std::string name : {"Suche", "suche ", "such", "diktat", "", "agent_aufbewahrung_einstellen_"})
    EXPECT_EQ(rufen(verteiler, name), "falsch gerufen: Command " + name + " not found");
  EXPECT_EQ(rufen(verteiler, "suche"), "ok 1");
}

TEST_F(Verteilung, AnswersWhatABodyReturnsOrThrows) {
  struct EigenerFehler {
    std::string text() const { return "Ablage: „x“"; }
  };
  const auto werfen = [] -> int { throw std::runtime_error("Platte voll"); };
  Verteiler verteiler(
      &state, plattform, pool,
      {
          befehl("klick_liest", [] {}),
          befehl("hinweis", [] { return std::optional<std::string>(); }),
          befehl("konten", [] { return std::expected<void, std::string>(); }),
          befehl("status", [] { return std::expected<int, std::string>(std::unexpected("Nein.")); }),
          befehl("senden",
                 [] { return std::expected<int, EigenerFehler>(std::unexpected(EigenerFehler())); }),
          befehl("konto_verbinden",
                 [] -> std::expected<int, VerbindenFehler> {
                   return std::unexpected(VerbindenFehler{"Freigabe fehlt.", "https://x"});
                 }),
          befehl("regeln", werfen).abriss("Die Regelabfrage ist abgerissen."),
          befehl("abwesenheit", werfen).abriss("Das Nachsehen brach ab: "),
          befehl("suche", [] { throw 5; }),
          befehl("freigabe_starten",
                 [] -> std::expected<int, VerbindenFehler> { throw std::runtime_error("Platte voll"); })
              .abriss("Die Freigabe brach ab: "),
      });
  const std::pair<const char*, const char*> faelle[] = {
      {"klick_liest", "ok null"},
      {"hinweis", "ok null"},
      {"konten", "ok null"},
      {"status", "err \"Nein.\""},
      {"senden", "err \"Ablage: „x“\""},
      {"konto_verbinden", R"(err {"text":"Freigabe fehlt.","freigabe":"https://x","grund":"sonst"})"},
      {"regeln", "err \"Die Regelabfrage ist abgerissen.\""},
      {"abwesenheit", "err \"Das Nachsehen brach ab: Platte voll\""},
      {"suche", "err \"Das ist unerwartet abgebrochen: unbekannte Ursache\""},
      {"freigabe_starten",
       R"(err {"text":"Die Freigabe brach ab: Platte voll","freigabe":null,"grund":"sonst"})"},
  };
  for (const auto& [name, erwartet] : faelle) EXPECT_EQ(rufen(verteiler, name), erwartet);
}

TEST_F(Verteilung, KeepsSynchronousCommandsInOrderAndLetsTheOthersOvertake) {
  std::vector<int> reihe, eigene;
  std::promise<void> weiter;
  const std::shared_future<void> gelassen(weiter.get_future());
  Verteiler verteiler(&state, plattform, pool,
                      {befehl(
                           "klick_liest_setzen", [&](int i) { reihe.push_back(i); }, "an"),
                       befehl("sync_now", [&] { gelassen.wait(); }).nebenher(),
                       befehl(
                           "plugin_gezeigt",
                           [&](int i) {
                             gelassen.wait();
                             eigene.push_back(i);
                           },
                           "plugins")
                           .fuer_sich(),
                       befehl("senden", [&] { weiter.set_value(); }).zu_ende()});
  constexpr int anzahl = 10'000;
  std::latch fertig(2 * anzahl + 2);
  const auto antworten = [&](const Befehlsantwort& antwort) {
    EXPECT_TRUE(antwort.gelungen);
    fertig.count_down();
  };
  verteiler.rufen("sync_now", "{}", "main", antworten);  // waits for a later call, as the next ones do
  for (int i = 0; i < anzahl; ++i)
    verteiler.rufen("plugin_gezeigt", "{\"plugins\":" + std::to_string(i) + "}", "main", antworten);
  for (int i = 0; i < anzahl; ++i)
    verteiler.rufen("klick_liest_setzen", "{\"an\":" + std::to_string(i) + "}", "main", antworten);
  verteiler.rufen("senden", "{}", "main", antworten);
  fertig.wait();

  std::vector<int> erwartet(anzahl);
  std::iota(erwartet.begin(), erwartet.end(), 0);
  EXPECT_EQ(reihe, erwartet);
  EXPECT_EQ(eigene, erwartet);
}

TEST_F(Verteilung, LetsAPageFollowACallAndEndIt) {
  std::promise<void> weiter;
  Verteiler verteiler(&state, plattform, pool, {befehl("assist", [&](Leitung& leitung) {
    leitung.zeigen("Gu");
    weiter.get_future().wait();
    leitung.zeigen("Guten");
    std::promise<void> aufgelegt;
    const std::stop_callback ende(leitung.stop(), [&] { aufgelegt.set_value(); });
    aufgelegt.get_future().wait();
    return 1;
  })});
  const auto hoeren = [&](uint64_t stand) {
    auto text = std::make_shared<std::promise<std::string>>();
    verteiler.leitung("a")->hoeren(stand, [text](std::string json) { text->set_value(std::move(json)); });
    return text->get_future();
  };
  EXPECT_EQ(verteiler.leitung("a"), nullptr);
  std::promise<std::string> antwort;
  verteiler.rufen(
      "assist", "{}", "main", [&](const Befehlsantwort& a) { antwort.set_value(text(a)); }, "a");
  EXPECT_EQ(hoeren(0).get(), R"({"stand":1,"text":"Gu"})");
  auto vergessen = hoeren(1), mehr = hoeren(1);
  EXPECT_EQ(vergessen.get(), "null");
  weiter.set_value();
  EXPECT_EQ(mehr.get(), R"({"stand":2,"text":"Guten"})");
  auto letztes = hoeren(2);
  verteiler.leitung("a")->auflegen();
  EXPECT_EQ(antwort.get_future().get(), "ok 1");
  EXPECT_EQ(letztes.get(), "null");
  EXPECT_EQ(verteiler.leitung("a"), nullptr);
}

TEST_F(Verteilung, EndsWhatAPageWaitedForWhenAnotherTakesItsPlace) {
  Verteiler verteiler(&state, plattform, pool, {befehl("assist", [](Leitung& leitung) {
                                                  std::promise<void> aufgelegt;
                                                  const std::stop_callback ende(
                                                      leitung.stop(), [&] { aufgelegt.set_value(); });
                                                  aufgelegt.get_future().wait();
                                                  return 1;
                                                }).nebenher()});
  std::promise<std::string> haupt, brief;
  const auto beginnen = [&](const char* fenster, std::promise<std::string>& antwort) {
    verteiler.rufen(
        "assist", "{}", fenster, [&](const Befehlsantwort& a) { antwort.set_value(text(a)); }, fenster);
  };
  beginnen("main", haupt);
  beginnen("brief", brief);
  verteiler.neue_seite("main");
  EXPECT_EQ(haupt.get_future().get(), "ok 1");
  EXPECT_FALSE(verteiler.leitung("brief")->stop().stop_requested());
  verteiler.neue_seite("brief");
  EXPECT_EQ(brief.get_future().get(), "ok 1");
}

TEST_F(Verteilung, AnswersWithoutAStateOnlyWhatNeedsNone) {
  Verteiler verteiler(nullptr, plattform, pool);
  EXPECT_EQ(rufen(verteiler, "fassung"), "ok \"" + std::string(fassung) + "\"");
  EXPECT_EQ(rufen(verteiler, "sync_stand"),
            "falsch gerufen: state not managed for field `state` on command `sync_stand`");
}

// A command that nothing in the user interface leads to is built for nobody.
TEST(Befehle, AreCalledByThePages) {
  constexpr auto andere = std::to_array<std::string_view>({
      "agent_entscheiden",       // the user answers in the chat
      "agent_merken",            // … and says there what to remember
      "assist_vorhanden",        // assist_marken says more
      "aufgabenordner_rang",     // the folders stand in the provider's order
      "dokument_zeigbar",        // the pages know it by the name
      "messages",                // they take what is new of it
      "nachricht_zurueckholen",  // undoing a deletion brings it back by itself
      "sync_stand",              // the pages wait for news instead
      "werkzeug_rechte",         // a plugin's rights stand in plugin_liste
  });
  std::set<std::string, std::less<>> gerufene;  // all that stands behind a dot, or is read in pieces
  for (const auto& datei : std::filesystem::recursive_directory_iterator(UI_SOURCE)) {
    if (!datei.path().extension().string().starts_with(".ts") || datei.path().filename() == "befehle.ts")
      continue;
    const std::string text = base::datei_lesen(datei.path()).value();
    for (const std::string_view davor : {".", "lies(\""})
      for (size_t i = text.find(davor); i != text.npos; i = text.find(davor, i)) {
        i += davor.size();
        gerufene.insert(text.substr(i, text.find_first_not_of("abcdefghijklmnopqrstuvwxyz_", i) - i));
      }
  }
  std::vector<std::string_view> ungerufen;
  for (const Befehl& befehl : alle_befehle())
    if (!gerufene.contains(befehl.name)) ungerufen.push_back(befehl.name);
  EXPECT_THAT(ungerufen, testing::UnorderedElementsAreArray(andere));
}

}  // namespace
}  // namespace tamrek
