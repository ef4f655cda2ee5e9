#include <algorithm>
#include <iterator>

#include "base/unicode.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/loeschen.h"
#include "store/ordner.h"
#include "store/spalten.h"

// Settings and accounts.
namespace tamrek_store {

Result<std::optional<std::string>> meta(Store& store, std::string_view key) {
  return store.db().first<std::string>("SELECT value FROM meta WHERE key = ?1", key);
}

Result<void> set_meta(Store& store, std::string_view key, std::string_view value) {
  return store.db().run(
      "INSERT INTO meta (key, value) VALUES (?1, ?2) ON CONFLICT(key) DO UPDATE SET value = excluded.value",
      key, value);
}

Result<std::optional<std::string>> konto_wert(Store& store, std::string_view account, std::string_view key) {
  return store.db().first<std::string>("SELECT value FROM account_settings WHERE account = ?1 AND key = ?2",
                                       account, key);
}

Result<void> set_konto_wert(Store& store, std::string_view account, std::string_view key,
                            std::string_view value) {
  return store.db().run(
      "INSERT INTO account_settings (account, key, value) VALUES (?1, ?2, ?3) "
      "ON CONFLICT(account, key) DO UPDATE SET value = excluded.value",
      account, key, value);
}

Result<void> set_geladen_bis(Store& store, std::string_view account, Eintragsart art, int64_t bis) {
  const std::string key = "geladen_" + std::string(base::text_of(art)), value = std::to_string(bis);
  if (TRY(konto_wert(store, account, key)) == value) return {};
  return set_konto_wert(store, account, key, value);
}

Result<std::vector<AccountId>> accounts(Store& store) {
  return store.db().all<AccountId>(
      "SELECT id FROM accounts WHERE id NOT IN (SELECT account FROM " ENTFERNTE_KONTEN ") ORDER BY id");
}

Result<bool> account_da(Store& store, std::string_view account) {
  return std::ranges::count(TRY(accounts(store)), account) > 0;
}

Result<std::optional<AccountId>> account_mit_adresse(Store& store, std::string_view adresse) {
  const std::vector<AccountId> alle = TRY(accounts(store));
  if (std::ranges::count(alle, adresse)) return AccountId(adresse);
  const auto gleich = std::ranges::find(alle, base::lower(base::trim(adresse)),
                                        [](const AccountId& id) { return base::lower(id); });
  return gleich == alle.end() ? std::nullopt : std::optional(*gleich);
}

Result<std::vector<AccountId>> entfernte_konten(Store& store) {
  return store.db().all<AccountId>("SELECT account FROM " ENTFERNTE_KONTEN);
}

Result<void> konten_abmelden(Store& store, const std::vector<AccountId>& ids, std::string_view hauptkonto) {
  const std::string liste = base::to_json(ids);
  return store.db().transaction([&]() -> Result<void> {
    for (const Sql sql : {Sql("INSERT OR REPLACE INTO account_settings (account, key, value) "
                              "SELECT id, 'entfernt', '1' FROM accounts "
                              "WHERE id IN (SELECT value FROM json_each(?1))"),
                          // Its mail is hidden by the mark, as are its settings and the texts of its mail.
                          Sql("DELETE FROM outbox WHERE account IN (SELECT value FROM json_each(?1))"),
                          Sql("DELETE FROM folders WHERE account IN (SELECT value FROM json_each(?1))"),
                          Sql("DELETE FROM termine WHERE account IN (SELECT value FROM json_each(?1))"),
                          Sql("DELETE FROM aufgaben WHERE account IN (SELECT value FROM json_each(?1))"),
                          Sql("DELETE FROM notizen WHERE account IN (SELECT value FROM json_each(?1))")})
      TRY(store.db().run(sql, liste));
    return store.db().run(
        "UPDATE meta SET value = ?2 WHERE key = 'ms_konto' AND value IN (SELECT value FROM json_each(?1))",
        liste, hauptkonto);
  });
}

Result<void> ensure_account(Store& store, std::string_view id, std::string_view display_name) {
  TRY(store.db().run(
      "INSERT OR IGNORE INTO accounts (id, display_name, email, backend) VALUES (?1, ?2, ?1, 'graph')", id,
      display_name));
  // What was switched off for it when it was here before, however its address was written then.
  TRY(store.db().run(
      "UPDATE OR IGNORE account_settings SET account = ?1 WHERE account <> ?1 "
      "AND key <> 'entfernt' AND lower(account) = lower(?1) AND account NOT IN (SELECT id FROM accounts)",
      id));
  if (std::ranges::count(TRY(entfernte_konten(store)), id))
    return std::unexpected(
        StoreError::datenbank(std::string(id) + " wird noch entfernt. Bitte gleich noch einmal versuchen."));
  return {};
}

Result<std::vector<KontoUebersicht>> account_uebersicht(Store& store) {
  return store.db().all<KontoUebersicht>(R"(
    SELECT a.id, a.display_name,
           (SELECT COUNT(*) FROM folders WHERE account = a.id),
           (SELECT COALESCE(SUM(gesamt), 0) FROM ordner_stand WHERE account = a.id),
           COALESCE((SELECT value FROM account_settings WHERE account = a.id AND key = 'protokoll'), 'graph')
    FROM accounts a WHERE a.id NOT IN (SELECT account FROM )" ENTFERNTE_KONTEN R"() ORDER BY a.id)");
}

namespace {

// Tables that may hold as much as there is mail, or nearly.
#define EINIGE_DES_KONTOS(tabelle, schluessel)                                             \
  "DELETE FROM " tabelle " WHERE (" schluessel ") IN (SELECT " schluessel " FROM " tabelle \
  " WHERE account = ?1 LIMIT ?2)"

Result<void> grosses_leeren(Datenbank& db, std::string_view account, std::initializer_list<Sql> einige) {
  for (const Sql sql : einige)
    TRY(schrittweise(db, 5000, [&](uint32_t zeilen) -> Result<bool> {
      return TRY(db.changed(sql, account, zeilen)) == zeilen;
    }));
  return {};
}

// Where nearly all mail goes, its words go before the last thousand messages do: later that would keep others
// from writing for seconds.
Result<std::vector<ItemId>> fast_alle_loeschen(Datenbank& db, std::string_view account) {
  Loeschmenge fast_alle = alle_des_kontos;
  fast_alle.bleiben = 1000;
  auto ids = TRY(nachrichten_vorab_loeschen(db, fast_alle, account));
  if (TRY(db.one<bool>(
          "SELECT EXISTS (SELECT 1 FROM messages LIMIT 1 OFFSET 500) "
          "AND NOT EXISTS (SELECT 1 FROM messages LIMIT 1 OFFSET 1700) "
          "AND EXISTS (SELECT 1 FROM mail_fts_idx LIMIT 1 OFFSET 1000)")))  // a row for each page
    TRY(woerter_aussortieren(db));
  return ids;
}

struct Schalter {
  std::string key, value;
  FIELDS(key, value)
};

}  // namespace

// Both begin with the sync state: should the removal be interrupted, the next sync fetches everything again.

Result<std::vector<ItemId>> delete_account(Store& store, std::string_view account) {
  TRY(alles_neu_lesen(store, account));
  TRY(grosses_leeren(store.db(), account,
                     {EINIGE_DES_KONTOS("embed_queue", "rowid"), EINIGE_DES_KONTOS("termine", "rowid"),
                      EINIGE_DES_KONTOS("assist_ergebnis", "rowid"), EINIGE_DES_KONTOS("kontakte", "rowid"),
                      EINIGE_DES_KONTOS("baseline", "account, collection, id")}));
  auto ids = TRY(nachrichten_vorab_loeschen(store.db(), alle_des_kontos, account));
  TRY(store.db().transaction([&]() -> Result<void> {
    TRY(nachrichten_loeschen(store.db(), alle_des_kontos, ids, account));
    const auto ausgeschaltet = TRY(store.db().all<Schalter>(
        "SELECT key, value FROM account_settings WHERE account = ?1 AND "
        "(key = 'ki_umfang' AND value IN ('aus', 'knopf') OR key = 'meldungen_an' AND value = '0') "
        "UNION ALL SELECT key, json_set(value, '$.quittungen', json('{}')) FROM account_settings "
        "WHERE account = ?1 AND key = 'kalender.erinnerungen.v1' AND json_valid(value)",
        account));
    TRY(store.db().run("DELETE FROM accounts WHERE id = ?1", account));  // a trigger removes the rest
    // Former versions marked accounts that were gone already, and those could never come back.
    TRY(store.db().run("DELETE FROM account_settings WHERE account = ?1 AND key = 'entfernt'", account));
    // A shared mailbox comes back by itself. Nothing of it may get to a model then that wasn't to.
    for (const Schalter& jeder : ausgeschaltet) TRY(set_konto_wert(store, account, jeder.key, jeder.value));
    return {};
  }));
  return ids;
}

Result<std::vector<ItemId>> konto_leeren(Store& store, std::string_view account) {
  TRY(serverwechsel(store, account, /*andere_art=*/true));
  TRY(alles_neu_lesen(store, account));
  TRY(grosses_leeren(
      store.db(), account,
      {EINIGE_DES_KONTOS("embed_queue", "rowid"), EINIGE_DES_KONTOS("termine", "rowid"),
       EINIGE_DES_KONTOS("kontakte", "rowid"), EINIGE_DES_KONTOS("baseline", "account, collection, id")}));
  auto ids = TRY(fast_alle_loeschen(store.db(), account));
  std::ranges::move(TRY(nachrichten_vorab_loeschen(store.db(), alle_des_kontos, account)),
                    std::back_inserter(ids));
  TRY(store.db().transaction([&]() -> Result<void> {
    TRY(nachrichten_loeschen(store.db(), alle_des_kontos, ids, account));
    for (const Sql sql :
         {Sql("DELETE FROM sync_state WHERE account = ?1"), Sql("DELETE FROM baseline WHERE account = ?1"),
          Sql("DELETE FROM embed_queue WHERE account = ?1"), Sql("DELETE FROM kontakte WHERE account = ?1"),
          Sql("DELETE FROM termine WHERE account = ?1"), Sql("DELETE FROM kontaktordner WHERE account = ?1"),
          Sql("DELETE FROM aufgabenordner WHERE account = ?1"),
          Sql("DELETE FROM notizordner WHERE account = ?1"),
          Sql("DELETE FROM account_settings WHERE account = ?1 AND key GLOB 'geladen_*'")})
      TRY(store.db().run(sql, account));
    return {};
  }));
  return ids;
}

Result<NotizenUndAufgaben> notizen_und_aufgaben(Store& store, std::string_view account) {
  return store.db().one<NotizenUndAufgaben>(
      "SELECT (SELECT COUNT(*) FROM notizen WHERE account = ?1), "
      "(SELECT COUNT(*) FROM aufgaben WHERE account = ?1)",
      account);
}

Result<Bestand> kontobestand(Store& store, std::string_view account, int64_t now_ms) {
  return store.db().one<Bestand>(R"(
    SELECT (SELECT COUNT(*) FROM kontakte WHERE account = ?1),
           (SELECT COUNT(*) FROM termine WHERE account = ?1),
           (SELECT COUNT(*) FROM aufgaben WHERE account = ?1 AND erledigt = 0),
           (SELECT COUNT(*) FROM aufgaben WHERE account = ?1 AND erledigt = 0 AND faellig_ms < ?2),
           (SELECT COUNT(*) FROM notizen WHERE account = ?1))",
                                 account, now_ms);
}

}  // namespace tamrek_store
