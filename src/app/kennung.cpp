#include "app/kennung.h"

#include <cinttypes>
#include <cstdio>
#include <random>

namespace tamrek_app {

std::string neue_kennung(std::string_view prefix, int64_t jetzt) {
  std::random_device zufall;  // the operating system's
  char zahlen[40];
  std::snprintf(zahlen, sizeof zahlen, "%" PRIx64 "-%08" PRIx64, static_cast<uint64_t>(jetzt),
                uint64_t{zufall()} << 32 | zufall());
  return std::string(prefix) + zahlen;
}

}  // namespace tamrek_app
