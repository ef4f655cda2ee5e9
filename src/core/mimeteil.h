#pragma once

#include <optional>
#include <string>
#include <string_view>

// Single parts of mail as servers hand it out: with folded headers, and nested in any way.
namespace tamrek_core {

struct Mimeteil {
  std::string art;     // the whole value of its Content-Type, in one line
  std::string inhalt;  // decoded
};

// The first part of this kind ("text/calendar").
std::optional<Mimeteil> mimeteil(std::string_view nachricht, std::string_view art);

}  // namespace tamrek_core
