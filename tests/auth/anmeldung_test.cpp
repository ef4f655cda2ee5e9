#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <mutex>
#include <thread>

#include "auth/tokenquelle.h"
#include "auth/vorgang.h"
#include "base/bytes.h"
#include "base/http.h"
#include "base/testordner.h"
#include "base/unicode.h"
#include "server/http.h"

namespace tamrek_auth {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

using Formular = std::map<std::string, std::string>;
Formular formular_lesen(std::string_view text) {
  Formular werte;
  for (auto teil : base::split(text, '&')) {
    const size_t gleich = teil.find('=');
    werte[base::url_decode(teil.substr(0, gleich))] = base::url_decode(teil.substr(gleich + 1));
  }
  return werte;
}

// The token endpoint of a strict platform: every refresh token works once.
class Plattform : public server::Service {
public:
  server::Response answer(const server::Request& request) override {
    const Formular form = formular_lesen(request.body);
    const auto wert = [&](const char* name) { return form.contains(name) ? form.at(name) : ""; };
    if (waehrenddessen) waehrenddessen();
    std::lock_guard sperre(mutex);
    letztes = form;
    const bool gut =
        request.path == "/organizations/oauth2/v2.0/token" &&
        (wert("grant_type") == "refresh_token"
             ? wert("refresh_token") == erneuerung
             : wert("code") == "der-code" &&
                   base::base64_encode(base::sha256(wert("code_verifier")), base::Base64::url) == challenge);
    if (!gut)
      return {
          .status = 400,
          .headers = {},
          .body = R"({"error":"invalid_grant","error_description":"AADSTS65001: keine Zustimmung\r\nTrace"})",
          .stream = {}};
    const std::string nummer = std::to_string(++ausgegeben);
    erneuerung = "geheim-erneuerung-" + nummer;
    const std::string konto = R"({"preferred_username":" Eva@Firma.de "})";
    return {.status = 200,
            .headers = {},
            .body = R"({"access_token":"geheim-zugriff-)" + nummer + R"(","refresh_token":")" + erneuerung +
                    R"(","expires_in":"3600","id_token":"x.)" +
                    base::base64_encode(konto, base::Base64::url) + R"(.x"})",
            .stream = {}};
  }

  std::mutex mutex;
  std::string challenge, erneuerung = "geheim-anfang";
  Formular letztes;
  int ausgegeben = 0;
  std::function<void()> waehrenddessen;
};

struct Anmelden : testing::Test {
  std::shared_ptr<Plattform> plattform = std::make_shared<Plattform>();
  server::HttpServer server{plattform, false};
  std::string adresse = "http://127.0.0.1:" + std::to_string(server.port());
  Registrierung registrierung = registrierung_aus_umgebung(adresse);
  std::atomic<int64_t> jetzt = 1'000'000;
  std::shared_ptr<Anmeldedienst> dienst =
      std::make_shared<Anmeldedienst>(Anmelder(registrierung), [this] { return jetzt.load(); });
};

// What the browser gets from the callback server.
struct Seite {
  int status;
  std::string text;
};
Seite abrufen(const std::string& url, const std::string& methode = "GET") {
  base::http::Request anfrage;
  anfrage.method = methode;
  anfrage.url = url;
  auto antwort = base::http::Client().send(anfrage);
  return antwort ? Seite{antwort->status, antwort->body} : Seite{0, antwort.error().text};
}

struct Umgebung {
  Umgebung(const char* name, const std::string& wert) : name(name), alt(std::getenv(name)) {
    setenv(name, wert.c_str(), 1);
  }
  ~Umgebung() { setenv(name, alt.c_str(), 1); }
  const char* name;
  std::string alt;
};

TEST_F(Anmelden, BrowserSignInEndsInTheKeychain) {
  const Testordner eigener;
  const auto& ordner = eigener.pfad;
  const auto ziel = ordner / "adresse";
  std::ofstream(ordner / "xdg-open") << "#!/bin/sh\nprintf '%s' \"$1\" > " << ziel.string() << ".neu\nmv "
                                     << ziel.string() << ".neu " << ziel.string() << "\n";
  std::filesystem::permissions(ordner / "xdg-open", std::filesystem::perms::owner_all);
  const Umgebung pfad("PATH", ordner.string() + ":" + std::getenv("PATH"));

  auto vorgang = Anmeldevorgang::starten(registrierung, "eva+x@firma.de");
  ASSERT_TRUE(vorgang);
  ASSERT_TRUE(dienst->browser(vorgang->adresse()));
  EXPECT_FALSE(im_browser_oeffnen("file:///etc/passwd"));
  while (!std::filesystem::exists(ziel)) std::this_thread::sleep_for(5ms);
  std::string geoeffnet;
  std::getline(std::ifstream(ziel), geoeffnet);

  ASSERT_TRUE(geoeffnet.starts_with(adresse + "/organizations/oauth2/v2.0/authorize?client_id="));
  const Formular frage = formular_lesen(geoeffnet.substr(geoeffnet.find('?') + 1));
  EXPECT_EQ(frage.at("login_hint"), "eva+x@firma.de");
  EXPECT_EQ(frage.at("code_challenge_method"), "S256");
  plattform->challenge = frage.at("code_challenge");
  const std::string rueckruf = base::replace_all(frage.at("redirect_uri"), "localhost", "127.0.0.1");

  // A browser opens a connection on stock and asks for an icon before it follows the redirect.
  auto code = std::async(std::launch::async, [&] { return vorgang->warten(60); });
  const int vorrat = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in ort{};
  ort.sin_family = AF_INET;
  ort.sin_port = htons(base::http::parse_url(rueckruf)->port);
  ort.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  ASSERT_EQ(connect(vorrat, reinterpret_cast<sockaddr*>(&ort), sizeof ort), 0);
  EXPECT_EQ(abrufen(rueckruf + "/favicon.ico").status, 404);
  const std::string zurueck = rueckruf + "/?code=der-code&state=" + frage.at("state");
  EXPECT_EQ(abrufen(zurueck, "POST").status, 405);
  const Seite seite = abrufen(zurueck);
  close(vorrat);
  EXPECT_EQ(seite.status, 200);
  EXPECT_THAT(seite.text, HasSubstr("Fertig. Dieses Fenster kann geschlossen werden."));

  const auto ergebnis = code.get();
  ASSERT_TRUE(ergebnis) << ergebnis.error().text();
  auto anmeldung = vorgang->einloesen(dienst->anmelder, *ergebnis, jetzt);
  ASSERT_TRUE(anmeldung) << anmeldung.error().text();
  EXPECT_EQ(anmeldung->konto, "Eva@Firma.de");
  EXPECT_EQ(anmeldung->ablauf_ms, jetzt + 3'600'000);
  EXPECT_EQ(plattform->letztes.at("redirect_uri"), vorgang->redirect_uri());
  ASSERT_TRUE(dienst->speicher.schreiben(*anmeldung));
  EXPECT_EQ(Tokenquelle(dienst, "Eva@Firma.de").token(), "geheim-zugriff-2");
}

TEST_F(Anmelden, RedirectsThatGrantNothing) {
  const std::string consent =
      "error=consent_required&error_description=AADSTS90094%3A+Zustimmung+fehlt%0D%0Amehr&state=STATE";
  const struct {
    std::string abfrage, text;
  } faelle[] = {
      {"code=x&state=fremd", "Der Rückruf gehört nicht zu dieser Anmeldung und wurde verworfen."},
      {"error=x&state=fremd", "Der Rückruf gehört nicht zu dieser Anmeldung und wurde verworfen."},
      {"state=STATE", "Antwort des Anmeldedienstes unlesbar: Im Rückruf fehlt der Anmeldecode."},
      {"code=&state=STATE", "Antwort des Anmeldedienstes unlesbar: Im Rückruf fehlt der Anmeldecode."},
      {consent, "Anmeldung abgelehnt (consent_required): AADSTS90094: Zustimmung fehlt"},
  };
  auto server = Rueckrufserver::neu();
  ASSERT_TRUE(server);
  for (const auto& fall : faelle) {
    auto code = std::async(std::launch::async, [&] { return server->warten("eigener", 60); });
    const std::string hier = "http://127.0.0.1:" + std::to_string(server->port()) + "/?";
    // Any program can send these, and the sign-in goes on.
    for (const char* fremde : {"code=x", "error=x&error_description=Ruf+0190+an"})
      EXPECT_THAT(abrufen(hier + fremde).text, HasSubstr("Das hat nicht geklappt."));
    EXPECT_THAT(abrufen(hier + base::replace_all(fall.abfrage, "STATE", "eigener")).text,
                HasSubstr("Das hat nicht geklappt."));
    const auto ergebnis = code.get();
    ASSERT_FALSE(ergebnis) << fall.abfrage;
    EXPECT_EQ(ergebnis.error().text(), fall.text);
    if (fall.abfrage == consent) {
      EXPECT_THAT(registrierung.freigabe_bei(ergebnis.error(), "eva@Firma.de").value_or(""),
                  HasSubstr("/firma.de/v2.0/adminconsent?client_id="));
      EXPECT_FALSE(registrierung.freigabe_bei(ergebnis.error(), "eva"));
    }
  }
  EXPECT_EQ(server->warten("eigener", 1).error().text(),
            "Die Anmeldung wurde nicht innerhalb von 1 Sekunden abgeschlossen.");
  std::stop_source halt;
  auto code = std::async(std::launch::async, [&] { return server->warten("eigener", 60, halt.get_token()); });
  halt.request_stop();
  EXPECT_EQ(code.get().error().text(), "Ein-/Ausgabe: Der Vorgang wurde abgebrochen.");
}

TEST_F(Anmelden, AdminConsent) {
  EXPECT_EQ(Freigabevorgang::starten(registrierung, "eva@").error().kind(), AuthErrorKind::Mandant);
  for (const std::string zustimmung : {"True", "False"}) {
    auto vorgang = Freigabevorgang::starten(registrierung, "eva@Firma.de ");
    ASSERT_TRUE(vorgang);
    const std::string url = vorgang->adresse();
    const Formular frage = formular_lesen(url.substr(url.find('?') + 1));
    auto ergebnis = std::async(std::launch::async, [&] { return vorgang->warten(60); });
    abrufen(base::replace_all(frage.at("redirect_uri"), "localhost", "127.0.0.1") +
            "/?admin_consent=" + zustimmung + "&tenant=x&state=" + frage.at("state"));
    EXPECT_EQ(ergebnis.get().has_value(), zustimmung == "True");
  }
}

TEST_F(Anmelden, ManyThreadsShareOneRefresh) {
  const std::string konto = "viele@firma.de";
  ASSERT_TRUE(dienst->speicher.schreiben({konto, "", "geheim-anfang", 0, true}));
  // The main mailbox and a shared one of the same user have a source each.
  Tokenquelle haupt(dienst, konto), geteilt(dienst, konto);
  const auto alle = [&](Tokenquelle& quelle) {
    std::vector<std::future<Token>> fragen;
    for (int i = 0; i < 8; ++i)
      fragen.push_back(std::async(std::launch::async, [&] { return quelle.token(); }));
    std::set<std::string> zeichen;
    for (auto& frage : fragen) zeichen.insert(frage.get().value_or("gescheitert"));
    return zeichen;
  };
  EXPECT_EQ(alle(haupt), std::set<std::string>{"geheim-zugriff-1"});
  EXPECT_EQ(alle(geteilt), std::set<std::string>{"geheim-zugriff-2"});
  jetzt += 3'539'000;
  EXPECT_EQ(haupt.token(), "geheim-zugriff-1");
  jetzt += 1'001;
  EXPECT_EQ(alle(haupt), std::set<std::string>{"geheim-zugriff-3"});
  EXPECT_EQ((*dienst->speicher.lesen(konto))->erneuerung, "geheim-erneuerung-3");

  // The service refuses one that should still hold; but when it refuses them all, a new one is no help.
  haupt.abgelehnt("geheim-zugriff-1");  // a late answer to an old request
  EXPECT_EQ(haupt.token(), "geheim-zugriff-3");
  haupt.abgelehnt("geheim-zugriff-3");
  EXPECT_EQ(alle(haupt), std::set<std::string>{"geheim-zugriff-4"});
  haupt.abgelehnt("geheim-zugriff-4");
  EXPECT_EQ(haupt.token(), "geheim-zugriff-4");
}

TEST_F(Anmelden, RefreshUnderWayDoesNotBringBackARemovedAccount) {
  const std::string konto = "weg@firma.de";
  const std::string fehlt = "Für weg@firma.de liegt keine Anmeldung vor. Bitte das Postfach neu verbinden.";
  Tokenquelle quelle(dienst, konto);
  EXPECT_EQ(quelle.token().error().text, fehlt);
  ASSERT_TRUE(dienst->speicher.schreiben({konto, "", "geheim-anfang", 0, false}));  // an Exchange password
  EXPECT_EQ(quelle.token().error().text, fehlt);
  EXPECT_EQ(plattform->letztes.size(), 0u);
  ASSERT_TRUE(dienst->speicher.schreiben({konto, "", "geheim-anfang", 0, true}));
  plattform->waehrenddessen = [&] { EXPECT_TRUE(dienst->speicher.loeschen(konto)); };
  EXPECT_EQ(quelle.token().error().text, fehlt);
  EXPECT_FALSE(*dienst->speicher.lesen(konto));
}

TEST_F(Anmelden, FailuresNameTheCauseAndNoSecret) {
  const std::string konto = "fehler@firma.de";
  ASSERT_TRUE(dienst->speicher.schreiben({konto, "", "geheim-anfang", 0, true}));
  Tokenquelle quelle(dienst, konto);
  const struct {
    int status;
    std::string body, text;
  } faelle[] = {
      {503, "<html>Wartung</html>", "Anmeldung abgelehnt (503): <html>Wartung</html>"},
      {400, R"({"error":"invalid_grant","error_description":"abgelaufen\r\nTrace"})",
       "Die Anmeldung von fehler@firma.de gilt nicht mehr. Bitte neu anmelden."},
      {200, R"({"access_token":"geheim-)", "Antwort des Anmeldedienstes unlesbar: "},
      {200, R"({"refresh_token":"geheim"})",
       "Antwort des Anmeldedienstes unlesbar: Es fehlt das Zugriffszeichen."},
      {302, "", "Anmeldung abgelehnt (302): "},
  };
  for (const auto& fall : faelle) {
    server.fault({.kind = server::Fault::Kind::substitute, .status = fall.status, .body = fall.body});
    const auto ergebnis = quelle.token();
    ASSERT_FALSE(ergebnis) << fall.body;
    EXPECT_THAT(ergebnis.error().text, testing::StartsWith(fall.text));
    EXPECT_THAT(ergebnis.error().text, Not(HasSubstr("geheim")));
  }
  server.fault({.kind = server::Fault::Kind::hang_up});
  EXPECT_EQ(quelle.token().error().text, "Anmeldedienst nicht erreichbar: Die Verbindung ist abgebrochen.");
  EXPECT_EQ(quelle.token(), "geheim-zugriff-1");  // nothing of this has harmed the sign-in
}

}  // namespace
}  // namespace tamrek_auth
