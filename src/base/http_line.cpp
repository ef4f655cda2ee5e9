#include "base/http_line.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <ctime>
#include <thread>

namespace base::http {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

void set(int socket, int level, int option, int value) {
  ::setsockopt(socket, level, option, &value, sizeof value);
}

// After so many seconds without a byte the system asks the other end, and three questions without an answer
// end the connection. Not at all with 0: waking a radio for idle connections costs battery.
void ask_after(int socket, int silence) {
  if (silence > 0) {
    set(socket, IPPROTO_TCP, TCP_KEEPIDLE, silence);
    set(socket, IPPROTO_TCP, TCP_KEEPINTVL, 2);
    set(socket, IPPROTO_TCP, TCP_KEEPCNT, 3);
  }
  set(socket, SOL_SOCKET, SO_KEEPALIVE, silence > 0);
}

milliseconds time_by(clockid_t clock) {
  timespec time{};
  ::clock_gettime(clock, &time);
  return std::chrono::duration_cast<milliseconds>(std::chrono::seconds(time.tv_sec) +
                                                  std::chrono::nanoseconds(time.tv_nsec));
}

std::optional<tcp_info> state(int socket) {
  tcp_info info{};
  socklen_t size = sizeof info;
  if (::getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) != 0) return std::nullopt;
  return info;
}

// How long the computer has slept since it was switched on.
milliseconds slept() {
  return time_by(CLOCK_BOOTTIME) - time_by(CLOCK_MONOTONIC);
}

// The address, without the port, that getsockname() or getpeername() tells.
std::string address(int socket, auto ask) {
  sockaddr_storage storage{};
  socklen_t size = sizeof storage;
  std::array<char, NI_MAXHOST> text{};
  auto* plain = reinterpret_cast<sockaddr*>(&storage);
  if (ask(socket, plain, &size) != 0) return {};
  ::getnameinfo(plain, size, text.data(), text.size(), nullptr, 0, NI_NUMERICHOST);
  return text.data();
}

// Whether a new connection to the same peer would begin at the same address of this computer.
bool same_way(int socket) {
  sockaddr_storage peer{};
  socklen_t size = sizeof peer;
  auto* plain = reinterpret_cast<sockaddr*>(&peer);
  if (::getpeername(socket, plain, &size) != 0) return false;
  const int other = ::socket(peer.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);  // sends nothing
  if (other < 0) return true;
  const bool same =
      ::connect(other, plain, size) == 0 && address(other, ::getsockname) == address(socket, ::getsockname);
  ::close(other);
  return same;
}

}  // namespace

Line::Line(std::string to) : multi(curl_multi_init()), easy(curl_easy_init()), origin(std::move(to)) {}

Line::~Line() {
  curl_easy_cleanup(easy);
  curl_multi_cleanup(multi);
}

std::unique_ptr<Line> Line::open(std::string origin) {
  std::unique_ptr<Line> line(new Line(std::move(origin)));
  // Without file handles the library makes lines all the same, but nobody could end a call on them.
  if (!line->easy || curl_multi_wakeup(line->multi) != CURLM_OK) return nullptr;
  return line;
}

void Line::begin(std::chrono::seconds silence) {
  curl_easy_setopt(easy, CURLOPT_OPENSOCKETFUNCTION, &Line::open_socket);
  curl_easy_setopt(easy, CURLOPT_OPENSOCKETDATA, this);
  curl_easy_setopt(easy, CURLOPT_CLOSESOCKETFUNCTION, &Line::close_socket);
  curl_easy_setopt(easy, CURLOPT_CLOSESOCKETDATA, this);
  confirmed_ = steady_clock::now();
  given_up_ = false;
  silence_ = static_cast<int>(silence.count());
  for (const int socket : sockets_) ask_after(socket, silence_);
}

void Line::end() {
  slept_ = slept();
  for (const int socket : sockets_) ask_after(socket, 0);
}

bool Line::current() const {
  return slept() - slept_ < std::chrono::seconds(1) && std::ranges::all_of(sockets_, same_way);
}

bool Line::answers() const {
  constexpr milliseconds lately(1000);  // the system asks no sooner
  const auto heard = [&] {
    return std::ranges::all_of(sockets_, [&](int socket) {
      const auto info = state(socket);
      return info && info->tcpi_state == TCP_ESTABLISHED && milliseconds(info->tcpi_last_ack_recv) < lately;
    });
  };
  if (heard()) return true;
  for (const int socket : sockets_) {
    set(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
    set(socket, IPPROTO_TCP, TCP_KEEPIDLE, 1);  // over already, so it asks at once
  }
  for (milliseconds pause(1); pause < lately; pause *= 2) {
    std::this_thread::sleep_for(pause);
    if (heard()) return true;
  }
  return false;
}

std::optional<milliseconds> Line::unheard() {
  std::optional<milliseconds> longest;
  for (const int socket : sockets_) {
    const auto info = state(socket);
    if (info && info->tcpi_state == TCP_ESTABLISHED && info->tcpi_unacked > 0)
      longest = std::max(longest.value_or(milliseconds(0)), milliseconds(info->tcpi_last_ack_recv));
  }
  const auto now = steady_clock::now();
  if (!longest) confirmed_ = now;
  // On a kept connection the last confirmation is as old as the last exchange.
  else
    longest = std::min(*longest, std::chrono::duration_cast<milliseconds>(now - confirmed_));
  return longest;
}

curl_socket_t Line::open_socket(void* self, curlsocktype, curl_sockaddr* address) {
  const int socket = ::socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
  if (socket < 0) return CURL_SOCKET_BAD;
  auto& line = *static_cast<Line*>(self);
  ask_after(socket, line.silence_);
  line.sockets_.push_back(socket);
  return socket;
}

int Line::close_socket(void* self, curl_socket_t socket) {
  auto& line = *static_cast<Line*>(self);
  // The system has given it up because its questions got no answer.
  if (const auto info = state(socket); info && info->tcpi_state == TCP_CLOSE && info->tcpi_probes > 0)
    line.given_up_ = true;
  std::erase(line.sockets_, socket);
  return ::close(socket);
}

}  // namespace base::http
