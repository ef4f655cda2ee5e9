#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/http.h"
#include "base/result.h"
#include "base/stream.h"

// The program's HTTP server, for browsers and programs on the same machine. It listens on 127.0.0.1 only.
// Who may ask for what is the handler's business: every program of every user here can reach the port.
namespace base::http {

class Server {
public:
  struct Request {
    std::string method;  // as sent
    std::string target;  // as sent, percent-encoded, with the query
    Headers headers;     // in the order of arrival, repeated ones several times
    std::string body;
    std::stop_token stop;  // the server ends and waits no longer for the answer
    std::function<bool()> connected = [] { return true; };  // whether the peer still waits for it

    size_t count(std::string_view name) const;                            // whatever the case
    std::optional<std::string_view> header(std::string_view name) const;  // the first one
  };

  struct Response {
    int status = 200;
    std::string reason = "";  // "" gives the status's usual words
    Headers headers = {};     // sent in this order; Content-Length and Connection are added
    std::string body = "";
    // When set, the content instead of `body`, of this length; without one it goes in chunks.
    Stream stream = nullptr;
    std::optional<uint64_t> length = std::nullopt;
  };
  // Called on a thread of its own for each connection. No answer closes the connection without a word.
  using Handler = std::function<std::optional<Response>(const Request& request)>;

  struct Options {
    uint16_t port = 0;        // 0: the system chooses one
    size_t connections = 16;  // at the same time
    // One more is closed at once, or takes the place of the one that has kept us waiting the longest.
    enum class Full { refuse, replace_waiting } full = Full::refuse;
    size_t max_head = 16 * 1024;              // more is answered with 431
    uint64_t max_body = 0;                    // more is answered with 413
    std::chrono::milliseconds read{10'000};   // for a whole head, and for a whole body
    std::chrono::milliseconds write{60'000};  // without any progress
    std::chrono::milliseconds keep{0};        // for the next request on the connection; 0: one request each
    // What 400, 413 and 431 look like; without it they have no body.
    std::function<Response(int status)> refusal = nullptr;
  };

  // The error is the operating system's text.
  static base::Result<Server> start(Options options, Handler handler);
  Server(Server&&) noexcept;
  Server& operator=(Server&&) noexcept;
  ~Server();  // stops with a second of patience

  uint16_t port() const;

  // Accepts nothing new, lets go of everybody who has no request under way, and waits this long for the
  // answers that are being made. Then it breaks off the connections and tells the handlers by their stop
  // token; returns when the last one has ended.
  void stop(std::chrono::milliseconds patience);

private:
  struct State;
  explicit Server(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

// A file, or the part of it that the value of a Range header names: 200 or 206, never 416.
Server::Response file_response(OpenFile file, std::string_view type, std::string_view range);

}  // namespace base::http
