#pragma once

#include <string>
#include <string_view>

// Texts that others may have changed meanwhile, and texts that came as HTML and are edited as plain ones.
namespace tamrek_core {

// What `neu` makes of `vorher`, done to `dort`. Where both have changed the same lines, theirs stand below
// the user's own. What is there already isn't put in again.
std::string nachgetragen(std::string_view vorher, std::string_view neu, std::string_view dort);

// The HTML with this text instead of its own. Links, pictures and tables whose words stay are as they were.
std::string html_mit_text(std::string_view html, std::string_view text);

}  // namespace tamrek_core
