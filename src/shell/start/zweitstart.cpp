#include "shell/start/zweitstart.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "base/leistung.h"
#include "base/shutdown.h"
#include "base/systemfehler.h"
#include "shell/rahmen/hintergrund.h"

namespace tamrek {

using namespace std::chrono_literals;

namespace {

constexpr const char* dateiname = "tamrek.ruf";
constexpr std::string_view gezeigt = "gezeigt\n";
constexpr int geduld_ms = 5000;

class Deskriptor {
public:
  explicit Deskriptor(int nummer) : nummer_(nummer) {}
  ~Deskriptor() {
    if (nummer_ >= 0) ::close(nummer_);
  }
  Deskriptor(const Deskriptor&) = delete;
  int operator*() const { return nummer_; }
  explicit operator bool() const { return nummer_ >= 0; }

private:
  int nummer_;
};

Deskriptor steckdose() {
  return Deskriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
}

// Such addresses hold only some hundred bytes, and data directories may lie deep.
sockaddr_un adresse(const Deskriptor& ordner) {
  sockaddr_un ort{.sun_family = AF_UNIX, .sun_path = {}};
  std::snprintf(ort.sun_path, sizeof ort.sun_path, "/proc/self/fd/%d/%s", *ordner, dateiname);
  return ort;
}
Deskriptor oeffnen(const std::filesystem::path& ordner) {
  return Deskriptor(::open(ordner.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
}

bool bereit(const Deskriptor& leitung, int geduld) {
  pollfd frage{*leitung, POLLIN, 0};
  return ::poll(&frage, 1, geduld) == 1 && !(frage.revents & POLLERR);
}

std::string zeile_lesen(const Deskriptor& leitung) {
  std::string text;
  char stueck[256];
  while (!text.contains('\n') && text.size() < 1024 && bereit(leitung, geduld_ms)) {
    const ssize_t n = ::read(*leitung, stueck, sizeof stueck);
    if (n <= 0) break;
    text.append(stueck, static_cast<size_t>(n));
  }
  return text;
}

void schreiben(const Deskriptor& leitung, std::string_view text) {
  (void)::send(*leitung, text.data(), text.size(), MSG_NOSIGNAL);
}

std::string startmarke() {
  for (const char* name : {"XDG_ACTIVATION_TOKEN", "DESKTOP_STARTUP_ID"})
    if (const char* marke = std::getenv(name)) return marke;
  return "";
}

void lauschen(const std::filesystem::path& datenverzeichnis,
              const std::function<bool(const std::string&)>& zeigen) {
  const Deskriptor ordner = oeffnen(datenverzeichnis), annahme = steckdose();
  const Deskriptor ende(::eventfd(0, EFD_CLOEXEC));
  const sockaddr_un ort = adresse(ordner);
  const auto datei = datenverzeichnis / dateiname;
  std::error_code egal;
  std::filesystem::remove(datei, egal);  // of a run that was killed
  if (::bind(*annahme, reinterpret_cast<const sockaddr*>(&ort), sizeof ort) != 0 ||
      ::listen(*annahme, 8) != 0)
    return leistung::fehler(std::string("Ein zweiter Start findet dieses Programm nicht: ") +
                            base::systemfehler());
  const std::stop_callback wecken(base::shutdown_token(), [&] { ::eventfd_write(*ende, 1); });
  while (!base::shutdown_token().stop_requested()) {
    pollfd fragen[] = {{*annahme, POLLIN, 0}, {*ende, POLLIN, 0}};
    if (::poll(fragen, 2, -1) < 0 || !fragen[0].revents) continue;
    const Deskriptor leitung(::accept4(*annahme, nullptr, nullptr, SOCK_CLOEXEC));
    const std::string zeile = leitung ? zeile_lesen(leitung) : "";
    if (zeile.ends_with('\n') && zeigen(zeile.substr(0, zeile.size() - 1))) schreiben(leitung, gezeigt);
  }
  std::filesystem::remove(datei, egal);
}

}  // namespace

Ruf laufendes_zeigen(const std::filesystem::path& datenverzeichnis) {
  const Deskriptor ordner = oeffnen(datenverzeichnis), leitung = steckdose();
  const sockaddr_un ort = adresse(ordner);
  // Earlier starts may have filled the queue of one that hangs. Then this would wait for ever.
  const timeval geduld{.tv_sec = geduld_ms / 1000, .tv_usec = 0};
  ::setsockopt(*leitung, SOL_SOCKET, SO_SNDTIMEO, &geduld, sizeof geduld);
  if (::connect(*leitung, reinterpret_cast<const sockaddr*>(&ort), sizeof ort) != 0)
    return errno == EAGAIN ? Ruf::stumm : Ruf::niemand;
  schreiben(leitung, startmarke() + "\n");
  if (zeile_lesen(leitung) == gezeigt) return Ruf::gezeigt;
  return bereit(leitung, 0) ? Ruf::niemand : Ruf::stumm;  // one that is about to end hangs up
}

void zweitstarts_annehmen(AppState& state, std::function<bool(const std::string& marke)> zeigen) {
  state.pool->keep("Zweitstart", [&state, zeigen = std::move(zeigen)] {
    while (state.anderswo)  // then the other one is to be found
      if (!pause(state, 1s)) return;
    lauschen(state.datenverzeichnis, zeigen);
  });
}

}  // namespace tamrek
