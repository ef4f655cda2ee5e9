#pragma once

#include <memory>

#include "server/http.h"
#include "server/postfach.h"

namespace server {

// Exchange Web Services at /EWS/Exchange.asmx and autodiscover at /autodiscover/autodiscover.xml, with basic
// authentication. Faults and the log know requests by the operation ("SyncFolderItems", "Autodiscover").
class EwsService : public Service {
public:
  explicit EwsService(Site& site);
  ~EwsService() override;

  Response answer(const Request& request) override;
  std::string operation(const Request& request) override;
  std::optional<Response> control(const Request& request) override;

  // For tests, at any time:
  void set_streaming(bool allowed);                   // refuse streaming subscriptions, as old servers do
  void set_sign_in(std::string offered);              // "Basic" (as at the start), "NTLM", "Negotiate"
  void set_minute(std::chrono::milliseconds length);  // what counts as a minute for streams; 60 s
  void drop_subscriptions();                          // as after a restart of the server

private:
  struct Inner;
  std::unique_ptr<Inner> inner_;
};

}  // namespace server
