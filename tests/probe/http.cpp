#include "probe/http.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <string>

namespace probe {
namespace {

// A browser sends through several connections at once, while a window's calls arrive in their order. So a
// page may number them, as in "Folge: SEITE 12".
class Folge {
public:
  void senden(const std::string& nummer, const std::function<void()>& sende) {
    const size_t trennung = nummer.find(' ');
    if (trennung == std::string::npos) return sende();
    const int diese = std::atoi(nummer.c_str() + trennung);
    std::unique_lock sperre(mutex_);
    int& zuletzt = zuletzt_[nummer.substr(0, trennung)];
    // One that a test has kept for itself never comes.
    weiter_.wait_for(sperre, std::chrono::milliseconds(300), [&] { return zuletzt >= diese - 1; });
    sende();
    zuletzt = std::max(zuletzt, diese);
    weiter_.notify_all();
  }

private:
  std::mutex mutex_;
  std::condition_variable weiter_;
  std::map<std::string, int> zuletzt_;  // by page
};

class Seiten : public server::Service {
public:
  explicit Seiten(OhneBildschirm& bildschirm) : bildschirm_(bildschirm) {}

  server::Response answer(const server::Request& request) override {
    fenster::Anfrage anfrage{.methode = request.method,
                             .pfad = request.path == "/" ? "/index.html" : request.path,
                             .query = "",
                             .kopf = request.headers,
                             .koerper = request.body,
                             .fenster = request.parameter("window")};
    if (anfrage.fenster.empty()) anfrage.fenster = fenster::hauptfenster;
    std::string schema = "tamrek";
    const std::string host = request.header("Host");
    // A plugin's pages have a host of their own, which browsers keep apart as the window does schemes.
    const size_t plugin = host.find(".localhost:");
    if (plugin != std::string::npos) schema = host.substr(0, plugin);
    constexpr std::string_view aufruf = "/aufruf";
    if (schema == "tamrek" && request.path.starts_with(std::string(aufruf) + "/")) {
      schema = "aufruf";
      anfrage.pfad.erase(0, aufruf.size());
    }
    // Here the pages have addresses of this server as their origins.
    for (auto& [name, wert] : anfrage.kopf)
      if ((name == "Origin" || name == "origin") && wert == "http://" + host)
        wert = (schema == "aufruf" ? "tamrek" : schema) + "://localhost";
    std::promise<fenster::Antwort> fertig;
    folge_.senden(request.header("Folge"), [&] {
      bildschirm_.anfragen(
          schema, std::move(anfrage),
          fenster::Antworter([&fertig](fenster::Antwort antwort) { fertig.set_value(std::move(antwort)); }));
    });
    fenster::Antwort antwort = fertig.get_future().get();
    constexpr std::string_view ohne_port = "http://*.localhost ";
    for (auto& [_, wert] : antwort.kopf)
      if (const size_t stelle = wert.find(ohne_port); stelle != std::string::npos)
        wert.replace(stelle, ohne_port.size(), "http://*.localhost:* ");
    server::Response response{antwort.status, std::move(antwort.kopf), std::move(antwort.koerper), nullptr};
    if (antwort.strom) {
      // The content comes in chunks here, which have no length in front.
      std::erase_if(response.headers, [](const auto& zeile) { return zeile.first == "Content-Length"; });
      response.stream = [strom = std::move(antwort.strom)](server::Stream& stream) {
        struct Weiter : base::Sink {
          explicit Weiter(server::Stream& s) : stream(s) {}
          bool write(std::string_view stueck) override { return stream.write(stueck); }
          bool open() override { return stream.open(); }
          server::Stream& stream;
        } weiter(stream);
        strom(weiter);
      };
    }
    return response;
  }

private:
  OhneBildschirm& bildschirm_;
  Folge folge_;
};

}  // namespace

std::unique_ptr<server::HttpServer> http_server(OhneBildschirm& bildschirm, unsigned short port) {
  return std::make_unique<server::HttpServer>(std::make_shared<Seiten>(bildschirm), false, port);
}

}  // namespace probe
