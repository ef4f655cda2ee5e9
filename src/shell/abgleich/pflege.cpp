#include "shell/abgleich/pflege.h"

#include <algorithm>

#include "app/leser.h"
#include "base/heap.h"
#include "base/leistung.h"
#include "base/zeit.h"
#include "mitarbeiter/speicher.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "store/loeschen.h"
#include "store/rettung.h"
#include "store/suche.h"

namespace tamrek {

using namespace std::chrono_literals;

void volltext_aufbau_starten(AppState& state) {
  state.pool->keep("Volltextaufbau", [&state] {
    if (!pause(state, 3s)) return;
    // On a connection of its own: nobody waits for it.
    auto eigener = tamrek_app::Leser::oeffnen(state.datenverzeichnis);
    if (!eigener) return;
    auto ruhe = 120ms;
    auto nachrichten = tamrek_store::schrittweite(200);
    for (int fehlversuche = 0; pause(state, ruhe);) {
      const auto offen = tamrek_store::volltext_aufbauen(eigener->store(), nachrichten.weite());
      if (offen) nachrichten.geschafft(nachrichten.weite(), eigener->store().db().zuletzt_gehalten());
      if (offen && *offen == 0) return;
      fehlversuche = offen ? 0 : fehlversuche + 1;
      ruhe = offen ? 120ms : 5000ms;
      if (fehlversuche < 20) continue;
      return state.hinweise->setzen(Hinweisquelle::volltext, "Der Volltextindex liess sich nicht aufbauen: " +
                                                                 tamrek_app::ApiError(offen.error()).text());
    }
  });
}

bool sicherheitskopie_erneuern(AppState& state, std::string_view nur) {
  if (state.anderswo) return false;
  const auto erneuert = tamrek_store::sicherheitskopie_erneuern(state.datenverzeichnis / "tamrek.db", nur);
  if (!erneuert) leistung::fehler("Sicherheitskopie: " + erneuert.error().text());
  return erneuert.has_value();
}

bool assistenten_sichern(AppState& state) {
  if (state.anderswo) return false;
  const auto gesichert = mitarbeiter::Speicher::sichern(state.datenverzeichnis);
  if (!gesichert) leistung::fehler("Sicherheitskopie des Assistenten: " + gesichert.error().text());
  return gesichert.has_value();
}

void sicherheitskopie_starten(AppState& state) {
  state.pool->keep("Sicherheitskopie", [&state] {
    struct Datei {
      const char* name;
      std::function<bool()> sichern;
      std::filesystem::file_time_type gesichert{};
    };
    Datei dateien[] = {{"tamrek.db", [&state] { return sicherheitskopie_erneuern(state); }},
                       {"mitarbeiter.db", [&state] { return assistenten_sichern(state); }}};
    auto ruhe = 5s;
    for (bool weiter = true; weiter; ruhe = 60s) {
      weiter = pause(state, ruhe);  // once more when the program ends
      for (Datei& datei : dateien) {
        const auto pfad = state.datenverzeichnis / datei.name;
        std::error_code egal;
        const auto geaendert = std::max(std::filesystem::last_write_time(pfad, egal),
                                        std::filesystem::last_write_time(pfad.string() + "-wal", egal));
        if (geaendert != datei.gesichert && datei.sichern()) datei.gesichert = geaendert;
      }
    }
  });
}

void aufraeumen_im_speicher_starten(AppState& state) {
  state.pool->keep("Speicherpflege", [&state] {
    // Soon again at first: on a slow computer the start takes longer than that.
    for (auto ruhe = 20s; pause(state, ruhe); ruhe = std::min(3 * ruhe, 300s)) base::heap_zurueckgeben();
  });
}

}  // namespace tamrek
