#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

// A loopback server that answers with exactly the bytes a test wants, broken ones included.
class RawServer {
public:
  class Connection {
  public:
    explicit Connection(int fd) : fd_(fd) {}
    void send(std::string_view bytes) const;
    void answer(std::string_view status, std::string_view headers, std::string_view body) const;
    bool wait_closed() const;  // until the client hangs up
    void vanish() const;       // as if the network were gone: not even the system answers any more

  private:
    int fd_;
  };
  // Answers one request; false closes the connection.
  using Handler = std::function<bool(const std::string& request, const Connection& connection)>;

  explicit RawServer(Handler handler);
  ~RawServer();
  RawServer(const RawServer&) = delete;
  RawServer& operator=(const RawServer&) = delete;

  std::string url(std::string_view path = "/") const;
  uint16_t port() const { return port_; }
  int connections() const { return connections_; }

private:
  void accept_all();
  void serve(int fd) const;

  Handler handler_;
  int listener_ = -1;
  uint16_t port_ = 0;
  std::atomic<int> connections_ = 0;
  std::vector<int> sockets_;
  std::vector<std::thread> threads_;
  std::thread acceptor_;
};
