#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/recht.h"
#include "fenster/plattform.h"

namespace tamrek {

enum class Ruferart {
  mensch,       // at a window
  plugin,       // its page
  agent,        // a program of the user's that came through the local server
  mitarbeiter,  // the assistant's model
};

// Who wants something done. What each kind may do, and when it has to ask, says shell/werkzeuge/einlass.cpp.
struct Rufer {
  Ruferart art = Ruferart::mensch;
  std::string kennung = {};                    // the window's label, the plugin's id
  std::vector<tamrek_app::Recht> rechte = {};  // a person needs none
  std::vector<std::string> ohne_frage = {};    // tools that the user lets an agent use without asking

  static Rufer am_fenster(std::string label) { return {Ruferart::mensch, std::move(label)}; }
  bool ist_hauptfenster() const { return art == Ruferart::mensch && kennung == fenster::hauptfenster; }
};

}  // namespace tamrek
