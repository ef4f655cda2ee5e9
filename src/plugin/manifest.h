#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/fehler.h"
#include "app/recht.h"
#include "base/record.h"

// What a plugin says about itself: the file plugin.json at the root of its package.
namespace tamrek_plugin {

enum class Art : uint8_t { editor, modell };  // pages of its own, or nothing but the files of a model
ENUM_TEXTS(Art, editor, modell)

struct Modellangaben {
  std::string zweck, gewichte, wortschatz, aufbau, sprache;
  FIELDS(zweck, gewichte, wortschatz, aufbau, sprache)
  DEFAULTED(sprache)
  bool operator==(const Modellangaben&) const = default;
};

// A page that the user interface shows at one of its places.
struct UiBeitrag {
  static constexpr bool only_known_keys = true;
  std::string id, ort, titel, icon, seite;
  FIELDS(id, ort, titel, icon, seite)
  bool operator==(const UiBeitrag&) const = default;
};

struct PluginUi {
  static constexpr bool only_known_keys = true;
  uint32_t vertrag = 0;
  std::vector<UiBeitrag> beitraege;
  FIELDS(vertrag, beitraege)
  bool operator==(const PluginUi&) const = default;
};

struct Manifest {
  std::string kennung, name, fassung;
  Art art = Art::editor;
  std::string schema, einstieg;  // where its pages are served, and the first of them
  std::optional<Modellangaben> modell;
  std::vector<std::string> rechte_;
  std::optional<PluginUi> ui;
  std::vector<std::string> endungen;            // of the documents it edits
  std::map<std::string, std::string> vorlagen;  // file for a new document, by ending
  std::vector<std::string> kann;
  uint32_t vertrag = 0;
  std::string lizenz, quelltext, pruefsumme, gebaut, nachschub;
  FIELDS(kennung, name, fassung, art, schema, einstieg, modell, rechte_, ui, endungen, vorlagen, kann,
         vertrag, lizenz, quelltext, pruefsumme, gebaut, nachschub)
  DEFAULTED(art, schema, einstieg, rechte_, endungen, vorlagen, kann, lizenz, quelltext, pruefsumme, gebaut,
            nachschub)
  bool operator==(const Manifest&) const = default;

  tamrek_app::Result<void> pruefen() const;  // names the first thing that is wrong

  std::vector<tamrek_app::Recht> rechte() const;  // each once, however often it is asked for
  bool bearbeitet(std::string_view dateiname) const;
  std::optional<std::string> vorlage(std::string_view endung) const;

  // The files without which the plugin can't work, each with its key in the manifest.
  std::vector<std::pair<std::string_view, std::string>> noetige_dateien() const;
};

// The ending of a file name in lower case; none when it isn't one of 1 to 8 letters and digits.
std::optional<std::string> endung_von(std::string_view dateiname);

// The origin of the plugin's pages, "" without a scheme.
std::string ursprung(std::string_view schema);

// ---- what names and paths may look like. `feld` says in the error which one it is.

tamrek_app::Result<void> kennung_pruefen(std::string_view kennung, std::string_view feld);
// A version is also the name of a folder, so it can't be one that has another meaning there.
tamrek_app::Result<void> fassung_pruefen(std::string_view fassung, std::string_view feld);
tamrek_app::Result<void> im_paket(std::string_view pfad,
                                  std::string_view feld);  // a path that stays inside the package

std::unexpected<tamrek_app::ApiError> scheitern(const std::string& satz);
inline constexpr const char* abgebrochen = "Das Einspielen wurde abgebrochen.";

}  // namespace tamrek_plugin
