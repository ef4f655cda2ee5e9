#include "base/bytes.h"
#include "store/datenbank.h"
#include "store/store.h"

// The marks of new entries. The last one stays when it is settled: the program may end before the user hears
// of it, and they save it again then. In the same run, the same entry once more is meant as another.
namespace tamrek_store {

namespace {

const std::string& lauf() {
  static const std::string dieser = base::random_uuid();
  return dieser;
}

}  // namespace

Result<tamrek_core::Neuanlage> Store::neuanlage_beginnen(std::string_view account, std::string_view eintrag) {
  const std::string abdruck = base::hex(base::sha256(eintrag));
  const std::string marke = base::random_uuid();
  TRY(
      db_->run("DELETE FROM neuanlagen WHERE account = ?1 AND erledigt IS NOT NULL AND "
               "(abdruck <> ?2 OR erledigt = ?3)",
               account, abdruck, lauf()));
  bool neu = false;
  TRY(dauerhaft([&]() -> Result<void> {
    neu = TRY(db_->changed("INSERT OR IGNORE INTO neuanlagen (marke, account, abdruck) VALUES (?1, ?2, ?3)",
                           marke, account, abdruck)) > 0;
    return {};
  }));
  if (neu) return tamrek_core::Neuanlage{marke};
  const auto fruehere = TRY(db_->first<std::string>(
      "SELECT marke FROM neuanlagen WHERE account = ?1 AND abdruck = ?2", account, abdruck));
  if (fruehere) return tamrek_core::Neuanlage{*fruehere, true};
  return neuanlage_beginnen(account, eintrag);  // it was settled in this moment
}

Result<void> Store::neuanlage_geklaert(std::string_view marke) {
  return db_->run("UPDATE neuanlagen SET erledigt = ?2 WHERE marke = ?1", marke, lauf());
}

}  // namespace tamrek_store
