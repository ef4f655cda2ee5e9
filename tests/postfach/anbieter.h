#pragma once

#include <stdexcept>

#include "ews/ews.h"
#include "graph/backend.h"
#include "server/server.h"

// The mailbox providers, each with Anna's mailbox on a simulated server. Callers must not notice which one
// they have, so the tests of this folder run over all of them.
namespace postfach {

using namespace tamrek_core;

constexpr const char* anna = "anna@firma.example";

class Exchange {
public:
  explicit Exchange(server::Site& site) : http(std::make_shared<server::EwsService>(site), /*tls=*/false) {}

  std::unique_ptr<Backend> backend(const std::string& adresse = anna) const {
    auto uebergang = tamrek_ews::HttpUebergang::neu(http.url() + "/EWS/Exchange.asmx", adresse, "geheim");
    return tamrek_ews::EwsBackend::neu(std::move(uebergang), adresse,
                                       {.zeitzone = zeitzone, .unsichtbar = unsichtbar});
  }
  std::string zeitzone = "Europe/Berlin";
  std::chrono::milliseconds unsichtbar{200};  // how long the program thinks that a sent mail may be so

  static constexpr const char* sendet = "SendItem";  // the request that brings a mail on its way
  static constexpr const char* legt_an = "CreateItem";
  static constexpr const char* verschiebt = "MoveItem";
  static constexpr const char *ordner_holt = "SyncFolderItems", *nachricht_holt = "GetItem";
  static constexpr const char* listen[] = {"FindFolder", "GetFolder"};
  static server::Fault gedrosselt(const char* was) {
    return {.kind = server::Fault::Kind::substitute,
            .match = was,
            .status = 200,
            .body =
                "<E><Body><R ResponseClass='Error'><ResponseCode>ErrorServerBusy</ResponseCode><MessageXml>"
                "<Value Name='BackOffMilliseconds'>900</Value></MessageXml></R></Body></E>"};
  }
  server::HttpServer http;
};

class Graph {
public:
  explicit Graph(server::Site& site)
      : anmeldung(std::make_shared<server::IdentityService>(site)),
        http(std::make_shared<server::GraphService>(site, anmeldung), /*tls=*/false) {}

  std::unique_ptr<Backend> backend(const std::string& adresse = anna) const {
    auto transport = std::make_shared<tamrek_graph::Transport>(
        std::make_shared<Zeichen>(anmeldung->issue(adresse)), http.url() + "/v1.0");
    return std::make_unique<tamrek_graph::GraphBackend>(
        std::move(transport), adresse, std::nullopt,
        tamrek_graph::Einstellungen{.zeitzone = zeitzone, .unsichtbar = unsichtbar});
  }
  std::string zeitzone = "Europe/Berlin";
  std::chrono::milliseconds unsichtbar{200};

  static constexpr const char* sendet = "/send";
  static constexpr const char* legt_an = "POST /";
  static constexpr const char* verschiebt = "/move";
  static constexpr const char *ordner_holt = "messages/delta", *nachricht_holt = "$batch";
  static server::Fault gedrosselt(const char* was) { return {.match = was, .status = 429}; }
  static constexpr const char* listen[] = {"mailFolders", "contacts", "calendarView", "todo/lists", "notes"};
  std::shared_ptr<server::IdentityService> anmeldung;
  server::HttpServer http;

private:
  struct Zeichen : tamrek_auth::TokenQuelle {
    explicit Zeichen(std::string zeichen) : zeichen(std::move(zeichen)) {}
    tamrek_auth::Token token() override { return zeichen; }
    std::string zeichen;
  };
};

// The value, or the test fails with the error's text.
#define OK(...)                                                         \
  __extension__({                                                       \
    auto&& ergebnis_ = (__VA_ARGS__);                                   \
    if (!ergebnis_) throw std::runtime_error(ergebnis_.error().text()); \
    *std::move(ergebnis_);                                              \
  })

}  // namespace postfach
