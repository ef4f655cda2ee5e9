#pragma once

#include <filesystem>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <string_view>

#include "base/zeit.h"
#include "core/neuanlagen.h"
#include "store/fehler.h"
#include "store/saetze.h"

namespace tamrek_store {

class Datenbank;

// One connection to tamrek.db, the local mirror of everything the user sees.
//
// Any number of connections to one file work side by side; each is used by one thread at a time. Every
// operation blocks only briefly. Rows that are not there are no failure: reading answers none or an empty
// list, changing and deleting does nothing. Account ids are used exactly as given, the empty one too.
class Store {
public:
  // Opens or creates the file; its folder must exist. The clock dates what is noted in passing.
  static Result<Store> open(const std::filesystem::path& pfad, base::Clock uhr = base::system_clock());
  static Result<Store> open_in_memory(base::Clock uhr = base::system_clock());
  Store(Store&&) noexcept;
  Store& operator=(Store&&) noexcept;
  ~Store();

  bool auf_platte() const;
  std::filesystem::path datei() const;  // empty: in memory
  bool verschluesselt() const { return false; }

  // For other threads, at any time: makes the operation that runs just now fail, if it takes long.
  std::function<void()> abbrecher() const;

  // For a connection that writes much and doesn't live long: keeps more of the file in memory.
  Result<void> fuer_grosse_mengen();
  // For one that others wait for: leaves it to the rest to empty the log into the file, which takes a slow
  // disk seconds.
  Result<void> fuer_kleine_aenderungen();
  // For one that calls spuren_tilgen() after it has deleted much.
  Result<void> fuer_das_entfernen();

  // Makes many small changes one transaction, which is several times as fast; a failure undoes them all.
  // Nobody else can write meanwhile: no waiting inside, and no more than some hundred changes.
  Result<void> gebuendelt(const std::function<Result<void>()>& arbeit);

  // The same for what must be there after a power cut, too: it waits for the disk.
  Result<void> dauerhaft(const std::function<Result<void>()>& arbeit);

  // ---- settings
  Result<std::optional<std::string>> meta(std::string_view key);
  Result<void> set_meta(std::string_view key, std::string_view value);
  Result<std::optional<std::string>> konto_wert(std::string_view account, std::string_view key);
  Result<void> set_konto_wert(std::string_view account, std::string_view key, std::string_view value);

  // ---- accounts
  Result<std::vector<AccountId>> accounts();
  Result<void> ensure_account(std::string_view id, std::string_view display_name, std::string_view email,
                              std::string_view backend);  // an existing account stays unchanged
  Result<std::vector<KontoUebersicht>> account_uebersicht();
  // Hides accounts at once, whatever happens next; delete_account() then takes all the time it needs. One of
  // them may be the main account, whose place `hauptkonto` takes.
  Result<void> konten_abmelden(const std::vector<AccountId>& ids, std::string_view hauptkonto);
  Result<std::vector<AccountId>> entfernte_konten();  // hidden, but not deleted yet
  // Both answer the ids of the messages that were stored. Large mailboxes go in steps, so that other
  // connections can write meanwhile.
  Result<std::vector<ItemId>> delete_account(std::string_view account);
  Result<std::vector<ItemId>> konto_leeren(std::string_view account);  // keeps the account and its settings
  // Takes what is left of deleted mail out of the file, which becomes smaller; then out of its log.
  Result<void> spuren_tilgen();
  Result<void> protokoll_leeren();  // the last that this connection does
  Result<NotizenUndAufgaben> notizen_und_aufgaben(std::string_view account);
  Result<void> notizen_und_aufgaben_umziehen(std::string_view von, std::string_view nach);
  Result<Bestand> bestand(std::string_view account, int64_t now_ms);

  // ---- mail folders
  Result<std::vector<tamrek_core::Folder>> folders(std::string_view account);
  Result<void> set_folders(std::string_view account, const std::vector<tamrek_core::Folder>& folders);
  // Deletes the messages of `leeren` and the folders `entfernen`; answers the ids of the deleted messages.
  // The next sync lists those folders from scratch.
  Result<std::vector<ItemId>> ordner_leeren(std::string_view account, const std::vector<FolderId>& leeren,
                                            const std::vector<FolderId>& entfernen);
  Result<std::map<FolderId, OrdnerZaehler>> ordner_zaehler(std::string_view account);
  Result<std::map<FolderId, OrdnerEinstellung>> folder_settings(std::string_view account);
  Result<void> set_folder_favorit(std::string_view account, std::string_view folder, bool favorit);
  Result<void> set_folder_rang(std::string_view account, std::string_view folder,
                               std::optional<int64_t> rang);

  // Those that have mail or a sync state, whether they are in the list or not.
  Result<std::vector<FolderId>> belegte_ordner(std::string_view account);

  // ---- sync state, and the inventory taken while a folder is read from scratch
  Result<std::optional<std::string>> sync_state(std::string_view account, std::string_view collection);
  Result<void> set_sync_state(std::string_view account, std::string_view collection, std::string_view token,
                              int64_t time);
  Result<void> baseline_beginnen(std::string_view account, std::string_view collection);
  Result<bool> baseline_offen(std::string_view account, std::string_view collection);
  Result<void> baseline_merken(std::string_view account, std::string_view collection,
                               const std::vector<ItemId>& ids);
  Result<std::vector<ItemId>> baseline_stand(std::string_view account, std::string_view collection);
  Result<std::vector<ItemId>> nicht_genannte(std::string_view account, std::string_view collection,
                                             const std::vector<ItemId>& ids);  // stored, but not in `ids`
  Result<void> baseline_abschliessen(std::string_view account, std::string_view collection);

  // ---- messages
  Result<void> upsert_message(const tamrek_core::Message& message);
  Result<bool> nachricht_aufnehmen(const tamrek_core::Message& message);  // the same; whether its text is new
  Result<std::optional<MessageRow>> message_row(std::string_view account, std::string_view id);
  Result<std::optional<std::string>> absender_von(std::string_view account, std::string_view id);
  // The Message-IDs of a message and of those before it in its conversation, the oldest first.
  Result<std::vector<std::string>> verweise(std::string_view account, std::string_view id);
  Result<Empfaenger> empfaenger_von(std::string_view account, std::string_view id);
  Result<void> delete_message(std::string_view account, std::string_view id);
  Result<void> set_read(std::string_view account, std::string_view id, bool read);
  Result<void> set_flagged(std::string_view account, std::string_view id, bool flagged);
  Result<void> set_antwort(std::string_view account, std::string_view id, tamrek_core::Antwort antwort);
  Result<void> set_kategorien(std::string_view account, std::string_view id,
                              const std::vector<std::string>& namen);
  Result<void> set_zusage(std::string_view account, std::string_view id, tamrek_core::Zusage zusage);

  // Row by row, newest first, at most n, with the beginning of the text only. Without a folder: the
  // account's. `ab` passes over the newest ones.
  Result<void> liste(std::string_view account, const std::optional<std::string>& folder, uint32_t n,
                     const std::function<void(MessageRow)>& zeile, uint32_t ab = 0);
  // The newest n of a conversation, oldest first; with the whole text, or like a list.
  Result<std::vector<MessageRow>> faden(std::string_view account, std::string_view thread, uint32_t n,
                                        int64_t bis = std::numeric_limits<int64_t>::max());  // received then
  Result<std::vector<MessageRow>> faden_leicht(std::string_view account, std::string_view thread, uint32_t n);
  Result<uint64_t> message_count(std::string_view account);
  Result<uint64_t> messages_older_than(std::string_view account, int64_t cutoff);  // how many
  Result<std::vector<ItemId>> unvollstaendige_nachrichten(std::string_view account, std::string_view folder,
                                                          uint32_t n);
  Result<std::vector<ItemId>> delete_messages_older_than(std::string_view account, int64_t cutoff);
  // All of the account, in no particular order; from an index alone.
  Result<void> jede_kennung(std::string_view account, const std::function<void(std::string_view)>& kennung);
  Result<std::vector<Nachrichtenkopf>> koepfe(std::string_view account, const std::vector<ItemId>& ids);
  Result<std::vector<Indexzeile>> indexzeilen(std::string_view account, const std::vector<ItemId>& ids);
  // What the text index has yet to look at again, the oldest first. The store notes it with every change.
  Result<std::vector<Textindexzeile>> textindex_offen(int64_t nach, uint32_t n);
  Result<void> textindex_erledigt(int64_t bis);
  // Notes every message, or the rest of them when that was cut off the last time.
  Result<void> textindex_alles(bool von_vorn);

  // Gives stored HTML mail its whole text where it has a preview only. False: nothing is left.
  Result<bool> kurztexte_ergaenzen(uint32_t batch, int64_t time);

  // ---- full-text search; the empty account or folder means all
  // At most `grenze` messages, the best or the newest; in any case the newest come first.
  Result<Suchfunde> volltext_suchen(std::string_view query, std::string_view account, std::string_view folder,
                                    const Suchfilter& filter, uint32_t grenze, bool newest_first);
  Result<uint64_t> volltext_offen();
  Result<uint64_t> volltext_aufbau_schritt(uint32_t batch);  // the number of messages still missing

  // ---- addresses and categories
  // The identity of a mail address, or none: "Eva <Eva@Firma.de>" gives "eva@firma.de".
  static std::optional<std::string> adresse_schluessel(std::string_view text);
  Result<void> adressen_nachtragen();
  Result<void> gesendet_vermerken(const std::vector<tamrek_core::Address>& adressen, int64_t time);
  Result<std::vector<tamrek_core::Address>> bekannte_adressen(uint32_t n);  // most used first
  Result<std::vector<std::string>> eigene_adressen();
  Result<void> eigene_adresse_setzen(std::string_view address, int64_t time);
  Result<void> eigene_adresse_vergessen(std::string_view address);
  Result<void> kategorien_nachtragen();
  Result<std::vector<std::string>> kategorien_in_gebrauch();

  // ---- salutations; writing answers false when nothing was written
  Result<std::optional<AnredeEintrag>> anrede_lesen(std::string_view account, std::string_view address);
  Result<std::vector<AnredeEintrag>> anreden(std::string_view account);
  Result<bool> anrede_setzen(std::string_view account, std::string_view address, Anrede anrede, int64_t time);
  Result<bool> anrede_vormerken(std::string_view account, std::string_view address, Anrede anrede,
                                int64_t time);
  Result<bool> anrede_vergessen(std::string_view account, std::string_view address);

  // ---- outbox
  static constexpr size_t max_einbetten = 2000;       // characters of a message that make up its vector
  static constexpr uint32_t haengt_ab = 5;            // attempts after which a job or text is given up
  Result<bool> enqueue(const NeuerAuftrag& auftrag);  // false: there is one with this mark
  Result<bool> outbox_kennt(std::string_view ende);   // a job, open or done, whose mark ends like this
  Result<std::vector<Auftrag>> pending(std::string_view account, uint32_t n);
  Result<std::optional<Auftragsinhalt>> outbox_inhalt(std::string_view client_token);  // of an open job
  Result<void> mark_done_mit_kennung(std::string_view client_token, int64_t time,
                                     const std::optional<ItemId>& new_id);
  // The id that a message has by now, also when it isn't stored here (yet): it gets another one whenever it
  // is filed.
  Result<ItemId> heutige_kennung(std::string_view account, std::string_view id);
  // Finishes the earlier open jobs that would do the same to the message as this one.
  Result<void> outbox_ueberholte_abschliessen(std::string_view client_token, int64_t time);
  Result<uint32_t> mark_failed(std::string_view client_token, std::string_view text);  // attempts, 0 = gone
  Result<void> mark_wartend(std::string_view client_token,
                            std::string_view text);  // and no attempt is used up
  Result<void> mark_dead(std::string_view client_token, std::string_view text, uint32_t attempts);
  Result<std::vector<OffenerAuftrag>> outbox_offen(std::string_view account);
  // The open edits of stored messages that are not given up, the oldest first.
  Result<std::vector<tamrek_core::Mutation>> outbox_aenderungen(std::string_view account);
  Result<uint64_t> ungesendet(std::string_view account);  // outgoing mail and drafts that are still open
  Result<OutboxStand> outbox_stand(uint32_t schwelle);    // haengend: with at least that many attempts
  Result<std::optional<AuftragStand>> outbox_stand_von(std::string_view client_token);
  Result<void> outbox_verwerfen(std::string_view client_token);
  // Takes an open job for carrying it out, for as long as the answer lives; null when it is no longer open or
  // somebody else carries it out.
  Result<std::shared_ptr<void>> outbox_beginnen(std::string_view client_token);
  Result<bool> outbox_verwerfen_falls_offen(std::string_view client_token);  // and nobody carries it out
  Result<void> outbox_zuruecksetzen(std::string_view client_token);          // it is tried again
  // The message that the job changes, or the draft whose place its letter takes.
  Result<std::optional<Betroffene>> outbox_betroffene(std::string_view client_token);

  // Mail that earlier versions have stored has no Message-ID, nor have the jobs that change it.
  Result<bool> internet_ids_fehlen(std::string_view account);
  Result<void> internet_ids_ergaenzen(std::string_view account, const std::map<ItemId, std::string>& alle);

  // For a mailbox whose ids are all others by now. Of a message without a Message-ID the new one can't be
  // found.
  Result<void> outbox_ordner_umbenennen(std::string_view account, std::string_view alt, std::string_view neu);
  Result<void> outbox_unauffindbare_aufgeben(std::string_view account, std::string_view text);

  // ---- messages on their way into another folder (umzug.cpp)
  // The message of the job stands where the job takes it, or again where it stood before. To be called when
  // the job is queued or tried again, and when it is taken back or given up.
  Result<void> umzug_zeigen(std::string_view client_token);
  Result<void> umzug_verbergen(std::string_view client_token);
  Result<bool> zieht_um(std::string_view account, std::string_view id);
  Result<std::vector<Umziehende>> umziehende(std::string_view account);  // the provider has them elsewhere
  // A moved message has another id: what only this computer knows about it follows, its tasks and open jobs
  // included.
  Result<void> nachricht_umziehen(std::string_view account, std::string_view id, std::string_view new_id);

  // ---- drafts that a newer version, or the sent letter, takes the place of (entwuerfe.cpp)
  // Hides the draft and queues the job that takes it away once the job `nach` is through. For a transaction.
  Result<void> entwurf_ersetzen(std::string_view account, const tamrek_core::DropDraft& entwurf,
                                std::string_view nach, int64_t now);
  Result<std::optional<std::string>> ersetzt_durch(std::string_view account,
                                                   std::string_view id);  // that job
  static std::string_view ersatz_fuer(
      std::string_view auftrag);  // of the job that takes the draft away: `nach`
  // The job `nach` was given up, and what it would have made with it: the former draft counts again.
  Result<void> ersatz_aufheben(std::string_view nach);
  // Whether this is the id of a draft that the provider has yet to get: the mark of the job that brings it
  // there.
  static bool nur_hier(std::string_view id);
  Result<void> entwurf_angekommen(std::string_view account, std::string_view marke,
                                  const std::optional<ItemId>& id);  // its id from now on, when it is known

  // ---- what is made or moved while its answer may get lost. The mark is on disk before the provider is
  // asked, and the same entry gets the same one until its outcome is known. `eintrag` is all that the user
  // entered. The same `formular` gets the same mark whatever it holds, also after a new start of the program.
  Result<tamrek_core::Neuanlage> neuanlage_beginnen(std::string_view account, std::string_view eintrag,
                                                    const std::optional<std::string>& formular = {});
  // Whether this form was saved before, however that ended.
  Result<bool> neuanlage_begonnen(std::string_view account, std::string_view formular);
  // The other account that it was saved to.
  Result<std::optional<std::string>> neuanlage_woanders(std::string_view account, std::string_view formular);
  Result<void> neuanlage_unklar(std::string_view marke, std::string_view stand);  // of a form
  Result<void> neuanlage_abgelehnt(std::string_view marke);                       // all attempts of a form
  // `id`: of what a form has made or changed.
  Result<void> neuanlage_geklaert(std::string_view marke, std::string_view eintrag = {},
                                  std::string_view id = {});
  Result<void> neuanlage_vergessen(std::string_view marke);  // nothing of it is left at the provider
  // Those without an outcome whose `eintrag` begins like this.
  Result<std::vector<tamrek_core::Neuanlage>> neuanlagen_offen(std::string_view account,
                                                               std::string_view anfang);
  // That id, when the form held just this and all was well.
  Result<std::optional<std::string>> neuanlage_erledigt(std::string_view account, std::string_view formular,
                                                        std::string_view eintrag);

  // ---- embedding queue; the key is core's doc_key, and no text means that of its message
  Result<void> enqueue_embedding(std::string_view key, std::string_view account, std::string_view text,
                                 int64_t time);
  Result<std::vector<EinbettAuftrag>> embed_pending(uint32_t n, uint32_t max_attempts);
  Result<void> embed_done(std::string_view key);
  Result<void> embed_cancel(std::string_view key);
  Result<uint32_t> embed_failed(std::string_view key, std::string_view text);  // attempts
  Result<bool> embed_wartet(std::string_view key, std::string_view text);      // with exactly this text
  Result<bool> embed_queued(std::string_view key);                             // and not given up
  Result<uint64_t> embed_backlog();                                            // with the given-up ones
  Result<std::vector<EinbettKopf>> embed_koepfe(std::string_view after, uint32_t n);

  // ---- contacts; those without a folder belong to the account's default folder
  Result<uint64_t> kontakt_merken(const tamrek_core::Contact& contact);  // the number of addresses noted
  Result<std::optional<tamrek_core::Contact>> kontakt(std::string_view account, std::string_view id);
  Result<void> kontakt_loeschen(std::string_view account, std::string_view id);
  Result<std::vector<tamrek_core::Contact>> kontakte_in(std::string_view account,
                                                        const std::optional<CollectionId>& ordner);
  Result<std::vector<tamrek_core::Contact>> kontakte_suchen(std::string_view account, std::string_view text,
                                                            const std::optional<CollectionId>& ordner,
                                                            uint32_t n);
  Result<std::optional<tamrek_core::Contact>> kontakt_zu_adresse(std::string_view account,
                                                                 std::string_view address);
  Result<std::vector<ItemId>> kontaktbestand(std::string_view account, std::string_view ordner);
  // Deletes the contacts of `frueher` that `jetzt` does not name any more; answers how many.
  Result<uint64_t> kontaktbestand_abgleichen(std::string_view account, std::string_view ordner,
                                             const std::vector<ItemId>& frueher,
                                             const std::vector<ItemId>& jetzt);

  // ---- folders of contacts, tasks and notes
  enum class Ablage { kontaktordner, aufgabenordner, notizordner };
  Result<std::vector<tamrek_core::Sammelordner>> ablage_lesen(Ablage ablage, std::string_view account);
  Result<std::vector<tamrek_core::Sammelordner>> kontaktordner(std::string_view account);
  Result<std::vector<tamrek_core::Sammelordner>> aufgabenordner(std::string_view account);
  Result<std::vector<tamrek_core::Sammelordner>> notizordner(std::string_view account);
  Result<void> kontaktordner_merken(const tamrek_core::Sammelordner& ordner);
  Result<void> aufgabenordner_merken(const tamrek_core::Sammelordner& ordner);
  Result<void> notizordner_merken(const tamrek_core::Sammelordner& ordner);
  // Delete all folders but those named; an empty list changes nothing. Contacts go with their folder.
  Result<uint64_t> kontaktordner_ausser(std::string_view account, const std::vector<CollectionId>& behalten);
  Result<void> aufgabenordner_ausser(std::string_view account, const std::vector<CollectionId>& behalten);
  Result<void> notizordner_ausser(std::string_view account, const std::vector<CollectionId>& behalten);
  Result<void> aufgabenordner_entfernen(std::string_view account, std::string_view id);
  Result<void> notizordner_entfernen(std::string_view account, std::string_view id);
  Result<void> kontaktordner_rang(std::string_view account, const std::vector<CollectionId>& ids);
  Result<void> aufgabenordner_rang(std::string_view account, const std::vector<CollectionId>& ids);
  Result<void> notizordner_rang(std::string_view account, const std::vector<CollectionId>& ids);
  Result<std::vector<OrdnerAnzahl>> aufgaben_je_ordner(std::string_view account);
  Result<std::vector<OrdnerAnzahl>> notizen_je_ordner(std::string_view account);

  // ---- appointments
  Result<void> termin_merken(const tamrek_core::CalendarEvent& event);
  Result<std::optional<tamrek_core::CalendarEvent>> termin(std::string_view account, std::string_view id);
  Result<void> termin_loeschen(std::string_view account, std::string_view id);
  Result<std::vector<tamrek_core::CalendarEvent>> termine_zwischen(std::string_view account, int64_t von,
                                                                   int64_t bis);  // all that overlap

  // ---- tasks
  Result<void> aufgabe_merken(const tamrek_core::Task& task);  // without source_message: keeps the stored one
  Result<std::optional<tamrek_core::Task>> aufgabe(std::string_view account, std::string_view id);
  Result<bool> aufgabe_loeschen(std::string_view account, std::string_view id);
  Result<void> aufgabe_ablegen(std::string_view account, std::string_view id, std::string_view ordner);
  Result<std::vector<tamrek_core::Task>> aufgaben(std::string_view account, uint32_t n);
  Result<std::vector<tamrek_core::Task>> aufgaben_offen(std::string_view account, uint32_t n);
  Result<std::vector<tamrek_core::Task>> aufgaben_zu_nachricht(std::string_view account, std::string_view id);

  // ---- notes
  Result<void> notiz_merken(const tamrek_core::Note& note);  // keeps the stored time of creation
  Result<std::optional<tamrek_core::Note>> notiz(std::string_view account, std::string_view id);
  Result<bool> notiz_loeschen(std::string_view account, std::string_view id);
  Result<void> notiz_ablegen(std::string_view account, std::string_view id, std::string_view ordner);
  Result<std::vector<tamrek_core::Note>> notizen(std::string_view account, uint32_t n);
  Result<std::vector<tamrek_core::Note>> notizen_im_ordner(std::string_view account, std::string_view ordner,
                                                           uint32_t n);
  Result<std::vector<tamrek_core::Note>> notizen_suchen(std::string_view account, std::string_view text,
                                                        uint32_t n);

  // ---- assistant results; `stand` is the fingerprint of the text that a result was made from
  static std::string text_stand(std::string_view text);
  Result<void> assist_merken(std::string_view account, std::string_view id, std::string_view art,
                             std::string_view stand, std::string_view inhalt, std::string_view modell,
                             int64_t wann_ms);
  Result<std::optional<AssistAblage>> assist_lesen(std::string_view account, std::string_view id,
                                                   std::string_view art, std::string_view stand);
  Result<std::vector<AssistAblage>> assist_alles(std::string_view account, std::string_view id);
  Result<std::vector<ItemId>> assist_vorhanden(std::string_view account, std::string_view folder,
                                               std::string_view art);
  Result<std::vector<ItemId>> assist_offen(std::string_view account, std::string_view folder,
                                           std::string_view art, uint32_t n);
  Result<uint64_t> assist_offen_anzahl(std::string_view account, std::string_view folder,
                                       std::string_view art);
  Result<std::vector<AssistInhalt>> assist_inhalte(std::string_view account, std::string_view folder,
                                                   std::string_view art);
  Result<uint64_t> assist_verwaiste_ausmisten();

  // ---- use of language models
  Result<void> verbrauch_buchen(std::string_view konto, std::string_view anlass, std::string_view modell,
                                uint32_t eingabe_token, uint32_t ausgabe_token, int64_t wann_ms,
                                bool geschaetzt = false);
  Result<VerbrauchSumme> verbrauch_summe(int64_t since);
  Result<std::vector<VerbrauchZeile>> verbrauch_seit(int64_t since);

private:
  explicit Store(std::unique_ptr<Datenbank> db, base::Clock uhr);
  static Result<Store> einrichten(std::unique_ptr<Datenbank> db, base::Clock uhr);
  Result<void> volltext_ergaenzen();  // at the end of a transaction

  std::unique_ptr<Datenbank> db_;
  base::Clock uhr_;
};

}  // namespace tamrek_store
