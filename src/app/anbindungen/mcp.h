#pragma once

#include <cstdint>
#include <vector>

#include "app/anbindungen/transport.h"
#include "base/result.h"

namespace tamrek_app::anbindungen {

// One event of a stream that answers a call: none when it has nothing to do with the call.
base::Result<std::optional<base::Json>> ereignis(std::string_view text, uint64_t id);

// A session with a remote MCP server, over its streamable HTTP transport. It ends with the object.
class Mcp {
public:
  // Both must live longer.
  Mcp(const Verbindung& verbindung, const Schluessel& schluessel) : transport_(verbindung, schluessel) {}
  ~Mcp();
  Mcp(const Mcp&) = delete;

  base::Result<void> verbinden();  // before any other call
  base::Result<std::vector<base::Json>> werkzeuge();
  base::Result<base::Json> rufen(std::string_view methode, base::Json parameter);  // answers the "result"

private:
  base::Result<base::http::Request> anfrage(std::string methode) const;
  // The message that answers the call with this id.
  base::Result<base::Json> austausch(base::http::Request anfrage, uint64_t id);

  Transport transport_;
  std::string fassung_ = "2025-11-25";  // of the protocol
  std::string sitzung_;
  uint64_t letzte_id_ = 0;
};

}  // namespace tamrek_app::anbindungen
