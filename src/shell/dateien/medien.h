#pragma once

#include <deque>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/http_server.h"
#include "base/result.h"
#include "base/sperre.h"

namespace tamrek {

// Plays films of any size from the disk: windows take them from an address on this computer only, in the
// pieces that they need. Nobody can guess the addresses.
class Medienausgabe {
public:
  // The address of the file, valid until it is revoked or eight others were published after it. The error is
  // a German sentence.
  base::Result<std::string> freigeben(const std::filesystem::path& pfad, std::string_view art);
  // The same for what lies in no file; it stays in memory until then.
  base::Result<std::string> freigeben_inhalt(std::string_view inhalt, std::string_view art);
  void sperren(std::string_view url);

private:
  struct Eintrag {
    std::string marke;
    std::filesystem::path pfad;
    std::string art;                       // media type
    std::shared_ptr<const void> halter{};  // keeps a file without a name
  };
  base::Result<std::string> eintragen(Eintrag eintrag);
  std::optional<base::http::Server::Response> beantworten(const base::http::Server::Request& anfrage);

  base::Sperre<std::deque<Eintrag>> eintraege_;
  // The last member: its threads use the others.
  base::Sperre<std::optional<base::Result<base::http::Server>>> server_;
};

}  // namespace tamrek
