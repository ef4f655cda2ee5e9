#pragma once

#include <unordered_map>

#include "app/anbindungen/konfiguration.h"
#include "mitarbeiter/speicher.h"

// What the assistant has learned from the user's messages. A conversation belongs to a topic, which may group
// several; everything here is about the topic of the conversation that is given. Within it, messages lie in
// threads and facts hang on those. A fact has versions, each with a quotation that proves it. One that
// contradicts the version in force stands beside it until the user decides.
namespace tamrek::mitarbeiter {

// Where a company system knows better. JSON Pointers lead into the arguments and the answer.
struct Fachreferenz {
  std::string anbindung, werkzeug, mandant, konto, objekttyp, kennung;
  base::Json argumente;
  std::string kennungArgument, mandantArgument, kontoArgument, kennungPfad, mandantPfad, kontoPfad, wertPfad;
  base::Json erwarteterWert;
  FIELDS(anbindung, werkzeug, mandant, konto, objekttyp, kennung, argumente, kennungArgument, mandantArgument,
         kontoArgument, kennungPfad, mandantPfad, kontoPfad, wertPfad, erwarteterWert)
  static constexpr bool only_known_keys = true;
};

// Whether a fact may be relied on without another look.
struct Pflege {
  bool wichtig = false;
  std::optional<int64_t> gueltigBis;
  int64_t intervallTage = 30;
  std::optional<Fachreferenz> referenz;
  std::optional<int64_t> geprueftAm;
  int64_t gepruefteVersion = 0;
  std::string pruefstatus = "ungeprueft", hinweis;
  std::string zustand;  // "aus_chat", "abgelaufen", "pruefen", "feld_bestaetigt", "gegenbehauptung"
  bool erneutPruefen = false;
  FIELDS(wichtig, gueltigBis, intervallTage, referenz, geprueftAm, gepruefteVersion, pruefstatus, hinweis,
         zustand, erneutPruefen)
};

// What the user sets of it.
struct PflegeEinstellung {
  bool wichtig = false;
  std::optional<int64_t> gueltigBis;
  uint32_t intervallTage = 0;
  std::optional<Fachreferenz> referenz;
  FIELDS(wichtig, gueltigBis, intervallTage, referenz)
  static constexpr bool only_known_keys = true;
};

// A version in play: the one in force, or the new side of an open contradiction.
struct Fakt {
  int64_t erinnerung = 0;  // the fact itself
  std::string schluessel, thema;
  int64_t aktuell = 0, version = 0, nummer = 0;
  std::string text;
  int64_t beleg = 0;  // the message with the quotation
  std::string zitat, quelle;
  int64_t zeit = 0;
  bool widerspruch = false;
  std::string hinweis;
  Pflege pflege;
  FIELDS(erinnerung, schluessel, thema, aktuell, version, nummer, text, beleg, zitat, quelle, zeit,
         widerspruch, hinweis, pflege)
};

struct Faden {
  int64_t id = 0;
  std::string titel;
  int64_t nachrichten = 0;
  FIELDS(id, titel, nachrichten)
};

// ---- reading (fakten.cpp, pflege.cpp)

Result<std::vector<Fakt>> fakten(Speicher& speicher, int64_t gespraech);  // the newest versions first
Result<std::vector<Faden>> faeden(Speicher& speicher,
                                  int64_t gespraech);  // those with the newest messages first
Result<void> faden_im_bereich(Speicher& speicher, int64_t gespraech, int64_t faden);
Result<int64_t> faden_ziel(Speicher& speicher, int64_t gespraech,
                           int64_t faden);  // the one that it was merged into
Result<bool> ged_beleg_erlaubt(Speicher& speicher, int64_t nachricht);
Result<int64_t> erinnerung_im_bereich(Speicher& speicher, int64_t gespraech,
                                      int64_t erinnerung);  // its version in force
Result<void> pflege_anreichern(Speicher& speicher, std::vector<Fakt>& fakten, int64_t jetzt);

// The care of all facts, as it is at one moment.
class Pflegeleser {
public:
  static Result<Pflegeleser> oeffnen(Speicher& speicher);
  // `version` is the one in force.
  Pflege lesen(int64_t erinnerung, int64_t version, int64_t jetzt) const;

private:
  struct Zeile {
    bool wichtig = false;
    std::optional<int64_t> gueltig_bis;
    int64_t intervall = 30;
    std::optional<std::string> referenz;
    std::optional<int64_t> geprueft;
    int64_t version = 0;
    std::string status = "ungeprueft", hinweis, stand;
    FIELDS(wichtig, gueltig_bis, intervall, referenz, geprueft, version, status, hinweis, stand)
  };
  std::unordered_map<int64_t, Zeile> zeilen_;
  std::optional<tamrek_app::anbindungen::Konfiguration> konfiguration_;  // of the company systems
};
inline constexpr const char* nachpruefen_hinweis =
    "Diese Erinnerung ist abgelaufen, ungeprüft oder ihre Quelle weicht ab. Nicht als aktuellen "
    "Fachsystemstand verwenden. Mit gedaechtnis.pruefen nachprüfen; bei weiter bestehender Abweichung "
    "klären.";

// ---- searching (suche.cpp): what has the most words in common with the question comes first

Result<std::vector<Fakt>> fakten_suchen(Speicher& speicher, int64_t gespraech, std::string_view frage);
Result<std::vector<base::Json>> erinnerungen_suchen(Speicher& speicher, int64_t gespraech,
                                                    std::string_view frage);  // compacted
// Messages, compacted sections and facts, as the model gets them. With an `einbetter` also facts that use
// other words; the answer tells under "suchHinweis" when that did not work.
class Einbetter;  // bedeutung.h
Result<base::Json> gedaechtnis_suchen(Speicher& speicher, int64_t gespraech, std::string_view frage,
                                      Einbetter* einbetter = nullptr);

// One fact, or a page of a message or of an archived result, as the model asks for it.
Result<base::Json> gedaechtnis_lesen(Speicher& speicher, int64_t gespraech, const base::Json& argumente);

// ---- learning (analyse.cpp)

constexpr double sicher_genug = 0.8;  // less certain suggestions of the model are left out
struct ThemenVorschlag {
  std::string titel;
  double sicherheit = 0;
  FIELDS(titel, sicherheit)
  static constexpr bool only_known_keys = true;
};
struct FaktVorschlag {
  std::string thema, schluessel, text, zitat;
  int64_t bestehend = 0;  // the fact whose value changes, 0 for a new one
  double sicherheit = 0;
  std::string begruendung;
  bool korrektur = false;  // the user says that what he told before is wrong
  FIELDS(thema, schluessel, text, zitat, bestehend, sicherheit, begruendung, korrektur)
  DEFAULTED(korrektur)
  static constexpr bool only_known_keys = true;
};
// What a model has read out of one message of the user.
struct ThemenAnalyse {
  std::vector<ThemenVorschlag> themen;
  std::vector<FaktVorschlag> fakten;
  FIELDS(themen, fakten)
  static constexpr bool only_known_keys = true;
};

// Where an analysis comes from. It is dropped when the memory or the job has changed since.
struct Analyseherkunft {
  int64_t nachricht = 0, arbeit = 0, revision = 0;
  std::vector<int64_t> gezeigt;  // the facts that the model knew
  std::string modell;
};

Result<bool> analyse_fertig(Speicher& speicher, int64_t nachricht);
Result<void> analyse_speichern(Speicher& speicher, int64_t gespraech, const Analyseherkunft& herkunft,
                               const ThemenAnalyse& analyse, int64_t jetzt);
Result<int64_t> version_einfuegen(Speicher& speicher, const Fakt& fakt);  // answers the version's id
Result<void> thema_verbinden(Speicher& speicher, int64_t gespraech, int64_t thema, int64_t jetzt);

}  // namespace tamrek::mitarbeiter
