#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace tamrek_agent {

// Puts the values in the places of the "{}" of a template, in order. What a value says is never a place.
inline std::string eingesetzt(std::string_view vorlage, std::initializer_list<std::string_view> werte) {
  std::string text;
  for (const std::string_view wert : werte) {
    const size_t platz = vorlage.find("{}");
    text.append(vorlage.substr(0, platz)).append(wert);
    vorlage.remove_prefix(platz + 2);
  }
  return text.append(vorlage);
}

}  // namespace tamrek_agent
