#include <unordered_set>

#include "core/namen.h"
#include "store/adressen.h"
#include "store/datenbank.h"
#include "store/einige.h"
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

namespace {

// Calls `merke` with key and name of everybody on the message, each key once.
template <class F>
Result<void> je_schluessel(const Address& from, const std::vector<Address>& to,
                           const std::vector<Address>& cc, F&& merke) {
  std::unordered_set<std::string> gesehen;
  const auto eine = [&](const Address& address) -> Result<void> {
    auto schluessel = adresse_schluessel(address.email);
    if (!schluessel) return {};
    const auto [einer, neu] = gesehen.insert(std::move(*schluessel));
    return neu ? merke(*einer, zeigbarer_name(address)) : Result<void>();
  };
  TRY(eine(from));
  for (const Address& address : to) TRY(eine(address));
  for (const Address& address : cc) TRY(eine(address));
  return {};
}

}  // namespace

Result<void> korrespondenten_merken(Datenbank& db, const tamrek_core::Message& message, bool neu) {
  TRY(je_schluessel(message.from, message.to, message.cc,
                    [&](const std::string& schluessel, const std::optional<std::string>& name) {
                      return db.run(
                          "INSERT INTO adressen_bekannt (schluessel, name, anzahl) VALUES (?1, ?2, 1) "
                          "ON CONFLICT(schluessel) DO UPDATE SET anzahl = anzahl + ?3, name = "
                          "COALESCE(excluded.name, name) "
                          "WHERE ?3 OR excluded.name <> COALESCE(name, '')",
                          schluessel, name, neu);
                    }));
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

// Others read and write in between, so what arrives meanwhile may be counted once less. Nothing is lost when
// it ends early: the next time begins anew.
Result<void> adressen_nachtragen(Store& store) {
  if (TRY(meta(store, "adressen_nachgetragen"))) return {};
  struct Bekannt {
    std::optional<std::string> name;
    int64_t name_von = 0;  // the newest message that has one
    uint64_t anzahl = 0;
    bool angeschrieben = false;
  };
  std::map<std::string, Bekannt> bekannt;
  constexpr int seite = 5000;
  int64_t zuletzt = 0;
  for (int gelesen = seite; gelesen == seite;) {
    gelesen = 0;
    TRY(store.db().each(
        "SELECT nr, received_at, from_email, from_name, an_liste, cc_liste, EXISTS (SELECT 1 FROM folders f "
        "WHERE f.account = m.account AND f.id = m.folder AND f.role = 'sent') FROM messages m WHERE nr > ?1 "
        "ORDER BY nr LIMIT ?2",
        [&](Row& row) {
          int64_t zeit = 0;
          Address from;
          std::vector<Address> to, cc;
          bool gesendet = false;
          row.read(zuletzt, zeit, from.email, from.name, json_oder_leer(to), json_oder_leer(cc), gesendet);
          ++gelesen;
          (void)je_schluessel(from, to, cc, [&](const std::string& schluessel, auto&& name) {
            Bekannt& einer = bekannt[schluessel];
            ++einer.anzahl;
            if (name && (!einer.name || zeit >= einer.name_von)) {
              einer.name = name;
              einer.name_von = zeit;
            }
            return Result<void>();
          });
          for (const Address& address : gesendet ? to : std::vector<Address>())
            if (const auto schluessel = adresse_schluessel(address.email))
              bekannt[*schluessel].angeschrieben = true;
        },
        zuletzt, seite));
  }
  auto naechster = bekannt.cbegin();
  TRY(nach_und_nach(store, bekannt.size(), [&](size_t) {
    const auto& [schluessel, einer] = *naechster++;
    // The larger count: some mail was counted when it came.
    return store.db().run(
        "INSERT INTO adressen_bekannt (schluessel, name, anzahl, angeschrieben) VALUES (?1, ?2, ?3, ?4) "
        "ON CONFLICT(schluessel) DO UPDATE SET anzahl = MAX(anzahl, excluded.anzahl), "
        "name = COALESCE(name, excluded.name), angeschrieben = MAX(angeschrieben, excluded.angeschrieben)",
        schluessel, einer.name, einer.anzahl, einer.angeschrieben);
  }));
  return set_meta(store, "adressen_nachgetragen", "1");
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
  // by writing often, somebody with a colleague's name would get into the colleague's place.
  TRY(store.db().each(R"(
      SELECT schluessel, name, vorrang >= 2 FROM (
        SELECT schluessel, name, SUM(anzahl) AS anzahl, SUM(gewaehlt) AS gewaehlt, MAX(vorrang) AS vorrang FROM (
          SELECT schluessel, name, anzahl, angeschrieben AS gewaehlt, name IS NOT NULL AS vorrang FROM adressen_bekannt
          UNION ALL
          SELECT schluessel, name, anzahl, 1, 2 * (name IS NOT NULL) FROM gesendet_an
          UNION ALL
          SELECT a.adresse, NULLIF(k.name, ''), 1, 1, 3 * (k.name <> '')
          FROM kontakt_adressen a JOIN kontakte k ON k.account = a.account AND k.id = a.kontakt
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

Result<void> kategorien_nachtragen(Store& store) {
  if (TRY(meta(store, "kategorien_nachgetragen"))) return {};
  std::vector<std::string> namen;
  TRY(store.db().each("SELECT DISTINCT kategorien FROM messages WHERE kategorien <> '[]'", [&](Row& row) {
    std::vector<std::string> liste;
    row.read(json_oder_leer(liste));
    namen.insert(namen.end(), liste.begin(), liste.end());
  }));
  return store.db().transaction([&]() -> Result<void> {
    TRY(kategorien_merken(store.db(), namen, store.jetzt()));
    return set_meta(store, "kategorien_nachgetragen", "1");
  });
}

Result<std::vector<std::string>> kategorien_in_gebrauch(Store& store) {
  return store.db().all<std::string>("SELECT name FROM kategorien_bekannt ORDER BY name");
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
