#pragma once

#include <filesystem>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/zeit.h"
#include "core/zeit.h"
#include "mitarbeiter/einstellungen.h"
#include "mitarbeiter/fehler.h"
#include "store/datenbank.h"
#include "store/rettung.h"

namespace tamrek::mitarbeiter {

struct Gespraech {
  int64_t id = 0;
  std::string titel;
  int64_t zeit = 0;
  bool archiviert = false;
  FIELDS(id, titel, zeit, archiviert)
};
struct Chatnachricht {
  int64_t id = 0;
  // "nutzer", "assistent", "freigabe", "aktion", "fortschritt", "quellen" or "zusammenfassung"
  std::string rolle, text;
  int64_t zeit = 0;
  FIELDS(id, rolle, text, zeit)
};
struct Wissen {
  int64_t id = 0;
  std::string art, text, quelle;  // art: "regel" or "erinnerung"
  int64_t zeit = 0;
  FIELDS(id, art, text, quelle, zeit)
};
// A tool call that changes something. Text that is no JSON reads as null.
struct Aktion {
  int64_t id = 0;
  std::string werkzeug;
  base::Json argumente;
  std::string status;
  base::Json ergebnis;
  int64_t zeit = 0;
  FIELDS(id, werkzeug, argumente, status, ergebnis, zeit)
};
struct Arbeit {
  int64_t id = 0;
  std::string art;  // "freigabe", "chat", "lernen", "ereignis", "impuls"
  base::Json inhalt;

  // What the user doesn't wait for.
  bool nebenher() const { return art != "freigabe" && art != "chat"; }
};
// What has to wait for jobs that run just now. An approved action waits for none.
struct Belegung {
  std::vector<int64_t> gespraeche;  // these are being answered
  bool nebenher = false;            // and no work on the side may begin
};
struct Thema {
  int64_t id = 0;
  std::string titel;
  FIELDS(id, titel)
};

// The assistant's own database, mitarbeiter.db: conversations, jobs, approvals and memory. One thread uses an
// object; the worker and every command open their own. Times are milliseconds since the epoch.
//
// Operations that belong to a conversation use the chosen one, `gespraech`.
class Speicher {
public:
  // The first opening in this process also brings the schema up to date.
  static Result<Speicher> oeffnen(const std::filesystem::path& datenverzeichnis);

  // Makes a damaged file whole again, and a missing one from its safety copy. Before anybody opens it.
  static Result<std::optional<tamrek_store::Gerettet>> retten(const std::filesystem::path& datenverzeichnis,
                                                              int64_t jetzt);
  // Brings the safety copy of conversations, rules and memory up to date.
  static Result<void> sichern(const std::filesystem::path& datenverzeichnis);

  int64_t gespraech = 1;
  int64_t frage = 0;        // the user's message that new ones belong to; 0: they stand for themselves
  int64_t nebenarbeit = 0;  // the job on the side that they come from
  base::Clock laufzeit = laufzeit_ms;  // how long a question to the user counts
  // For the memory's operations, which stand beside this class.
  tamrek_store::Datenbank& db() { return *db_; }

  // ---- settings and small things (speicher.cpp)
  Result<std::optional<std::string>> meta(std::string_view schluessel);
  Result<void> setzen(std::string_view schluessel, std::string_view wert);
  Result<Einstellungen> einstellungen();
  // None when what is stored of them is damaged. Then the assistant rests until there are new ones.
  Result<std::optional<Einstellungen>> lesbare_einstellungen();
  // Counts one call of the model, unless today's limit is reached.
  Result<bool> budget(int64_t now, uint32_t grenze);
  Result<void> budget_zurueck(int64_t now);  // that call came to nothing
  Result<int64_t> aufrufe(int64_t now);      // counted today
  static int64_t limittag(int64_t now) { return now / tamrek_core::zeit::tag_ms; }  // … which is a day in UTC
  // Registers an item; true when it was new.
  Result<bool> gesehen(std::string_view art, std::string_view konto, std::string_view id);

  // ---- conversations and what the user told it to remember (gespraeche.cpp)
  Result<std::vector<Gespraech>> gespraeche();
  Result<int64_t> gespraech_neu(std::string_view titel, int64_t now);
  Result<void> gespraech_aendern(int64_t id, std::string_view titel, bool archiviert);
  Result<void> gespraech_waehlen(int64_t id);
  Result<int64_t> nachricht(std::string_view rolle, std::string_view text, int64_t zeit);
  // The last ones as they are read: each question with what was said to it, whenever that came.
  Result<std::vector<Chatnachricht>> verlauf(int64_t anzahl);
  Result<void> merken(std::string_view art, std::string_view text, std::string_view quelle, int64_t zeit);
  Result<std::vector<Wissen>> wissen();        // without what comes from mailboxes that are off for models
  Result<std::vector<Wissen>> alles_wissen();  // … for the user

  // ---- jobs (auftraege.cpp, ereignisse.cpp)
  Result<void> auftrag(std::string_view art, const base::Json& inhalt, int64_t now);
  Result<std::optional<Arbeit>> naechster(const Belegung& belegung = {});
  Result<bool> spaeter_etwas();  // whether a job waits for its time or for the model
  // Without a model the work on the side waits as a whole, instead of failing job by job.
  Result<void> nebenarbeit_ruht_bis(int64_t zeit);
  Result<void> nebenarbeit_geht_weiter();  // the user has seen to the model
  Result<void> modell_hat_geantwortet();
  Result<int64_t> modellantworten();  // how often it has
  Result<void> fortsetzen(int64_t arbeit, const base::Json& inhalt);
  Result<void> vormerken(int64_t arbeit, const base::Json& inhalt);  // the same, as it stands
  Result<void> status(int64_t arbeit, std::string_view status);      // a stopped job stays stopped
  Result<void> abbrechen(int64_t now);  // what the user has asked for in this conversation
  Result<bool> abgebrochen(int64_t arbeit);
  Result<std::optional<base::Json>> live();  // while the job in it runs
  // Ends a chat job with its answer; what the user has told is learned afterwards. False when it was stopped
  // or finished meanwhile: then nothing is stored.
  Result<bool> antworten(int64_t arbeit, std::string_view antwort, int64_t now);
  // After a start: nothing that may have happened is done again.
  Result<void> wiederanlauf(int64_t now);
  // Makes jobs of what is new in the mailboxes.
  Result<void> ereignisse(const std::filesystem::path& datenverzeichnis, int64_t now);

  // ---- actions and approvals (freigaben.cpp)
  Result<int64_t> aktion(int64_t arbeit, std::string_view werkzeug, const base::Json& argumente,
                         std::string_view status, int64_t now);
  Result<void> aktion_ende(int64_t aktion, std::string_view status, const base::Json& ergebnis);
  // The newest 100 of this conversation; `nebenher`: also what the work on the side has done.
  Result<std::vector<Aktion>> aktionen(bool nebenher = false);
  // The first action of the job with the same call, whatever became of it.
  Result<std::optional<Aktion>> bisher(int64_t arbeit, std::string_view werkzeug,
                                       const base::Json& argumente);
  // One that the user approved, or one that he can't approve any more.
  Result<Aktion> freigabe(int64_t aktion, bool verfallene = false);
  // Marks it as running; false when it was stopped in between, and then it must not run. What is
  // `wiederholbar` happens once however often it is called, so the next start finishes it.
  Result<bool> freigabe_beginnen(int64_t aktion, bool wiederholbar = false);
  // Shows the call to the user and lets the job wait. False when the job was stopped meanwhile.
  Result<bool> vorschau(int64_t arbeit, std::string_view werkzeug, const base::Json& argumente, int64_t now);
  Result<void> entscheiden(int64_t aktion, bool ja, int64_t now);
  // Feeds an outcome into the job that waits for it; false when none does any more.
  Result<bool> rueckmeldung(int64_t aktion, const base::Json& ergebnis);
  // Takes a message of the user: a decision on an approval, or something to answer.
  // `gesehen`: the last message that stood in front of him. A bare "ja" can only mean what he has seen.
  // `vorgeschlagen`: he clicked on a sentence that an answer offered. It approves nothing, whatever it says,
  // and counts as the assistant's words wherever only the user's own do.
  // `postfach`: the mailbox that he had before him.
  // `eingefuegt`: he has pasted something into the text, which may be anybody's words.
  Result<void> chat_kontext(std::string_view text, const std::optional<base::Json>& kontext, int64_t now,
                            int64_t gesehen = 0, bool vorgeschlagen = false, std::string_view postfach = {},
                            bool eingefuegt = false);

  // ---- memory (gedaechtnis.cpp)
  // Counts the changes of all memory. Who changes it on the ground of what was shown or read before compares
  // the revision inside the writing transaction.
  Result<int64_t> gedaechtnis_revision();
  Result<void> neue_revision();
  Result<void> revision_erhoehen(int64_t now);  // … through work in this conversation
  Result<Thema> thema();
  Result<bool> bereinigt(std::string_view art, int64_t id);
  // Messages from this id on are still being answered and never compacted.
  Result<int64_t> kompakt_grenze();

private:
  explicit Speicher(std::unique_ptr<tamrek_store::Datenbank> db) : db_(std::move(db)) {}
  Result<void> entscheidung(int64_t aktion, bool ja, int64_t now);

  std::unique_ptr<tamrek_store::Datenbank> db_;
};

// JSON from outside that may become part of other JSON here. None when it can't be read, or is nested so
// deeply that what it becomes part of couldn't be.
std::optional<base::Json> flaches_json(std::string_view text);

// The model's answer without suggestions that would approve something: a click on one is the user's message.
std::string ohne_zustimmungen(std::string antwort);

// The words of a text that a search looks for: of three letters or more, in lower case, sorted.
std::vector<std::string> suchwoerter(std::string_view text);

}  // namespace tamrek::mitarbeiter
