#include "core/textform.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/unicode.h"
#include "core/html_zeichen.h"

namespace tamrek_core {

namespace {

bool eines_von(std::string_view name, std::initializer_list<std::string_view> namen) {
  return std::ranges::find(namen, name) != namen.end();
}
bool ist_zelle(std::string_view name) {
  return name == "td" || name == "th";
}
bool ist_tabellenteil(std::string_view name) {
  return ist_zelle(name) || eines_von(name, {"tr", "tbody", "thead", "tfoot"});
}

void stil_anwenden(const Stil& stil, std::string_view name, Textform& form) {
  if (stil.sagt(Stil::unsichtbar)) form.unsichtbar = stil.ist(Stil::unsichtbar);
  if (stil.sagt(Stil::winzig)) form.winzig = stil.ist(Stil::winzig);
  if (stil.sagt(Stil::woertlich)) form.woertlich = stil.ist(Stil::woertlich);
  // A table, with all its parts, is as high as its content at least.
  const bool in_tabelle = name == "table" || ist_tabellenteil(name);
  const bool hat_hoehe = stil.sagt(Stil::kasten) ? stil.ist(Stil::kasten) : ist_block(name) && !in_tabelle;
  const bool flach = stil.ist(Stil::ohne_hoehe) || stil.ist(Stil::ohne_hoechsthoehe);
  form.weg |= stil.ist(Stil::ohne_anzeige) || stil.ist(Stil::durchsichtig) ||
              (hat_hoehe && flach && stil.ist(Stil::abgeschnitten));
  form.gestrichen |= stil.ist(Stil::gestrichen);
  form.hochgestellt |= stil.ist(Stil::hochgestellt);
}

}  // namespace

bool hat_kein_ende(std::string_view name) {
  return eines_von(name, {"area", "base", "br", "col", "embed", "hr", "img", "input", "link", "meta", "param",
                          "source", "track", "wbr"});
}

bool ist_block(std::string_view name) {
  static constexpr auto bloecke = std::to_array<std::string_view>(
      {"address",  "article",    "aside",  "blockquote", "center", "dd",    "div", "dl", "dt",
       "fieldset", "figcaption", "figure", "footer",     "form",   "h1",    "h2",  "h3", "h4",
       "h5",       "h6",         "header", "hr",         "li",     "main",  "nav", "ol", "p",
       "pre",      "section",    "table",  "tbody",      "tfoot",  "thead", "tr",  "ul"});
  static_assert(std::ranges::is_sorted(bloecke));
  return std::ranges::binary_search(bloecke, name);
}

// The innermost open element of this name and everything inside it, when it lies inside `grenze`.
void Textformen::schliessen(std::string_view name, Platz grenze) {
  const auto stelle = letzte_.find(std::string(name));
  if (stelle == letzte_.end() || stelle->second <= grenze) return;
  for (const Platz bis = stelle->second; offen_.size() >= bis; offen_.pop_back()) {
    *offen_.back().letztes = offen_.back().davor;
    abstand_ = std::max(abstand_, offen_.back().abstand);
  }
}

// What a start tag ends although nobody wrote its end tag.
void Textformen::ohne_endmarke_schliessen(std::string_view name) {
  const auto innen = [&](Platz Offen::*was) { return offen_.empty() ? 0 : offen_.back().*was; };
  if (ist_tabellenteil(name)) {
    for (const char* teil : {"td", "th"}) schliessen(teil, innen(&Offen::tabelle));
    if (ist_zelle(name)) return;
    schliessen("tr", innen(&Offen::tabelle));
    if (name == "tr") return;
    for (const char* teil : {"tbody", "thead", "tfoot"}) schliessen(teil, innen(&Offen::tabelle));
    return;
  }
  if (name == "a") schliessen("a", innen(&Offen::zelle));
  if (!ist_block(name)) return;
  schliessen("p", innen(&Offen::zelle));
  if (name == "li") schliessen("li", innen(&Offen::liste));
  if (name == "dd" || name == "dt")
    for (const char* teil : {"dd", "dt"}) schliessen(teil, innen(&Offen::liste));
}

void Textformen::anfang(const std::string& name, const std::vector<HtmlStuecke::Attribut>& attribute) {
  abstand_ = Abstand::keiner;
  ohne_endmarke_schliessen(name);
  if (hat_kein_ende(name)) return;
  Offen neu = offen_.empty() ? Offen() : offen_.back();
  Platz& letztes = letzte_[name];
  const auto platz = static_cast<Platz>(offen_.size() + 1);
  neu.davor = std::exchange(letztes, platz);
  neu.letztes = &letztes;
  if (name == "table") neu.tabelle = neu.zelle = neu.liste = platz;
  if (ist_zelle(name)) neu.zelle = neu.liste = platz;
  if (eines_von(name, {"ul", "ol", "dl"})) neu.liste = platz;

  if (name == "table") neu.form.winzig = false;  // as in pages without a document type, which mails are
  if (eines_von(name, {"s", "strike", "del"})) neu.form.gestrichen = true;
  if (name == "sup") neu.form.hochgestellt = true;
  for (const HtmlStuecke::Attribut& attribut : attribute)
    if (base::equal_ignoring_ascii_case(attribut.name, "hidden"))
      neu.form.weg = true;
    else if (name == "font" && base::equal_ignoring_ascii_case(attribut.name, "size"))
      neu.form.winzig = false;
  const Stil stil = stilblaetter_.stil(name, attribute);
  stil_anwenden(stil, name, neu.form);
  neu.abstand = neu.nebeneinander              ? Abstand::luecke
                : stil.ist(Stil::eigene_zeile) ? Abstand::zeile
                : stil.ist(Stil::abseits)      ? Abstand::luecke
                                               : Abstand::keiner;
  neu.nebeneinander = stil.ist(Stil::nebeneinander);
  abstand_ = std::max(abstand_, neu.abstand);
  offen_.push_back(neu);
}

void Textformen::ende(const std::string& name) {
  abstand_ = Abstand::keiner;
  if (offen_.empty()) return;
  const Offen& innen = offen_.back();
  schliessen(name, name == "table" ? 0 : ist_tabellenteil(name) ? innen.tabelle : innen.zelle);
}

}  // namespace tamrek_core
