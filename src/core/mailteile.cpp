#include "core/mailteile.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <ranges>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "base/unicode.h"
#include "core/html_stuecke.h"
#include "core/textform.h"

namespace tamrek_core {
namespace {

// ---- what it costs to lay something out, in letters of ordinary text. bench/grobes.mjs shows whether it is
// right.

constexpr size_t je_teil = 800'000;  // a fifth of a second
constexpr size_t element = 100;
constexpr size_t flach = 50;  // from there on each level that an element lies deeper adds to its cost
constexpr size_t tiefstes = 512;
constexpr size_t je_zeile = 8;  // that a cell reaches over
constexpr size_t form = 300;    // of a drawing
constexpr size_t umflossen = 200;
constexpr size_t je_attributbyte = 4;  // so many of them cost as much as a letter
constexpr size_t je_bildbyte = 50;

// By the first byte of a character. Marks that stand above others, signs with many forms and emoji take their
// time.
constexpr std::array<uint8_t, 256> je_zeichen = [] {
  std::array<uint8_t, 256> alle{};
  for (size_t byte = 0; byte < alle.size(); ++byte)
    alle[byte] = byte < 0x80 ? 1 : byte < 0xc0 ? 0 : byte < 0xe0 ? 2 : byte < 0xf0 ? 6 : 8;
  alle[0xcc] = alle[0xcd] = 16;
  alle['&'] = 8;  // may stand for any of them
  return alle;
}();
// Where text from left to right meets some from right to left. Such places cost the square of their number.
constexpr size_t je_wende = 25;
constexpr size_t endlos = 1000, je_endlosem = 4;  // letters of a word that is none
constexpr size_t je_verweis = 150;                // in plain text: an address that can be clicked

// What a text costs, letter by letter.
class Textkosten {
public:
  size_t operator()(char c) {
    const auto byte = static_cast<uint8_t>(c);
    const bool links = (byte >= 0xd6 && byte <= 0xdf) || byte == 0xe2;
    const bool rechts = byte < 0x80 && byte > ' ';
    const bool wende = nach_links_ ? rechts : links;
    nach_links_ ^= wende;
    const bool verweis = c == '@' || (c == '/' && davor_ == '/') || (c == '.' && davor_ == 'w');
    davor_ = c;
    wort_ = byte > ' ' ? wort_ + 1 : 0;
    return je_zeichen[byte] + (rechts && wort_ > endlos ? je_endlosem : 0) + (wende ? je_wende : 0) +
           (verweis ? je_verweis : 0);
  }

private:
  bool nach_links_ = false;
  char davor_ = ' ';
  size_t wort_ = 0;  // its length so far
};

constexpr size_t wortsuche = 2000;  // bytes

// As much of the text as costs so much, up to the end of a word where there is one.
std::string_view anfang_von(std::string_view text, size_t hoechstens) {
  Textkosten kosten;
  size_t summe = 0, ende = 0;
  while (ende < text.size() && (summe += kosten(text[ende])) <= hoechstens) ++ende;
  if (ende == text.size()) return text;
  const size_t wort = text.find_last_of(" \n", ende);
  if (wort != text.npos && wort > 0 && wort + wortsuche > ende) return text.substr(0, wort + 1);
  while (ende > 1 && (text[ende] & 0xc0) == 0x80) --ende;
  // Not within "&auml;".
  const size_t zeichen = text.find_last_of("&;", ende - 1);
  if (zeichen != text.npos && zeichen > 0 && text[zeichen] == '&' && zeichen + 40 > ende) ende = zeichen;
  return text.substr(0, std::max<size_t>(ende, 1));
}
size_t kosten_von(std::string_view text) {
  Textkosten kosten;
  size_t summe = 0;
  for (const char c : text) summe += kosten(c);
  return summe;
}

// Counts through what comes, and says when another part begins.
class Zaehler {
public:
  explicit Zaehler(uint32_t gesucht) : gesucht_(gesucht) {}
  // True when a part begins with what costs so much.
  bool neuer_teil(size_t eigenes) {
    summe_ += eigenes;
    if (summe_ <= je_teil || summe_ == eigenes) return false;
    summe_ = eigenes;
    ++teil_;
    return true;
  }
  bool gesucht() const { return teil_ == gesucht_; }
  uint32_t teile() const { return teil_ + 1; }

private:
  uint32_t gesucht_, teil_ = 0;
  size_t summe_ = 0;
};

// Calls `stueck` for pieces of a text that fit into a part.
template <class F>
void stueckweise(std::string_view text, F&& stueck) {
  do {
    const std::string_view anfang = anfang_von(text, je_teil / 2);
    stueck(anfang);
    text.remove_prefix(anfang.size());
  } while (!text.empty());
}

// ---- HTML

using Namen = std::vector<std::string_view>;
bool ist_eins_von(std::string_view name, const Namen& namen) {
  return std::ranges::find(namen, name) != namen.end();
}

bool ist_tabellenteil(std::string_view name) {
  static const Namen teile{"table", "caption", "colgroup", "tbody", "thead", "tfoot", "tr", "td", "th"};
  return ist_eins_von(name, teile);
}

// What a browser closes unasked when an element begins, and where it looks no further.
struct Schluss {
  Namen beginnende, schliesst, grenzen;
};
const Schluss* schluss_vor(std::string_view name) {
  static const Schluss alle[] = {
      {{"p"}, {"p"}, {"td", "th", "caption"}},
      {{"a"}, {"a"}, {"td", "th", "caption"}},
      {{"li"}, {"li"}, {"ul", "ol"}},
      {{"dt", "dd"}, {"dt", "dd"}, {"dl"}},
      {{"td", "th"}, {"td", "th", "caption"}, {"table"}},
      {{"tr"}, {"tr", "caption"}, {"table"}},
      {{"tbody", "thead", "tfoot"}, {"tbody", "thead", "tfoot", "caption"}, {"table"}},
  };
  const auto* regel =
      std::ranges::find_if(alle, [&](const Schluss& s) { return ist_eins_von(name, s.beginnende); });
  return regel == std::end(alle) ? nullptr : regel;
}

// Elements whose text nobody reads, or a browser only.
bool ist_verborgen(std::string_view name) {
  static const Namen verborgene{"style", "script", "title", "textarea", "iframe", "noembed", "noframes"};
  return ist_eins_von(name, verborgene);
}

constexpr size_t umgebung = 100;         // elements around a part that are written anew
constexpr size_t hoechstens_tief = 400;  // whatever lies deeper looks the same without its element
constexpr size_t langes_attribut = 65'536;
constexpr size_t kurze_marke = 2000;
constexpr size_t attribute_je_element = 60;
constexpr size_t lange_stile = 500'000;
constexpr size_t ballast = 200'000;  // bytes that nobody sees

class Teiler {
public:
  Teiler(std::string_view html, uint32_t gesucht) : html_(html), stuecke_(html), zaehler_(gesucht) {
    while (stuecke_.weiter()) {
      if (stuecke_.art() == HtmlStuecke::Art::anfang)
        anfang();
      else if (stuecke_.art() == HtmlStuecke::Art::ende)
        ende();
      else
        text();
    }
  }

  uint32_t teile() const { return zaehler_.teile(); }
  // Whether much of it means nothing to who reads it, and something to the engine.
  bool hat_ballast() const { return html_.size() - gelesen_ > ballast || zu_tief_ > ballast / element; }
  std::string teil() && { return std::move(stile_) + aus_; }

private:
  struct Offen {
    std::string name;
    std::string_view quelle;
    bool geschrieben = false;
  };
  using Stellen = std::vector<size_t>;

  // ---- pieces

  void text() {
    if (verborgen_) return stil();
    gelesen_ += stuecke_.text().size();
    stueckweise(stuecke_.text(), [&](std::string_view stueck) {
      zaehle(kosten_von(stueck));
      if (!zaehler_.gesucht()) return;
      if (stuecke_.art() == HtmlStuecke::Art::text)
        aus_ += stueck;
      else
        for (const char c : stueck) aus_ += c == '<' ? "&lt;" : c == '&' ? "&amp;" : std::string_view(&c, 1);
    });
  }

  // Rules hold for all parts.
  void stil() {
    if (stilmarke_.empty() || stile_.size() + stuecke_.text().size() > lange_stile) return;
    gelesen_ += stuecke_.text().size();
    stile_.append(stilmarke_).append(stuecke_.text()).append("</style>");
  }

  void anfang() {
    const std::string& name = stuecke_.name();
    if ((verborgen_ = ist_verborgen(name))) {
      stilmarke_ = name != "style"                          ? ""
                   : stuecke_.quelle().size() < kurze_marke ? stuecke_.quelle()
                                                            : "<style>";
      return;
    }
    if (const Schluss* schluss = schluss_vor(name)) schliessen(schluss->schliesst, schluss->grenzen);
    const bool hat_inhalt =
        !hat_kein_ende(name) && (zeichnungen_.empty() || !stuecke_.quelle().ends_with("/>"));
    const bool sichtbar = !hat_inhalt || geschrieben_ < hoechstens_tief;
    if (sichtbar) {
      zaehle(kosten_des_elements());
      schreibe_marke();
    } else {
      ++zu_tief_;
    }
    if (!hat_inhalt) return;
    offen_.push_back({name, stuecke_.quelle(), sichtbar});
    stellen_[name].push_back(offen_.size());
    geschrieben_ += sichtbar;
  }

  void ende() {
    gelesen_ += stuecke_.quelle().size();
    if (std::exchange(verborgen_, false)) return;
    const std::string& name = stuecke_.name();
    static const Namen zelle{"td", "th", "caption", "table"}, tabelle{"table"}, nichts;
    schliessen({name}, name == "table" ? nichts : ist_tabellenteil(name) ? tabelle : zelle);
  }

  // ---- what is open

  size_t innerstes(const Namen& namen) const {
    size_t stelle = 0;
    for (const std::string_view name : namen)
      if (const auto hier = stellen_.find(std::string(name)); hier != stellen_.end() && !hier->second.empty())
        stelle = std::max(stelle, hier->second.back());
    return stelle;
  }

  // Closes the innermost of these elements, unless one of the limits lies further in.
  void schliessen(const Namen& namen, const Namen& grenzen) {
    const size_t stelle = innerstes(namen);
    if (stelle == 0 || stelle < innerstes(grenzen)) return;
    for (; offen_.size() >= stelle; offen_.pop_back()) {
      const Offen& letztes = offen_.back();
      if (letztes.geschrieben && zaehler_.gesucht()) aus_.append("</").append(letztes.name).append(">");
      geschrieben_ -= letztes.geschrieben;
      stellen_[letztes.name].pop_back();
    }
  }

  // ---- parts

  size_t kosten_des_elements() const {
    const size_t tiefe = std::min(offen_.size(), tiefstes);
    size_t summe = element + (tiefe > flach ? (tiefe - flach) * element / 100 : 0);
    if (!zeichnungen_.empty()) summe += form;
    for (const HtmlStuecke::Attribut& attribut : stuecke_.attribute()) {
      const std::string_view anfang = attribut.wert.substr(0, 1000);
      const bool bild = anfang.contains("data:");
      if (anfang.contains("float")) summe += umflossen;
      summe += attribut.wert.size() / (bild ? je_bildbyte : je_attributbyte);
      if (!base::equal_ignoring_ascii_case(attribut.name, "rowspan")) continue;
      size_t zeilen = 0;
      std::from_chars(attribut.wert.data(), attribut.wert.data() + attribut.wert.size(), zeilen);
      summe += std::min<size_t>(zeilen, 1000) * je_zeile;
    }
    return std::min(summe, je_teil / 2);
  }

  void zaehle(size_t eigenes) {
    if (!zaehler_.neuer_teil(eigenes)) return;
    geschrieben_ = std::min(offen_.size(), umgebung);
    for (size_t i = 0; i < offen_.size(); ++i) {
      Offen& um = offen_[i];
      um.geschrieben = i < umgebung;
      if (!um.geschrieben || !zaehler_.gesucht()) continue;
      if (um.quelle.size() < kurze_marke)
        aus_ += um.quelle;
      else
        aus_.append("<").append(um.name).append(">");
    }
  }

  void schreibe_marke() {
    const std::string_view quelle = stuecke_.quelle();
    const bool schreiben = zaehler_.gesucht();
    if (quelle.size() < langes_attribut && stuecke_.attribute().size() <= attribute_je_element) {
      gelesen_ += quelle.size();
      if (schreiben) aus_ += quelle;
      return;
    }
    if (schreiben) aus_.append("<").append(stuecke_.name());
    for (const HtmlStuecke::Attribut& attribut :
         stuecke_.attribute() | std::views::take(attribute_je_element)) {
      const bool bild = base::equal_ignoring_ascii_case(attribut.name, "src");
      if (attribut.wert.size() >= langes_attribut && !bild) continue;
      gelesen_ += attribut.wert.size();
      const char strich = attribut.wert.contains('"') ? '\'' : '"';
      if (schreiben)
        aus_.append(" ").append(attribut.name).append("=").append(1, strich).append(attribut.wert) += strich;
    }
    if (schreiben) aus_ += '>';
  }

  std::string_view html_;
  HtmlStuecke stuecke_;
  Zaehler zaehler_;
  std::vector<Offen> offen_;
  std::unordered_map<std::string, Stellen> stellen_;  // of what is open, by name, from 1 on
  const Stellen& zeichnungen_ = stellen_["svg"];
  size_t zu_tief_ = 0;      // elements that the parts leave out
  size_t geschrieben_ = 0;  // elements around this place in the part
  size_t gelesen_ = 0;      // bytes of the whole that are in the parts
  bool verborgen_ = false;
  std::string_view stilmarke_;
  std::string stile_, aus_;
};

}  // namespace

Htmlteil html_teil(std::string html, uint32_t teil) {
  constexpr uint32_t keiner = -1;
  const Teiler ganzes(html, keiner);
  const uint32_t teile = ganzes.teile();
  if (teile == 1 && !ganzes.hat_ballast()) return {std::move(html)};
  return {Teiler(html, std::min(teil, teile - 1)).teil(), teile};
}

std::vector<std::string> bilder_herausnehmen(std::string& html) {
  constexpr size_t viel = 4'000'000, langes_bild = 100'000;
  constexpr std::string_view anfang = "=\"data:image/";
  std::vector<std::string> bilder;
  if (html.size() < viel) return bilder;
  std::string rest;
  size_t bis = 0;
  for (size_t i = html.find(anfang); i != html.npos; i = html.find(anfang, i + 1)) {
    const size_t von = i + 2, ende = html.find('"', von);
    const bool ist_quelle =
        i >= 3 && base::equal_ignoring_ascii_case(std::string_view(html).substr(i - 3, 3), "src");
    if (ende == html.npos) break;
    if (!ist_quelle || ende - von < langes_bild) continue;
    rest.append(html, bis, von - bis).append("qd:").append(std::to_string(bilder.size()));
    bilder.push_back(html.substr(von, ende - von));
    i = bis = ende;
  }
  if (!bilder.empty()) html = rest.append(html, bis);
  return bilder;
}

Absatzteil absatz_teil(std::vector<std::string> absaetze, uint32_t teil) {
  const auto teilen = [&](uint32_t gesucht) {
    Zaehler zaehler(gesucht);
    Absatzteil aus;
    for (const std::string& absatz : absaetze)
      stueckweise(absatz, [&](std::string_view stueck) {
        zaehler.neuer_teil(element + kosten_von(stueck));
        if (zaehler.gesucht()) aus.absaetze.emplace_back(stueck);
      });
    aus.teile = zaehler.teile();
    return aus;
  };
  Absatzteil aus = teilen(teil);
  return teil < aus.teile ? std::move(aus) : teilen(aus.teile - 1);
}

}  // namespace tamrek_core
