#include "diktat/nebenher.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "base/result.h"
#include "base/systemfehler.h"
#include "base/unicode.h"
#include "diktat/hoerer.h"

extern char** environ;

namespace tamrek_diktat {
namespace {

constexpr std::string_view auftrag = "--diktat";
// Statuses of the process. Its output is the text, piece by piece; the reason of a failure stands behind a
// mark.
constexpr int gelungen = 0, misslungen = 3;
constexpr char vor_dem_grund = '\0';

std::unexpected<std::string> abriss(const std::string& grund) {
  return std::unexpected("Das Diktat brach ab: " + grund);
}

class Datei {
public:
  explicit Datei(int nummer) : nummer_(nummer) {}
  ~Datei() { schliessen(); }
  Datei(const Datei&) = delete;
  Datei& operator=(const Datei&) = delete;
  operator int() const { return nummer_; }
  void schliessen() {
    if (nummer_ >= 0) close(nummer_);
    nummer_ = -1;
  }

private:
  int nummer_;
};

bool schreiben(int datei, const char* daten, size_t laenge) {
  while (laenge > 0) {
    const ssize_t n = write(datei, daten, laenge);
    if (n < 0 && errno == EINTR) continue;
    if (n <= 0) return false;
    daten += n;
    laenge -= static_cast<size_t>(n);
  }
  return true;
}

base::Result<pid_t, int> starten(const Modellpfade& pfade, int eingang, int ausgang) {
  std::string worte[] = {"tamrek-diktat", std::string(auftrag), pfade.gewichte, pfade.tokenizer,
                         pfade.konfiguration};
  char* argv[] = {worte[0].data(), worte[1].data(), worte[2].data(),
                  worte[3].data(), worte[4].data(), nullptr};
  posix_spawn_file_actions_t dateien;
  posix_spawn_file_actions_init(&dateien);
  posix_spawn_file_actions_adddup2(&dateien, eingang, 0);
  posix_spawn_file_actions_adddup2(&dateien, ausgang, 1);
  posix_spawn_file_actions_addclosefrom_np(&dateien, 3);
  pid_t pid = 0;
  const int fehler = posix_spawn(&pid, "/proc/self/exe", &dateien, nullptr, argv, environ);
  posix_spawn_file_actions_destroy(&dateien);
  if (fehler) return std::unexpected(fehler);
  return pid;
}

// What the process writes until it ends; none when it is no longer wanted.
std::optional<std::string> mitlesen(int ausgang, const std::stop_token& stop,
                                    const std::function<void(const std::string&)>& zeigen) {
  const Datei genug(eventfd(0, EFD_CLOEXEC));
  const std::stop_callback wecken(stop, [&] { eventfd_write(genug, 1); });
  std::string text;
  char stueck[4096];
  while (true) {
    pollfd beide[] = {{ausgang, POLLIN, 0}, {genug, POLLIN, 0}};
    poll(beide, 2, -1);
    if (stop.stop_requested()) return std::nullopt;
    if (!beide[0].revents) continue;
    const ssize_t n = read(ausgang, stueck, sizeof stueck);
    if (n == 0 || (n < 0 && errno != EINTR)) return text;
    if (n <= 0) continue;
    text.append(stueck, static_cast<size_t>(n));
    if (zeigen && !text.contains(vor_dem_grund) && base::is_valid_utf8(text)) zeigen(text);
  }
}

}  // namespace

base::Result<std::string> nebenher_umschreiben(const Modellpfade& pfade, std::span<const float> aufnahme,
                                               const std::stop_token& stop,
                                               const std::function<void(const std::string&)>& zeigen) {
  const Datei ton(memfd_create("aufnahme", MFD_CLOEXEC));
  int enden[2];
  if (ton < 0 || !schreiben(ton, reinterpret_cast<const char*>(aufnahme.data()), aufnahme.size_bytes()) ||
      pipe2(enden, O_CLOEXEC) != 0)
    return abriss(base::systemfehler());
  const Datei lesen(enden[0]);
  Datei antworten(enden[1]);
  const auto pid = starten(pfade, ton, antworten);
  if (!pid) return abriss(base::systemfehler(pid.error()));
  antworten.schliessen();

  auto text = mitlesen(lesen, stop, zeigen);
  if (!text) kill(*pid, SIGKILL);
  int status = 0;
  while (waitpid(*pid, &status, 0) < 0 && errno == EINTR) {
  }
  if (!text) return abriss("es wurde beendet.");
  if (WIFEXITED(status) && WEXITSTATUS(status) == gelungen) return std::move(*text);
  if (WIFEXITED(status) && WEXITSTATUS(status) == misslungen)
    return std::unexpected(text->substr(text->find(vor_dem_grund) + 1));
  return abriss(WIFSIGNALED(status) ? "Signal " + std::to_string(WTERMSIG(status))
                                    : "Status " + std::to_string(status));
}

std::optional<int> als_diktat_gestartet(int argc, char** argv) {
  if (argc != 5 || argv[1] != auftrag) return std::nullopt;
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // nobody waits for the text then
  prctl(PR_SET_NAME, "tamrek-diktat");
  // The windows come first, and where memory runs out this process is the one to go.
  [[maybe_unused]] const int rang = nice(5);
  if (const int datei = open("/proc/self/oom_score_adj", O_WRONLY | O_CLOEXEC); datei >= 0) {
    schreiben(datei, "800", 3);
    close(datei);
  }

  struct stat angaben {};
  fstat(0, &angaben);
  std::vector<float> aufnahme(static_cast<size_t>(angaben.st_size) / sizeof(float));
  if (pread(0, aufnahme.data(), aufnahme.size() * sizeof(float), 0) != angaben.st_size) return 1;
  const auto hoerer = Hoerer::laden({argv[2], argv[3], argv[4]});
  bool gehoert = true;  // somebody reads it
  const auto weiter = [&](std::string_view stueck) { gehoert &= schreiben(1, stueck.data(), stueck.size()); };
  const auto text = hoerer ? hoerer->umschreiben(aufnahme, weiter) : std::unexpected(hoerer.error());
  if (!text) weiter(vor_dem_grund + text.error().text());
  // There is nothing to put away that the system doesn't take back faster.
  _exit(!gehoert ? 1 : text ? gelungen : misslungen);
}

}  // namespace tamrek_diktat
