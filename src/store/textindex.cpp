#include "store/textindex.h"

#include "store/datenbank.h"
#include "store/konten.h"
#include "store/loeschen.h"

namespace tamrek_store {

Result<std::vector<Textindexzeile>> textindex_offen(Store& store, int64_t nach, uint32_t n) {
  std::vector<Textindexzeile> zeilen;
  TRY(store.db().each(
      "SELECT o.lauf, o.account, o.id, m.nr IS NOT NULL AND m.account <> 'outbox' AND COALESCE(f.role, '') "
      "NOT IN ('trash', 'junk'), "
      "m.id, m.folder, m.subject, COALESCE(m.body_text, ''), COALESCE(NULLIF(m.from_name, ''), "
      "m.from_email), "
      "m.received_at FROM textindex_offen o LEFT JOIN messages m ON m.account = o.account AND m.id = o.id "
      "LEFT JOIN folders f ON f.account = m.account AND f.id = m.folder "
      "WHERE o.lauf > ?1 ORDER BY o.lauf LIMIT ?2",
      [&](Row& row) {
        Textindexzeile& zeile = zeilen.emplace_back();
        bool suchbar = false;
        row.read(zeile.lauf, zeile.account, zeile.id, suchbar);
        if (suchbar) row.read(zeile.nachricht.emplace());
      },
      nach, n));
  if (nach == 0) store.db().einpraegen();
  return zeilen;
}

Result<void> textindex_erledigt(Store& store, int64_t bis) {
  return schrittweise(store.db(), 5000, [&](uint32_t zeilen) {
    return store.db().transaction([&]() -> Result<bool> {
      if (!store.db().dieselbe()) return false;
      return TRY(store.db().changed(
                 "DELETE FROM textindex_offen WHERE lauf IN (SELECT lauf FROM textindex_offen "
                 "WHERE lauf <= ?1 ORDER BY lauf LIMIT ?2)",
                 bis, zeilen)) == zeilen;
    });
  });
}

Result<void> textindex_alles(Store& store, bool von_vorn) {
  constexpr const char* marke = "textindex_ab";  // the last one noted, for as long as there are more
  if (von_vorn) TRY(set_meta(store, marke, "0"));
  if (!TRY(meta(store, marke))) return {};
  const auto schritt = [&](uint32_t zeilen) -> Result<bool> {
    const auto ab = TRY(meta(store, marke));
    if (!ab) return false;
    if (*ab == "0") TRY(store.db().run("DELETE FROM textindex_offen"));
    const auto bis = TRY(store.db().one<std::optional<int64_t>>(
        "SELECT MAX(nr) FROM (SELECT nr FROM messages WHERE nr > ?1 ORDER BY nr LIMIT ?2)", *ab, zeilen));
    if (!bis) {
      TRY(store.db().run("DELETE FROM meta WHERE key = ?1", marke));
      return false;
    }
    TRY(
        store.db().run("INSERT INTO textindex_offen (account, id) SELECT account, id FROM messages "
                       "WHERE nr > ?1 AND nr <= ?2 ORDER BY nr",
                       *ab, *bis));
    TRY(set_meta(store, marke, std::to_string(*bis)));
    return true;
  };
  return schrittweise(store.db(), 5000, [&](uint32_t zeilen) {
    return store.db().transaction([&] { return schritt(zeilen); });
  });
}

}  // namespace tamrek_store
