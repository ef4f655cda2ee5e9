#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "plugin/lager.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"

namespace tamrek {

// The office editor: a plugin whose pages have an origin of their own. There they find the document that they
// are opened for, and there they save it.
struct Editor {
  static constexpr std::string_view kennung = "zeza-virere";
  static constexpr std::string_view schema = "editor";

  // As it was when the program started, or why there is none.
  const Result<tamrek_plugin::Geladen> paket;
  const std::string pluginordner;  // as texts name it

  explicit Editor(const tamrek_plugin::Lager& lager);
  // Blocks as long as the disk takes.
  fenster::Antwort antwort(tamrek_app::Bearbeitungen& bearbeitungen, Schriften& schriften,
                           fenster::Anfrage anfrage) const;
};

// Finds the editor and the documents that it left, and serves its pages. Must be called before the first
// window opens.
void editor_anbinden(AppState& state, const tamrek_plugin::Lager& plugins);

}  // namespace tamrek
