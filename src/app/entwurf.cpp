#include "app/entwurf.h"

#include <algorithm>

#include "app/texte.h"
#include "base/bytes.h"
#include "base/try.h"
#include "core/auftrag.h"
#include "core/entwurf.h"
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

std::string stand_von(const tamrek_store::MessageRow& zeile, tamrek_store::Empfaenger empfaenger) {
  Message entwurf;
  entwurf.subject = zeile.subject;
  entwurf.to = std::move(empfaenger.to);
  entwurf.cc = std::move(empfaenger.cc);
  entwurf.bcc = std::move(empfaenger.bcc);
  entwurf.body_text = zeile.body_text;
  entwurf.body_html = zeile.body_html;
  return entwurfsstand(entwurf);
}

}  // namespace

std::string dateikennung(std::string_view name) {
  return "datei " + std::string(name);
}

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

Result<std::string> heutiger_stand(Store& store, std::string_view konto, std::string_view id) {
  const auto zeile = tamrek_store::nur_hier(id) ? std::nullopt : TRY(message_row(store, konto, id));
  return zeile ? stand_von(*zeile, TRY(empfaenger_von(store, konto, id))) : "";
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

tamrek_store::Result<void> ersetzen(Store& store, const Vorgaenger& entwurf, std::string_view marke,
                                    int64_t now) {
  // It went with its mailbox, and nobody would ever carry the job out.
  if (!TRY(account_da(store, entwurf.konto))) return {};
  const ItemId heute = TRY(heutige_kennung(store, entwurf.konto, entwurf.id));
  if (!TRY(war_nachricht(store, entwurf.konto, heute))) return {};
  const auto zeile = TRY(message_row(store, entwurf.konto, heute));
  if (zeile && !entwurf.stand.empty() &&
      stand_von(*zeile, TRY(empfaenger_von(store, entwurf.konto, heute))) != entwurf.stand)
    return {};
  return entwurf_ersetzen(store, entwurf.konto, {heute, tamrek_store::nur_hier(heute) ? "" : entwurf.stand},
                          marke, now);
}

}  // namespace tamrek_app
