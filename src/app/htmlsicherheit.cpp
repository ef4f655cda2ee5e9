#include "app/htmlsicherheit.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "base/record.h"
#include "base/unicode.h"
#include "core/html_stuecke.h"
#include "core/html_zeichen.h"
#include "core/textform.h"

namespace tamrek_app::htmlsicherheit {

namespace {

using tamrek_core::HtmlStuecke;

enum class Art { zeile, leer, block, titel, tabelle, gruppe, reihe, zelle };  // tables from outside inwards
ENUM_TEXTS(Art, zeile, leer, block, titel, tabelle, gruppe, reihe, zelle)

// What may stay: ui/gemeinsam/html.json, which the pages clean by as well.
struct Erlaubt {
  using Worte = std::vector<std::string>;
  std::map<std::string, Worte> elemente;  // by their Art
  Worte attribute;
  Worte stileWeg,
      funktionen;          // properties that do more than look like something; functions that load nothing
  Worte adressen, bilder;  // schemes, and kinds of pictures in an address
  FIELDS(elemente, attribute, stileWeg, funktionen, adressen, bilder)
};
const Erlaubt& erlaubt() {
  static const Erlaubt liste = base::from_json<Erlaubt>(
#include "html.inc"
                                   )
                                   .value();
  return liste;
}
bool steht_in(const Erlaubt::Worte& worte, std::string_view wort) {
  return std::ranges::find(worte, wort) != worte.end();
}

// ---- attributes

// Only absolute addresses with a harmless scheme, and pictures that the address itself holds.
bool ist_sichere_adresse(std::string_view wert, bool bild) {
  // Where the scheme is concerned, browsers do not see these characters.
  std::string adresse = base::lower_ascii(wert);
  std::erase_if(adresse, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
  adresse.erase(0, std::ranges::find_if(adresse, [](unsigned char c) { return c > ' '; }) - adresse.begin());

  const std::string_view schema = std::string_view(adresse).substr(0, adresse.find(':'));
  if (schema == "data")
    return bild && std::ranges::any_of(erlaubt().bilder, [&](const std::string& art) {
             const std::string anfang = "data:image/" + art + ";base64,";
             return base::equal_ignoring_ascii_case(wert.substr(0, anfang.size()), anfang);
           });
  return schema.size() < adresse.size() && steht_in(erlaubt().adressen, schema);
}

// The declarations of a style, each with all its quotation marks and brackets closed.
std::vector<std::string_view> angaben(std::string_view stil) {
  std::vector<std::string_view> alle;
  size_t beginn = 0;
  int klammern = 0;
  char zitat = 0;
  for (size_t i = 0; i < stil.size(); ++i) {
    const char c = stil[i];
    if (zitat != 0)
      zitat = c == zitat ? 0 : zitat;
    else if (c == '"' || c == '\'')
      zitat = c;
    else if (c == '(' || c == ')')
      klammern += c == '(' ? 1 : -1;
    if (klammern < 0) return alle;
    if (c != ';' || zitat != 0 || klammern > 0) continue;
    alle.push_back(stil.substr(beginn, i - beginn));
    beginn = i + 1;
  }
  if (zitat == 0 && klammern == 0) alle.push_back(stil.substr(beginn));
  return alle;
}

// Whatever leaves its place, covers something else, moves or runs. New ones are told by how they begin.
bool tut_mehr(std::string_view name) {
  if (name.starts_with("--")) return true;
  if (name.starts_with('-')) name.remove_prefix(std::min(name.find('-', 1), name.size() - 1) + 1);
  return std::ranges::any_of(erlaubt().stileWeg, [&](const std::string& verboten) {
    return name.starts_with(verboten) && (name.size() == verboten.size() || name[verboten.size()] == '-');
  });
}

// Only a function can load something. In place of one that isn't known to be harmless stands "none".
std::string ohne_fremde_funktionen(std::string_view angabe) {
  std::string rein;
  for (size_t i = 0; i < angabe.size(); ++i) {
    rein += angabe[i];
    if (angabe[i] != '(') continue;
    const size_t name = rein.find_last_of(" ,:()\t\n\r\f/", rein.size() - 2) + 1;
    if (steht_in(erlaubt().funktionen, base::lower_ascii(rein.substr(name, rein.size() - 1 - name))))
      continue;
    rein.replace(name, rein.npos, "none");
    for (int offen = 1; offen > 0 && ++i < angabe.size();)
      offen += angabe[i] == '(' ? 1 : angabe[i] == ')' ? -1 : 0;
  }
  return rein;
}

std::string sicherer_stil(std::string_view wert) {
  std::string stil;
  for (const std::string_view angabe : angaben(wert)) {
    const std::string name = base::lower_ascii(base::trim(angabe.substr(0, angabe.find(':'))));
    const bool ueber_anderem = name.contains("margin") && angabe.substr(name.size()).contains('-');
    if (!angabe.contains(':') || name.empty() || tut_mehr(name) || ueber_anderem ||
        angabe.find_first_of("\\@<") != angabe.npos || angabe.contains("/*"))
      continue;
    const std::string_view ganze = base::trim(angabe);
    const std::string rein = ohne_fremde_funktionen(ganze);
    if (rein != ganze && !name.starts_with("background")) continue;  // beside a picture may stand a colour
    if (!stil.empty()) stil += "; ";
    stil += rein;
  }
  return stil;
}

// Where the HTML is to stand: among others, or alone in a file, where its styles reach nothing else.
enum class Ort { seite, datei };
const Erlaubt::Worte nur_in_dateien = {"class", "id", "hidden", "media", "text"};

std::string sichere_attribute(std::string_view element, const std::vector<HtmlStuecke::Attribut>& attribute,
                              Ort ort) {
  std::string aus;
  std::vector<std::string> namen;
  for (const HtmlStuecke::Attribut& attribut : attribute) {
    if (attribut.name.size() > 20) continue;  // none of the allowed ones
    const std::string name = base::lower_ascii(attribut.name);
    const bool bleibt =
        steht_in(erlaubt().attribute, name) || (ort == Ort::datei && steht_in(nur_in_dateien, name));
    if (!bleibt || std::ranges::find(namen, name) != namen.end()) continue;
    namen.push_back(name);

    std::string wert = tamrek_core::html_attribut(attribut.wert);
    if (name == "href" || name == "src" || name == "cite") {
      if (!ist_sichere_adresse(wert, element == "img" && name == "src")) continue;
    } else if (name == "style" && ort == Ort::seite) {
      wert = sicherer_stil(wert);
      if (wert.empty()) continue;
    }
    aus += " " + name + "=\"";
    for (const char c : wert) {
      if (c == '&')
        aus += "&amp;";
      else if (c == '"')
        aus += "&quot;";
      else if (c == '<')
        aus += "&lt;";
      else if (c == '>')
        aus += "&gt;";
      else
        aus += c;
    }
    aus += '"';
  }
  return aus;
}

// ---- elements

struct Element {
  std::string name;
  Art art;
  bool hat_inhalt() const { return art != Art::leer && name != "hr"; }
};
std::vector<Element> erlaubte_elemente() {
  std::vector<Element> alle;
  for (const auto& [art, namen] : erlaubt().elemente)
    for (const std::string& name : namen) alle.push_back({name, base::enum_from<Art>(art).value()});
  std::ranges::sort(alle, {}, &Element::name);
  return alle;
}
const Element* element_namens(std::string_view name) {
  static const std::vector<Element> elemente = erlaubte_elemente();
  const auto stelle = std::ranges::lower_bound(elemente, name, {}, &Element::name);
  if (stelle != elemente.end() && stelle->name == name) return &*stelle;
  return tamrek_core::ist_block(name) ? element_namens("div") : nullptr;
}

// Writes the elements so that a browser, which closes some of them unasked, finds the same ones.
class Schreiber {
public:
  explicit Schreiber(Ort ort) : ort_(ort) {}

  void text(std::string_view text, bool woertlich) {
    for (const char c : text) {
      if (c == '<')
        out_ += "&lt;";
      else if (c == '>')
        out_ += "&gt;";
      else if (c == '&' && woertlich)
        out_ += "&amp;";
      else
        out_ += c;
    }
  }

  void marke(std::string_view fertige) { out_ += fertige; }

  void anfang(const Element& element, const std::vector<HtmlStuecke::Attribut>& attribute) {
    if (!platz_schaffen(element)) return;
    // Browsers stop nesting at a few hundred elements, too.
    if (element.hat_inhalt() && offen_.size() == 200) return;
    out_ += "<" + element.name + sichere_attribute(element.name, attribute, ort_) + ">";
    if (element.hat_inhalt()) offen_.push_back({&element});
  }

  void ende(const Element& element) {
    const auto stelle = offenes([&](const Element& jedes) { return &jedes == &element; },
                                element.art < Art::tabelle ? Art::zelle : Art::tabelle);
    if (!stelle) return;
    // Formatting does not end the paragraphs inside it; it ends with them.
    if (element.art == Art::zeile && std::any_of(offen_.begin() + *stelle, offen_.end(),
                                                 [](const Offen& o) { return o.element->art != Art::zeile; }))
      offen_[*stelle].beendet = true;
    else
      schliessen(*stelle);
  }

  std::string fertig() && {
    schliessen(0);
    return std::move(out_);
  }

private:
  struct Offen {
    const Element* element;
    bool beendet = false;
  };

  // The innermost open element that is meant, looking no further than the innermost table part `grenze`.
  template <class F>
  std::optional<size_t> offenes(F&& gemeint, Art grenze) const {
    for (size_t i = offen_.size(); i-- > 0;) {
      if (gemeint(*offen_[i].element)) return i;
      if (offen_[i].element->art == grenze || offen_[i].element->art == Art::tabelle) break;
    }
    return std::nullopt;
  }

  void schliessen(size_t ab) {
    while (offen_.size() > ab || (!offen_.empty() && offen_.back().beendet)) {
      out_ += "</" + offen_.back().element->name + ">";
      offen_.pop_back();
    }
  }
  template <class F>
  void schliessen_falls_offen(F&& gemeint) {
    if (const auto stelle = offenes(gemeint, Art::zelle)) schliessen(*stelle);
  }

  // Closes what cannot contain the element. False when the element means nothing here.
  bool platz_schaffen(const Element& neu) {
    const auto teil = offenes([](const Element& e) { return e.art >= Art::tabelle; }, Art::tabelle);
    if (neu.art > Art::tabelle) {
      if (!teil) return false;
      schliessen(
          *offenes([&](const Element& e) { return e.art >= Art::tabelle && e.art < neu.art; }, Art::tabelle) +
          1);
      return true;
    }
    if (neu.art == Art::tabelle && teil && offen_[*teil].element->art != Art::zelle)
      schliessen(*offenes([](const Element& e) { return e.art == Art::tabelle; }, Art::tabelle));

    if (neu.art >= Art::block) schliessen_falls_offen([](const Element& e) { return e.name == "p"; });
    if (neu.art == Art::titel) schliessen_falls_offen([](const Element& e) { return e.art == Art::titel; });
    if (neu.name == "a") schliessen_falls_offen([](const Element& e) { return e.name == "a"; });
    eintrag_beenden(neu.name, {"li"}, {"ul", "ol"});
    eintrag_beenden(neu.name, {"dd", "dt"}, {"dl"});
    return true;
  }

  // One entry of a list ends the one before it.
  using Namen = std::initializer_list<std::string_view>;
  void eintrag_beenden(std::string_view neuer, Namen eintraege, Namen listen) {
    const auto ist = [](const Element& e, Namen namen) {
      return std::ranges::find(namen, e.name) != namen.end();
    };
    if (std::ranges::find(eintraege, neuer) == eintraege.end()) return;
    const auto stelle =
        offenes([&](const Element& e) { return ist(e, eintraege) || ist(e, listen); }, Art::zelle);
    if (stelle && ist(*offen_[*stelle].element, eintraege)) schliessen(*stelle);
  }

  Ort ort_;
  std::string out_;
  std::vector<Offen> offen_;
};

std::string rein(std::string_view html, Ort ort) {
  Schreiber schreiber(ort);
  bool verborgen = false;
  std::string stilblatt;  // how the open one begins
  HtmlStuecke stuecke(html);
  while (stuecke.weiter()) {
    const auto art = stuecke.art();
    if (art == HtmlStuecke::Art::text || art == HtmlStuecke::Art::woertlich) {
      if (!verborgen)
        schreiber.text(stuecke.text(), art == HtmlStuecke::Art::woertlich);
      else if (!stilblatt.empty())
        schreiber.marke(stilblatt.append(stuecke.text()).append("</style>"));
      continue;
    }
    const bool beginnt = art == HtmlStuecke::Art::anfang;
    const bool stil = beginnt && stuecke.name() == "style";
    verborgen = stil || (beginnt && stuecke.name() == "script");
    stilblatt.clear();
    if (ort == Ort::datei && beginnt && (stil || stuecke.name() == "body")) {
      stilblatt = "<" + stuecke.name() + sichere_attribute(stuecke.name(), stuecke.attribute(), ort) + ">";
      if (!stil) schreiber.marke(std::exchange(stilblatt, {}));
    }
    const Element* element = element_namens(stuecke.name());
    if (!element) continue;
    if (beginnt)
      schreiber.anfang(*element, stuecke.attribute());
    else
      schreiber.ende(*element);
  }
  return std::move(schreiber).fertig();
}

}  // namespace

std::string bereinigen(std::string_view html) {
  return rein(html, Ort::seite);
}

std::string als_datei(std::string_view html) {
  return "<!doctype html><meta charset=\"utf-8\"><meta http-equiv=\"Content-Security-Policy\" "
         "content=\"default-src 'none'; img-src * data:; style-src 'unsafe-inline'\">" +
         rein(html, Ort::datei);
}

}  // namespace tamrek_app::htmlsicherheit
