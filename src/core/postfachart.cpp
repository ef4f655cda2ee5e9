#include "core/postfachart.h"

namespace tamrek_core {

constexpr std::string_view endung = "-geteilt";

std::string Postfachart::text() const {
  return std::string(base::text_of(weg)) + std::string(geteilt ? endung : "");
}

std::optional<Postfachart> Postfachart::aus(std::string_view text) {
  const bool geteilt = text.ends_with(endung);
  if (geteilt) text.remove_suffix(endung.size());
  const auto weg = base::enum_from<Postfachweg>(text);
  if (!weg) return std::nullopt;
  return Postfachart{*weg, geteilt};
}

}  // namespace tamrek_core
