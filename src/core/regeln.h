#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

#include "base/unicode.h"
#include "core/modell.h"

namespace tamrek_core {

inline bool gleicher_absender(std::string_view einer, const NeueRegel& neu) {
  return base::equal_ignoring_ascii_case(einer, neu.von);
}

// Whether a rule looks at the new one's sender, and maybe at others. Whether at all of that mail, its record
// doesn't say.
inline bool vom_selben_absender(const Regel& regel, const NeueRegel& neu) {
  return std::ranges::any_of(regel.von, [&](const auto& einer) { return gleicher_absender(einer, neu); });
}

// … and moves it to the same place, whatever it is called.
inline bool hat_dasselbe_ziel(const Regel& regel, const NeueRegel& neu) {
  return regel.ziel == neu.ziel && vom_selben_absender(regel, neu);
}

// What a mailbox has already for all mail of the new rule's sender. A rule is what it does: a second one
// would do nothing, until somebody deletes the first and wonders. One that takes the same mail elsewhere
// would go on to do so.
struct Bisherige {
  bool da = false;            // the mail goes there already
  std::vector<Regel> andere;  // rules that do nothing but take it elsewhere, with whom they are still for

  void kennt(Regel regel, const NeueRegel& neu, bool verschiebt_nur) {
    if (regel.ziel == neu.ziel) {
      da = true;
    } else if (regel.ziel && verschiebt_nur) {
      std::erase_if(regel.von, [&](const auto& einer) { return gleicher_absender(einer, neu); });
      andere.push_back(std::move(regel));
    }
  }
};

}  // namespace tamrek_core
