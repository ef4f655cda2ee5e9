#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "base/http.h"
#include "base/json.h"

namespace tamrek_app::sperrwerk {

// What came of a request: nothing (status 0), the whole answer, or a part of it.
struct Antwort {
  enum class Rest : uint8_t { vollstaendig, abgebrochen, zu_gross } rest = Rest::vollstaendig;
  int status = 0;
  std::string koerper;

  bool erfolg() const { return status >= 200 && status < 300; }
};

struct Anfrage {
  std::string url;
  std::optional<base::Json> koerper = {};  // with one it is a POST
  bool post = false;
  std::string token = "";
  uint64_t hoechstens = 0;  // bytes of the answer
};

// Limited in time, without redirects, and what may have changed something is never sent twice.
Antwort senden(const base::http::Client& client, const Anfrage& anfrage);

}  // namespace tamrek_app::sperrwerk
