#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Small real files for attachments, made without any library for the format.
namespace server {

std::string png(unsigned width, unsigned height, uint32_t rgb);  // fades from this colour to white
std::string pdf(const std::vector<std::string>& lines);
std::string docx(const std::vector<std::string>& paragraphs);
// Cells of digits are numbers.
std::string xlsx(const std::string& sheet, const std::vector<std::vector<std::string>>& rows);
std::string zip(const std::vector<std::pair<std::string, std::string>>& files);  // stored, not compressed

}  // namespace server
