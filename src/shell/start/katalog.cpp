#include <algorithm>
#include <iterator>

#include "shell/werkzeuge/werkzeuge.h"

namespace tamrek::werkzeuge {

// The parts of the catalogue, each beside its bodies.
std::vector<Werkzeug> briefwerkzeuge();        // werkzeuge/briefe.cpp: drafts and sending
std::vector<Werkzeug> mailwerkzeuge();         // werkzeuge/mail.cpp
std::vector<Werkzeug> kalenderwerkzeuge();     // werkzeuge/kalender.cpp
std::vector<Werkzeug> ablagewerkzeuge();       // werkzeuge/ablage.cpp: contacts, tasks and notes
std::vector<Werkzeug> programmwerkzeuge();     // werkzeuge/programm.cpp: what it can do, and the user's files
std::vector<Werkzeug> quarantaenewerkzeuge();  // werkzeuge/quarantaene.cpp: what the spam filter holds back
std::vector<Werkzeug> agentenwerkzeuge();      // mcp/eigene.cpp
std::vector<Werkzeug> anhangwerkzeuge();       // werkzeuge/anhang.cpp
std::vector<Werkzeug> mitarbeiterwerkzeuge();  // mitarbeiter/eigene.cpp

// Stands above the rooms that it collects from, as the list of all commands does.
const std::vector<Werkzeug>& katalog() {
  static const std::vector<Werkzeug> alle = [] {
    std::vector<Werkzeug> reihen;
    for (const auto teil :
         {briefwerkzeuge, mailwerkzeuge, kalenderwerkzeuge, ablagewerkzeuge, programmwerkzeuge,
          quarantaenewerkzeuge, agentenwerkzeuge, anhangwerkzeuge, mitarbeiterwerkzeuge})
      std::ranges::move(teil(), std::back_inserter(reihen));
    return reihen;
  }();
  return alle;
}

}  // namespace tamrek::werkzeuge
