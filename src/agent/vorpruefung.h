#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/modell.h"

// Whether asking a model about a received message would be a waste.
namespace tamrek_agent::vorpruefung {

struct Eingang {
  std::string_view absender;  // an address, also as "Name <address>"
  std::string_view betreff, text;
  std::optional<tamrek_core::Einladungsart> besprechung;  // what it has to do with a meeting
};

// The entry that excludes a sender, or none. The list holds addresses, domains and "@" with a domain.
std::optional<std::string> gesperrt(std::string_view absender, const std::vector<std::string>& sperrliste);

// The reason not to assess the message, as a German sentence, or none.
std::optional<std::string> ausschluss(const Eingang& nachricht, const std::vector<std::string>& sperrliste,
                                      const std::vector<std::string>& eigene);

// A sign of a newsletter or advertising; from 2 points on it is one.
struct Rundschreibenmerkmal {
  int punkte = 0;
  std::string text;
};
std::vector<Rundschreibenmerkmal> rundschreiben_merkmale(std::string_view absender, std::string_view betreff,
                                                         std::string_view text);

}  // namespace tamrek_agent::vorpruefung
