#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>

#include "auth/anmelder.h"
#include "auth/registrierung.h"
#include "auth/rueckruf.h"

namespace tamrek_auth {

// One sign-in in the browser: start it, open adresse(), wait for the code, redeem it.
class Anmeldevorgang {
public:
  static Result<Anmeldevorgang> starten(const Registrierung& registrierung,
                                        const std::optional<std::string>& login_hint);

  const std::string& adresse() const { return adresse_; }
  const std::string& redirect_uri() const { return redirect_uri_; }
  Result<std::string> warten(uint32_t seconds, std::stop_token stop = {});
  Result<Anmeldung> einloesen(const Anmelder& anmelder, const std::string& code, int64_t now_ms) const;

private:
  explicit Anmeldevorgang(Rueckrufserver server) : server_(std::move(server)) {}
  Rueckrufserver server_;
  Pkce pkce_;
  std::string state_, redirect_uri_, adresse_;
};

// An administrator's consent for the whole tenant. Nothing is stored.
class Freigabevorgang {
public:
  static Result<Freigabevorgang> starten(const Registrierung& registrierung, const std::string& address);

  const std::string& adresse() const { return adresse_; }
  Result<void> warten(uint32_t seconds, std::stop_token stop = {});

private:
  explicit Freigabevorgang(Rueckrufserver server) : server_(std::move(server)) {}
  Rueckrufserver server_;
  std::string state_, adresse_;
};

}  // namespace tamrek_auth
