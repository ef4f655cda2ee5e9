#pragma once

#include "shell/rahmen/rufer.h"
#include "shell/rahmen/sperren.h"
#include "shell/werkzeuge/werkzeuge.h"

// The one gate between callers and tools: who may do what, and what the user has to see first. All its
// answers stand in tests/werkzeuge/einlass.txt.
namespace tamrek::werkzeuge {

// What the assistant's judgement needs to know beside the call. It works in the user's name, but what it does
// by itself a stranger may have caused.
struct Lage {
  bool im_gespraech = true;   // the user has just asked for something; else it works by itself
  bool dauerauftrag = false;  // … on a lasting order
  bool ereignis = false;      // … because of something new, which its work has to name as the source
  bool geteilt = false;       // the call changes a mailbox in which others read, too
  bool eigene_mail = false;   // the call is about the very message that it works on
  bool quelle = false;        // what it makes names what it comes from
  bool beigabe = false;  // a draft would go to others, or hold something else, than the mail that it answers
  // Nobody but the user can tell whether he means it: something that is there would be lost, a time is over,
  // or what is to be remembered isn't in his words.
  bool fraglich = false;
};

enum class Entscheid { nein, fragt, ja };
struct Urteil {
  Entscheid entscheid = Entscheid::nein;
  std::string grund = {};  // of a no, for the caller
};

Urteil urteilen(const Rufer& rufer, const Werkzeug& werkzeug, const base::Json& argumente,
                const Lage& lage = {});

struct Zugang {
  const Werkzeug* werkzeug = nullptr;
  bool fragt = false;  // the user has to say yes to this call
};

// For callers that wait for the result. An error when the tool isn't there for them or the call can't work.
Result<Zugang> einlassen(const Rufer& rufer, std::string_view name, const base::Json& argumente);
// … and has the call prepared, and named for the user when he is asked.
Result<Zugang> annehmen(const Ruf& ruf, const Rufer& rufer, std::string_view name, base::Json& argumente);
std::vector<const Werkzeug*> erreichbar(const Rufer& rufer);  // in the catalogue's order

}  // namespace tamrek::werkzeuge
