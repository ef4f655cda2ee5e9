#include "shell/start/schaeden.h"

#include <algorithm>
#include <atomic>
#include <chrono>

#include "app/anbindungen/konfiguration.h"
#include "base/leistung.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/speicher.h"
#include "shell/abgleich/abgleichtakt.h"
#include "shell/abgleich/pflege.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "store/rettung.h"

namespace tamrek {
namespace {

namespace fs = std::filesystem;
using tamrek_store::Gerettet;

// A database of the program, in the words of the user.
struct Bestand {
  std::string name;
  const char* nur_hier;  // what no server could give back
  const char* rest;
  const char* datei;
  const char* spur;  // is there since the database was first opened
  const char* verloren;
};
constexpr const char* vom_server = "Alles andere kommt neu vom Server.";
const Bestand postfaecher{
    "Die Datenbank",
    "Konten, Einstellungen, Ungesendetes, Notizen und Aufgaben",
    vom_server,
    "tamrek.db",
    "index",
    "Bitte verbinde deine Postfächer neu; was beim Anbieter liegt, kommt dann von selbst wieder."};
const Bestand assistent{"Die Datenbank des Assistenten",
                        "Gespräche, Regeln und Gedächtnis",
                        "",
                        "mitarbeiter.db",
                        "mitarbeiter.lock",
                        "Gespräche, Regeln und Gedächtnis beginnen von vorn."};

bool fehlt(const fs::path& datei) {
  std::error_code fehler;
  return fs::file_size(datei, fehler) == 0 || fehler;
}

std::optional<std::string> meldung(const Bestand& bestand, const Gerettet& gerettet) {
  const std::string nur_hier = bestand.nur_hier;
  const std::string rest = *bestand.rest ? " " + std::string(bestand.rest) : "";
  switch (gerettet.anlass) {
    case Gerettet::Anlass::beschaedigt:
    case Gerettet::Anlass::frueher:
      return bestand.name +
             (gerettet.anlass == Gerettet::Anlass::frueher ? " stammt aus einer früheren Programmfassung"
                                                           : " war beschädigt") +
             ". Sie liegt jetzt unter " + gerettet.beiseite.string() + ", gelöscht wurde nichts. " +
             nur_hier + " wurden übernommen, soweit sie lesbar oder gesichert waren." + rest;
    case Gerettet::Anlass::verschwunden:
      return bestand.name + " war leer oder verschwunden. " + nur_hier +
             " kommen aus der Sicherheitskopie. Was du "
             "in der letzten Minute davor geändert hast, kann fehlen." +
             rest;
    case Gerettet::Anlass::suche:
      return std::nullopt;  // it comes again by itself
    case Gerettet::Anlass::veraltet:
      return bestand.name + " war auf einem älteren Stand. " + nur_hier +
             " wurden aus der Sicherheitskopie ergänzt.";
  }
  return std::nullopt;
}

std::string grund(const tamrek_store::StoreError& fehler) {
  return fehler.meldung();
}
std::string grund(const mitarbeiter::Fehler& fehler) {
  return fehler.text();
}

// What the user has to know about it; none when all is well.
template <class F>
std::optional<std::string> beheben(const Bestand& bestand, const fs::path& ort, Schaeden& ergebnis,
                                   F&& retten) {
  std::error_code egal;
  const bool war_weg = fehlt(ort / bestand.datei) && fs::exists(ort / bestand.spur, egal);
  const auto gerettet = retten(ort, now_ms());
  if (!gerettet) {
    leistung::fehler(gerettet.error().text());
    ergebnis = Schaeden::noch_offen;
    return bestand.name +
           " ist beschädigt und ließ sich noch nicht wiederherstellen: " + grund(gerettet.error()) +
           " Gelöscht wurde nichts.";
  }
  if (*gerettet) {
    if (ergebnis == Schaeden::keine) ergebnis = Schaeden::behoben;
    return meldung(bestand, **gerettet);
  }
  if (war_weg) return bestand.name + " war leer, obwohl schon mit ihr gearbeitet wurde. " + bestand.verloren;
  return std::nullopt;
}

}  // namespace

Schaeden schaeden_beheben(AppState& state, Schaeden bisher) {
  const auto& ort = state.datenverzeichnis;
  Schaeden ergebnis = Schaeden::keine;
  std::vector<std::string> meldungen;
  const auto melden = [&](std::optional<std::string> text) {
    if (text) meldungen.push_back(std::move(*text));
  };
  melden(beheben(postfaecher, ort, ergebnis, [](const fs::path& verzeichnis, int64_t jetzt) {
    return tamrek_store::datenbank_retten(verzeichnis / "tamrek.db", jetzt);
  }));
  melden(beheben(assistent, ort, ergebnis, mitarbeiter::Speicher::retten));
  if (const auto beiseite = tamrek_app::anbindungen::Konfiguration::retten(ort, now_ms()))
    meldungen.push_back("Die Datei mit den Unternehmensanbindungen war beschädigt. Sie liegt jetzt unter " +
                        beiseite->string() +
                        ", und was lesbar war, wurde übernommen. Bitte die Anbindungen prüfen.");
  if (!meldungen.empty())
    state.hinweise->setzen(Hinweisquelle::datenbank, base::join(meldungen, "\n"));
  else if (bisher == Schaeden::noch_offen)
    state.hinweise->setzen(Hinweisquelle::datenbank, std::nullopt);  // what was said then is over
  return ergebnis;
}

namespace {

// What the servers have comes again.
void neu_holen(AppState& state) {
  volltext_aufbau_starten(state);
  ++*state.sync_stand;
  (void)abgleichen(state);
  (void)zubehoer_abgleichen(state);
  ++*state.sync_stand;
}

}  // namespace

void schaeden_bewachen(AppState& state) {
  using namespace std::chrono_literals;
  const auto gemeldet = std::make_shared<std::atomic<uint64_t>>(0);  // and not looked after yet
  const auto beheben = [&state, gemeldet] {
    uint64_t bisher = 0;
    do {
      bisher = *gemeldet;
      auto ergebnis = schaeden_beheben(state);
      // Others may be at work, and on a full disk it has to wait until the user has made room.
      for (auto abstand = 2s; ergebnis == Schaeden::noch_offen && pause(state, abstand);
           abstand = std::min(2 * abstand, 60s))
        ergebnis = schaeden_beheben(state, ergebnis);
      if (ergebnis == Schaeden::behoben) state.pool->post("Neu holen", [&state] { neu_holen(state); });
    } while (!gemeldet->compare_exchange_strong(bisher, 0) && pause(state, 2s));
  };
  const auto melder = [&state, gemeldet, beheben](const fs::path&) {
    if (!state.anderswo && gemeldet->fetch_add(1) == 0) state.pool->keep("Wiederherstellung", beheben);
  };
  tamrek_store::bei_schaden(melder);
  // Other threads that opened the mailboxes meanwhile may have come across some already.
  for (const Bestand* jeder : {&postfaecher, &assistent})
    if (const fs::path datei = state.datenverzeichnis / jeder->datei;
        fs::exists(tamrek_store::schadensmarke(datei)))
      melder(datei);
}

}  // namespace tamrek
