#include "agent/zahlen.h"

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <set>

#include "agent/sprache.h"
#include "base/unicode.h"

namespace tamrek_agent {

namespace {

bool ziffer(char c) {
  return c >= '0' && c <= '9';
}

constexpr std::array<std::string_view, 13> zahlworte = {"null", "eins",  "zwei",   "drei", "vier",
                                                        "fünf", "sechs", "sieben", "acht", "neun",
                                                        "zehn", "elf",   "zwölf"};
// Without their endings. "Achten" is what people ask for, too.
constexpr std::array<std::string_view, 13> ordnungszahlen = {"",      "erst",   "zweit", "dritt", "viert",
                                                             "fünft", "sechst", "siebt", "",      "neunt",
                                                             "zehnt", "elft",   "zwölft"};
constexpr std::array<std::string_view, 13> monate = {"",        "januar",   "februar", "märz",   "april",
                                                     "mai",     "juni",     "juli",    "august", "september",
                                                     "oktober", "november", "dezember"};
constexpr std::pair<std::string_view, size_t> kurze_monate[] = {
    {"jan", 1}, {"feb", 2}, {"mrz", 3},  {"apr", 4},  {"jun", 6},  {"jul", 7},
    {"aug", 8}, {"sep", 9}, {"sept", 9}, {"okt", 10}, {"nov", 11}, {"dez", 12}};
constexpr std::pair<std::string_view, size_t> vielfache[] = {{"tausend", 3},    {"tsd", 3},     {"k", 3},
                                                             {"millionen", 6},  {"million", 6}, {"mio", 6},
                                                             {"milliarden", 9}, {"mrd", 9}};

template <size_t N>
std::string stelle(const std::array<std::string_view, N>& worte, std::string_view wort) {
  const auto gefunden = std::ranges::find(worte, wort);
  return wort.empty() || gefunden == worte.end() ? "" : std::to_string(gefunden - worte.begin());
}

std::string monatsstelle(std::string_view wort) {
  for (const auto& [name, monat] : kurze_monate)
    if (name == wort) return std::to_string(monat);
  return stelle(monate, wort);
}

// "Zwei", "zweiter" and "zweieinhalb"; "" when a word is no number.
std::string zahlwert(std::string_view wort) {
  constexpr std::string_view einhalb = "einhalb";
  if (wort == "anderthalb" || wort == "eineinhalb") return "1,5";
  if (wort.ends_with(einhalb))
    if (const std::string ganze = stelle(zahlworte, wort.substr(0, wort.size() - einhalb.size()));
        !ganze.empty())
      return ganze + ",5";
  if (std::string wert = stelle(zahlworte, wort); !wert.empty()) return wert;
  for (const std::string_view endung : {"e", "en", "er", "em", "es"})
    if (wort.ends_with(endung))
      if (std::string wert = stelle(ordnungszahlen, wort.substr(0, wort.size() - endung.size()));
          !wert.empty())
        return wert;
  return "";
}

std::string ohne_nullen(std::string_view ziffern) {
  while (ziffern.starts_with('0')) ziffern.remove_prefix(1);
  return std::string(ziffern);
}

// The values of a number are written "5", those that name a month "M5", one that may be either "?5", and the
// "eine" of "eine Frage", which is hardly a number, "ein".
constexpr std::string_view ein = "ein";

// A number as it is written, and the values that it stands for; zeros stand for none.
struct Zahl {
  std::string_view geschrieben;
  std::vector<std::string> werte;
  int einheit = 0;          // "5 Tage", "1 %"
  bool zaehlt_auf = false;  // the number of a list's item
  std::string tag = {};     // of a date: "3" and "M5"
  std::string monat = {};
  bool nur_name = false;        // "Frau Mai"
  bool nur_anzahl = false;      // "12 Pumpen", but not the day of a date
  bool nur_tag = false;         // "am 15."
  std::string_view datum = {};  // "3. Mai", of the month
  std::string englisch = {};    // "20000" for "20,000", where that may be English

  bool ist_wort() const { return !ziffer(geschrieben[0]); }
  bool ist_kleine_anzahl() const {
    return werte.size() == 1 && werte[0].size() < 3 && einheit == 0 && monat.empty();
  }
};

// Digits with single marks between them: a date, a time, an amount.
std::string_view ziffernfolge(std::string_view text) {
  size_t ende = 0;
  while (ende < text.size() && (ziffer(text[ende]) || (std::string_view(".,:").contains(text[ende]) &&
                                                       ende + 1 < text.size() && ziffer(text[ende + 1]))))
    ++ende;
  return text.substr(0, ende);
}

bool ist_tausendergruppe(std::string_view rest) {
  return rest.size() >= 4 && std::ranges::all_of(rest.substr(1, 3), ziffer) &&
         (rest.size() == 4 || !ziffer(rest[4]));
}

// "23,450.50" in a translation is what "23.450,50" was. No German amount looks like it.
bool ist_englisch(std::string_view folge) {
  const size_t komma = folge.find(','), punkt = folge.find('.');
  return komma != folge.npos && punkt != folge.npos && komma < punkt &&
         folge.find_first_of(".,:", punkt + 1) == folge.npos && ist_tausendergruppe(folge.substr(komma));
}

std::vector<std::string> werte_von(std::string_view folge) {
  std::string deutsch;
  if (ist_englisch(folge)) {
    for (const char c : folge) deutsch += c == ',' ? '.' : c == '.' ? ',' : c;
    folge = deutsch;
  }
  std::string ganz;
  size_t i = 0;
  while (i < folge.size() && ziffer(folge[i])) ganz += folge[i++];
  const bool gross = ganz.size() <= 3 && !ganz.starts_with('0');
  while (gross && i < folge.size() && folge[i] == '.' && ist_tausendergruppe(folge.substr(i))) {
    ganz += folge.substr(i + 1, 3);
    i += 4;
  }
  std::vector<std::string> werte = {ohne_nullen(ganz)};
  if (i < folge.size() && folge[i] == ',' && folge.find_first_of(",:.", i + 1) == folge.npos) {
    std::string_view bruch = folge.substr(i + 1);
    while (bruch.ends_with('0')) bruch.remove_suffix(1);
    if (!bruch.empty()) werte[0] += "," + std::string(bruch);
    return werte;
  }
  while (i < folge.size()) {
    const size_t ab = ++i;
    while (i < folge.size() && ziffer(folge[i])) ++i;
    werte.push_back(ohne_nullen(folge.substr(ab, i - ab)));
  }
  // "3.2.26" is a date of this century.
  if (werte.size() == 3 && werte[2].size() == 2) werte[2].insert(0, "20");
  return werte;
}

// The value of "20,000" and "1.5" as English writes them; "" when it doesn't.
std::string englischer_betrag(std::string_view folge) {
  if (folge.find_first_of(",.") == folge.npos || folge.contains(':')) return "";
  std::string deutsch(folge);
  for (char& c : deutsch) c = c == ',' ? '.' : c == '.' ? ',' : c;
  const auto werte = werte_von(deutsch);
  return werte.size() == 1 ? werte[0] : "";
}

// "2 pm", "2:30 p.m."
bool ist_nachmittags(std::string_view rest) {
  std::string wort = base::lower(base::first_chars(base::trim_start(rest), 5));
  std::erase(wort, '.');
  size_t i = 2;
  return wort.starts_with("pm") && (wort.size() == 2 || !base::is_letter(base::next_char(wort, i)));
}
void auf_den_nachmittag(std::vector<std::string>& werte) {
  if (const auto stunde = base::parse_u32(werte[0]); stunde && *stunde < 12)
    werte[0] = std::to_string(*stunde + 12);
}

bool liegt_in(std::string_view wert, uint32_t hoechstens) {
  const auto zahl = base::parse_u32(wert);
  return zahl && *zahl >= 1 && *zahl <= hoechstens;
}

// "3.5." and "3.5.2026" are dates, "3.5" may be one.
void als_datum(Zahl& zahl, std::string_view rest) {
  auto& werte = zahl.werte;
  if (zahl.geschrieben.find_first_of(",:") != std::string_view::npos || werte.size() < 2 ||
      werte.size() > 3 || !liegt_in(werte[0], 31) || !liegt_in(werte[1], 12))
    return;
  zahl.tag = werte[0];
  zahl.monat = "M" + werte[1];
  werte[1] = werte.size() == 3 || rest.starts_with('.') ? zahl.monat : "?" + werte[1];
}

// "2026-05-03", when the year has been read.
bool als_iso_datum(Zahl& zahl, std::string_view rest) {
  if (zahl.geschrieben.size() != 4 || rest.size() < 6 || rest[0] != '-' || rest[3] != '-' ||
      !liegt_in(rest.substr(1, 2), 12) || !liegt_in(rest.substr(4, 2), 31))
    return false;
  zahl.geschrieben = {zahl.geschrieben.data(), 10};
  zahl.monat = "M" + ohne_nullen(rest.substr(1, 2));
  zahl.tag = ohne_nullen(rest.substr(4, 2));
  zahl.werte = {zahl.werte[0], zahl.monat, zahl.tag};
  return true;
}

// What a number counts or measures: the same for all words of a unit, 0 for none.
constexpr int stunde = 19, tag = 20, woche = 21, uhrzeit = 25;
int einheit_von(std::string_view rest) {
  static constexpr std::pair<std::string_view, int> einheiten[] = {
      {"%", 1},           {"prozent", 1},      {"‰", 2},         {"promille", 2},
      {"€", 3},           {"euro", 3},         {"eur", 3},       {"$", 4},
      {"dollar", 4},      {"usd", 4},          {"chf", 5},       {"franken", 5},
      {"cent", 6},        {"stück", 7},        {"stk", 7},       {"mm", 8},
      {"cm", 9},          {"m", 10},           {"meter", 10},    {"km", 11},
      {"qm", 12},         {"m²", 12},          {"g", 13},        {"kg", 14},
      {"t", 15},          {"tonne", 15},       {"tonnen", 15},   {"l", 16},
      {"liter", 16},      {"sekunde", 17},     {"sekunden", 17}, {"min", 18},
      {"minute", 18},     {"minuten", 18},     {"h", stunde},    {"std", stunde},
      {"stunde", stunde}, {"stunden", stunde}, {"uhr", uhrzeit}, {"tag", tag},
      {"tage", tag},      {"tagen", tag},      {"woche", woche}, {"wochen", woche},
      {"monat", 22},      {"monate", 22},      {"monaten", 22},  {"jahr", 23},
      {"jahre", 23},      {"jahren", 23},      {"°", 24},        {"grad", 24}};
  rest = base::trim_start(rest);
  for (const auto& [zeichen, einheit] : einheiten)
    if (size_t i = 0; rest.starts_with(zeichen) && !base::is_letter(base::next_char(zeichen, i)))
      return einheit;
  rest = base::first_chars(rest, 10);  // no unit is as long
  const std::string wort = base::lower(rest.substr(0, rest.find_first_of(" ,.;:!?()/\n")));
  const auto* eine = std::ranges::find(einheiten, wort, &std::pair<std::string_view, int>::first);
  return eine == std::end(einheiten) ? 0 : eine->second;
}

// "12 Pumpen"; "12." may as well be a day.
bool zaehlt_etwas(std::string_view rest) {
  size_t i = 1;
  return rest.size() > 1 && rest[0] == ' ' && base::is_letter(base::next_char(rest, i));
}

// "8. Mai" at the beginning of a line is no item of a list, and neither is "8. und 9. Mai".
bool geht_als_datum_weiter(std::string_view rest) {
  rest = base::trim_start(rest.substr(1));
  const std::string wort = base::lower(rest.substr(0, rest.find_first_of(" ,.;:!?\n")));
  return !monatsstelle(wort).empty() || wort == "und" || wort == "oder" || wort == "bis";
}

// A list has items before or after: "3. Rate" at the beginning of a line is none.
void aufzaehlungen_pruefen(std::vector<Zahl>& alle) {
  std::vector<Zahl*> punkte;
  for (Zahl& zahl : alle)
    if (zahl.zaehlt_auf) punkte.push_back(&zahl);
  const auto nummer = [&](size_t i) { return base::parse_u32(punkte[i]->werte[0]).value_or(0); };
  std::vector<bool> folgt(punkte.size() + 1);
  for (size_t i = 1; i < punkte.size(); ++i) folgt[i] = nummer(i) == nummer(i - 1) + 1;
  for (size_t i = 0; i < punkte.size(); ++i) punkte[i]->zaehlt_auf = folgt[i] || folgt[i + 1];
}

std::vector<Zahl> zahlen(std::string_view text) {
  std::vector<Zahl> alle;
  // An order and the text that it is about may be in two languages.
  auto ist_englische_zeile = [&, ganzes = std::optional<std::string_view>()](size_t ort) mutable {
    const size_t beginn = text.rfind('\n', ort) + 1;
    if (const auto hier = vorpruefung::sprache(text.substr(beginn, text.find('\n', ort) - beginn)))
      return *hier == "en";
    if (!ganzes) ganzes = vorpruefung::sprache(text).value_or("de");
    return *ganzes == "en";
  };
  const auto hinter = [&](const Zahl& zahl) {
    return text.substr(static_cast<size_t>(zahl.geschrieben.data() + zahl.geschrieben.size() - text.data()));
  };
  bool am_zeilenanfang = true;
  std::string davor;  // the word before
  for (size_t i = 0; i < text.size();) {
    if (ziffer(text[i])) {
      const std::string_view folge = ziffernfolge(text.substr(i));
      Zahl zahl{folge, werte_von(folge)};
      i += folge.size();
      // "20 000" is one number, too.
      while (folge.size() <= 3 && !folge.starts_with('0') && text.substr(i).starts_with(' ') &&
             ist_tausendergruppe(text.substr(i))) {
        zahl.werte[0] += text.substr(i + 1, 3);
        i += 4;
        zahl.geschrieben = {folge.data(), static_cast<size_t>(text.data() + i - folge.data())};
      }
      const std::string_view rest = text.substr(i);
      if (std::string wert = englischer_betrag(folge); !wert.empty() && ist_englische_zeile(i))
        zahl.englisch = std::move(wert);
      if (als_iso_datum(zahl, rest))
        i += 6;
      else
        als_datum(zahl, rest);
      zahl.einheit = einheit_von(text.substr(i));
      if (ist_nachmittags(rest)) {
        zahl.einheit = uhrzeit;
        auf_den_nachmittag(zahl.werte);
        // "from 2 to 3 pm"
        if (!alle.empty() && alle.back().einheit == 0 &&
            hinter(alle.back()).size() - rest.size() <= folge.size() + 5 &&
            hinter(alle.back()).find_first_of(",.;\n") > 4)
          auf_den_nachmittag(alle.back().werte);
      }
      zahl.nur_anzahl = zahl.werte.size() == 1 && zaehlt_etwas(rest);
      zahl.zaehlt_auf = am_zeilenanfang && folge.size() <= 2 &&
                        (rest.starts_with(") ") || (rest.starts_with(". ") && !geht_als_datum_weiter(rest)));
      constexpr std::array<std::string_view, 7> vor_tagen = {"am", "vom", "zum", "bis", "ab", "den", "dem"};
      zahl.nur_tag =
          zahl.werte.size() == 1 && rest.starts_with('.') && std::ranges::count(vor_tagen, davor) != 0;
      alle.push_back(std::move(zahl));
      am_zeilenanfang = false;
      davor.clear();
      continue;
    }
    const size_t beginn = i;
    char32_t zeichen = base::next_char(text, i);
    if (base::is_alnum(zeichen)) {
      size_t ende = i;
      while (i < text.size() && !ziffer(text[i]) && base::is_alnum(zeichen = base::next_char(text, i)))
        ende = i;
      i = ende;
      const std::string_view geschrieben = text.substr(beginn, ende - beginn);
      const std::string wort = base::lower(geschrieben);
      for (const auto& [name, nullen] : vielfache)
        if (wort == name && !alle.empty() && alle.back().werte.size() == 1 &&
            (wort == "k" || base::blank(hinter(alle.back()).substr(0, 1)))) {
          std::string& wert = alle.back().werte[0];
          if (wert == ein) wert = "1";
          const size_t komma = wert.find(',');
          const size_t stellen = komma == wert.npos ? 0 : wert.size() - komma - 1;
          if (komma != wert.npos) wert.erase(komma, 1);
          if (stellen <= nullen) wert.append(nullen - stellen, '0');
        }
      const int einheit = einheit_von(text.substr(i));
      constexpr std::array<std::string_view, 6> eine = {"ein", "eine", "einen", "einem", "einer", "eines"};
      if (std::ranges::count(eine, wort) != 0)
        alle.push_back({geschrieben, {einheit ? "1" : std::string(ein)}, einheit});
      if (const std::string wert = zahlwert(wort); !wert.empty())
        alle.push_back({geschrieben, {wert == "0" ? "" : wert}, einheit});
      if (const std::string wert = monatsstelle(wort); !wert.empty()) {
        Zahl monat{.geschrieben = geschrieben, .werte = {"M" + wert}, .monat = "M" + wert};
        if (!alle.empty() && alle.back().werte.size() == 1) {
          std::string_view dazwischen = hinter(alle.back());
          dazwischen.remove_suffix(text.size() - beginn);
          if (dazwischen.starts_with('.')) dazwischen.remove_prefix(1);
          if (base::blank(dazwischen)) {
            monat.tag = alle.back().werte[0];
            monat.datum = {alle.back().geschrieben.data(), geschrieben.data() + geschrieben.size()};
            alle.back().nur_anzahl = alle.back().nur_tag = false;
          }
        }
        constexpr std::array<std::string_view, 11> wann = {"im",     "ab",    "bis",  "seit", "vom", "zum",
                                                           "anfang", "mitte", "ende", "in",   "für"};
        monat.nur_name = monat.tag.empty() && std::ranges::count(wann, davor) == 0;
        alle.push_back(std::move(monat));
      }
      am_zeilenanfang = false;
      davor = wort;
      continue;
    }
    am_zeilenanfang = zeichen == U'\n' || (am_zeilenanfang && base::is_space(zeichen));
  }
  aufzaehlungen_pruefen(alle);
  return alle;
}

// A telephone number is the same however its digits are grouped: "040 / 555-0199", "+49 40 5550199".
struct Rufnummer {
  std::string_view geschrieben;
  std::string ziffern;  // without the country's and the leading zeros

  bool umfasst(std::string_view teil) const {
    return teil.data() >= geschrieben.data() && teil.data() < geschrieben.data() + geschrieben.size();
  }
};

std::vector<Rufnummer> rufnummern(std::string_view text) {
  constexpr size_t wenigstens = 7;
  std::vector<Rufnummer> alle;
  for (size_t i = 0; i < text.size(); ++i) {
    if ((text[i] != '0' && text[i] != '+') || (i > 0 && ziffer(text[i - 1]))) continue;
    std::string ziffern;
    size_t ende = i + 1;  // behind the last digit
    for (size_t j = i; j < text.size() && j < ende + 4; ++j) {
      if (ziffer(text[j])) {
        ziffern += text[j];
        ende = j + 1;
      } else if (j > i && !std::string_view(" /-()").contains(text[j])) {
        break;
      }
    }
    if (ziffern.size() < wenigstens) continue;
    for (const std::string_view land : {"0049", "49"})
      if (ziffern.starts_with(land) && (land.starts_with('0') || text[i] == '+')) {
        ziffern.erase(0, land.size());
        break;
      }
    alle.push_back({text.substr(i, ende - i), ohne_nullen(ziffern)});
    i = ende - 1;
  }
  return alle;
}

using Paare = std::set<std::pair<std::string, std::string>>;

// Which value follows which inside a time or a number of several parts: "9:10" is no "10:9".
Paare reihenfolgen(const Zahl& zahl) {
  Paare paare;
  for (size_t i = 1; i < zahl.werte.size(); ++i) paare.emplace(zahl.werte[i - 1], zahl.werte[i]);
  return paare;
}

// Day and month of all dates. Both in "8. und 9. Mai" are days of May, and so is what follows in "im Mai, am
// 8.".
Paare daten(const std::vector<Zahl>& alle) {
  constexpr ptrdiff_t nahe = 25;  // bytes
  Paare paare;
  const auto gehoert_dazu = [&](size_t vorn, size_t hinten, size_t tag) {
    const std::string_view a = alle[vorn].geschrieben, b = alle[hinten].geschrieben;
    return alle[tag].monat.empty() && alle[tag].einheit == 0 && liegt_in(alle[tag].werte[0], 31) &&
           b.data() - (a.data() + a.size()) <= nahe;
  };
  for (size_t i = 0; i < alle.size(); ++i) {
    if (alle[i].monat.empty()) continue;
    paare.emplace(alle[i].tag, alle[i].monat);
    for (size_t j = i; j > 0 && gehoert_dazu(j - 1, j, j - 1); --j)
      paare.emplace(alle[j - 1].werte[0], alle[i].monat);
    for (size_t j = i + 1; j < alle.size() && gehoert_dazu(j - 1, j, j); ++j)
      paare.emplace(alle[j].werte[0], alle[i].monat);
  }
  return paare;
}

// What a text says in numbers.
class Angaben {
public:
  explicit Angaben(std::string_view text) {
    const std::vector<Zahl> alle = zahlen(text);
    daten_ = daten(alle);
    for (const Zahl& zahl : alle) {
      aufnehmen(zahl);
      if (const auto vorn = static_cast<size_t>(zahl.geschrieben.data() - text.data()); vorn <= text.size())
        uhrzeit_aufnehmen(text.substr(0, vorn), zahl);
    }
  }

  void aufnehmen(const Zahl& zahl) {
    if (!zahl.englisch.empty()) aufnehmen(auf_englisch(zahl));
    for (const std::string& wert : zahl.werte) {
      const bool mehrdeutig = wert.starts_with('?');
      werte_.insert(mehrdeutig ? wert.substr(1) : wert);
      if (mehrdeutig) werte_.insert("M" + wert.substr(1));
      if (zahl.monat.empty() || mehrdeutig)
        einheiten_[mehrdeutig ? wert.substr(1) : wert].insert(zahl.werte.size() == 1 ? gemeinte_einheit(zahl)
                                                                                     : 0);
    }
    if (zahl.nur_tag) tage_.insert(zahl.werte[0]);
    const bool angebrochen =
        zahl.werte.size() == 2 && zahl.geschrieben.contains(':') && !zahl.werte[1].empty();
    (angebrochen ? angebrochene_ : ganze_).insert(zahl.werte[0]);
    // "14 Tage" are "zwei Wochen".
    if (const auto dauer = base::parse_u32(zahl.werte[0]); dauer && *dauer < 100) {
      if (zahl.einheit == woche) auch(7 * *dauer, tag);
      if (zahl.einheit == tag && *dauer % 7 == 0) auch(*dauer / 7, woche);
    }
    reihenfolgen_.merge(reihenfolgen(zahl));
  }

  // "Halb drei" is 2:30 or 14:30.
  void uhrzeit_aufnehmen(std::string_view davor, const Zahl& zahl) {
    static constexpr std::pair<std::string_view, int> angaben[] = {
        {"halb", -30}, {"viertel nach", 15}, {"dreiviertel", -15}, {"viertel vor", -15}};
    const auto volle = base::parse_u32(zahl.werte[0]);
    if (zahl.werte.size() != 1 || !volle || *volle < 1 || *volle > 12) return;
    const std::string worte =
        base::lower(base::trim_end(davor.substr(davor.size() - std::min<size_t>(davor.size(), 16))));
    for (const auto& [wort, minuten] : angaben) {
      if (!worte.ends_with(wort)) continue;
      const int um = static_cast<int>(*volle) * 60 + minuten;
      for (const int zeit : {um, (um + 12 * 60) % (24 * 60)}) {
        const std::string stunde = ohne_nullen(std::to_string(zeit / 60)), danach = std::to_string(zeit % 60);
        for (const std::string& wert : {stunde, danach}) {
          werte_.insert(wert);
          einheiten_[wert].insert(0);
        }
        angebrochene_.insert(stunde);
        reihenfolgen_.emplace(stunde, danach);
      }
      return;
    }
  }

  bool decken(const Zahl& zahl) const {
    if (!zahl.englisch.empty() && decken(auf_englisch(zahl))) return true;
    if (!std::ranges::all_of(zahl.werte, [&](const auto& wert) { return kennt(wert, zahl.einheit != 0); }))
      return false;
    const bool ist_datum = !zahl.tag.empty() && zahl.werte.back()[0] != '?';
    if (ist_datum) return daten_.contains({zahl.tag, zahl.monat}) || tage_.contains(zahl.tag);
    if (zahl.werte.size() == 1 && !zahl.ist_wort() && (!passt_dazu(zahl) || ist_andere_stunde(zahl)))
      return false;
    return std::ranges::none_of(reihenfolgen(zahl), [&](const auto& paar) {
      return !reihenfolgen_.contains(paar) && reihenfolgen_.contains({paar.second, paar.first});
    });
  }

private:
  static Zahl auf_englisch(const Zahl& zahl) {
    return {.geschrieben = zahl.geschrieben, .werte = {zahl.englisch}, .einheit = zahl.einheit};
  }

  bool kennt(const std::string& wert, bool mit_einheit) const {
    if (wert.empty() || werte_.contains(wert)) return true;
    if (wert.starts_with('?'))
      return kennt(wert.substr(1), mit_einheit) || werte_.contains("M" + wert.substr(1));
    return wert == "1" && !mit_einheit && werte_.contains(std::string(ein));
  }

  // "14 h" may be a time.
  static int gemeinte_einheit(const Zahl& zahl) { return zahl.einheit == uhrzeit ? stunde : zahl.einheit; }

  void auch(uint32_t wert, int einheit) {
    werte_.insert(std::to_string(wert));
    einheiten_[std::to_string(wert)].insert(einheit);
  }

  // "13 Uhr" isn't "13:30".
  bool ist_andere_stunde(const Zahl& zahl) const {
    return zahl.einheit == uhrzeit && angebrochene_.contains(zahl.werte[0]) &&
           !ganze_.contains(zahl.werte[0]);
  }

  // "5 cm" are no "5 mm", and the "12 Pumpen" don't come from "12.1.".
  bool passt_dazu(const Zahl& zahl) const {
    const auto mit = einheiten_.find(zahl.werte[0]);
    if (mit == einheiten_.end()) return !zahl.nur_anzahl || zahl.einheit != 0 || !liegt_in(zahl.werte[0], 31);
    return zahl.einheit == 0 || mit->second.contains(0) || mit->second.contains(gemeinte_einheit(zahl));
  }

  std::set<std::string> werte_;
  std::map<std::string, std::set<int>> einheiten_;  // of all values that are no part of a date
  std::set<std::string> tage_;                      // of a month that isn't said
  std::set<std::string> angebrochene_, ganze_;      // hours with minutes, and all other values
  Paare reihenfolgen_, daten_;
};

}  // namespace

std::vector<std::string_view> fremde_zahlen(std::string_view quelle, std::string_view text, size_t hoechstens,
                                            Zahlenwahl wahl) {
  Angaben bekannt(quelle);
  const std::vector<Rufnummer> angerufene = rufnummern(quelle), genannte = rufnummern(text);
  const auto steht_in_rufnummer = [&](const Zahl& zahl) {
    const auto nummer =
        std::ranges::find_if(genannte, [&](const Rufnummer& jede) { return jede.umfasst(zahl.geschrieben); });
    return nummer != genannte.end() &&
           std::ranges::count(angerufene, nummer->ziffern, &Rufnummer::ziffern) != 0;
  };
  std::vector<std::string_view> fremde;
  for (const Zahl& zahl : zahlen(text)) {
    if (fremde.size() == hoechstens) break;
    // Other words count as numbers only where digits say the same.
    const bool monatsname = zahl.ist_wort() && !zahl.monat.empty() && !zahl.nur_name;
    const bool zahlwort = wahl == Zahlenwahl::auch_worte && zahl.werte[0] != ein && zahl.werte[0] != "1";
    if (wahl == Zahlenwahl::angaben && zahl.ist_kleine_anzahl()) continue;
    if (zahl.zaehlt_auf || (zahl.ist_wort() && !monatsname && !zahlwort) || steht_in_rufnummer(zahl))
      continue;
    if (!bekannt.decken(zahl)) fremde.push_back(zahl.datum.empty() ? zahl.geschrieben : zahl.datum);
    bekannt.aufnehmen(zahl);
  }
  return fremde;
}

}  // namespace tamrek_agent
