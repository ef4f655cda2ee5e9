#pragma once

#include <string>
#include <vector>

#include "base/unicode.h"
#include "core/modell.h"

namespace tamrek_core {

// Whether a rule looks at the new one's sender and nobody else. Whether at all of that mail, its record
// doesn't say.
inline bool vom_selben_absender(const Regel& regel, const NeueRegel& neu) {
  return regel.von.size() == 1 && base::equal_ignoring_ascii_case(regel.von.front(), neu.von);
}

// … and moves it to the same place, whatever it is called.
inline bool hat_dasselbe_ziel(const Regel& regel, const NeueRegel& neu) {
  return regel.ziel == neu.ziel && vom_selben_absender(regel, neu);
}

// What a mailbox has already for all mail of the new rule's sender. A rule is what it does: a second one
// would do nothing, until somebody deletes the first and wonders. One that takes the same mail elsewhere
// would go on to do so.
struct Bisherige {
  bool da = false;                  // the mail goes there already
  std::vector<std::string> andere;  // rules that do nothing but take it elsewhere

  void kennt(const Regel& regel, const NeueRegel& neu, bool verschiebt_nur) {
    if (regel.ziel == neu.ziel)
      da = true;
    else if (regel.ziel && verschiebt_nur)
      andere.push_back(regel.id);
  }
};

}  // namespace tamrek_core
