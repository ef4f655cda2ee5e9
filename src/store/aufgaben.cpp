#include "store/datenbank.h"
#include "store/spalten.h"
#include "store/store.h"

// Tasks.
namespace tamrek_store {

using tamrek_core::Task;

#define AUFGABENZEILE                                                                       \
  "SELECT account, id, ordner, titel, faellig_ms, erledigt, NULLIF(quelle_nachricht, ''), " \
  "extensions FROM aufgaben "

void read_row(Row& row, Task& task) {
  row.read(task.account, task.id, task.collection, task.title, task.due_at, task.completed,
           task.source_message, json(task.extensions));
}

Result<void> Store::aufgabe_merken(const Task& task) {
  if (task.id.empty()) return std::unexpected(StoreError::datensatz("Aufgabe ohne Kennung"));
  // Providers do not know the source message, so a task that comes from the sync must not lose it.
  return db_->run(
      "INSERT INTO aufgaben (account, id, ordner, titel, faellig_ms, erledigt, quelle_nachricht, extensions) "
      "VALUES (?1, ?2, ?3, ?4, ?5, ?6, COALESCE(?7, ''), ?8) ON CONFLICT(account, id) DO UPDATE SET "
      "ordner = excluded.ordner, titel = excluded.titel, faellig_ms = excluded.faellig_ms, "
      "erledigt = excluded.erledigt, quelle_nachricht = COALESCE(?7, quelle_nachricht), "
      "extensions = excluded.extensions",
      task.account, task.id, task.collection, task.title, task.due_at, task.completed, task.source_message,
      TRY(json_spalte("Erweiterungen", task.extensions)));
}

Result<std::optional<Task>> Store::aufgabe(std::string_view account, std::string_view id) {
  return db_->first<Task>(AUFGABENZEILE "WHERE account = ?1 AND id = ?2", account, id);
}

Result<bool> Store::aufgabe_loeschen(std::string_view account, std::string_view id) {
  return TRY(db_->changed("DELETE FROM aufgaben WHERE account = ?1 AND id = ?2", account, id)) > 0;
}

Result<void> Store::aufgabe_ablegen(std::string_view account, std::string_view id, std::string_view ordner) {
  return db_->run("UPDATE aufgaben SET ordner = ?3 WHERE account = ?1 AND id = ?2", account, id, ordner);
}

Result<std::vector<Task>> Store::aufgaben(std::string_view account, uint32_t n) {
  return db_->all<Task>(AUFGABENZEILE
                        "WHERE account = ?1 ORDER BY erledigt, faellig_ms IS NULL, faellig_ms, id LIMIT ?2",
                        account, n);
}

Result<std::vector<Task>> Store::aufgaben_offen(std::string_view account, uint32_t n) {
  return db_->all<Task>(
      AUFGABENZEILE
      "WHERE account = ?1 AND erledigt = 0 ORDER BY faellig_ms IS NULL, faellig_ms, id LIMIT ?2",
      account, n);
}

Result<std::vector<Task>> Store::aufgaben_zu_nachricht(std::string_view account, std::string_view id) {
  return db_->all<Task>(AUFGABENZEILE
                        "WHERE account = ?1 AND quelle_nachricht = ?2 AND ?2 <> '' "
                        "ORDER BY erledigt, faellig_ms IS NULL, faellig_ms, id",
                        account, id);
}

}  // namespace tamrek_store
