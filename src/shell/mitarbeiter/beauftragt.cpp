#include "shell/mitarbeiter/beauftragt.h"

#include <algorithm>
#include <array>
#include <span>
#include <string>
#include <vector>

#include "base/unicode.h"
#include "mitarbeiter/worte.h"

namespace tamrek::mitarbeiter {

namespace {

using Verben = std::span<const std::string_view>;

// As one asks for something: "leg", "lege" or "legen", but not "legt", which tells what somebody does.
constexpr std::string_view macht_neues[] = {"leg",       "anleg",     "anzuleg",    "trag",      "eintrag",
                                            "einzutrag", "notier",    "aufschreib", "speicher",  "plan",
                                            "erinner",   "entwirf",   "entwerf",    "formulier", "bereit",
                                            "antwort",   "beantwort", "ableg",      "abzuleg",   "füg"};
constexpr std::string_view aendert[] = {"trag",    "eintrag", "einzutrag", "schreib",   "änder",
                                        "ergänz",  "füg",     "setz",      "hak",       "abhak",
                                        "abzuhak", "erledig", "verleg",    "verschieb", "korrigier",
                                        "stell",   "nimm",    "streich",   "markier",   "aktualisier"};
constexpr std::string_view ordnet[] = {"leg",     "ableg", "abzuleg", "verschieb",  "archivier", "sortier",
                                       "markier", "ordn",  "einordn", "kennzeichn", "setz",      "räum"};
constexpr std::string_view praegt[] = {"merk",   "vergiss", "pausier", "stell", "sei",     "schalt",
                                       "notier", "änder",   "halt",    "mach",  "erinner", "setz",
                                       "lösch",  "entfern", "füg",     "nimm",  "speicher"};

// Quotations are words of others: "Fass „Bitte Ordner anlegen“ zusammen" asks for no folder.
std::vector<std::string> eigene_worte(std::string_view auftrag) {
  std::string text(auftrag);
  for (const std::string_view zeichen : {"„", "“", "”", "«", "»"})
    text = base::replace_all(text, zeichen, "\"");
  for (size_t auf; (auf = text.find('"')) != std::string::npos;) {
    const size_t zu = text.find('"', auf + 1);
    text.replace(auf, zu == std::string::npos ? 1 : zu + 1 - auf, " ");
  }
  return worte(text);
}

// "Schreib mir bitte, was bei der Aufgabe steht" asks, and changes nothing.
bool will_wissen(std::span<const std::string> ab_schreib) {
  static constexpr std::string_view dazwischen[] = {"mir", "uns", "bitte", "mal", "doch", "kurz", "einfach"},
                                    fragen[] = {"was",   "wer",   "wen",     "wem",   "wann",
                                                "wo",    "wie",   "ob",      "warum", "wofür",
                                                "woran", "worum", "wieviel", "wieso"};
  if (!ab_schreib.front().starts_with("schreib")) return false;
  const auto danach = std::ranges::find_if(ab_schreib.subspan(1), [](const std::string& wort) {
    return std::ranges::count(dazwischen, wort) == 0;
  });
  return danach != ab_schreib.end() &&
         (danach->starts_with("welch") || std::ranges::count(fragen, *danach) != 0);
}

bool verlangt(const std::vector<std::string>& auftrag, Verben verben) {
  static constexpr std::string_view endungen[] = {"", "e", "en", "n"};
  for (size_t i = 0; i < auftrag.size(); ++i) {
    const std::string_view wort = auftrag[i];
    const bool ist_verb = std::ranges::any_of(verben, [&](std::string_view verb) {
      return wort.starts_with(verb) && std::ranges::count(endungen, wort.substr(verb.size())) != 0;
    });
    if (ist_verb && !will_wissen(std::span(auftrag).subspan(i))) return true;
  }
  return false;
}

bool beginnt_eines(const std::vector<std::string>& gesagt, Verben anfaenge) {
  return std::ranges::any_of(gesagt, [&](const std::string& wort) {
    return std::ranges::any_of(anfaenge, [&](std::string_view anfang) { return wort.starts_with(anfang); });
  });
}

}  // namespace

bool verlangt_aenderung(std::string_view auftrag) {
  static constexpr std::string_view hinaus[] = {"lösch", "entfern", "schick", "verschick", "send",    "leit",
                                                "sag",   "absag",   "zusag",  "mach",      "erstell", "räum"};
  const std::vector<std::string> eigene = eigene_worte(auftrag);
  return std::ranges::any_of(std::array<Verben, 5>{macht_neues, aendert, ordnet, praegt, hinaus},
                             [&](Verben verben) { return verlangt(eigene, verben); });
}

bool will_geweckt_werden(std::string_view auftrag) {
  static constexpr std::string_view erinnern[] = {"erinner"},
                                    anlass[] = {"wenn", "sobald", "falls", "aufgabe"},
                                    wann[] = {"uhr",     "minute",     "stunde",   "heute",
                                              "morgen",  "übermorgen", "abend",    "mittag",
                                              "montag",  "dienstag",   "mittwoch", "donnerstag",
                                              "freitag", "samstag",    "sonntag",  "woche"};
  const std::vector<std::string> gesagt = eigene_worte(auftrag);
  return beginnt_eines(gesagt, erinnern) && !beginnt_eines(gesagt, anlass) && beginnt_eines(gesagt, wann);
}

}  // namespace tamrek::mitarbeiter
