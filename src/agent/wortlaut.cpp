#include "agent/wortlaut.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <set>
#include <utility>

#include "agent/anrede.h"
#include "agent/worte.h"
#include "base/unicode.h"

namespace tamrek_agent {

namespace {

using Woerter = std::initializer_list<std::string_view>;

bool eines_von(std::string_view wort, Woerter woerter) {
  return std::ranges::find(woerter, wort) != woerter.end();
}

std::string_view zwischen(std::string_view a, std::string_view b) {
  return {a.data() + a.size(), static_cast<size_t>(b.data() - a.data() - a.size())};
}

bool ist_gross(std::string_view wort) {
  const std::string_view erster = base::first_chars(wort, 1);
  return base::lower(erster) != erster;
}

// "Müller", "Mueller" and "MULLER" are the same.
std::string namensform(std::string_view text) {
  std::string klein = entschaerft(text);
  for (const auto& [von, nach] : {std::pair{"ae", "a"}, {"oe", "o"}, {"ue", "u"}})
    klein = base::replace_all(klein, von, nach);
  return klein;
}

// ---- weekdays

// Words and the group that each belongs to, counted from 1.
using Gruppen = std::pair<std::string_view, size_t>;

constexpr Gruppen wochentage[] = {
    {"montag", 1},   {"monday", 1},    {"lundi", 1},    {"dienstag", 2},   {"tuesday", 2},   {"mardi", 2},
    {"mittwoch", 3}, {"wednesday", 3}, {"mercredi", 3}, {"donnerstag", 4}, {"thursday", 4},  {"jeudi", 4},
    {"freitag", 5},  {"friday", 5},    {"vendredi", 5}, {"samstag", 6},    {"sonnabend", 6}, {"saturday", 6},
    {"samedi", 6},   {"sonntag", 7},   {"sunday", 7},   {"dimanche", 7}};
constexpr Gruppen kurze_wochentage[] = {{"Mo", 1},  {"mo", 1},  {"Mon", 1}, {"Di", 2},  {"di", 2},
                                        {"Tue", 2}, {"Mi", 3},  {"mi", 3},  {"Wed", 3}, {"Do", 4},
                                        {"do", 4},  {"Thu", 4}, {"Fr", 5},  {"fr", 5},  {"Fri", 5},
                                        {"Sa", 6},  {"sa", 6},  {"Sat", 6}, {"So", 7},  {"Sun", 7}};

template <size_t N>
size_t gruppe(const Gruppen (&gruppen)[N], std::string_view wort) {
  const auto* eine = std::ranges::find(gruppen, wort, &Gruppen::first);
  return eine == std::end(gruppen) ? 0 : eine->second;
}

// "Montag", "montags", "Montagabend"; 0 is none.
size_t wochentag(std::string_view klein) {
  for (const auto& [name, tag] : wochentage)
    if (klein.starts_with(name)) return tag;
  return 0;
}

// The day in "Dienstag, den 12.1."; empty when no date follows a word of the text.
std::string_view zahl_hinter(std::string_view text, std::string_view wort) {
  text.remove_prefix(static_cast<size_t>(wort.data() + wort.size() - text.data()));
  for (const std::string_view dazwischen : {",", " ", "den ", "dem ", "the "})
    if (text.starts_with(dazwischen)) text.remove_prefix(dazwischen.size());
  while (text.starts_with('0')) text.remove_prefix(1);
  const std::string_view zahl = text.substr(0, std::min(text.find_first_not_of("0123456789"), text.size()));
  const std::string_view danach = text.substr(zahl.size());
  // "Dienstag 14 Uhr"
  return danach.starts_with('.') || danach.starts_with(" ") ? zahl : std::string_view();
}

// ---- people

// The name behind "Herr" or "Frau" at i, without titles.
std::string_view name_hinter(const std::vector<std::string_view>& alle, size_t i) {
  if (!eines_von(alle[i], {"Herr", "Herrn", "Frau", "Mr", "Mrs", "Ms"})) return {};
  while (++i < alle.size()) {
    if (zwischen(alle[i - 1], alle[i]).find_first_not_of(" .-") != std::string_view::npos) return {};
    if (eines_von(base::lower(alle[i]), {"dr", "prof", "professor", "doktor", "med", "jur", "dipl", "ing",
                                         "h", "c", "von", "van", "de", "der", "zu", "kollege", "kollegin"}))
      continue;
    return ist_gross(alle[i]) ? alle[i] : std::string_view();
  }
  return {};
}

}  // namespace

std::vector<std::string> fremde_worte(std::string_view quelle, std::string_view text, bool auch_neben_daten) {
  std::array<bool, 8> genannt{};
  std::set<std::pair<std::string_view, size_t>> tage;  // the weekdays of dates
  for (const std::string_view wort : worte(quelle, base::is_letter)) {
    const std::string klein = base::lower(wort);
    const size_t tag = std::max(wochentag(klein), gruppe(kurze_wochentage, wort));
    genannt[tag] = true;
    if (const std::string_view zahl = zahl_hinter(quelle, wort); tag && !zahl.empty())
      tage.emplace(zahl, tag);
  }
  const std::string namen = namensform(quelle);
  std::vector<std::string> fremde;
  const auto alle = worte(text, base::is_letter);
  for (size_t i = 0; i < alle.size(); ++i) {
    if (const size_t tag = wochentag(base::lower(alle[i]))) {
      const std::string_view zahl = zahl_hinter(text, alle[i]);
      const auto anderer = tage.lower_bound({zahl, 0});
      const bool umdatiert =
          !zahl.empty() && anderer != tage.end() && anderer->first == zahl && !tage.contains({zahl, tag});
      if (umdatiert || (!genannt[tag] && (auch_neben_daten || zahl.empty()))) fremde.emplace_back(alle[i]);
    }
    const std::string_view name = name_hinter(alle, i);
    std::string form = namensform(name);
    if (form.empty() || namen.contains(form)) continue;
    if (form.ends_with('s') && namen.contains(std::string_view(form).substr(0, form.size() - 1))) continue;
    fremde.push_back(std::string(alle[i]) + " " + std::string(name));
  }
  return fremde;
}

// ---- what stands around a text

namespace {

// "Hier ist der korrigierte Text:"
bool ist_vorrede(std::string_view zeile) {
  const std::string klein = base::lower(base::trim(zeile));
  if (!klein.ends_with(':') || base::char_count(klein) > 120) return false;
  const auto beginnt = [&](Woerter anfaenge) {
    return std::ranges::any_of(anfaenge, [&](std::string_view anfang) { return klein.starts_with(anfang); });
  };
  const auto nennt = [&](Woerter sachen) {
    return std::ranges::any_of(sachen, [&](std::string_view sache) { return klein.contains(sache); });
  };
  return beginnt({"hier ist ", "hier kommt ", "hier der ", "hier die ", "gern", "natürlich",
                  "selbstverständlich", "klar", "here is ", "here's ", "sure", "certainly", "voici "}) &&
         nennt({"text", "fassung", "version", "entwurf", "übersetz", "formulierung", "brief", "antwort",
                "korrigiert", "translation", "corrected", "draft", "traduction"});
}

// The first line, and what stands behind it.
std::pair<std::string_view, std::string_view> erste_zeile(std::string_view text) {
  const size_t ende = std::min(text.find('\n'), text.size());
  return {text.substr(0, ende), text.substr(std::min(ende + 1, text.size()))};
}

}  // namespace

std::string nur_der_text(std::string_view antwort, std::string_view quelle) {
  std::string_view text = base::trim(antwort);
  if (const auto [vorn, rest] = erste_zeile(text);
      ist_vorrede(vorn) && !base::blank(rest) && !quelle.contains(vorn))
    text = base::trim(rest);
  if (text.starts_with("```") && text.ends_with("```") && text.size() > 6 && !quelle.contains("```"))
    text = base::trim(erste_zeile(text.substr(0, text.size() - 3)).second);
  for (const auto& [auf, zu] : {std::pair<std::string_view, std::string_view>{"„", "“"}, {"\"", "\""}}) {
    if (text.size() <= auf.size() + zu.size() || !text.starts_with(auf) || !text.ends_with(zu)) continue;
    const std::string_view innen = text.substr(auf.size(), text.size() - auf.size() - zu.size());
    if (!innen.contains(auf) && !innen.contains(zu) && !base::trim(quelle).starts_with(auf)) text = innen;
  }
  // Whatever was taken away, the rest stays as it came.
  std::string rein(text == base::trim(antwort) ? antwort : text);
  if (!quelle.contains("**")) rein = base::replace_all(rein, "**", "");
  return rein;
}

std::string ohne_neuen_gruss(std::string text, std::string_view quelle) {
  if (anrede::gruss(quelle) < quelle.size()) return text;
  if (const size_t ab = anrede::gruss(text); ab > 0 && ab < text.size())
    text.resize(base::trim_end(std::string_view(text).substr(0, ab)).size());
  return text;
}

}  // namespace tamrek_agent
