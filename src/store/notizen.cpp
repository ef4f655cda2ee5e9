#include "store/notizen.h"
#include "base/unicode.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/spalten.h"
#include "store/wortsuche.h"

// Notes.
namespace tamrek_store {

using tamrek_core::Note;

#define NOTIZFELDER "ordner, titel, text, html, geaendert_ms"
#define NOTIZZEILE "SELECT account, id, wiederkennung, erstellt_ms, " NOTIZFELDER " FROM notizen "

void read_row(Row& row, Note& note) {
  row.read(note.account, note.id, note.wiederkennung, note.created_at, note.collection, note.title, note.body,
           note.html, note.updated_at);
}

Result<void> notiz_merken(Store& store, const Note& note) {
  if (note.id.empty())
    return std::unexpected(StoreError::datensatz("Notiz ohne Kennung — ein Titel ist keine Kennung"));
  return store.db().run(
      Sql::aus<[] { return eintrag_merken("notizen", NOTIZFELDER, "wiederkennung", "erstellt_ms"); }>(),
      note.account, note.id, note.wiederkennung, note.created_at, note.collection, note.title, note.body,
      note.html, note.updated_at);
}

Result<std::optional<Note>> notiz_lesen(Store& store, std::string_view account, std::string_view id) {
  return store.db().first<Note>(NOTIZZEILE "WHERE account = ?1 AND id = ?2", account, id);
}

Result<void> notiz_ablegen(Store& store, std::string_view account, std::string_view id,
                           std::string_view ordner) {
  return store.db().run("UPDATE notizen SET ordner = ?3 WHERE account = ?1 AND id = ?2", account, id, ordner);
}

Result<std::vector<Note>> notizen_lesen(Store& store, std::string_view account, uint32_t n) {
  return store.db().all<Note>(NOTIZZEILE "WHERE account = ?1 ORDER BY geaendert_ms DESC, id LIMIT ?2",
                              account, n);
}

Result<std::vector<Note>> notizen_im_ordner(Store& store, std::string_view account, std::string_view ordner,
                                            uint32_t n) {
  return store.db().all<Note>(NOTIZZEILE
                              "WHERE account = ?1 AND ordner = ?2 ORDER BY geaendert_ms DESC, id LIMIT ?3",
                              account, ordner, n);
}

Result<std::vector<Note>> notizen_finden(Store& store, std::string_view account, std::string_view text,
                                         uint32_t n) {
  const Wortsuche gesucht(text);
  std::vector<Note> notizen;
  if (n == 0) return notizen;
  TRY(store.db().each(
      NOTIZZEILE "WHERE account = ?1 ORDER BY geaendert_ms DESC, id",
      [&](Row& row) {
        Note note;
        row.read(note);
        if (gesucht.trifft({note.title, note.body})) notizen.push_back(std::move(note));
        return notizen.size() < n;
      },
      account));
  return notizen;
}

}  // namespace tamrek_store
