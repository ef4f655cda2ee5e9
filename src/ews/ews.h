#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <unordered_set>

#include "base/sperre.h"
#include "core/backend.h"
#include "core/sendezweifel.h"
#include "ews/uebergang.h"

namespace tamrek_ews {

using namespace tamrek_core;

class Dienst;
struct Neues;
struct Stapel;
struct Abo;
struct Beilage;
namespace xml {
class Stueck;
}

struct Einstellungen {
  // IANA name of the zone in which appointments are written; empty: the computer's own.
  std::string zeitzone;

  // How long a sent mail may stay invisible to searches.
  std::chrono::milliseconds unsichtbar{10'000};

  // How watch() listens. Tests shorten the times.
  std::chrono::milliseconds sammeln{2'000};         // after the first event, for those that follow it
  std::chrono::milliseconds mindestens{60'000};     // a connection that ends earlier was cut off
  std::chrono::milliseconds abfrage{30'000};        // between two questions without streaming
  std::chrono::milliseconds abfragedauer{600'000};  // one listening period without streaming
};

// A mailbox on an Exchange server, over Exchange Web Services.
class EwsBackend final : public Backend {
public:
  // Makes no request. `postfach` is the mailbox's address and the `account` of every record.
  static std::unique_ptr<EwsBackend> neu(std::shared_ptr<Uebergang> uebergang, std::string postfach,
                                         Einstellungen einstellungen = {});
  ~EwsBackend() override;

  Capabilities capabilities() const override;
  void abmelden() override { zweifel_.beenden(); }
  bool erreichbar() override;
  std::optional<int64_t> serverzeit() const override;

  Result<std::vector<ItemId>> vorhandene(const std::vector<ItemId>& ids) override;
  Result<std::vector<Fundort>> wiederfinden(const Wiederkennung& wiederkennung,
                                            const std::vector<CollectionId>& ordner) override;

  // ordner.cpp
  Result<std::vector<Folder>> folders(std::stop_token stop = {}) override;
  Result<FolderId> folder_parent(const FolderId& folder) override;
  Result<void> folder_empty(const FolderId& folder) override;
  Result<Folder> folder_create(const std::string& name, const std::optional<FolderId>& parent,
                               const Neuanlage& anlage) override;
  Result<std::vector<Sammelordner>> collections(Sammlung art) override;
  Result<Sammelordner> collection_create(Sammlung art, const std::string& name,
                                         const Neuanlage& anlage) override;
  Result<void> collection_delete(Sammlung art, const CollectionId& folder) override;

  // nachrichten.cpp
  Result<ChangeBatch> sync(const CollectionId& collection, const SyncRequest& request) override;
  Result<std::vector<Item>> fetch(const std::vector<ItemId>& ids) override;
  Result<AnhangInhalt> attachment(const ItemId& message, const std::string& attachment) override;
  Result<std::string> quelltext(const ItemId& message) override;

  // auftraege.cpp
  Result<std::vector<MutationResult>> apply(const std::vector<Mutation>& mutations,
                                            const Anlauf& anlauf = {}) override;

  // horchen.cpp
  Result<std::vector<Notification>> watch(const CollectionId& collection, std::stop_token stop) override;

  // regeln.cpp
  Result<std::vector<Regel>> rules() override;
  Result<void> rule_create(const NeueRegel& regel, const Neuanlage& anlage) override;
  Result<void> rule_delete(const std::string& id) override;
  Result<Abwesenheit> abwesenheit() override;
  Result<void> abwesenheit_setzen(const Abwesenheit& abwesenheit) override;

  // kalender.cpp
  Result<Terminliste> events(int64_t from_ms, int64_t to_ms) override;
  Result<std::optional<CalendarEvent>> event_by_id(const ItemId& event) override;
  Result<ItemId> event_create(const CalendarEvent& event, const Neuanlage& anlage) override;
  Result<CalendarEvent> event_save(const CalendarEvent& event, const CalendarEvent& vorher,
                                   bool still = false, const Anlauf& anlauf = {}) override;
  Result<void> event_delete(const ItemId& event, bool still = false, const Anlauf& anlauf = {}) override;
  Result<void> event_einladen(const CalendarEvent& event, const std::string& marke,
                              const std::vector<Address>& nur) override;
  Result<std::vector<Einzeltermin>> einzelne(const CalendarEvent& serie,
                                             const std::set<int64_t>& auch = {}) override;
  Result<ItemId> einladung_beantworten(const ItemId& message, Einladungsantwort antwort,
                                       const std::optional<std::string>& kommentar, bool senden,
                                       const Anlauf& anlauf = {}) override;

  // kontakte.cpp
  Result<Liste<Contact>> contacts(const CollectionId& folder = "") override;
  Result<ItemId> contact_create(const Contact& contact, const Neuanlage& anlage) override;
  Result<Contact> contact_save(const Contact& contact, const Contact& vorher,
                               const Anlauf& anlauf = {}) override;
  Result<void> contact_delete(const ItemId& contact, const Anlauf& anlauf = {}) override;
  Result<Fundort> contact_move(const Contact& contact, const CollectionId& target,
                               const Neuanlage& umzug) override;

  // aufgaben.cpp
  Result<Liste<Task>> tasks() override;
  Result<TaskId> task_create(const Task& task, const Neuanlage& anlage) override;
  Result<Task> task_save(const Task& task, const Task& vorher, const Anlauf& anlauf = {}) override;
  Result<void> task_delete(const Task& task, const Anlauf& anlauf = {}) override;
  Result<Fundort> task_move(const Task& task, const CollectionId& target, const Neuanlage& umzug) override;

  // notizen.cpp
  Result<Liste<Note>> notes() override;
  Result<std::optional<Note>> note_by_id(const ItemId& note) override;
  Result<ItemId> note_create(const Note& note, const Neuanlage& anlage) override;
  Result<ItemId> note_save(const Note& note, const Note& jetzt) override;
  Result<void> note_delete(const ItemId& note, const Anlauf& anlauf = {}) override;
  Result<Fundort> note_move(const Note& note, const CollectionId& target, const Neuanlage& umzug) override;

private:
  // The entry with this id. It counts as gone unless it is of this kind, by its element name, and lies in
  // this mailbox: the server itself gives out, changes and deletes whatever the user may open. `form` asks
  // for the folder, too.
  Result<Stapel> eintrag(std::string_view kontext, const ItemId& id, std::string_view art,
                         const xml::Stueck& form);
  Result<bool> hat_ordner(const FolderId& ordner);  // ordner.cpp
  // beilagen.cpp
  Result<std::vector<Beilage>> beilagen(const ItemId& termin);
  Result<void> beilegen(const ItemId& termin, const std::vector<Beilage>& dateien) const;
  // `art`: in whose folders it may lie by now when an earlier attempt has made it.
  Result<ItemId> anlegen(const Neuanlage& anlage, const Neues& neues, std::optional<Sammlung> art = {});
  Result<Fundort> umziehen(std::string_view kontext, const Fundort& hier, const CollectionId& ziel,
                           std::string_view sonst, const Neuanlage& umzug) const;

  EwsBackend(std::shared_ptr<Uebergang> uebergang, std::string postfach, Einstellungen einstellungen);

  std::unique_ptr<Dienst> dienst_;
  Einstellungen einstellungen_;
  Sendezweifel zweifel_;
  std::unique_ptr<base::Sperre<Abo>> abo_;
  base::Sperre<std::unordered_set<FolderId>> ordner_;  // of this mailbox, as they last were
};

}  // namespace tamrek_ews
