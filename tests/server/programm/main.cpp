// tamrek-gegenstellen: all simulated servers with a mailbox worth looking at.
#include <csignal>
#include <iostream>
#include <nlohmann/json.hpp>

#include "server/server.h"

int main() {
  server::Site site;
  server::Mailbox& box = site.add_mailbox("anna.berg@tamrek.example", "Anna Berg");
  box.deliver("bernd@kunde.example", "Angebot", "Anbei das Angebot.");
  server::HttpServer ews(std::make_shared<server::EwsService>(site), true);
  auto identity = std::make_shared<server::IdentityService>(site);
  server::HttpServer login(identity, true),
      graph(std::make_shared<server::GraphService>(site, identity), true);
  std::cout << nlohmann::json{{"ews", ews.url()},
                              {"identity", login.url()},
                              {"graph", graph.url() + "/v1.0"},
                              {"ca", server::ca_file()}}
                   .dump()
            << std::endl;
  while (std::cin.get() != EOF) {
  }
}
