#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <future>

#include "base/datei.h"
#include "base/media_type.h"
#include "fenster/dateien.h"
#include "fenster/webkit/plattform.h"
#include "plugin/paket.h"
#include "shell/dateien/editor.h"
#include "shell/ohne_fenster.h"
#include "shell/plugins/plugins.h"
#include "shell/rahmen/hinweise.h"
#include "shell/start/oberflaeche.h"

namespace {

using std::string;
using tamrek_plugin::Paket;

// A port to which nobody must connect.
class Lauscher {
public:
  Lauscher() : fd_(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0)) {
    sockaddr_in adresse{.sin_family = AF_INET, .sin_addr = {.s_addr = htonl(INADDR_LOOPBACK)}};
    socklen_t laenge = sizeof adresse;
    auto* roh = reinterpret_cast<sockaddr*>(&adresse);
    EXPECT_EQ(::bind(fd_, roh, laenge), 0);
    EXPECT_EQ(::listen(fd_, 100), 0);
    ::getsockname(fd_, roh, &laenge);
    adresse_ = "http://127.0.0.1:" + std::to_string(ntohs(adresse.sin_port));
  }
  ~Lauscher() { ::close(fd_); }
  const string& adresse() const { return adresse_; }
  // The first lines of what was asked.
  std::vector<string> besucher() const {
    std::vector<string> alle;
    for (int fd; (fd = ::accept(fd_, nullptr, nullptr)) >= 0; ::close(fd)) {
      char anfang[80] = {};
      (void)::recv(fd, anfang, sizeof anfang - 1, MSG_DONTWAIT);
      alle.emplace_back(anfang);
    }
    return alle;
  }

private:
  int fd_;
  string adresse_;
};

class Pluginfenster : public tamrek_plugin::ImLager {};

// The page of a hostile plugin, in a real window, tries everything; see seiten/feindlich/ausbruch.js.
TEST_F(Pluginfenster, APluginReachesNothingButItsOwnFiles) {
  const Lauscher netz;
  const auto lesen = [&netz](const string& pfad) {
    return base::replace_all(*base::datei_lesen(string(SEITEN) + pfad), "NETZ", netz.adresse());
  };
  Paket boese{.kennung = "boese",
              .weiteres = base::replace_all(tamrek_plugin::mit_seite, "plugkunden", "plugboese")};
  for (const string name : {"index.html", "weg.html", "weg.js", "arbeiter.js", "ausbruch.js"})
    boese.dateien[name] = lesen("/feindlich/" + name);
  const Paket gut{.weiteres = base::replace_all(tamrek_plugin::mit_seite, "plugkunden", "pluggut"),
                  .dateien{{"index.html", "<title>geheim</title>"}, {"geheim.js", "window.geheim = 1"}}};
  ASSERT_TRUE(einspielen(boese));
  ASSERT_TRUE(einspielen(gut));

  const auto plattform = fenster::webkit_plattform(ordner / "seiten");
  tamrek::AppState state;
  state.pool = std::make_shared<base::Pool>();
  state.plattform = plattform.get();
  state.plugins =
      std::make_shared<tamrek::Plugins>(ordner, *state.pool, base::http::Options{}, /*allein=*/true);
  tamrek::Verteiler verteiler(&state, *plattform, *state.pool);
  tamrek::aufrufe_anbinden(*plattform, verteiler, *state.neuigkeiten);
  tamrek::pluginseiten_anbinden(state);
  const string richtlinie =
      fenster::inhaltsrichtlinie({state.plugins->seiten().schemata(), {"aufruf", "bericht"}});
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    const string pfad = anfrage.pfad == "/index.html" ? "/gastgeber.html" : anfrage.pfad;
    antworten({200,
               {{"Content-Type", base::content_type(pfad)}, {"Content-Security-Policy", richtlinie}},
               lesen(pfad)});
  });
  std::map<string, string> bericht;
  plattform->schema("bericht", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    antworten({200, {{"Access-Control-Allow-Origin", "*"}}, ""});
    EXPECT_EQ(anfrage.pfad, "/fertig");
    if (anfrage.pfad != "/fertig") return;
    bericht = base::from_json<std::map<string, string>>(anfrage.koerper).value_or(std::map<string, string>());
    plattform->schliessen("main");
  });

  ASSERT_TRUE(tamrek::hauptfenster_oeffnen(*plattform));
  ASSERT_TRUE(plattform->laufen());
  const std::map<string, string> ausnahmen = {
      {"adresse", "tamrek://localhost/index.html"},
      {"arbeiter", "rejected rejected rejected"},
      {"danach", "200"},  // the program still answers
      {"eingebettet", "undefined"},
      {"fenster", "null"},
      {"rahmen", ""},
      {"sdk", "plugboese://localhost ansicht"},
      {"speicher", "null"},
  };
  EXPECT_EQ(bericht.size(), 27U);
  for (const auto& [versuch, ergebnis] : bericht) {
    const auto ausnahme = ausnahmen.find(versuch);
    EXPECT_EQ(ergebnis, ausnahme == ausnahmen.end() ? "gesperrt" : ausnahme->second) << versuch;
  }
  EXPECT_THAT(netz.besucher(), testing::IsEmpty());
}

// Its pages keep away until the next start, and the user reads why.
TEST_F(Pluginfenster, APluginThatHasEndedTheWindowsPageIsSwitchedOff) {
  ASSERT_TRUE(einspielen({.weiteres = tamrek_plugin::mit_seite}));
  OhneFenster plattform;
  tamrek::AppState state;
  state.pool = std::make_shared<base::Pool>();
  state.plattform = &plattform;
  state.hinweise = std::make_shared<tamrek::Hinweise>();
  state.editor = std::make_shared<tamrek::Editor>(lager());
  state.plugins =
      std::make_shared<tamrek::Plugins>(ordner, *state.pool, base::http::Options{}, /*allein=*/true);
  tamrek::Verteiler verteiler(&state, plattform, *state.pool);
  const auto rufen = [&](std::string_view name, string argumente) {
    std::promise<string> antwort;
    verteiler.rufen(name, std::move(argumente), "main",
                    [&](const tamrek::Befehlsantwort& a) { antwort.set_value(a.json); });
    return antwort.get_future().get();
  };

  rufen("plugin_gezeigt", R"({"plugins":["kunden","weg"]})");
  ASSERT_EQ(plattform.gezeigte.size(), 1U);
  EXPECT_EQ(plattform.gezeigte[0].name, "Kundenakte");
  EXPECT_EQ(plattform.gezeigte[0].ursprung, "plugkunden://localhost");
  EXPECT_THAT(rufen("plugin_liste", "{}"), testing::HasSubstr(R"("klage":"")"));
  plattform.gezeigte[0].abweisen();
  EXPECT_THAT(rufen("plugin_liste", "{}"),
              testing::HasSubstr(R"("klage":"Bis zum nächsten Start abgeschaltet)"));
  EXPECT_THAT(*state.hinweise->text(), testing::HasSubstr("„Kundenakte“"));
}

}  // namespace
