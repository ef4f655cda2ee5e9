#include "diktat/wav.h"

#include <algorithm>
#include <cstdint>

namespace tamrek_diktat {
namespace {

uint32_t zahl(std::string_view bytes, size_t stelle, size_t breite) {
  uint32_t wert = 0;
  for (size_t i = breite; i-- > 0;) wert = wert << 8 | static_cast<uint8_t>(bytes[stelle + i]);
  return wert;
}

}  // namespace

Result<std::vector<float>> pcm_aus_wav(std::string_view datei) {
  const auto abgelehnt = [](const std::string& grund) {
    return unbrauchbar("Die Aufnahme ist unbrauchbar: " + grund);
  };
  if (datei.size() < 12 || !datei.starts_with("RIFF") || datei.substr(8, 4) != "WAVE")
    return abgelehnt("das ist keine WAV-Datei");

  uint32_t kanaele = 0, rate = 0, bits = 0;
  std::string_view daten;
  for (size_t stelle = 12; stelle <= datei.size() && datei.size() - stelle >= 8;) {
    const std::string_view art = datei.substr(stelle, 4);
    const size_t laenge = zahl(datei, stelle + 4, 4);
    const std::string_view inhalt = datei.substr(stelle + 8, laenge);
    if (art == "data") {
      daten = inhalt;
    } else if (art == "fmt " && inhalt.size() >= 16) {
      kanaele = zahl(inhalt, 2, 2);
      rate = zahl(inhalt, 4, 4);
      bits = zahl(inhalt, 14, 2);
    }
    stelle += 8 + laenge + laenge % 2;
  }

  if (rate != abtastrate)
    return abgelehnt("sie hat " + std::to_string(rate) + " Hz statt " + std::to_string(abtastrate) + " Hz");
  if (kanaele != 1) return abgelehnt("sie hat " + std::to_string(kanaele) + " Kanäle statt einem");
  if (bits != 16) return abgelehnt("sie hat " + std::to_string(bits) + " Bit statt 16");
  if (daten.empty()) return std::unexpected(HoerFehler{HoerFehler::Art::leer});

  std::vector<float> werte(daten.size() / 2);
  for (size_t i = 0; i < werte.size(); ++i)
    werte[i] = static_cast<float>(static_cast<int16_t>(zahl(daten, 2 * i, 2))) / 32768;
  return werte;
}

}  // namespace tamrek_diktat
