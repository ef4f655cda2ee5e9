#include "dokument/schnitte.h"

#include <algorithm>
#include <optional>

#include "base/result.h"
#include "base/unicode.h"

namespace tamrek_dokument {
namespace {

using std::string;
using std::string_view;

// One face of a file. The offsets in its directory count from the beginning of the file.
class Schrift {
public:
  static std::optional<Schrift> oeffnen(string_view datei, uint32_t ab) {
    const uint32_t art = zahl(datei, ab, 4);
    const bool bekannt = art == 0x00010000 || art == 0x4f54544f || art == 0x74727565;  // OTTO, true
    Schrift schrift(datei, ausschnitt(datei, ab + 12, size_t{16} * zahl(datei, ab + 4, 2)));
    if (!bekannt || schrift.tabelle("head").size() < 54 || schrift.tabelle("hhea").size() < 36 ||
        schrift.tabelle("maxp").size() < 6)
      return std::nullopt;
    return schrift;
  }

  string_view tabelle(string_view name) const {
    for (size_t i = 0; i + 16 <= verzeichnis_.size(); i += 16)
      if (verzeichnis_.substr(i, 4) == name)
        return ausschnitt(datei_, zahl(verzeichnis_, i + 8, 4), zahl(verzeichnis_, i + 12, 4));
    return {};
  }

private:
  Schrift(string_view datei, string_view verzeichnis) : datei_(datei), verzeichnis_(verzeichnis) {}
  string_view datei_, verzeichnis_;
};

// ---- names

struct Name {
  uint32_t plattform, kodierung, sprache, art;
  string_view bytes;
};

std::vector<Name> namen_von(string_view tabelle) {
  std::vector<Name> namen;
  const size_t texte = zahl(tabelle, 4, 2);
  for (size_t i = 0, zahl_der = zahl(tabelle, 2, 2); i < zahl_der; ++i) {
    const string_view satz = ausschnitt(tabelle, 6 + 12 * i, 12);
    if (satz.empty()) break;
    namen.push_back({zahl(satz, 0, 2), zahl(satz, 2, 2), zahl(satz, 4, 2), zahl(satz, 6, 2),
                     ausschnitt(tabelle, texte + zahl(satz, 10, 2), zahl(satz, 8, 2))});
  }
  return namen;
}

std::optional<string> aus_utf16(string_view bytes) {
  if (bytes.size() % 2) return std::nullopt;
  string text;
  for (size_t i = 0; i < bytes.size(); i += 2) {
    char32_t zeichen = zahl(bytes, i, 2);
    if (zeichen >= 0xd800 && zeichen < 0xe000) {
      const char32_t zweites = zahl(bytes, i + 2, 2);
      if (zeichen >= 0xdc00 || zweites < 0xdc00 || zweites >= 0xe000) return std::nullopt;
      zeichen = 0x10000 + ((zeichen - 0xd800) << 10) + (zweites - 0xdc00);
      i += 2;
    }
    base::append_char(text, zeichen);
  }
  return text;
}

string familienname(const std::vector<Name>& namen, uint32_t art) {
  constexpr uint32_t englisch = 9;
  std::optional<string> erster, englischer;
  const Name* ohne_plattform = nullptr;
  for (const Name& name : namen) {
    if (name.art != art || name.bytes.empty()) continue;
    if (name.plattform == 0) ohne_plattform = &name;
    if (name.plattform != 3 || name.kodierung > 1) continue;
    const auto text = aus_utf16(name.bytes);
    if (!text) continue;
    if (!erster) erster = text;
    if ((name.sprache & 0x3ff) == englisch) englischer = text;
  }
  if (englischer) return *englischer;
  if (erster) return *erster;
  return ohne_plattform ? aus_utf16(ohne_plattform->bytes).value_or("") : "";
}

std::vector<string> andere_namen(const std::vector<Name>& namen, const string& familie) {
  for (const Name& name : namen) {
    const bool lesbar =
        name.plattform == 0 ||
        (name.plattform == 3 && (name.kodierung == 0 || name.kodierung == 1 || name.kodierung == 10));
    if (name.art != 1 || !lesbar) continue;
    const auto text = aus_utf16(name.bytes);
    if (text && !text->empty() && !text->contains(familie) && !familie.contains(*text)) return {*text};
  }
  return {};
}

// ---- what the tables say

// The character sets that a font has a map for, as bits of its first code-page range.
uint32_t codeseiten_aus(string_view cmap) {
  constexpr uint32_t bits[] = {1u << 31, 0, 1u << 17, 1u << 18, 1u << 20, 1u << 19, 1u << 21};
  constexpr uint32_t formate[] = {0, 2, 4, 6, 8, 10, 12, 13, 14};
  uint32_t gesetzt = 0;
  for (size_t i = 0, karten = zahl(cmap, 2, 2); i < karten; ++i) {
    const string_view satz = ausschnitt(cmap, 4 + 8 * i, 8);
    const string_view karte = ausschnitt(cmap, zahl(satz, 4, 4), 2);
    if (satz.empty() || karte.empty() || !std::ranges::count(formate, zahl(karte, 0, 2))) break;
    const uint32_t kodierung = zahl(satz, 2, 2);
    if (zahl(satz, 0, 2) == 3 && kodierung < std::size(bits)) gesetzt |= bits[kodierung];
  }
  return gesetzt;
}

std::optional<Schnitt> schnitt_von(const Schrift& schrift) {
  const string_view os2 = schrift.tabelle("OS/2"), post = schrift.tabelle("post");
  const auto u16 = [&](size_t ab) { return static_cast<uint16_t>(zahl(os2, ab, 2)); };
  const uint16_t version = u16(0);
  const uint16_t stil = u16(62);

  const auto namen = namen_von(schrift.tabelle("name"));
  constexpr uint32_t familie = 1, wws_familie = 21, wws = 1 << 8;
  Schnitt schnitt;
  if (!(stil & wws)) schnitt.familie = familienname(namen, wws_familie);
  if (schnitt.familie.empty()) schnitt.familie = familienname(namen, familie);
  if (schnitt.familie.empty()) return std::nullopt;
  schnitt.andere_namen = andere_namen(namen, schnitt.familie);

  for (size_t i = 0; i < 4; ++i) schnitt.unicode[i] = zahl(os2, 42 + 4 * i, 4);
  if (version >= 1) schnitt.codeseiten = {zahl(os2, 78, 4), zahl(os2, 82, 4)};
  schnitt.codeseiten[0] |= codeseiten_aus(schrift.tabelle("cmap"));
  std::ranges::copy(ausschnitt(os2, 32, 10), schnitt.panose.begin());
  schnitt.staerke = u16(4);
  schnitt.breite = u16(6);
  schnitt.einbettung = u16(8);
  schnitt.klasse = u16(30);
  schnitt.format = schrift.tabelle("CFF ").empty() ? 1 : 2;

  const uint32_t einheiten = zahl(schrift.tabelle("head"), 18, 2);
  const auto mass = [&](size_t ab) {
    const double wert = static_cast<int16_t>(u16(ab)) * (einheiten ? 1000.0 / einheiten : 0);
    return static_cast<int16_t>(std::clamp(wert, -32768.0, 32767.0));
  };
  schnitt.masse = {mass(2), mass(68), mass(70), mass(72)};
  if (version >= 2) {
    schnitt.masse[4] = mass(86);
    schnitt.masse[5] = mass(88);
  }

  schnitt.fett = stil & 1 << 5;
  schnitt.kursiv = stil & 1 || zahl(post, 4, 4) || (version >= 4 && stil & 1 << 9);
  schnitt.feste_breite = zahl(post, 12, 4);
  return schnitt;
}

void anfuegen(string& satz, uint32_t wert, int bytes) {
  for (int i = 0; i < bytes; ++i) satz += static_cast<char>(wert >> (8 * i) & 0xff);
}

void anfuegen(string& satz, string_view text) {
  anfuegen(satz, static_cast<uint32_t>(text.size()), 4);
  satz += text;
}

}  // namespace

string_view ausschnitt(string_view bytes, size_t ab, size_t laenge) {
  return ab > bytes.size() || laenge > bytes.size() - ab ? string_view() : bytes.substr(ab, laenge);
}

uint32_t zahl(string_view bytes, size_t ab, size_t laenge) {
  uint32_t wert = 0;
  for (const unsigned char byte : ausschnitt(bytes, ab, laenge)) wert = wert << 8 | byte;
  return wert;
}

base::Result<std::vector<Schnitt>, string> schnitte_lesen(string_view datei, uint32_t nummer) {
  const bool sammlung = datei.size() >= 12 && datei.starts_with("ttcf");
  // However many it claims to have, each needs an entry.
  const size_t zahl_der = sammlung ? std::min<size_t>(zahl(datei, 8, 4), (datei.size() - 12) / 4) : 1;
  std::vector<Schnitt> schnitte;
  for (size_t i = 0; i < zahl_der; ++i) {
    const auto schrift = Schrift::oeffnen(datei, sammlung ? zahl(datei, 12 + 4 * i, 4) : 0);
    auto schnitt = schrift ? schnitt_von(*schrift) : std::nullopt;
    if (!schnitt) continue;
    schnitt->datei = nummer;
    schnitt->nummer = static_cast<uint32_t>(i);
    schnitte.push_back(std::move(*schnitt));
  }
  if (schnitte.empty()) return std::unexpected("keine lesbare Schrift darin");
  return schnitte;
}

string satz_schreiben(const Schnitt& schnitt, string_view pfad) {
  string satz;
  anfuegen(satz, schnitt.familie);
  anfuegen(satz, static_cast<uint32_t>(schnitt.andere_namen.size()), 4);
  for (const string& name : schnitt.andere_namen) anfuegen(satz, name);
  anfuegen(satz, pfad);
  for (const uint32_t wert :
       {schnitt.nummer, uint32_t{schnitt.kursiv}, uint32_t{schnitt.fett}, uint32_t{schnitt.feste_breite}})
    anfuegen(satz, wert, 4);
  anfuegen(satz, string_view(schnitt.panose.data(), schnitt.panose.size()));
  for (const uint32_t wert : schnitt.unicode) anfuegen(satz, wert, 4);
  for (const uint32_t wert : schnitt.codeseiten) anfuegen(satz, wert, 4);
  for (const uint16_t wert : {schnitt.staerke, schnitt.breite, schnitt.klasse, schnitt.format})
    anfuegen(satz, wert, 2);
  for (const int16_t wert : schnitt.masse) anfuegen(satz, static_cast<uint16_t>(wert), 2);
  anfuegen(satz, schnitt.einbettung, 2);
  string mit_laenge;
  anfuegen(mit_laenge, static_cast<uint32_t>(satz.size() + 4), 4);
  return mit_laenge + satz;
}

}  // namespace tamrek_dokument
