#include "app/api/aufgaben_notizen.h"

namespace tamrek_app {

using tamrek_core::Note;

ApiResult<std::string> Api::notiz_speichern(const Konto& konto, const NotizEingabe& eingabe, int64_t jetzt) {
  const std::string account = konto_oder_verbundenes(konto, konto_id());
  const std::string id(base::trim(eingabe.id.value_or("")));
  const auto bisher = id.empty() ? std::nullopt : TRY(store().notiz(account, id));

  Note notiz = bisher.value_or(Note{.id = id, .account = account, .created_at = jetzt});
  notiz.title = base::trim(eingabe.titel);
  notiz.body = eingabe.text;
  notiz.html = eingabe.html;
  notiz.updated_at = jetzt;

  const bool hier = id.empty() && eingabe.nurLokal;
  if (Backend* backend = hier ? nullptr : anbieter_fuer(*this, account, id, notizen_ablage))
    notiz.id = TRY(vom_anbieter(backend->note_save(notiz)));
  else if (id.empty())
    notiz.id = neue_kennung(notizen_ablage.prefix, jetzt);
  TRY(store().notiz_merken(notiz));
  return notiz.id;
}

ApiResult<NotizWegDto> Api::notiz_entfernen(const Konto& konto, const std::string& id) {
  const std::string account = konto_oder_verbundenes(konto, konto_id());
  NotizWegDto antwort;
  Backend* backend = anbieter_fuer(*this, account, id, notizen_ablage);
  if (backend && TRY(store().notiz(account, id))) {
    if (const auto geloescht = backend->note_delete(id); !geloescht) {
      const std::string text = geloescht.error().text();
      if (!kennung_unbekannt(text)) return std::unexpected(ApiError::anbieter(geloescht.error()));
      antwort.hinweis = "Der Anbieter kennt diese Notiz nicht (" + text +
                        "). Sie lag nur auf diesem Rechner und ist jetzt weg.";
    }
  }
  antwort.weg = TRY(store().notiz_loeschen(account, id));
  return antwort;
}

ApiResult<std::string> Api::notiz_ablegen(const Konto& konto, const std::string& id,
                                          const std::string& ordner) {
  const std::string account = konto_oder_verbundenes(konto, konto_id());
  auto notiz = TRY(store().notiz(account, id));
  if (!notiz) return std::unexpected(ApiError::ungueltig("Diese Notiz gibt es hier nicht."));
  if (notiz->collection == ordner) return id;
  Backend* backend = anbieter_fuer(*this, account, id, notizen_ablage);
  if (!backend) {
    TRY(store().notiz_ablegen(account, id, ordner));
    return id;
  }
  notiz->id = TRY(vom_anbieter(backend->note_move(*notiz, ordner)));
  notiz->collection = ordner;
  TRY(store().notiz_merken(*notiz));
  if (notiz->id != id) TRY(store().notiz_loeschen(account, id));
  return notiz->id;
}

ApiResult<SammelordnerDto> Api::notizordner_anlegen(const Konto& konto, const std::string& name) {
  const auto ordner = TRY(neuer_ordner(name, TRY(backend_von(konto))->note_folder_create(name)));
  TRY(store().notizordner_merken(ordner));
  return SammelordnerDto{ordner.id, ordner.account, ordner.name, ordner.standard};
}

ApiResult<void> Api::notizordner_entfernen(const Konto& konto, const std::string& id) {
  TRY(vom_anbieter(TRY(backend_von(konto))->note_folder_delete(id)));
  TRY(store().notizordner_entfernen(konto_oder_verbundenes(konto, konto_id()), id));
  return {};
}

}  // namespace tamrek_app
