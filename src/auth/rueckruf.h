#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "auth/fehler.h"

// What every browser sign-in is built of.
namespace tamrek_auth {

struct Pkce {
  std::string verifier, challenge;
  static Pkce neu();  // a state is the verifier of a second, fresh pair
};

// Opens an address in a browser. The program uses im_browser_oeffnen, the one without a window another one.
using Browser = std::function<Result<void>(const std::string& url)>;

// Hands http and https addresses to the system's default browser and does not wait for it.
Result<void> im_browser_oeffnen(const std::string& url);

// Listens on 127.0.0.1 for the redirect that ends a sign-in. The destructor closes everything.
class Rueckrufserver {
public:
  using Abfrage = std::vector<std::pair<std::string, std::string>>;

  static Result<Rueckrufserver> neu();
  Rueckrufserver(Rueckrufserver&&) noexcept;
  Rueckrufserver& operator=(Rueckrufserver&&) noexcept;
  ~Rueckrufserver();

  uint16_t port() const;

  // The authorisation code of the redirect that carries this state.
  Result<std::string> warten(const std::string& state, uint32_t seconds, std::stop_token stop = {});
  // The same redirect's decoded query, whatever it grants.
  Result<Abfrage> antwort(const std::string& state, uint32_t seconds, std::stop_token stop = {});

private:
  struct Zustand;
  explicit Rueckrufserver(std::unique_ptr<Zustand> zustand);
  // Decides by `pruefen` what the browser is told, and gives the query.
  Result<Abfrage> empfangen(const std::string& state, uint32_t seconds, std::stop_token stop,
                            const std::function<Result<void>(const Abfrage&)>& pruefen);
  friend class Freigabevorgang;

  std::unique_ptr<Zustand> zustand_;
};

}  // namespace tamrek_auth
