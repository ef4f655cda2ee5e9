#include "mitarbeiter/worte.h"

#include <algorithm>

#include "base/unicode.h"

namespace tamrek::mitarbeiter {

namespace {

// They say nothing by themselves. What turns a sentence round isn't among them.
constexpr std::string_view fuellworte[] = {
    "der",    "die",   "das",    "den",     "dem",      "des",     "ein",  "eine",  "einen",
    "einem",  "einer", "und",    "ist",     "sind",     "war",     "hat",  "haben", "wird",
    "werden", "liegt", "lautet", "beträgt", "für",      "von",     "vom",  "mit",   "bei",
    "beim",   "zu",    "zum",    "zur",     "in",       "im",      "am",   "an",    "auf",
    "aus",    "nach",  "um",     "als",     "es",       "er",      "sie",  "sein",  "seine",
    "ihr",    "ihre",  "nutzer", "nutzers", "benutzer", "projekt", "thema"};
constexpr std::string_view verneinungen[] = {"nicht",  "kein", "keine",   "keinen", "keinem",
                                             "keiner", "nie",  "niemals", "ohne"};

// "Budget" and "Budgets", but not "Konto" and "Kontosperre".
bool selbes_wort(std::string_view a, std::string_view b) {
  constexpr size_t stamm = 4, endung = 3;
  if (a == b) return true;
  const auto ziffer = [](char c) { return c >= '0' && c <= '9'; };
  if (std::ranges::any_of(a, ziffer)) return false;
  const auto gleich = static_cast<size_t>(std::ranges::mismatch(a, b).in1 - a.begin());
  return gleich >= stamm && std::max(a.size(), b.size()) - gleich <= endung;
}

bool verneint(const std::vector<std::string>& satz) {
  return std::ranges::any_of(
             satz, [](const std::string& wort) { return std::ranges::count(verneinungen, wort) != 0; }) &&
         std::ranges::count(satz, "sondern") == 0;
}

// Where a sentence ends that goes on at `ab`. The dots of "am 3. Mai" and "5.000" end none.
size_t satzende(std::string_view text, size_t ab) {
  for (size_t i = ab; i < text.size(); ++i) {
    if (text[i] == '!' || text[i] == '?' || text[i] == '\n') return i;
    if (text[i] != '.' || (i + 1 < text.size() && !base::blank(text.substr(i + 1, 1)))) continue;
    const size_t davor = text.substr(0, i).find_last_not_of("0123456789");
    const size_t ziffern = i - (davor == text.npos ? 0 : davor + 1);
    if (ziffern == 0 || ziffern > 2 || i + 1 == text.size()) return i;
  }
  return text.size();
}

}  // namespace

std::vector<std::string> worte(std::string_view text) {
  const std::string klein = base::lower(text);
  std::vector<std::string> alle(1);
  for (const char32_t zeichen : base::chars(klein)) {
    if (base::is_alnum(zeichen))
      base::append_char(alle.back(), zeichen);
    else if (!alle.back().empty())
      alle.emplace_back();
  }
  if (alle.back().empty()) alle.pop_back();
  return alle;
}

Anteil gesagter_anteil(std::string_view text, std::string_view gesagtes) {
  Anteil anteil;
  const auto gesagt = worte(gesagtes);
  for (const std::string& wort : worte(text)) {
    if (std::ranges::count(fuellworte, wort) != 0) continue;
    ++anteil.worte;
    anteil.gesagte +=
        std::ranges::any_of(gesagt, [&](const std::string& jedes) { return selbes_wort(wort, jedes); });
  }
  return anteil;
}

bool gedeckt(std::string_view text, std::string_view gesagtes) {
  const Anteil anteil = gesagter_anteil(text, gesagtes);
  return anteil.gesagte == anteil.worte && verneint(worte(text)) == verneint(worte(gesagtes));
}

std::vector<std::string_view> saetze(std::string_view text) {
  std::vector<std::string_view> alle;
  for (size_t anfang = 0, ende = 0; anfang < text.size(); anfang = ende) {
    ende = std::min(satzende(text, anfang) + 1, text.size());
    while (ende < text.size() && base::blank(text.substr(ende, 1))) ++ende;
    alle.push_back(text.substr(anfang, ende - anfang));
  }
  return alle;
}

std::optional<std::string> woertlich(std::string_view text, std::string_view zitat) {
  const std::string gesucht = base::collapse_space(zitat);
  if (gesucht.empty()) return std::nullopt;
  std::string gerafft;         // the text with single blanks
  std::vector<size_t> stelle;  // where each of its bytes comes from
  for (size_t i = 0; i < text.size();) {
    const std::string_view zeichen = base::first_chars(text.substr(i), 1);
    const bool leer = base::blank(zeichen);
    if (!leer || (!gerafft.empty() && gerafft.back() != ' ')) {
      gerafft += leer ? " " : zeichen;
      stelle.resize(gerafft.size(), i);
    }
    i += zeichen.size();
  }
  const size_t anfang = gerafft.find(gesucht);
  if (anfang == gerafft.npos) return std::nullopt;
  const size_t ende = anfang + gesucht.size();
  const size_t bis = ende < stelle.size() ? stelle[ende] : text.size();
  return std::string(base::trim(text.substr(stelle[anfang], bis - stelle[anfang])));
}

std::optional<std::string> aussage_mit(std::string_view nachricht, std::string_view zitat) {
  const size_t stelle = nachricht.find(zitat);
  if (stelle == nachricht.npos) return std::nullopt;
  size_t anfang = 0;
  for (size_t ende = satzende(nachricht, 0); ende < stelle; ende = satzende(nachricht, anfang))
    anfang = ende + 1;
  const size_t ende = satzende(nachricht, std::max(stelle, stelle + zitat.size() - 1));
  if (ende < nachricht.size() && nachricht[ende] == '?') return std::nullopt;
  const size_t bis = std::min(ende + 1, nachricht.size());
  return std::string(base::trim(nachricht.substr(anfang, bis - anfang)));
}

}  // namespace tamrek::mitarbeiter
