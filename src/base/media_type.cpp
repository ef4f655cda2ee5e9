#include "base/media_type.h"

#include <algorithm>

#include "base/unicode.h"

namespace base {

namespace {

constexpr std::string_view bytes = "application/octet-stream";

}  // namespace

std::string_view media_type(std::string_view name) {
  static constexpr std::pair<std::string_view, std::string_view> types[] = {
      // text
      {"txt", "text/plain"},
      {"md", "text/plain"},
      {"dic", "text/plain"},  // of spell checkers
      {"aff", "text/plain"},
      {"csv", "text/csv"},
      {"html", "text/html"},
      {"htm", "text/html"},
      {"css", "text/css"},
      {"js", "text/javascript"},
      {"mjs", "text/javascript"},
      {"json", "application/json"},
      {"wasm", "application/wasm"},
      // documents
      {"pdf", "application/pdf"},
      {"docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
      {"xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"},
      {"pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation"},
      {"doc", "application/msword"},
      {"xls", "application/vnd.ms-excel"},
      {"odt", "application/vnd.oasis.opendocument.text"},
      {"ods", "application/vnd.oasis.opendocument.spreadsheet"},
      {"odp", "application/vnd.oasis.opendocument.presentation"},
      {"zip", "application/zip"},
      // pictures, sound and films
      {"png", "image/png"},
      {"jpg", "image/jpeg"},
      {"jpeg", "image/jpeg"},
      {"gif", "image/gif"},
      {"webp", "image/webp"},
      {"bmp", "image/bmp"},
      {"svg", "image/svg+xml"},
      {"ico", "image/x-icon"},
      {"mp3", "audio/mpeg"},
      {"mp4", "video/mp4"},
      // fonts
      {"woff", "font/woff"},
      {"woff2", "font/woff2"},
      {"ttf", "font/ttf"},
      {"otf", "font/otf"},
  };
  const size_t dot = name.rfind('.');
  const std::string ending = lower_ascii(dot == name.npos ? "" : name.substr(dot + 1));
  const auto found = std::ranges::find(types, ending, &std::pair<std::string_view, std::string_view>::first);
  return found == std::end(types) ? bytes : found->second;
}

std::string_view media_type(std::string_view name, std::initializer_list<std::string_view> endings) {
  return std::ranges::count(endings, name.substr(name.rfind('.') + 1)) ? media_type(name) : bytes;
}

std::string content_type(std::string_view name) {
  const std::string_view type = media_type(name);
  return std::string(type) + (type.starts_with("text/") ? "; charset=utf-8" : "");
}

}  // namespace base
