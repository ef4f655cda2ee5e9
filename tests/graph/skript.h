#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "graph/backend.h"
#include "server/http.h"

// A service that answers as the test says, for what an honest simulated server never does.
namespace probe {

using Antworten = std::function<server::Response(const server::Request&)>;

inline server::Response json(std::string body, int status = 200) {
  return {.status = status,
          .headers = {{"Content-Type", "application/json"}},
          .body = std::move(body),
          .stream = {}};
}

class FesterToken : public tamrek_auth::TokenQuelle {
public:
  tamrek_auth::Token token() override {
    if (fehler.empty()) return "zeichen" + std::to_string(nummer);
    return std::unexpected(base::Klage{fehler});
  }
  void abgelehnt(const std::string&) override { nummer = std::min(nummer + 1, letzte); }
  std::string fehler;
  int nummer = 1, letzte = 1;
};

struct Skript {
  explicit Skript(Antworten antworten, std::chrono::milliseconds unsichtbar = std::chrono::milliseconds(150))
      : http(std::make_shared<Dienst>(std::move(antworten)), /*tls=*/false),
        backend(std::make_shared<tamrek_graph::Transport>(token, http.url() + "/v1.0"), "konto", {},
                {.unsichtbar = unsichtbar}) {}

  std::vector<std::string> anfragen() const {
    std::vector<std::string> alle;
    for (const auto& eintrag : http.log()) alle.push_back(eintrag.method + " " + eintrag.target.substr(5));
    return alle;
  }

  struct Dienst : server::Service {
    explicit Dienst(Antworten antworten) : antworten(std::move(antworten)) {}
    server::Response answer(const server::Request& request) override { return antworten(request); }
    Antworten antworten;
  };
  std::shared_ptr<FesterToken> token = std::make_shared<FesterToken>();
  server::HttpServer http;
  tamrek_graph::GraphBackend backend;
};

}  // namespace probe
