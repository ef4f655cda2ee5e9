#pragma once

#include <memory>
#include <string>

#include "server/http.h"

namespace server {

inline constexpr const char* customers_key = "register-schluessel";

// A small customer register with a REST interface, as a company might have one in its own network:
//
//   GET  /api/kunden?suche=TEXT&seite=N   {"kunden": […], "gesamt": N, "seite": N}, 20 a page
//   GET  /api/kunden/NUMMER               one customer with contacts, orders and notes
//   POST /api/kunden/NUMMER/notizen       {"text": …} adds a note
//
// Each request needs the key in the header X-API-Key.
class CustomerRegister : public Service {
public:
  explicit CustomerRegister(std::string key = customers_key);
  ~CustomerRegister() override;

  Response answer(const Request& request) override;

private:
  struct Inner;
  std::unique_ptr<Inner> inner_;
};

}  // namespace server
