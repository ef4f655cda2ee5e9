#pragma once

#include <memory>
#include <string>

#include "server/http.h"
#include "server/postfach.h"

namespace server {

// A key for the mailbox that was filled first, as the relay's portal would show it.
extern const std::string relay_key;

// A spam filter before the mailboxes of a Site. It holds back suspicious mail and hands it out on request:
//
//   GET  /portal/oauth/authorize               the user's confirmation; given at once
//   POST /api/mailbox/oauth/token, /revoke     one use for each code and refresh token
//   GET  /api/mailbox/v1/quarantine?page=N     {"email", "data": [{"id", "sender", "subject", …}], …}
//   POST /api/mailbox/v1/quarantine/ID/ACTION  release, allow-sender, report-spam, block-sender
//   POST /api/mailbox/v1/messages/ACTION       report-spam, block-sender: about mail that came through
//
// Clients accept it over TLS only.
class Relay : public Service {
public:
  Relay(Site& site, std::string address);  // of the mailbox that it signs in
  ~Relay() override;

  Response answer(const Request& request) override;
  Response refusal(int status) override;
  // "authorize", "token", "revoke", "quarantine", "release", "messages/report-spam", …
  std::string operation(const Request& request) override;

  void revoke_all();        // as the user can in the relay's portal
  size_t sign_ins() const;  // that are neither revoked nor run out
  size_t held() const;

private:
  struct Inner;
  std::unique_ptr<Inner> inner_;
};

}  // namespace server
