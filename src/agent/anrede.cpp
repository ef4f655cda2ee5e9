#include "agent/anrede.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <optional>
#include <utility>

#include "agent/sprache.h"
#include "agent/worte.h"
#include "core/texte.h"

namespace tamrek_agent::anrede {

namespace {

using Woerter = std::initializer_list<std::string_view>;

bool eines_von(std::string_view wort, Woerter woerter) {
  return std::ranges::find(woerter, wort) != woerter.end();
}
bool enthaelt_eines(std::string_view text, Woerter teile) {
  return std::ranges::any_of(teile, [&](std::string_view teil) { return text.contains(teil); });
}
bool beginnt_mit_einem(std::string_view text, Woerter anfaenge) {
  return std::ranges::any_of(anfaenge, [&](std::string_view anfang) { return text.starts_with(anfang); });
}

std::string gekuerzt(std::string_view text) {
  const std::string_view anfang = base::first_chars(text, 48);
  return std::string(base::trim_end(anfang)) + (anfang.size() < text.size() ? "…" : "");
}

bool enthaelt_adresse(std::string_view text) {
  const size_t auf = text.find('<');
  const size_t zu = auf == text.npos ? auf : text.find('>', auf);
  if (zu == text.npos) return false;
  const std::string_view innen = text.substr(auf + 1, zu - auf - 1);
  return innen.contains('@') && !innen.contains(' ');
}

enum class Grussart { vertraut, foermlich, neutral };

// The closing formula at the start of a line in `entschaerft` form.
std::optional<Grussart> grussformel(std::string_view zeile) {
  struct Formel {
    std::string_view text;
    Grussart art;
  };
  using enum Grussart;
  static constexpr Formel formeln[] = {
      {"mit freundlichen gruessen", foermlich},
      {"mit freundlichem gruss", foermlich},
      {"mit besten gruessen", foermlich},
      {"freundliche gruesse", foermlich},
      {"beste gruesse", foermlich},
      {"liebe gruesse", vertraut},
      {"bis dann", vertraut},
      {"bis bald", vertraut},
      {"bis morgen", vertraut},
      {"herzliche gruesse", neutral},
      {"viele gruesse", neutral},
      {"schoene gruesse", neutral},
      {"sonnige gruesse", neutral},
      {"gruesse", neutral},
      {"gruss", neutral},
  };
  static constexpr Formel kuerzel[] = {
      {"mfg", foermlich}, {"lg", vertraut}, {"vg", vertraut}, {"vlg", vertraut}};
  const size_t laenge = base::char_count(zeile);
  if (laenge > 40) return std::nullopt;
  for (const Formel& formel : formeln)
    if (zeile.starts_with(formel.text)) return formel.art;
  if (laenge > 20) return std::nullopt;
  for (const Formel& formel : kuerzel) {
    size_t ende = formel.text.size();
    if (zeile.starts_with(formel.text) &&
        (ende == zeile.size() || !base::is_letter(base::next_char(zeile, ende))))
      return formel.art;
  }
  return std::nullopt;
}

// Whether a line, here in `entschaerft` form, begins a signature or an earlier message.
bool beendet_text(std::string_view zeile) {
  return zeile == "--" ||
         enthaelt_eines(zeile, {"urspruengliche nachricht", "original message", "weitergeleitete nachricht",
                                "forwarded message"}) ||
         beginnt_mit_einem(zeile, {"von:", "gesendet:", "from:", "sent:"}) ||
         (zeile.starts_with('<') && enthaelt_adresse(zeile)) ||
         (((zeile.starts_with("am ") && zeile.contains("schrieb")) ||
           (zeile.starts_with("on ") && zeile.contains("wrote"))) &&
          (zeile.ends_with(':') || enthaelt_adresse(zeile)));
}

// What the writer wrote for this mail, from the salutation to the closing formula, as he has laid it out.
std::string eigener_text(std::string_view text) {
  std::vector<std::string> zeilen;
  bool erste = true;
  for (const std::string_view roh : base::split(text, '\n')) {
    const std::string_view zeile = base::trim(roh);
    if (beginnt_mit_einem(zeile, {">", "&gt;"})) continue;
    const std::string form = entschaerft(zeile);
    if (beendet_text(form)) break;
    zeilen.emplace_back(roh.substr(0, roh.size() - (roh.ends_with('\r') ? 1 : 0)));
    if (!zeile.empty() && !std::exchange(erste, false) && grussformel(form)) break;
  }
  return base::join(zeilen, "\n");
}

// Collects evidence; each kind counts once.
class Sammler {
public:
  void merke(std::string_view art, bool sie, uint32_t gewicht, std::string text) {
    if (std::ranges::find(gesehen_, art) != gesehen_.end()) return;
    gesehen_.emplace_back(art);
    merkmale.push_back({std::move(text), gewicht, sie});
  }
  std::vector<Merkmal> merkmale;

private:
  std::vector<std::string> gesehen_;
};

void begruessung(Sammler& sammler, std::string_view zeile) {
  const std::string form = entschaerft(zeile);
  const auto merke = [&](bool sie, uint32_t gewicht) {
    sammler.merke("anrede", sie, gewicht, "Anrede „" + gekuerzt(zeile) + "“");
  };
  if (form.contains("sehr geehrt")) return merke(true, 4);
  const auto woerter = worte(form, base::is_alnum);
  if (std::ranges::any_of(woerter, [](std::string_view wort) {
        return eines_von(wort, {"herr", "herrn", "herren", "frau", "damen"});
      }))
    return merke(true, 1);
  if (woerter.size() >= 2 && eines_von(woerter[0], {"hi", "na", "hey", "moin", "hallo", "servus"}) &&
      !eines_von(woerter[1],
                 {"ihr", "alle", "team", "euch", "leute", "zusammen", "allerseits", "miteinander"}))
    merke(false, 1);
}

// "Sie" followed by one of these is a woman, not the reader.
bool dritte_person(std::string_view verb) {
  return eines_von(
      verb, {"hat",      "hatte",   "ist",     "war",      "kam",      "kommt",   "geht",    "ging",
             "macht",    "machte",  "sagt",    "sagte",    "schreibt", "schrieb", "liefert", "lieferte",
             "meldet",   "meldete", "will",    "wollte",   "kann",     "konnte",  "muss",    "musste",
             "soll",     "sollte",  "mag",     "mochte",   "wird",     "wurde",   "bleibt",  "blieb",
             "fehlt",    "fehlte",  "steht",   "stand",    "sitzt",    "sass",    "ruft",    "rief",
             "arbeitet", "wohnt",   "braucht", "brauchte", "bringt",   "brachte", "nimmt",   "nahm",
             "gibt",     "gab",     "sieht",   "sah",      "findet",   "fand",    "weiss",   "wusste"});
}

// Whether a capital at this place can't come from the beginning of a sentence.
bool mitten_im_satz(std::string_view davor, bool satz_laeuft) {
  davor = base::trim_end(davor);
  if (davor.empty()) return satz_laeuft;
  return !std::ranges::any_of(Woerter{"!", "\"", "(", "*", "-", ".", "/", ":", ";", ">", "?",
                                      "[", "|",  "«", "»", "–", "—", "“", "„", "•", "…"},
                              [&](std::string_view zeichen) { return davor.ends_with(zeichen); });
}

void fuerwoerter(Sammler& sammler, std::string_view zeile, bool satz_laeuft) {
  const auto woerter = worte(zeile, base::is_letter);
  for (size_t i = 0; i < woerter.size(); ++i) {
    const std::string_view wort = woerter[i];
    const std::string klein = base::lower(wort);
    const std::string zitiert = "„" + std::string(wort) + "“";
    if (eines_von(klein, {"du", "dir", "dich"})) {
      sammler.merke(klein, false, 2, zitiert + " im Text");
    } else if (eines_von(klein, {"dein", "deine", "deins", "deinem", "deinen", "deiner", "deines"})) {
      sammler.merke("dein", false, 1, zitiert + " im Text");
    } else {
      const bool stark = eines_von(wort, {"Sie", "Ihnen"});
      if (!stark && !eines_von(wort, {"Ihr", "Ihre", "Ihrem", "Ihren", "Ihrer", "Ihres"})) continue;
      const auto davor = zeile.substr(0, static_cast<size_t>(wort.data() - zeile.data()));
      if (!mitten_im_satz(davor, satz_laeuft)) continue;
      if (wort == "Sie" && i + 1 < woerter.size() && dritte_person(base::lower(woerter[i + 1]))) continue;
      sammler.merke(stark ? klein : "ihr", true, stark ? 2 : 1, zitiert + " mitten im Satz");
    }
  }
}

void verabschiedung(Sammler& sammler, std::string_view zeile) {
  const auto gruss = grussformel(entschaerft(zeile));
  if (gruss && gruss != Grussart::neutral)
    sammler.merke("gruss", gruss == Grussart::foermlich, 1, "Grussformel „" + gekuerzt(zeile) + "“");
}

}  // namespace

Anredebefund anrede(std::string_view text) {
  const std::string eigenes = eigener_text(tamrek_core::ohne_zitat(text));
  std::vector<std::string_view> zeilen;
  for (const std::string_view jede : base::split(eigenes, '\n'))
    if (const auto zeile = base::trim(jede); !zeile.empty()) zeilen.push_back(zeile);
  if (zeilen.empty()) return {};
  // "du" is also French, and would make a foreigner of everybody who uses it.
  if (vorpruefung::sprache(eigenes, "du").value_or("de") != "de") return {};

  Sammler sammler;
  begruessung(sammler, zeilen.front());
  bool satz_laeuft = false;
  for (const std::string_view zeile : zeilen) {
    fuerwoerter(sammler, zeile, satz_laeuft);
    satz_laeuft = zeile.ends_with(',');
  }
  if (zeilen.size() > 1) verabschiedung(sammler, zeilen.back());

  uint32_t du = 0, sie = 0;
  for (const Merkmal& merkmal : sammler.merkmale) (merkmal.sie ? sie : du) += merkmal.gewicht;
  const auto [weniger, mehr] = std::minmax(du, sie);
  Anredebefund befund{.merkmale = std::move(sammler.merkmale)};
  if (mehr < 2 || mehr < weniger + 2) return befund;
  befund.urteil =
      mehr < 4 || mehr < 3 * weniger ? Anredebefund::Urteil::vermutlich : Anredebefund::Urteil::sicher;
  befund.sie = sie > du;
  return befund;
}

size_t gruss(std::string_view text) {
  constexpr int laengste_unterschrift = 4;  // lines
  int darunter = 0;
  for (size_t ende = text.size(); darunter <= laengste_unterschrift;) {
    const size_t umbruch = ende == 0 ? text.npos : text.rfind('\n', ende - 1);
    const size_t beginn = umbruch == text.npos ? 0 : umbruch + 1;
    const std::string_view zeile = base::trim(text.substr(beginn, ende - beginn));
    // "Bis morgen" says something.
    if (const std::string form = entschaerft(zeile); grussformel(form) && !form.starts_with("bis "))
      return beginn;
    if (!zeile.empty()) ++darunter;
    if (beginn == 0) break;
    ende = umbruch;
  }
  return text.size();
}

}  // namespace tamrek_agent::anrede
