#pragma once

#include <algorithm>
#include <cstdio>
#include <ctime>

// The frame of the benchmarks: prints how long something takes as a multiple of the bare work underneath it.
//
//   int main() {
//     bench::Vergleich vergleich;
//     vergleich("list of 10,000 rows", 1.5, [&] { store.liste…; }, [&] { sqlite3_step…; });
//     return vergleich.ergebnis();
//   }
namespace bench {

// What a clock tells for a piece of work. Those of the processor count what this process or thread does
// itself: other programs on the machine hardly change them.
inline constexpr clockid_t wanduhr = CLOCK_MONOTONIC, prozessor = CLOCK_PROCESS_CPUTIME_ID,
                           faden = CLOCK_THREAD_CPUTIME_ID;
inline double seconds(auto&& work, clockid_t uhr = wanduhr) {
  const auto stand = [uhr] {
    timespec zeit{};
    clock_gettime(uhr, &zeit);
    return static_cast<double>(zeit.tv_sec) + static_cast<double>(zeit.tv_nsec) / 1e9;
  };
  const double anfang = stand();
  work();
  return stand() - anfang;
}

class Vergleich {
public:
  // The clock is for comparisons; limits are about what passes on the wall.
  explicit Vergleich(clockid_t uhr = wanduhr) : uhr_(uhr) {}

  // Runs both in turn and takes the best time of each: other programs can only make a run slower.
  void operator()(const char* name, double grenze, auto&& eigenes, auto&& blankes, int runden = 9) {
    double eigene = seconds(eigenes, uhr_), blanke = seconds(blankes, uhr_);
    for (int i = 1; i < runden; ++i) {
      blanke = std::min(blanke, seconds(blankes, uhr_));
      eigene = std::min(eigene, seconds(eigenes, uhr_));
    }
    zeile(name, grenze, eigene, blanke);
  }

  // For work that cannot be repeated: the caller measured it.
  void zeile(const char* name, double grenze, double eigene, double blanke) {
    const double faktor = eigene / blanke;
    const bool gut = faktor <= grenze;
    std::printf("%-44s %10.3f ms %10.3f ms   x %5.2f  (at most %.1f)%s\n", name, eigene * 1e3, blanke * 1e3,
                faktor, grenze, gut ? "" : "  TOO SLOW");
    std::fflush(stdout);
    alles_gut_ = alles_gut_ && gut;
  }

  // For what the user waits for: an absolute limit, in seconds.
  void zeitgrenze(const char* name, double grenze, auto&& arbeit, int runden = 9) {
    double zeit = seconds(arbeit);
    for (int i = 1; i < runden; ++i) zeit = std::min(zeit, seconds(arbeit));
    std::printf("%-44s %10.3f ms   (at most %.0f ms)%s\n", name, zeit * 1e3, grenze * 1e3,
                zeit <= grenze ? "" : "  TOO SLOW");
    std::fflush(stdout);
    alles_gut_ = alles_gut_ && zeit <= grenze;
  }

  int ergebnis() const { return alles_gut_ ? 0 : 1; }

private:
  clockid_t uhr_;
  bool alles_gut_ = true;
};

}  // namespace bench
