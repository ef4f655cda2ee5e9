#include "store/kennungen.h"

#include <algorithm>

#include "store/datenbank.h"
#include "store/nachrichten_lesen.h"
#include "store/postausgang.h"
#include "store/spalten.h"
#include "store/versuche.h"

namespace tamrek_store {

namespace {

// Of those that are gone, the oldest are forgotten.
constexpr int64_t hoechstens = 20'000;

struct Tabelle {
  Eintragsart art;
  Sql steht_hier, wiederkennung, vergessen, vermerken, loeschen, verwandte, weichen, umbenennen;
};
// The provider has yet to take the draft `frueher` away: a newer version has taken its place here, and
// `heute` leads there. All others that lead somewhere are called so now.
#define ERSETZT                                                                                       \
  "EXISTS (SELECT 1 FROM outbox o WHERE o.account = kennungen.account AND o.nachricht = frueher AND " \
  "o.art = 'DropDraft' AND o.done_at IS NULL)"
// Former attachments are known by their place: they keep their order.
#define TABELLE(art, tabelle, anhaenge)                                                                      \
  Tabelle {                                                                                                  \
    Eintragsart::art, "SELECT EXISTS (SELECT 1 FROM " tabelle " WHERE account = ?1 AND id = ?2)",            \
        "SELECT wiederkennung FROM " tabelle                                                                 \
        " WHERE account = ?1 AND id = ?2 AND wiederkennung <> '' "                                           \
        "UNION ALL SELECT wiederkennung FROM kennungen WHERE account = ?1 AND frueher = ?2 AND art = '" #art \
        "' AND wiederkennung <> '' LIMIT 1",                                                                 \
        "UPDATE " tabelle " SET wiederkennung = '' WHERE account = ?1 AND id = ?2",                          \
        "INSERT OR REPLACE INTO kennungen (account, art, frueher, wiederkennung, anhaenge) SELECT account, " \
        "'" #art "', id, wiederkennung, " anhaenge " FROM " tabelle " WHERE account = ?1 AND id = ?2",       \
        "DELETE FROM " tabelle " WHERE account = ?1 AND id = ?2",                                            \
        "SELECT id, 1 FROM " tabelle                                                                         \
        " WHERE account = ?1 AND wiederkennung = ?2 AND wiederkennung <> '' UNION ALL SELECT frueher, 0 "    \
        "FROM kennungen WHERE account = ?1 AND wiederkennung = ?2 AND wiederkennung <> '' "                  \
        "AND (heute = '' OR " ERSETZT ") AND art = '" #art "' AND NOT EXISTS (SELECT 1 FROM " tabelle        \
        " WHERE account = ?1 AND id = frueher)",                                                             \
        "DELETE FROM " tabelle " WHERE account = ?1 AND id = ?3 AND EXISTS (SELECT 1 FROM " tabelle          \
        " WHERE account = ?1 AND id = ?2)",                                                                  \
        "UPDATE " tabelle " SET id = ?3 WHERE account = ?1 AND id = ?2"                                      \
  }
constexpr Tabelle tabellen[] = {
    TABELLE(mail, "messages", "(SELECT json_group_array(value ->> 'id') FROM json_each(anhaenge))"),
    TABELLE(termin, "termine", "'[]'"), TABELLE(kontakt, "kontakte", "'[]'"),
    TABELLE(aufgabe, "aufgaben", "'[]'"), TABELLE(notiz, "notizen", "'[]'")};

const Tabelle& tabelle(Eintragsart art) {
  return *std::ranges::find(tabellen, art, &Tabelle::art);
}

// False: the entry isn't here.
Result<bool> vermerken(Datenbank& db, Eintragsart art, std::string_view account, std::string_view id) {
  if (TRY(db.changed(tabelle(art).vermerken, account, id)) == 0) return false;
  TRY(db.run("DELETE FROM kennungen WHERE nr <= last_insert_rowid() - ?1", hoechstens));
  return true;
}

constexpr std::string_view neu = "neu:";

}  // namespace

std::string name_des_formulars(std::string_view nummer) {
  return std::string(neu) + std::string(nummer);
}
bool noch_ohne_kennung(std::string_view id) {
  return id.starts_with(neu);
}

Result<ItemId> heutige_kennung(Datenbank& db, std::string_view account, std::string_view id) {
  return TRY(db.first<ItemId>(
                 "SELECT heute FROM kennungen WHERE account = ?1 AND frueher = ?2 AND heute <> ''", account,
                 id))
      .value_or(ItemId(id));
}
Result<ItemId> heutige_kennung(Store& store, std::string_view account, std::string_view id) {
  return heutige_kennung(store.db(), account, id);
}

Result<std::vector<std::string>> alle_kennungen(Store& store, std::string_view account, std::string_view id) {
  return store.db().all<std::string>(
      "SELECT ?2 UNION SELECT frueher FROM kennungen WHERE account = ?1 AND heute = ?2", account,
      TRY(heutige_kennung(store, account, id)));
}

Result<bool> steht_hier(Store& store, Eintragsart art, std::string_view account, std::string_view id) {
  return store.db().one<bool>(tabelle(art).steht_hier, account, id);
}

Result<bool> war_nachricht(Store& store, std::string_view account, std::string_view id) {
  return store.db().one<bool>(
      "SELECT EXISTS (SELECT 1 FROM messages WHERE account = ?1 AND id = ?2) OR EXISTS "
      "(SELECT 1 FROM kennungen WHERE account = ?1 AND ?2 = frueher AND art = 'mail')",
      account, id);
}

Result<bool> war_schon_hier(Store& store, std::string_view account, std::string_view id) {
  return store.db().one<bool>(
      "SELECT EXISTS (SELECT 1 FROM kennungen WHERE account = ?1 AND frueher = ?2) OR EXISTS "
      "(SELECT 1 FROM kennungen WHERE account = ?1 AND heute = ?2)",
      account, id);
}

Result<tamrek_core::Wiederkennung> wiederkennung_von(Store& store, Eintragsart art, std::string_view account,
                                                     std::string_view id) {
  return TRY(store.db().first<std::string>(tabelle(art).wiederkennung, account, id)).value_or("");
}

Result<void> wiederkennung_merken(Store& store, std::string_view account, std::string_view id,
                                  std::string_view wiederkennung) {
  return store.db().run(
      "INSERT OR IGNORE INTO kennungen (account, art, frueher, wiederkennung) VALUES (?1, 'mail', ?2, ?3)",
      account, id, wiederkennung);
}

Result<void> weiterleiten(Store& store, Eintragsart art, std::string_view account, std::string_view id,
                          std::string_view neue) {
  for (const Sql sql :
       {Sql("INSERT INTO kennungen (account, art, frueher, heute) VALUES (?1, ?4, ?2, ?3) "
            "ON CONFLICT (account, frueher) DO UPDATE SET heute = excluded.heute"),
        Sql("UPDATE kennungen SET heute = ?3 WHERE account = ?1 AND heute = ?2 AND art = ?4"),
        // What is gone stays known by its key.
        Sql("DELETE FROM kennungen WHERE account = ?1 AND frueher = ?3 AND art = ?4 AND heute <> ''")})
    TRY(store.db().run(sql, account, id, neue, art));
  return {};
}

Result<void> umbenennen(Store& store, Eintragsart art, std::string_view account, std::string_view id,
                        std::string_view neue) {
  if (id == neue) return {};
  return store.gebuendelt([&]() -> Result<void> {
    Datenbank& db = store.db();
    const bool hier = TRY(vermerken(db, art, account, id));
    const auto neuere_fassung = TRY(db.first<ItemId>(
        "SELECT heute FROM kennungen WHERE account = ?1 AND frueher = ?2 AND heute <> '' AND " ERSETZT,
        account, id));
    TRY(weiterleiten(store, art, account, id, neue));
    // A draft that was written on is not here any more, and has yet to be found at its provider. What it
    // leads to may be a newer version, which has a key of its own.
    if (!hier)
      TRY(
          db.run("INSERT OR IGNORE INTO kennungen (account, art, frueher, wiederkennung, anhaenge) "
                 "SELECT account, art, ?3, wiederkennung, anhaenge FROM kennungen "
                 "WHERE account = ?1 AND frueher = ?2 AND art = ?4 AND wiederkennung <> ''",
                 account, id, neue, art));
    // A sync may have brought it under the new id already. The former row has what the user did to it since.
    TRY(db.run(tabelle(art).weichen, account, id, neue));
    TRY(db.run(tabelle(art).umbenennen, account, id, neue));
    for (const Sql sql :
         {Sql("UPDATE messages SET thread = ?3 WHERE account = ?1 AND id = ?3 AND thread = ?2"),
          Sql("UPDATE outbox SET nachricht = ?3 WHERE account = ?1 AND nachricht = ?2 AND done_at IS NULL"),
          Sql("UPDATE OR REPLACE assist_ergebnis SET id = ?3 WHERE account = ?1 AND id = ?2"),
          Sql("UPDATE aufgaben SET quelle_nachricht = ?3 WHERE " AUS_NACHRICHT)})
      TRY(db.run(sql, account, id, neue));
    return neuere_fassung ? weiterleiten(store, art, account, neue, *neuere_fassung) : Result<void>();
  });
}

Result<void> weiterleitung_aufheben(Store& store, std::string_view id, std::string_view neue) {
  return store.db().run("UPDATE kennungen SET heute = iif(frueher = ?1, '', ?1) WHERE heute = ?2", id, neue);
}

Result<void> steht_fuer_sich(Store& store, std::string_view account, std::string_view id) {
  return store.db().run("DELETE FROM kennungen WHERE account = ?1 AND frueher = ?2 AND heute <> ''", account,
                        id);
}

Result<bool> austragen(Store& store, Eintragsart art, std::string_view account, std::string_view id) {
  bool da = false;
  TRY(store.gebuendelt([&]() -> Result<void> {
    da = TRY(vermerken(store.db(), art, account, id));
    return da ? store.db().run(tabelle(art).loeschen, account, id) : Result<void>();
  }));
  return da;
}

Result<void> weglegen(Store& store, std::string_view account, std::string_view id, std::string_view marke) {
  TRY(vermerken(store.db(), Eintragsart::mail, account, id));
  return store.db().run(
      "UPDATE messages SET account = 'outbox', id = ?3, folder = '' WHERE account = ?1 AND id = ?2", account,
      id, marke);
}

Result<void> wiederkennung_vergessen(Store& store, Eintragsart art, std::string_view account,
                                     std::string_view id) {
  return store.db().run(tabelle(art).vergessen, account, id);
}

Result<void> serverwechsel(Store& store, std::string_view account, bool andere_art) {
  TRY(anlaeufe_vergessen(store, account));
  // Where all rows go, windows and forms may still hold the newest. Those with the same key stay known as
  // well: none of them must be taken for another.
  TRY(
      store.db().run("WITH mail AS (SELECT id, folder, iif(?2, internet_id, wiederkennung) AS schluessel "
                     "FROM messages WHERE account = ?1) "
                     "INSERT OR REPLACE INTO kennungen (account, art, frueher, wiederkennung) "
                     "SELECT ?1, 'mail', id, schluessel FROM mail WHERE schluessel <> '' "
                     "AND (folder IN (SELECT id FROM folders WHERE account = ?1 AND role = 'drafts') "
                     "OR schluessel IN (SELECT schluessel FROM mail WHERE id IN "
                     "(SELECT nachricht FROM outbox WHERE account = ?1 AND done_at IS NULL) "
                     "OR ?2 AND id IN (SELECT id FROM messages WHERE account = ?1 "
                     "ORDER BY received_at DESC LIMIT 1000)))",
                     account, andere_art));
  // What has no such key is lost to its job.
  TRY(store.db().run(
      "UPDATE outbox SET attempts = ?3, last_error = 'Das Postfach liegt jetzt auf einem anderen "
      "Server, und dort ist diese Nachricht nicht wiederzuerkennen. Bitte ändere sie noch "
      "einmal.' WHERE account = ?1 AND done_at IS NULL AND nachricht <> '' "
      "AND nachricht NOT IN (SELECT client_token FROM outbox WHERE done_at IS NULL) "
      "AND NOT EXISTS (SELECT 1 FROM kennungen k WHERE k.account = ?1 AND k.frueher = nachricht "
      "AND k.wiederkennung GLOB iif(?2, '<*', '?*'))",
      account, andere_art, haengt_ab));
  if (!andere_art) return {};
  for (const Sql sql :
       {Sql("INSERT OR REPLACE INTO kennungen (account, art, frueher, wiederkennung) "
            "SELECT account, 'fassung', fassung, internet_id FROM messages "
            "WHERE account = ?1 AND internet_id <> '' AND fassung <> ''"),
        // A draft that is to go isn't here any more. Its version is that of the job that takes it away.
        Sql("INSERT OR REPLACE INTO kennungen (account, art, frueher, wiederkennung) "
            "SELECT o.account, 'fassung', o.fassung, k.wiederkennung FROM outbox o JOIN kennungen k "
            "ON k.account = o.account AND k.frueher = o.nachricht WHERE o.account = ?1 "
            "AND o.art = 'DropDraft' AND o.done_at IS NULL AND o.fassung <> '' AND k.wiederkennung <> ''")})
    TRY(store.db().run(sql, account));
  return {};
}

Result<void> fassung_wiedererkennen(Store& store, const tamrek_core::Message& entwurf) {
  if (entwurf.fassung.empty()) return {};
  // What leads to a version leads on with it: a mailbox may change its server more than once.
  return store.db().run(
      "WITH offene AS (SELECT frueher FROM kennungen WHERE account = ?1 AND wiederkennung = ?2 "
      "AND wiederkennung <> '' AND art = 'fassung' AND heute = '') "
      "UPDATE kennungen SET heute = ?3 WHERE account = ?1 AND art = 'fassung' "
      "AND (frueher IN offene OR heute IN offene)",
      entwurf.account, entwurf.internet_id, entwurf.fassung);
}

Result<std::vector<Verwandter>> verwandte(Store& store, Eintragsart art, std::string_view account,
                                          std::string_view wiederkennung) {
  return store.db().all<Verwandter>(tabelle(art).verwandte, account, wiederkennung);
}

Result<Anhangort> heutiger_anhang(Store& store, std::string_view account, std::string_view nachricht,
                                  std::string_view anhang) {
  Anhangort ort{TRY(heutige_kennung(store, account, nachricht)), std::string(anhang)};
  const auto platz =
      TRY(store.db().first<size_t>("SELECT j.key FROM kennungen k, json_each(k.anhaenge) j WHERE k.account = "
                                   "?1 AND k.heute = ?2 AND j.value = ?3 "
                                   "AND NOT EXISTS (SELECT 1 FROM messages, json_each(messages.anhaenge) a "
                                   "WHERE account = ?1 AND messages.id = ?2 AND "
                                   "a.value ->> 'id' = ?3) LIMIT 1",
                                   account, ort.nachricht, anhang));
  if (!platz) return ort;
  if (const auto heute = TRY(message_row(store, account, ort.nachricht));
      heute && *platz < heute->anhaenge.size())
    ort.anhang = heute->anhaenge[*platz].id;
  return ort;
}

}  // namespace tamrek_store
