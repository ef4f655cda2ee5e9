#pragma once

#include <condition_variable>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "app/postfach.h"
#include "base/grund.h"

namespace tamrek_app {

// Which mailboxes the core has attached, for calls that work with one of them without the core. Any thread
// may call any operation at any time. Those that answer wait until the accounts are restored after the start,
// but never for a sync.
class Postfaecher {
public:
  explicit Postfaecher(std::filesystem::path datenverzeichnis)
      : datenverzeichnis_(std::move(datenverzeichnis)) {}

  // Without an account, or with a blank one: the main account.
  Result<Postfach> oeffnen(const Kontowahl& konto);
  std::vector<std::string> konten();  // the attached ones
  // By the clock of a mailbox's server, which nobody here can set; none until one has answered. Never waits.
  std::optional<int64_t> serverzeit();

  // For the core. The first mailbox is the main one.
  // `unverbunden`: why own accounts are missing.
  void setzen(std::vector<Anschluss> anschluesse, std::map<std::string, base::Klage> unverbunden);

private:
  std::vector<Anschluss> anschluesse();

  const std::filesystem::path datenverzeichnis_;
  std::mutex mutex_;
  std::condition_variable wiederhergestellt_;
  std::vector<Anschluss> anschluesse_;  // empty until they are restored
  std::map<std::string, base::Klage> unverbunden_;
};

}  // namespace tamrek_app
