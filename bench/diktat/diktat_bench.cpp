// How long a recording of 10 seconds takes with models of the sizes that people use, beside what the machine
// needs for the matrix products alone. The weights are random: what they say makes no difference to the time.
#include <cstdio>
#include <fstream>
#include <random>

#include "base/json.h"
#include "base/testordner.h"
#include "diktat/modell.h"
#include "vergleich.h"

namespace {

using diktat_test::Masse;

constexpr double sekunden = 10;
constexpr size_t stuecke = 40;  // that ten seconds of quick speech have

// Answers the number of parameters.
double modell_schreiben(const Masse& masse, const tamrek_diktat::Modellpfade& pfade) {
  std::vector<uint16_t> zufall(1 << 22);
  std::mt19937 wuerfel(1);
  for (uint16_t& bits : zufall) {  // 16-bit numbers of at most a sixteenth
    const unsigned wurf = wuerfel();
    bits = static_cast<uint16_t>((wurf & 0x8000) | (wurf & 0x7fff) % (11 << 10));
  }
  base::Json kopf = base::Json::object();
  uint64_t ende = 0;
  for (const auto& [name, form] : masse.formen()) {
    uint64_t bytes = 2;
    for (const size_t n : form) bytes *= n;
    kopf.set(name, base::Json::object({{"dtype", "F16"},
                                       {"shape", form},
                                       {"data_offsets", base::Json::list({ende, ende + bytes})}}));
    ende += bytes;
  }
  const std::string text = kopf.write();
  const uint64_t laenge = text.size();
  std::ofstream datei(pfade.gewichte, std::ios::binary);
  datei.write(reinterpret_cast<const char*>(&laenge), 8) << text;
  for (uint64_t rest = ende; rest > 0;) {
    const uint64_t jetzt = std::min(rest, uint64_t{2} * zufall.size());
    datei.write(reinterpret_cast<const char*>(zufall.data()), static_cast<std::streamsize>(jetzt));
    rest -= jetzt;
  }
  // Without the sign for the end, so that the number of pieces is the same each time.
  diktat_test::datei(pfade.konfiguration,
                     masse.konfiguration({diktat_test::Modell::nummer("<|endoftext|>")}));
  diktat_test::datei(pfade.tokenizer, diktat_test::Modell::tokenizer());
  return static_cast<double>(ende) / 2;
}

// Multiplications that one window needs, not counting those for the pieces that are written.
double produkte(const Masse& m) {
  const double breite = static_cast<double>(m.breite), momente = 1500;
  const double schicht =
      4 * breite * breite + 2 * breite * static_cast<double>(m.innen) + 2 * momente * breite;
  return momente * (static_cast<double>(m.hoerschichten) * schicht +
                    static_cast<double>(m.schreibschichten) * 2 * breite * breite +
                    breite * 3 * (2 * static_cast<double>(m.tonlagen) + breite));
}

// Seconds that all cores need for so many multiplications in large matrices.
double blank(double anzahl) {
  constexpr size_t n = 1536;
  static tamrek_diktat::Kerne kerne;
  static const std::string null(4 * n * n, '\0');
  static const std::vector<float> x(n * n, 1);
  static std::vector<float> ziel(n * n);
  const tamrek_diktat::Linear schicht{{null.data(), tamrek_diktat::Matrix::Zahl::f32, n, n}, {}};
  double beste = 1e9;
  for (int i = 0; i < 30; ++i)
    beste = std::min(beste, bench::seconds([&] { linear(kerne, schicht, x.data(), n, ziel.data()); }));
  return beste / (double{n} * n * n) * anzahl;
}

}  // namespace

int main() {
  if (const auto geladen = tamrek_diktat::rechenwerk_laden(); !geladen) {
    std::puts(geladen.error().c_str());
    return 1;
  }
  const std::vector<float> aufnahme = diktat_test::ton(sekunden);
  bool gut = true;
  const struct {
    Masse masse;
    double grenze;  // seconds
  } modelle[] = {{{80, 384, 6, 1536, 4, 4, 2 * stuecke, 51865}, sekunden / 4},
                 {{80, 768, 12, 3072, 12, 12, 2 * stuecke, 51865}, sekunden / 2},
                 {{128, 1280, 20, 5120, 32, 4, 2 * stuecke, 51866}, sekunden}};
  for (const auto& [masse, grenze] : modelle) {
    const Testordner ordner;
    const tamrek_diktat::Modellpfade pfade{ordner.pfad / "gewichte", ordner.pfad / "worte",
                                           ordner.pfad / "aufbau"};
    const double parameter = modell_schreiben(masse, pfade);
    double laden = 1e9, umschreiben = 1e9;
    for (int i = 0; i < 4; ++i) {
      laden = std::min(laden, bench::seconds([&] { tamrek_diktat::Hoerer::laden(pfade); }));
      const auto hoerer = tamrek_diktat::Hoerer::laden(pfade);
      if (!hoerer) return std::puts(hoerer.error().text().c_str()), 1;
      umschreiben = std::min(umschreiben, bench::seconds([&] { hoerer->umschreiben(aufnahme); }));
    }
    const double ganzes = laden + umschreiben, blankes = blank(produkte(masse));
    std::printf(
        "%4.0f million parameters: %5.2f s (%.2f s to load), matrix products alone %5.2f s  x %.1f  (at most "
        "%.1f s)%s\n",
        parameter / 1e6, ganzes, laden, blankes, ganzes / blankes, grenze,
        ganzes > grenze ? "  TOO SLOW" : "");
    std::fflush(stdout);
    gut = gut && ganzes <= grenze;
  }
  return gut ? 0 : 1;
}
