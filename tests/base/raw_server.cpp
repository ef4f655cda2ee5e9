#include "base/raw_server.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <stdexcept>

#include "server/vanish.h"

void RawServer::Connection::send(std::string_view bytes) const {
  while (!bytes.empty()) {
    const ssize_t sent = ::send(fd_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent <= 0) return;
    bytes.remove_prefix(static_cast<size_t>(sent));
  }
}

void RawServer::Connection::answer(std::string_view status, std::string_view headers,
                                   std::string_view body) const {
  std::string all = "HTTP/1.1 ";
  all.append(status).append("\r\nContent-Length: ").append(std::to_string(body.size())).append("\r\n");
  send(all.append(headers).append("\r\n").append(body));
}

bool RawServer::Connection::wait_closed() const {
  char byte;
  return ::recv(fd_, &byte, 1, 0) <= 0;
}

void RawServer::Connection::vanish() const {
  server::vanish(fd_);
}

RawServer::RawServer(Handler handler) : handler_(std::move(handler)) {
  listener_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t length = sizeof address;
  auto* plain = reinterpret_cast<sockaddr*>(&address);
  if (::bind(listener_, plain, length) != 0 || ::listen(listener_, 4096) != 0 ||
      ::getsockname(listener_, plain, &length) != 0)
    throw std::runtime_error("no loopback port");
  port_ = ntohs(address.sin_port);
  acceptor_ = std::thread([this] { accept_all(); });
}

RawServer::~RawServer() {
  ::shutdown(listener_, SHUT_RDWR);
  acceptor_.join();
  ::close(listener_);
  for (const int fd : sockets_) ::shutdown(fd, SHUT_RDWR);
  for (std::thread& thread : threads_) thread.join();
  for (const int fd : sockets_) ::close(fd);
}

std::string RawServer::url(std::string_view path) const {
  return "http://127.0.0.1:" + std::to_string(port_) + std::string(path);
}

void RawServer::accept_all() {
  for (int fd; (fd = ::accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
    ++connections_;
    sockets_.push_back(fd);
    threads_.emplace_back([this, fd] { serve(fd); });
  }
}

void RawServer::serve(int fd) const {
  const Connection connection(fd);
  std::string received;
  char block[16384];
  for (;;) {
    const size_t head = received.find("\r\n\r\n");
    if (head != received.npos) {
      size_t size = head + 4;
      if (const size_t at = received.find("Content-Length: "); at < head)
        size += std::strtoul(received.c_str() + at + 16, nullptr, 10);
      if (received.size() >= size) {
        const std::string request = received.substr(0, size);
        received.erase(0, size);
        if (!handler_(request, connection)) break;
        continue;
      }
    }
    const ssize_t got = ::recv(fd, block, sizeof block, 0);
    if (got <= 0) break;
    received.append(block, static_cast<size_t>(got));
    if (received.starts_with('\x16')) break;  // a TLS greeting: no request will follow
  }
  ::shutdown(fd, SHUT_RDWR);
}
