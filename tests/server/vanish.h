#pragma once

#include <linux/filter.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <thread>

namespace server {

// Some systems let nobody but root drop packets.
inline bool can_vanish() {
  sock_filter drop_all = BPF_STMT(BPF_RET | BPF_K, 0);
  const sock_fprog program{.len = 1, .filter = &drop_all};
  const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
  const bool can = ::setsockopt(socket, SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program) == 0;
  ::close(socket);
  return can;
}

// Makes a connection die without a word, as when a cable is pulled: from now on the system takes no packet
// for it, confirms nothing and answers no question. What was sent arrives first.
inline void vanish(int socket) {
  using namespace std::chrono;
  const auto end = steady_clock::now() + seconds(1);
  for (int under_way = 1; under_way && steady_clock::now() < end; std::this_thread::yield())
    if (::ioctl(socket, SIOCOUTQ, &under_way) != 0) break;
  sock_filter drop_all = BPF_STMT(BPF_RET | BPF_K, 0);
  const sock_fprog program{.len = 1, .filter = &drop_all};
  ::setsockopt(socket, SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program);
}

}  // namespace server
