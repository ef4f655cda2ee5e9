#pragma once

#include <filesystem>

#include "server/http.h"

namespace server {

// Gives out the files of a folder, as the web server of a firm does.
class FolderService : public Service {
public:
  explicit FolderService(std::filesystem::path folder) : folder_(std::move(folder)) {}
  Response answer(const Request& request) override;

private:
  const std::filesystem::path folder_;
};

}  // namespace server
