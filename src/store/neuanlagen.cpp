#include "base/bytes.h"
#include "store/datenbank.h"
#include "store/store.h"

// The marks of new entries whose outcome is open.
namespace tamrek_store {

Result<tamrek_core::Neuanlage> Store::neuanlage_beginnen(std::string_view account, std::string_view eintrag) {
  const std::string abdruck = base::hex(base::sha256(eintrag));
  const std::string marke = base::random_uuid();
  const bool neu =
      TRY(db_->changed("INSERT OR IGNORE INTO neuanlagen (marke, account, abdruck) VALUES (?1, ?2, ?3)",
                       marke, account, abdruck)) > 0;
  if (neu) return tamrek_core::Neuanlage{marke};
  const auto fruehere = TRY(db_->first<std::string>(
      "SELECT marke FROM neuanlagen WHERE account = ?1 AND abdruck = ?2", account, abdruck));
  if (fruehere) return tamrek_core::Neuanlage{*fruehere, true};
  return neuanlage_beginnen(account, eintrag);  // it was settled in this moment
}

Result<void> Store::neuanlage_geklaert(std::string_view marke) {
  return db_->run("DELETE FROM neuanlagen WHERE marke = ?1", marke);
}

}  // namespace tamrek_store
