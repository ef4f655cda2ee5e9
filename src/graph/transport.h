#pragma once

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "auth/tokenquelle.h"
#include "base/http.h"
#include "base/json.h"
#include "core/fehler.h"
#include "core/serveruhr.h"

namespace tamrek_graph {

// How the service is to call everything: by ids that stay when it is moved, and when a draft is sent.
inline constexpr std::string_view bleibende_ids = "IdType=\"ImmutableId\"";

struct Anfrage {
  std::string methode = "GET";
  // A path below the base address, one in the version "/beta/", or a whole address as the service hands them
  // out.
  std::string ziel;
  std::string_view wunsch = {};  // a further preference about the answer, such as the size of its pages
  base::http::Headers koepfe;
  std::string koerper;
  bool mit_token = true;   // addresses for uploads carry their own permission and refuse any other
  bool roh = false;        // the answer is a file, not JSON
  bool liest_nur = false;  // a POST that changes nothing
};

struct Antwort {
  int status = 0;
  base::Json koerper;                      // null when the body was empty
  std::optional<uint64_t> wartezeit = {};  // seconds until the service wants to be asked again
  std::string datei = {};                  // for a successful raw request

  std::string meldung() const;  // the service's own error text, else "HTTP 503"
};

// Ids come from windows, plugins and models. One that is empty, "." or ".." is no name in an address: the
// request would be about something else.
bool hat_namen_ueberall(std::string_view pfad);

// One request, one answer, with a valid access token each time: one that the service refuses is renewed and
// the request repeated, once. Apart from that judges no status and retries nothing.
class Transport {
public:
  explicit Transport(std::shared_ptr<tamrek_auth::TokenQuelle> token,
                     std::string basis = "https://graph.microsoft.com/v1.0",
                     base::http::Options options = {});

  std::optional<int64_t> serverzeit() const { return uhr_.jetzt(); }
  tamrek_core::Result<Antwort> anfrage(Anfrage anfrage, std::stop_token stop = {}) const;

private:
  std::shared_ptr<tamrek_auth::TokenQuelle> token_;
  std::string basis_;
  base::http::Client client_;
  mutable tamrek_core::Serveruhr uhr_;
};

}  // namespace tamrek_graph
