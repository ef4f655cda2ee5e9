#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/json.h"

namespace tamrek {

// A page's call of a tool that waits for the user's yes.
struct OffenerRuf {
  std::string plugin, werkzeug;
  base::Json argumente;
  int64_t angelegt = 0;
};
using OffeneRufe = std::map<std::string, OffenerRuf>;  // by the mark of the question

}  // namespace tamrek
