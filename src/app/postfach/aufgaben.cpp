#include "store/aufgaben.h"
#include "app/postfach/anlegen.h"
#include "app/postfach/aufgaben_notizen.h"
#include "app/postfach/eintrag.h"
#include "core/zusammenfuehren.h"
#include "store/neuanlagen.h"

// Tasks. The operations on notes are much alike, see notizen.cpp.
namespace tamrek_app {

using tamrek_core::Task;
using tamrek_store::Eintragsart;

Result<std::string> Postfach::aufgabe_speichern(const AufgabeEingabe& eingabe, int64_t jetzt) {
  return am_eintrag(Eintragsart::aufgabe, eingabe.id.value_or(""),
                    [&](const std::string& id) { return aufgabe_schreiben(eingabe, id, jetzt); });
}

Result<std::string> Postfach::aufgabe_schreiben(const AufgabeEingabe& eingabe, const std::string& id,
                                                int64_t jetzt) {
  const std::string titel(base::trim(eingabe.titel));
  if (titel.empty()) return std::unexpected(ApiError::ungueltig("Eine Aufgabe braucht einen Titel."));
  if (auto fertig = TRY(schon_gespeichert(store(), konto(), eingabe.formular, eingabe))) return *fertig;
  const auto bisher = id.empty() ? std::nullopt : TRY(aufgabe_lesen(store(), konto(), id));

  Task aufgabe = bisher.value_or(Task{.id = id, .account = konto()});
  Task vorher = aufgabe;
  if (const auto& blick = eingabe.vorher) {
    vorher.title = base::trim(blick->titel);
    vorher.due_at = blick->faelligMs;
    vorher.completed = blick->erledigt;
  }
  aufgabe.title = titel;
  aufgabe.due_at = eingabe.faelligMs;
  aufgabe.completed = eingabe.erledigt;
  if (eingabe.quelle) aufgabe.source_message = TRY(heutige_kennung(store(), konto(), *eingabe.quelle));
  const std::string ordner(base::trim(eingabe.ordner.value_or("")));
  if (!bisher && !ordner.empty()) aufgabe.collection = ordner;

  const auto backend = TRY(anbieter_fuer<Task>(*this, id));
  if (backend && id.empty()) {
    if (auto fertig = TRY(schon_gespeichert(store(), konto(), eingabe.formular, aufgabe))) return *fertig;
    const auto neu = [&] {
      return anlegen(store(), *backend, aufgabe, &Backend::task_create,
                     formular(eingabe.formular, *backend, &Backend::task_save));
    };
    aufgabe.id = TRY(neu()).id;
    // An attempt from long ago, which a sync has brought and the user has ticked off: this one is another.
    if (const auto da = TRY(aufgabe_lesen(store(), konto(), aufgabe.id));
        !eingabe.formular && da && da->completed != aufgabe.completed)
      aufgabe.id = TRY(neu()).id;
  } else if (backend) {
    aufgabe = TRY(aendern(store(), *backend, aufgabe, vorher, &Backend::task_save, eingabe));
  } else if (id.empty())
    aufgabe.id = eingabe.formular ? kennung_des_formulars(Ablage<Task>::prefix, *eingabe.formular)
                                  : neue_kennung(Ablage<Task>::prefix, jetzt);
  else
    aufgabe = zusammengefuehrt(vorher, aufgabe, bisher.value_or(aufgabe));
  // Saved before, and perhaps ticked off since.
  if (id.empty() && eingabe.formular && TRY(aufgabe_lesen(store(), konto(), aufgabe.id))) return aufgabe.id;
  {
    const auto recht = TRY(eingriff({aufgabe.id}));
    const auto gemerkt = eintrag_merken(store(), aufgabe, !backend);
    if (backend)
      nur_vermerken(gemerkt);
    else
      TRY(gemerkt);
  }
  // An existing one lies where it lay, until its provider has moved it.
  if (bisher && !ordner.empty()) return aufgabe_ablegen(aufgabe.id, ordner);
  return aufgabe.id;
}

Result<bool> Postfach::aufgabe_entfernen(const std::string& rohe_id) {
  return entfernen(Eintragsart::aufgabe, rohe_id, [&](const std::string& id) -> Result<void> {
    const auto backend = TRY(anbieter_fuer<Task>(*this, id));
    const auto aufgabe = TRY(aufgabe_lesen(store(), konto(), id));
    if (!aufgabe) return std::unexpected(ApiError::not_found(id));
    return backend ? vom_anbieter(backend->task_delete(*aufgabe)) : Result<void>();
  });
}

}  // namespace tamrek_app
