#include "server/ordner.h"

#include <fstream>
#include <iterator>

namespace server {

Response FolderService::answer(const Request& request) {
  const auto name = std::filesystem::path(request.path).filename();
  std::ifstream file(folder_ / name, std::ios::binary);
  if (name.empty() || !file) return {404, {}, "", nullptr};
  return {200, {}, std::string(std::istreambuf_iterator(file), {}), nullptr};
}

}  // namespace server
