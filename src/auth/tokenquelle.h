#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "auth/anmelder.h"
#include "auth/rueckruf.h"
#include "auth/speicher.h"
#include "base/grund.h"
#include "base/result.h"
#include "base/zeit.h"

namespace tamrek_auth {

// Where there is no access token, the failure has a kind if a new sign-in wouldn't help.
using Token = base::Result<std::string, base::Klage>;

// Where the Graph transport asks for an access token before every request, from any number of threads.
class TokenQuelle {
public:
  virtual ~TokenQuelle() = default;
  virtual Token token() = 0;
  // The service refuses this one, though it should still be valid.
  virtual void abgelehnt(const std::string& /*token*/) {}
};

// The sign-in service of the whole program.
struct Anmeldedienst {
  explicit Anmeldedienst(Anmelder anmelder, base::Clock uhr = base::system_clock(),
                         Browser browser = im_browser_oeffnen, std::string service = schluesselbund_dienst)
      : anmelder(std::move(anmelder)),
        speicher(std::move(service)),
        uhr(std::move(uhr)),
        browser(std::move(browser)) {}

  Anmelder anmelder;
  Anmeldespeicher speicher;
  base::Clock uhr;
  Browser browser;        // what the sign-in commands open addresses with
  std::mutex erneuerung;  // one refresh at a time: the platform may void a token when it is used twice
};

// The access tokens of one account, renewed a minute before they run out.
class Tokenquelle : public TokenQuelle {
public:
  Tokenquelle(std::shared_ptr<Anmeldedienst> dienst, std::string konto)
      : dienst_(std::move(dienst)), konto_(std::move(konto)) {}
  static std::shared_ptr<Tokenquelle> neu(std::shared_ptr<Anmeldedienst> dienst, std::string konto) {
    return std::make_shared<Tokenquelle>(std::move(dienst), std::move(konto));
  }

  Token token() override;
  void abgelehnt(const std::string& token) override;

private:
  std::shared_ptr<Anmeldedienst> dienst_;
  std::string konto_;
  std::mutex mutex_;  // guards what follows, also during a refresh
  std::string zugriff_;
  int64_t ablauf_ms_ = 0;
  std::chrono::steady_clock::time_point abgelehnt_{};  // when a refused one was last given up
};

}  // namespace tamrek_auth
