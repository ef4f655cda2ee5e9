#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/record.h"

// What the assistant has to do, and where that stands. The database keeps the words of the enumerations; its
// functions in speicher.h are the only ones that change a state.
namespace tamrek::mitarbeiter {

enum class Auftragsart {
  chat,      // the user has written something
  freigabe,  // he has approved an action, or wants to see it once more
  ereignis,  // something new is in a mailbox
  impuls,    // once a day, whether there is something to suggest
  klaerung,  // the answer to an action got lost: what has become of it
};
ENUM_TEXTS(Auftragsart, chat, freigabe, ereignis, impuls, klaerung)

// … which the program does without the model, beside everything else.
inline bool ohne_modell(Auftragsart art) {
  return art == Auftragsart::freigabe || art == Auftragsart::klaerung;
}

enum class Auftragsstand {
  wartet,
  laeuft,
  freigabe,  // the user has to decide on an action first
  budget,    // nobody has asked for it, and there was enough of that today
  pausiert,  // … and it is switched off
  lernt,     // is answered; what the user has told is still to be learned
  erledigt,
  fehler,
  abgebrochen,   // by the user, for good
  unterbrochen,  // ran when the process ended, and may have done something
  abgelaufen,    // was to carry out an approval that holds no more
};
ENUM_TEXTS(Auftragsstand, wartet, laeuft, freigabe, budget, pausiert, lernt, erledigt, fehler, abgebrochen,
           unterbrochen, abgelaufen)

// Of a call that changes something.
enum class Aktionsstand {
  freigabe,           // its card asks the user
  abgelaufen,         // … and can't be approved any more, but prepared again
  bestaetigt,         // he has said yes
  abgelehnt,          // … or no
  laeuft,             // after a crash nobody knows whether it has happened
  versendet,          // runs, and may be called again: a letter goes out once
  erledigt,           // has happened
  nicht_ausgefuehrt,  // hasn't
  ausgang_pruefen,    // failed, and may have happened
  ausgang_unbekannt,  // ran when the process ended, and may have happened
};
ENUM_TEXTS(Aktionsstand, freigabe, abgelaufen, bestaetigt, abgelehnt, laeuft, versendet, erledigt,
           nicht_ausgefuehrt, ausgang_pruefen, ausgang_unbekannt)

// What a job is about and how far it is: all that its next step needs, perhaps after a restart.
struct Auftrag {
  // ---- from the chat
  std::string text;
  int64_t nachricht = 0;       // … as a message of the conversation
  bool eingefuegt = false;     // he has pasted something into it, which may be anybody's words
  bool vorgeschlagen = false;  // he clicked on a sentence that an answer offered
  std::string postfach;        // that he had before him
  base::Json kontext;          // the mail that he asks about
  // ---- from elsewhere
  base::Json ereignisse;  // new entries
  std::string anlass;     // of an impulse
  int64_t aktion = 0;     // that the user has approved, or whose outcome nobody knows …
  bool neu = false;       // … or wants to see once more

  // ---- the way so far
  int64_t teilVon = 0;                     // a job whose news go on singly
  int64_t gehoert = 0;                     // its newest card of whose outcome the model knows
  bool weiteres = false;                   // more of it waits until that one is decided
  std::string gesagtes;                    // the model's words beside that one
  base::Json dialog = base::Json::list();  // calls and their results by turns
  base::Json ausstehend;                   // a call for which no server was there
  int64_t bereitMs = 0;                    // not before
  uint32_t stillstand = 0;                 // so many steps in a row have brought nothing new
  uint32_t formatversuche = 0, gedaechtnisversuche = 0, lernversuche = 0, netzversuche = 0,
           serverversuche = 0;
  bool gestolpert = false;           // the model's server, once
  bool gewichen = false;             // to a question of the user, once
  bool kompressionVersucht = false;  // of the conversation, to make room
  bool bereinigt = false;            // what was here is forgotten
  std::optional<int64_t> modellantworten, gedaechtnisRevision;
  base::Json erinnerungsTreffer;
  std::optional<std::string> anbindungenStand;

  FIELDS(text, nachricht, eingefuegt, vorgeschlagen, postfach, kontext, ereignisse, anlass, aktion, neu,
         teilVon, gehoert, weiteres, gesagtes, dialog, ausstehend, bereitMs, stillstand, formatversuche,
         gedaechtnisversuche, lernversuche, netzversuche, serverversuche, gestolpert, gewichen,
         kompressionVersucht, bereinigt, modellantworten, gedaechtnisRevision, erinnerungsTreffer,
         anbindungenStand)
  static constexpr bool may_be_missing(std::string_view) { return true; }
};

struct Arbeit {
  int64_t id = 0, gespraech = 0;
  Auftragsart art = Auftragsart::chat;
  bool lernt = false;  // it is answered already
  Auftrag inhalt;

  // What the user doesn't wait for.
  bool nebenher() const { return lernt || (!ohne_modell(art) && art != Auftragsart::chat); }
};

// What can't begin just now. An approved action waits for nothing.
struct Belegung {
  std::vector<int64_t> gespraeche;  // these are being answered
  bool nebenher = false;            // no work on the side, since the model is needed elsewhere
};

// A tool call that changes something. Text that is no JSON reads as null.
struct Aktion {
  int64_t id = 0;
  std::string werkzeug;
  base::Json argumente;
  Aktionsstand status = Aktionsstand::laeuft;
  base::Json ergebnis;
  int64_t zeit = 0;
  FIELDS(id, werkzeug, argumente, status, ergebnis, zeit)

  bool unklar() const {
    return status == Aktionsstand::ausgang_pruefen || status == Aktionsstand::ausgang_unbekannt;
  }
  // Of a card: the job that has asked goes on.
  bool entschieden() const {
    using enum Aktionsstand;
    return status == erledigt || status == abgelehnt || status == nicht_ausgefuehrt || unklar();
  }
};

// … that was made before another one of the same order.
struct Frueheres {
  Aktion aktion;
  bool selbst = false;  // by the same job, or the one that it is a part of
};

}  // namespace tamrek::mitarbeiter
