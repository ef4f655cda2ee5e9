#include "app/konto.h"
#include "app/postfach/eintrag.h"
#include "core/zusammenfuehren.h"

namespace tamrek_app {

using tamrek_core::Task;

Result<std::string> Postfach::aufgabe_speichern(const AufgabeEingabe& eingabe) {
  const std::string titel(base::trim(eingabe.titel)), ordner(base::trim(eingabe.ordner.value_or("")));
  if (titel.empty()) return std::unexpected(ApiError::ungueltig("Eine Aufgabe braucht einen Titel."));
  return speichern<Task>(eingabe, [&](const std::string& id, const auto& bisher) -> Result<std::string> {
    Task aufgabe = bisher.value_or(Task{.id = id, .account = konto(), .collection = ordner});
    Task vorher = aufgabe;
    if (const auto& blick = eingabe.vorher) {
      vorher.title = base::trim(blick->titel);
      vorher.due_at = blick->faelligMs;
      vorher.completed = blick->erledigt;
    }
    aufgabe.title = titel;
    aufgabe.due_at = eingabe.faelligMs;
    aufgabe.completed = eingabe.erledigt;
    if (eingabe.quelle) {
      aufgabe.source_account = TRY(heutiges_konto(store(), eingabe.quelleKonto.value_or(konto())));
      aufgabe.source_message = TRY(heutige_kennung(store(), aufgabe.source_account, *eingabe.quelle));
    }
    return sichern(TRY(anbieter_fuer<Task>(*this, id)), aufgabe, vorher, eingabe.formular, ordner);
  });
}

Result<bool> Postfach::aufgabe_entfernen(const std::string& id) {
  return TRY(entfernen<Task>(id)).weg;
}

}  // namespace tamrek_app
