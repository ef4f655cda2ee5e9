#include "shell/mitarbeiter/beauftragt.h"

#include <algorithm>
#include <array>
#include <span>
#include <string>
#include <vector>

#include "base/unicode.h"
#include "mitarbeiter/worte.h"
#include "shell/mitarbeiter/gruppen.h"

namespace tamrek::mitarbeiter {

namespace {

using Verben = std::span<const std::string_view>;

// As one asks for something: "leg", "lege" or "legen", but not "legt", which tells what somebody does.
constexpr std::string_view macht_neues[] = {"leg",       "anleg",     "anzuleg",    "trag",      "eintrag",
                                            "einzutrag", "notier",    "aufschreib", "speicher",  "plan",
                                            "erinner",   "entwirf",   "entwerf",    "formulier", "bereit",
                                            "antwort",   "beantwort", "ableg",      "abzuleg",   "füg"};
// "Mach eine Übersicht der Aufgaben" makes none.
constexpr std::string_view macht_irgendwas[] = {"mach", "erstell", "schreib", "halt"};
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

bool will_ueberblick(std::string_view auftrag) {
  static constexpr std::string_view gebilde[] = {"zusammen", "übersicht", "überblick", "liste", "kurz"};
  return std::ranges::any_of(
      gebilde, [klein = base::lower(auftrag)](std::string_view wort) { return klein.contains(wort); });
}

// "Alle Aufgaben", "die ganzen offenen Mails".
bool meint_alle(const std::vector<std::string>& auftrag, std::string_view werkzeug) {
  static constexpr std::string_view alle[] = {"alle", "allen", "jede", "jeden", "sämtliche", "sämtlichen"};
  for (size_t i = 0; i < auftrag.size(); ++i)
    for (size_t dahinter = i + 1; dahinter < std::min(i + 4, auftrag.size()); ++dahinter)
      if (std::ranges::count(alle, auftrag[i]) != 0 && spricht_von(auftrag[dahinter], werkzeug)) return true;
  return false;
}

// A word of the entry's title that tells it from others stands in the order, whatever its ending.
bool nennt(const std::vector<std::string>& auftrag, std::string_view titel, std::string_view werkzeug) {
  static constexpr std::string_view sagt_nichts[] = {
      "der", "die", "das", "den", "dem", "des", "ein", "eine", "einen", "einem", "und", "oder", "für", "von",
      "vom", "mit", "bei", "zur", "zum", "auf", "aus", "nach", "über",  "bitte", "ist", "mir",  "ich", "sie"};
  constexpr size_t lang_genug = 3, stamm = 5;
  for (const std::string& wort : worte(titel)) {
    if (base::char_count(wort) < lang_genug || std::ranges::count(sagt_nichts, wort) != 0 ||
        spricht_von(wort, werkzeug))
      continue;
    const std::string_view anfang = base::first_chars(wort, stamm);
    const auto gleich = [&](const std::string& jedes) {
      return base::char_count(wort) < stamm ? jedes == wort : jedes.starts_with(anfang);
    };
    if (std::ranges::any_of(auftrag, gleich)) return true;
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

bool hakt_ab(std::string_view auftrag) {
  static constexpr std::string_view fertig[] = {"hak", "abhak", "abgehak", "abzuhak", "erledig", "fertig"};
  return beginnt_eines(eigene_worte(auftrag), fertig);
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

bool will_regelmaessiges(std::string_view auftrag) {
  static constexpr std::string_view immer[] = {"täglich", "stündlich", "wöchentlich", "monatlich"},
                                    jedes[] = {"jeden", "jede", "jedes", "jeder", "alle"},
                                    wann[] = {"tag",    "tage",  "mittwoch", "woche",   "wochen",
                                              "morgen", "abend", "mittag",   "nacht",   "monat",
                                              "monate", "jahr",  "stunde",   "stunden", "quartal"},
                                    anlass[] = {"wenn", "sobald", "falls", "nicht",
                                                "nie",  "kein",   "keine", "keinen"};
  const std::vector<std::string> gesagt = eigene_worte(auftrag);
  const auto eines_von = [](Verben worte) {
    return [worte](const std::string& wort) { return std::ranges::count(worte, wort) != 0; };
  };
  if (std::ranges::any_of(gesagt, eines_von(anlass))) return false;
  if (beginnt_eines(gesagt, immer)) return true;
  for (size_t i = 0; i < gesagt.size(); ++i) {  // "jeden Montagmorgen", "alle zwei Wochen"
    if (!eines_von(jedes)(gesagt[i])) continue;
    for (size_t j = i + 1; j < std::min(i + (gesagt[i] == "alle" ? 3 : 2), gesagt.size()); ++j)
      if (!gesagt[j].starts_with("geburtstag") &&
          std::ranges::any_of(wann, [&](std::string_view ende) { return gesagt[j].ends_with(ende); }))
        return true;
  }
  return false;
}

bool stimmt_nur_zu(std::string_view auftrag) {
  static constexpr std::string_view zustimmung[] = {"ja",    "jo",    "jep",      "ok",      "okay",
                                                    "gern",  "gerne", "genau",    "klar",    "natürlich",
                                                    "bitte", "passt", "stimmt",   "richtig", "einverstanden",
                                                    "super", "gut",   "unbedingt"},
                                    sagt_nichts[] = {"mach",    "mache",   "tu",     "das",       "es",
                                                     "so",      "immer",   "auch",   "dann",      "ab",
                                                     "jetzt",   "künftig", "weiter", "weiterhin", "in",
                                                     "ordnung", "merk",    "merke",  "dir",       "danke",
                                                     "mal",     "doch",    "aber",   "nur",       "und",
                                                     "zukunft", "heute",   "an",     "sehr",      "wie"};
  constexpr ptrdiff_t ein_ganzer_satz = 3;
  const std::vector<std::string> gesagt = worte(auftrag);
  const auto neues = std::ranges::count_if(gesagt, [&](const std::string& wort) {
    return std::ranges::count(zustimmung, wort) == 0 && std::ranges::count(sagt_nichts, wort) == 0;
  });
  return neues == 0 || (neues < ein_ganzer_satz && std::ranges::count(zustimmung, gesagt.front()) != 0);
}

bool beauftragt(std::string_view auftrag, std::string_view werkzeug,
                std::optional<std::string_view> eintrag) {
  const std::vector<std::string> gesagt = worte(auftrag), eigene = eigene_worte(auftrag);
  if (!spricht_von(auftrag, werkzeug)) return false;
  if (gruppe_von(werkzeug) == "regeln") return verlangt(eigene, praegt);
  if (!eintrag)
    return verlangt(eigene, macht_neues) || (verlangt(eigene, macht_irgendwas) && !will_ueberblick(auftrag));
  const bool ordnet_nur = werkzeug.starts_with("mail.") || werkzeug.ends_with(".verschieben");
  return verlangt(eigene, ordnet_nur ? Verben(ordnet) : Verben(aendert)) &&
         (nennt(gesagt, *eintrag, werkzeug) || meint_alle(gesagt, werkzeug));
}

}  // namespace tamrek::mitarbeiter
