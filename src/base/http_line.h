#pragma once

#include <curl/curl.h>

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace base::http {

// One exchange at a time runs on a line, which keeps its connection between exchanges. A network can go
// without a word: the cable is pulled, the computer slept, the VPN was switched. The system takes a quarter
// of an hour to call such a connection dead; the line knows it within seconds.
class Line {
public:
  static std::unique_ptr<Line> open(std::string origin);  // none when too many files are open
  ~Line();
  Line(const Line&) = delete;
  Line& operator=(const Line&) = delete;

  CURLM* const multi;
  CURL* const easy;
  const std::string origin;

  // Around each exchange. begin() comes after the reset of `easy`. While an answer is awaited and not a byte
  // comes for that long, the other end is asked whether it is still there.
  void begin(std::chrono::seconds silence);
  void end();

  // Whether the connection of the last exchange is worth another one: the computer hasn't slept since, and
  // the way to the server is the same.
  bool current() const;
  // Whether somebody is at the other end at this moment. Asks without sending anything of the next exchange,
  // and waits a second at most.
  bool answers() const;

  // How long the other end has confirmed nothing of what was sent to it; none when all is confirmed.
  std::optional<std::chrono::milliseconds> unheard();
  bool given_up() const { return given_up_; }  // the system found nobody at the other end, in this exchange

private:
  using Instant = std::chrono::steady_clock::time_point;

  explicit Line(std::string to);
  static curl_socket_t open_socket(void* self, curlsocktype purpose, curl_sockaddr* address);
  static int close_socket(void* self, curl_socket_t socket);

  std::vector<int> sockets_;
  int silence_ = 0;      // in seconds; 0: nobody is asked
  Instant confirmed_{};  // when nothing was on its way
  bool given_up_ = false;
  std::chrono::milliseconds slept_{0};  // in total, until the last exchange
};

}  // namespace base::http
