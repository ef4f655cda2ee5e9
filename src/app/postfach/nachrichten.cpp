#include "store/nachrichten.h"
#include "app/anbieter.h"
#include "app/entwurf.h"
#include "app/konto.h"
#include "app/postfach.h"
#include "base/try.h"
#include "core/mimekopf.h"
#include "core/mimeteil.h"
#include "store/entwuerfe.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "store/postausgang.h"
#include "store/umzug.h"
#include "sync/aenderungen.h"
#include "sync/wiederkehr.h"

namespace tamrek_app {

using namespace tamrek_core;
using tamrek_store::Store;

Result<std::shared_ptr<Backend>> Postfach::backend() const {
  if (zugang_.backend) return zugang_.backend;
  if (fehlt_) return std::unexpected(ApiError::ablage(fehlt_->text, fehlt_->grund));
  return std::unexpected(ApiError::nicht_angebunden(konto()));
}

Result<Capabilities> Postfach::kann() {
  if (zugang_.backend) return zugang_.backend->capabilities();
  const auto gemerkt = base::from_json<Capabilities>(TRY(konto_wert(store(), konto(), "kann")).value_or(""));
  // One that was never attached since it was entered is taken for one that keeps everything.
  return gemerkt ? *gemerkt : Capabilities{.tasks = true, .notes = true};
}

Result<tamrek_sync::Absprache::Schreibrecht> Postfach::eingriff(std::initializer_list<std::string_view> ids) {
  auto recht = zugang_.absprache->eingriff(ids);
  // A window may still write for a mailbox that is gone. Nobody would ever see what is stored for it.
  if (!recht || (!konto().empty() && !TRY(account_da(store(), konto()))))
    return std::unexpected(ApiError::ablage(konto() + " wurde inzwischen entfernt."));
  return recht;
}

Result<std::string> Postfach::nachricht_suchen(const std::string& id) {
  return TRY(tamrek_sync::nachricht_holen(zugang_, id)).value_or(id);
}

Result<AnhangInhalt> Postfach::anhang_holen(const std::string& nachricht, const std::string& anhang) {
  if (tamrek_store::nur_hier(nachricht))
    if (auto datei = TRY(datei_des_entwurfs(store(), nachricht, anhang))) return std::move(*datei);
  const std::string wo = TRY(nachricht_suchen(nachricht));
  if (tamrek_store::nur_hier(wo)) return std::unexpected(ApiError::not_found(nachricht));
  const auto heute = TRY(heutiger_anhang(store(), konto(), wo, anhang));
  auto inhalt = TRY(backend())->attachment(heute.nachricht, heute.anhang);
  // Since the message was moved, or uploaded as a draft, its files are called something else, too. The list
  // of them that lies here may be the one from before, and another device may have moved it just now.
  if (!inhalt && inhalt.error().kind() == ErrorKind::NotFound &&
      (TRY(nachricht_auffrischen(heute.nachricht)) ||
       TRY(tamrek_sync::verschobene_holen(zugang_, heute.nachricht))))
    if (const auto neu = TRY(heutiger_anhang(store(), konto(), wo, anhang)); neu.anhang != heute.anhang)
      inhalt = TRY(backend())->attachment(neu.nachricht, neu.anhang);
  return vom_abgleich(std::move(inhalt));
}

Result<AnhangInhalt> Postfach::einladung_holen(const std::string& nachricht) {
  const std::string heute = TRY(nachricht_suchen(nachricht));
  auto termin = mimeteil(TRY(vom_abgleich(TRY(backend())->quelltext(heute))), "text/calendar");
  if (!termin) return std::unexpected(ApiError::ablage("Der Anbieter hat den Termin nicht mitgeliefert."));
  // The recipient's program takes it for an invitation by its method, and answers whoever has invited.
  std::string art = "text/calendar; charset=utf-8";
  if (const std::string_view was = mime_parameter(termin->art, "method"); !was.empty())
    art += "; method=" + std::string(was);
  return AnhangInhalt{std::move(art), std::move(termin->inhalt)};
}

Result<bool> Postfach::nachricht_auffrischen(const std::string& id) {
  if (konto().empty() || !zugang_.backend || tamrek_store::nur_hier(id)) return false;
  const tamrek_sync::Absprache::Abruf abruf(*zugang_.absprache);
  std::vector<Item> geholt = TRY(vom_abgleich(zugang_.backend->fetch({id})));
  auto* nachricht = geholt.empty() ? nullptr : std::get_if<Message>(&geholt.front());
  if (!nachricht) return false;
  const auto recht = TRY(eingriff({}));
  nachricht->account = konto();
  bool gilt = false;
  TRY(store().gebuendelt([&]() -> tamrek_store::Result<void> {
    gilt = TRY(tamrek_sync::OffeneAenderungen::lesen(store(), konto(), abruf)).anwenden(*nachricht);
    return gilt ? upsert_message(store(), *nachricht) : tamrek_store::Result<void>();
  }));
  return gilt;
}

Result<bool> Postfach::entwurf_auffrischen(const std::string& id) {
  if (!zugang_.backend || tamrek_store::nur_hier(id)) return false;
  const std::string vorher = TRY(heutige_fassung(store(), konto(), id));
  // Perhaps our own move was carried out and its answer got lost: then its job finds the message again.
  if (!TRY(nachricht_auffrischen(id)) && !TRY(zieht_um(store(), konto(), id)) &&
      !TRY(tamrek_sync::verschobene_holen(zugang_, id))) {
    const auto recht = TRY(eingriff({id}));
    TRY(austragen(store(), tamrek_store::Eintragsart::mail, konto(), id));
  }
  return TRY(heutige_fassung(store(), konto(), id)) != vorher;
}

Result<tamrek_sync::FlushReport> Postfach::postausgang_leeren(int64_t jetzt) {
  if (!zugang_.backend) return tamrek_sync::FlushReport{};
  return zugang_.flush_outbox(ladung, jetzt);
}

}  // namespace tamrek_app
