#include "app/kennung.h"

#include <unistd.h>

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

std::string auftragsmarke(std::string_view art, int64_t jetzt, std::atomic<uint64_t>& zaehler) {
  return std::string(art) + "-" + std::to_string(jetzt) + "-" + std::to_string(::getpid()) + "-" +
         std::to_string(zaehler++);
}

bool ist_eigene_kennung(std::string_view prefix, std::string_view id) {
  if (!id.starts_with(prefix)) return false;
  id.remove_prefix(prefix.size());
  const size_t strich = id.find('-');
  if (strich == id.npos) return false;
  const auto hexzahl = [](std::string_view text) {
    return !text.empty() && text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
  };
  return hexzahl(id.substr(0, strich)) && hexzahl(id.substr(strich + 1));
}

}  // namespace tamrek_app
