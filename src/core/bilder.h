#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

// Pictures that stand in the text of a mail. The HTML refers to them by "cid:" and their content id, which
// nothing but a mail program can follow, so they are put into the HTML itself.
namespace tamrek_core {

// Content ids and references in the one form in which they are compared.
std::string bild_schluessel(std::string_view inhaltskennung);

// The keys that the HTML refers to.
std::unordered_set<std::string> bildverweise(std::string_view html);

// Whether a mail may show this attachment in its text, going by type or file ending.
bool ist_bildart(std::string_view mime_type, std::string_view dateiname);
// The address that holds the picture itself; none when the bytes are no picture.
std::optional<std::string> bild_adresse(std::string_view bytes);

// Replaces the references that `adressen` knows and makes the others unfindable: the reading pane fetches a
// message again as long as its HTML contains "cid:".
std::string bilder_einsetzen(std::string_view html,
                             const std::unordered_map<std::string, std::string>& adressen);

}  // namespace tamrek_core
