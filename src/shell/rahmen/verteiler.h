#pragma once

#include <functional>
#include <list>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/pool.h"
#include "base/sperre.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/bestellungen.h"

namespace tamrek {

// Takes the calls of the pages to the bodies of the commands. Every call gets exactly one answer.
class Verteiler {
public:
  using Antworten = std::function<void(Befehlsantwort)>;

  // Without a state only the commands that don't need one work.
  Verteiler(AppState* state, fenster::Plattform& plattform, base::Pool& pool,
            std::vector<Befehl> befehle = alle_befehle());

  // Returns at once. A body answers from another thread. `argumente` is the text of a JSON object. With a
  // mark of its own for the call, the page can follow and end it.
  void rufen(std::string_view name, std::string argumente, std::string fenster, Antworten antworten,
             const std::string& marke = "");
  // Goes on with what was ordered before the program came to its last end.
  void wiederaufnehmen();
  std::shared_ptr<Leitung> leitung(const std::string& marke) { return leitungen_.finden(marke); }
  // The window shows a new page. What the one before waited for is of no use to anybody.
  void neue_seite(const std::string& fenster) { leitungen_.alle_auflegen(fenster); }

  // What runs and must not be broken off by the end of the program.
  std::vector<std::string_view> unvollendet();

private:
  class Unvollendet {  // stands in the list as long as it lives
  public:
    Unvollendet(Verteiler& verteiler, std::string_view name);
    ~Unvollendet();
    Unvollendet(const Unvollendet&) = delete;

  private:
    Verteiler& verteiler_;
    std::list<std::string_view>::iterator platz_;
  };
  void bestellen(const Befehl& befehl, const std::string& argumente, const std::string& fenster,
                 Antworten antworten);
  Befehlsantwort ausfuehren(const Befehl& befehl, const std::string& argumente, const Rufer& rufer,
                            Leitung& leitung) const;

  AppState* state_;
  fenster::Plattform& plattform_;
  std::vector<Befehl> befehle_;
  std::unordered_map<std::string_view, const Befehl*> nach_name_;
  Leitungen leitungen_;
  base::Sperre<std::list<std::string_view>> unvollendet_;
  base::Pool& pool_;
  base::Strand der_reihe_nach_;
  std::unique_ptr<Bestellungen> bestellungen_;
  std::unordered_map<std::string_view, base::Strand> fuer_sich_;  // by the command's name
};

}  // namespace tamrek
