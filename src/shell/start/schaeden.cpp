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

constexpr const char* leer =
    "Die Datenbank war leer, obwohl schon mit ihr gearbeitet wurde. Bitte die Konten neu verbinden; was auf "
    "dem "
    "Server liegt, kommt dann wieder.";

// The index is made after the database.
bool ist_leer(const std::filesystem::path& ort) {
  std::error_code fehlt;
  return std::filesystem::exists(ort / "index", fehlt) &&
         (std::filesystem::file_size(ort / "tamrek.db", fehlt) == 0 || fehlt);
}

}  // namespace

void schaeden_beheben(AppState& state) {
  const auto& ort = state.datenverzeichnis;
  const int64_t jetzt = now_ms();
  std::vector<std::string> meldungen;
  const auto gerettet = [&](const auto& beiseite, const std::string& was, const char* uebernommen) {
    if (!beiseite)
      leistung::fehler(beiseite.error().text());
    else if (*beiseite)
      meldungen.push_back(was + " war beschädigt. Sie liegt jetzt unter " + (*beiseite)->string() +
                          ", gelöscht wurde nichts. " + uebernommen);
  };
  const bool war_leer = ist_leer(ort);
  gerettet(tamrek_store::beschaedigte_beiseitelegen(ort / "tamrek.db", jetzt), "Die Datenbank",
           "Konten, Einstellungen, Ungesendetes, Notizen und Aufgaben wurden übernommen, soweit sie lesbar "
           "waren; alles andere kommt neu vom Server.");
  if (war_leer && meldungen.empty()) meldungen.emplace_back(leer);
  gerettet(mitarbeiter::Speicher::retten(ort, jetzt), "Die Datenbank des Assistenten",
           "Gespräche und Gedächtnis wurden übernommen, soweit sie lesbar waren.");
  if (const auto beiseite = tamrek_app::anbindungen::Konfiguration::retten(ort, jetzt))
    meldungen.push_back("Die Datei mit den Unternehmensanbindungen war beschädigt. Sie liegt jetzt unter " +
                        beiseite->string() +
                        ", und was lesbar war, wurde übernommen. Bitte die Anbindungen prüfen.");
  if (!meldungen.empty()) state.hinweise->setzen(Hinweisquelle::datenbank, base::join(meldungen, "\n"));
}

}  // namespace tamrek
