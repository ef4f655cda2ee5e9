#include "base/http_server.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <barrier>
#include <condition_variable>
#include <future>
#include <mutex>

namespace {

using namespace base;
using namespace std::chrono_literals;
using http::Server;
using testing::EndsWith;

class Peer {
public:
  explicit Peer(const Server& server) : fd_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in place{};
    place.sin_family = AF_INET;
    place.sin_port = htons(server.port());
    place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(connect(fd_, reinterpret_cast<sockaddr*>(&place), sizeof place), 0);
  }
  ~Peer() { close(fd_); }
  Peer& send(std::string_view bytes) {
    (void)::send(fd_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    return *this;
  }
  // Until the server closes, or until the text is there.
  std::string receive(std::string_view until = "") {
    std::string all;
    char piece[4096];
    while (until.empty() || all.find(until) == std::string::npos) {
      const ssize_t count = recv(fd_, piece, sizeof piece, 0);
      if (count <= 0) break;
      all.append(piece, static_cast<size_t>(count));
    }
    return all;
  }

private:
  int fd_;
};

TEST(HttpServer, AnswersInTheFormThatWasAskedFor) {
  auto server =
      Server::start({.max_head = 200, .max_body = 5, .keep = 10s}, [](const Server::Request& request) {
        if (request.target == "/weg") return std::optional<Server::Response>();
        if (request.target == "/strom")
          return std::optional(Server::Response{.stream = [](Sink& sink) {
            return sink.write("eins") && sink.write("") && sink.write("zwei");
          }});
        if (request.target == "/kurz")
          return std::optional(
              Server::Response{.stream = [](Sink& sink) { return sink.write("eins"); }, .length = 9});
        if (request.target == "/defekt") throw std::runtime_error("broken");
        return std::optional(Server::Response{.status = 207,
                                              .reason = "Eigenes Wort",
                                              .headers = {{"X-B", "1\r\nBoese: 1"}, {"X-A", "2"}},
                                              .body = request.method + std::to_string(request.count("x")) +
                                                      std::string(request.header("X").value_or("")) +
                                                      request.body});
      });
  ASSERT_TRUE(server);
  const std::string head = "HTTP/1.1 207 Eigenes Wort\r\nX-B: 1Boese: 1\r\nX-A: 2\r\nContent-Length: ";
  const struct {
    std::string sent, received;
  } cases[] = {
      {"GET /a HTTP/1.1\r\nx: 1\r\nX: 2\r\nConnection: close\r\n\r\n",
       head + "5\r\nConnection: close\r\n\r\nGET21"},
      {"HEAD /a HTTP/1.0\r\n\r\n", head + "5\r\nConnection: close\r\n\r\n"},
      {"POST /a HTTP/1.1\r\nContent-Length: 2\r\n\r\nabGET /weg HTTP/1.1\r\n\r\n",
       head + "7\r\nConnection: keep-alive\r\n\r\nPOST0ab"},
      {"POST /a HTTP/1.1\r\nContent-Length: 6\r\n\r\n",
       "HTTP/1.1 413 Payload Too Large\r\nContent-Length: 0\r\nConnection: close\r\n\r\n"},
      {"GET /" + std::string(200, 'a') + " HTTP/1.1\r\n\r\n",
       "HTTP/1.1 431 Request Header Fields Too Large\r\nContent-Length: 0\r\nConnection: close\r\n\r\n"},
      {"Unsinn\r\n\r\n", "HTTP/1.1 400 Bad Request\r\nContent-Length: 0\r\nConnection: close\r\n\r\n"},
      {"GET /weg HTTP/1.1\r\n\r\n", ""},
      {"GET /defekt HTTP/1.0\r\n\r\n",
       "HTTP/1.1 500 Internal Server Error\r\nContent-Length: 0\r\nConnection: close\r\n\r\n"},
      {"GET /strom HTTP/1.0\r\n\r\n", "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\neinszwei"},
      {"GET /strom HTTP/1.1\r\nConnection: close\r\n\r\n",
       "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\nConnection: close\r\n\r\n"
       "4\r\neins\r\n4\r\nzwei\r\n0\r\n\r\n"},
      {"GET /kurz HTTP/1.1\r\n\r\n",
       "HTTP/1.1 200 OK\r\nContent-Length: 9\r\nConnection: keep-alive\r\n\r\neins"},
  };
  for (const auto& [sent, received] : cases) EXPECT_EQ(Peer(*server).send(sent).receive(), received) << sent;

  Peer large(*server);
  large.send("POST /a HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 5\r\n\r\n");
  EXPECT_EQ(large.receive("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
  EXPECT_THAT(large.send("inhal").receive("inhal"), EndsWith("POST0inhal"));
}

TEST(HttpServer, SlowAndSparePeersHoldNobodyUp) {
  const auto answer = [](const Server::Request&) { return Server::Response{.body = "da"}; };
  const std::string ask = "GET / HTTP/1.1\r\n\r\n";
  {
    auto server = Server::start({.connections = 2, .read = 50ms}, answer);
    Peer first(*server), second(*server);
    first.send("GET / HT");
    EXPECT_EQ(first.receive(), "");  // its time is over
    EXPECT_EQ(second.receive(), "");
  }
  auto full = Server::start({.connections = 2, .read = 1h}, answer);
  Peer first(*full), second(*full), third(*full);
  EXPECT_EQ(third.receive(), "");
  EXPECT_THAT(first.send(ask).receive(), EndsWith("da"));

  auto moving =
      Server::start({.connections = 2, .full = Server::Options::Full::replace_waiting, .read = 1h}, answer);
  Peer oldest(*moving), newer(*moving), newest(*moving);
  EXPECT_EQ(oldest.receive(), "");
  EXPECT_THAT(newest.send(ask).receive(), EndsWith("da"));
  EXPECT_THAT(newer.send(ask).receive(), EndsWith("da"));
}

TEST(HttpServer, StopsWithAnswersUnderWay) {
  std::barrier begun(2);
  std::promise<void> finish;
  auto server = Server::start({.keep = 1h}, [&](const Server::Request&) {
    begun.arrive_and_wait();
    finish.get_future().wait();
    return Server::Response{.body = "fertig"};
  });
  Peer silent(*server), ends(*server);
  ends.send("GET / HTTP/1.1\r\n\r\n");
  begun.arrive_and_wait();
  auto stop = std::async(std::launch::async, [&] { server->stop(1h); });
  EXPECT_EQ(silent.receive(), "");
  finish.set_value();
  EXPECT_THAT(ends.receive(), EndsWith("fertig"));
  stop.get();

  server = Server::start({}, [&](const Server::Request& request) {
    begun.arrive_and_wait();
    std::mutex mutex;
    std::condition_variable_any stopped;
    std::unique_lock lock(mutex);
    stopped.wait(lock, request.stop, [] { return false; });
    return Server::Response{};
  });
  Peer held(*server);
  held.send("GET / HTTP/1.1\r\n\r\n");
  begun.arrive_and_wait();
  server->stop(0ms);
  EXPECT_EQ(held.receive(), "");
}

TEST(HttpServer, ReadsRanges) {
  const struct {
    std::string value, range;
  } cases[] = {{"bytes=0-", "0-999"},   {"bytes=500-99999", "500-999"},
               {"bytes= 5 - 9", "5-9"}, {" bytes=+5-5", "5-5"},
               {"bytes=-500", ""},      {"bytes=0-10,20-30", ""},
               {"bytes=1000-", ""},     {"bytes=9-3", ""},
               {"Bytes=0-1", ""},       {"bytes = 5-9", ""},
               {"bytes=5", ""},         {"bytes=5-99999999999999999999", ""}};
  for (const auto& [value, expected] : cases) {
    const auto range = parse_range(value, 1000);
    EXPECT_EQ(range ? std::to_string(range->first) + "-" + std::to_string(range->last) : "", expected)
        << value;
  }
  EXPECT_FALSE(parse_range("bytes=0-", 0));
}

}  // namespace
