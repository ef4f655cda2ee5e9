#include "plugin/ordner.h"

#include <algorithm>

#include "base/unicode.h"

namespace tamrek_plugin {

std::vector<std::string> unterordner(const std::filesystem::path& ordner) {
  std::vector<std::string> namen;
  std::error_code fehler, egal;
  for (std::filesystem::directory_iterator eintrag(ordner, fehler);
       !fehler && eintrag != std::filesystem::directory_iterator(); eintrag.increment(fehler))
    if (eintrag->is_directory(egal)) namen.push_back(base::valid_utf8(eintrag->path().filename().string()));
  std::ranges::sort(namen);
  return namen;
}

}  // namespace tamrek_plugin
