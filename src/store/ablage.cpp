#include "store/datenbank.h"
#include "store/store.h"

// The folders of contacts, tasks and notes: three tables of one form.
namespace tamrek_store {

using tamrek_core::Sammelordner;

namespace {

struct Ablagetabelle {
  Sql lesen, merken, ausser, entfernen, rang;
  const char* name;
};
#define ABLAGETABELLE(tabelle)                                                                             \
  Ablagetabelle {                                                                                          \
    "SELECT id, name, standard FROM " tabelle " WHERE account = ?1 ORDER BY rang IS NULL, rang, name, id", \
        "INSERT INTO " tabelle                                                                             \
        " (id, account, name, standard) VALUES (?1, ?2, ?3, ?4) "                                          \
        "ON CONFLICT(account, id) DO UPDATE SET name = excluded.name, standard = excluded.standard",       \
        "DELETE FROM " tabelle " WHERE account = ?1 AND id NOT IN (SELECT value FROM json_each(?2))",      \
        "DELETE FROM " tabelle " WHERE account = ?1 AND id = ?2",                                          \
        "UPDATE " tabelle " SET rang = ?3 WHERE account = ?1 AND id = ?2", tabelle                         \
  }

constexpr Ablagetabelle tabellen[] = {ABLAGETABELLE("kontaktordner"), ABLAGETABELLE("aufgabenordner"),
                                      ABLAGETABELLE("notizordner")};

const Ablagetabelle& tabelle(Store::Ablage ablage) {
  return tabellen[static_cast<size_t>(ablage)];
}

Result<void> merken(Datenbank& db, Store::Ablage ablage, const Sammelordner& ordner) {
  if (ordner.id.empty()) {
    const std::string name = ablage == Store::Ablage::kontaktordner ? "Kontaktordner" : tabelle(ablage).name;
    return std::unexpected(StoreError::datensatz(name + " ohne Kennung"));
  }
  return db.run(tabelle(ablage).merken, ordner.id, ordner.account, ordner.name, ordner.standard);
}

Result<void> ausser(Datenbank& db, Store::Ablage ablage, std::string_view account,
                    const std::vector<CollectionId>& behalten) {
  if (behalten.empty()) return {};
  return db.run(tabelle(ablage).ausser, account, base::to_json(behalten));
}

Result<void> rang(Datenbank& db, Store::Ablage ablage, std::string_view account,
                  const std::vector<CollectionId>& ids) {
  return db.transaction([&]() -> Result<void> {
    for (size_t i = 0; i < ids.size(); ++i) TRY(db.run(tabelle(ablage).rang, account, ids[i], i));
    return {};
  });
}

}  // namespace

Result<std::vector<Sammelordner>> Store::ablage_lesen(Ablage ablage, std::string_view account) {
  std::vector<Sammelordner> ordner;
  TRY(db_->each(
      tabelle(ablage).lesen,
      [&](Row& row) {
        Sammelordner& einer = ordner.emplace_back();
        row.read(einer.id, einer.name, einer.standard);
        einer.account = account;
      },
      account));
  return ordner;
}

Result<std::vector<Sammelordner>> Store::kontaktordner(std::string_view account) {
  return ablage_lesen(Ablage::kontaktordner, account);
}
Result<std::vector<Sammelordner>> Store::aufgabenordner(std::string_view account) {
  return ablage_lesen(Ablage::aufgabenordner, account);
}
Result<std::vector<Sammelordner>> Store::notizordner(std::string_view account) {
  return ablage_lesen(Ablage::notizordner, account);
}

Result<void> Store::kontaktordner_merken(const Sammelordner& ordner) {
  return merken(*db_, Ablage::kontaktordner, ordner);
}
Result<void> Store::aufgabenordner_merken(const Sammelordner& ordner) {
  return merken(*db_, Ablage::aufgabenordner, ordner);
}
Result<void> Store::notizordner_merken(const Sammelordner& ordner) {
  return merken(*db_, Ablage::notizordner, ordner);
}

Result<uint64_t> Store::kontaktordner_ausser(std::string_view account,
                                             const std::vector<CollectionId>& behalten) {
  if (behalten.empty()) return 0;
  return db_->transaction([&]() -> Result<uint64_t> {
    const std::string liste = base::to_json(behalten);
    TRY(
        db_->run("DELETE FROM kontakte WHERE account = ?1 AND ordner IN (SELECT id FROM kontaktordner "
                 "WHERE account = ?1 AND id NOT IN (SELECT value FROM json_each(?2)))",
                 account, liste));
    return db_->changed(tabelle(Ablage::kontaktordner).ausser, account, liste);
  });
}
Result<void> Store::aufgabenordner_ausser(std::string_view account,
                                          const std::vector<CollectionId>& behalten) {
  return ausser(*db_, Ablage::aufgabenordner, account, behalten);
}
Result<void> Store::notizordner_ausser(std::string_view account, const std::vector<CollectionId>& behalten) {
  return ausser(*db_, Ablage::notizordner, account, behalten);
}

Result<void> Store::aufgabenordner_entfernen(std::string_view account, std::string_view id) {
  return db_->run(tabelle(Ablage::aufgabenordner).entfernen, account, id);
}
Result<void> Store::notizordner_entfernen(std::string_view account, std::string_view id) {
  return db_->run(tabelle(Ablage::notizordner).entfernen, account, id);
}

Result<void> Store::kontaktordner_rang(std::string_view account, const std::vector<CollectionId>& ids) {
  return rang(*db_, Ablage::kontaktordner, account, ids);
}
Result<void> Store::aufgabenordner_rang(std::string_view account, const std::vector<CollectionId>& ids) {
  return rang(*db_, Ablage::aufgabenordner, account, ids);
}
Result<void> Store::notizordner_rang(std::string_view account, const std::vector<CollectionId>& ids) {
  return rang(*db_, Ablage::notizordner, account, ids);
}

Result<std::vector<OrdnerAnzahl>> Store::aufgaben_je_ordner(std::string_view account) {
  return db_->all<OrdnerAnzahl>("SELECT ordner, COUNT(*) FROM aufgaben WHERE account = ?1 GROUP BY ordner",
                                account);
}
Result<std::vector<OrdnerAnzahl>> Store::notizen_je_ordner(std::string_view account) {
  return db_->all<OrdnerAnzahl>("SELECT ordner, COUNT(*) FROM notizen WHERE account = ?1 GROUP BY ordner",
                                account);
}

}  // namespace tamrek_store
