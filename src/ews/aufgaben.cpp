#include "base/try.h"
#include "core/zeit.h"
#include "core/zusammenfuehren.h"
#include "ews/dienst.h"
#include "ews/ews.h"

namespace tamrek_ews {

namespace {

constexpr std::string_view lesen_kontext = "Aufgaben lesen", speichern_kontext = "Aufgabe speichern";

constexpr Lesefeld<Task> felder[] = {
    {"item:Subject", [](auto& e, auto& a) { a.title = e.kind("Subject").text(); }},
    {"task:DueDate",
     [](auto& e, auto& a) {
       if (const auto ms = zeit_lesen(e.kind("DueDate").text())) a.due_at = tag_lesen(*ms);
     }},
    {"task:Status", [](auto& e, auto& a) { a.completed = e.kind("Status").text() == "Completed"; }},
    wiederkennung<Task>,
    eigene_marke<Task>,
};

std::string tag(int64_t ms) {
  return zeit::iso_aus_zeit(ms).substr(0, 10);
}

// What a new task says, or what differs from `alt`, in the order that Exchange demands.
std::vector<Feldwert> werte(const Task& neu, const Task* alt, std::string_view marke = {}) {
  std::vector<Feldwert> werte;
  if (!alt || neu.title != alt->title)
    werte.push_back({"item:Subject", xml::stueck("<t:Subject>{}</t:Subject>", neu.title)});
  if (!marke.empty()) werte.push_back({sendemarke, sendemarke.wert(marke)});
  if (neu.due_at && !(alt && alt->due_at && tag(*neu.due_at) == tag(*alt->due_at)))
    werte.push_back({"task:DueDate", xml::stueck("<t:DueDate>{}T00:00:00Z</t:DueDate>", tag(*neu.due_at))});
  if (!neu.due_at && alt && alt->due_at) werte.push_back({"task:DueDate", {}});
  if (!alt || neu.completed != alt->completed)
    werte.push_back(
        {"task:Status", xml::stueck("<t:Status>{}</t:Status>", neu.completed ? "Completed" : "NotStarted")});
  return werte;
}

}  // namespace

Result<Liste<Task>> EwsBackend::tasks() {
  Liste<Task> alle;
  for (const Sammelordner& ordner : TRY(collections(Sammlung::aufgaben))) {
    const auto gelesen = dienst_->jedes(lesen_kontext, dienst_->ordner(ordner.id, "tasks"), "Task", 100,
                                        item_form(felder), [&](const Posten& posten) -> Result<void> {
                                          if (posten.fehler) return alle.auslassen(posten.id, *posten.fehler);
                                          Task& aufgabe = alle.emplace_back();
                                          aufgabe.id = posten.id;
                                          aufgabe.account = dienst_->postfach();
                                          aufgabe.collection = ordner.id;
                                          lesen(felder, *posten.element, aufgabe);
                                          return {};
                                        });
    if (!gelesen) TRY(alle.auslassen(ordner.id, gelesen.error()));
  }
  return alle;
}

Result<TaskId> EwsBackend::task_create(const Task& task, const Neuanlage& anlage) {
  xml::Stueck inhalt;
  for (const Feldwert& wert : werte(task, nullptr, anlage.marke)) inhalt += wert.element;
  return anlegen(anlage,
                 {speichern_kontext,
                  "die neue Aufgabe",
                  dienst_->ordner(task.collection, "tasks"),
                  {},
                  xml::stueck("<t:Task>{}</t:Task>", inhalt)},
                 Sammlung::aufgaben);
}

Result<Task> EwsBackend::task_save(const Task& task, const Task& vorher, const Anlauf& anlauf) {
  const Stapel gelesen = TRY(eintrag(speichern_kontext, task.id, "Task",
                                     item_form(felder, "", {"item:ParentFolderId", "task:IsRecurring"})));
  const xml::Element& dort = TRY(gelesen.posten.front().gebraucht(speichern_kontext));
  Task alt = task;
  alt.due_at.reset();
  lesen(felder, dort, alt);
  // Ticked off, one that repeats stands for the next time. Saved again, that one would be done as well, and
  // opened again, it is due as before.
  const bool steht_fuers_naechste =
      dort.kind("IsRecurring").text() == "true" && !alt.completed && alt.due_at > vorher.due_at;
  if (task.completed && !vorher.completed && steht_fuers_naechste) return alt;
  Task neu = zusammengefuehrt(vorher, task, alt);
  if (!task.completed && vorher.completed && steht_fuers_naechste) neu.due_at = task.due_at;
  const std::vector<Feldwert> neue = werte(neu, &alt);
  if (!neue.empty()) TRY(anlauf.los(fassung_von(dort)));
  neu.id = TRY(dienst_->aendern(speichern_kontext, task.id, "Task", neue)).value_or(task.id);
  return neu;
}

Result<void> EwsBackend::task_delete(const Task& task, const Anlauf& anlauf) {
  constexpr std::string_view kontext = "Aufgabe löschen";
  const Stapel gelesen = TRY(eintrag(kontext, task.id, "Task", item_form({"item:ParentFolderId"})));
  const Posten& posten = gelesen.posten.front();
  if (posten.weg()) return std::unexpected(Error::not_found("Aufgabe löschen: ErrorItemNotFound"));
  if (posten.element) TRY(anlauf.los(fassung_von(*posten.element)));
  return dienst_->loeschen(kontext, task.id, "MoveToDeletedItems",
                           xml::stueck(R"( AffectedTaskOccurrences="AllOccurrences")"));
}

Result<Fundort> EwsBackend::task_move(const Task& task, const CollectionId& target, const Neuanlage& umzug) {
  if (target.empty()) return std::unexpected(Error::other("Ohne Zielordner laesst sich nichts verschieben."));
  return umziehen("Aufgabe verschieben", {task.id, task.collection}, target, "tasks", umzug);
}

}  // namespace tamrek_ews
