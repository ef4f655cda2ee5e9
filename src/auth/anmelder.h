#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "auth/fehler.h"
#include "auth/registrierung.h"

namespace base::http {
struct Options;
class Client;
}  // namespace base::http

namespace tamrek_auth {

// What is known of one account, or of another entry of the credential store.
struct Anmeldung {
  std::string konto;                      // account address or entry name
  std::string zugriff;                    // access token, "" when there is none
  std::optional<std::string> erneuerung;  // refresh token; for other entries the secret itself
  int64_t ablauf_ms = 0;                  // expiry, epoch ms
  // The secret is an OAuth refresh token and no password. Whoever needs a password must treat `true` as "none
  // stored", so that neither ever goes to the wrong server.
  bool oauth = false;
  std::string anmeldename = {};  // which needn't be an address; "" when it wasn't told
};

// Reads a token answer. What it leaves out is taken from the previous sign-in.
Result<Anmeldung> anmeldung_aus_json(std::string_view body, int64_t now_ms,
                                     const Anmeldung* previous = nullptr);

// The client of the identity platform's token endpoint. Calls block, 30 s at most; any thread may call.
class Anmelder {
public:
  explicit Anmelder(Registrierung registrierung);
  Anmelder(Registrierung registrierung, const base::http::Options& options);
  Anmelder(Anmelder&&) noexcept;
  ~Anmelder();

  const Registrierung& registrierung() const { return registrierung_; }

  Result<Anmeldung> code_einloesen(const std::string& code, const std::string& redirect_uri,
                                   const std::string& verifier, int64_t now_ms) const;
  Result<Anmeldung> erneuern(const Anmeldung& previous, int64_t now_ms) const;

private:
  using Form = std::vector<std::pair<std::string, std::string>>;
  Result<Anmeldung> anfragen(const Form& form, int64_t now_ms, const Anmeldung* previous) const;

  Registrierung registrierung_;
  std::unique_ptr<base::http::Client> client_;
};

}  // namespace tamrek_auth
