#include <set>

#include "base/sperre.h"
#include "store/datenbank.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/postausgang.h"
#include "store/spalten.h"
#include "store/umzug.h"

// The outbox. A job is open while done_at is NULL. The latest finished rows stay, so that a
// job that is queued or carried out a second time is recognised as done.
namespace tamrek_store {

using tamrek_core::Mutation;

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
  return TRY(db.changed(
             "INSERT OR IGNORE INTO outbox (client_token, account, art, nachricht, ziel, payload, "
             "created_at, brief, nach, fassung, "
             "betreff, herkunft) SELECT ?1, ?2, ?3, ?4, ?5, ?6, "
             "MAX(?7, COALESCE((SELECT MAX(created_at) FROM outbox WHERE account = ?2 "
             "AND done_at IS NULL), 0)), ?8, ?9, COALESCE(NULLIF(?10, ''), m.fassung, ''), "
             "COALESCE(m.subject, ''), COALESCE(iif(?3 = 'MarkAnswered', m.antwort, m.folder), '') "
             "FROM (SELECT 1) LEFT JOIN messages m ON m.account = ?2 AND m.id = ?4",
             auftrag.client_token, auftrag.account, auftrag.art, auftrag.nachricht, auftrag.ziel,
             auftrag.payload, auftrag.created_at, auftrag.brief, auftrag.nach, auftrag.fassung)) > 0;
}

Result<bool> enqueue(Store& store, const NeuerAuftrag& auftrag) {
  return auftrag_eintragen(store.db(), auftrag);
}

Result<std::optional<std::string>> briefmarke(Store& store, std::string_view brief,
                                              tamrek_core::Auftragsart art) {
  return store.db().first<std::string>(
      "SELECT client_token FROM outbox WHERE brief = ?1 AND brief <> '' AND art = ?2 ORDER BY rowid DESC",
      brief, art);
}

#define ABGELEGT "new_id IS NOT NULL"
// A clock that was set back keeps none of them waiting.
#define RUHT "ab - ?3 BETWEEN 1 AND ?4"

Result<std::vector<Auftrag>> pending(Store& store, std::string_view account, uint32_t n, const Reihe& reihe) {
  // What is done with a draft waits until the provider has it, and so knows it by another id than the mark of
  // its job. An edit that waits for a letter doesn't hold up the later ones of its message.
  return store.db().all<Auftrag>(
      "SELECT client_token, attempts, art FROM outbox o WHERE done_at IS NULL AND account = ?1 "
      "AND attempts < ?5 AND NOT " RUHT
      " AND NOT (art = 'Move' AND ziel IN (SELECT value FROM json_each(?6))) "
      "AND NOT EXISTS (SELECT 1 FROM outbox v WHERE v.client_token IN (o.nach, o.nachricht) "
      "AND v.done_at IS NULL) "
      "AND NOT EXISTS (SELECT 1 FROM outbox f WHERE f.account = o.account AND f.nachricht = o.nachricht "
      "AND f.nachricht <> '' AND f.nach = '' AND f.done_at IS NULL AND f.attempts < ?5 "
      "AND (f.created_at, f.rowid) < (o.created_at, o.rowid)) "
      "ORDER BY client_token = ?7, art = 'TakeBack', NOT " IST_POST ", created_at, rowid LIMIT ?2",
      account, n, reihe.now, laengste_ruhe_ms, haengt_ab, base::to_json(reihe.geschlossen), reihe.zuletzt);
}

Result<std::optional<int64_t>> naechster_versuch(Store& store, std::string_view account, int64_t now) {
  return store.db().one<std::optional<int64_t>>(
      "SELECT MIN(ab) - ?3 FROM outbox WHERE done_at IS NULL AND account = ?1 AND attempts < ?2 AND " RUHT,
      account, haengt_ab, now, laengste_ruhe_ms);
}

Result<std::optional<Auftragsinhalt>> outbox_inhalt(Store& store, std::string_view client_token) {
  return store.db().first<Auftragsinhalt>(
      "SELECT nachricht, herkunft, ziel, nach, new_id, fassung, payload FROM outbox WHERE client_token = ?1 "
      "AND "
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
      "DELETE FROM outbox WHERE rowid <= (SELECT MAX(rowid) FROM outbox) - 1000 AND done_at IS NOT NULL "
      "AND art NOT IN ('Send', 'SaveDraft', 'DropDraft')");
}

Result<void> mark_abgelegt(Store& store, std::string_view client_token, const std::optional<ItemId>& entwurf,
                           std::string_view fassung) {
  return store.db().run(
      "UPDATE outbox SET new_id = ?2, fassung = ?3 WHERE client_token = ?1 AND done_at IS NULL", client_token,
      entwurf, fassung);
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

Result<void> ruhen_lassen(Store& store, std::string_view client_token, int64_t bis) {
  return store.db().run("UPDATE outbox SET ab = ?2 WHERE client_token = ?1", client_token, bis);
}

Result<void> ruhe_beenden(Store& store, std::string_view account) {
  return store.db().run("UPDATE outbox SET ab = 0 WHERE account = ?1 AND done_at IS NULL AND ab <> 0",
                        account);
}

Result<void> mark_dead(Store& store, std::string_view client_token, std::string_view text,
                       uint32_t attempts) {
  // What was taken back meanwhile isn't given up: the next run asks what became of it.
  return store.db().run(
      "UPDATE outbox SET attempts = ?3, last_error = ?2 WHERE client_token = ?1 AND art <> 'TakeBack'",
      client_token, text, attempts);
}

// What follows on a letter, and the draft whose place it takes.
#define STILL                                                                                       \
  "(attempts = 0 AND (nach <> '' OR art = 'DropDraft' OR EXISTS (SELECT 1 FROM outbox weg WHERE "   \
  "weg.account = outbox.account AND weg.nachricht = outbox.client_token AND weg.art = 'DropDraft' " \
  "AND weg.done_at IS NULL)))"

Result<std::vector<OffenerAuftrag>> outbox_offen(Store& store, std::string_view account) {
  return store.db().all<OffenerAuftrag>(
      "SELECT client_token, art, nachricht, betreff, ziel, "
      "CASE WHEN " IST_POST
      " THEN substr(payload, 1, 65536) ELSE '' END, attempts, last_error, created_at, " ABGELEGT ", " STILL
      " FROM outbox WHERE done_at IS NULL AND account = ?1 AND art <> 'TakeBack' ORDER BY created_at, rowid",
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
      "SELECT COUNT(*) FROM outbox WHERE done_at IS NULL AND account = ?1 AND art IN ('Send', 'SaveDraft')",
      account);
}

Result<OutboxStand> outbox_stand(Store& store, uint32_t schwelle) {
  return store.db().one<OutboxStand>(
      "SELECT COUNT(*), COALESCE(SUM(attempts >= ?1), 0) FROM outbox "
      "WHERE done_at IS NULL AND art <> 'TakeBack' AND NOT " STILL,
      schwelle);
}

Result<std::optional<AuftragStand>> outbox_stand_von(Store& store, std::string_view client_token) {
  return store.db().first<AuftragStand>(
      "SELECT done_at IS NOT NULL, art = 'TakeBack', new_id FROM outbox WHERE client_token = ?1",
      client_token);
}

Result<void> outbox_verwerfen(Store& store, std::string_view client_token) {
  return store.db().transaction([&]() -> Result<void> {
    TRY(umzug_verbergen(store, client_token));
    const auto auftrag = TRY(store.db().first<Betroffene>(
        "DELETE FROM outbox WHERE client_token = ?1 RETURNING account, nachricht, herkunft", client_token));
    return auftrag ? nachlesen_vormerken(store, auftrag->konto, auftrag->id) : Result<void>();
  });
}

Result<std::shared_ptr<void>> outbox_beginnen(Store& store, std::string_view client_token, bool verworfen) {
  auto marken = unterwegs().lock_trotzdem();
  const auto stand = TRY(outbox_stand_von(store, client_token));
  if (!stand || stand->erledigt || stand->verworfen != verworfen || !marken->emplace(client_token).second)
    return nullptr;
  return std::make_shared<Unterwegs>(std::string(client_token));
}

Result<bool> outbox_verwerfen_falls_offen(Store& store, std::string_view client_token, bool auch_gesendet) {
  const auto marken = unterwegs().lock_trotzdem();
  return store.db().transaction([&]() -> Result<bool> {
    const auto stand = TRY(outbox_stand_von(store, client_token));
    if (!stand || stand->erledigt || (stand->new_id && !auch_gesendet)) return false;
    if (stand->verworfen) return true;
    // The provider may have got something of a letter or a draft, or be busy with it right now. Whoever finds
    // out what became of it, perhaps another run of the program, sees by this that it was taken back.
    if (TRY(store.db().changed("UPDATE outbox SET art = 'TakeBack', attempts = 0, last_error = NULL, ab = 0 "
                               "WHERE client_token = ?1 AND art IN ('Send', 'SaveDraft')",
                               client_token))) {
      // Once there was a draft to send it may even have gone: then nothing is as before.
      if (!stand->new_id) TRY(brief_aufheben(store, client_token));
      return true;
    }
    if (marken->contains(client_token)) return false;
    TRY(umzug_verbergen(store, client_token));
    // That a draft was sent stays known.
    if (const auto entwurf = TRY(store.db().first<Betroffene>(
            "UPDATE outbox SET done_at = ?2, payload = '' WHERE client_token = ?1 AND art = 'DropDraft' "
            "RETURNING account, nachricht, herkunft",
            client_token, store.jetzt())))
      TRY(nachlesen_vormerken(store, entwurf->konto, entwurf->id));
    else
      TRY(outbox_verwerfen(store, client_token));
    return true;
  });
}

Result<void> doch_gesendet(Store& store, std::string_view client_token, std::string_view betreff) {
  if (nur_hier(client_token) ||
      !TRY(store.db().changed("UPDATE outbox SET art = 'Send' WHERE client_token = ?1 AND art = 'TakeBack'",
                              client_token)))
    return {};
  return store.db().run(
      "INSERT INTO meta (key, value) VALUES ('doch_gesendet', json_array(?1)) "
      "ON CONFLICT (key) DO UPDATE SET value = json_insert(value, '$[#]', ?1)",
      betreff);
}

Result<std::vector<std::string>> doch_gesendete(Store& store) {
  auto betreffe = TRY(store.db().all<std::string>(
      "SELECT value FROM json_each((SELECT value FROM meta WHERE key = 'doch_gesendet'))"));
  if (!betreffe.empty())
    TRY(store.db().run(
        "UPDATE meta SET value = (SELECT json_group_array(j.value) FROM json_each(meta.value) j "
        "WHERE j.value NOT IN (SELECT value FROM json_each(?1))) WHERE key = 'doch_gesendet'",
        base::to_json(betreffe)));
  return betreffe;
}

Result<void> zurueckgenommen(Store& store, std::string_view client_token, std::string_view account,
                             const std::optional<ItemId>& entwurf, std::string_view fassung) {
  return store.db().transaction([&]() -> Result<void> {
    TRY(outbox_verwerfen(store, client_token));
    TRY(brief_aufheben(store, client_token));
    if (!entwurf) return {};
    auto weg = NeuerAuftrag::aus("verworfen-" + std::string(client_token), AccountId(account),
                                 tamrek_core::DropDraft{*entwurf}, store.jetzt());
    weg.fassung = fassung;
    TRY(wiederkennung_merken(store, account, *entwurf, tamrek_core::internet_id_der_post(client_token)));
    TRY(enqueue(store, weg));
    return {};
  });
}

Result<std::optional<Betroffene>> outbox_betroffene(Store& store, std::string_view client_token) {
  return store.db().first<Betroffene>(
      "SELECT account, nachricht, herkunft FROM outbox WHERE art = 'DropDraft' AND nach = ?1 AND done_at IS "
      "NULL",
      client_token);
}

#define NACHZULESENDE "WHERE account = ?1 AND key = 'nachzulesen'"
#define LESBARE "iif(json_valid(account_settings.value), account_settings.value, '[]')"

Result<void> nachlesen_vormerken(Store& store, std::string_view account, std::string_view id) {
  if (id.empty() || nur_hier(id)) return {};
  return store.db().run(
      "INSERT INTO account_settings (account, key, value) VALUES (?1, 'nachzulesen', json_array(?2)) "
      "ON CONFLICT (account, key) DO UPDATE SET value = json_insert(" LESBARE ", '$[#]', ?2)",
      account, id);
}

Result<std::vector<ItemId>> nachzulesende(Store& store, std::string_view account) {
  return store.db().all<ItemId>(
      "SELECT value FROM json_each((SELECT " LESBARE " FROM account_settings " NACHZULESENDE "))", account);
}

Result<void> nachgelesen(Store& store, std::string_view account, const std::vector<ItemId>& ids) {
  return store.db().run(
      "UPDATE account_settings SET value = (SELECT json_group_array(j.value) FROM json_each(" LESBARE
      ") j WHERE j.value NOT IN (SELECT value FROM json_each(?2))) " NACHZULESENDE,
      account, base::to_json(ids));
}

Result<void> outbox_ordner_umbenennen(Store& store, std::string_view account, std::string_view alt,
                                      std::string_view neu) {
  return store.db().run(
      "UPDATE outbox SET ziel = iif(ziel = ?2, ?3, ziel), herkunft = iif(herkunft = ?2, ?3, herkunft) "
      "WHERE account = ?1 AND done_at IS NULL AND ?2 IN (ziel, herkunft)",
      account, alt, neu);
}

Result<void> outbox_zuruecksetzen(Store& store, std::string_view client_token, bool auch_angehalten) {
  return store.db().transaction([&]() -> Result<void> {
    const auto haengt =
        TRY(store.db().first<bool>("UPDATE outbox SET attempts = 0, last_error = NULL, ab = 0, "
                                   "new_id = NULLIF(new_id, '') "
                                   "WHERE client_token = ?1 AND done_at IS NULL AND (?2 OR attempts < ?3) "
                                   "RETURNING herkunft = ''",
                                   client_token, auch_angehalten, haengt_ab));
    return haengt.value_or(false) ? umzug_zeigen(store, client_token) : Result<void>();
  });
}

}  // namespace tamrek_store
