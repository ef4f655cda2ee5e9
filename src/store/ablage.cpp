#include "store/ablage.h"
#include "store/datenbank.h"
#include "store/kennungen.h"

// The folders of contacts, tasks and notes: three tables of one form.
namespace tamrek_store {

using tamrek_core::Sammelordner;

namespace {

struct Ablagetabelle {
  Sql lesen, merken, ausser, entfernen, rang, anzahlen;
  const char* name;
};
#define ABLAGETABELLE(tabelle, eintraege, name)                                                        \
  Ablagetabelle {                                                                                      \
    "SELECT id, name, standard, geteilt FROM " tabelle                                                 \
    " WHERE account = ?1 ORDER BY rang IS NULL, rang, name, id",                                       \
        "INSERT INTO " tabelle                                                                         \
        " (id, account, name, standard, geteilt) VALUES (?1, ?2, ?3, ?4, ?5) "                         \
        "ON CONFLICT(account, id) DO UPDATE SET name = excluded.name, standard = excluded.standard, "  \
        "geteilt = excluded.geteilt "                                                                  \
        "WHERE (name, standard, geteilt) IS NOT (excluded.name, excluded.standard, excluded.geteilt)", \
        "DELETE FROM " tabelle " WHERE account = ?1 AND id NOT IN (SELECT value FROM json_each(?2))",  \
        "DELETE FROM " tabelle " WHERE account = ?1 AND id = ?2",                                      \
        "UPDATE " tabelle " SET rang = ?3 WHERE account = ?1 AND id = ?2",                             \
        "SELECT ordner, COUNT(*) FROM " eintraege " WHERE account = ?1 GROUP BY ordner", name          \
  }

constexpr Ablagetabelle tabellen[] = {ABLAGETABELLE("kontaktordner", "kontakte", "Kontaktordner"),
                                      ABLAGETABELLE("aufgabenordner", "aufgaben", "aufgabenordner"),
                                      ABLAGETABELLE("notizordner", "notizen", "notizordner")};

const Ablagetabelle& tabelle(Sammlung sammlung) {
  return tabellen[static_cast<size_t>(sammlung)];
}

}  // namespace

Result<std::vector<Sammelordner>> sammelordner_lesen(Store& store, Sammlung sammlung,
                                                     std::string_view account) {
  std::vector<Sammelordner> ordner;
  TRY(store.db().each(
      tabelle(sammlung).lesen,
      [&](Row& row) {
        Sammelordner& einer = ordner.emplace_back();
        row.read(einer.id, einer.name, einer.standard, einer.geteilt);
        einer.account = account;
      },
      account));
  return ordner;
}

Result<void> sammelordner_merken(Store& store, Sammlung sammlung, const Sammelordner& ordner) {
  if (ordner.id.empty())
    return std::unexpected(StoreError::datensatz(tabelle(sammlung).name + std::string(" ohne Kennung")));
  return store.db().run(tabelle(sammlung).merken, ordner.id, ordner.account, ordner.name, ordner.standard,
                        ordner.geteilt);
}

Result<void> sammelordner_entfernen(Store& store, Sammlung sammlung, std::string_view account,
                                    std::string_view id) {
  return store.db().run(tabelle(sammlung).entfernen, account, id);
}

Result<uint64_t> sammelordner_ausser(Store& store, Sammlung sammlung, std::string_view account,
                                     const std::vector<CollectionId>& behalten) {
  if (behalten.empty()) return 0;
  return store.db().transaction([&]() -> Result<uint64_t> {
    const std::string liste = base::to_json(behalten);
    if (sammlung == Sammlung::kontakte)
      for (const ItemId& id : TRY(store.db().all<ItemId>(
               "SELECT id FROM kontakte WHERE account = ?1 AND ordner IN (SELECT id FROM kontaktordner "
               "WHERE account = ?1 AND id NOT IN (SELECT value FROM json_each(?2)))",
               account, liste)))
        TRY(austragen(store, Eintragsart::kontakt, account, id));
    return store.db().changed(tabelle(sammlung).ausser, account, liste);
  });
}

Result<void> sammelordner_rang(Store& store, Sammlung sammlung, std::string_view account,
                               const std::vector<CollectionId>& ids) {
  return store.db().transaction([&]() -> Result<void> {
    for (size_t i = 0; i < ids.size(); ++i) TRY(store.db().run(tabelle(sammlung).rang, account, ids[i], i));
    return {};
  });
}

Result<std::map<CollectionId, uint64_t>> eintraege_je_ordner(Store& store, Sammlung sammlung,
                                                             std::string_view account) {
  std::map<CollectionId, uint64_t> anzahlen;
  TRY(store.db().each(
      tabelle(sammlung).anzahlen,
      [&](Row& row) {
        CollectionId ordner;
        uint64_t anzahl = 0;
        row.read(ordner, anzahl);
        anzahlen.emplace(std::move(ordner), anzahl);
      },
      account));
  return anzahlen;
}

Result<int64_t> geschriebene_zeilen(Store& store) {
  return store.db().one<int64_t>("SELECT total_changes()");
}

}  // namespace tamrek_store
