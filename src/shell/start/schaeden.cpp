#include "shell/start/schaeden.h"

#include "app/anbindungen/konfiguration.h"
#include "base/leistung.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/speicher.h"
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

std::string meldung(const Bestand& bestand, const Gerettet& gerettet) {
  const std::string nur_hier = bestand.nur_hier;
  const std::string rest = *bestand.rest ? " " + std::string(bestand.rest) : "";
  switch (gerettet.anlass) {
    case Gerettet::Anlass::beschaedigt:
      return bestand.name + " war beschädigt. Sie liegt jetzt unter " + gerettet.beiseite.string() +
             ", gelöscht wurde nichts. " + nur_hier +
             " wurden übernommen, soweit sie lesbar oder gesichert waren." + rest;
    case Gerettet::Anlass::verschwunden:
      return bestand.name + " war leer oder verschwunden. " + nur_hier + " kommen aus der Sicherheitskopie." +
             rest;
    case Gerettet::Anlass::veraltet:
      return bestand.name + " war auf einem älteren Stand. " + nur_hier +
             " wurden aus der Sicherheitskopie ergänzt.";
  }
  return {};
}

// What the user has to know about it; none when all is well.
template <class F>
std::optional<std::string> beheben(const Bestand& bestand, const fs::path& ort, F&& retten) {
  std::error_code egal;
  const bool war_weg = fehlt(ort / bestand.datei) && fs::exists(ort / bestand.spur, egal);
  const auto gerettet = retten(ort, now_ms());
  if (!gerettet) {
    leistung::fehler(gerettet.error().text());
    return bestand.name +
           " ist beschädigt und ließ sich noch nicht wiederherstellen: " + gerettet.error().text() +
           " Gelöscht wurde nichts.";
  }
  if (*gerettet) return meldung(bestand, **gerettet);
  if (war_weg) return bestand.name + " war leer, obwohl schon mit ihr gearbeitet wurde. " + bestand.verloren;
  return std::nullopt;
}

}  // namespace

void schaeden_beheben(AppState& state) {
  const auto& ort = state.datenverzeichnis;
  std::vector<std::string> meldungen;
  const auto melden = [&](std::optional<std::string> text) {
    if (text) meldungen.push_back(std::move(*text));
  };
  melden(beheben(postfaecher, ort, [](const fs::path& verzeichnis, int64_t jetzt) {
    return tamrek_store::datenbank_retten(verzeichnis / "tamrek.db", jetzt);
  }));
  melden(beheben(assistent, ort, mitarbeiter::Speicher::retten));
  if (const auto beiseite = tamrek_app::anbindungen::Konfiguration::retten(ort, now_ms()))
    meldungen.push_back("Die Datei mit den Unternehmensanbindungen war beschädigt. Sie liegt jetzt unter " +
                        beiseite->string() +
                        ", und was lesbar war, wurde übernommen. Bitte die Anbindungen prüfen.");
  if (!meldungen.empty()) state.hinweise->setzen(Hinweisquelle::datenbank, base::join(meldungen, "\n"));
}

}  // namespace tamrek
