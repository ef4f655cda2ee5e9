#include "core/html_stuecke.h"

#include <algorithm>
#include <utility>

#include "base/unicode.h"

namespace tamrek_core {

namespace {

constexpr std::string_view leerraum = " \t\n\f\r";
constexpr size_t max_name = 12;

bool ist_buchstabe(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

}  // namespace

// Elements whose content is no markup, up to their end tag.
HtmlStuecke::Inhalt HtmlStuecke::inhalt_von(std::string_view name) {
  if (name == "title" || name == "textarea") return Inhalt::text;
  if (name == "style" || name == "script" || name == "xmp" || name == "iframe" || name == "noembed" ||
      name == "noframes")
    return Inhalt::woertlich;
  return name == "plaintext" ? Inhalt::alles_woertlich : Inhalt::markup;
}

size_t HtmlStuecke::suchen(std::string_view eines_von, size_t ab) const {
  return std::min(html_.find_first_of(eines_von, ab), html_.size());
}
size_t HtmlStuecke::ueberspringen(std::string_view alle_von, size_t ab) const {
  return std::min(html_.find_first_not_of(alle_von, ab), html_.size());
}
void HtmlStuecke::hinter(char zeichen, size_t ab) {
  const size_t stelle = html_.find(zeichen, ab);
  i_ = stelle == html_.npos ? html_.size() : stelle + 1;
}

bool HtmlStuecke::stueck(Art art, size_t bis) {
  art_ = art;
  text_ = html_.substr(i_, bis - i_);
  i_ = bis;
  return true;
}

bool HtmlStuecke::weiter() {
  beginn_ = i_;
  if (inhalt_ != Inhalt::markup && inhalt_lesen()) return true;
  while ((beginn_ = i_) < html_.size()) {
    if (html_[i_] != '<') return stueck(Art::text, std::min(html_.find('<', i_), html_.size()));
    const std::string_view ab = html_.substr(i_);
    const bool endtag = ab.starts_with("</");
    const size_t name = endtag ? 2 : 1;
    if (ab.size() > name && ist_buchstabe(ab[name])) {
      i_ += name;
      if (tag(endtag)) return true;
    } else if (ab.starts_with("<!--")) {
      hinter_kommentar();
    } else if (ab.starts_with("<!") || ab.starts_with("<?") || (endtag && ab.size() > 2)) {
      hinter('>', i_);
    } else {
      return stueck(Art::woertlich, i_ + 1);
    }
  }
  return false;
}

// Comments end with "-->" or "--!>", and at once when they begin with ">" or "->".
void HtmlStuecke::hinter_kommentar() {
  const std::string_view inhalt = html_.substr(i_ + 4);
  if (inhalt.starts_with('>') || inhalt.starts_with("->")) return hinter('>', i_);
  size_t striche = html_.find("--", i_ + 4);
  i_ = html_.size();
  while (striche != html_.npos) {
    size_t danach = ueberspringen("-", striche);
    if (html_.substr(danach).starts_with('!')) ++danach;
    if (html_.substr(danach).starts_with('>')) {
      i_ = danach + 1;
      return;
    }
    striche = html_.find("--", danach);
  }
}

// At the name of a tag. False when the text ends before the tag does: it means nothing then.
bool HtmlStuecke::tag(bool endtag) {
  const size_t bis = suchen(" \t\n\f\r/>", i_);
  name_ = base::lower_ascii(html_.substr(i_, std::min(bis - i_, max_name)));
  i_ = bis;
  if (!attribute_lesen()) return false;
  art_ = endtag ? Art::ende : Art::anfang;
  if (!endtag) inhalt_ = inhalt_von(name_);
  return true;
}

bool HtmlStuecke::attribute_lesen() {
  attribute_.clear();
  while ((i_ = ueberspringen(" \t\n\f\r/", i_)) < html_.size()) {
    if (html_[i_] == '>') {
      ++i_;
      return true;
    }
    const size_t name_bis = suchen(" \t\n\f\r/>=", i_ + 1);  // a "=" in front belongs to the name
    Attribut& attribut = attribute_.emplace_back(html_.substr(i_, name_bis - i_));
    i_ = ueberspringen(leerraum, name_bis);
    if (i_ == html_.size() || html_[i_] != '=') continue;
    i_ = ueberspringen(leerraum, i_ + 1);
    if (i_ == html_.size()) break;
    if (const char c = html_[i_]; c == '"' || c == '\'') {
      const size_t bis = std::min(html_.find(c, i_ + 1), html_.size());
      attribut.wert = html_.substr(i_ + 1, bis - i_ - 1);
      i_ = std::min(bis + 1, html_.size());
    } else {
      const size_t bis = suchen(" \t\n\f\r>", i_);
      attribut.wert = html_.substr(i_, bis - i_);
      i_ = bis;
    }
  }
  return false;
}

bool HtmlStuecke::inhalt_lesen() {
  const Inhalt inhalt = std::exchange(inhalt_, Inhalt::markup);
  size_t ende = inhalt == Inhalt::alles_woertlich ? html_.npos : html_.find("</", i_);
  while (ende != html_.npos) {
    const size_t danach = ende + 2 + name_.size();
    if (danach < html_.size() && std::string_view(" \t\n\f\r/>").contains(html_[danach]) &&
        base::equal_ignoring_ascii_case(html_.substr(ende + 2, name_.size()), name_))
      break;
    ende = html_.find("</", ende + 2);
  }
  ende = std::min(ende, html_.size());
  return ende > i_ && stueck(inhalt == Inhalt::text ? Art::text : Art::woertlich, ende);
}

}  // namespace tamrek_core
