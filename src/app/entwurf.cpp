#include "app/entwurf.h"

#include <algorithm>

#include "app/texte.h"
#include "base/bytes.h"
#include "base/try.h"
#include "core/auftrag.h"
#include "core/zerlegen.h"
#include "store/adressen.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"

namespace tamrek_app {

using namespace tamrek_core;
using tamrek_store::Store;

namespace {

// Of one of its files, until the provider gives it one.
std::string dateikennung(std::string_view name) {
  return "datei " + std::string(name);
}

}  // namespace

Result<std::optional<Message>> vorlaeufiger_entwurf(Store& store, const std::string& konto,
                                                    const std::string& marke, const NeueSendung& sendung,
                                                    std::string text, int64_t now) {
  const auto alle = TRY(mail_folders(store, konto));
  const auto ordner = std::ranges::find(alle, FolderRole::drafts, &Folder::role);
  if (ordner == alle.end()) return std::nullopt;
  Message entwurf{.id = marke,
                  .account = konto,
                  .folder = ordner->id,
                  .from = {konto, TRY(tamrek_store::eigener_name(store, konto))},
                  .to = personen(sendung.an),
                  .cc = personen(sendung.cc),
                  .bcc = personen(sendung.bcc),
                  .subject = sendung.betreff,
                  .body_text = std::move(text),
                  .body_html = sendung.html,
                  .received_at = now,
                  .is_read = true,
                  .has_attachments = !sendung.anhaenge.empty(),
                  .attachments = {},
                  .extensions = {},
                  .anlass = {},
                  .internet_id = tamrek_core::internet_id_der_post(marke)};
  entwurf.wiederkennung = entwurf.internet_id;  // its mailbox may be moved before anybody has listed it
  for (const mime::NeuerAnhang& anhang : sendung.anhaenge)
    entwurf.attachments.push_back({dateikennung(anhang.name), anhang.name, anhang.art, anhang.daten.size()});
  return entwurf;
}

Result<std::optional<AnhangInhalt>> datei_des_entwurfs(Store& store, std::string_view marke,
                                                       std::string_view kennung) {
  const auto inhalt = TRY(outbox_inhalt(store, marke));
  if (!inhalt) return std::nullopt;
  for (const Datei& datei : zerlegen(inhalt->payload).dateien)
    if (datei.kennung.empty() && dateikennung(datei.name) == kennung)
      if (auto bytes = base::base64_decode_lenient(datei.base64))
        return AnhangInhalt{datei.art, std::move(*bytes)};
  return std::nullopt;
}

Result<void> noch_gueltig(Store& store, const Vorgaenger& entwurf) {
  auto nach = TRY(ersetzt_durch(store, entwurf.konto, entwurf.id));
  if (!nach)
    nach = TRY(ersetzt_durch(store, entwurf.konto, TRY(heutige_kennung(store, entwurf.konto, entwurf.id))));
  if (!nach) return {};
  return std::unexpected(ApiError::ungueltig(
      tamrek_store::nur_hier(*nach)
          ? "Von diesem Entwurf gibt es schon eine neuere Fassung. Sie steht bei den Entwürfen."
          : "Dieser Entwurf ist schon gesendet."));
}

tamrek_store::Result<std::string> gesehene_fassung(Store& store, const Vorgaenger& entwurf) {
  // What a window has saved itself is as its job has made it, however late that was.
  const std::string damals =
      tamrek_store::nur_hier(entwurf.id) ? TRY(gespeicherte_fassung(store, entwurf.id)) : entwurf.fassung;
  return heutige_kennung(store, entwurf.konto, damals);
}

tamrek_store::Result<void> ersetzen(Store& store, const Vorgaenger& entwurf, std::string_view marke,
                                    int64_t now) {
  // It went with its mailbox, and nobody would ever carry the job out.
  if (!TRY(account_da(store, entwurf.konto))) return {};
  const ItemId heute = TRY(heutige_kennung(store, entwurf.konto, entwurf.id));
  // One that this window has saved may stand nowhere: the folder for drafts isn't known yet.
  const auto stand = TRY(outbox_stand_von(store, heute));
  const bool entsteht = stand && !stand->verworfen;
  if (!entsteht && !TRY(war_nachricht(store, entwurf.konto, heute))) return {};
  const std::string gesehen = TRY(gesehene_fassung(store, entwurf));
  const std::string jetzt = TRY(heutige_fassung(store, entwurf.konto, heute));
  if (!jetzt.empty() && jetzt != gesehen) return {};
  // Another device has sent it, and the user was told so: it is a letter now.
  if (jetzt.empty() && !entsteht &&
      TRY(steht_hier(store, tamrek_store::Eintragsart::mail, entwurf.konto, heute)))
    return {};
  return entwurf_ersetzen(store, entwurf.konto, heute, gesehen, marke, now);
}

}  // namespace tamrek_app
