#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/grund.h"
#include "base/http.h"
#include "base/result.h"

// How requests reach an Exchange server.
namespace tamrek_ews {

struct Antwort {
  int status = 0;
  std::string koerper;
  std::optional<uint32_t> wartezeit = {};  // seconds until the server wants to be asked again
};

struct TransportFehler {
  enum class Art { Netz, Anmeldung } art = Art::Netz;
  std::string ursache;
  base::Grund grund = {};  // where it isn't the usual one of its kind

  std::string text() const;  // the German sentence with the cause
};

// Shared by the backends of one sign-in. Any number of threads may call at the same time.
class Uebergang {
public:
  virtual ~Uebergang() = default;

  // Every status is an answer, 401 included.
  virtual base::Result<Antwort, TransportFehler> rufen(std::string xml, std::stop_token stop = {}) = 0;

  virtual std::optional<int64_t> serverzeit() const { return std::nullopt; }

  virtual bool kann_strom() const { return false; }
  // Gives each piece of a 200 body to `teil`, which ends the reading with false; the result is the status.
  virtual base::Result<int, TransportFehler> strom(std::string xml,
                                                   std::function<bool(std::string_view)> teil,
                                                   std::stop_token stop);
};

class HttpUebergang final : public Uebergang {
public:
  struct Einstellungen {
    base::http::Options netz{};                       // its user agent is ours
    std::chrono::milliseconds stille{60'000};         // without progress in either direction
    std::chrono::milliseconds strom_stille{120'000};  // the same for strom()
  };

  // Makes no request and cannot fail; an unusable address or an empty password shows at the first call.
  static std::shared_ptr<HttpUebergang> neu(std::string url, std::string benutzer, std::string kennwort,
                                            Einstellungen einstellungen);
  static std::shared_ptr<HttpUebergang> neu(std::string url, std::string benutzer, std::string kennwort);

  ~HttpUebergang() override;
  base::Result<Antwort, TransportFehler> rufen(std::string xml, std::stop_token stop = {}) override;
  std::optional<int64_t> serverzeit() const override;
  bool kann_strom() const override { return true; }
  base::Result<int, TransportFehler> strom(std::string xml, std::function<bool(std::string_view)> teil,
                                           std::stop_token stop) override;

private:
  struct Zustand;
  explicit HttpUebergang(std::unique_ptr<Zustand> zustand);
  std::unique_ptr<Zustand> zustand_;
};

}  // namespace tamrek_ews
