#pragma once

#include <optional>
#include <string>

#include "base/grund.h"
#include "base/record.h"

namespace tamrek {

// What the commands that connect an account are refused with: the sentence for the user and, when the sign-in
// failed because the organisation has not admitted the program, the link with which its administrator does.
struct VerbindenFehler {
  std::string text;
  std::optional<std::string> freigabe;
  base::Grund grund = base::Grund::sonst;
  FIELDS(text, freigabe, grund)

  static VerbindenFehler schlicht(std::string text) { return {std::move(text), std::nullopt}; }
  static VerbindenFehler schlicht(const auto& fehler, const std::string& davor = "") requires requires {
    fehler.text();
  }
  {
    auto klage = base::Klage::von(fehler, davor);
    return {std::move(klage.text), std::nullopt, klage.grund};
  }

  // For an error of the sign-in; the registration knows which of them mean missing consent.
  static VerbindenFehler aus(const auto& fehler, const auto& registrierung,
                             const std::optional<std::string>& adresse) {
    VerbindenFehler klage = schlicht(fehler);
    klage.freigabe = registrierung.freigabe_bei(fehler, adresse);
    return klage;
  }
};

}  // namespace tamrek
