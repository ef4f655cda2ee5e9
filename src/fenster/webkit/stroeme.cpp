#include "fenster/webkit/stroeme.h"

#include <gio/gunixinputstream.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cerrno>

namespace fenster {
namespace {

struct Leitung : base::Sink {
  explicit Leitung(int e) : ende(e) {}
  bool write(std::string_view stueck) override {
    while (!stueck.empty()) {
      const ssize_t weg = ::send(ende, stueck.data(), stueck.size(), MSG_NOSIGNAL);
      if (weg < 0 && errno == EINTR) continue;
      if (weg < 0) return false;
      stueck.remove_prefix(static_cast<size_t>(weg));
    }
    return open();
  }
  bool open() override {
    pollfd seite{.fd = ende, .events = POLLRDHUP, .revents = 0};
    return ::poll(&seite, 1, 0) == 0;
  }
  const int ende;
};

}  // namespace

Stroeme::~Stroeme() {
  const std::lock_guard sperre(mutex_);
  for (const int ende : offen_) ::shutdown(ende, SHUT_RDWR);
}

GInputStream* Stroeme::senden(base::Stream strom) {
  std::array<int, 2> enden;
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, enden.data()) < 0) return nullptr;
  // As long as this byte is unread, closing our end is an error at the other one and not the end of the
  // content.
  (void)::send(enden[0], "", 1, MSG_NOSIGNAL);
  {
    const std::lock_guard sperre(mutex_);
    offen_.insert(enden[1]);
  }
  pool_.post([this, strom = std::move(strom), ende = enden[1]] { liefern(strom, ende); });
  return g_unix_input_stream_new(enden[0], TRUE);
}

void Stroeme::liefern(const base::Stream& strom, int ende) {
  struct Schluss {
    ~Schluss() {
      const std::lock_guard sperre(stroeme.mutex_);
      stroeme.offen_.erase(ende);
      ::close(ende);
    }
    Stroeme& stroeme;
    int ende;
  } schluss{*this, ende};
  Leitung leitung(ende);
  char unbenutzt = 0;
  if (strom(leitung)) (void)::recv(ende, &unbenutzt, 1, MSG_DONTWAIT);
}

}  // namespace fenster
