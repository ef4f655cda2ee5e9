#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace server {

using Headers = std::vector<std::pair<std::string, std::string>>;

struct Request {
  std::string method;
  std::string origin;  // scheme, host and port that the client used
  std::string target;  // as sent
  std::string path;    // percent-decoded, without the query
  Headers query;       // decoded
  Headers headers;
  std::string body;
  uint64_t connection = 0;  // some ways to sign in hold for one connection

  std::string header(std::string_view name) const;  // any letter case; "" when missing
  std::string parameter(std::string_view name) const;
};

// The open end of an answer that is sent piece by piece.
class Stream {
public:
  virtual ~Stream() = default;
  virtual bool write(std::string_view piece) = 0;  // false: the peer is gone or the server stops
  virtual bool open() = 0;
  virtual bool pause(std::chrono::milliseconds time) = 0;  // false: the server stops
};

struct Response {
  int status = 200;
  Headers headers;
  std::string body;
  std::function<void(Stream&)> stream;  // when set, the body comes from here, chunked
};

// What a simulated service answers; called from many threads at once.
class Service {
public:
  virtual ~Service() = default;
  virtual Response answer(const Request& request) = 0;
  // The name that faults and the log know this request by ("SyncFolderItems", "GET /me/messages").
  virtual std::string operation(const Request& request) { return request.method + " " + request.path; }
  // A refusal in the form that this service gives it.
  virtual Response refusal(int status) { return {.status = status, .headers = {}, .body = {}, .stream = {}}; }
  // Requests below /_control; none: no such control.
  virtual std::optional<Response> control(const Request&) { return std::nullopt; }
};

// Misbehaviour on request. It strikes requests whose operation or target contains `match`, and that speak of
// `about`, for instance an id, in their path or body.
struct Fault {
  enum class Kind {
    delay,       // answers after `duration`
    refuse,      // answers with `status` without acting; 429 and 503 carry Retry-After
    fail,        // acts, then answers with `status`
    lose,        // acts, then closes the connection without an answer
    hang_up,     // closes the connection without acting
    cut,         // acts, then sends half of the body and closes
    dribble,     // acts, then sends one byte every `duration` (a minute by default)
    substitute,  // answers with `status` and `body` without acting
    flood        // answers without an end
  };
  Kind kind = Kind::refuse;
  std::string match;
  std::string about;
  int status = 503;
  std::string body;
  std::chrono::milliseconds duration{0};
  int skip = 0;         // matching requests that pass before the first one struck
  int times = 1;        // requests struck; negative: all from then on
  int retry_after = 1;  // seconds
  // lose, hang_up and cut: the connection stays, but nobody is at its other end any more.
  bool silent = false;
  std::function<void()> before = {};  // what somebody else does at that moment
};

struct LogEntry {
  std::string method, target, operation, body;
  Headers headers;
  int status = 0;  // 0: not answered (yet)
};

// An HTTP/1.1 server on loopback, one thread a connection. Faults, the log and the time can also be
// reached over HTTP: POST and DELETE /_control/faults, GET /_control/log, POST /_control/time {"ms"},
// POST /_control/vanish.
class HttpServer {
public:
  // Port 0: chosen by the system. With `tls` the certificate comes from authority() (see zertifikat.h).
  HttpServer(std::shared_ptr<Service> service, bool tls, unsigned short port = 0);
  ~HttpServer();  // ends all connections
  HttpServer(const HttpServer&) = delete;

  void expire(bool expired);  // new connections get a certificate that is out of date, as by a wrong clock

  unsigned short port() const;
  std::string url() const;  // "https://localhost:1234", without a final slash

  void fault(Fault fault);
  void clear_faults();
  // All connections die without a word, as when the client gets into another network. New ones are served.
  void vanish();
  void set_time(int64_t ms);  // what the server takes for the time when it answers; first the computer's
  std::vector<LogEntry> log() const;
  size_t count(std::string_view operation) const;  // logged requests of exactly this operation
  void clear_log();
  void settle();  // once all clients have gone: waits until what they asked for is carried out

private:
  struct Inner;
  std::unique_ptr<Inner> inner_;
};

}  // namespace server
