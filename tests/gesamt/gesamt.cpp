#include "gesamt/gesamt.h"

#include <fstream>

#include "auth/speicher.h"
#include "base/http.h"

using base::Json;

void Gesamt::TearDown() {
  programm.reset();
  (void)tamrek_auth::Anmeldespeicher().loeschen(tamrek_auth::eintrag_modell);  // all tests share one keychain
}

void Gesamt::starten(int schneller) {
  programm.reset();
  programm = std::make_unique<Programm>(
      daten,
      std::vector<std::string>{"--graph", graph.url() + "/v1.0", "--identity", login.url(), "--ca", ca_,
                               "--browser", daten / "browser", "--faster", std::to_string(schneller)});
}

void Gesamt::starten_mit_bibliothek(const std::string& bibliothek, int schneller) {
  const char* geladen = std::getenv("LD_PRELOAD");
  const std::string andere = geladen ? geladen : "";  // as by scripts/mit-uhr
  setenv("LD_PRELOAD", (bibliothek + ":" + andere).c_str(), 1);
  starten(schneller);
  setenv("LD_PRELOAD", andere.c_str(), 1);
}

Json Gesamt::rufen(const std::string& befehl, std::initializer_list<Json::Member> argumente) {
  return programm->rufen(befehl, Json::object(argumente));
}

std::string Gesamt::klage(const std::string& befehl, std::initializer_list<Json::Member> argumente) {
  const auto antwort = programm->versuchen(befehl, Json::object(argumente));
  if (antwort) return "gelungen: " + antwort->write();
  return antwort.error()["text"].text_or(antwort.error().text_or());
}

void Gesamt::unbeantwortet(server::HttpServer& dienst, const std::string& anfrage, const std::string& befehl,
                           const Json& argumente, server::Fault::Kind art) {
  const auto verstummen = [&dienst] { dienst.fault({.kind = server::Fault::Kind::hang_up, .times = -1}); };
  dienst.fault({.kind = art, .match = anfrage, .before = verstummen});
  EXPECT_FALSE(programm->versuchen(befehl, argumente));
  dienst.clear_faults();
}

Programm::Antwort Gesamt::exchange(const std::string& kennwort, const std::string& adresse) {
  return programm->versuchen("exchange_verbinden", Json::object({{"server", ews.url()},
                                                                 {"adresse", adresse},
                                                                 {"benutzer", ""},
                                                                 {"kennwort", kennwort},
                                                                 {"aufbewahrungTage", 0}}));
}

Programm::Antwort Gesamt::microsoft(const Json& adresse, int aufbewahrung_tage) {
  auto antwort = programm->beginnen(
      "konto_verbinden", Json::object({{"adresse", adresse}, {"aufbewahrungTage", aufbewahrung_tage}}));
  im_browser();
  return antwort.get();
}

std::string Gesamt::im_browser() {
  std::string adresse;
  bald([&] {
    std::ifstream datei(daten / "browser");
    adresse.clear();
    for (int i = 0; i <= besucht_; ++i) std::getline(datei, adresse);
    return !adresse.empty();
  });
  ++besucht_;
  // From https nothing leads to http by itself, but a browser goes there.
  const base::http::Client browser({.ca_files = {ca_}});
  auto antwort = browser.send({.url = adresse, .max_redirects = adresse.starts_with("https:") ? 0 : 5});
  if (const auto weiter = antwort ? antwort->header("Location") : std::nullopt)
    antwort = browser.send({.url = std::string(*weiter)});
  return antwort ? antwort->body : antwort.error().text;
}

Json Gesamt::nachricht(const std::string& betreff) {
  const Json liste = rufen("messages");
  for (size_t i = 0; i < liste.size(); ++i)
    if (liste.at(i)["subject"].text_or() == betreff) return liste.at(i);
  return {};
}

std::vector<std::string> Gesamt::versandt() {
  std::vector<std::string> betreffe;
  for (const auto& mail : site.sent()) betreffe.push_back(mail.subject);
  return betreffe;
}
