#include "agent/zahlen.h"

#include <algorithm>
#include <array>
#include <set>

#include "base/unicode.h"

namespace tamrek_agent {

namespace {

bool ziffer(char c) {
  return c >= '0' && c <= '9';
}

constexpr std::array<std::string_view, 13> zahlworte = {"null", "eins",  "zwei",   "drei", "vier",
                                                        "fünf", "sechs", "sieben", "acht", "neun",
                                                        "zehn", "elf",   "zwölf"};
constexpr std::array<std::string_view, 13> monate = {"",        "januar",   "februar", "märz",   "april",
                                                     "mai",     "juni",     "juli",    "august", "september",
                                                     "oktober", "november", "dezember"};
constexpr std::pair<std::string_view, size_t> vielfache[] = {
    {"tausend", 3}, {"tsd", 3}, {"millionen", 6}, {"million", 6}, {"mio", 6}, {"milliarden", 9}, {"mrd", 9}};

template <size_t N>
std::string stelle(const std::array<std::string_view, N>& worte, std::string_view wort) {
  const auto gefunden = std::ranges::find(worte, wort);
  return wort.empty() || gefunden == worte.end() ? "" : std::to_string(gefunden - worte.begin());
}

std::string ohne_nullen(std::string_view ziffern) {
  while (ziffern.starts_with('0')) ziffern.remove_prefix(1);
  return std::string(ziffern);
}

// A number as it is written, and the values that it stands for; zeros stand for none.
struct Zahl {
  std::string_view geschrieben;
  std::vector<std::string> werte;
  bool zaehlt_auf = false;  // the number of a list's item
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

std::vector<std::string> werte_von(std::string_view folge) {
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

// "8. Mai" at the beginning of a line is no item of a list, and neither is "8. und 9. Mai".
bool geht_als_datum_weiter(std::string_view rest) {
  rest = base::trim_start(rest.substr(1));
  const std::string wort = base::lower(rest.substr(0, rest.find_first_of(" ,.;:!?\n")));
  return !stelle(monate, wort).empty() || wort == "und" || wort == "oder" || wort == "bis";
}

std::vector<Zahl> zahlen(std::string_view text) {
  std::vector<Zahl> alle;
  bool am_zeilenanfang = true;
  for (size_t i = 0; i < text.size();) {
    if (ziffer(text[i])) {
      std::string_view folge = ziffernfolge(text.substr(i));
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
      zahl.zaehlt_auf = am_zeilenanfang && folge.size() <= 2 &&
                        (rest.starts_with(") ") || (rest.starts_with(". ") && !geht_als_datum_weiter(rest)));
      alle.push_back(std::move(zahl));
      am_zeilenanfang = false;
      continue;
    }
    const size_t beginn = i;
    char32_t zeichen = base::next_char(text, i);
    if (base::is_alnum(zeichen)) {
      size_t ende = i;
      while (i < text.size() && !ziffer(text[i]) && base::is_alnum(zeichen = base::next_char(text, i)))
        ende = i;
      i = ende;
      const std::string wort = base::lower(text.substr(beginn, ende - beginn));
      for (const auto& [name, nullen] : vielfache)
        if (wort == name && !alle.empty() &&
            base::blank(text.substr(static_cast<size_t>(alle.back().geschrieben.data() +
                                                        alle.back().geschrieben.size() - text.data()),
                                    1)) &&
            alle.back().werte.size() == 1) {
          std::string& wert = alle.back().werte[0];
          const size_t komma = wert.find(',');
          const size_t stellen = komma == wert.npos ? 0 : wert.size() - komma - 1;
          if (komma != wert.npos) wert.erase(komma, 1);
          if (stellen <= nullen) wert.append(nullen - stellen, '0');
        }
      constexpr std::array<std::string_view, 6> ein = {"ein", "eine", "einen", "einem", "einer", "eines"};
      if (std::ranges::count(ein, wort) != 0) alle.push_back({text.substr(beginn, ende - beginn), {"1"}});
      for (const std::string& wert : {stelle(zahlworte, wort), stelle(monate, wort)})
        if (!wert.empty()) alle.push_back({text.substr(beginn, ende - beginn), {wert == "0" ? "" : wert}});
      am_zeilenanfang = false;
      continue;
    }
    am_zeilenanfang = zeichen == U'\n' || (am_zeilenanfang && base::is_space(zeichen));
  }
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

// Which value follows which inside a date or a time: "1.2." and "1. Februar" are no "2.1.".
std::set<std::pair<std::string, std::string>> reihenfolgen(const std::vector<Zahl>& alle) {
  std::set<std::pair<std::string, std::string>> paare;
  for (size_t i = 0; i < alle.size(); ++i) {
    const auto& werte = alle[i].werte;
    for (size_t j = 1; j < werte.size(); ++j) paare.emplace(werte[j - 1], werte[j]);
    if (i > 0 && alle[i - 1].werte.size() == 1 && !stelle(monate, base::lower(alle[i].geschrieben)).empty())
      paare.emplace(alle[i - 1].werte[0], werte[0]);
  }
  return paare;
}

}  // namespace

std::vector<std::string_view> fremde_zahlen(std::string_view quelle, std::string_view text,
                                            size_t hoechstens) {
  std::set<std::string> bekannt = {""};
  const std::vector<Zahl> eigene = zahlen(quelle);
  for (const Zahl& zahl : eigene) bekannt.insert(zahl.werte.begin(), zahl.werte.end());
  const auto paare = reihenfolgen(eigene);
  const auto vertauscht = [&](const Zahl& zahl) {
    for (const auto& [erster, zweiter] : reihenfolgen({zahl}))
      if (!paare.contains({erster, zweiter}) && paare.contains({zweiter, erster})) return true;
    return false;
  };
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
    // Words count as numbers only where digits say the same.
    if (zahl.zaehlt_auf || !ziffer(zahl.geschrieben[0]) || steht_in_rufnummer(zahl)) continue;
    const bool neu = vertauscht(zahl) || !std::ranges::all_of(zahl.werte, [&](const auto& wert) {
                       return bekannt.contains(wert);
                     });
    if (neu) fremde.push_back(zahl.geschrieben);
    bekannt.insert(zahl.werte.begin(), zahl.werte.end());
  }
  return fremde;
}

}  // namespace tamrek_agent
