#include <set>

#include "base/sperre.h"
#include "store/datenbank.h"
#include "store/entwuerfe.h"
#include "store/postausgang.h"
#include "store/spalten.h"
#include "store/umzug.h"

// The outbox. A job is open while done_at is NULL. The latest finished rows stay, so that a
// job that is queued or carried out a second time is recognised as done.
namespace tamrek_store {

using tamrek_core::Mutation;

#define VERMERK_NACH "antwort-nach-"

namespace {

// The jobs that the provider is busy with. Not in the file: when the process ends, they are open again.
base::Sperre<std::set<std::string, std::less<>>>& unterwegs() {
  static auto& marken = *new base::Sperre<std::set<std::string, std::less<>>>;  // outlives all threads
  return marken;
}

struct Unterwegs {
  std::string marke;
  ~Unterwegs() { unterwegs().lock_trotzdem()->erase(marke); }
};

}  // namespace

NeuerAuftrag NeuerAuftrag::aus(std::string client_token, AccountId account, Mutation mutation,
                               int64_t created_at) {
  NeuerAuftrag auftrag{.client_token = std::move(client_token),
                       .account = std::move(account),
                       .art = tamrek_core::art(mutation),
                       .created_at = created_at};
  if (const ItemId* id = betrifft(mutation)) auftrag.nachricht = *id;
  if (const auto* move = std::get_if<tamrek_core::Move>(&mutation)) auftrag.ziel = move->to;
  auftrag.payload = auftragsinhalt(std::move(mutation));
  return auftrag;
}

// Jobs go out in the order of their times. A clock that was set back must not turn them round.
Result<bool> auftrag_eintragen(Datenbank& db, const NeuerAuftrag& auftrag) {
  return TRY(db.changed("INSERT OR IGNORE INTO outbox (client_token, account, art, nachricht, ziel, payload, "
                        "created_at, "
                        "betreff, herkunft) SELECT ?1, ?2, ?3, ?4, ?5, ?6, "
                        "MAX(?7, COALESCE((SELECT MAX(created_at) FROM outbox WHERE account = ?2 "
                        "AND done_at IS NULL), 0)), "
                        "COALESCE(m.subject, ''), COALESCE(m.folder, '') "
                        "FROM (SELECT 1) LEFT JOIN messages m ON m.account = ?2 AND m.id = ?4",
                        auftrag.client_token, auftrag.account, auftrag.art, auftrag.nachricht, auftrag.ziel,
                        auftrag.payload, auftrag.created_at)) > 0;
}

Result<bool> enqueue(Store& store, const NeuerAuftrag& auftrag) {
  return auftrag_eintragen(store.db(), auftrag);
}

Result<std::optional<std::string>> outbox_marke(Store& store, std::string_view ende) {
  return store.db().first<std::string>(
      "SELECT client_token FROM outbox WHERE substr(client_token, -length(?1)) = ?1 AND " IST_POST, ende);
}

std::string vermerk_nach(std::string_view brief) {
  return VERMERK_NACH + std::string(brief);
}

std::string_view folgt_auf(std::string_view client_token) {
  constexpr std::string_view vermerk = VERMERK_NACH;
  if (client_token.starts_with(vermerk)) return client_token.substr(vermerk.size());
  return ersatz_fuer(client_token);
}

Result<std::vector<Auftrag>> pending(Store& store, std::string_view account, uint32_t n) {
  // Stuck jobs come last, so that they cannot keep newer mail from being sent.
  return store.db().all<Auftrag>(
      "SELECT client_token, attempts, art FROM outbox WHERE done_at IS NULL AND account = ?1 "
      "ORDER BY attempts >= ?3, created_at, rowid LIMIT ?2",
      account, n, haengt_ab);
}

Result<std::optional<Auftragsinhalt>> outbox_inhalt(Store& store, std::string_view client_token) {
  return store.db().first<Auftragsinhalt>(
      "SELECT nachricht, herkunft, ziel, payload FROM outbox WHERE client_token = ?1 AND "
      "done_at IS NULL",
      client_token);
}

Result<void> mark_done_mit_kennung(Store& store, std::string_view client_token, int64_t time,
                                   const std::optional<ItemId>& new_id) {
  // Nothing reads the payload of a finished job; it holds every attachment sent.
  TRY(
      store.db().run("UPDATE outbox SET done_at = ?2, last_error = NULL, new_id = ?3, payload = '' "
                     "WHERE client_token = ?1",
                     client_token, time, new_id));
  return store.db().run(
      "DELETE FROM outbox WHERE rowid <= (SELECT MAX(rowid) FROM outbox) - 1000 AND done_at IS NOT NULL");
}

Result<void> outbox_ueberholte_abschliessen(Store& store, std::string_view client_token, int64_t time) {
  return store.db().run(
      "UPDATE outbox SET done_at = ?2, last_error = NULL, payload = '' FROM "
      "(SELECT rowid AS nummer, account AS konto, art AS diese, nachricht AS ihre, created_at AS zeit "
      "FROM outbox WHERE client_token = ?1) "
      "WHERE done_at IS NULL AND account = konto AND nachricht = ihre AND art = diese "
      "AND (created_at, outbox.rowid) < (zeit, nummer)",
      client_token, time);
}

Result<uint32_t> mark_failed(Store& store, std::string_view client_token, std::string_view text) {
  // None when the user discarded the job meanwhile.
  return TRY(store.db().first<uint32_t>("UPDATE outbox SET attempts = attempts + 1, last_error = ?2 "
                                        "WHERE client_token = ?1 RETURNING attempts",
                                        client_token, text))
      .value_or(0);
}

Result<void> mark_wartend(Store& store, std::string_view client_token, std::string_view text) {
  return store.db().run("UPDATE outbox SET last_error = ?2 WHERE client_token = ?1", client_token, text);
}

Result<void> mark_dead(Store& store, std::string_view client_token, std::string_view text,
                       uint32_t attempts) {
  return store.db().run("UPDATE outbox SET attempts = ?3, last_error = ?2 WHERE client_token = ?1",
                        client_token, text, attempts);
}

Result<std::vector<OffenerAuftrag>> outbox_offen(Store& store, std::string_view account) {
  return store.db().all<OffenerAuftrag>(
      "SELECT client_token, art, nachricht, betreff, ziel, "
      "CASE WHEN " IST_POST
      " THEN substr(payload, 1, 65536) ELSE '' END, attempts, last_error, created_at "
      "FROM outbox WHERE done_at IS NULL AND account = ?1 ORDER BY created_at, rowid",
      account);
}

Result<std::vector<Mutation>> outbox_aenderungen(Store& store, std::string_view account) {
  std::vector<Mutation> aenderungen;
  TRY(store.db().each(
      "SELECT art, nachricht, ziel, payload FROM outbox WHERE done_at IS NULL AND account = ?1 AND attempts "
      "< ?2 "
      "AND NOT " IST_POST " ORDER BY created_at, rowid",
      [&](Row& row) {
        std::optional<tamrek_core::Auftragsart> art;
        std::string nachricht, ziel, payload;
        row.read(art, nachricht, ziel, payload);
        if (!art) return;
        if (auto aenderung = tamrek_core::auftrag_lesen(*art, "", nachricht, ziel, std::move(payload)))
          aenderungen.push_back(std::move(*aenderung));
      },
      account, haengt_ab));
  return aenderungen;
}

Result<uint64_t> ungesendet(Store& store, std::string_view account) {
  return store.db().one<uint64_t>(
      "SELECT COUNT(*) FROM outbox WHERE done_at IS NULL AND account = ?1 AND " IST_POST, account);
}

Result<OutboxStand> outbox_stand(Store& store, uint32_t schwelle) {
  return store.db().one<OutboxStand>(
      "SELECT COUNT(*), COALESCE(SUM(attempts >= ?1), 0) FROM outbox "
      "WHERE done_at IS NULL AND NOT (attempts = 0 AND "
      "(art = 'DropDraft' OR client_token GLOB '" VERMERK_NACH "*'))",
      schwelle);
}

Result<std::optional<AuftragStand>> outbox_stand_von(Store& store, std::string_view client_token) {
  return store.db().first<AuftragStand>(
      "SELECT done_at IS NOT NULL, new_id FROM outbox WHERE client_token = ?1", client_token);
}

Result<void> outbox_verwerfen(Store& store, std::string_view client_token) {
  return store.db().run("DELETE FROM outbox WHERE client_token = ?1", client_token);
}

Result<std::shared_ptr<void>> outbox_beginnen(Store& store, std::string_view client_token) {
  auto marken = unterwegs().lock_trotzdem();
  const auto stand = TRY(outbox_stand_von(store, client_token));
  if (!stand || stand->erledigt || !marken->emplace(client_token).second) return nullptr;
  return std::make_shared<Unterwegs>(std::string(client_token));
}

Result<bool> outbox_verwerfen_falls_offen(Store& store, std::string_view client_token) {
  const auto marken = unterwegs().lock_trotzdem();
  if (marken->contains(client_token)) return false;
  return store.db().transaction([&]() -> Result<bool> {
    const auto stand = TRY(outbox_stand_von(store, client_token));
    if (!stand || stand->erledigt) return false;
    TRY(umzug_verbergen(store, client_token));
    // That a draft was sent stays known.
    if (TRY(store.db().changed(
            "UPDATE outbox SET done_at = ?2, payload = '' WHERE client_token = ?1 AND art = "
            "'DropDraft'",
            client_token, store.jetzt())) > 0)
      return true;
    TRY(outbox_verwerfen(store, client_token));
    TRY(ersatz_aufheben(store, client_token));
    return true;
  });
}

Result<std::optional<Betroffene>> outbox_betroffene(Store& store, std::string_view client_token) {
  return store.db().first<Betroffene>(
      "SELECT account, nachricht, herkunft FROM outbox WHERE client_token = ?1 AND NOT " IST_POST
      " UNION ALL SELECT account, nachricht, herkunft FROM outbox "
      "WHERE art = 'DropDraft' AND substr(client_token, 26) = ?1 AND done_at IS NULL",
      client_token);
}

Result<void> outbox_ordner_umbenennen(Store& store, std::string_view account, std::string_view alt,
                                      std::string_view neu) {
  return store.db().run(
      "UPDATE outbox SET ziel = iif(ziel = ?2, ?3, ziel), herkunft = iif(herkunft = ?2, ?3, herkunft) "
      "WHERE account = ?1 AND done_at IS NULL AND ?2 IN (ziel, herkunft)",
      account, alt, neu);
}

Result<void> outbox_zuruecksetzen(Store& store, std::string_view client_token) {
  return store.db().transaction([&]() -> Result<void> {
    const auto haengt = TRY(store.db().first<bool>(
        "UPDATE outbox SET attempts = 0, last_error = NULL WHERE client_token = ?1 AND done_at IS NULL "
        "RETURNING herkunft = ''",
        client_token));
    return haengt.value_or(false) ? umzug_zeigen(store, client_token) : Result<void>();
  });
}

}  // namespace tamrek_store
