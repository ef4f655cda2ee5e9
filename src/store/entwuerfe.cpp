#include "store/entwuerfe.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/nachrichten.h"
#include "store/postausgang.h"
#include "store/spalten.h"

// Drafts of which there is a newer version, and those that only this computer has so far. Such a draft lies
// among the messages with the mark of its job for an id.
namespace tamrek_store {

Result<std::string> gespeicherte_fassung(Store& store, std::string_view marke) {
  return TRY(store.db().first<std::string>("SELECT fassung FROM outbox WHERE client_token = ?1", marke))
      .value_or("");
}

Result<std::string> heutige_fassung(Store& store, std::string_view account, std::string_view id) {
  return TRY(store.db().first<std::string>("SELECT fassung FROM messages WHERE account = ?1 AND id = ?2",
                                           account, id))
      .value_or("");
}

Result<bool> ist_entwurf(Store& store, std::string_view account, std::string_view id) {
  return nur_hier(id) || !TRY(heutige_fassung(store, account, id)).empty();
}

Result<void> entwurf_ersetzen(Store& store, std::string_view account, std::string_view id,
                              std::string_view fassung, std::string_view nach, int64_t now) {
  auto auftrag = NeuerAuftrag::aus("ersetzt-" + std::string(nach), AccountId(account),
                                   tamrek_core::DropDraft{ItemId(id)}, now);
  auftrag.nach = nach;
  auftrag.fassung = fassung;
  TRY(enqueue(store, auftrag));
  TRY(austragen(store, Eintragsart::mail, account, id));
  return nur_hier(nach) ? weiterleiten(store, Eintragsart::mail, account, id, nach) : Result<void>();
}

Result<std::optional<std::string>> ersetzt_durch(Store& store, std::string_view account,
                                                 std::string_view id) {
  return store.db().first<std::string>(
      "SELECT nach FROM outbox WHERE account = ?1 AND nachricht = ?2 AND art = 'DropDraft' "
      "ORDER BY rowid DESC",
      account, id);
}

Result<void> ersatz_aufheben(Store& store, std::string_view nach) {
  return store.db().transaction([&]() -> Result<void> {
    // What only this computer had was written on and sent, perhaps: that takes the older one's place, too.
    const auto danach = TRY(store.db().first<std::string>(
        "SELECT nach FROM outbox WHERE art = 'DropDraft' AND nachricht = ?1 AND done_at IS NULL", nach));
    if (danach)
      TRY(store.db().run("UPDATE outbox SET nach = ?2 WHERE art = 'DropDraft' AND nach = ?1", nach, *danach));
    const auto frueherer = TRY(store.db().first<Betroffene>(
        "DELETE FROM outbox WHERE art = 'DropDraft' AND nach = ?1 RETURNING account, nachricht, herkunft",
        nach));
    if (frueherer) {
      TRY(weiterleitung_aufheben(store, frueherer->id, nach));
      TRY(nachlesen_vormerken(store, frueherer->konto, frueherer->id));
    }
    if (!nur_hier(nach)) return {};
    TRY(store.db().run("DELETE FROM outbox WHERE done_at IS NULL AND nachricht = ?1", nach));
    return store.db().run("DELETE FROM messages WHERE account IN (SELECT id FROM accounts) AND id = ?1",
                          nach);
  });
}

Result<std::vector<std::string>> vergebliche_fassungen(Store& store, std::string_view account) {
  return store.db().all<std::string>(
      "SELECT client_token FROM outbox o WHERE account = ?1 AND art = 'SaveDraft' AND done_at IS NULL "
      "AND attempts >= ?2 AND EXISTS (SELECT 1 FROM outbox n WHERE n.account = ?1 AND n.art = 'DropDraft' "
      "AND n.nachricht = o.client_token AND n.done_at IS NULL)",
      account, haengt_ab);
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
                                const std::optional<ItemId>& id, std::string_view fassung) {
  if (!id) {  // nor is there anything left to do with it
    TRY(austragen(store, Eintragsart::mail, account, marke));
    return store.db().run(
        "UPDATE outbox SET done_at = ?3 WHERE account = ?1 AND nachricht = ?2 AND done_at IS NULL", account,
        marke, store.jetzt());
  }
  // Windows that have saved it go on with it, and with this version.
  for (const Sql sql : {Sql("UPDATE outbox SET fassung = ?3 WHERE ?2 = client_token AND account = ?1"),
                        Sql("UPDATE outbox SET fassung = ?3 WHERE account = ?1 AND nachricht = ?2 "
                            "AND done_at IS NULL"),
                        Sql("UPDATE messages SET fassung = ?3 WHERE account = ?1 AND id = ?2")})
    TRY(store.db().run(sql, account, marke, fassung));
  return umbenennen(store, Eintragsart::mail, account, marke, *id);
}

}  // namespace tamrek_store
