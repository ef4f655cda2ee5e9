#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/html_stuecke.h"

namespace tamrek_core {

// What CSS says about an element, as far as it changes what the text says.
class Stil {
public:
  enum Merkmal : uint8_t {
    ohne_anzeige,
    kasten,  // has a height, which what stands in a line hasn't
    eigene_zeile,
    nebeneinander,  // puts what stands in it side by side
    abseits,        // has a place of its own, and room around its words
    unsichtbar,
    winzig,
    durchsichtig,
    ohne_hoehe,
    ohne_hoechsthoehe,
    abgeschnitten,
    gestrichen,
    hochgestellt,
    woertlich,  // blanks and line ends stay
    anzahl
  };

  // Takes over declarations in lower case. Those of a higher rank win, and the later ones among equals.
  void lesen(std::string_view angaben, uint64_t rang);
  void dazu(const Stil& anderer, uint64_t rang = 0);  // … and raises its ranks by so much
  void bezweifeln();  // forgets what hides or strikes out, and keeps what shows or parts

  bool sagt_etwas() const;
  bool sagt(Merkmal merkmal) const { return angaben_[merkmal].rang > 0; }
  bool ist(Merkmal merkmal) const { return angaben_[merkmal].ja; }

private:
  struct Angabe {
    uint64_t rang = 0;
    bool ja = false;
  };
  void setzen(Merkmal merkmal, Angabe angabe);

  std::array<Angabe, anzahl> angaben_;
};

// The style sheets of a page. Only plain selectors count: an element, a class, an id, or an element with one
// of these. What is hidden by any other, or only on some screens, is taken for visible, and what any other
// may show, too: a mail must not lose what people see. An element costs no more than its tag is long.
class Stilblaetter {
public:
  explicit Stilblaetter(std::string_view html);

  Stil stil(std::string_view name, const std::vector<HtmlStuecke::Attribut>& attribute) const;

private:
  void blatt(std::string_view css, bool bedingt);
  void regel(std::string_view auswahl, std::string_view angaben, bool bedingt);

  std::unordered_map<std::string, Stil> regeln_;  // "p", ".vorschau", "#kopf", "p.vorschau", "*"
  uint64_t nummer_ = 0;                           // of the last rule
};

}  // namespace tamrek_core
