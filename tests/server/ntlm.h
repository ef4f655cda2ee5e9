#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "server/postfach.h"

namespace server {

// The server's half of the Windows sign-in NTLM (version 2 only), as its protocol documentation has it: it
// takes two answers, and then holds for the connection.
class Ntlm {
public:
  explicit Ntlm(Site& site) : site_(site) {}

  struct Verdict {
    std::string user;       // signed in
    std::string challenge;  // else what to answer after "WWW-Authenticate: NTLM", may be empty
  };
  Verdict judge(uint64_t connection, std::string_view authorization);

private:
  std::optional<std::string> check(std::string_view message, const std::string& challenge);

  Site& site_;
  std::mutex mutex_;
  std::map<uint64_t, std::string> challenges_, users_;  // by connection
};

}  // namespace server
