#include "base/http_trust.h"

#include <curl/curl.h>

#include <filesystem>
#include <map>
#include <mutex>
#include <optional>

namespace base::http {
namespace {

using Times = std::vector<std::filesystem::file_time_type>;

struct Known {
  Times changed;
  Certificates certificates;
};

std::vector<std::string> all_files(const std::vector<std::string>& further) {
  std::vector<std::string> files;
  if (const char* system = curl_version_info(CURLVERSION_NOW)->cainfo) files.emplace_back(system);
  files.insert(files.end(), further.begin(), further.end());
  return files;
}

std::optional<Times> change_times(const std::vector<std::string>& files) {
  Times times;
  for (const std::string& file : files) {
    std::error_code error;
    times.push_back(std::filesystem::last_write_time(file, error));
    if (error) return std::nullopt;
  }
  return times;
}

Certificates read(const std::vector<std::string>& files) {
  Certificates store(X509_STORE_new(), X509_STORE_free);
  if (!store) return nullptr;
  for (const std::string& file : files)
    if (X509_STORE_load_file(store.get(), file.c_str()) != 1) return nullptr;
  // Single ones in a folder are looked up when they are needed.
  if (const char* folder = curl_version_info(CURLVERSION_NOW)->capath)
    X509_STORE_load_path(store.get(), folder);
  // As the library does it: what is trusted here counts more than what a server sends along, and need not be
  // a root.
  X509_STORE_set_flags(store.get(), X509_V_FLAG_TRUSTED_FIRST | X509_V_FLAG_PARTIAL_CHAIN);
  return store;
}

}  // namespace

Certificates trusted(const std::vector<std::string>& further) {
  static std::mutex mutex;
  static std::map<std::vector<std::string>, Known> known;
  const std::vector<std::string> files = all_files(further);
  const auto changed = change_times(files);
  if (!changed) return nullptr;
  const std::lock_guard lock(mutex);  // who comes meanwhile would only read the same
  Known& here = known[further];
  if (!here.certificates || here.changed != *changed) here = {*changed, read(files)};
  return here.certificates;
}

}  // namespace base::http
