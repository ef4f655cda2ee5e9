#include "app/jsonzeiger.h"

#include "base/unicode.h"

namespace tamrek_app {

const base::Json* an_zeiger(const base::Json& wert, std::string_view zeiger) {
  if (zeiger.empty()) return &wert;
  if (!zeiger.starts_with('/')) return nullptr;
  const base::Json* stelle = &wert;
  for (const std::string_view teil : base::split(zeiger.substr(1), '/')) {
    const std::string name = base::replace_all(base::replace_all(teil, "~1", "/"), "~0", "~");
    if (stelle->is_list()) {
      const bool nummer = !name.starts_with('+') && (name == "0" || !name.starts_with('0'));
      const auto index = nummer ? base::parse_u32(name) : std::nullopt;
      if (!index || *index >= stelle->size()) return nullptr;
      stelle = &stelle->at(*index);
    } else if (stelle = stelle->find(name); !stelle) {
      return nullptr;
    }
  }
  return stelle;
}

std::string zeigerteil(std::string_view name) {
  return base::replace_all(base::replace_all(name, "~", "~0"), "/", "~1");
}

}  // namespace tamrek_app
