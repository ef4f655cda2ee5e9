#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "fenster/plattform.h"
#include "plugin/lager.h"

// The pages that plugins bring along. They are read and verified once, when the program starts, and served
// from memory, each plugin's under a scheme and thereby an origin of its own.
namespace tamrek_plugin {

class Seiten {
public:
  Seiten() = default;
  // Leaves out plugins that don't pass, and all that claim the same scheme; klage() says why.
  explicit Seiten(const Lager& lager);

  std::vector<std::string> schemata() const;
  bool hat(std::string_view kennung) const;  // pages of this plugin
  // Whether these are the plugin's pages: false when another version was installed meanwhile, or none.
  bool aktiv(const Manifest& manifest) const;
  // Why this version's pages are left out, "" when they aren't or when it came after the start.
  std::string klage(const Manifest& manifest) const;
  fenster::Antwort antwort(const std::string& schema, const fenster::Anfrage& anfrage) const;

private:
  struct Paket {
    Manifest manifest;
    std::map<std::string, std::string, std::less<>> dateien;  // content by path
  };
  static tamrek_app::Result<Paket> paket(const Geladen& plugin);

  std::map<std::string, Paket, std::less<>> pakete_;  // by scheme
  std::vector<std::pair<Manifest, std::string>> abgewiesene_;
};

// The page of the spam filter, which its plugin brings along under a fixed scheme. It is verified at each
// request.
fenster::Antwort quarantaeneseite(const Lager& lager, const fenster::Anfrage& anfrage);

}  // namespace tamrek_plugin
