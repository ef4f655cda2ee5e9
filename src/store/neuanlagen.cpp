#include "store/neuanlagen.h"
#include "base/bytes.h"
#include "store/datenbank.h"

// The marks of new entries. The last one stays when it is settled: the program may end before the user hears
// of it, and they save it again then. In the same run, the same entry once more is meant as another. Only a
// form tells for certain that it is the same one, whatever it says by now.
namespace tamrek_store {

namespace {

constexpr std::string_view nichts = "[]";  // no attempt that the provider may have

const std::string& lauf() {
  static const std::string dieser = base::random_uuid();
  return dieser;
}

std::string abdruck_des_formulars(std::string_view formular) {
  return base::hex(base::sha256("Formular " + std::string(formular)));
}

struct Frueheres {
  std::string marke, stand;
  FIELDS(marke, stand)
};

}  // namespace

Result<tamrek_core::Neuanlage> neuanlage_beginnen(Store& store, std::string_view account,
                                                  std::string_view eintrag,
                                                  const std::optional<std::string>& formular) {
  constexpr int64_t formulare = 50;  // settled ones; the others may come back late
  const std::string abdruck = formular ? abdruck_des_formulars(*formular) : base::hex(base::sha256(eintrag));
  const std::string marke = base::random_uuid();
  TRY(store.db().run(
      "DELETE FROM neuanlagen WHERE account = ?1 AND stand IS NULL AND erledigt IS NOT NULL AND "
      "(abdruck <> ?2 OR erledigt = ?3)",
      account, abdruck, lauf()));
  TRY(store.db().run(
      "DELETE FROM neuanlagen WHERE nr <= (SELECT MAX(nr) FROM neuanlagen) - IIF(erledigt IS NULL, ?2, ?1)",
      formulare, 20 * formulare));
  bool neu = false;
  TRY(store.dauerhaft([&]() -> Result<void> {
    neu = TRY(store.db().changed("INSERT OR IGNORE INTO neuanlagen (marke, account, abdruck, stand, nr) "
                                 "SELECT ?1, ?2, ?3, ?4, IIF(?4 IS NULL, NULL, COALESCE(MAX(nr), 0) + 1) "
                                 "FROM neuanlagen",
                                 marke, account, abdruck,
                                 formular ? std::optional<std::string_view>(eintrag) : std::nullopt)) > 0;
    return {};
  }));
  if (neu) return tamrek_core::Neuanlage{marke};
  const auto frueheres = TRY(store.db().first<Frueheres>(
      "SELECT marke, COALESCE(stand, '') FROM neuanlagen WHERE account = ?1 AND abdruck = ?2", account,
      abdruck));
  if (frueheres) return tamrek_core::Neuanlage{frueheres->marke, true, frueheres->stand};
  return neuanlage_beginnen(store, account, eintrag, formular);  // it was settled in this moment
}

Result<std::optional<std::string>> neuanlage_woanders(Store& store, std::string_view account,
                                                      std::string_view formular) {
  return store.db().first<std::string>(
      "SELECT account FROM neuanlagen WHERE account <> ?1 AND abdruck = ?2 AND stand <> ?3", account,
      abdruck_des_formulars(formular), nichts);
}

Result<void> neuanlage_abgelehnt(Store& store, std::string_view marke) {
  return neuanlage_unklar(store, marke, nichts);
}

Result<void> neuanlage_unklar(Store& store, std::string_view marke, std::string_view stand) {
  return store.db().run("UPDATE neuanlagen SET erledigt = NULL, stand = ?2 WHERE marke = ?1", marke, stand);
}

Result<void> neuanlage_geklaert(Store& store, std::string_view marke, std::string_view eintrag,
                                std::string_view id) {
  return store.db().run(
      "UPDATE neuanlagen SET erledigt = IIF(stand IS NULL, ?2, ?4), stand = IIF(stand IS NULL, NULL, ?3) "
      "WHERE marke = ?1",
      marke, lauf(), eintrag, id);
}

Result<void> neuanlage_vergessen(Store& store, std::string_view marke) {
  return store.db().run("DELETE FROM neuanlagen WHERE marke = ?1", marke);
}

Result<std::vector<tamrek_core::Neuanlage>> neuanlagen_offen(Store& store, std::string_view account,
                                                             std::string_view anfang) {
  std::vector<tamrek_core::Neuanlage> offene;
  for (auto& [marke, stand] : TRY(store.db().all<Frueheres>(
           "SELECT marke, stand FROM neuanlagen WHERE account = ?1 AND erledigt IS NULL AND "
           "substr(stand, 1, length(?2)) = ?2 ORDER BY nr",
           account, anfang)))
    offene.push_back({.marke = std::move(marke), .wiederholt = true, .stand = std::move(stand)});
  return offene;
}

Result<std::optional<std::string>> neuanlage_erledigt(Store& store, std::string_view account,
                                                      std::string_view formular, std::string_view eintrag) {
  return store.db().first<std::string>(
      "SELECT erledigt FROM neuanlagen WHERE account = ?1 AND abdruck = ?2 AND stand = ?3 AND erledigt <> ''",
      account, abdruck_des_formulars(formular), eintrag);
}

}  // namespace tamrek_store
