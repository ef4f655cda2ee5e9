#include "base/umgebung.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string_view>

namespace base {
namespace {

std::vector<std::string>& eigene() {
  static auto& alle = *new std::vector<std::string>;
  return alle;
}

}  // namespace

void nur_hier_setzen(const char* name, const char* wert) {
  if (std::getenv(name)) return;
  setenv(name, wert, 0);
  eigene().push_back(std::string(name) + "=");
}

Umgebung::Umgebung() {
  for (char** eines = environ; *eines; ++eines)
    if (std::ranges::none_of(eigene(),
                             [&](const auto& name) { return std::string_view(*eines).starts_with(name); }))
      texte_.emplace_back(*eines);
  for (std::string& text : texte_) zeiger_.push_back(text.data());
  zeiger_.push_back(nullptr);
}

}  // namespace base
