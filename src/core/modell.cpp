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

bool im_papierkorb(const std::vector<Folder>& alle, const FolderId& ordner) {
  std::optional<FolderId> oben = ordner;
  for (size_t tiefe = 0; oben && tiefe < alle.size(); ++tiefe) {
    const auto jeder = std::ranges::find(alle, *oben, &Folder::id);
    if (jeder == alle.end()) return false;
    if (jeder->role == FolderRole::trash) return true;
    oben = jeder->parent;
  }
  return false;
}

bool Anschrift::ist_leer() const {
  return std::ranges::all_of(std::array{&strasse, &plz, &ort, &region, &land},
                             [](const std::string* text) { return base::blank(*text); });
}

std::optional<Anschrift> Anschrift::gefuellt() const {
  if (ist_leer()) return std::nullopt;
  return *this;
}

// A field that LISTENFELDER leaves out would never be stored: with one, this doesn't compile.
[[maybe_unused]] static void alle_genannt(const Listenfelder& zeile) {
  [[maybe_unused]] const auto& [LISTENFELDER] = zeile;
}

bool ist_serie(const CalendarEvent& termin) {
  const auto art = [&](const char* schluessel, std::string_view serie) {
    const auto gefunden = termin.extensions.find(schluessel);
    return gefunden != termin.extensions.end() && gefunden->second == serie;
  };
  return termin.wiederholung || art("graph.terminart", "seriesMaster") ||
         art("ews.terminart", "RecurringMaster");
}

bool findet_nicht_statt(const CalendarEvent& termin) {
  const auto zusage = termin.extensions.find(termin_zusage);
  return termin.extensions.contains(termin_entfaellt) ||
         (zusage != termin.extensions.end() && zusage->second == base::text_of(Zusage::abgesagt));
}

namespace {
constexpr auto nummernarten_schluessel = "nummernarten";
}

// By number, so that taking one out leaves the kinds of the others.
std::vector<std::string> Contact::nummernarten() const {
  std::vector<std::string> arten(phones.size());
  const auto gemerkt = extensions.find(nummernarten_schluessel);
  if (gemerkt == extensions.end()) return arten;
  for (const std::string_view eintrag : base::split(gemerkt->second, '\n'))
    if (const size_t trenner = eintrag.find(' '); trenner != std::string_view::npos)
      for (size_t i = 0; i < phones.size(); ++i)
        if (phones[i] == eintrag.substr(trenner + 1)) arten[i] = eintrag.substr(0, trenner);
  return arten;
}

void Contact::set_nummernarten(const std::vector<std::string>& arten) {
  std::vector<std::string> eintraege;
  for (size_t i = 0; i < std::min(arten.size(), phones.size()); ++i)
    if (!arten[i].empty()) eintraege.push_back(arten[i] + " " + phones[i]);
  if (eintraege.empty())
    extensions.erase(nummernarten_schluessel);
  else
    extensions[nummernarten_schluessel] = base::join(eintraege, "\n");
}

}  // namespace tamrek_core
