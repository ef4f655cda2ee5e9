#include "store/entwuerfe.h"
#include "store/assistent.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/nachrichten.h"
#include "store/postausgang.h"
#include "store/spalten.h"
#include "store/umzug.h"

// Drafts of which there is a newer version, and those that only this computer has so far. Such a draft lies
// among the messages with the mark of its job for an id.
namespace tamrek_store {

namespace {

struct Fruehere {
  std::string marke;
  ItemId id;
  FIELDS(marke, id)
};
struct Vermerk {
  std::string marke;
  AccountId konto;
  ItemId nachricht;
  std::string vorher;
  FIELDS(marke, konto, nachricht, vorher)
};

}  // namespace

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

Result<std::optional<Nachrichtenstelle>> gesendete_kopie(Store& store, std::string_view marke) {
  constexpr int64_t uhren_gehen_anders = 86'400'000;
  // Who writes to himself has it twice, and only the one that he sent names all who got it.
  return store.db().first<Nachrichtenstelle>(
      "SELECT m.account, m.id FROM outbox o JOIN messages m ON m.account = o.account AND m.received_at "
      "BETWEEN o.created_at - ?3 AND ifnull(o.done_at, o.created_at) + ?3 AND m.internet_id = ?2 WHERE "
      "o.client_token = ?1 ORDER BY m.folder IN (SELECT id FROM folders WHERE account = o.account AND "
      "role = 'sent') DESC LIMIT 1",
      marke, tamrek_core::internet_id_der_post(marke), uhren_gehen_anders);
}

Result<std::optional<AbgelehnterBrief>> abgelehnter_brief(Store& store, std::string_view marke) {
  return store.db().first<AbgelehnterBrief>(
      "SELECT account, payload FROM outbox WHERE client_token = ?1 AND done_at IS NULL AND art = 'Send' "
      "AND attempts > 0 AND new_id IS NULL",
      marke);
}

Result<void> entwurf_ersetzen(Store& store, std::string_view account, std::string_view id,
                              std::string_view fassung, std::string_view nach, int64_t now) {
  auto auftrag = NeuerAuftrag::aus("ersetzt-" + std::string(nach), AccountId(account),
                                   tamrek_core::DropDraft{ItemId(id)}, now);
  auftrag.nach = nach;
  auftrag.fassung = fassung;
  TRY(enqueue(store, auftrag));
  TRY(umzug_zeigen(store, auftrag.client_token));
  return nur_hier(nach) ? weiterleiten(store, Eintragsart::mail, account, id, nach) : Result<void>();
}

Result<std::optional<std::string>> ersetzt_durch(Store& store, std::string_view account,
                                                 std::string_view id) {
  if (auto nach = TRY(store.db().first<std::string>(
          "SELECT nach FROM outbox WHERE account = ?1 AND nachricht = ?2 AND art = 'DropDraft' "
          "ORDER BY rowid DESC",
          account, id)))
    return nach;
  // A server that answered too late has made a second draft of a letter. Its Message-ID tells which.
  return store.db().first<std::string>(
      "SELECT o.client_token FROM messages m JOIN outbox o ON o.art = 'Send' "
      "AND instr(m.internet_id, '<' || o.client_token || '@') = 1 "
      "WHERE m.account = ?1 AND m.id = ?2 AND m.fassung <> ''",
      account, id);
}

Result<void> ersatz_aufheben(Store& store, std::string_view nach) {
  return store.db().transaction([&]() -> Result<void> {
    // What only this computer had was written on and sent, perhaps: that takes the older one's place, too.
    const auto danach = TRY(store.db().first<std::string>(
        "SELECT nach FROM outbox WHERE art = 'DropDraft' AND nachricht = ?1 AND done_at IS NULL", nach));
    if (danach)
      TRY(store.db().run("UPDATE outbox SET nach = ?2 WHERE art = 'DropDraft' AND nach = ?1", nach, *danach));
    for (const auto& [marke, id] : TRY(store.db().all<Fruehere>(
             "SELECT client_token, nachricht FROM outbox WHERE art = 'DropDraft' AND nach = ?1 "
             "AND done_at IS NULL",
             nach))) {
      TRY(weiterleitung_aufheben(store, id, nach));
      TRY(outbox_verwerfen(store, marke));
    }
    TRY(store.db().run("DELETE FROM outbox WHERE art = 'DropDraft' AND nach = ?1", nach));
    TRY(store.db().run("UPDATE outbox SET done_at = ?2 WHERE done_at IS NULL AND nachricht = ?1", nach,
                       store.jetzt()));
    return store.db().run("DELETE FROM messages WHERE account IN (SELECT id FROM accounts) AND id = ?1",
                          nach);
  });
}

Result<void> brief_aufheben(Store& store, std::string_view nach) {
  TRY(ersatz_aufheben(store, nach));
  for (const auto& [marke, konto, nachricht, vorher] : TRY(store.db().all<Vermerk>(
           "SELECT client_token, account, nachricht, herkunft FROM outbox WHERE nach = ?1 "
           "AND art = 'MarkAnswered' AND done_at IS NULL",
           nach))) {
    // There may be another answer since.
    if (!TRY(store.db().changed(
            "UPDATE outbox SET herkunft = ?4 WHERE rowid = (SELECT MIN(n.rowid) FROM outbox n JOIN outbox d "
            "ON d.client_token = ?1 AND n.rowid > d.rowid WHERE n.account = ?2 AND n.nachricht = ?3 "
            "AND n.art = 'MarkAnswered' AND n.done_at IS NULL)",
            marke, konto, nachricht, vorher)))
      TRY(store.db().run("UPDATE messages SET antwort = ?3 WHERE account = ?1 AND id = ?2", konto, nachricht,
                         vorher));
    TRY(assist_zurueckholen(store, marke));
    TRY(outbox_verwerfen(store, marke));
  }
  return {};
}

Result<bool> ueberholte_fassungen_streichen(Store& store, std::string_view account) {
  bool gestrichen = false;
  for (const std::string& marke : TRY(store.db().all<std::string>(
           "SELECT o.client_token FROM outbox o JOIN outbox weg ON weg.account = o.account "
           "AND weg.nachricht = o.client_token AND weg.art = 'DropDraft' AND weg.done_at IS NULL "
           "WHERE o.account = ?1 AND o.art = 'SaveDraft' AND o.done_at IS NULL AND NOT EXISTS "
           "(SELECT 1 FROM outbox WHERE client_token = weg.nach AND art = 'Send' AND done_at IS NULL)",
           account)))
    gestrichen |= TRY(outbox_verwerfen_falls_offen(store, marke));
  return gestrichen;
}

bool nur_hier(std::string_view id) {
  return id.starts_with("qd-entwurf-");
}

Result<std::vector<Entstehende>> entstehende(Store& store, std::string_view account) {
  return store.db().all<Entstehende>(
      "SELECT o.client_token, f.id FROM outbox o JOIN folders f ON f.account = o.account AND f.role = "
      "'drafts' WHERE o.account = ?1 AND o.done_at IS NULL AND o." IST_POST,
      account);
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
