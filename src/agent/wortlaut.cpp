#include "agent/wortlaut.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <initializer_list>
#include <set>
#include <utility>

#include "agent/anrede.h"
#include "agent/worte.h"
#include "agent/zahlen.h"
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

// How many letters were added, left out, changed or swapped with their neighbour.
size_t abstand(std::u32string_view a, std::u32string_view b) {
  std::array<std::vector<size_t>, 3> zeilen;
  zeilen.fill(std::vector<size_t>(b.size() + 1));
  for (size_t j = 0; j <= b.size(); ++j) zeilen[0][j] = j;
  for (size_t i = 1; i <= a.size(); ++i) {
    auto& jetzt = zeilen[i % 3];
    const auto &eine = zeilen[(i + 2) % 3], &zwei = zeilen[(i + 1) % 3];
    jetzt[0] = i;
    for (size_t j = 1; j <= b.size(); ++j) {
      jetzt[j] = std::min({eine[j] + 1, jetzt[j - 1] + 1, eine[j - 1] + (a[i - 1] == b[j - 1] ? 0 : 1)});
      if (i > 1 && j > 1 && a[i - 1] == b[j - 2] && a[i - 2] == b[j - 1])
        jetzt[j] = std::min(jetzt[j], zwei[j - 2] + 1);
    }
  }
  return zeilen[a.size() % 3][b.size()];
}

// Whether one may be the other with its mistakes corrected.
bool aehnlich(std::u32string_view a, std::u32string_view b) {
  const size_t laenge = std::max(a.size(), b.size());
  const size_t erlaubt = laenge <= 4 ? 1 : laenge <= 8 ? 2 : 3;
  if (a == b) return true;
  return laenge - std::min(a.size(), b.size()) <= erlaubt && laenge <= 60 && abstand(a, b) <= erlaubt;
}

// Whether a long word has all letters of a short one, in their order: "Hr" is "Herr".
bool schreibt_aus(std::u32string_view kurz, std::u32string_view lang) {
  if (kurz.size() < 2 || kurz.size() >= lang.size() || kurz[0] != lang[0]) return false;
  for (const char32_t zeichen : lang)
    if (!kurz.empty() && zeichen == kurz[0]) kurz.remove_prefix(1);
  return kurz.empty();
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

std::vector<std::string> fremde_tage(std::string_view quelle, std::string_view text, bool auch_neben_daten) {
  std::array<bool, 8> genannt{};
  std::set<std::pair<std::string_view, size_t>> tage;  // the weekdays of dates
  for (const std::string_view wort : worte(quelle, base::is_letter)) {
    const std::string klein = base::lower(wort);
    const size_t tag = std::max(wochentag(klein), gruppe(kurze_wochentage, wort));
    genannt[tag] = true;
    if (const std::string_view zahl = zahl_hinter(quelle, wort); tag && !zahl.empty())
      tage.emplace(zahl, tag);
    for (const auto& [name, welcher] : wochentage)  // "Donerstag"
      if (klein[0] == name[0] && klein.size() + 1 >= name.size() && klein.size() <= name.size() + 1 &&
          abstand(base::chars(klein), base::chars(name)) == 1)
        genannt[welcher] = true;
  }
  std::vector<std::string> fremde;
  for (const std::string_view wort : worte(text, base::is_letter)) {
    const size_t tag = wochentag(base::lower(wort));
    if (!tag) continue;
    const std::string_view zahl = zahl_hinter(text, wort);
    const auto anderer = tage.lower_bound({zahl, 0});
    const bool umdatiert =
        !zahl.empty() && anderer != tage.end() && anderer->first == zahl && !tage.contains({zahl, tag});
    if (umdatiert || (!genannt[tag] && (auch_neben_daten || zahl.empty()))) fremde.emplace_back(wort);
  }
  return fremde;
}

std::vector<std::string> fremde_worte(std::string_view quelle, std::string_view text, bool auch_neben_daten) {
  std::vector<std::string> fremde = fremde_tage(quelle, text, auch_neben_daten);
  const std::string namen = namensform(quelle);
  const auto alle = worte(text, base::is_letter);
  for (size_t i = 0; i < alle.size(); ++i) {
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

// ---- corrections

namespace {

// Words that turn what a sentence says.
constexpr Gruppen wendungen[] = {{"nicht", 1},      {"not", 1},      {"kein", 2},       {"keine", 2},
                                 {"keinen", 2},     {"keinem", 2},   {"keiner", 2},     {"keines", 2},
                                 {"nie", 3},        {"niemals", 3},  {"never", 3},      {"nichts", 4},
                                 {"ohne", 5},       {"without", 5},  {"heute", 6},      {"today", 6},
                                 {"morgen", 7},     {"tomorrow", 7}, {"gestern", 8},    {"yesterday", 8},
                                 {"übermorgen", 9}, {"niemand", 10}, {"niemanden", 10}, {"niemandem", 10}};

struct Wort {
  std::string_view geschrieben;
  std::u32string form;  // in lower case
  size_t wendung = 0;
  bool satzanfang = false;
  bool benennt = false;   // in capitals although no sentence begins
  bool verneint = false;  // "nciht" and "garnicht", "cannot" and the end of "don't", too
  bool gekuerzt = false;  // "Hr", "Tel."
};

std::vector<Wort> woerter(std::string_view text, bool (*gehoert_dazu)(char32_t) = base::is_letter) {
  std::vector<Wort> alle;
  std::string_view davor;
  for (const std::string_view wort : worte(text, gehoert_dazu)) {
    const std::string klein = base::lower(wort);
    const std::string_view luecke = davor.empty() ? text.substr(0, 0) : zwischen(davor, wort);
    const bool satzanfang =
        davor.empty() || luecke.find_first_of(".!?:\n\"") != luecke.npos || luecke.contains("„");
    const bool anrede =
        eines_von(klein, {"sie", "ihnen", "ihr", "ihre", "ihren", "ihrem", "ihrer", "ihres", "du", "dir",
                          "dich", "dein", "deine", "deinen", "euch", "euer", "eure"});
    std::u32string form = base::chars(entschaerft(klein));
    const bool verneint = klein.contains("nicht") || klein == "cannot" ||
                          (klein == "t" && davor.ends_with('n') && (luecke == "'" || luecke == "’")) ||
                          (form.size() > 3 && abstand(form, U"nicht") <= 1);
    const auto ende = static_cast<size_t>(wort.data() + wort.size() - text.data());
    const bool gekuerzt = text.substr(ende).starts_with('.') || form.find_first_of(U"aeiouy") == form.npos;
    alle.push_back({wort, std::move(form), gruppe(wendungen, klein), satzanfang,
                    !satzanfang && !anrede && ist_gross(wort) && klein.size() > 2, verneint, gekuerzt});
    davor = wort;
  }
  return alle;
}

bool dasselbe(const Wort& alt, const Wort& neu) {
  if (alt.wendung || neu.wendung) {
    if (alt.wendung == neu.wendung) return true;
    // "nciht" may become "nicht", but "eine" isn't "keine" with a mistake.
    if (alt.wendung || base::chars("k") + alt.form == neu.form) return false;
  }
  return aehnlich(alt.form, neu.form) || (alt.gekuerzt && !neu.wendung && schreibt_aus(alt.form, neu.form));
}

struct Satz {
  std::vector<Wort> worte;
  bool fragt = false;  // what is answered with yes or no, and so says neither
};

bool fragt_nach_etwas(const Wort& wort) {
  return wort.form.starts_with(U"welch") ||
         eines_von(base::lower(wort.geschrieben), {"wer", "wen", "wem", "was", "wann", "wie", "wo", "wohin",
                                                   "woher", "warum", "wieso", "weshalb"});
}

// Sentences or their parts. "3. Mai" is none.
std::vector<Satz> saetze(std::string_view text, std::string_view enden) {
  std::vector<Satz> alle;
  while (!text.empty()) {
    size_t ende = text.find_first_of(enden);
    while (ende != text.npos && ende > 0 && text[ende] == '.' && text[ende - 1] >= '0' &&
           text[ende - 1] <= '9')
      ende = text.find_first_of(enden, ende + 1);
    ende = std::min(ende, text.size());
    Satz satz{woerter(text.substr(0, ende), base::is_alnum)};
    satz.fragt = text.substr(ende).starts_with('?') && std::ranges::none_of(satz.worte, fragt_nach_etwas);
    alle.push_back(std::move(satz));
    text.remove_prefix(std::min(ende + 1, text.size()));
  }
  return alle;
}

bool verneint(const Wort& wort) {
  return wort.verneint || (wort.wendung >= 1 && wort.wendung <= 5) || wort.wendung == 10;
}

// "Nicht nur" says yes, and so does "nicht ohne".
bool bejaht(const std::vector<Wort>& worte, size_t nein) {
  constexpr size_t ohne = 5;
  return (nein + 1 < worte.size() && worte[nein + 1].form == U"nur") ||
         (std::ranges::count_if(worte, verneint) > 1 && std::ranges::count(worte, ohne, &Wort::wendung) > 0);
}

// The same word, whatever its ending: "weitere" and "weiteren".
bool ist_dasselbe(const Wort& eines, const Wort& anderes) {
  const auto verschieden = std::ranges::mismatch(eines.form, anderes.form).in1;
  const auto gleich = static_cast<size_t>(verschieden - eines.form.begin());
  return eines.form == anderes.form ||
         (gleich >= 4 && gleich + 2 >= std::max(eines.form.size(), anderes.form.size()));
}
bool enthaelt(const std::vector<Wort>& worte, const Wort& wort) {
  return std::ranges::any_of(worte, [&](const Wort& jedes) { return ist_dasselbe(jedes, wort); });
}

// Whether another word stands in the place of the one at `i`: "ab Januar" has become "ab Februar".
bool ersetzt(const std::vector<Wort>& alte, size_t i, const std::vector<Wort>& neue) {
  size_t davor = i, danach = i + 1;  // the nearest that are still there
  while (davor > 0 && !enthaelt(neue, alte[davor - 1])) --davor;
  while (danach < alte.size() && !enthaelt(neue, alte[danach])) ++danach;
  for (size_t hier = 0; hier < neue.size(); ++hier)
    if (!enthaelt(alte, neue[hier]) &&
        ((davor > 0 && hier > 0 && ist_dasselbe(neue[hier - 1], alte[davor - 1])) ||
         (danach < alte.size() && hier + 1 < neue.size() && ist_dasselbe(neue[hier + 1], alte[danach]))))
      return true;
  return false;
}

// Whether a sentence says what a part of the user's text denies. Whoever only loses a "nicht" leaves the
// words around it as they were. Where others stand in their place it is said in another way: "nicht vor
// Freitag" is "ab Freitag", and "nicht ab Januar, sondern ab Februar" is "ab Februar".
bool sagt_das_gegenteil(const std::vector<Wort>& alte, size_t nein, const Satz& neuer) {
  constexpr size_t sagt_etwas = 4;  // letters
  if (neuer.fragt || std::ranges::any_of(neuer.worte, verneint)) return false;
  // "Leider", "noch" and the like go with it.
  size_t ab = nein;
  while (ab > 0 && !alte[ab - 1].benennt && !enthaelt(neuer.worte, alte[ab - 1])) --ab;
  size_t worum = 0, fehlen = 0;
  for (size_t i = 0; i < alte.size(); ++i) {
    if ((i >= ab && i <= nein) || verneint(alte[i])) continue;
    const bool fehlt = !enthaelt(neuer.worte, alte[i]);
    if (fehlt && ersetzt(alte, i, neuer.worte)) return false;
    if (alte[i].form.size() < sagt_etwas) continue;
    ++worum;
    fehlen += fehlt;
  }
  return worum > 1 && 4 * fehlen <= worum;
}

}  // namespace

std::string verlorene_verneinung(std::string_view quelle, std::string_view text) {
  const auto neue = saetze(text, ".!?\n");
  for (const auto& [alte, _] : saetze(quelle, ".,;:!?\n")) {
    const auto nein = static_cast<size_t>(std::ranges::find_if(alte, verneint) - alte.begin());
    if (nein == alte.size() || bejaht(alte, nein)) continue;
    if (std::ranges::any_of(neue, [&](const Satz& neuer) { return sagt_das_gegenteil(alte, nein, neuer); }))
      return std::string(alte[nein].geschrieben);
  }
  return "";
}

std::string ohne_berichtigtes(std::string_view text) {
  const std::vector<Wort> alle = woerter(text);
  const auto beginn = [&](const Wort& wort) {
    return static_cast<size_t>(wort.geschrieben.data() - text.data());
  };
  std::string rest;
  size_t bis = 0;
  const Wort* nein = nullptr;  // the last one before "sondern"
  for (const Wort& wort : alle) {
    if (verneint(wort)) nein = &wort;
    if (!nein || wort.form != U"sondern") continue;
    if (nein[1].form != U"nur") {
      rest += text.substr(bis, beginn(*nein) - bis);
      bis = beginn(wort) + wort.geschrieben.size();
    }
    nein = nullptr;
  }
  return rest + std::string(text.substr(bis));
}

std::string verlorener_name(std::string_view namen, std::string_view quelle, std::string_view text) {
  const auto ihre = worte(namen, base::is_letter), neue = worte(text, base::is_letter);
  for (const std::string_view wort : worte(quelle, base::is_letter))
    if (ist_gross(wort) && std::ranges::count(ihre, wort) != 0 && std::ranges::count(neue, wort) == 0)
      return std::string(wort);
  return "";
}

Eingriff eingriff(std::string_view alter_text, std::string_view neuer_text) {
  constexpr size_t zu_viele = 10'000'000;  // comparisons
  constexpr size_t zu_lang = 4;            // words
  std::vector<Wort> alt = woerter(alter_text), neu = woerter(neuer_text);
  // What is the same at both ends, but for the word beside the first and the last difference.
  const auto kuerzen = [&] {
    size_t gleich = 0;
    while (gleich < alt.size() && gleich < neu.size() && alt[gleich].form == neu[gleich].form) ++gleich;
    if (gleich < 2) return;
    alt.erase(alt.begin(), alt.begin() + static_cast<ptrdiff_t>(gleich) - 1);
    neu.erase(neu.begin(), neu.begin() + static_cast<ptrdiff_t>(gleich) - 1);
  };
  kuerzen();
  std::ranges::reverse(alt);
  std::ranges::reverse(neu);
  kuerzen();
  std::ranges::reverse(alt);
  std::ranges::reverse(neu);
  if (alt.size() * neu.size() > zu_viele) return {};

  // The longest common sequence, from the end.
  const size_t breite = neu.size() + 1;
  std::vector<uint32_t> gemeinsam((alt.size() + 1) * breite);
  std::vector<bool> passt(alt.size() * breite);
  for (size_t i = alt.size(); i-- > 0;)
    for (size_t j = neu.size(); j-- > 0;) {
      passt[i * breite + j] = dasselbe(alt[i], neu[j]);
      gemeinsam[i * breite + j] =
          std::max({gemeinsam[(i + 1) * breite + j], gemeinsam[i * breite + j + 1],
                    passt[i * breite + j] ? gemeinsam[(i + 1) * breite + j + 1] + 1 : 0});
    }

  const auto schwer = [](const std::vector<Wort>& worte, size_t von, size_t bis, size_t gegenueber) {
    for (size_t i = von; i < bis; ++i) {
      // A word written twice may go.
      const bool doppelt = i > 0 && worte[i - 1].form == worte[i].form;
      if ((worte[i].wendung || worte[i].benennt || worte[i].verneint) && !doppelt)
        return std::string(worte[i].geschrieben);
    }
    const bool satz = gegenueber == 0 && bis - von > 1 && worte[von].satzanfang &&
                      (bis == worte.size() || worte[bis].satzanfang);
    return satz || bis - von >= zu_lang + gegenueber
               ? std::string(worte[von].geschrieben) + " " + std::string(worte[von + 1].geschrieben) + " …"
               : std::string();
  };
  const auto wie_geschrieben = [](const std::vector<Wort>& worte, size_t von, size_t bis) {
    const std::string_view erstes = worte[von].geschrieben, letztes = worte[bis - 1].geschrieben;
    return std::string_view(erstes.data(), letztes.data() + letztes.size());
  };
  const auto am_stueck = [](const std::vector<Wort>& worte, size_t von, size_t bis) {
    std::u32string text;
    for (size_t i = von; i < bis; ++i) text += worte[i].form;
    return text;
  };
  for (size_t i = 0, j = 0; i < alt.size() || j < neu.size();) {
    const size_t von_alt = i, von_neu = j;
    while (i < alt.size() || j < neu.size()) {
      if (i < alt.size() && j < neu.size() && passt[i * breite + j] &&
          gemeinsam[i * breite + j] == gemeinsam[(i + 1) * breite + j + 1] + 1)
        break;
      if (j == neu.size() ||
          (i < alt.size() && gemeinsam[(i + 1) * breite + j] >= gemeinsam[i * breite + j + 1]))
        ++i;
      else
        ++j;
    }
    // "zu hause" may have become "zuhause".
    const bool nur_getrennt =
        i > von_alt && j > von_neu && aehnlich(am_stueck(alt, von_alt, i), am_stueck(neu, von_neu, j));
    if (!nur_getrennt) {
      Eingriff was{.fehlt = schwer(alt, von_alt, i, j - von_neu),
                   .dazu = schwer(neu, von_neu, j, i - von_alt)};
      if (!was.fehlt.empty() || !was.dazu.empty()) return was;
      if (i > von_alt && j > von_neu) {  // "zwei" may have become "drei"
        const std::string_view altes = wie_geschrieben(alt, von_alt, i),
                               neues = wie_geschrieben(neu, von_neu, j);
        const auto fehlende = fremde_zahlen(neues, altes, 1, Zahlenwahl::auch_worte);
        if (!fehlende.empty() && !fremde_zahlen(altes, neues, 1, Zahlenwahl::auch_worte).empty())
          return {.fehlt = std::string(fehlende[0])};
      }
    }
    ++i, ++j;  // the words that are the same
  }
  return {};
}

}  // namespace tamrek_agent
