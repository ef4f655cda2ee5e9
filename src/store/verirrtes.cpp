#include "store/verirrtes.h"

#include "base/try.h"
#include "store/datenbank.h"

namespace tamrek_store {

Result<void> verirrtes_heimholen(const Store& store, std::string_view hauptkonto) {
  if (!store.auf_platte()) return {};
  const auto db = TRY(Datenbank::open(store.datei()));
#define HEIMHOLEN(tabelle)                                                        \
  "UPDATE OR IGNORE " tabelle                                                     \
  " SET account = COALESCE((SELECT id FROM accounts WHERE lower(id) = "           \
  "lower(trim(" tabelle ".account)) OR lower(display_name) = lower(trim(" tabelle \
  ".account)) LIMIT 1), "                                                         \
  "?1) WHERE account NOT IN (SELECT id FROM accounts) AND ?1 IN (SELECT id FROM accounts)"
  TRY(db->run(HEIMHOLEN("aufgaben"), hauptkonto));
  return db->run(HEIMHOLEN("notizen"), hauptkonto);
#undef HEIMHOLEN
}

}  // namespace tamrek_store
