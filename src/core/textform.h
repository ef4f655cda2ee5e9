#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/html_stuecke.h"
#include "core/stilblatt.h"

namespace tamrek_core {

// How a page shows a text, as far as it changes what the text says.
struct Textform {
  bool weg = false;                         // with everything inside
  bool unsichtbar = false, winzig = false;  // elements inside may take these back
  bool gestrichen = false, hochgestellt = false, woertlich = false;

  bool zu_sehen() const { return !weg && !unsichtbar && !winzig; }
};

// Follows the tags of HTML and knows the form of the text between them. A tag costs the same however deep it
// lies, and elements end where they do in a browser: one that nobody closed must not hide the rest of a mail.
class Textformen {
public:
  explicit Textformen(std::string_view html) : stilblaetter_(html) {}

  void anfang(const std::string& name, const std::vector<HtmlStuecke::Attribut>& attribute);
  void ende(const std::string& name);
  Textform jetzt() const { return offen_.empty() ? Textform() : offen_.back().form; }
  // What only styles put between the text before the last tag and the one behind it.
  enum class Abstand { keiner, luecke, zeile };
  Abstand abstand() const { return abstand_; }

private:
  // Places in offen_, counted from 1; 0 is none.
  using Platz = uint32_t;
  struct Offen {
    Textform form;
    Platz* letztes;               // of this name
    Platz davor;                  // the one of the same name around this one
    Platz liste, zelle, tabelle;  // the innermost ones; end tags and list items don't reach beyond them
    Abstand abstand;              // around it
    bool nebeneinander;
  };

  void schliessen(std::string_view name, Platz grenze);
  void ohne_endmarke_schliessen(std::string_view name);

  Stilblaetter stilblaetter_;
  std::vector<Offen> offen_;
  std::unordered_map<std::string, Platz> letzte_;
  Abstand abstand_ = Abstand::keiner;
};

bool ist_block(std::string_view name);      // begins a line
bool hat_kein_ende(std::string_view name);  // an element without content and end tag

}  // namespace tamrek_core
