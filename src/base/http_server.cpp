#include "base/http_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <cerrno>
#include <charconv>
#include <condition_variable>
#include <list>
#include <mutex>
#include <new>
#include <utility>

#include "base/leistung.h"
#include "base/pool.h"
#include "base/result.h"
#include "base/systemfehler.h"
#include "base/try.h"
#include "base/unicode.h"

namespace base::http {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace bhttp = beast::http;
using std::chrono::milliseconds;

std::string reason_of(const Server::Response& response) {
  if (!response.reason.empty()) return response.reason;
  const auto usual = bhttp::obsolete_reason(bhttp::int_to_status(static_cast<unsigned>(response.status)));
  return {usual.data(), usual.size()};
}

bool has_no_content(int status) {
  return status < 200 || status == 204 || status == 304;
}

// A value that a handler took from elsewhere must not begin a header of its own.
void add_header(std::string& head, std::string_view name, std::string_view value) {
  head.append(name).append(": ");
  std::ranges::copy_if(value, std::back_inserter(head),
                       [](char c) { return c == '\t' || c < 0 || c >= ' '; });
  head += "\r\n";
}

// One peer, on a thread of its own. Its operations block, and end when their time is over.
class Connection {
public:
  explicit Connection(int handle) : stream_(context_) {
    stream_.socket().assign(asio::ip::tcp::v4(), handle);
    const int yes = 1;
    ::setsockopt(handle, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
  }

  int handle() { return stream_.socket().native_handle(); }
  bool open() {
    pollfd peer{.fd = handle(), .events = POLLRDHUP, .revents = 0};
    return ::poll(&peer, 1, 0) == 0;
  }

  beast::error_code read_head(auto& parser, milliseconds limit) {
    return within(limit, [&](auto done) { bhttp::async_read_header(stream_, buffer_, parser, done); });
  }
  beast::error_code read_body(auto& parser, milliseconds limit) {
    return within(limit, [&](auto done) { bhttp::async_read(stream_, buffer_, parser, done); });
  }

  // The time counts anew whenever the peer took something.
  bool write(std::string_view bytes, milliseconds limit) {
    while (!bytes.empty()) {
      size_t taken = 0;
      if (within(limit, [&](auto done) {
            stream_.async_write_some(asio::buffer(bytes.data(), bytes.size()),
                                     [&taken, done](beast::error_code error, size_t count) {
                                       taken = count;
                                       done(error, count);
                                     });
          }))
        return false;
      bytes.remove_prefix(taken);
    }
    return true;
  }

  // Closing while the peer still sends would take back the answer that it hasn't read yet.
  void say_goodbye() {
    ::shutdown(handle(), SHUT_WR);
    std::array<char, 16 * 1024> unread;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
    while (std::chrono::steady_clock::now() < end)
      if (within(std::chrono::seconds(1),
                 [&](auto done) { stream_.async_read_some(asio::buffer(unread), done); }))
        return;
  }

private:
  beast::error_code within(milliseconds limit, auto start) {
    beast::error_code result;
    stream_.expires_after(limit);
    start([&result](beast::error_code error, size_t) { result = error; });
    context_.restart();
    context_.run();
    return result;
  }

  asio::io_context context_{1};
  beast::tcp_stream stream_;
  beast::flat_buffer buffer_;
};

}  // namespace

size_t Server::Request::count(std::string_view name) const {
  return static_cast<size_t>(std::ranges::count_if(
      headers, [&](const auto& header) { return equal_ignoring_ascii_case(header.first, name); }));
}

std::optional<std::string_view> Server::Request::header(std::string_view name) const {
  for (const auto& [each, value] : headers)
    if (equal_ignoring_ascii_case(each, name)) return value;
  return std::nullopt;
}

struct Server::State {
  State(Options o, Handler h) : options(std::move(o)), handler(std::move(h)) {}
  ~State() {
    stop(std::chrono::seconds(1));
    if (listener >= 0) ::close(listener);
  }

  struct Peer {
    int handle;
    bool waiting = true;  // for its request, which we haven't got yet
  };

  base::Result<void> listen() {
    listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int yes = 1;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(options.port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto* general = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    if (listener < 0 || ::setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes) < 0 ||
        ::bind(listener, general, size) < 0 || ::listen(listener, SOMAXCONN) < 0 ||
        ::getsockname(listener, general, &size) < 0)
      return std::unexpected(systemfehler());
    port = ntohs(address.sin_port);
    accepting = true;
    pool.post([this] { accept(); });
    return {};
  }

  void accept() {
    for (;;) {
      const int handle = ::accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
      const int error = errno;
      std::unique_lock lock(mutex);
      if (stopping) {
        if (handle >= 0) ::close(handle);
        accepting = false;
        changed.notify_all();
        return;
      }
      if (handle < 0) {
        // Out of files, most likely: others have to close some first.
        if (error != EINTR && error != ECONNABORTED)
          changed.wait_for(lock, std::chrono::seconds(1), [this] { return stopping; });
        continue;
      }
      if (peers.size() >= options.connections && !make_room()) {
        ::close(handle);
        continue;
      }
      auto peer = peers.end();
      try {
        peer = peers.insert(peer, {.handle = handle});
        pool.post([this, peer] { serve(peer); });
      } catch (const std::bad_alloc&) {
        ::close(handle);
        if (peer != peers.end()) peers.erase(peer);
      }
    }
  }

  bool make_room() {
    if (options.full == Options::Full::refuse) return false;
    const auto oldest = std::ranges::find(peers, true, &Peer::waiting);
    if (oldest == peers.end()) return false;
    ::shutdown(oldest->handle, SHUT_RDWR);
    oldest->waiting = false;
    return true;
  }

  void serve(std::list<Peer>::iterator peer) {
    std::optional<Connection> connection;
    try {
      connection.emplace(peer->handle);
      milliseconds patience = options.read;
      while (exchange(*connection, *peer, patience)) patience = options.keep;
    } catch (const std::exception& defect) {
      tamrek::leistung::fehler(std::string("A request on the loopback server ended with an exception: ") +
                               defect.what());
    }
    // The socket's number must not be given away while others could still shut it down.
    const std::lock_guard lock(mutex);
    connection.reset();
    peers.erase(peer);
    changed.notify_all();
  }

  // One request and its answer. False: the connection ends.
  bool exchange(Connection& connection, Peer& peer, milliseconds patience) {
    bhttp::request_parser<bhttp::string_body> parser;
    parser.header_limit(static_cast<uint32_t>(options.max_head));
    parser.body_limit(options.max_body);
    auto error = connection.read_head(parser, patience);
    if (!error && !parser.is_done()) {
      if (beast::iequals(parser.get()[bhttp::field::expect], "100-continue") &&
          !connection.write("HTTP/1.1 100 Continue\r\n\r\n", options.write))
        return false;
      error = connection.read_body(parser, options.read);
    }
    {
      const std::lock_guard lock(mutex);
      if (!std::exchange(peer.waiting, false)) return false;  // another one got its place
    }
    if (error) {
      refuse(connection, error);
      return false;
    }

    auto& message = parser.get();
    Request request{.method = std::string(message.method_string()),
                    .target = std::string(message.target()),
                    .headers = {},
                    .body = std::move(message.body()),
                    .stop = source.get_token(),
                    .connected = [&connection] { return connection.open(); }};
    for (const auto& field : message)
      request.headers.emplace_back(std::string(field.name_string()), std::string(field.value()));
    const std::optional<Response> response = answer(request);
    if (!response) return false;

    const bool current = message.version() >= 11;
    bool keep = options.keep.count() > 0 && current && message.keep_alive();
    if (!send(connection, *response, request.method == "HEAD", current, keep)) return false;
    const std::lock_guard lock(mutex);
    peer.waiting = keep && !stopping;
    return peer.waiting;
  }

  std::optional<Response> answer(const Request& request) try {
    return handler(request);
  } catch (const std::exception& defect) {
    tamrek::leistung::fehler(std::string("A request on the loopback server ended with an exception: ") +
                             defect.what());
    return Response{.status = 500};
  }

  void refuse(Connection& connection, beast::error_code error) {
    int status = 400;
    if (error == bhttp::error::header_limit)
      status = 431;
    else if (error == bhttp::error::body_limit)
      status = 413;
    else if (error == bhttp::error::end_of_stream || error == bhttp::error::partial_message ||
             error.category() != make_error_code(bhttp::error::bad_method).category())
      return;  // gone, or too slow
    const Response response = options.refusal ? options.refusal(status) : Response{.status = status};
    if (send(connection, response, false, true, false)) connection.say_goodbye();
  }

  // `current`: the peer understands chunks.
  bool send(Connection& connection, const Response& response, bool head_only, bool current, bool keep) {
    const std::optional<uint64_t> length = response.stream ? response.length : response.body.size();
    const bool chunks = !length && current;
    std::string head = "HTTP/1.1 " + std::to_string(response.status) + " " + reason_of(response) + "\r\n";
    bool measured = has_no_content(response.status);
    for (const auto& [name, value] : response.headers) {
      add_header(head, name, value);
      measured = measured || equal_ignoring_ascii_case(name, "Content-Length");
    }
    if (chunks)
      add_header(head, "Transfer-Encoding", "chunked");
    else if (length && !measured)
      add_header(head, "Content-Length", std::to_string(*length));
    add_header(head, "Connection", keep && (length || chunks) ? "keep-alive" : "close");
    head += "\r\n";
    const bool with_content = !head_only && !has_no_content(response.status);
    if (with_content && !response.stream) head += response.body;
    if (!connection.write(head, options.write)) return false;
    if (!with_content || !response.stream) return true;

    struct Content : Sink {
      Content(State& s, Connection& c, bool in_chunks) : state(s), connection(c), chunks(in_chunks) {}
      bool write(std::string_view piece) override {
        if (piece.empty()) return open();
        if (chunks) {
          std::array<char, 16> size;
          const auto end = std::to_chars(size.data(), size.data() + size.size(), piece.size(), 16).ptr;
          good = good && connection.write(std::string(size.data(), end) + "\r\n", state.options.write);
        }
        good = good && connection.write(piece, state.options.write);
        if (chunks) good = good && connection.write("\r\n", state.options.write);
        sent += piece.size();
        return good;
      }
      bool open() override { return good = good && connection.open(); }
      State& state;
      Connection& connection;
      const bool chunks;
      bool good = true;
      uint64_t sent = 0;
    } content(*this, connection, chunks);
    const bool complete = response.stream(content) && content.good && (!length || content.sent == *length);
    return complete && (!chunks || connection.write("0\r\n\r\n", options.write)) && (length || chunks);
  }

  void stop(milliseconds patience) {
    std::unique_lock lock(mutex);
    if (!std::exchange(stopping, true)) {
      ::shutdown(listener, SHUT_RDWR);  // wakes accept()
      for (const Peer& peer : peers)
        if (peer.waiting) ::shutdown(peer.handle, SHUT_RDWR);
      changed.notify_all();
    }
    const auto quiet = [this] { return peers.empty() && !accepting; };
    if (changed.wait_for(lock, patience, quiet)) return;
    for (const Peer& peer : peers) ::shutdown(peer.handle, SHUT_RDWR);
    lock.unlock();
    source.request_stop();  // runs what others have hung on it
    lock.lock();
    changed.wait(lock, quiet);
  }

  const Options options;
  const Handler handler;
  int listener = -1;
  uint16_t port = 0;

  std::mutex mutex;
  std::condition_variable changed;
  std::list<Peer> peers;
  bool accepting = false, stopping = false;
  std::stop_source source;
  Pool pool;
};

base::Result<Server> Server::start(Options options, Handler handler) {
  auto state = std::make_unique<State>(std::move(options), std::move(handler));
  TRY(state->listen());
  return Server(std::move(state));
}

Server::Server(std::unique_ptr<State> state) : state_(std::move(state)) {}
Server::Server(Server&&) noexcept = default;
Server& Server::operator=(Server&&) noexcept = default;
Server::~Server() = default;

uint16_t Server::port() const {
  return state_->port;
}

void Server::stop(milliseconds patience) {
  state_->stop(patience);
}

Server::Response file_response(OpenFile file, std::string_view type, std::string_view range) {
  const auto part = parse_range(range, file.size);
  const uint64_t first = part ? part->first : 0, length = part ? part->length() : file.size;
  Server::Response response{.status = part ? 206 : 200,
                            .reason = "OK",
                            .headers = {{"Content-Type", std::string(type)},
                                        {"Content-Length", std::to_string(length)},
                                        {"Accept-Ranges", "bytes"},
                                        {"Cache-Control", "no-store"}}};
  if (part)
    response.headers.emplace_back("Content-Range", "bytes " + std::to_string(part->first) + "-" +
                                                       std::to_string(part->last) + "/" +
                                                       std::to_string(file.size));
  response.stream = file_stream(std::move(file), first, length);
  response.length = length;
  return response;
}

}  // namespace base::http
