#pragma once

#include <array>
#include <string>
#include <string_view>

#include "base/result.h"

// Signatures as the tool minisign makes them.
namespace tamrek_update {

class Pruefschluessel {
public:
  // The text of the public key's file.
  static base::Result<Pruefschluessel> lesen(std::string_view datei);

  // Checks content against the text of its .minisig file. Answers the comment that is signed along with it.
  base::Result<std::string> pruefen(std::string_view inhalt, std::string_view signatur) const;

private:
  std::string nummer_;  // tells keys apart
  std::array<unsigned char, 32> schluessel_{};
};

}  // namespace tamrek_update
