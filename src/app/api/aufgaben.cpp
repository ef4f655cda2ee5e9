#include "app/api/aufgaben_notizen.h"

// Tasks. The operations on notes are much alike, see notizen.cpp.
namespace tamrek_app {

using tamrek_core::Task;

ApiResult<std::string> Api::aufgabe_speichern(const Konto& konto, const AufgabeEingabe& eingabe,
                                              int64_t jetzt) {
  const std::string titel(base::trim(eingabe.titel));
  if (titel.empty()) return std::unexpected(ApiError::ungueltig("Eine Aufgabe braucht einen Titel."));
  const std::string account = konto_oder_verbundenes(konto, konto_id());
  const std::string id(base::trim(eingabe.id.value_or("")));
  const auto bisher = id.empty() ? std::nullopt : TRY(store().aufgabe(account, id));

  Task aufgabe = bisher.value_or(Task{.id = id, .account = account});
  aufgabe.title = titel;
  aufgabe.due_at = eingabe.faelligMs;
  aufgabe.completed = eingabe.erledigt;
  if (eingabe.quelle) aufgabe.source_message = eingabe.quelle;
  if (eingabe.ordner && !base::blank(*eingabe.ordner)) aufgabe.collection = base::trim(*eingabe.ordner);

  if (Backend* backend = anbieter_fuer(*this, account, id, aufgaben_ablage))
    aufgabe.id = TRY(vom_anbieter(backend->task_save(aufgabe)));
  else if (id.empty())
    aufgabe.id = neue_kennung(aufgaben_ablage.prefix, jetzt);
  TRY(store().aufgabe_merken(aufgabe));
  return aufgabe.id;
}

ApiResult<bool> Api::aufgabe_entfernen(const Konto& konto, const std::string& id) {
  const std::string account = konto_oder_verbundenes(konto, konto_id());
  const auto aufgabe = TRY(store().aufgabe(account, id));
  if (!aufgabe) return false;
  if (Backend* backend = anbieter_fuer(*this, account, id, aufgaben_ablage))
    if (const auto geloescht = backend->task_delete(*aufgabe);
        !geloescht && !kennung_unbekannt(geloescht.error().text()))
      return std::unexpected(ApiError::anbieter(geloescht.error()));
  return TRY(store().aufgabe_loeschen(account, id));
}

ApiResult<std::string> Api::aufgabe_ablegen(const Konto& konto, const std::string& id,
                                            const std::string& ordner) {
  const std::string account = konto_oder_verbundenes(konto, konto_id());
  auto aufgabe = TRY(store().aufgabe(account, id));
  if (!aufgabe) return std::unexpected(ApiError::ungueltig("Diese Aufgabe gibt es hier nicht."));
  if (aufgabe->collection == ordner) return id;
  Backend* backend = anbieter_fuer(*this, account, id, aufgaben_ablage);
  if (!backend) {
    TRY(store().aufgabe_ablegen(account, id, ordner));
    return id;
  }
  aufgabe->id = TRY(vom_anbieter(backend->task_move(*aufgabe, ordner)));
  aufgabe->collection = ordner;
  TRY(store().aufgabe_merken(*aufgabe));
  if (aufgabe->id != id) TRY(store().aufgabe_loeschen(account, id));
  return aufgabe->id;
}

ApiResult<SammelordnerDto> Api::aufgabenordner_anlegen(const Konto& konto, const std::string& name) {
  const auto ordner = TRY(neuer_ordner(name, TRY(backend_von(konto))->task_folder_create(name)));
  TRY(store().aufgabenordner_merken(ordner));
  return SammelordnerDto{ordner.id, ordner.account, ordner.name, ordner.standard};
}

ApiResult<void> Api::aufgabenordner_entfernen(const Konto& konto, const std::string& id) {
  TRY(vom_anbieter(TRY(backend_von(konto))->task_folder_delete(id)));
  TRY(store().aufgabenordner_entfernen(konto_oder_verbundenes(konto, konto_id()), id));
  return {};
}

}  // namespace tamrek_app
