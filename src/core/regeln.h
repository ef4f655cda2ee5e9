#pragma once

#include "base/unicode.h"
#include "core/modell.h"

namespace tamrek_core {

// Whether a rule moves the new one's mail to the same place, whatever it is called. Whether it does so with
// all of that mail, its record doesn't say.
inline bool hat_dasselbe_ziel(const Regel& regel, const NeueRegel& neu) {
  return regel.ziel == neu.ziel && regel.von.size() == 1 &&
         base::equal_ignoring_ascii_case(regel.von.front(), neu.von);
}

}  // namespace tamrek_core
