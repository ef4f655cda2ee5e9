#include "server/http.h"

#include <poll.h>
#include <zlib.h>

#include <atomic>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/ssl.hpp>
#include <condition_variable>
#include <ctime>
#include <list>
#include <mutex>
#include <nlohmann/json.hpp>
#include <thread>

#include "server/text.h"
#include "server/vanish.h"
#include "server/zertifikat.h"

namespace server {

namespace net = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
using boost::system::error_code;
using net::ip::tcp;
using nlohmann::json;

namespace {

constexpr uint64_t largest_request = 400u << 20;

std::string find_header(const Headers& headers, std::string_view name) {
  for (const auto& [key, value] : headers)
    if (lower(key) == lower(name)) return value;
  return "";
}

// Ids look a little different in addresses and in each protocol.
std::string plain(std::string text) {
  std::erase_if(text, [](char c) { return c == '=' || c == '+' || c == '/' || c == '-' || c == '_'; });
  return text;
}

Request read_request(const http::request<http::string_body>& from, bool tls) {
  Request request;
  request.method = std::string(from.method_string());
  request.target = std::string(from.target());
  request.body = from.body();
  for (const auto& field : from)
    request.headers.emplace_back(std::string(field.name_string()), std::string(field.value()));
  request.origin = (tls ? "https://" : "http://") + request.header("Host");
  const size_t question = request.target.find('?');
  request.path = percent_decoded(std::string_view(request.target).substr(0, question), false);
  if (question != std::string::npos) request.query = form_decoded(request.target.substr(question + 1));
  return request;
}

std::string gzip(const std::string& text) {
  z_stream stream{};
  deflateInit2(&stream, Z_BEST_SPEED, Z_DEFLATED, 15 + 16, 8, Z_DEFAULT_STRATEGY);
  std::string out(deflateBound(&stream, text.size()), '\0');
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
  stream.avail_in = text.size();
  stream.next_out = reinterpret_cast<Bytef*>(out.data());
  stream.avail_out = out.size();
  deflate(&stream, Z_FINISH);
  out.resize(stream.total_out);
  deflateEnd(&stream);
  return out;
}

constexpr std::pair<std::string_view, Fault::Kind> fault_names[] = {
    {"delay", Fault::Kind::delay},     {"refuse", Fault::Kind::refuse},
    {"fail", Fault::Kind::fail},       {"lose", Fault::Kind::lose},
    {"hang_up", Fault::Kind::hang_up}, {"cut", Fault::Kind::cut},
    {"dribble", Fault::Kind::dribble}, {"substitute", Fault::Kind::substitute},
    {"flood", Fault::Kind::flood}};

}  // namespace

std::string Request::header(std::string_view name) const {
  return find_header(headers, name);
}
std::string Request::parameter(std::string_view name) const {
  for (const auto& [key, value] : query)
    if (key == name) return value;
  return "";
}

struct HttpServer::Inner {
  struct Connection {
    static uint64_t next() {
      static std::atomic<uint64_t> last = 0;
      return ++last;
    }
    int socket = -1;
    const uint64_t number = next();
    std::atomic<bool> done = false;
    std::atomic<bool> acted = false;  // on its last request, whose answer may take for ever
    std::atomic<bool> gone = false;   // nothing arrives at the other end any more
    std::thread thread;
  };

  std::shared_ptr<Service> service;
  const bool tls;
  net::io_context io;
  net::ssl::context tls_context{net::ssl::context::tls_server},
      expired_context{net::ssl::context::tls_server};
  std::atomic<bool> expired = false;
  tcp::acceptor acceptor{io};

  mutable std::mutex mutex;
  std::condition_variable stopped;
  bool stopping = false;
  std::list<Connection> connections;
  std::vector<Fault> faults;
  std::vector<LogEntry> entries;
  std::thread accepting;
  std::atomic<int64_t> time_ahead = 0;  // seconds

  static void prepare(net::ssl::context& context, const std::string& certificate) {
    context.use_certificate_chain(net::buffer(certificate));
    context.use_private_key(net::buffer(authority().key_pem), net::ssl::context::pem);
  }

  Inner(std::shared_ptr<Service> s, bool with_tls, unsigned short port)
      : service(std::move(s)), tls(with_tls) {
    if (tls) {
      prepare(tls_context, authority().certificate_pem);
      prepare(expired_context, authority().expired_pem);
    }
    const tcp::endpoint address(net::ip::address_v4::loopback(), port);
    acceptor.open(address.protocol());
    acceptor.set_option(tcp::acceptor::reuse_address(true));
    acceptor.bind(address);
    acceptor.listen();
    accepting = std::thread([this] { accept(); });
  }

  ~Inner() {
    {
      std::lock_guard guard(mutex);
      stopping = true;
      for (Connection& connection : connections)
        if (!connection.done) ::shutdown(connection.socket, SHUT_RDWR);
    }
    stopped.notify_all();
    ::shutdown(acceptor.native_handle(), SHUT_RDWR);  // wakes accept()
    accepting.join();
    for (Connection& connection : connections) connection.thread.join();
  }

  void accept() {
    while (true) {
      tcp::socket socket(io);
      error_code error;
      acceptor.wait(tcp::acceptor::wait_read, error);
      std::lock_guard guard(mutex);  // also while accepting: settle() must not miss who has just come in
      if (stopping) return;
      if (!error) acceptor.accept(socket, error);
      if (error) continue;
      socket.set_option(tcp::no_delay(true), error);
      connections.remove_if([](Connection& old) {
        if (old.done) old.thread.join();
        return old.done.load();
      });
      Connection& connection = connections.emplace_back();
      connection.socket = socket.native_handle();
      connection.thread = std::thread([this, &connection, socket = std::move(socket)]() mutable {
        talk(connection, socket);
        // The number of the socket must not be given away while the destructor could still shut it down.
        std::lock_guard guard(mutex);
        connection.done = true;
        error_code ignored;
        socket.close(ignored);
      });
    }
  }

  void talk(Connection& connection, tcp::socket& socket) {
    if (!tls) return serve(connection, socket);
    net::ssl::stream<tcp::socket&> stream(socket, expired ? expired_context : tls_context);
    error_code error;
    stream.handshake(net::ssl::stream_base::server, error);
    if (error) return;
    serve(connection, stream);
    ::shutdown(connection.socket, SHUT_WR);
  }

  std::string date() const {
    const time_t seconds = std::time(nullptr) + time_ahead;
    char text[40];
    std::tm parts{};
    std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", gmtime_r(&seconds, &parts));
    return text;
  }
  void set_time(int64_t ms) { time_ahead = ms / 1000 - std::time(nullptr); }

  void settle() {
    const auto busy = [&] {
      std::lock_guard guard(mutex);
      pollfd waiting{.fd = acceptor.native_handle(), .events = POLLIN, .revents = 0};
      if (poll(&waiting, 1, 0) > 0) return true;
      return !std::ranges::all_of(connections,
                                  [](const Connection& each) { return each.done || each.acted; });
    };
    while (busy()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

  void vanish(uint64_t except = 0) {
    std::lock_guard guard(mutex);
    for (Connection& connection : connections) {
      if (connection.done || connection.number == except) continue;
      connection.gone = true;
      server::vanish(connection.socket);
    }
  }

  // False when the server stops.
  bool pause(std::chrono::milliseconds time) {
    std::unique_lock lock(mutex);
    return !stopped.wait_for(lock, time, [this] { return stopping; });
  }

  std::optional<Fault> strike(const std::string& operation, const Request& request) {
    std::lock_guard guard(mutex);
    for (auto fault = faults.begin(); fault != faults.end(); ++fault) {
      if (!operation.contains(fault->match) && !request.target.contains(fault->match)) continue;
      if (!fault->about.empty() && !plain(request.path + " " + request.body).contains(plain(fault->about)))
        continue;
      if (fault->skip > 0) {
        --fault->skip;
        continue;
      }
      Fault struck = *fault;
      if (fault->times > 0 && --fault->times == 0) faults.erase(fault);
      return struck;
    }
    return std::nullopt;
  }

  template <class Socket>
  struct Chunks : Stream {
    Inner& inner;
    Socket& socket;
    Connection& connection;
    bool good = true;
    Chunks(Inner& i, Socket& s, Connection& c) : inner(i), socket(s), connection(c) {}
    bool write(std::string_view piece) override {
      if (!open()) return false;
      if (connection.gone) return true;
      error_code error;
      net::write(socket, http::make_chunk(net::buffer(piece.data(), piece.size())), error);
      return good = !error;
    }
    bool open() override {
      pollfd state{.fd = connection.socket, .events = POLLRDHUP, .revents = 0};
      if (poll(&state, 1, 0) > 0) good = false;
      std::lock_guard guard(inner.mutex);
      return good && !inner.stopping;
    }
    bool pause(std::chrono::milliseconds time) override { return inner.pause(time); }
  };

  template <class Socket>
  void serve(Connection& connection, Socket& socket) {
    beast::flat_buffer buffer;
    error_code error;
    while (true) {
      http::request_parser<http::string_body> parser;
      parser.body_limit(largest_request);
      http::read_header(socket, buffer, parser, error);
      if (error) return;
      if (beast::iequals(parser.get()[http::field::expect], "100-continue")) {
        http::write(socket, http::response<http::empty_body>(http::status::continue_, 11), error);
        if (error) return;
      }
      http::read(socket, buffer, parser, error);
      if (error) return;
      const bool keep = parser.get().keep_alive();
      Request request = read_request(parser.get(), tls);
      request.connection = connection.number;
      if (!handle(connection, socket, request, keep)) return;
      if (!keep) return;
    }
  }

  // False: the connection ends.
  template <class Socket>
  bool handle(Connection& connection, Socket& socket, const Request& request, bool keep) {
    if (request.path.starts_with("/_control/"))
      return send(connection, socket, request, control(request), keep, std::nullopt);

    const std::string operation = service->operation(request);
    size_t entry;
    {
      std::lock_guard guard(mutex);
      entry = entries.size();
      entries.push_back({request.method, request.target, operation, request.body, request.headers, 0});
    }
    const std::optional<Fault> fault = strike(operation, request);
    using Kind = Fault::Kind;
    if (fault && fault->before) fault->before();
    if (fault && fault->kind == Kind::hang_up) return leave(connection, *fault);
    if (fault && fault->kind == Kind::delay && !pause(fault->duration)) return false;

    Response response;
    if (fault && fault->kind == Kind::substitute) {
      response = {.status = fault->status, .headers = {}, .body = fault->body, .stream = {}};
    } else if (!fault || fault->kind != Kind::refuse) {
      try {
        response = service->answer(request);
      } catch (const std::exception& exception) {
        response = {.status = 500, .headers = {}, .body = exception.what(), .stream = {}};
      }
    }
    if (fault && (fault->kind == Kind::refuse || fault->kind == Kind::fail)) {
      response = service->refusal(fault->status);
      if (fault->status == 429 || fault->status == 503)
        response.headers.emplace_back("Retry-After", std::to_string(fault->retry_after));
    }
    connection.acted =
        fault && (fault->kind == Kind::lose || fault->kind == Kind::cut || fault->kind == Kind::dribble);
    if (fault && fault->kind == Kind::lose) return leave(connection, *fault);
    {
      std::lock_guard guard(mutex);
      if (entry < entries.size()) entries[entry].status = response.status;
    }
    return send(connection, socket, request, std::move(response), keep, fault);
  }

  // Answers false: there is no going on.
  bool leave(Connection& connection, const Fault& fault) {
    if (fault.silent) server::vanish(connection.socket);
    return fault.silent ? stay_silent(connection) : false;
  }
  bool stay_silent(Connection& connection) {
    connection.acted = true;
    pause(std::chrono::hours(1));  // closing would be a word
    return false;
  }

  template <class Socket>
  bool send(Connection& connection, Socket& socket, const Request& request, Response response, bool keep,
            const std::optional<Fault>& fault) {
    if (connection.gone) return stay_silent(connection);
    http::response<http::string_body> out(http::int_to_status(response.status), 11);
    out.result(static_cast<unsigned>(response.status));
    for (const auto& [name, value] : response.headers) out.insert(name, value);
    out.set(http::field::date, date());
    out.keep_alive(keep);
    error_code error;

    if (response.stream) {
      http::response<http::empty_body> head(std::move(out.base()));
      head.chunked(true);
      http::response_serializer<http::empty_body> serializer(head);
      http::write_header(socket, serializer, error);
      if (error) return false;
      Chunks<Socket> chunks(*this, socket, connection);
      response.stream(chunks);
      if (connection.gone) return stay_silent(connection);
      if (!chunks.open()) return false;
      net::write(socket, http::make_chunk_last(), error);
      return !error;
    }

    if (fault && fault->kind == Fault::Kind::flood) {
      http::response<http::empty_body> head(std::move(out.base()));
      head.chunked(true);
      http::response_serializer<http::empty_body> serializer(head);
      http::write_header(socket, serializer, error);
      Chunks<Socket> chunks(*this, socket, connection);
      const std::string piece(1 << 20, ' ');
      while (chunks.write(piece)) {
      }
      return false;
    }

    if (response.body.size() > 1400 && request.header("Accept-Encoding").find("gzip") != std::string::npos) {
      out.body() = gzip(response.body);
      out.set(http::field::content_encoding, "gzip");
    } else {
      out.body() = std::move(response.body);
    }
    if (response.status != 204 && response.status != 304) out.prepare_payload();

    using Kind = Fault::Kind;
    if (fault && (fault->kind == Kind::cut || fault->kind == Kind::dribble)) {
      const std::string body = std::move(out.body());
      http::response<http::empty_body> head(std::move(out.base()));
      http::response_serializer<http::empty_body> serializer(head);
      http::write_header(socket, serializer, error);
      if (fault->kind == Kind::cut) {
        net::write(socket, net::buffer(body.data(), body.size() / 2), error);
        return leave(connection, *fault);
      }
      const auto gap = fault->duration.count() ? fault->duration : std::chrono::minutes(1);
      for (size_t i = 0; i < body.size() && !error; ++i) {
        net::write(socket, net::buffer(&body[i], 1), error);
        if (!pause(gap)) return false;
      }
      return !error;
    }
    http::write(socket, out, error);
    return !error;
  }

  Response control(const Request& request) try {
    const auto reply = [](const json& value) {
      return Response{200,
                      {{"Content-Type", "application/json"}},
                      value.dump(-1, ' ', false, json::error_handler_t::replace),
                      {}};
    };
    if (request.path == "/_control/faults" && request.method == "DELETE") {
      std::lock_guard guard(mutex);
      faults.clear();
      return reply(json::object());
    }
    if (request.path == "/_control/faults" && request.method == "POST") {
      const json from = json::parse(request.body);
      Fault fault;
      bool known = false;
      for (const auto& [name, kind] : fault_names)
        if (from.at("kind") == name) fault.kind = kind, known = true;
      if (!known) return {400, {}, "unknown kind of fault", {}};
      fault.match = from.value("match", "");
      fault.about = from.value("about", "");
      fault.status = from.value("status", fault.status);
      fault.body = from.value("body", "");
      fault.duration = std::chrono::milliseconds(from.value("duration_ms", 0));
      fault.skip = from.value("skip", 0);
      fault.times = from.value("times", 1);
      fault.retry_after = from.value("retry_after", 1);
      fault.silent = from.value("silent", false);
      std::lock_guard guard(mutex);
      faults.push_back(fault);
      return reply(json::object());
    }
    if (request.path == "/_control/vanish") {
      vanish(request.connection);
      return reply(json::object());
    }
    if (request.path == "/_control/time") {
      set_time(json::parse(request.body).at("ms"));
      return reply(json::object());
    }
    if (request.path == "/_control/log") {
      json list = json::array();
      std::lock_guard guard(mutex);
      for (const LogEntry& entry : entries)
        list.push_back({{"method", entry.method},
                        {"target", entry.target},
                        {"operation", entry.operation},
                        {"body", entry.body},
                        {"status", entry.status}});
      return reply(list);
    }
    if (auto response = service->control(request)) return std::move(*response);
    return {404, {}, "no such control", {}};
  } catch (const json::exception& error) {
    return {400, {}, error.what(), {}};
  }
};

HttpServer::HttpServer(std::shared_ptr<Service> service, bool tls, unsigned short port)
    : inner_(std::make_unique<Inner>(std::move(service), tls, port)) {}
HttpServer::~HttpServer() = default;
void HttpServer::expire(bool expired) {
  inner_->expired = expired;
}

unsigned short HttpServer::port() const {
  return inner_->acceptor.local_endpoint().port();
}

std::string HttpServer::url() const {
  return (inner_->tls ? "https://localhost:" : "http://127.0.0.1:") + std::to_string(port());
}

void HttpServer::fault(Fault fault) {
  std::lock_guard guard(inner_->mutex);
  inner_->faults.push_back(std::move(fault));
}
void HttpServer::clear_faults() {
  std::lock_guard guard(inner_->mutex);
  inner_->faults.clear();
}
void HttpServer::vanish() {
  inner_->vanish();
}
void HttpServer::settle() {
  inner_->settle();
}
void HttpServer::set_time(int64_t ms) {
  inner_->set_time(ms);
}
std::vector<LogEntry> HttpServer::log() const {
  std::lock_guard guard(inner_->mutex);
  return inner_->entries;
}
size_t HttpServer::count(std::string_view operation) const {
  std::lock_guard guard(inner_->mutex);
  return std::ranges::count(inner_->entries, operation, &LogEntry::operation);
}
void HttpServer::clear_log() {
  std::lock_guard guard(inner_->mutex);
  inner_->entries.clear();
}

}  // namespace server
