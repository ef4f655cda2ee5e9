#pragma once

#include <memory>
#include <optional>
#include <string>

#include "server/http.h"
#include "server/postfach.h"

namespace server {

// The sign-in service of Microsoft 365 as far as a native client sees it: authorisation code flow with PKCE,
// refresh, and an administrator's consent. The base address is the server's url().
class IdentityService : public Service {
public:
  explicit IdentityService(Site& site);
  ~IdentityService() override;

  Response answer(const Request& request) override;
  std::string operation(const Request& request) override;  // "authorize", "token", "adminconsent"
  // POST /_control/identity {"sign_in_as", "consent", "lifetime", "revoke", "name": [user, name]}, each
  // optional
  std::optional<Response> control(const Request& request) override;

  // Without this the authorisation page asks for address and password; with it the page redirects at once.
  // "" signs in whom the client's login hint names.
  void sign_in_as(std::optional<std::string> user);
  // The name that a user signs in with, if it isn't the address of his mailbox.
  void set_name(const std::string& user, std::string name);
  // Whether an administrator has consented for the organisation. True at first; adminconsent sets it.
  void set_consent(bool given);
  void set_lifetime(int seconds);        // of access tokens given from now on; 3600
  void revoke(const std::string& user);  // all tokens of this user are refused from now on

  std::string issue(const std::string& user);  // an access token without any sign-in, for tests
  std::optional<std::string> user_of(std::string_view access_token);

private:
  struct Inner;
  std::unique_ptr<Inner> inner_;
};

}  // namespace server
