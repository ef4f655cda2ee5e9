#include "store/entwuerfe.h"
#include "base/bytes.h"
#include "core/texte.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/nachrichten.h"
#include "store/postausgang.h"
#include "store/spalten.h"

// Drafts of which there is a newer version, and those that only this computer has so far. Such a draft lies
// among the messages with the mark of its job for an id.
namespace tamrek_store {

namespace {

// "ersetzt-<the draft>-<the job that takes its place>": both find the job that takes the old draft away.
std::string ersatzanfang(std::string_view account, std::string_view id) {
  return "ersetzt-" + base::fnv1a_hex(tamrek_core::doc_key(account, id)) + "-";
}

}  // namespace

Result<void> entwurf_ersetzen(Store& store, std::string_view account, const tamrek_core::DropDraft& entwurf,
                              std::string_view nach, int64_t now) {
  TRY(enqueue(store, NeuerAuftrag::aus(ersatzanfang(account, entwurf.id) + std::string(nach),
                                       AccountId(account), entwurf, now)));
  TRY(austragen(store, Eintragsart::mail, account, entwurf.id));
  return nur_hier(nach) ? weiterleiten(store, Eintragsart::mail, account, entwurf.id, nach) : Result<void>();
}

Result<std::optional<std::string>> ersetzt_durch(Store& store, std::string_view account,
                                                 std::string_view id) {
  const std::string anfang = ersatzanfang(account, id);
  auto nach = TRY(store.db().first<std::string>(
      "SELECT substr(client_token, length(?1) + 1) FROM outbox "
      "WHERE client_token >= ?1 AND client_token < ?1 || 'z' ORDER BY rowid DESC LIMIT 1",
      anfang));
  if (nach || nur_hier(id)) return nach;
  // It may have been replaced while only this computer had it.
  const auto marke = TRY(
      store.db().first<std::string>("SELECT client_token FROM outbox WHERE client_token GLOB 'qd-entwurf-*' "
                                    "AND account = ?1 AND new_id = ?2",
                                    account, id));
  if (marke) return ersetzt_durch(store, account, *marke);
  return std::nullopt;
}

std::string_view ersatz_fuer(std::string_view auftrag) {
  return auftrag.starts_with("ersetzt-") ? auftrag.substr(ersatzanfang("", "").size()) : "";
}

Result<void> ersatz_aufheben(Store& store, std::string_view nach) {
  return store.db().transaction([&]() -> Result<void> {
    // What only this computer had was written on and sent, perhaps: that takes the older one's place, too.
    const auto danach = TRY(store.db().first<std::string>(
        "SELECT substr(client_token, 26) FROM outbox WHERE art = 'DropDraft' AND nachricht = ?1 "
        "AND done_at IS NULL",
        nach));
    if (danach)
      TRY(
          store.db().run("UPDATE outbox SET client_token = substr(client_token, 1, 25) || ?2 "
                         "WHERE art = 'DropDraft' AND substr(client_token, 26) = ?1",
                         nach, danach));
    const auto frueherer = TRY(store.db().first<tamrek_core::ItemId>(
        "DELETE FROM outbox WHERE art = 'DropDraft' AND substr(client_token, 26) = ?1 RETURNING nachricht",
        nach));
    if (frueherer) TRY(weiterleitung_aufheben(store, *frueherer, nach));
    if (!nur_hier(nach)) return {};
    TRY(store.db().run("DELETE FROM outbox WHERE done_at IS NULL AND nachricht = ?1", nach));
    return store.db().run("DELETE FROM messages WHERE account IN (SELECT id FROM accounts) AND id = ?1",
                          nach);
  });
}

bool nur_hier(std::string_view id) {
  return id.starts_with("qd-entwurf-");
}

Result<std::vector<Entstehende>> entstehende(Store& store, std::string_view account) {
  return store.db().all<Entstehende>(
      "SELECT o.client_token, f.id FROM outbox o JOIN folders f ON f.account = o.account AND f.role = "
      "'drafts' WHERE o.account = ?1 AND o.done_at IS NULL AND o.attempts < ?2 AND o." IST_POST,
      account, haengt_ab);
}

Result<void> entwurf_angekommen(Store& store, std::string_view account, std::string_view marke,
                                const std::optional<ItemId>& id) {
  // Pages that show it and jobs that wait for it go on with the new id.
  if (id) {
    // The user may have saved a newer version before this one was there. That is what it leads to.
    const ItemId neuere = TRY(heutige_kennung(store, account, marke));
    TRY(umbenennen(store, Eintragsart::mail, account, marke, *id));
    return neuere == marke ? Result<void>() : weiterleiten(store, Eintragsart::mail, account, *id, neuere);
  }
  TRY(austragen(store, Eintragsart::mail, account, marke));
  return {};
}

}  // namespace tamrek_store
