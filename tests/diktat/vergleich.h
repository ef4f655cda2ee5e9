#pragma once

#include <vector>

#include "diktat/modell.h"

// The same network once more, as plainly as it can be written: in double precision, without a library, and
// with all that was written before read anew for each piece.
namespace diktat_test {

struct Niederschrift {
  std::vector<unsigned> stuecke;            // without the signs at the beginning and the end
  std::vector<std::vector<double>> logits;  // for each of them, and for the end where it was reached
};

// One for each window of 30 seconds.
std::vector<Niederschrift> niederschreiben(const Modell& modell, const std::vector<float>& aufnahme);

}  // namespace diktat_test
