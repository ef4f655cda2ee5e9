// The spam filter's client against a simulated server, with a real keychain.
#include "app/sperrwerk/sperrwerk.h"

#include <gmock/gmock.h>

#include <future>

#include "app/dto/mail.h"
#include "auth/schluesselbund.h"
#include "server/server.h"
#include "server/text.h"

namespace tamrek_app::sperrwerk {
namespace {

using base::Json;
using testing::HasSubstr;
using testing::Not;
using Kind = server::Fault::Kind;

constexpr int64_t tag = 86'400;

template <class T>
std::string klage(const base::Result<T>& ergebnis) {
  return ergebnis ? "" : ergebnis.error();
}

tamrek_auth::schluesselbund::Eintrag eintrag(const char* dienst = "QXV Vemra Sperrwerk") {
  return tamrek_auth::schluesselbund::eintrag(dienst, "connection").value();
}

struct Spamfilter : testing::Test {
  Spamfilter() { (void)eintrag().loeschen(); }
  ~Spamfilter() override {
    for (auto& jeder : besuche) jeder.wait();
  }

  // What a browser does with the address: the server sends it back to the program.
  void besuchen(const std::string& adresse) {
    besuche.push_back(std::async(std::launch::async, [this, adresse] {
      const auto zurueck = browser.send({.url = adresse});
      if (zurueck) (void)browser.send({.url = std::string(zurueck->header("Location").value_or(""))});
    }));
  }
  // The program after a restart has a new one.
  std::unique_ptr<Sperrwerk> programm() {
    return std::make_unique<Sperrwerk>(
        [this](const std::string& adresse) -> tamrek_auth::Result<void> {
          besuchen(adresse);
          return {};
        },
        base::http::Options{.ca_files = {server::ca_file()}},
        [this] { return tamrek::now_ms() + vorgestellt_s * 1000; });
  }
  uint64_t angemeldet() {
    const auto seite = filter->anmelden(relais.url());
    EXPECT_EQ(klage(seite), "");
    return seite ? seite->operator[]("verbindung").uint64().value() : 0;
  }
  std::string gespeichert() { return eintrag().lesen().value().value_or(""); }

  int64_t vorgestellt_s = 0;  // of the program's clock
  server::Site site;
  server::Mailbox& box = site.add_mailbox("anna@firma.example", "Anna Berg", "geheim");
  std::shared_ptr<server::Relay> dienst = std::make_shared<server::Relay>(site, box.address);
  server::HttpServer relais{dienst, /*tls=*/true};
  base::http::Client browser{{.ca_files = {server::ca_file()}}};
  std::vector<std::future<void>> besuche;
  std::unique_ptr<Sperrwerk> filter = programm();
};

TEST(Serveradresse, IsTheBareAddressOfAServerWithTls) {
  EXPECT_EQ(basis(" HTTPS://Filter.Firma.example ").value(), "https://filter.firma.example/");
  EXPECT_EQ(basis("https://filter.firma.example:8443/").value(), "https://filter.firma.example:8443/");
  for (const char* adresse :
       {"http://f.example", "https://f.example/portal", "https://anna@f.example", "https://:x@f.example",
        "https://f.example/?a=1", "https://f.example/#a", "ftp://f.example"})
    EXPECT_THAT(klage(basis(adresse)), HasSubstr("ohne Pfad")) << adresse;
  for (const char* adresse : {"", "f.example", "https://", "https://a b"})
    EXPECT_EQ(klage(basis(adresse)), "Ungültige Serveradresse.") << adresse;
}

TEST_F(Spamfilter, SignsInListsAndActsOnHeldMail) {
  const Json erste = filter->anmelden(relais.url()).value();
  EXPECT_EQ(erste["server"], Json(relais.url() + "/"));
  EXPECT_EQ(erste["data"].size(), 50u);
  EXPECT_TRUE(erste["confirmation_expires_at"].text());
  const auto nummer = erste["verbindung"].uint64();
  const uint64_t id = erste["data"].at(0)["id"].uint64().value();

  EXPECT_EQ(klage(filter->ausfuehren(Aktion::freigeben, nummer, id)), "");
  EXPECT_EQ(box.items("inbox").at(0).subject, "Rechnung 2291 mit Makros");
  EXPECT_THAT(klage(filter->ausfuehren(Aktion::freigeben, nummer, id)), HasSubstr("nicht mehr verfügbar"));
  EXPECT_EQ(klage(filter->ausfuehren(Aktion::absender_blockieren, nummer, id - 4)),
            "Der Absender lässt sich nicht eindeutig bestimmen.");
  EXPECT_EQ(filter->liste(2)->operator[]("data").size(), 12u);

  // What was listed through another connection may mean other mail.
  relais.clear_log();
  ASSERT_NE(angemeldet(), *nummer);
  EXPECT_THAT(klage(filter->ausfuehren(Aktion::spam_melden, nummer, id - 1)), HasSubstr("gewechselt"));
  EXPECT_THAT(klage(filter->ausfuehren(Aktion::spam_melden, {}, id - 1)), HasSubstr("gewechselt"));
  EXPECT_EQ(relais.count("report-spam"), 0u);
  EXPECT_EQ(dienst->sign_ins(), 1u) << "the former sign-in is revoked";
}

TEST_F(Spamfilter, StaysConnectedForThirtyDays) {
  const uint64_t nummer = angemeldet();
  vorgestellt_s = 3600 - 61 - 5;
  relais.clear_log();
  EXPECT_EQ(klage(filter->liste(1)), "");
  EXPECT_EQ(relais.count("token"), 0u);
  vorgestellt_s = 3600 - 59;
  EXPECT_EQ(filter->liste(1)->operator[]("verbindung"), Json(nummer)) << "lists stay usable";
  EXPECT_EQ(relais.count("token"), 1u);

  filter = programm();
  EXPECT_EQ(klage(filter->liste(1)), "") << "after a restart";
  filter = programm();
  vorgestellt_s = 30 * tag + 1;
  EXPECT_THAT(klage(filter->liste(1)), HasSubstr("nach 30 Tagen erneut bestätigen"));
  vorgestellt_s = 0;
  EXPECT_EQ(klage(filter->trennen()), "");
  EXPECT_EQ(dienst->sign_ins(), 0u);
  EXPECT_THAT(klage(filter->liste(1)), HasSubstr("mit Sperrwerk verbinden"));
}

TEST_F(Spamfilter, CanAlwaysBeConnectedAnew) {
  angemeldet();
  dienst->revoke_all();
  filter = programm();
  EXPECT_THAT(klage(filter->liste(1)), HasSubstr("widerrufen"));
  angemeldet();  // although the former one can't be revoked any more

  for (const char* unbrauchbar :
       {"{", R"({"server":"http://alt.example/","refresh":"x","until":"2026-01-01T00:00:00Z"})",
        R"({"server":"https://127.0.0.1:1/","refresh":"x","until":"2020-01-01T00:00:00Z"})"}) {
    ASSERT_TRUE(eintrag().setzen(unbrauchbar));
    filter = programm();
    EXPECT_NE(klage(filter->liste(1)), "");
    angemeldet();
  }

  // An entry from an earlier version.
  const std::string zugang = gespeichert();
  ASSERT_TRUE(eintrag().loeschen());
  ASSERT_TRUE(eintrag("TAMREK Sperrwerk").setzen(zugang));
  filter = programm();
  EXPECT_EQ(klage(filter->liste(1)), "");
  EXPECT_EQ(eintrag("TAMREK Sperrwerk").lesen().value(), std::nullopt);

  // A live sign-in is not forgotten as long as it can't be revoked, and nothing new stays beside it.
  const size_t vorher = dienst->sign_ins();
  relais.fault({.kind = Kind::refuse, .match = "revoke", .status = 503});
  EXPECT_EQ(klage(filter->anmelden(relais.url())), "Anmeldung abgelehnt (HTTP 503).");
  EXPECT_EQ(dienst->sign_ins(), vorher);
  EXPECT_EQ(klage(filter->liste(1)), "");
}

TEST_F(Spamfilter, TakesAMailboxKeyForTheSessionOnly) {
  std::string falsch = server::relay_key;
  falsch.back() = 'g';
  EXPECT_THAT(klage(filter->verbinden(relais.url(), falsch)), HasSubstr("Schlüssel ist erforderlich"));
  EXPECT_TRUE(relais.log().empty());
  falsch.back() = '0';
  EXPECT_THAT(klage(filter->verbinden(relais.url(), falsch)), HasSubstr("ungültig oder abgelaufen"));

  angemeldet();
  const Json seite = filter->verbinden(relais.url(), server::relay_key).value();
  EXPECT_TRUE(seite["confirmation_expires_at"].is_null());
  EXPECT_EQ(dienst->sign_ins(), 0u);
  EXPECT_EQ(gespeichert(), "");
  vorgestellt_s = 40 * tag;
  EXPECT_EQ(klage(filter->liste(1)), "");
  filter = programm();
  EXPECT_THAT(klage(filter->liste(1)), HasSubstr("mit Sperrwerk verbinden"));
}

TEST_F(Spamfilter, RefusesSignInAnswersThatPromiseTooMuch) {
  const std::string zugriff = server::relay_key, erneuerung = "swr_" + std::string(64, 'a');
  const auto antwort = [&](const std::string& dauer, int64_t bis_s, const std::string& token) {
    return R"({"access_token":")" + token + R"(","refresh_token":")" + erneuerung + R"(","expires_in":)" +
           dauer + R"(,"confirmation_expires_at":")" + server::iso_time(tamrek::now_ms() + bis_s * 1000) +
           R"("})";
  };
  const std::string faelle[] = {antwort("0", tag, zugriff),       antwort("3601", tag, zugriff),
                                antwort("60.5", tag, zugriff),    antwort("60", -5, zugriff),
                                antwort("60", 31 * tag, zugriff), antwort("60", tag, zugriff + "0"),
                                std::string(32'001, ' ') + "{}"};
  for (const std::string& jede : faelle) {
    relais.fault({.kind = Kind::substitute, .match = "token", .status = 200, .body = jede});
    EXPECT_EQ(klage(filter->anmelden(relais.url())), "Ungültige Anmeldeantwort.") << jede.substr(0, 300);
    EXPECT_EQ(gespeichert(), "");
  }
  relais.fault({.kind = Kind::substitute, .match = "token", .status = 404, .body = "<html>"});
  EXPECT_THAT(klage(filter->anmelden(relais.url())), HasSubstr("noch nicht verfügbar"));
  relais.fault({.kind = Kind::cut, .match = "token"});
  EXPECT_EQ(klage(filter->anmelden(relais.url())), "Antwort nicht lesbar.");
}

TEST_F(Spamfilter, ReportsEveryFailureAndNeverRepeatsAnAction) {
  const uint64_t nummer = angemeldet();
  const std::pair<server::Fault, const char*> faelle[] = {
      {{.kind = Kind::refuse, .status = 401}, "ungültig oder abgelaufen"},
      {{.kind = Kind::refuse, .status = 429}, "HTTP 429"},
      {{.kind = Kind::refuse, .status = 503}, "HTTP 503"},
      {{.kind = Kind::substitute, .status = 302, .body = "{}"}, "HTTP 302"},
      {{.kind = Kind::substitute, .status = 200, .body = "<html>Anmelden</html>"},
       "keine gültige API-Antwort"},
      {{.kind = Kind::substitute, .status = 200, .body = ""}, "keine gültige API-Antwort"},
      {{.kind = Kind::substitute, .status = 422, .body = R"({"state":"own-domain"})"}, "eigene Domain"},
      {{.kind = Kind::substitute, .status = 422, .body = "[]"}, "nicht ausführen"},
      {{.kind = Kind::substitute, .status = 200, .body = std::string(2'000'001, ' ')}, "zu groß"},
      {{.kind = Kind::lose}, "nicht erreichbar"},
      {{.kind = Kind::hang_up}, "nicht erreichbar"},
      {{.kind = Kind::cut}, "konnte nicht gelesen werden"}};
  uint64_t id = 1000;
  for (const auto& [stoerung, satz] : faelle) {
    relais.clear_log();
    relais.fault(stoerung);
    EXPECT_THAT(klage(filter->ausfuehren(Aktion::spam_melden, nummer, id--)), HasSubstr(satz));
    EXPECT_EQ(relais.log().size(), 1u) << satz;
    relais.clear_faults();
  }
  relais.fault({.kind = Kind::substitute, .status = 200, .body = "[1]"});
  EXPECT_THAT(klage(filter->liste(1)), HasSubstr("unerwartetes Format"));

  // Pages get the answer, so no secret may be in it.
  std::string token;
  const server::LogEntry letzte = relais.log().back();
  for (const auto& [name, wert] : letzte.headers)
    if (wert.starts_with("Bearer ")) token = wert.substr(7);
  ASSERT_EQ(token.size(), 67u);
  relais.fault({.kind = Kind::substitute, .status = 200, .body = R"({"echo":"Bearer )" + token + R"("})"});
  EXPECT_THAT(filter->liste(1)->write(), Not(HasSubstr(token)));
}

TEST_F(Spamfilter, HearsOfMailThatCameThrough) {
  MessageDetailDto mail;
  mail.fromEmail = "gewinn@glueckslos.example";
  mail.subject = "Gewonnen";
  mail.receivedAt = 1'767'225'600'250;
  EXPECT_EQ(klage(filter->mail_feedback("release", box.address, mail)), "Unbekannte Aktion.");
  EXPECT_THAT(klage(filter->mail_feedback("report-spam", box.address, mail)), HasSubstr("verbinden"));
  angemeldet();
  EXPECT_EQ(klage(filter->mail_feedback("report-spam", box.address, mail)), "");
  EXPECT_EQ(relais.log().back().body,
            R"({"mailbox":"anna@firma.example","received_at":"2026-01-01T00:00:00.250+00:00",)"
            R"("sender":"gewinn@glueckslos.example","subject":"Gewonnen"})");
  mail.receivedAt = INT64_MAX;
  EXPECT_EQ(klage(filter->mail_feedback("report-spam", box.address, mail)), "Ungültiges Empfangsdatum.");
}

TEST_F(Spamfilter, GoesOnWhileTheUserIsAtTheBrowser) {
  angemeldet();
  std::promise<std::string> offen;
  Sperrwerk wartend(
      [&](const std::string& adresse) -> tamrek_auth::Result<void> {
        offen.set_value(adresse);
        return {};
      },
      {.ca_files = {server::ca_file()}});
  auto anmeldung = std::async(std::launch::async, [&] { return klage(wartend.anmelden(relais.url())); });
  const std::string adresse = offen.get_future().get();
  EXPECT_EQ(klage(wartend.liste(1)), "");
  besuchen(adresse);
  EXPECT_EQ(anmeldung.get(), "");
}

}  // namespace
}  // namespace tamrek_app::sperrwerk
