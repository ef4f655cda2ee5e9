#pragma once

#include <memory>

#include "server/http.h"
#include "server/identitaet.h"
#include "server/postfach.h"

namespace server {

// Microsoft Graph v1.0 over the same mailboxes as Exchange Web Services. Faults and the log know requests by
// method and path with "{id}" for ids: "GET /me/mailFolders/{id}/messages/delta", "POST /$batch".
class GraphService : public Service {
public:
  GraphService(Site& site, std::shared_ptr<IdentityService> identity);
  ~GraphService() override;

  Response answer(const Request& request) override;
  std::string operation(const Request& request) override;
  Response refusal(int status) override;
  std::optional<Response> control(const Request& request) override;

private:
  struct Inner;
  std::unique_ptr<Inner> inner_;
};

}  // namespace server
