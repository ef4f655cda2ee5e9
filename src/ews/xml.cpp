#include "ews/xml.h"

#include <cstring>
#include <deque>

#include "base/result.h"
#include "base/unicode.h"
#include "base/xml.h"

namespace tamrek_ews::xml {

namespace {

constexpr int max_tiefe = 200;
constexpr size_t max_elemente = 2'000'000;  // attributes count as well

std::string_view ohne_praefix(std::string_view name) {
  const size_t doppelpunkt = name.find(':');
  return doppelpunkt == name.npos ? name : name.substr(doppelpunkt + 1);
}

bool ist_leerraum(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

// Appends text with its references resolved and its line ends as LF. An unknown reference stays as it is.
void entschluesseln(std::string& aus, std::string_view text) {
  while (!text.empty()) {
    const size_t stelle = text.find_first_of("&\r");
    aus += text.substr(0, stelle);
    if (stelle == text.npos) return;
    text.remove_prefix(stelle);
    if (text.front() == '\r') {
      aus += '\n';
      text.remove_prefix(text.starts_with("\r\n") ? 2 : 1);
      continue;
    }
    const size_t ende = text.substr(0, 16).find(';');
    const auto zeichen = ende == text.npos ? std::nullopt : base::xml_reference(text.substr(1, ende - 1));
    if (zeichen) {
      base::append_char(aus, *zeichen);
      text.remove_prefix(ende + 1);
    } else {
      aus += '&';
      text.remove_prefix(1);
    }
  }
}

}  // namespace

struct Baum::Inhalt {
  std::string quelle;  // names and most texts point into it
  std::deque<Element> elemente;
  std::deque<Element::Attribut> attribute;
  std::deque<std::string> texte;
};

class Leser {
public:
  explicit Leser(std::string text) : inhalt_(std::make_unique<Baum::Inhalt>()) {
    inhalt_->quelle = base::valid_utf8(std::move(text));
    rest_ = inhalt_->quelle;
  }

  base::Result<Baum> lesen() {
    if (rest_.starts_with("\xEF\xBB\xBF")) rest_.remove_prefix(3);
    while (!rest_.empty()) {
      const size_t klammer = rest_.find('<');
      text(rest_.substr(0, klammer));
      if (klammer == rest_.npos) break;
      rest_.remove_prefix(klammer);
      if (!marke()) return std::unexpected(fehler_ + " at byte " + std::to_string(stelle()));
    }
    if (offen_ || inhalt_->elemente.empty()) return std::unexpected("unexpected end of the document");
    return Baum(std::move(inhalt_));
  }

private:
  size_t stelle() const { return inhalt_->quelle.size() - rest_.size(); }

  bool scheitern(const char* grund) {
    fehler_ = grund;
    return false;
  }

  void text(std::string_view stueck, bool woertlich = false) {
    if (stueck.empty() || !offen_) return;  // nothing but white space may stand outside the root
    if (!offen_->gesammelt_ && offen_->text_.empty() &&
        (woertlich || stueck.find_first_of("&\r") == stueck.npos)) {
      offen_->text_ = stueck;
      return;
    }
    if (!offen_->gesammelt_) offen_->gesammelt_ = &inhalt_->texte.emplace_back(offen_->text_);
    if (woertlich)
      *offen_->gesammelt_ += stueck;
    else
      entschluesseln(*offen_->gesammelt_, stueck);
  }

  // Skips what begins with `anfang` and ends with `ende`; gives what is between them.
  bool abschnitt(size_t anfang, std::string_view ende, std::string_view* dazwischen = nullptr) {
    const size_t schluss = rest_.find(ende, anfang);
    if (schluss == rest_.npos) return scheitern("unexpected end of the document");
    if (dazwischen) *dazwischen = rest_.substr(anfang, schluss - anfang);
    rest_.remove_prefix(schluss + ende.size());
    return true;
  }

  bool marke() {  // rest_ begins with "<"
    if (rest_.starts_with("<?")) return abschnitt(2, "?>");
    if (rest_.starts_with("<!--")) return abschnitt(4, "-->");
    if (rest_.starts_with("<![CDATA[")) {
      std::string_view inhalt;
      if (!abschnitt(9, "]]>", &inhalt)) return false;
      text(inhalt, true);
      return true;
    }
    if (rest_.starts_with("<!")) return scheitern("document types are not allowed");
    if (rest_.starts_with("</")) return schliessen();
    return oeffnen();
  }

  std::string_view name() {
    size_t laenge = 0;
    while (laenge < rest_.size() && !ist_leerraum(rest_[laenge]) && !strchr("/>=<\"'", rest_[laenge]))
      ++laenge;
    const std::string_view name = rest_.substr(0, laenge);
    rest_.remove_prefix(laenge);
    return name;
  }

  void leerraum() {
    while (!rest_.empty() && ist_leerraum(rest_.front())) rest_.remove_prefix(1);
  }

  bool schliessen() {
    rest_.remove_prefix(2);
    const std::string_view name = ohne_praefix(this->name());
    leerraum();
    if (!rest_.starts_with('>')) return scheitern("malformed end tag");
    if (!offen_ || offen_->name_ != name) return scheitern("end tag without its start");
    rest_.remove_prefix(1);
    offen_ = offen_->eltern_;
    --tiefe_;
    return true;
  }

  bool oeffnen() {
    rest_.remove_prefix(1);
    const std::string_view name = ohne_praefix(this->name());
    if (name.empty()) return scheitern("tag without a name");
    if (!offen_ && !inhalt_->elemente.empty()) return scheitern("second root element");
    if (++tiefe_ > max_tiefe) return scheitern("more than 200 levels");
    if (inhalt_->elemente.size() + inhalt_->attribute.size() >= max_elemente)
      return scheitern("too many elements");

    Element& element = inhalt_->elemente.emplace_back();
    element.name_ = name;
    element.eltern_ = offen_;
    if (offen_) {
      (offen_->letztes_ ? offen_->letztes_->naechstes_ : offen_->erstes_) = &element;
      offen_->letztes_ = &element;
    }
    while (true) {
      leerraum();
      if (rest_.starts_with('>')) {
        rest_.remove_prefix(1);
        offen_ = &element;
        return true;
      }
      if (rest_.starts_with("/>")) {
        rest_.remove_prefix(2);
        --tiefe_;
        return true;
      }
      if (!attribut(element)) return false;
    }
  }

  bool attribut(Element& element) {
    const std::string_view name = this->name();
    leerraum();
    if (name.empty() || !rest_.starts_with('=')) return scheitern("malformed tag");
    rest_.remove_prefix(1);
    leerraum();
    const char zeichen = rest_.empty() ? '\0' : rest_.front();
    if (zeichen != '"' && zeichen != '\'') return scheitern("attribute without quotes");
    std::string_view wert;
    if (!abschnitt(1, {&zeichen, 1}, &wert)) return false;
    if (name == "xmlns" || name.starts_with("xmlns:")) return true;
    if (inhalt_->elemente.size() + inhalt_->attribute.size() >= max_elemente)
      return scheitern("too many attributes");
    if (wert.find_first_of("&\r") != wert.npos) {
      std::string& klartext = inhalt_->texte.emplace_back();
      entschluesseln(klartext, wert);
      wert = klartext;
    }
    element.attribute_ = &inhalt_->attribute.emplace_back(ohne_praefix(name), wert, element.attribute_);
    return true;
  }

  std::unique_ptr<Baum::Inhalt> inhalt_;
  std::string_view rest_;
  Element* offen_ = nullptr;
  int tiefe_ = 0;
  std::string fehler_;
};

Baum::Baum(std::unique_ptr<Inhalt> inhalt) : inhalt_(std::move(inhalt)) {}
Baum::Baum(Baum&&) noexcept = default;
Baum& Baum::operator=(Baum&&) noexcept = default;
Baum::~Baum() = default;
const Element& Baum::wurzel() const {
  return inhalt_->elemente.front();
}

base::Result<Baum> lesen(std::string text) {
  return Leser(std::move(text)).lesen();
}

const Element& Element::keines() {
  static const Element nichts;
  return nichts;
}

bool Element::hat_attribut(std::string_view name) const {
  for (const Attribut* a = attribute_; a; a = a->weiter)
    if (a->name == name) return true;
  return false;
}

std::string_view Element::attribut(std::string_view name) const {
  for (const Attribut* a = attribute_; a; a = a->weiter)
    if (a->name == name) return a->wert;
  return {};
}

const Element& Element::kind(std::string_view pfad) const {
  const Element* element = this;
  for (std::string_view name : base::split(pfad, '/')) {
    element = element->erstes_;
    while (element && element->name_ != name) element = element->naechstes_;
    if (!element) return keines();
  }
  return *element;
}

std::vector<const Element*> Element::kinder() const {
  std::vector<const Element*> alle;
  for (const Element* kind = erstes_; kind; kind = kind->naechstes_) alle.push_back(kind);
  return alle;
}

std::vector<const Element*> Element::kinder(std::string_view name) const {
  std::vector<const Element*> alle = kinder();
  std::erase_if(alle, [&](const Element* kind) { return kind->name_ != name; });
  return alle;
}

const Element* Element::danach(const Element* ende) const {
  if (erstes_) return erstes_;
  for (const Element* element = this; element && element != ende; element = element->eltern_)
    if (element->naechstes_) return element->naechstes_;
  return nullptr;
}

std::vector<const Element*> Element::nachkommen(std::string_view name) const {
  std::vector<const Element*> alle;
  for (const Element* element = danach(this); element; element = element->danach(this))
    if (element->name_ == name) alle.push_back(element);
  return alle;
}

const Element& Element::nachkomme(std::string_view name) const {
  for (const Element* element = danach(this); element; element = element->danach(this))
    if (element->name_ == name) return *element;
  return keines();
}

std::string geschuetzt(std::string_view text) {
  std::string aus;
  aus.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    const auto c = static_cast<unsigned char>(text[i]);
    if (c == '&')
      aus += "&amp;";
    else if (c == '<')
      aus += "&lt;";
    else if (c == '>')
      aus += "&gt;";
    else if (c == '"')
      aus += "&quot;";
    else if (c == '\'')
      aus += "&apos;";
    else if (c < 0x20 && c != '\t' && c != '\n' && c != '\r')
      continue;
    else if (text.substr(i, 3) == "\xEF\xBF\xBE" || text.substr(i, 3) == "\xEF\xBF\xBF")  // U+FFFE, U+FFFF
      i += 2;
    else
      aus += text[i];
  }
  return aus;
}

std::string detail::einsetzen(std::string_view vorlage, std::initializer_list<std::string_view> werte) {
  size_t laenge = vorlage.size();
  for (const std::string_view wert : werte) laenge += wert.size();
  std::string aus;
  aus.reserve(laenge);
  for (const std::string_view wert : werte) {
    const size_t stelle = vorlage.find("{}");
    aus += vorlage.substr(0, stelle);
    aus += wert;
    vorlage.remove_prefix(stelle + 2);
  }
  aus += vorlage;
  return aus;
}

}  // namespace tamrek_ews::xml
