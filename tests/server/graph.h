#pragma once

#include <memory>

#include "server/http.h"
#include "server/identitaet.h"
#include "server/postfach.h"

namespace server {

// Microsoft Graph v1.0 over the same mailboxes as Exchange Web Services. Faults and the log know requests by
// method and path with "{id}" for ids: "GET /me/mailFolders/{id}/messages/delta", "POST /$batch".
// As strict as the real one: requests of at most 4 MB, larger files by upload session, notes under beta only.
class GraphService : public Service {
public:
  GraphService(Site& site, std::shared_ptr<IdentityService> identity);
  ~GraphService() override;

  Response answer(const Request& request) override;
  std::string operation(const Request& request) override;
  Response refusal(int status) override;
  std::optional<Response> control(const Request& request) override;

  // Of the next batches, only this many parts are served; the others are refused with 429 and Retry-After, as
  // the service does under load.
  void throttle_batches(size_t batches, size_t served_parts, int retry_after = 1);

private:
  struct Inner;
  std::unique_ptr<Inner> inner_;
};

}  // namespace server
