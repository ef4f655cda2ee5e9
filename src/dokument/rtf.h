#pragma once

#include <string>
#include <string_view>
#include <vector>

// Rich Text, as word processors offer what was copied in them.
namespace tamrek_dokument::rtf {

// The pictures of a text in their order. One that no browser shows is empty.
std::vector<std::string> bilder(std::string_view text);

}  // namespace tamrek_dokument::rtf
