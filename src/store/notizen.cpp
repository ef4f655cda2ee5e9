#include "base/unicode.h"
#include "store/datenbank.h"
#include "store/store.h"
#include "store/wortsuche.h"

// Notes.
namespace tamrek_store {

using tamrek_core::Note;

#define NOTIZZEILE "SELECT account, id, ordner, titel, text, html, erstellt_ms, geaendert_ms FROM notizen "

void read_row(Row& row, Note& note) {
  row.read(note.account, note.id, note.collection, note.title, note.body, note.html, note.created_at,
           note.updated_at);
}

Result<void> Store::notiz_merken(const Note& note) {
  if (note.id.empty())
    return std::unexpected(StoreError::datensatz("Notiz ohne Kennung — ein Titel ist keine Kennung"));
  return db_->run(
      "INSERT INTO notizen (account, id, ordner, titel, text, html, erstellt_ms, geaendert_ms) "
      "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8) ON CONFLICT(account, id) DO UPDATE SET "
      "ordner = excluded.ordner, titel = excluded.titel, text = excluded.text, html = excluded.html, "
      "geaendert_ms = excluded.geaendert_ms",
      note.account, note.id, note.collection, note.title, note.body, note.html, note.created_at,
      note.updated_at);
}

Result<std::optional<Note>> Store::notiz(std::string_view account, std::string_view id) {
  return db_->first<Note>(NOTIZZEILE "WHERE account = ?1 AND id = ?2", account, id);
}

Result<bool> Store::notiz_loeschen(std::string_view account, std::string_view id) {
  return TRY(db_->changed("DELETE FROM notizen WHERE account = ?1 AND id = ?2", account, id)) > 0;
}

Result<void> Store::notiz_ablegen(std::string_view account, std::string_view id, std::string_view ordner) {
  return db_->run("UPDATE notizen SET ordner = ?3 WHERE account = ?1 AND id = ?2", account, id, ordner);
}

Result<std::vector<Note>> Store::notizen(std::string_view account, uint32_t n) {
  return db_->all<Note>(NOTIZZEILE "WHERE account = ?1 ORDER BY geaendert_ms DESC, id LIMIT ?2", account, n);
}

Result<std::vector<Note>> Store::notizen_im_ordner(std::string_view account, std::string_view ordner,
                                                   uint32_t n) {
  return db_->all<Note>(NOTIZZEILE
                        "WHERE account = ?1 AND ordner = ?2 ORDER BY geaendert_ms DESC, id LIMIT ?3",
                        account, ordner, n);
}

Result<std::vector<Note>> Store::notizen_suchen(std::string_view account, std::string_view text, uint32_t n) {
  const Wortsuche gesucht(text);
  std::vector<Note> notizen;
  if (n == 0) return notizen;
  TRY(db_->each(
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
