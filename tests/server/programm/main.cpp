// tamrek-gegenstellen: all simulated servers with a mailbox worth looking at.
#include <poll.h>
#include <pthread.h>
#include <unistd.h>

#include <csignal>
#include <iostream>
#include <nlohmann/json.hpp>
#include <span>

#include "server/erzeugen.h"
#include "server/ordner.h"
#include "server/server.h"

namespace {

constexpr const char* help =
    R"(tamrek-gegenstellen: simulated mail servers on this computer, for trying things out and for tests

  --nachrichten N   number of mails in the main mailbox (450); 100000 works as well
  --kontakte N      number of contacts in it (70)
  --saat N          another mailbox content for another number (1)
  --port N          fixed ports: Exchange N, sign-in N+1, Graph N+2,
                    customer register N+3, document search N+4, language model N+5, spam filter N+6;
                    otherwise the system chooses
  --klartext        http instead of https, for clients that accept it on loopback
  --dateien FOLDER  gives out the files in it over https, on port N+7
  --anmeldeseite    the sign-in page asks for address and password instead of signing in at once
  --help            this text

Prints one line of JSON with the addresses, the certificate to trust, and who can sign in. It runs until its
standard input closes or it gets SIGTERM or SIGINT.
)";

struct Options {
  server::Filling filling;
  int port = 0;
  bool tls = true, page = false;
  std::string folder;
};

int usage(const std::string& wrong) {
  std::cerr << wrong << "\n\n" << help;
  return 2;
}

// Returns when the input closes or a signal asks for the end.
void wait_for_end(const sigset_t& signals) {
  char buffer[256];
  pollfd input{.fd = STDIN_FILENO, .events = POLLIN, .revents = 0};
  const timespec no_time{};
  while (sigtimedwait(&signals, nullptr, &no_time) < 0)
    if (poll(&input, 1, 200) > 0 && read(STDIN_FILENO, buffer, sizeof buffer) <= 0) return;
}

}  // namespace

int main(int count, char** arguments) {
  Options options;
  const std::span given(arguments + 1, count - 1);
  for (size_t i = 0; i < given.size(); ++i) {
    const std::string name = given[i];
    if (name == "--help") return std::cout << help, 0;
    if (name == "--klartext")
      options.tls = false;
    else if (name == "--anmeldeseite")
      options.page = true;
    else if (name == "--dateien" && i + 1 < given.size())
      options.folder = given[++i];
    else if (name == "--nachrichten" || name == "--kontakte" || name == "--saat" || name == "--port") {
      char* end = nullptr;
      const unsigned long value = ++i < given.size() ? std::strtoul(given[i], &end, 10) : 0;
      if (!end || *end || end == given[i]) return usage(name + " needs a number.");
      if (name == "--nachrichten")
        options.filling.messages = value;
      else if (name == "--kontakte")
        options.filling.contacts = value;
      else if (name == "--saat")
        options.filling.seed = value;
      else if (value > 65'530)
        return usage("--port is too large.");
      else
        options.port = static_cast<int>(value);
    } else {
      return usage("Unknown option: " + name);
    }
  }

  // Blocked before any thread starts, so that only wait_for_end gets them.
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGTERM);
  sigaddset(&signals, SIGINT);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  std::signal(SIGPIPE, SIG_IGN);

  server::Site site;
  const server::Mailbox& box = server::fill(site, options.filling);
  const auto port = [&](int offset) {
    return static_cast<unsigned short>(options.port ? options.port + offset : 0);
  };
  auto identity = std::make_shared<server::IdentityService>(site);
  if (!options.page) identity->sign_in_as(box.address);
  server::HttpServer ews(std::make_shared<server::EwsService>(site), options.tls, port(0));
  server::HttpServer login(identity, options.tls, port(1));
  server::HttpServer graph(std::make_shared<server::GraphService>(site, identity), options.tls, port(2));

  server::HttpServer customers(std::make_shared<server::CustomerRegister>(), false, port(3));
  server::HttpServer documents(std::make_shared<server::DocumentSearch>(), false, port(4));
  // In the clear, for the program's client of models trusts the system's certificates only.
  auto language_model = std::make_shared<server::ModelService>();
  language_model->pace(std::chrono::milliseconds(15));
  server::HttpServer model(language_model, /*tls=*/false, port(5));

  // Always with TLS, for clients accept nothing else.
  server::HttpServer relay(std::make_shared<server::Relay>(site, box.address), /*tls=*/true, port(6));

  server::HttpServer files(std::make_shared<server::FolderService>(options.folder), /*tls=*/true, port(7));

  const nlohmann::ordered_json addresses = {{"ews", ews.url() + "/EWS/Exchange.asmx"},
                                            {"identity", login.url()},
                                            {"graph", graph.url() + "/v1.0"},
                                            {"model", model.url() + "/v1"},
                                            {"ca", server::ca_file()},
                                            {"address", box.address},
                                            {"password", options.filling.password},
                                            {"files", files.url()},
                                            {"relay", relay.url()},
                                            {"relay_key", server::relay_key},
                                            {"customers", customers.url() + "/api"},
                                            {"customers_key", server::customers_key},
                                            {"documents_key", server::documents_key},
                                            {"documents", documents.url() + "/mcp"}};
  std::cout << addresses.dump() << std::endl;
  wait_for_end(signals);
}
