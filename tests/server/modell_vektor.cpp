#include <array>
#include <cmath>
#include <string_view>

#include "server/modell.h"
#include "server/text.h"

namespace server {

namespace {

// Beginnings of words that mean nearly the same, one group a line.
constexpr std::string_view groups[] = {
    "rechnung zahl überweis betrag fällig buchhalt konto mahnung kosten bezahl",
    "angebot preis nachlass kalkulation offerte rabatt vergabe",
    "termin besprech treffen meeting gespräch verabred jour",
    "urlaub ferien abwesen vertret freie erhol",
    "kran ausleger hebe traglast seilwinde verladebrücke fördertechnik",
    "liefer versand ware bestell sendung spedition transport verzug",
    "defekt störung ausfall kaputt überhitz fehler stillstand reparatur panne motor",
    "reise fahrkarte hotel zimmer bahn abfahrt flug buchung dienstreise",
    "vertrag verlänger kündig laufzeit unterschrift ausfertig",
    "prüf qualität reklamation messung abweich charge mangel",
    "bau halle statik genehmig brandschutz architekt umbau",
    "essen mittag tisch restaurant kantine hunger",
    "strom energie verbrauch stadtwerke",
};
constexpr size_t width = 256;

// Upper-case umlauts, too: they differ from the small ones in one bit of the second byte.
std::string small(std::string_view text) {
  std::string result = lower(text);
  for (size_t i = 1; i < result.size(); ++i)
    if (result[i - 1] == '\xC3' && result[i] < '\x9F') result[i] = static_cast<char>(result[i] | 0x20);
  return result;
}

}  // namespace

std::vector<float> meaning(const std::string& text) {
  std::vector<float> vector(width, 0.0f);
  std::string word;
  for (const char c : small(text) + " ") {
    if ((c >= 'a' && c <= 'z') || (c & 0x80)) {
      word += c;
      continue;
    }
    if (word.size() > 3) {
      for (size_t group = 0; group < std::size(groups); ++group)
        for (const std::string& stem : split(groups[group], ' '))
          if (word.contains(stem)) vector[group] += 3;
      uint32_t hash = 2166136261;
      for (const char each : word.substr(0, 7)) hash = (hash ^ static_cast<unsigned char>(each)) * 16777619;
      vector[std::size(groups) + hash % (width - std::size(groups))] += 1;
    }
    word.clear();
  }
  float length = 0;
  for (const float each : vector) length += each * each;
  if (length == 0) vector[width - 1] = length = 1;
  for (float& each : vector) each /= std::sqrt(length);
  return vector;
}

}  // namespace server
