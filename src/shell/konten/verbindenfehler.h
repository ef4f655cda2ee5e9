#pragma once

#include <optional>
#include <string>

#include "base/record.h"

namespace tamrek {

// What the commands that connect an account are refused with: the sentence for the user and, when the sign-in
// failed because the organisation has not admitted the program, the link with which its administrator does.
struct VerbindenFehler {
  std::string text;
  std::optional<std::string> freigabe;
  FIELDS(text, freigabe)

  static VerbindenFehler schlicht(std::string text) { return {std::move(text), std::nullopt}; }
  static VerbindenFehler schlicht(const auto& fehler) requires requires { fehler.text(); }
  { return {std::string(fehler.text()), std::nullopt}; }

  // For an error of the sign-in; the registration knows which of them mean missing consent.
  static VerbindenFehler aus(const auto& fehler, const auto& registrierung,
                             const std::optional<std::string>& adresse) {
    return {std::string(fehler.text()), registrierung.freigabe_bei(fehler, adresse)};
  }
};

}  // namespace tamrek
