#include <span>
#include <unordered_set>

#include "core/namen.h"
#include "store/adressen.h"
#include "store/datenbank.h"
#include "store/konten.h"
#include "store/spalten.h"

// The memory of addresses and categories, and how the user addresses people.
namespace tamrek_store {

using tamrek_core::Address;

std::optional<std::string> adresse_schluessel(std::string_view text) {
  text = base::trim(text);
  if (const size_t offen = text.rfind('<'); offen != text.npos)
    if (const size_t zu = text.find('>', offen); zu != text.npos)
      text = base::trim(text.substr(offen + 1, zu - offen - 1));
  std::string schluessel = base::lower_ascii(text);
  for (const std::string_view vorsatz : {"smtp:", "mailto:"})
    if (schluessel.starts_with(vorsatz)) {
      schluessel = base::trim(std::string_view(schluessel).substr(vorsatz.size()));
      break;
    }
  const size_t at = schluessel.find('@');
  if (at == schluessel.npos || at == 0 || at + 1 == schluessel.size() ||
      schluessel.find('@', at + 1) != schluessel.npos)
    return std::nullopt;
  for (size_t i = 0; i < schluessel.size();)
    if (base::is_space(base::next_char(schluessel, i))) return std::nullopt;
  return schluessel;
}

Result<void> korrespondenten_merken(Datenbank& db, const tamrek_core::Message& message, bool neu) {
  std::unordered_set<std::string> gesehen;
  for (const std::span<const Address> liste :
       {std::span(&message.from, 1), std::span(message.to), std::span(message.cc)})
    for (const Address& address : liste) {
      const auto schluessel = adresse_schluessel(address.email);
      if (!schluessel || !gesehen.insert(*schluessel).second) continue;
      TRY(
          db.run("INSERT INTO adressen_bekannt (schluessel, name, anzahl) VALUES (?1, ?2, 1) "
                 "ON CONFLICT(schluessel) DO UPDATE SET anzahl = anzahl + ?3, name = "
                 "COALESCE(excluded.name, name) "
                 "WHERE ?3 OR excluded.name <> COALESCE(name, '')",
                 *schluessel, zeigbarer_name(address), neu));
    }
  if (!TRY(db.one<bool>(
          "SELECT EXISTS (SELECT 1 FROM folders WHERE account = ?1 AND id = ?2 AND role = 'sent')",
          message.account, message.folder)))
    return {};
  for (const Address& address : message.to)
    if (const auto schluessel = adresse_schluessel(address.email))
      TRY(db.run("UPDATE adressen_bekannt SET angeschrieben = 1 WHERE schluessel = ?1 AND NOT angeschrieben",
                 *schluessel));
  return {};
}

Result<void> gesendet_vermerken(Store& store, const std::vector<Address>& adressen, int64_t time) {
  return store.db().transaction([&]() -> Result<void> {
    for (const Address& address : adressen)
      if (const auto schluessel = adresse_schluessel(address.email))
        TRY(store.db().run(
            "INSERT INTO gesendet_an (schluessel, adresse, name, anzahl, zuletzt_ms) VALUES (?1, ?2, ?3, 1, "
            "?4) "
            "ON CONFLICT(schluessel) DO UPDATE SET name = COALESCE(name, excluded.name), "
            "anzahl = anzahl + 1, zuletzt_ms = excluded.zuletzt_ms",
            *schluessel, address.email, zeigbarer_name(address), time));
    return {};
  });
}

Result<std::vector<BekannteAdresse>> bekannte_adressen(Store& store, uint32_t n) {
  std::vector<BekannteAdresse> adressen;
  // With a single MAX, SQLite takes the name from the row that holds the maximum: the contact's, else the one
  // written to, else the correspondent's. Whom the user has written to or has among the contacts comes first:
  // by writing often, somebody with a colleague's name would get into the colleague's place. In a shared
  // address book anybody may have made the contact.
  TRY(store.db().each(R"(
      SELECT schluessel, name, vorrang >= 2 FROM (
        SELECT schluessel, name, SUM(anzahl) AS anzahl, SUM(gewaehlt) AS gewaehlt, MAX(vorrang) AS vorrang FROM (
          SELECT schluessel, name, anzahl, angeschrieben AS gewaehlt, name IS NOT NULL AS vorrang FROM adressen_bekannt
          UNION ALL
          SELECT schluessel, name, anzahl, 1, 2 * (name IS NOT NULL) FROM gesendet_an
          UNION ALL
          SELECT a.adresse, NULLIF(k.name, ''), 1, NOT k.geteilt, iif(k.geteilt, 1, 3) * (k.name <> '')
          FROM kontakt_adressen a JOIN (
            SELECT account, id, name,
                   account IN (SELECT account FROM account_settings WHERE key = 'protokoll' AND value GLOB '*-geteilt')
                   OR (account, ordner) IN (SELECT account, id FROM kontaktordner WHERE geteilt) AS geteilt
            FROM kontakte
          ) k ON k.account = a.account AND k.id = a.kontakt
        ) GROUP BY schluessel
      ) ORDER BY gewaehlt > 0 DESC, anzahl DESC, schluessel LIMIT ?1)",
                      [&](Row& row) {
                        BekannteAdresse& address = adressen.emplace_back();
                        row.read(address.email, address.name, address.vertraut);
                      },
                      n));
  return adressen;
}

Result<std::optional<std::string>> eigener_name(Store& store, std::string_view account) {
  const auto namen = TRY(store.db().all<std::string>(R"(
      SELECT from_name FROM (
        SELECT from_name, from_email FROM messages
        WHERE account = ?1 AND folder IN (SELECT id FROM folders WHERE account = ?1 AND role = 'sent')
        ORDER BY received_at DESC LIMIT 50
      ) WHERE lower(from_email) = lower(?1) AND from_name IS NOT NULL
      UNION ALL
      SELECT k.name FROM kontakt_adressen a JOIN kontakte k ON k.account = a.account AND k.id = a.kontakt
      WHERE a.account = ?1 AND a.adresse = ?2)",
                                                     account, adresse_schluessel(account)));
  for (const std::string& name : namen)
    if (auto zeigbar = tamrek_core::zeigbarer_name({std::string(account), name})) return zeigbar;
  return std::nullopt;
}

Result<std::vector<std::string>> vermerkte_adressen(Store& store) {
  return store.db().all<std::string>("SELECT adresse FROM eigene_adressen ORDER BY adresse");
}

Result<void> eigene_adresse_setzen(Store& store, std::string_view address, int64_t time) {
  return store.db().run("INSERT OR IGNORE INTO eigene_adressen (adresse, seit_ms) VALUES (?1, ?2)",
                        base::lower(base::trim(address)), time);
}

Result<void> eigene_adresse_vergessen(Store& store, std::string_view address) {
  return store.db().run("DELETE FROM eigene_adressen WHERE adresse = ?1", base::lower(base::trim(address)));
}

// ---- categories

Result<void> kategorien_merken(Datenbank& db, const std::vector<std::string>& namen, int64_t jetzt) {
  for (const std::string& name : namen)
    if (const std::string_view kurz = base::trim(name); !kurz.empty())
      TRY(
          db.run("INSERT INTO kategorien_bekannt (name, zuletzt) VALUES (?1, ?2) "
                 "ON CONFLICT(name) DO UPDATE SET zuletzt = excluded.zuletzt",
                 kurz, jetzt));
  return {};
}

Result<std::vector<std::string>> kategorien_in_gebrauch(Store& store) {
  return store.db().all<std::string>("SELECT name FROM kategorien_bekannt ORDER BY name");
}

Result<void> kategorie_austragen(Store& store, std::string_view name) {
  return store.db().run("DELETE FROM kategorien_bekannt WHERE name = ?1", name);
}

// ---- salutations

Result<std::optional<AnredeEintrag>> anrede_lesen(Store& store, std::string_view account,
                                                  std::string_view address) {
  const auto schluessel = adresse_schluessel(address);
  if (!schluessel) return std::nullopt;
  return store.db().first<AnredeEintrag>(
      "SELECT adresse, anrede, herkunft, wann_ms FROM anreden WHERE account = ?1 AND adresse = ?2", account,
      *schluessel);
}

Result<std::vector<AnredeEintrag>> gemerkte_anreden(Store& store, std::string_view account) {
  return store.db().all<AnredeEintrag>(
      "SELECT adresse, anrede, herkunft, wann_ms FROM anreden WHERE account = ?1 ORDER BY adresse", account);
}

Result<bool> anrede_eintragen(Store& store, std::string_view account, std::string_view address, Anrede anrede,
                              int64_t time) {
  const auto schluessel = adresse_schluessel(address);
  if (!schluessel) return false;
  return TRY(store.db().changed(
             "INSERT INTO anreden (account, adresse, anrede, herkunft, wann_ms) "
             "VALUES (?1, ?2, ?3, 'gesetzt', ?4) ON CONFLICT(account, adresse) DO UPDATE SET "
             "anrede = excluded.anrede, herkunft = excluded.herkunft, wann_ms = excluded.wann_ms",
             account, *schluessel, anrede, time)) > 0;
}

Result<bool> anrede_vormerken(Store& store, std::string_view account, std::string_view address, Anrede anrede,
                              int64_t time) {
  const auto schluessel = adresse_schluessel(address);
  if (!schluessel) return false;
  return TRY(store.db().changed(
             "INSERT INTO anreden (account, adresse, anrede, herkunft, wann_ms) "
             "VALUES (?1, ?2, ?3, 'erschlossen', ?4) ON CONFLICT(account, adresse) DO UPDATE SET "
             "anrede = excluded.anrede, wann_ms = excluded.wann_ms "
             "WHERE herkunft = 'erschlossen' AND excluded.wann_ms >= wann_ms",
             account, *schluessel, anrede, time)) > 0;
}

Result<bool> anrede_streichen(Store& store, std::string_view account, std::string_view address) {
  const auto schluessel = adresse_schluessel(address);
  if (!schluessel) return false;
  return TRY(store.db().changed("DELETE FROM anreden WHERE account = ?1 AND adresse = ?2", account,
                                *schluessel)) > 0;
}

}  // namespace tamrek_store
