#pragma once

#include <sys/types.h>

#include <chrono>
#include <condition_variable>
#include <expected>
#include <filesystem>
#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/json.h"

// The whole program without a window, in a process of its own, driven as its pages drive it.
class Programm {
public:
  using Antwort = std::expected<base::Json, base::Json>;

  // `optionen` are those of tamrek-probe.
  explicit Programm(const std::filesystem::path& daten, std::vector<std::string> optionen = {},
                    const std::filesystem::path& datei = {});  // another copy of tamrek-probe
  ~Programm();                                                 // as if the user closed the window
  Programm(const Programm&) = delete;

  std::future<Antwort> beginnen(const std::string& befehl, base::Json argumente = base::Json::object());
  Antwort versuchen(const std::string& befehl, base::Json argumente = base::Json::object());
  base::Json rufen(const std::string& befehl, base::Json argumente = base::Json::object());  // or throws
  std::vector<base::Json> ereignisse();  // what the user has seen since the last call

  std::vector<base::Json> schliessen();  // ends it as its user does; answers what he saw then
  void abbrechen();                      // ends it in the middle of everything
  pid_t prozess() const { return prozess_; }

private:
  std::future<Antwort> senden(base::Json zeile);
  void lesen();

  pid_t prozess_ = 0;
  int hinein_ = -1, heraus_ = -1;
  std::mutex mutex_;
  std::map<int64_t, std::promise<Antwort>> offen_;
  base::Json zuletzt_;  // what was seen after the end of the input
  int64_t letzte_ = 0;
  std::thread leser_;
};
