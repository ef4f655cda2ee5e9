#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>

namespace tamrek_mcp {

// The open sessions. One that ends, in whatever way, stops the requests that still run in it.
class Sitzungen {
public:
  using Uhr = std::function<std::chrono::steady_clock::time_point()>;
  explicit Sitzungen(Uhr uhr) : uhr_(std::move(uhr)) {}

  struct Sitzung {
    std::string version;  // of the protocol
    std::string agent;    // its name
    std::chrono::steady_clock::time_point zuletzt;
    bool bereit = false;                               // the agent has said that it is
    std::set<std::string> vergebene;                   // ids of all requests so far
    std::map<std::string, std::stop_source> laufende;  // … and of those that are being answered

    Sitzung(std::string v, std::string a, std::chrono::steady_clock::time_point z)
        : version(std::move(v)), agent(std::move(a)), zuletzt(z) {}
    Sitzung(Sitzung&&) = default;
    ~Sitzung() {
      for (auto& [id, aufruf] : laufende) aufruf.request_stop();
    }
    // None when the id was used before, or when there have been too many.
    std::optional<std::stop_token> beginnen(const std::string& id);
  };

  std::optional<std::string> eroeffnen(std::string version,
                                       std::string agent);  // its id; none when too many are open
  bool beenden(const std::string& kennung);
  void alle_beenden();
  void fertig(const std::string& kennung, const std::string& anfrage);

  // The answer of the function, which gets a null pointer when there is no such session. It must not wait.
  template <class F>
  auto in(const std::string& kennung, F&& tun) {
    const std::lock_guard sperre(mutex_);
    vergessen();
    const auto gefunden = offene_.find(kennung);
    Sitzung* sitzung = gefunden == offene_.end() ? nullptr : &gefunden->second;
    return tun(sitzung);
  }

private:
  void vergessen();  // those that nobody has used for half an hour
  // Most agents end without a word, and would keep out the next ones. Ends the session that has been quiet
  // the longest, if it has been so for a minute and waits for no answer.
  bool platz_machen();

  const Uhr uhr_;
  std::mutex mutex_;
  std::map<std::string, Sitzung> offene_;
};

}  // namespace tamrek_mcp
