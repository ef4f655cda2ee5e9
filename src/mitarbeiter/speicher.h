#pragma once

#include <filesystem>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/zeit.h"
#include "core/zeit.h"
#include "mitarbeiter/arbeit.h"
#include "mitarbeiter/einstellungen.h"
#include "mitarbeiter/fehler.h"
#include "store/datenbank.h"
#include "store/rettung.h"

namespace tamrek::mitarbeiter {

// The first conversation. It is always there, and work that nobody has asked for speaks in it.
inline constexpr int64_t allgemein = 1;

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
  bool vomModell = false;  // its own words, even where they read like the program's
  FIELDS(id, rolle, text, zeit, vomModell)
};
struct Wissen {
  int64_t id = 0;
  std::string art, text, quelle;  // art: "regel" or "erinnerung"
  int64_t zeit = 0;
  FIELDS(id, art, text, quelle, zeit)
};
// A message of the user.
struct Eingabe {
  std::string text;
  std::optional<int64_t> gespraech;
  std::optional<base::Json> kontext;
  std::optional<int64_t> gesehen;  // the last message that stood before him: a yes is to no later one
  // He clicked on a sentence that an answer offered. It approves nothing, whatever it says, and counts as the
  // assistant's words wherever only the user's own do.
  bool vorgeschlagen = false;
  std::optional<std::string> postfach;  // the mailbox on the screen
  bool eingefuegt = false;              // something was pasted into the text, which may be anybody's words
  FIELDS(text, gespraech, kontext, gesehen, vorgeschlagen, postfach, eingefuegt)
  DEFAULTED(vorgeschlagen, eingefuegt)
};
struct Thema {
  int64_t id = 0;
  std::string titel;
  FIELDS(id, titel)
};

// The id of something new that is remembered. What the user ordered and what was read out of his messages are
// numbered together: a model that names an entry means one of both, and must not hit the other.
#define NEUES_GEMERKTES                                     \
  "(SELECT 1+max((SELECT coalesce(max(id),0) FROM wissen)," \
  "(SELECT coalesce(max(id),0) FROM gedaechtnis_erinnerungen)))"

// The assistant's own database, mitarbeiter.db: conversations, jobs, approvals and memory. One thread uses an
// object; the worker and every command open their own. Times are milliseconds since the epoch.
class Speicher {
public:
  // The first opening in this process also brings the schema up to date.
  static Result<Speicher> oeffnen(const std::filesystem::path& datenverzeichnis);

  // Makes a damaged file whole again, and a missing one from its safety copy. Before anybody opens it.
  static Result<std::optional<tamrek_store::Gerettet>> retten(const std::filesystem::path& datenverzeichnis,
                                                              int64_t jetzt);
  // Brings the safety copy of conversations, rules and memory up to date.
  static Result<void> sichern(const std::filesystem::path& datenverzeichnis);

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
  Result<void> gespraech_pruefen(int64_t id);  // fails when there is none of this number
  // `frage`: the user's message that it belongs to; 0: it stands for itself.
  Result<int64_t> nachricht(int64_t gespraech, std::string_view rolle, std::string_view text, int64_t zeit,
                            int64_t frage = 0);
  // The last ones as they are read: each question with what was said to it, whenever that came. What the
  // model says beside a card is missing until the card is answered, so that a "ja" can mean nothing else.
  Result<std::vector<Chatnachricht>> verlauf(int64_t gespraech, int64_t anzahl);
  Result<void> merken(int64_t gespraech, std::string_view art, std::string_view text, std::string_view quelle,
                      int64_t zeit);
  // Rules, and what is remembered in this conversation's topic, without what comes from mailboxes that are
  // off for models.
  Result<std::vector<Wissen>> wissen(int64_t gespraech);
  Result<std::vector<Wissen>> alles_wissen(int64_t gespraech);  // … for the user

  // ---- jobs (auftraege.cpp, ereignisse.cpp)
  // What the job says stands with that message of the user.
  Result<void> auftrag(int64_t gespraech, Auftragsart art, const Auftrag& inhalt, int64_t now,
                       int64_t frage = 0);
  Result<std::optional<Arbeit>> naechster(const Belegung& belegung = {});
  // Whether what the user has written waits for nothing but an order that is stopped, or that has asked him.
  Result<bool> geht_vor(int64_t gespraech);
  // What nobody has asked for has no turn while it is switched off, or after enough of it for today.
  Result<void> hintergrund_einteilen(int64_t now);
  // Why it stands still although it has something to do; none: it doesn't.
  Result<std::optional<std::string>> hintergrund_steht(int64_t now);
  Result<bool> spaeter_etwas();  // whether a job waits for its time or for the model
  // A message that a job has in its conversation.
  Result<void> sagen(int64_t arbeit, std::string_view rolle, std::string_view text, int64_t now,
                     bool vom_modell = false);

  // The changes of a job's state. One that was stopped stays so, and nothing of it is stored any more.
  Result<void> beginnen(int64_t arbeit);
  Result<void> fortsetzen(int64_t arbeit, const Auftrag& inhalt);  // it goes on with the next step
  Result<void> vormerken(int64_t arbeit, const Auftrag& inhalt);   // … and its state stays as it is
  Result<void> beenden(int64_t arbeit, bool gelungen = true);
  // Ends a chat job with its answer; what the user has told is learned afterwards. False when it was stopped
  // or finished meanwhile.
  Result<bool> antworten(int64_t arbeit, std::string_view antwort, int64_t now);
  // What the user has asked for there. `noch`: what can't be stopped here, in words for him.
  Result<void> abbrechen(int64_t gespraech, int64_t now, const std::string& noch = "");
  Result<bool> abgebrochen(int64_t arbeit);
  // After a start: nothing that may have happened is done again.
  Result<void> wiederanlauf(int64_t now);

  Result<std::optional<base::Json>> live(int64_t gespraech);  // while the job in it runs
  // Without a model the work on the side waits as a whole, instead of failing job by job.
  Result<void> nebenarbeit_ruht_bis(int64_t zeit);
  Result<void> nebenarbeit_geht_weiter();  // the user has seen to the model
  Result<void> modell_hat_geantwortet();
  Result<int64_t> modellantworten();  // how often it has
  // Makes jobs of what is new in the mailboxes.
  Result<void> ereignisse(const std::filesystem::path& datenverzeichnis, int64_t now);

  // ---- actions and approvals (freigaben.cpp)
  // One that begins without asking.
  Result<int64_t> aktion_beginnen(int64_t arbeit, std::string_view werkzeug, const base::Json& argumente,
                                  int64_t now);
  // Shows the call to the user. False when the job was stopped meanwhile. `statt`: the card in whose place it
  // comes.
  Result<bool> vorschau(int64_t arbeit, std::string_view werkzeug, const base::Json& argumente, int64_t now,
                        int64_t statt = 0);
  // The newest card of the job, when it came after the one of whose outcome the model has `gehoert`.
  Result<std::optional<Aktion>> karte(int64_t arbeit, int64_t gehoert);
  // The job has nothing else to do. It goes on at once when its card is decided by now.
  Result<void> auf_freigabe_warten(int64_t arbeit, const Auftrag& inhalt);
  Result<void> entscheiden(int64_t gespraech, int64_t aktion, bool ja, int64_t now);
  // Begins what was approved; false when it was stopped in between, and then it must not run. What is
  // `einmalig` happens once however often it is called, so the next start finishes it.
  Result<bool> freigabe_beginnen(int64_t aktion, bool einmalig = false);
  Result<void> freigabe_verschieben(int64_t aktion);  // to the next start: nothing of it has happened
  Result<void> aktion_ende(int64_t aktion, Aktionsstand status, const base::Json& ergebnis);
  // Nobody knows what has become of it. A job finds out, and takes it from here while that is so.
  Result<void> klaeren_lassen(int64_t aktion, int64_t now);
  Result<std::optional<Aktion>> unklare(int64_t aktion);

  // The newest 100 of this conversation; `nebenher`: also what the work on the side has done.
  Result<std::vector<Aktion>> aktionen(int64_t gespraech, bool nebenher = false);
  // The newest ones of this conversation that have written a letter, whether it has gone, or wait for a yes.
  Result<std::vector<Aktion>> geschriebenes(int64_t gespraech);
  // What this tool has done for the same order, whatever became of it: for the job, and where nobody has
  // asked for that, also for others that follow the lasting orders.
  Result<std::vector<Frueheres>> bisher(int64_t arbeit, std::string_view werkzeug);
  // The last one with this tool that an earlier job has done in the conversation.
  Result<std::optional<Aktion>> letzte_tat(int64_t gespraech, std::string_view werkzeug, int64_t vor_arbeit);
  Result<std::optional<Aktion>> vorige_karte(int64_t aktion);  // in whose place this one came
  // One that the user approved, or one that he can't approve any more.
  Result<Aktion> freigabe(int64_t gespraech, int64_t aktion, bool verfallene = false);
  // The job that waits for this outcome goes on; false when none does any more.
  Result<bool> rueckmeldung(int64_t aktion);
  // Takes a message of the user: a decision on an approval, or something to answer.
  // `noch`: as for abbrechen(), and only asked where the message calls a halt.
  Result<void> annehmen(const Eingabe& eingabe, int64_t now,
                        const std::function<Result<std::string>()>& noch = {});

  // ---- memory (gedaechtnis.cpp)
  // Counts the changes of all memory. Who changes it on the ground of what was shown or read before compares
  // the revision inside the writing transaction.
  Result<int64_t> gedaechtnis_revision();
  Result<void> neue_revision();
  Result<void> revision_erhoehen(int64_t gespraech, int64_t now);  // … through work in this conversation
  Result<Thema> thema(int64_t gespraech);
  Result<bool> bereinigt(std::string_view art, int64_t id);
  // Messages from this id on are still being answered and never compacted.
  Result<int64_t> kompakt_grenze(int64_t gespraech);

private:
  explicit Speicher(std::unique_ptr<tamrek_store::Datenbank> db) : db_(std::move(db)) {}
  // That of jobs which nobody has asked for, as long as they wait.
  Result<Auftragsstand> hintergrundstand(const Einstellungen& geltende, int64_t now);
  // The user stops it, but has been reading it.
  Result<void> halbe_antwort_behalten(int64_t gespraech, int64_t now);
  // What the job that asked says from now on stands with this message of the user.
  Result<void> steht_bei(int64_t aktion, int64_t frage);
  Result<void> entscheidung(int64_t aktion, bool ja, int64_t frage, int64_t now);
  // Takes back what the user has ordered there, and the yes that he gave last before his message `frage`.
  Result<void> widerrufen(int64_t gespraech, int64_t frage, int64_t now);
  // A message of the user, `frage`, that is an order, a decision on a card, or asks to see one once more.
  // The last two give back what the program says to it.
  Result<void> beantworten(const Eingabe& eingabe, int64_t frage, int64_t now);
  Result<std::string> getippt(const Eingabe& eingabe, int64_t karte, bool ja, int64_t frage, int64_t now);
  Result<std::string> erneut(int64_t gespraech, int64_t karte, int64_t frage, int64_t now);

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
