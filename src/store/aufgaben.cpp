#include "store/aufgaben.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/spalten.h"

// Tasks.
namespace tamrek_store {

using tamrek_core::Task;

#define AUFGABENFELDER "ordner, titel, faellig_ms, erledigt, extensions"
#define AUFGABENZEILE                                                 \
  "SELECT account, id, wiederkennung, NULLIF(quelle_nachricht, ''), " \
  "coalesce(NULLIF(quelle_konto, account), ''), " AUFGABENFELDER " FROM aufgaben "

void read_row(Row& row, Task& task) {
  row.read(task.account, task.id, task.wiederkennung, task.source_message, task.source_account,
           task.collection, task.title, task.due_at, task.completed, json(task.extensions));
}

Result<void> aufgabe_merken(Store& store, const Task& task) {
  if (task.id.empty()) return std::unexpected(StoreError::datensatz("Aufgabe ohne Kennung"));
  // Providers do not know the source message, so a task that comes from the sync must not lose it.
  return store.db().run(Sql::aus<[] {
                          return eintrag_merken("aufgaben", AUFGABENFELDER,
                                                "wiederkennung, quelle_nachricht, quelle_konto");
                        }>(),
                        task.account, task.id, task.wiederkennung, task.source_message.value_or(""),
                        !task.source_message          ? ""
                        : task.source_account.empty() ? task.account
                                                      : task.source_account,
                        task.collection, task.title, task.due_at, task.completed,
                        TRY(json_spalte("Erweiterungen", task.extensions)));
}

Result<std::optional<Task>> aufgabe_lesen(Store& store, std::string_view account, std::string_view id) {
  return store.db().first<Task>(AUFGABENZEILE "WHERE account = ?1 AND id = ?2", account, id);
}

Result<void> aufgabe_ablegen(Store& store, std::string_view account, std::string_view id,
                             std::string_view ordner) {
  return store.db().run("UPDATE aufgaben SET ordner = ?3 WHERE account = ?1 AND id = ?2", account, id,
                        ordner);
}

Result<std::vector<Task>> aufgaben_lesen(Store& store, std::string_view account, uint32_t n) {
  return store.db().all<Task>(
      AUFGABENZEILE "WHERE account = ?1 ORDER BY erledigt, faellig_ms IS NULL, faellig_ms, id LIMIT ?2",
      account, n);
}

Result<std::vector<Task>> offene_aufgaben(Store& store, std::string_view account, uint32_t n) {
  return store.db().all<Task>(
      AUFGABENZEILE
      "WHERE account = ?1 AND erledigt = 0 ORDER BY faellig_ms IS NULL, faellig_ms, id LIMIT ?2",
      account, n);
}

Result<std::vector<Task>> aufgaben_der_nachricht(Store& store, std::string_view account,
                                                 std::string_view id) {
  return store.db().all<Task>(AUFGABENZEILE "WHERE " AUS_NACHRICHT
                                            " AND ?2 <> '' "
                                            "ORDER BY erledigt, faellig_ms IS NULL, faellig_ms, id",
                              account, id);
}

#define GETEILTE_LISTEN "(SELECT account, id FROM aufgabenordner WHERE geteilt)"

Result<bool> ist_geteilte_liste(Store& store, std::string_view account, std::string_view liste,
                                std::string_view aufgabe) {
  return store.db().one<bool>("SELECT (?1, ?2) IN " GETEILTE_LISTEN
                              " OR EXISTS (SELECT 1 FROM aufgaben WHERE account = ?1 AND id = "
                              "?3 AND (account, ordner) IN " GETEILTE_LISTEN ")",
                              account, liste, TRY(heutige_kennung(store, account, aufgabe)));
}

}  // namespace tamrek_store
