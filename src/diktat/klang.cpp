#include "diktat/klang.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "diktat/rechnen.h"
#include "diktat/wav.h"

namespace tamrek_diktat {
namespace {

constexpr size_t ausschnitt = 400, schritt = 160;  // samples
constexpr size_t frequenzen = ausschnitt / 2 + 1;
constexpr double hoechste = abtastrate / 2.0;

// The mel scale in Slaney's form: even up to 1,000 Hz, logarithmic above.
const double log_schritt = std::log(6.4) / 27;
double mel(double hz) {
  return hz < 1000 ? hz * 3 / 200 : 15 + std::log(hz / 1000) / log_schritt;
}
double hertz(double mel) {
  return mel < 15 ? mel * 200 / 3 : 1000 * std::exp((mel - 15) * log_schritt);
}

}  // namespace

Klang::Klang(size_t tonlagen)
    : tonlagen_(tonlagen), filter_(frequenzen * tonlagen), wellen_(ausschnitt * 2 * frequenzen) {
  // Each pitch is a triangle that begins at the peak of the one below and ends at that of the one above; all
  // have the same area.
  const double abstand = mel(hoechste) / static_cast<double>(tonlagen + 1);
  for (size_t i = 0; i < tonlagen; ++i) {
    const auto lage = static_cast<double>(i);
    const double links = hertz(lage * abstand), mitte = hertz((lage + 1) * abstand),
                 rechts = hertz((lage + 2) * abstand);
    for (size_t f = 0; f < frequenzen; ++f) {
      const double hz = static_cast<double>(f) * abtastrate / ausschnitt;
      const double hoehe = std::min((hz - links) / (mitte - links), (rechts - hz) / (rechts - mitte));
      filter_[f * tonlagen + i] = std::max(0.0, hoehe) * 2 / (rechts - links);
    }
  }
  for (size_t i = 0; i < ausschnitt; ++i) {
    const double winkel = 2 * std::numbers::pi / ausschnitt;
    const double blende = 0.5 - 0.5 * std::cos(winkel * static_cast<double>(i));
    for (size_t f = 0; f < frequenzen; ++f) {
      const double stelle = winkel * static_cast<double>(i * f % ausschnitt);
      wellen_[i * 2 * frequenzen + f] = blende * std::cos(stelle);
      wellen_[i * 2 * frequenzen + frequenzen + f] = blende * std::sin(stelle);
    }
  }
}

std::vector<float> Klang::bilder(Kerne& kerne, std::span<const float> aufnahme) const {
  const size_t fenster =
      std::max<size_t>(1, (aufnahme.size() / schritt + fenster_bilder - 1) / fenster_bilder);
  const size_t anzahl = fenster * fenster_bilder;
  const auto laenge = static_cast<std::ptrdiff_t>(anzahl * schritt);
  // Each picture shows what is around its moment; beyond both ends the sound is mirrored.
  const auto ton = [&](std::ptrdiff_t stelle) {
    stelle = std::abs(stelle);
    if (stelle >= laenge) stelle = 2 * (laenge - 1) - stelle;
    const auto i = static_cast<size_t>(stelle);
    return i < aufnahme.size() ? double{aufnahme[i]} : 0;
  };

  std::vector<float> bilder(anzahl * tonlagen_);
  constexpr size_t auf_einmal = 250;
  kerne.fuer(anzahl / auf_einmal, [&](size_t teil) {
    std::vector<double> toene(auf_einmal * ausschnitt), spektrum(auf_einmal * 2 * frequenzen),
        staerke(auf_einmal * frequenzen), lagen(auf_einmal * tonlagen_);
    for (size_t b = 0; b < auf_einmal; ++b) {
      const auto ab = static_cast<std::ptrdiff_t>((teil * auf_einmal + b) * schritt) -
                      static_cast<std::ptrdiff_t>(ausschnitt / 2);
      for (size_t i = 0; i < ausschnitt; ++i)
        toene[b * ausschnitt + i] = ton(ab + static_cast<std::ptrdiff_t>(i));
    }
    produkt(toene.data(), wellen_.data(), spektrum.data(), auf_einmal, ausschnitt, 2 * frequenzen);
    for (size_t b = 0; b < auf_einmal; ++b)
      for (size_t f = 0; f < frequenzen; ++f) {
        const double re = spektrum[b * 2 * frequenzen + f], im = spektrum[(b * 2 + 1) * frequenzen + f];
        staerke[b * frequenzen + f] = re * re + im * im;
      }
    produkt(staerke.data(), filter_.data(), lagen.data(), auf_einmal, frequenzen, tonlagen_);
    for (size_t i = 0; i < lagen.size(); ++i)
      bilder[teil * lagen.size() + i] = static_cast<float>(std::log10(std::max(lagen[i], 1e-10)));
  });

  const float leiseste = std::ranges::max(bilder) - 8;
  for (float& wert : bilder) wert = std::max(wert, leiseste) / 4 + 1;
  return bilder;
}

}  // namespace tamrek_diktat
