#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"

// The program's HTTP client. Calls block; another thread can end them through the stop token at any time,
// and so does the end of the program.
namespace base::http {

using Headers = std::vector<std::pair<std::string, std::string>>;

struct Limits {
  std::chrono::milliseconds connect{10'000};
  std::chrono::milliseconds total{0};  // whole exchange; 0 = none
  std::chrono::milliseconds idle{0};   // between two pieces of the answer, and until its first; 0 = none
  uint64_t idle_bytes = 1;             // fewer than these within `idle` count as silence, in either direction
  bool idle_in_body = false;           // the silence before the answer's headers doesn't count
  uint64_t max_body = 256ull << 20;    // more ends the exchange with too_large
};

struct Request {
  std::string method = "GET";
  std::string url;  // http or https
  Headers headers;
  std::string body;
  Limits limits;
  // Redirects to follow; with 0 they are answers like any other. Another origin gets neither credentials nor
  // cookies nor a body, and https never leads to http.
  int max_redirects = 0;
  // For POST and PATCH that change nothing: they may be sent again when a kept connection turns out to be
  // dead, as GET, HEAD, OPTIONS, PUT and DELETE are. Others then fail, because the server may have acted.
  bool repeatable = false;
  std::optional<std::pair<std::string, std::string>> login;  // user, password
  // How they are shown. All but `basic` take several round trips, of which on_headers sees each.
  enum class SignIn { basic, ntlm, negotiate } sign_in = SignIn::basic;

  // When set, gets the pieces of a successful (2xx) body as they arrive instead of Response::body.
  // Answering false ends the exchange, which then succeeds with what came so far.
  std::function<bool(std::string_view piece)> on_data;
  // Called once when the answer's headers are there, before the first piece; not for redirects that are
  // followed.
  std::function<void(int status, const Headers&)> on_headers;
};

// A date as headers write it, in epoch milliseconds.
std::optional<int64_t> parse_date(std::string_view text);

struct Response {
  int status = 0;
  Headers headers;
  std::string body;
  std::string url;  // the last address after redirects

  std::optional<int64_t> date() const;  // when the server sent it, in epoch milliseconds

  bool ok() const { return status >= 200 && status < 300; }
  std::optional<std::string_view> header(std::string_view name) const;  // first one, whatever the case
};

struct Error {
  // `files`: too many are open for another connection.
  enum class Kind { url, resolve, connect, tls, timeout, cancelled, too_large, redirects, network, files };
  Kind kind;
  std::string text;                      // English, never holds credentials or the query
  std::chrono::milliseconds elapsed{0};  // for timeout: the limit that was reached
};

std::string own_name();  // with the version, as servers hear it

struct Options {
  std::string user_agent = own_name();
  std::vector<std::string> ca_files;  // trusted besides the system's
  // Told after each attempt over TLS, on the calling thread, whether the host's certificate is out of date by
  // this computer's clock.
  std::function<void(const std::string& host, bool out_of_date)> on_certificate{};
};

// Keeps connections open between calls. Any number of threads may call at the same time.
class Client {
public:
  explicit Client(Options options = {});
  ~Client();
  Client(const Client&) = delete;
  Client& operator=(const Client&) = delete;

  base::Result<Response, Error> send(const Request& request, const std::stop_token& stop = {}) const;

private:
  struct State;
  std::unique_ptr<State> state_;
};

struct Url {
  std::string scheme, user, password, host, path, query, fragment;  // scheme and host in lower case
  uint16_t port = 0;                                                // the scheme's own when none is given
  std::string origin() const;
};
std::optional<Url> parse_url(std::string_view text);

// The status as people read it, "404 Not Found".
std::string status_text(int status);

}  // namespace base::http
