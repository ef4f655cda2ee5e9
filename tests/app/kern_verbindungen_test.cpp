#include "app/verbindungen.h"

#include "app/ablage.h"
#include "app/dto/konto.h"
#include "app/kein_konto.h"
#include "app/konto.h"
#include "kern_hilfen.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"

namespace tamrek_app {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using Art = tamrek_core::Postfachweg;

struct Verbindungen : testing::Test {
  Testordner daten;

  void merken(const std::string& konto, const std::map<std::string, std::string>& werte) {
    auto store = OK(store_oeffnen(daten.pfad));
    OK(ensure_account(store, konto, konto));
    for (const auto& [schluessel, wert] : werte) OK(set_konto_wert(store, konto, schluessel, wert));
  }
};

TEST_F(Verbindungen, AreReadByTheirKind) {
  EXPECT_EQ(OK(gemerkte_verbindung(daten.pfad)), std::nullopt);
  auto store = OK(store_oeffnen(daten.pfad));
  OK(tamrek_store::set_meta(store, "ms_konto", "  "));
  EXPECT_EQ(OK(gemerktes_konto(daten.pfad)), std::nullopt);
  OK(tamrek_store::set_meta(store, "ms_konto", anna));
  EXPECT_EQ(OK(gemerkte_verbindung(daten.pfad)), (Verbindung{.konto = anna}));
  merken(anna, {{"protokoll", "ews"}});
  EXPECT_EQ(gemerkte_verbindung(daten.pfad).error().text(),
            "Ablage: Zum gemerkten EWS-Postfach anna@firma.example fehlt die Serveradresse. Bitte neu "
            "verbinden.");
  merken(anna, {{"eas_server", "https://post"}});
  EXPECT_EQ(OK(gemerkte_verbindung(daten.pfad)), (Verbindung{Art::ews, anna, "https://post", anna, ""}));
  merken(anna, {{"protokoll", "eas"}});
  EXPECT_EQ(
      gemerkte_verbindung(daten.pfad).error().text(),
      "Ablage: Zum gemerkten ActiveSync-Postfach anna@firma.example fehlt die Geraetekennung. Bitte neu "
      "verbinden.");

  merken("eigen-ews@x", {{"protokoll", "ews"}, {"eas_server", "s"}, {"eas_benutzer", "b"}});
  merken("eigen-graph@x", {});
  merken("alt@x", {{"protokoll", "eas"}, {"eas_server", "s"}, {"eas_benutzer", "b"}});
  merken("team-ews@x",
         {{"protokoll", "ews-geteilt"}, {"eas_haupt", anna}, {"eas_server", "s"}, {"eas_benutzer", "b"}});
  merken("team-graph@x", {{"protokoll", "graph-geteilt"}, {"eas_haupt", anna}});
  merken("team-halb@x", {{"protokoll", "ews-geteilt"}, {"eas_haupt", anna}, {"eas_server", "s"}});
  merken("team-fremd@x", {{"protokoll", "graph-geteilt"}, {"eas_haupt", "eigen-graph@x"}});
  EXPECT_THAT(
      OK(geteilte_verbindungen(daten.pfad, anna)),
      ElementsAre(Verbindung{Art::ews, "team-ews@x", "s", "b", ""}, Verbindung{.konto = "team-graph@x"}));
  EXPECT_THAT(
      OK(weitere_eigene_verbindungen(daten.pfad, anna)),
      ElementsAre(Verbindung{Art::ews, "eigen-ews@x", "s", "b", ""}, Verbindung{.konto = "eigen-graph@x"}));

  merken("team-ews@x", {{"entzug_verdacht", "unlesbar"}});
  EXPECT_EQ(OK(entzug_zaehlen(daten.pfad, "team-ews@x")), 1u);
  EXPECT_EQ(OK(entzug_zaehlen(daten.pfad, "team-ews@x")), 2u);
  OK(entzug_verwerfen(daten.pfad, "team-ews@x"));
  EXPECT_EQ(OK(entzug_zaehlen(daten.pfad, "team-ews@x")), 1u);
}

// The program may end before anything else is known of them.
TEST_F(Verbindungen, NewAccountsAreWhatTheyAreFromTheBeginning) {
  OK(konto_eintragen(daten.pfad, anna, {Art::ews}, "s", "b", anna));
  OK(konto_eintragen(daten.pfad, "team@x", {Art::ews, true}, "s", "b", anna));
  OK(konto_eintragen(daten.pfad, "eva@x", {Art::graph}, "", "", "eva@x"));
  EXPECT_EQ(OK(gemerktes_konto(daten.pfad)), anna);
  const Verbindung eva{.konto = "eva@x"};
  const auto eigene = [&] { return OK(weitere_eigene_verbindungen(daten.pfad, "")); };
  EXPECT_THAT(eigene(), ElementsAre(Verbindung{Art::ews, anna, "s", "b", ""}, eva));
  EXPECT_THAT(OK(geteilte_verbindungen(daten.pfad, anna)),
              ElementsAre(Verbindung{Art::ews, "team@x", "s", "b", ""}));
  OK(konto_eintragen(daten.pfad, "eva@x", {Art::ews, true}, "s", "b", anna));
  EXPECT_THAT(eigene(), Contains(eva)) << "an account that is there stays what it is";
}

// Otherwise nobody would sync it any more as soon as another account is the main one again.
TEST_F(Verbindungen, ASharedMailboxCanBecomeOnesOwn) {
  merken(anna, {{"protokoll", "ews"}});
  merken("team@x", {{"protokoll", "ews-geteilt"}, {"eas_haupt", anna}});
  Api api = OK(Api::mit_backend(daten.pfad, std::make_unique<KeinKonto>(), "team@x", "team@x"));
  OK(api.ews_verbindung_merken("s", "b"));
  EXPECT_THAT(OK(geteilte_verbindungen(daten.pfad, anna)), IsEmpty());
  EXPECT_THAT(OK(weitere_eigene_verbindungen(daten.pfad, anna)),
              ElementsAre(Verbindung{Art::ews, "team@x", "s", "b", ""}));
}

TEST_F(Verbindungen, DisappearWithTheirAccount) {
  Api api = OK(Api::mit_backend(daten.pfad, std::make_unique<KeinKonto>(), anna, anna));
  const auto postfaecher = std::make_shared<Postfaecher>(daten.pfad);
  api.postfaecher_setzen(postfaecher);
  OK(api.konto_merken(anna));
  OK(api.set_aufbewahrung(30));
  OK(api.geteilt_anbinden("team@x", std::make_unique<KeinKonto>()));
  EXPECT_THAT(postfaecher->konten(), ElementsAre(anna, "team@x"));
  OK(api.geteilt_merken_fuer("team@x", {Art::ews, true}, "s", "b", "", anna));
  EXPECT_EQ(OK(aufbewahrung(api.store(), "team@x")), 30u);
  OK(api.set_aufbewahrung(7));
  EXPECT_EQ(OK(aufbewahrung(api.store(), "team@x")), 7u) << "shared mailboxes follow their account";
  EXPECT_EQ(api.geteilt_anbinden("team@x", std::make_unique<KeinKonto>()).error().text(),
            "Ablage: team@x ist bereits angebunden.");
  EXPECT_FALSE(api.geteilt_anbinden(anna, std::make_unique<KeinKonto>()));

  OK(upsert_message(api.store(), {.id = "m", .account = "team@x", .folder = "f"}));
  const auto schritt = [&](const Api::Schritt& tun) { return tun(api); };
  EXPECT_THAT(OK(api.konten_abmelden({"team@x"})), ElementsAre("team@x"));
  EXPECT_THAT(postfaecher->konten(), ElementsAre(anna));
  EXPECT_THAT(OK(geteilte_verbindungen(daten.pfad, anna)), IsEmpty());
  EXPECT_THAT(OK(api.konten()), ElementsAre(anna)) << "gone before anything is deleted";
  OK(Api::abgemeldete_loeschen(schritt));
  EXPECT_EQ(OK(message_count(api.store(), "team@x")), 0u);
  EXPECT_THAT(OK(api.konten_abmelden({anna})), ElementsAre(anna));
  EXPECT_EQ(OK(api.konto()), std::nullopt);
  // Connected again before all of it is gone.
  const auto verbinden = [&] {
    return kern_tauschen(api, daten.pfad, [&]() -> std::expected<Api, std::string> {
      auto neu = Api::mit_backend(daten.pfad, std::make_unique<KeinKonto>(), anna, anna);
      if (!neu) return std::unexpected(neu.error().text());
      return std::move(*neu);
    });
  };
  EXPECT_FALSE(verbinden());
  int gemeldet = 0;
  for (int i = 0; i < 2; ++i) OK(Api::platz_schaffen(schritt, anna, [&] { ++gemeldet; }));
  EXPECT_EQ(gemeldet, 1) << "only who has to wait is told so";
  EXPECT_TRUE(verbinden());
}

}  // namespace
}  // namespace tamrek_app
