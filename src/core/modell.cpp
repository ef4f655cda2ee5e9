#include "core/modell.h"

#include <algorithm>
#include <array>

#include "base/unicode.h"

namespace tamrek_core {

std::string_view folder_role_text(FolderRole role) {
  return base::text_of(role);
}

FolderRole folder_role_from(std::string_view text) {
  return base::enum_from<FolderRole>(text).value_or(FolderRole::other);
}

bool Anschrift::ist_leer() const {
  return std::ranges::all_of(std::array{&strasse, &plz, &ort, &region, &land},
                             [](const std::string* text) { return base::blank(*text); });
}

std::optional<Anschrift> Anschrift::gefuellt() const {
  if (ist_leer()) return std::nullopt;
  return *this;
}

}  // namespace tamrek_core
