#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Whether the writer of a German mail says "du" or "Sie" to the reader, from the text alone.
namespace tamrek_agent::anrede {

// A piece of evidence.
struct Merkmal {
  std::string text;  // German, for the user: what stands where
  uint32_t gewicht = 0;
  bool sie = false;  // speaks for "Sie", not for "du"
};

struct Anredebefund {
  enum class Urteil { sicher, vermutlich, offen };

  std::vector<Merkmal> merkmale;
  Urteil urteil = Urteil::offen;
  bool sie = false;  // the form, unless it is open
};

Anredebefund anrede(std::string_view text);

// Where the closing formula at the end of a letter begins; the text's size when it has none.
size_t gruss(std::string_view text);

}  // namespace tamrek_agent::anrede
