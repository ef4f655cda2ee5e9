#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "base/record.h"

namespace tamrek_dokument {

enum class Warnart {
  makros,
  externe_verweise,
  eingebettetes_objekt,
  feldfunktion,
  formeln,
  abgeschnitten,
  unlesbar,
  ohne_bilder
};
constexpr auto enum_texts(Warnart) {
  using enum Warnart;
  return std::to_array<std::pair<Warnart, std::string_view>>({{makros, "makros"},
                                                              {externe_verweise, "externe-verweise"},
                                                              {eingebettetes_objekt, "eingebettetes-objekt"},
                                                              {feldfunktion, "feldfunktion"},
                                                              {formeln, "formeln"},
                                                              {abgeschnitten, "abgeschnitten"},
                                                              {unlesbar, "unlesbar"},
                                                              {ohne_bilder, "ohne-bilder"}});
}

// What the user should know about a view: what it leaves out, and what it doesn't do.
struct Warnung {
  Warnart art;
  uint64_t anzahl = 0;
  std::string text;
  FIELDS(art, anzahl, text)

  static Warnung neu(Warnart art, uint64_t anzahl);
};

// Collects them while a document is read: one of each kind, in the order in which they first occurred.
class Warnkorb {
public:
  void zaehlen(Warnart art);
  std::vector<Warnung> ernten() &&;

private:
  std::vector<std::pair<Warnart, uint64_t>> gezaehlt_;
};

}  // namespace tamrek_dokument
