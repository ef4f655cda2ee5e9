#include "base/indented_json.h"

namespace base {

std::string indented_json(std::string_view json) {
  std::string out;
  size_t depth = 0;
  bool in_text = false;
  const auto new_line = [&] { out += "\n" + std::string(2 * depth, ' '); };
  for (size_t i = 0; i < json.size(); ++i) {
    const char c = json[i];
    if (in_text) {
      out += c;
      if (c == '\\') out += json[++i];
      in_text = c != '"';
    } else if ((c == '{' || c == '[') && json[i + 1] == (c == '{' ? '}' : ']')) {
      out += c;
      out += json[++i];
    } else if (c == '{' || c == '[') {
      out += c;
      ++depth;
      new_line();
    } else if (c == '}' || c == ']') {
      --depth;
      new_line();
      out += c;
    } else {
      out += c;
      in_text = c == '"';
      if (c == ':') out += ' ';
      if (c == ',') new_line();
    }
  }
  return out;
}

}  // namespace base
