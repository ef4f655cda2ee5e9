#pragma once

#include <memory>

#include "core/auftrag.h"
#include "store/store.h"

// The outbox: jobs that the provider has yet to carry out, each known by its mark (`client_token`).
namespace tamrek_store {

inline constexpr uint32_t haengt_ab = 5;                  // attempts after which a job or text is given up
inline constexpr int64_t laengste_ruhe_ms = 15 * 60'000;  // of a job between two attempts

// A job that is to be queued.
struct NeuerAuftrag {
  std::string client_token;
  AccountId account;
  tamrek_core::Auftragsart art = tamrek_core::Auftragsart::Send;
  ItemId nachricht{};     // that it changes; "" for mail that is yet to be made
  FolderId ziel{};        // where it moves the message
  std::string payload{};  // see core's auftragsinhalt()
  int64_t created_at = 0;
  std::string brief{};    // of mail: the letter, the same each time that its window sends it
  std::string nach{};     // the job that it waits for, and comes to nothing with
  std::string fassung{};  // of a draft: the version that the user saw; "" for the one that is here

  static NeuerAuftrag aus(std::string client_token, AccountId account, tamrek_core::Mutation mutation,
                          int64_t created_at);
};

// A job that can't be read has no kind: it fails alone.
struct Auftrag {
  std::string client_token;
  uint32_t attempts = 0;
  std::optional<tamrek_core::Auftragsart> art;
  FIELDS(client_token, attempts, art)
};

struct Auftragsinhalt {
  ItemId nachricht;  // its present id: an earlier job may have moved it
  FolderId herkunft, ziel;
  std::string nach;
  std::optional<ItemId> new_id;  // of mail: the draft that was made of it
  std::string fassung;           // … and its version; of an edit that of its draft, as the user saw it
  std::string payload;
  FIELDS(nachricht, herkunft, ziel, nach, new_id, fassung, payload)
};

// The message that a job changes.
struct Betroffene {
  AccountId konto;
  ItemId id;
  FolderId ordner;  // where it stood when the job was queued, "" when not known
  FIELDS(konto, id, ordner)
};

struct OffenerAuftrag {
  std::string client_token;
  std::optional<tamrek_core::Auftragsart> art;
  ItemId nachricht;
  std::string betreff;  // of the message that it changes
  FolderId ziel;
  std::string anfang;  // of mail that is yet to be made: the first characters of its MIME text
  uint32_t attempts = 0;
  std::optional<std::string> last_error;
  int64_t created_at = 0;
  bool abgelegt = false;  // the provider has the letter, and may have sent it
  bool still = false;     // nobody needs to hear of it unless it fails: it belongs to a letter that waits
  FIELDS(client_token, art, nachricht, betreff, ziel, anfang, attempts, last_error, created_at, abgelegt,
         still)
};

struct OutboxStand {
  uint64_t offen = 0, haengend = 0;
  FIELDS(offen, haengend)
};

struct AuftragStand {
  bool erledigt = false, verworfen = false;
  std::optional<ItemId> new_id;
  FIELDS(erledigt, verworfen, new_id)
};

Result<bool> enqueue(Store& store, const NeuerAuftrag& auftrag);  // false: there is one with this mark
// The mark of the job, open or done, that sends or saves the letter.
Result<std::optional<std::string>> briefmarke(Store& store, std::string_view brief,
                                              tamrek_core::Auftragsart art);

// ---- carrying them out
struct Reihe {
  int64_t now = 0;
  std::vector<FolderId> geschlossen = {};  // into which nothing is moved now
  std::string zuletzt = {};                // the job that goes after all others
};
// Those that can be carried out now: letters first, and of the edits of one message the oldest. What was
// discarded comes last: the provider may have to be asked for seconds what became of it.
Result<std::vector<Auftrag>> pending(Store& store, std::string_view account, uint32_t n, const Reihe& reihe);
// In how many milliseconds the next one can be tried again; none when none waits for that.
Result<std::optional<int64_t>> naechster_versuch(Store& store, std::string_view account, int64_t now);
Result<std::optional<Auftragsinhalt>> outbox_inhalt(Store& store,
                                                    std::string_view client_token);  // while it is open
// Takes an open job for carrying it out, for as long as the answer lives; null when it is no longer open or
// somebody else carries it out. `verworfen`: whether it was read as a discarded letter; null, too, when that
// isn't so, or no longer.
Result<std::shared_ptr<void>> outbox_beginnen(Store& store, std::string_view client_token,
                                              bool verworfen = false);
Result<void> mark_done_mit_kennung(Store& store, std::string_view client_token, int64_t time,
                                   const std::optional<ItemId>& new_id);
// The draft that was made of a letter on its way; none when the next attempt has to make another one.
// `verschollen`: it is nowhere to be found. Only the user can tell whether another one is to be made.
inline constexpr const char* verschollen = "";
Result<void> mark_abgelegt(Store& store, std::string_view client_token, const std::optional<ItemId>& entwurf,
                           std::string_view fassung);
// Finishes the earlier open jobs that would do the same to the message as this one.
Result<void> outbox_ueberholte_abschliessen(Store& store, std::string_view client_token, int64_t time);
// Answers the number of attempts; 0 when the job is gone.
Result<uint32_t> mark_failed(Store& store, std::string_view client_token, std::string_view text);
Result<void> mark_wartend(Store& store, std::string_view client_token,
                          std::string_view text);  // uses no attempt up
Result<void> ruhen_lassen(Store& store, std::string_view client_token, int64_t bis);
Result<void> mark_dead(Store& store, std::string_view client_token, std::string_view text, uint32_t attempts);

// ---- what the user sees of them and does with them
Result<std::vector<OffenerAuftrag>> outbox_offen(Store& store, std::string_view account);
Result<OutboxStand> outbox_stand(Store& store,
                                 uint32_t schwelle);  // haengend: with at least that many attempts
Result<std::optional<AuftragStand>> outbox_stand_von(Store& store, std::string_view client_token);
Result<uint64_t> ungesendet(Store& store, std::string_view account);  // open mail and drafts
Result<void> outbox_verwerfen(Store& store, std::string_view client_token);
// And nobody carries it out, or tries it again. False: it is done, or it is an edit that the provider is busy
// with. `auch_gesendet`: also a letter that may have gone out.
Result<bool> outbox_verwerfen_falls_offen(Store& store, std::string_view client_token,
                                          bool auch_gesendet = true);
// What has become of a letter that was discarded: it had gone already, or it is gone now, with the draft that
// the provider had of it. `fassung`: "" when somebody has written in that draft, which stays then.
Result<void> doch_gesendet(Store& store, std::string_view client_token, std::string_view betreff);
Result<void> zurueckgenommen(Store& store, std::string_view client_token, std::string_view account,
                             const std::optional<ItemId>& entwurf, std::string_view fassung);
// The subjects of those that had gone, for the user to hear of. Each is answered once.
Result<std::vector<std::string>> doch_gesendete(Store& store);
// It is tried again. `auch_angehalten`: also when it was given up, for whatever reason.
Result<void> outbox_zuruecksetzen(Store& store, std::string_view client_token, bool auch_angehalten = true);
Result<void> ruhe_beenden(Store& store, std::string_view account);  // all are, as soon as can be

// ---- the messages that they change
// The open edits of stored messages that are not given up, the oldest first.
Result<std::vector<tamrek_core::Mutation>> outbox_aenderungen(Store& store, std::string_view account);
// The draft whose place the letter of this job takes.
Result<std::optional<Betroffene>> outbox_betroffene(Store& store, std::string_view client_token);
// What only the provider knows: how a message is whose job has come to nothing, and what it made of one that
// was carried out. The next run over the outbox reads them anew, also of another run of the program.
Result<void> nachlesen_vormerken(Store& store, std::string_view account, std::string_view id);
Result<std::vector<ItemId>> nachzulesende(Store& store, std::string_view account);
Result<void> nachgelesen(Store& store, std::string_view account, const std::vector<ItemId>& ids);
// For a mailbox whose ids are all others by now.
Result<void> outbox_ordner_umbenennen(Store& store, std::string_view account, std::string_view alt,
                                      std::string_view neu);

}  // namespace tamrek_store
