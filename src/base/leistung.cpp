#include "base/leistung.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <mutex>
#include <system_error>

#include "base/datei.h"
#include "base/haltung.h"
#include "base/shutdown.h"
#include "base/sperre.h"
#include "base/unicode.h"
#include "base/zeit.h"

namespace tamrek::leistung {
namespace {

constexpr uintmax_t kVoll = 4 << 20;
constexpr int64_t kBlockadeAbMs = 250;
constexpr int64_t kAufgebenNachMs = 60'000;
constexpr std::chrono::milliseconds kWarteschwelle{20};
constexpr std::chrono::seconds kWacheAlle{1};

struct Protokoll {
  std::mutex mutex;  // guards datei and pfad
  int datei = -1;
  std::optional<std::filesystem::path> pfad;
  std::atomic<uint64_t> zeilen = 0;
  std::atomic<int64_t> laengste_blockade = 0;
};

// Never destroyed: other threads may write until the process is gone.
Protokoll& protokoll() {
  static auto* const p = new Protokoll;
  return *p;
}

void warten_melden(std::string_view name, std::chrono::nanoseconds gewartet) {
  if (gewartet >= kWarteschwelle)
    schreiben("warten", static_cast<uint64_t>(gewartet / std::chrono::milliseconds(1)), name);
}

void blockade_melden(int64_t dauer) {
  std::atomic<int64_t>& laengste = protokoll().laengste_blockade;
  for (int64_t bisher = laengste; dauer > bisher && !laengste.compare_exchange_weak(bisher, dauer);) {
  }
  schreiben("hauptthread-blockiert", static_cast<uint64_t>(dauer), "das Fenster stand");
}

// A task for the window's thread that tells how long it had to wait there.
struct Probe {
  std::chrono::steady_clock::time_point beginn = std::chrono::steady_clock::now();
  std::atomic<bool> gelaufen = false;
  std::atomic<int64_t> dauer = 0;

  int64_t bisher() const {
    return gelaufen ? dauer.load()
                    : (std::chrono::steady_clock::now() - beginn) / std::chrono::milliseconds(1);
  }
  void laufen() {
    dauer = bisher();
    gelaufen = true;
  }
};

// A mail address, in web addresses as well, or as long and mixed as only keys and ids are.
bool gehoert_jemandem(std::string_view wort) {
  for (const std::string_view at : {"@", "%40"})
    if (const size_t i = wort.find(at); i != wort.npos && i > 0 && i + at.size() < wort.size()) return true;
  const auto ziffern = std::ranges::count_if(wort, [](char c) { return c >= '0' && c <= '9'; });
  return wort.size() >= 20 && ziffern >= 2;
}

// The user may send this log to others, and errors quote what they are about: a subject, a name, an answer of
// a server. All that stands in quotation marks goes, and what tells whom it concerns.
std::string verschwiegen(std::string_view text) {
  constexpr std::string_view auf = "„", zu = "“", trenner = " \t\n<>()[]{},;:\"'`/=|";
  std::string rest;
  while (!text.empty()) {
    if (text.starts_with("[/")) {  // how the standard library quotes the names of files
      rest += "[…]";
      text.remove_prefix(std::min(text.find(']'), text.size() - 1) + 1);
      continue;
    }
    if (text.starts_with(auf)) {
      rest += "„…“";
      const size_t ende = text.rfind(zu);  // what is quoted may hold such marks itself
      text.remove_prefix(ende == text.npos ? text.size() : ende + zu.size());
      continue;
    }
    const size_t wortende = std::min({text.find_first_of(trenner), text.find(auf, 1), text.size()});
    const std::string_view wort = text.substr(0, wortende);
    rest += gehoert_jemandem(wort) ? "…" : wort;
    text.remove_prefix(wortende);
    if (text.empty() || text.starts_with(auf)) continue;  // no separator
    rest += text.front();
    text.remove_prefix(1);
  }
  return rest;
}

}  // namespace

void oeffnen(const std::filesystem::path& datenverzeichnis) {
  const std::filesystem::path pfad = datenverzeichnis / "leistung.log";
  std::error_code egal;
  if (const uintmax_t groesse = std::filesystem::file_size(pfad, egal); !egal && groesse >= kVoll) {
    std::filesystem::path alt = pfad;
    std::filesystem::rename(pfad, alt += ".alt", egal);
  }
  Protokoll& p = protokoll();
  {
    const std::lock_guard lock(p.mutex);
    if (p.datei >= 0) ::close(p.datei);
    p.datei = ::open(pfad.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0666);
    p.pfad = pfad;
  }
  base::wartemelder = warten_melden;
  base::haltemelder = gehalten;
}

void schreiben(std::string_view art, uint64_t millisekunden, std::string_view text) {
  const int64_t jetzt = now_ms();
  char uhrzeit[16];
  std::snprintf(uhrzeit, sizeof uhrzeit, "%02u:%02u:%02u.%03u", static_cast<unsigned>(jetzt / 3'600'000 % 24),
                static_cast<unsigned>(jetzt / 60'000 % 60), static_cast<unsigned>(jetzt / 1'000 % 60),
                static_cast<unsigned>(jetzt % 1'000));
  std::string zeile = uhrzeit;
  zeile.append("\t").append(art).append("\t").append(std::to_string(millisekunden));
  zeile.append("\t").append(text).append("\n");

  Protokoll& p = protokoll();
  ++p.zeilen;
  const std::lock_guard lock(p.mutex);
  if (p.datei >= 0 && ::write(p.datei, zeile.data(), zeile.size()) < 0) return;  // a lost record is no matter
}

void fehler(std::string_view text) {
  std::string zeile = verschwiegen(text);
  std::ranges::replace(zeile, '\n', ' ');
  schreiben("fehler", 0, zeile);
  std::fprintf(stderr, "%s\n", zeile.c_str());
}

std::optional<std::filesystem::path> pfad() {
  Protokoll& p = protokoll();
  const std::lock_guard lock(p.mutex);
  return p.pfad;
}

std::optional<std::string> auszug() {
  const auto datei = pfad();
  if (!datei) return std::nullopt;
  auto inhalt = base::datei_lesen(*datei);
  if (!inhalt || !base::is_valid_utf8(*inhalt)) return std::nullopt;
  return std::move(*inhalt);
}

uint64_t zeilen() {
  return protokoll().zeilen;
}
int64_t laengste_blockade_ms() {
  return protokoll().laengste_blockade;
}

void fenster_bewachen(const std::function<bool(std::function<void()>)>& post) {
  // Shared with the window's thread, which may run it long after the watch has given it up.
  std::shared_ptr<Probe> probe;
  // Mostly the last probe ran at once, and this thread didn't have to wake up for it.
  while (base::rest(kWacheAlle)) {
    while (probe && !probe->gelaufen && probe->bisher() <= kAufgebenNachMs)
      if (!base::rest(std::chrono::milliseconds(20))) return;
    if (probe && probe->bisher() >= kBlockadeAbMs) blockade_melden(probe->bisher());
    probe = std::make_shared<Probe>();
    if (!post([probe] { probe->laufen(); })) return;
  }
}

}  // namespace tamrek::leistung
