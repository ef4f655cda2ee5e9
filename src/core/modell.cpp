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

bool findet_nicht_statt(const CalendarEvent& termin) {
  const auto zusage = termin.extensions.find(termin_zusage);
  return termin.extensions.contains(termin_entfaellt) ||
         (zusage != termin.extensions.end() && zusage->second == base::text_of(Zusage::abgesagt));
}

namespace {
constexpr auto nummernarten_schluessel = "nummernarten";
}

std::vector<std::string> Contact::nummernarten() const {
  std::vector<std::string> arten;
  if (const auto gemerkt = extensions.find(nummernarten_schluessel); gemerkt != extensions.end())
    for (std::string_view art : base::split(gemerkt->second, ';')) arten.emplace_back(art);
  arten.resize(phones.size());
  return arten;
}

void Contact::set_nummernarten(const std::vector<std::string>& arten) {
  if (std::ranges::all_of(arten, &std::string::empty))
    extensions.erase(nummernarten_schluessel);
  else
    extensions[nummernarten_schluessel] = base::join(arten, ";");
}

}  // namespace tamrek_core
