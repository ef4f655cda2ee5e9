#include "core/backend.h"

#include <algorithm>

#include "base/try.h"
#include "base/unicode.h"
#include "core/regeln.h"

// The answers of a provider that does not offer something: reading finds nothing, writing says why it fails.
namespace tamrek_core {

namespace {

constexpr const char *keine_aufgaben = "Dieses Postfach kann keine Aufgaben schreiben.",
                     *keine_termine = "Dieses Postfach kann keine Termine schreiben.",
                     *keine_kontakte = "Dieses Postfach kann keine Kontakte schreiben.";
// By Sammlung.
constexpr const char* keine_neuen_ordner[] = {"Dieses Postfach kann keine Kontaktordner anlegen.",
                                              "Dieses Postfach kann keine Aufgabenordner anlegen.",
                                              "Dieses Postfach kann keine Notizordner anlegen."};
constexpr const char* ordner_bleiben[] = {"Dieses Postfach kann keine Kontaktordner loeschen.",
                                          "Dieses Postfach kann keine Aufgabenordner loeschen.",
                                          "Dieses Postfach kann keine Notizordner loeschen."};

std::unexpected<Error> unsupported(std::string text) {
  return std::unexpected(Error::unsupported(std::move(text)));
}
std::unexpected<Error> keine_regeln() {
  return std::unexpected(Error::protocol("Regeln führt dieser Anbieter nicht."));
}
std::unexpected<Error> keine_notizen() {
  return unsupported("Dieses Postfach fuehrt keine Notizen.");
}

template <class T, class F>
std::optional<T> erstes(std::vector<T> alle, F&& ist_es) {
  const auto fund = std::ranges::find_if(alle, ist_es);
  return fund == alle.end() ? std::nullopt : std::optional(std::move(*fund));
}
bool gleicher_name(std::string_view einer, std::string_view anderer) {
  return base::equal_ignoring_ascii_case(base::trim(einer), base::trim(anderer));
}

}  // namespace

std::optional<uint64_t> Backend::estimate(const CollectionId&, const SyncRequest&) {
  return std::nullopt;
}
// Where ids survive every move, nobody needs to ask for these.
Result<std::vector<ItemId>> Backend::vorhandene(const std::vector<ItemId>& ids) {
  return ids;
}
Result<std::vector<Fundort>> Backend::wiederfinden(const Wiederkennung&, const std::vector<CollectionId>&) {
  return {};
}
Result<FolderId> Backend::folder_parent(const FolderId&) {
  return unsupported("Dieser Anbieter sagt nicht, wo ein Ordner liegt.");
}
Result<void> Backend::folder_empty(const FolderId&) {
  return unsupported("Dieser Anbieter kann keinen Ordner leeren.");
}
Result<Folder> Backend::folder_create(const std::string&, const std::optional<FolderId>&, const Neuanlage&) {
  return unsupported("Dieser Anbieter kann keinen Ordner anlegen.");
}
Result<AnhangInhalt> Backend::attachment(const ItemId&, const std::string&) {
  return std::unexpected(Error::protocol("Anhänge kann dieser Anbieter nicht nachliefern."));
}
Result<std::string> Backend::quelltext(const ItemId&) {
  return std::unexpected(Error::protocol("Dieser Anbieter gibt Nachrichten nicht im Original heraus."));
}

Result<std::vector<Regel>> Backend::rules() {
  return keine_regeln();
}
Result<void> Backend::rule_create(const NeueRegel&, const Neuanlage&) {
  return keine_regeln();
}
Result<void> Backend::rule_delete(const std::string&) {
  return keine_regeln();
}
Result<Abwesenheit> Backend::abwesenheit() {
  return unsupported("Dieses Postfach fuehrt keinen Abwesenheits-Assistenten.");
}
Result<void> Backend::abwesenheit_setzen(const Abwesenheit&) {
  return unsupported("Dieses Postfach kann den Abwesenheits-Assistenten nicht einstellen.");
}

Result<std::vector<Sammelordner>> Backend::collections(Sammlung) {
  return {};
}
Result<Sammelordner> Backend::collection_create(Sammlung art, const std::string&, const Neuanlage&) {
  return unsupported(keine_neuen_ordner[static_cast<size_t>(art)]);
}
Result<void> Backend::collection_delete(Sammlung art, const CollectionId&) {
  return unsupported(ordner_bleiben[static_cast<size_t>(art)]);
}

Result<Liste<Contact>> Backend::contacts(const CollectionId&) {
  return {};
}
Result<Terminliste> Backend::events(int64_t, int64_t) {
  return {};
}
Result<ItemId> Backend::einladung_beantworten(const ItemId&, Einladungsantwort,
                                              const std::optional<std::string>&, bool, const Anlauf&) {
  return unsupported("Dieses Postfach kann Besprechungsanfragen nicht beantworten.");
}

Result<Liste<Task>> Backend::tasks() {
  return {};
}
Result<TaskId> Backend::task_create(const Task&, const Neuanlage&) {
  return unsupported(keine_aufgaben);
}
Result<Task> Backend::task_save(const Task&, const Task&, const Anlauf&) {
  return unsupported(keine_aufgaben);
}
Result<void> Backend::task_delete(const Task&, const Anlauf&) {
  return unsupported("Dieses Postfach kann keine Aufgaben loeschen.");
}
Result<Fundort> Backend::task_move(const Task&, const CollectionId&, const Neuanlage&) {
  return unsupported("Dieses Postfach kann Aufgaben nicht verschieben.");
}

Result<Liste<Note>> Backend::notes() {
  return {};
}
Result<std::optional<Note>> Backend::note_by_id(const ItemId&) {
  return keine_notizen();
}
Result<ItemId> Backend::note_create(const Note&, const Neuanlage&) {
  return keine_notizen();
}
Result<ItemId> Backend::note_save(const Note&, const Note&) {
  return keine_notizen();
}
Result<void> Backend::note_delete(const ItemId&, const Anlauf&) {
  return keine_notizen();
}
Result<Fundort> Backend::note_move(const Note&, const CollectionId&, const Neuanlage&) {
  return unsupported("Dieses Postfach kann Notizen nicht verschieben.");
}

Result<ItemId> Backend::event_create(const CalendarEvent&, const Neuanlage&) {
  return unsupported(keine_termine);
}
Result<CalendarEvent> Backend::event_save(const CalendarEvent&, const CalendarEvent&, bool, const Anlauf&) {
  return unsupported(keine_termine);
}
Result<std::optional<CalendarEvent>> Backend::event_by_id(const ItemId&) {
  return unsupported("Dieses Postfach kann keinen einzelnen Termin nachschlagen.");
}
Result<void> Backend::event_einladen(const CalendarEvent&, const std::string&, const std::vector<Address>&) {
  return unsupported(keine_termine);
}
Result<std::vector<Einzeltermin>> Backend::einzelne(const CalendarEvent&, const std::set<int64_t>&) {
  return {};
}
Result<void> Backend::event_delete(const ItemId&, bool, const Anlauf&) {
  return unsupported("Dieses Postfach kann keine Termine loeschen.");
}

Result<ItemId> Backend::contact_create(const Contact&, const Neuanlage&) {
  return unsupported(keine_kontakte);
}
Result<Contact> Backend::contact_save(const Contact&, const Contact&, const Anlauf&) {
  return unsupported(keine_kontakte);
}
Result<void> Backend::contact_delete(const ItemId&, const Anlauf&) {
  return unsupported("Dieses Postfach kann keine Kontakte loeschen.");
}
Result<Fundort> Backend::contact_move(const Contact&, const CollectionId&, const Neuanlage&) {
  return unsupported("Dieses Postfach kann keine Kontakte verschieben.");
}

Result<std::optional<Folder>> Backend::ordner_wie(std::string_view name,
                                                  const std::optional<FolderId>& parent) {
  const auto alle = TRY(folders());
  // Some providers name a parent for folders at the top as well; it isn't among the folders.
  const auto oben = [&](const Folder& ordner) {
    return !ordner.parent || std::ranges::find(alle, *ordner.parent, &Folder::id) == alle.end();
  };
  return erstes(alle, [&](const Folder& ordner) {
    return gleicher_name(ordner.name, name) && (parent ? ordner.parent == parent : oben(ordner));
  });
}

Result<std::optional<Sammelordner>> Backend::sammelordner_wie(std::string_view name, Sammlung art) {
  return erstes(TRY(collections(art)),
                [&](const Sammelordner& ordner) { return gleicher_name(ordner.name, name); });
}

Result<std::optional<Regel>> Backend::regel_wie(const NeueRegel& neu) {
  return erstes(TRY(rules()),
                [&](const Regel& regel) { return regel.name == neu.name && hat_dasselbe_ziel(regel, neu); });
}

}  // namespace tamrek_core
