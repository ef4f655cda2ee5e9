#include "diktat/wav.h"

#include <gmock/gmock.h>

namespace tamrek_diktat {
namespace {

using testing::ElementsAre;

std::string zahl(unsigned wert, size_t breite) {
  std::string bytes;
  for (; breite-- > 0; wert >>= 8) bytes += static_cast<char>(wert);
  return bytes;
}
std::string stueck(const std::string& art, const std::string& inhalt) {
  return art + zahl(static_cast<unsigned>(inhalt.size()), 4) + inhalt + std::string(inhalt.size() % 2, '\0');
}
std::string format(unsigned rate, unsigned kanaele, unsigned bits, unsigned art = 1) {
  return stueck("fmt ", zahl(art, 2) + zahl(kanaele, 2) + zahl(rate, 4) + zahl(0, 6) + zahl(bits, 2));
}
const std::string kopf = "RIFF" + zahl(0, 4) + "WAVE";

TEST(Wav, TakesOnlyTheFormThatTheModelHears) {
  const std::string daten = stueck("data", zahl(0x7fff, 2) + zahl(0x8000, 2) + "x");
  const std::string davor = "Das Diktatmodell ist unbrauchbar: Die Aufnahme ist unbrauchbar: ";
  const std::pair<std::string, std::string> faelle[] = {
      {"", davor + "das ist keine WAV-Datei"},
      {"RIFF1234WAV", davor + "das ist keine WAV-Datei"},
      {"RIFX" + kopf.substr(4) + format(16000, 1, 16) + daten, davor + "das ist keine WAV-Datei"},
      {kopf + "fmt \x10", davor + "sie hat 0 Hz statt 16000 Hz"},
      {kopf + stueck("fmt ", "kurz") + daten, davor + "sie hat 0 Hz statt 16000 Hz"},
      {kopf + format(44100, 2, 16) + daten, davor + "sie hat 44100 Hz statt 16000 Hz"},
      {kopf + format(16000, 2, 8) + daten, davor + "sie hat 2 Kanäle statt einem"},
      {kopf + format(16000, 1, 8) + daten, davor + "sie hat 8 Bit statt 16"},
      {kopf + format(16000, 1, 16), "Die Aufnahme ist leer."},
      {kopf + format(16000, 1, 16) + stueck("data", ""), "Die Aufnahme ist leer."},
  };
  for (const auto& [datei, satz] : faelle) {
    const auto werte = pcm_aus_wav(datei);
    ASSERT_FALSE(werte) << satz;
    EXPECT_EQ(werte.error().text(), satz);
  }
  EXPECT_THAT(
      *pcm_aus_wav(kopf + format(8000, 1, 8) + stueck("LIST", "abc") + format(16000, 1, 16, 65534) + daten),
      ElementsAre(32767 / 32768.F, -1.F));
  EXPECT_THAT(*pcm_aus_wav(kopf + format(16000, 1, 16) + "data" + zahl(0xffffffff, 4) + zahl(0x4000, 2)),
              ElementsAre(0.5F));
}

}  // namespace
}  // namespace tamrek_diktat
