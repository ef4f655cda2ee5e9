#pragma once

#include "base/bytes.h"
#include "ews/ews.h"
#include "server/server.h"

namespace tamrek_ews {

// A simulated server with Anna's mailbox, and the way there.
struct Exchange {
  server::Site site;
  server::Mailbox& anna = site.add_mailbox("anna@firma.example", "Anna Berg");
  std::shared_ptr<server::EwsService> dienst = std::make_shared<server::EwsService>(site);
  server::HttpServer http{dienst, /*tls=*/false};

  std::shared_ptr<HttpUebergang> uebergang(HttpUebergang::Einstellungen einstellungen = {},
                                           std::string kennwort = "geheim") const {
    return HttpUebergang::neu(http.url() + "/EWS/Exchange.asmx", "anna@firma.example", std::move(kennwort),
                              std::move(einstellungen));
  }
  std::unique_ptr<EwsBackend> postfach(
      std::string adresse = "anna@firma.example",
      std::chrono::milliseconds unsichtbar = std::chrono::milliseconds(200)) const {
    return EwsBackend::neu(uebergang(), std::move(adresse),
                           {.zeitzone = "Europe/Berlin", .unsichtbar = unsichtbar});
  }
  std::string ordner(std::string_view name) {
    const auto guard = site.lock();
    return anna.text(*anna.folder(name));
  }
};

// The value, or the test fails with the error's text.
#define OK(...)                                                         \
  __extension__({                                                       \
    auto&& ergebnis_ = (__VA_ARGS__);                                   \
    if (!ergebnis_) throw std::runtime_error(ergebnis_.error().text()); \
    *std::move(ergebnis_);                                              \
  })

}  // namespace tamrek_ews
