#include "core/stilblatt.h"

#include <algorithm>

#include "base/unicode.h"
#include "core/html_zeichen.h"

namespace tamrek_core {

namespace {

// How much a declaration weighs, by where it stands. The number of its rule is below these.
constexpr uint64_t ebene = uint64_t{1} << 40;
constexpr uint64_t je_id = 100 * ebene, je_klasse = 10 * ebene, je_element = ebene, zweifel = 500 * ebene,
                   am_element = 1000 * ebene, wichtig = 10'000 * ebene;

constexpr size_t genug = 10'000;  // selectors: no person writes as many

constexpr std::string_view leerraum = " \t\n\f\r";

// "0", "0px", ".0"
bool ist_null(std::string_view wert) {
  return wert.contains('0') && wert.find_first_of("123456789") == wert.npos;
}

bool ist_namenszeichen(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_' ||
         (c & 0x80) != 0;
}
std::string_view name_am_anfang(std::string_view text) {
  return text.substr(0,
                     static_cast<size_t>(std::ranges::find_if_not(text, ist_namenszeichen) - text.begin()));
}

// Without comments, and without what stands in quotation marks: braces in there mean nothing.
std::string bereinigt(std::string_view css) {
  std::string rein;
  for (size_t i = 0; i < css.size();) {
    const std::string_view rest = css.substr(i);
    if (rest.starts_with("/*")) {
      const size_t ende = css.find("*/", i + 2);
      i = ende == css.npos ? css.size() : ende + 2;
      rein += ' ';
    } else if (rest.starts_with("<!--")) {
      i += 4;
    } else if (rest.starts_with("-->")) {
      i += 3;
    } else if (const char c = css[i]; c == '"' || c == '\'') {
      size_t ende = css.find_first_of(std::string{c, '\n'}, i + 1);
      while (ende != css.npos && css[ende] == c && css[ende - 1] == '\\')
        ende = css.find_first_of(std::string{c, '\n'}, ende + 1);
      i = ende == css.npos ? css.size() : ende + 1;
      rein += "''";
    } else {
      rein += css[i++];
    }
  }
  return rein;
}

bool hat_stilblatt(std::string_view html) {
  for (size_t i = html.find("</"); i != html.npos; i = html.find("</", i + 2))
    if (base::equal_ignoring_ascii_case(html.substr(i + 2, 5), "style")) return true;
  return false;
}

}  // namespace

void Stil::setzen(Merkmal merkmal, Angabe angabe) {
  if (angabe.rang >= angaben_[merkmal].rang) angaben_[merkmal] = angabe;
}

void Stil::lesen(std::string_view angaben, uint64_t rang) {
  for (const std::string_view angabe : base::split(angaben, ';')) {
    const size_t punkte = angabe.find(':');
    if (punkte == angabe.npos) continue;
    const std::string_view name = base::trim(angabe.substr(0, punkte));
    const std::string_view alles = angabe.substr(punkte + 1);
    const size_t ausruf = alles.find('!');
    const std::string_view wert = base::trim(alles.substr(0, ausruf));
    const auto ist = [&](Merkmal merkmal, bool ja) {
      setzen(merkmal, {rang + (ausruf == alles.npos ? 0 : wichtig), ja});
    };
    if (name == "display") {
      ist(ohne_anzeige, wert == "none");
      ist(kasten, wert != "inline" && !wert.contains("table"));
      ist(eigene_zeile, wert == "block" || wert == "flex" || wert == "grid" || wert == "table" ||
                            wert == "list-item" || wert == "flow-root");
      ist(nebeneinander, wert.contains("flex") || wert.contains("grid") || wert == "table-row");
      ist(abseits, !wert.starts_with("inline") && wert != "none" && wert != "contents");
    } else if (name == "float")
      ist(abseits, wert == "left" || wert == "right");
    else if (name == "visibility")
      ist(unsichtbar, wert == "hidden" || wert == "collapse");
    else if (name == "font-size")
      ist(winzig, ist_null(wert));
    else if (name == "font")  // names a size, too
      ist(winzig, wert.starts_with("0/") || wert.starts_with("0 "));
    else if (name == "opacity")
      ist(durchsichtig, ist_null(wert));
    else if (name == "height")
      ist(ohne_hoehe, ist_null(wert));
    else if (name == "max-height")
      ist(ohne_hoechsthoehe, ist_null(wert));
    else if (name == "overflow")
      ist(abgeschnitten, wert == "hidden");
    else if (name == "text-decoration" || name == "text-decoration-line")
      ist(gestrichen, wert.contains("line-through"));
    else if (name == "white-space")
      ist(woertlich, (wert.starts_with("pre") && wert != "pre-line") || wert == "break-spaces");
    else if (name == "vertical-align")
      ist(hochgestellt, wert == "super");
  }
}

void Stil::dazu(const Stil& anderer, uint64_t rang) {
  for (uint8_t i = 0; i < anzahl; ++i)
    if (const Angabe& angabe = anderer.angaben_[i]; angabe.rang > 0)
      setzen(static_cast<Merkmal>(i), {angabe.rang + rang, angabe.ja});
}

bool Stil::sagt_etwas() const {
  return std::ranges::any_of(angaben_, [](const Angabe& angabe) { return angabe.rang > 0; });
}

void Stil::bezweifeln() {
  for (uint8_t i = 0; i < anzahl; ++i)
    if (angaben_[i].ja && i != nebeneinander && i != abseits) angaben_[i] = {};
}

Stilblaetter::Stilblaetter(std::string_view html) {
  if (!hat_stilblatt(html)) return;
  HtmlStuecke stuecke(html);
  bool offen = false, bedingt = false;
  while (stuecke.weiter()) {
    if (offen && stuecke.art() == HtmlStuecke::Art::woertlich) blatt(stuecke.text(), bedingt);
    offen = stuecke.art() == HtmlStuecke::Art::anfang && stuecke.name() == "style";
    bedingt = false;
    for (const auto& [name, wert] : stuecke.attribute())
      if (offen && base::equal_ignoring_ascii_case(name, "media"))
        bedingt = !base::blank(wert) && !base::equal_ignoring_ascii_case(base::trim(wert), "all") &&
                  !base::equal_ignoring_ascii_case(base::trim(wert), "screen");
  }
  if (regeln_.size() > genug) regeln_.clear();
}

void Stilblaetter::blatt(std::string_view roh, bool bedingt) {
  const std::string css = bereinigt(roh);
  const std::string_view text = css;
  size_t umgebend = 0;  // open blocks around the rules, such as "@media"
  for (size_t i = 0; i < text.size();) {
    const size_t ende = text.find_first_of("{};", i);
    if (ende == text.npos) return;
    const std::string_view kopf = base::trim(text.substr(i, ende - i));
    i = ende + 1;
    if (text[ende] == '}' && umgebend > 0) --umgebend;
    if (text[ende] != '{') continue;
    const size_t schluss = std::min(text.find_first_of("{}", i), text.size());
    if (kopf.starts_with('@') || text.substr(schluss).starts_with('{')) {
      ++umgebend;
      continue;
    }
    regel(kopf, text.substr(i, schluss - i), bedingt || umgebend > 0);
    i = schluss + 1;
  }
}

void Stilblaetter::regel(std::string_view auswahl, std::string_view angaben, bool bedingt) {
  Stil stil;
  stil.lesen(base::lower_ascii(angaben), ++nummer_);
  Stil vielleicht = stil;
  vielleicht.bezweifeln();
  if (!stil.sagt_etwas()) return;
  for (std::string_view eine : base::split(auswahl, ',')) {
    if (regeln_.size() > genug) return;
    eine = base::trim(eine);
    const bool verschachtelt = eine.find_first_of("()\\") != eine.npos;
    // The element itself is named last.
    const std::string_view letzte = eine.substr(eine.find_last_of(" \t\n\f\r>+~") + 1);
    const std::string_view element = name_am_anfang(letzte);
    std::string_view rest = letzte.substr(element.size());
    std::string schluessel = base::lower_ascii(element);
    uint64_t rang = element.empty() ? 0 : je_element;
    if (rest.starts_with('.') || rest.starts_with('#')) {
      const std::string_view name = name_am_anfang(rest.substr(1));
      rang += rest[0] == '.' ? je_klasse : je_id;
      schluessel.append(rest.substr(0, name.size() + 1));
      rest.remove_prefix(name.size() + 1);
    } else if (rest == "*") {
      rest = {};
    }
    if (schluessel.empty() || verschachtelt) schluessel = "*";
    if (bedingt || verschachtelt || !rest.empty() || letzte.size() < eine.size())
      regeln_[schluessel].dazu(vielleicht, zweifel);
    else
      regeln_[schluessel].dazu(stil, rang);
  }
}

Stil Stilblaetter::stil(std::string_view name, const std::vector<HtmlStuecke::Attribut>& attribute) const {
  Stil stil;
  const auto suchen = [&](const std::string& schluessel) {
    if (const auto gefunden = regeln_.find(schluessel); gefunden != regeln_.end())
      stil.dazu(gefunden->second);
  };
  if (!regeln_.empty()) {
    suchen("*");
    suchen(std::string(name));
  }
  for (const auto& [attribut, roh] : attribute) {
    const bool klasse = base::equal_ignoring_ascii_case(attribut, "class");
    if (base::equal_ignoring_ascii_case(attribut, "style")) {
      stil.lesen(base::lower_ascii(html_attribut(roh)), am_element);
    } else if (!regeln_.empty() && (klasse || base::equal_ignoring_ascii_case(attribut, "id"))) {
      const std::string wert = html_attribut(roh);
      for (size_t i = 0; (i = wert.find_first_not_of(leerraum, i)) < wert.size();) {
        const size_t ende = std::min(wert.find_first_of(leerraum, i), wert.size());
        const std::string einer = (klasse ? "." : "#") + wert.substr(i, ende - i);
        suchen(einer);
        suchen(std::string(name) + einer);
        i = ende;
      }
    }
  }
  return stil;
}

}  // namespace tamrek_core
