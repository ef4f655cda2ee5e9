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
  Worte stile, funktionen;  // properties, and what may stand in their values
  Worte adressen, bilder;   // schemes, and kinds of pictures in an address
  FIELDS(elemente, attribute, stile, funktionen, adressen, bilder)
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

// Words, numbers, names in quotation marks and colours: what every browser reads alike.
bool ist_schlicht(std::string_view wert) {
  if (std::ranges::any_of(wert, [](unsigned char c) { return c < ' ' || c == 0x7f; })) return false;
  for (size_t i = 0; i < wert.size(); ++i) {
    if (!std::string_view("\\\"'()*:@{}").contains(wert[i])) continue;
    const size_t name = i == 0 ? 0 : wert.find_last_of(" ,", i - 1) + 1;
    const bool klammer = wert[i] == '(';
    if (klammer && !steht_in(erlaubt().funktionen, base::lower_ascii(wert.substr(name, i - name))))
      return false;
    if (!klammer && wert[i] != '"' && wert[i] != '\'') return false;
    const char ende = klammer ? ')' : wert[i];
    i = wert.find_first_of(klammer ? "\\\"'()*" : std::string{'\\', ende}, i + 1);
    if (i == wert.npos || wert[i] != ende) return false;
  }
  return true;
}

// A picture goes, and the colour beside it stays: what is written there may be white.
std::string ohne_bilder(std::string_view stil) {
  const std::string klein = base::lower_ascii(stil);
  std::string ohne;
  size_t hier = 0;
  for (size_t von; (von = klein.find("url(", hier)) != klein.npos;) {
    ohne.append(stil, hier, von - hier) += ' ';
    size_t ende = von + 4;
    if (klein[ende] == '"' || klein[ende] == '\'') ende = klein.find(klein[ende], ende + 1);
    hier = std::min(klein.find(')', ende), klein.size() - 1) + 1;
  }
  return ohne.append(stil, hier);
}

// The declarations of listed properties.
std::string sicherer_stil(std::string wert) {
  wert = ohne_bilder(wert);
  std::ranges::replace_if(
      wert, [](char c) { return std::string_view("\t\n\f\r").contains(c); }, ' ');
  std::string stil;
  for (const std::string_view angabe : base::split(wert, ';')) {
    const size_t punkte = angabe.find(':');
    if (punkte == angabe.npos || base::blank(angabe.substr(punkte + 1)) ||
        !ist_schlicht(angabe.substr(punkte + 1)) ||
        !steht_in(erlaubt().stile, base::lower_ascii(base::trim(angabe.substr(0, punkte)))))
      continue;
    if (!stil.empty()) stil += "; ";
    stil += base::trim(angabe);
  }
  return stil;
}

std::string sichere_attribute(std::string_view element, const std::vector<HtmlStuecke::Attribut>& attribute) {
  std::string aus;
  std::vector<std::string> namen;
  for (const HtmlStuecke::Attribut& attribut : attribute) {
    if (attribut.name.size() > 20) continue;  // none of the allowed ones
    const std::string name = base::lower_ascii(attribut.name);
    if (!steht_in(erlaubt().attribute, name) || std::ranges::find(namen, name) != namen.end()) continue;
    namen.push_back(name);

    std::string wert = tamrek_core::html_attribut(attribut.wert);
    if (name == "href" || name == "src" || name == "cite") {
      if (!ist_sichere_adresse(wert, element == "img" && name == "src")) continue;
    } else if (name == "style") {
      wert = sicherer_stil(std::move(wert));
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

  void anfang(const Element& element, const std::vector<HtmlStuecke::Attribut>& attribute) {
    if (!platz_schaffen(element)) return;
    // Browsers stop nesting at a few hundred elements, too.
    if (element.hat_inhalt() && offen_.size() == 200) return;
    out_ += "<" + element.name + sichere_attribute(element.name, attribute) + ">";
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
    if (neu.name == "li") {
      const auto stelle = offenes(
          [](const Element& e) { return e.name == "li" || e.name == "ul" || e.name == "ol"; }, Art::zelle);
      if (stelle && offen_[*stelle].element->name == "li") schliessen(*stelle);
    }
    return true;
  }

  std::string out_;
  std::vector<Offen> offen_;
};

}  // namespace

std::string bereinigen(std::string_view html) {
  Schreiber schreiber;
  bool verborgen = false;
  HtmlStuecke stuecke(html);
  while (stuecke.weiter()) {
    const auto art = stuecke.art();
    if (art == HtmlStuecke::Art::text || art == HtmlStuecke::Art::woertlich) {
      if (!verborgen) schreiber.text(stuecke.text(), art == HtmlStuecke::Art::woertlich);
      continue;
    }
    verborgen = art == HtmlStuecke::Art::anfang && (stuecke.name() == "script" || stuecke.name() == "style");
    const Element* element = element_namens(stuecke.name());
    if (!element) continue;
    if (art == HtmlStuecke::Art::anfang)
      schreiber.anfang(*element, stuecke.attribute());
    else
      schreiber.ende(*element);
  }
  return std::move(schreiber).fertig();
}

}  // namespace tamrek_app::htmlsicherheit
