#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "core/backend.h"
#include "core/sendezweifel.h"
#include "core/zeitzone.h"
#include "graph/zugang.h"

namespace tamrek_core {
struct Brief;  // core/briefweg.h
struct Datei;  // core/zerlegen.h
}  // namespace tamrek_core

namespace tamrek_graph {

struct Einstellungen {
  // IANA name of the zone in which appointments are written; empty: the computer's own.
  std::string zeitzone;
  // How long a sent mail may stay invisible to searches.
  std::chrono::milliseconds unsichtbar{10'000};
  // How watch() listens: the time between two questions, and of one period.
  std::chrono::milliseconds abfrage{5'000}, abfragedauer{600'000};
};

// A mailbox of Microsoft 365, over Microsoft Graph.
class GraphBackend final : public Backend {
public:
  // Makes no request. `konto` is the `account` of every record; `postfach` the address of another mailbox
  // that the signed-in user may open.
  GraphBackend(std::shared_ptr<Transport> transport, std::string konto,
               std::optional<std::string> postfach = std::nullopt, Einstellungen einstellungen = {});

  Capabilities capabilities() const override;
  void abmelden() override { zweifel_.beenden(); }
  bool erreichbar() override;
  std::optional<int64_t> serverzeit() const override { return zugang_.serverzeit(); }
  // horchen.cpp
  Result<std::vector<Notification>> watch(const CollectionId& collection, std::stop_token stop) override;

  // nachrichten.cpp
  Result<std::vector<Folder>> folders(std::stop_token stop = {}) override;
  Result<ChangeBatch> sync(const CollectionId& collection, const SyncRequest& request) override;
  Result<std::vector<Item>> fetch(const std::vector<ItemId>& ids) override;
  Result<std::vector<ItemId>> vorhandene(const std::vector<ItemId>& ids) override;
  Result<std::vector<Fundort>> wiederfinden(const tamrek_core::Wiederkennung& internet_id,
                                            const std::vector<CollectionId>& ordner) override;

  // auftraege.cpp
  Result<std::vector<MutationResult>> apply(const std::vector<Mutation>& mutations,
                                            const Anlauf& anlauf = {}) override;
  Result<FolderId> folder_parent(const FolderId& folder) override;
  Result<void> folder_empty(const FolderId& folder) override;
  Result<Folder> folder_create(const std::string& name, const std::optional<FolderId>& parent,
                               const Neuanlage& anlage) override;

  // anhaenge.cpp
  Result<AnhangInhalt> attachment(const ItemId& message, const std::string& attachment) override;
  Result<std::string> quelltext(const ItemId& message) override;

  // regeln.cpp
  Result<std::vector<Regel>> rules() override;
  Result<void> rule_create(const NeueRegel& regel, const Neuanlage& anlage) override;
  Result<void> rule_delete(const std::string& id) override;
  Result<Abwesenheit> abwesenheit() override;
  Result<void> abwesenheit_setzen(const Abwesenheit& abwesenheit) override;

  // kalender.cpp
  Result<Terminliste> events(int64_t from_ms, int64_t to_ms) override;
  Result<ItemId> event_create(const CalendarEvent& event, const Neuanlage& anlage) override;
  Result<CalendarEvent> event_save(const CalendarEvent& event, const CalendarEvent& vorher,
                                   bool still = false, const Anlauf& anlauf = {}) override;
  Result<std::optional<CalendarEvent>> event_by_id(const ItemId& event) override;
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
  Result<std::vector<Sammelordner>> collections(Sammlung art) override;
  Result<Sammelordner> collection_create(Sammlung art, const std::string& name,
                                         const Neuanlage& anlage) override;
  Result<void> collection_delete(Sammlung art, const CollectionId& folder) override;
  Result<Fundort> task_move(const Task& task, const CollectionId& target, const Neuanlage& umzug) override;

  // notizen.cpp; there are no folders of notes
  Result<Liste<Note>> notes() override;
  Result<std::optional<Note>> note_by_id(const ItemId& note) override;
  Result<ItemId> note_create(const Note& note, const Neuanlage& anlage) override;
  Result<ItemId> note_save(const Note& note, const Note& jetzt) override;
  Result<void> note_delete(const ItemId& note, const Anlauf& anlauf = {}) override;

private:
  // anlegen.cpp
  using Suche = std::function<Result<std::optional<Fundort>>()>;
  // `ohne_kennung`: what the user is told when nobody says what the new one is called.
  Result<Fundort> anlegen(const Neuanlage& anlage, const char* ohne_kennung, const Suche& frueheres,
                          const Suche& machen);
  // Wherever entries of a kind may lie: another device may have moved what an earlier attempt has made.
  struct Stellen {
    std::function<Result<std::vector<CollectionId>>()> alle;
    std::function<std::string(const CollectionId&)> pfad;
  };
  using Nachfrage = std::function<Result<base::Json>()>;
  Result<Fundort> mit_marke_anlegen(const Neuanlage& anlage, const char* ohne_kennung, const Stellen& wo,
                                    const CollectionId& ziel, const Nachfrage& inhalt, bool kopie = false);
  Result<void> kopie_nachziehen(const Nachfrage& original, const std::string& pfad_der_kopie,
                                const std::function<base::Json(const base::Json&)>& rumpf) const;
  Result<Fundort> umzug_beenden(const std::string& original, const Nachfrage& noch_da, const Fundort& kopie,
                                const std::string& pfad_der_kopie) const;

  Result<void> loeschen(const std::string& pfad, const Anlauf& anlauf) const;  // what lies nowhere afterwards

  Result<std::string> ordnerabdruck(const CollectionId& ordner,
                                    const std::stop_token& stop) const;  // horchen.cpp

  // nachrichten.cpp
  Result<ChangeBatch> seite(const CollectionId& collection, const SyncRequest& request) const;
  Result<std::map<FolderId, FolderRole>> rollen(const std::stop_token& stop) const;
  Result<base::Json> einzeln_nachladen(const ItemId& id, const std::string& pfad) const;
  Result<void> termine_ergaenzen(std::vector<base::Json>& nachrichten) const;

  // anhaenge.cpp
  Result<void> anhaenge_lesen(const base::Json& liste, bool oeffnen, Message& mail) const;
  struct Beilagen {
    std::vector<std::string> inhalte;  // in which the files lie
    std::vector<tamrek_core::Datei> dateien;
  };
  Result<Beilagen> beilagen(const ItemId& termin) const;

  // auftraege.cpp
  struct Getan {
    std::optional<ItemId> id = {};  // what the message is called by now
    std::string fassung = {};       // of a new draft
  };
  Result<Getan> ausfuehren(const Mutation& mutation, const Anlauf& anlauf);

  // versand.cpp
  class Post;
  Result<tamrek_core::Brief> ablegen(const std::string& client_token, const std::string& raw_mime);
  Result<tamrek_core::Brief> senden(const tamrek_core::Send& job);
  Result<tamrek_core::Brief> verbleib(const tamrek_core::TakeBack& job);
  Result<void> entwurf_entfernen(const ItemId& id) const;
  Result<void> dateien_anhaengen(const std::string& entwurf,
                                 const std::vector<tamrek_core::Datei>& dateien) const;

  // kalender.cpp
  struct Dort {
    CalendarEvent termin;
    Zeitzone zone;  // in which it is kept
    base::Json wiederholung, gaeste;
    std::string fassung;
  };
  Result<std::optional<Dort>> termin_dort(const ItemId& event) const;
  Result<std::optional<std::string>> standardkalender() const;
  Result<ItemId> termin_anlegen(base::Json json, const tamrek_core::Neuanlage& anlage);
  Result<std::optional<ItemId>> angelegter_termin(const std::string& marke) const;
  // What lies there and has the mark in this property.
  Result<std::optional<ItemId>> markiertes(const std::string& pfad, const char* feld,
                                           const std::string& marke) const;
  Result<std::string> gegebene_antworten(const base::Json& einladung) const;
  std::string ereignispfad(const ItemId& message) const;  // a message with its appointment

  // kontakte.cpp
  Result<base::Json> kontakt_dort(const ItemId& contact, std::string_view felder = {}) const;
  Result<base::Json> kontaktkopie(const ItemId& contact) const;
  Result<std::vector<Sammelordner>> kontaktordner();
  Stellen adressbuecher();

  std::string notizpfad(const ItemId& note = "") const;  // notizen.cpp

  // aufgaben.cpp
  Result<std::vector<Sammelordner>> aufgabenlisten();
  Result<Liste<Task>> aufgaben(const CollectionId& liste) const;
  Result<CollectionId> liste_von(const Task& task);
  Result<base::Json> aufgabenkopie(const std::string& pfad) const;
  Result<void> aufgabenteile_kopieren(const std::string& von, const std::string& nach) const;
  Result<std::optional<Fundort>> aufgabe_anlegen(const CollectionId& liste, const base::Json& json) const;
  Suche markierte_aufgabe(const char* feld, const std::string& marke);
  std::string aufgabenpfad(const CollectionId& liste, const TaskId& id = "") const;

  Zugang zugang_;
  std::string konto_;
  bool eigenes_;  // the signed-in user's own mailbox
  Einstellungen einstellungen_;

  std::mutex abdruecke_mutex_;
  std::map<CollectionId, std::string> abdruecke_;  // of the folders that are watched

  Sendezweifel zweifel_;
};

}  // namespace tamrek_graph
