#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/grund.h"
#include "base/json.h"
#include "base/record.h"
#include "base/sperre.h"
#include "base/worker.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {

class Angefangenes;

// What the user has ordered and a mailbox's server hasn't done yet: entries that are saved, moved, ticked off
// or deleted. An order is on the disk before it begins, and stays there until it is done or a page has heard
// why not. So neither a closed window nor a killed program loses one. Orders about the same entry are carried
// out one after the other, those about different ones side by side. One during which the program has ended is
// tried once more; one that was under way both times is given up.
class Bestellungen {
public:
  struct Umfeld {
    std::function<Befehlsantwort(const std::string& befehl, const std::string& argumente)> ausfuehren;
    std::function<Befehlsantwort(const std::string& befehl)> aufgeben;  // what is said instead of doing it
    std::function<std::string(const std::string& konto, const std::string& id)> heute;  // store/kennungen.h
    std::function<std::string(const std::string& konto, const std::string& id)> titel;  // "" when it is gone
    std::function<void()> getan;  // something has changed
    // Something was refused, and no page has heard of it. What was typed for it is still there when
    // `getippt`.
    std::function<void(const std::string& was, const base::Klage& klage, bool getippt)> klagen;
    std::chrono::milliseconds nochmal_nach;  // when a server couldn't be reached
  };
  // The page that has ordered it.
  struct Besteller {
    std::function<void(Befehlsantwort)> antworten;
    std::function<bool()> da;  // it can still hear the answer
  };

  Bestellungen(Angefangenes& ablage, base::Pool& pool, Umfeld umfeld);

  // What was typed and then saved, as far as that isn't done yet: the prints of its sheets.
  static std::set<std::string> getipptes(Angefangenes& ablage);

  // Returns at once. Who says the same as the last order about the entry gets that one's answer.
  void annehmen(std::string_view befehl, base::Json argumente, Besteller besteller);
  // Goes on with what an earlier run of the program has left. `gilt`: it is still to be done.
  void wiederaufnehmen(const std::function<bool(std::string_view befehl, const base::Json& argumente)>& gilt);

private:
  struct Bestellung {
    std::string befehl;
    base::Json argumente;
    std::vector<std::string> getippt;  // the prints of the sheets that it was typed on
    uint8_t begonnen = 0;              // how often without an end, the attempt under way included
    std::string blatt = {};            // on which it is kept itself
    std::vector<Besteller> besteller = {};
    FIELDS(befehl, argumente, getippt, begonnen)
    DEFAULTED(begonnen)
  };
  struct Reihe {            // about one entry
    std::string konto, id;  // by which it was ordered first
    std::list<Bestellung> bestellungen;
    bool laeuft = false;
  };
  struct Stand {
    uint64_t nummer = 1'000'000'000;  // as long as all that follow: sheets are listed by their names
    std::vector<std::shared_ptr<Reihe>> reihen;
  };

  std::shared_ptr<Reihe> reihe_fuer(Stand& stand, const base::Json& argumente);
  bool abarbeiten(Reihe& reihe);
  bool erste_ausfuehren(Reihe& reihe);
  std::set<std::string> gehoerte(const Reihe& reihe);
  bool nachholen();

  Angefangenes& ablage_;
  base::Pool& pool_;
  const Umfeld umfeld_;
  base::Sperre<Stand> stand_;
  base::Worker nachholer_;
};

}  // namespace tamrek
