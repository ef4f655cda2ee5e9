#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "core/backend.h"
#include "graph/zugang.h"

namespace tamrek_graph {

// A mailbox of Microsoft 365, over Microsoft Graph.
class GraphBackend final : public Backend {
public:
  // Makes no request. `konto` is the `account` of every record; `postfach` the address of another mailbox
  // that the signed-in user may open.
  GraphBackend(std::shared_ptr<Transport> transport, std::string konto,
               std::optional<std::string> postfach = std::nullopt);

  Capabilities capabilities() const override;
  Result<std::vector<Notification>> watch(const CollectionId& collection, std::stop_token stop) override;

  // nachrichten.cpp
  Result<std::vector<Folder>> folders(std::stop_token stop = {}) override;
  Result<ChangeBatch> sync(const CollectionId& collection, const SyncRequest& request) override;
  Result<std::vector<Item>> fetch(const std::vector<ItemId>& ids) override;

  // auftraege.cpp
  Result<std::vector<MutationResult>> apply(const std::vector<Mutation>& mutations) override;
  Result<void> folder_empty(const FolderId& folder) override;
  Result<Folder> folder_create(const std::string& name, const std::optional<FolderId>& parent) override;
  Result<AnhangInhalt> attachment(const ItemId& message, const std::string& attachment) override;

  // regeln.cpp
  Result<std::vector<Regel>> rules() override;
  Result<void> rule_create(const NeueRegel& regel) override;
  Result<void> rule_delete(const std::string& id) override;
  Result<Abwesenheit> abwesenheit() override;
  Result<void> abwesenheit_setzen(const Abwesenheit& abwesenheit) override;

  // kalender.cpp
  Result<Terminliste> events(int64_t from_ms, int64_t to_ms) override;
  Result<ItemId> event_save(const CalendarEvent& event) override;
  Result<std::optional<CalendarEvent>> event_by_id(const ItemId& event) override;
  Result<void> event_delete(const ItemId& event) override;
  Result<void> einladung_beantworten(const ItemId& message, Einladungsantwort antwort,
                                     const std::optional<std::string>& kommentar, bool senden) override;

  // kontakte.cpp
  Result<std::vector<Contact>> contacts() override;
  Result<std::vector<Contact>> contacts_in(const CollectionId& folder) override;
  Result<std::vector<Sammelordner>> contact_folders() override;
  Result<ItemId> contact_save(const Contact& contact) override;
  Result<void> contact_delete(const ItemId& contact, const CollectionId& folder) override;
  Result<ItemId> contact_move(const ItemId& contact, const CollectionId& from,
                              const CollectionId& to) override;

  // aufgaben.cpp
  Result<std::vector<Task>> tasks() override;
  Result<TaskId> task_save(const Task& task) override;
  Result<void> task_delete(const Task& task) override;
  Result<std::vector<Sammelordner>> task_folders() override;
  Result<Sammelordner> task_folder_create(const std::string& name) override;
  Result<void> task_folder_delete(const CollectionId& folder) override;
  Result<TaskId> task_move(const Task& task, const CollectionId& target) override;

  // notizen.cpp; there are no folders of notes
  Result<std::vector<Note>> notes() override;
  Result<ItemId> note_save(const Note& note) override;
  Result<void> note_delete(const ItemId& note) override;

private:
  // nachrichten.cpp
  Result<ChangeBatch> seite(const CollectionId& collection, const SyncRequest& request) const;
  Result<std::optional<Message>> nachricht(const base::Json& json, bool bilder) const;
  void bilder_laden(const std::vector<base::Json>& anhaenge, Message& mail) const;
  Result<std::optional<Message>> einzeln_nachladen(const ItemId& id, bool bilder) const;
  Result<void> stapel_nachladen(const std::vector<ItemId>& ids, bool bilder,
                                std::vector<Item>& geladen) const;

  // auftraege.cpp
  Result<std::optional<ItemId>> ausfuehren(const Mutation& mutation);
  Result<std::optional<ItemId>> vorhanden(const std::string& raw_mime) const;
  Result<std::optional<ItemId>> einmal_hochladen(const std::string& client_token, const std::string& raw_mime,
                                                 const std::string& pfad);
  Result<void> loeschen_was_darin_ist(const std::string& liste, const std::string& ziel, bool& leer) const;

  // kalender.cpp
  Result<std::optional<std::string>> standardkalender() const;
  Result<base::Json> ereignis_nachricht(const ItemId& message) const;

  // aufgaben.cpp
  Result<std::vector<Task>> aufgaben(const CollectionId& liste) const;
  Result<CollectionId> liste_von(const Task& task);
  std::string aufgabenpfad(const CollectionId& liste, const TaskId& id = "") const;

  Zugang zugang_;
  std::string konto_;
  bool eigenes_;  // the signed-in user's own mailbox

  // Drafts and mails go up one at a time, so that each token is looked at and settled as one step.
  std::mutex hochladen_;
  std::set<std::string> hochgeladen_;  // client tokens
};

}  // namespace tamrek_graph
