#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "dokument/ansicht.h"
#include "dokument/fehler.h"

// Files that the user interface shows as they are. What a file is called is no proof of what it is, so its
// first bytes are looked at.
namespace tamrek_dokument {

namespace pdf {
bool nach_endung(std::string_view name);
Result<Pdf> lesen(std::string bytes);
}  // namespace pdf

namespace bild {
bool nach_endung(std::string_view name);
std::optional<std::string_view> art_aus_bytes(std::string_view bytes);  // media type
struct Mass {
  uint64_t breite = 0, hoehe = 0;
};
Mass mass_aus_bytes(std::string_view bytes);  // 0 where the file doesn't say it
// Refuses pictures of a few kilobytes that become gigabytes when they are painted.
Result<Bild> lesen(std::string bytes);
}  // namespace bild

namespace video {
bool nach_endung(std::string_view name);
std::optional<std::string_view> art_aus_bytes(std::string_view bytes);
Result<Video> lesen(std::string bytes);
}  // namespace video

}  // namespace tamrek_dokument
