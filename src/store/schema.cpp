#include "store/schema.h"

namespace tamrek_store {

namespace {

// A released step never changes; later changes of the schema are a new step at the end. A step that adds
// columns to mail_fts, or fills it anew, sets meta "volltext_aufbau" to the largest messages.nr.
constexpr const char* schritte[] = {
#include "schema-1.inc"
    ,
#include "schema-2.inc"
    ,
#include "schema-3.inc"
    ,
#include "schema-4.inc"
    ,
#include "schema-5.inc"
    ,
#include "schema-6.inc"
    ,
#include "schema-7.inc"
    ,
#include "schema-8.inc"
    ,
#include "schema-9.inc"
    ,
#include "schema-10.inc"
    ""  // keeps the two in this order
#include "auftragsangaben.inc"
};

constexpr int64_t bekannt = std::size(schritte);

Result<int64_t> stand(Datenbank& db) {
  return db.one<int64_t>("PRAGMA user_version");
}

}  // namespace

Result<void> fassung_pruefen(Datenbank& db) {
  const int64_t vorhanden = TRY(stand(db));
  if (vorhanden > bekannt)
    return std::unexpected(
        StoreError::datenbank("Der Datenbestand stammt aus einer neueren Programmfassung (Stand " +
                              std::to_string(vorhanden) + ", bekannt ist " + std::to_string(bekannt) + ")."));
  // One statement, because another connection may be creating the tables right now.
  if (TRY(db.one<bool>("SELECT user_version = 0 AND EXISTS (SELECT 1 FROM sqlite_schema) "
                       "FROM pragma_user_version")))
    return std::unexpected(StoreError::datenbank("Die Datei gehört zu einem anderen Programm."));
  return {};
}

Result<void> schema_einrichten(Datenbank& db) {
  if (TRY(stand(db)) == bekannt) return {};
  return db.transaction([&]() -> Result<void> {
    // Another connection may have been faster, or of a newer program.
    TRY(fassung_pruefen(db));
    for (int64_t schritt = TRY(stand(db)); schritt < bekannt; ++schritt)
      TRY(db.script(schritte[schritt] + ("; PRAGMA user_version = " + std::to_string(schritt + 1))));
    return {};
  });
}

}  // namespace tamrek_store
