#include <algorithm>
#include <array>
#include <utility>

#include "base/unicode.h"
#include "core/html_zeichen.h"
#include "core/texte.h"

// Reads HTML as a browser's tokenizer does, in one pass and without a tree: mail comes from strangers, and
// hundreds of thousands of nested elements must cost no more than as many bytes of text.
namespace tamrek_core {

namespace {

constexpr std::string_view leerraum = " \t\n\f\r";

// The lines of the text, with the white space rules of a page.
class Zeilen {
public:
  void text(std::string_view text, bool woertlich) {
    size_t i = 0;
    while (i < text.size()) {
      const char c = text[i];
      if (c == '\0') {
        ++i;
      } else if (leerraum.find(c) == leerraum.npos) {
        size_t ende =
            std::min(text.find_first_of(std::string_view(" \t\n\f\r\0\xC2", 7), i + 1), text.size());
        leerzeichen_nachholen();
        if (text.substr(i, 2) == "\xC2\xA0") {  // a no-break space is content
          out_ += ' ';
          ende = i + 2;
        } else {
          out_.append(text, i, ende - i);
        }
        i = ende;
      } else if (!woertlich) {
        leerzeichen();
        ++i;
      } else if (c == '\n' || c == '\r') {
        zeilenende();
        i += text.substr(i, 2) == "\r\n" ? 2 : 1;
      } else {
        leerzeichen_nachholen();
        out_ += c;
        ++i;
      }
    }
  }

  void leerzeichen() { leerzeichen_ = hat_inhalt(); }
  void zeilenende() {
    leerzeichen_ = false;
    while (hat_inhalt() && (out_.back() == ' ' || out_.back() == '\t' || out_.back() == '\f'))
      out_.pop_back();
    out_ += '\n';
    beginn_ = out_.size();
  }
  void blockgrenze() {
    if (hat_inhalt()) zeilenende();
    leerzeichen_ = false;
  }

  std::string fertig() && {
    zeilenende();
    const std::string_view text = base::trim_end(out_);
    const size_t erster = text.size() - base::trim_start(text).size();
    const size_t umbruch = erster == 0 ? text.npos : text.rfind('\n', erster - 1);
    return std::string(text.substr(umbruch == text.npos ? 0 : umbruch + 1));
  }

private:
  bool hat_inhalt() const { return out_.size() > beginn_; }
  void leerzeichen_nachholen() {
    if (std::exchange(leerzeichen_, false)) out_ += ' ';
  }

  std::string out_;
  size_t beginn_ = 0;  // of the current line
  bool leerzeichen_ = false;
};

bool ist_block(std::string_view name) {
  static constexpr auto bloecke = std::to_array<std::string_view>(
      {"address",  "article",    "aside",  "blockquote", "center", "dd",    "div", "dl", "dt",
       "fieldset", "figcaption", "figure", "footer",     "form",   "h1",    "h2",  "h3", "h4",
       "h5",       "h6",         "header", "hr",         "li",     "main",  "nav", "ol", "p",
       "pre",      "section",    "table",  "tbody",      "tfoot",  "thead", "tr",  "ul"});
  static_assert(std::ranges::is_sorted(bloecke));
  return std::ranges::binary_search(bloecke, name);
}

// Elements whose content is no markup, up to their end tag.
enum class Inhalt { markup, text, text_mit_verweisen, verborgen };
Inhalt inhalt_von(std::string_view name) {
  if (name == "style" || name == "script" || name == "title") return Inhalt::verborgen;
  if (name == "textarea") return Inhalt::text_mit_verweisen;
  if (name == "xmp" || name == "iframe" || name == "noembed" || name == "noframes") return Inhalt::text;
  return Inhalt::markup;
}

bool ist_buchstabe(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

class Leser {
public:
  explicit Leser(std::string_view html) : html_(html) {}

  std::string lesen() && {
    while (i_ < html_.size()) {
      const size_t naechstes = std::min(html_.find('<', i_), html_.size());
      text(html_.substr(i_, naechstes - i_), true);
      i_ = naechstes;
      if (i_ < html_.size()) spitze_klammer();
    }
    return std::move(zeilen_).fertig();
  }

private:
  std::string_view rest() const { return html_.substr(i_); }
  void hinter(std::string_view ende, size_t ab) {
    const size_t stelle = html_.find(ende, ab);
    i_ = stelle == html_.npos ? html_.size() : stelle + ende.size();
  }

  void text(std::string_view text, bool verweise) {
    if (vorlagen_ > 0) return;
    if (zeilenumbruch_fressen_ && !text.empty()) {  // the first line break of a pre
      if (text.starts_with('\r')) text.remove_prefix(1);
      if (text.starts_with('\n')) text.remove_prefix(1);
      zeilenumbruch_fressen_ = false;
    }
    if (!verweise || text.find('&') == text.npos) return zeilen_.text(text, pre_ > 0);
    std::string gelesen;
    gelesen.reserve(text.size());
    size_t i = 0;
    while (i < text.size()) {
      const size_t und = std::min(text.find('&', i), text.size());
      gelesen.append(text, i, und - i);
      i = und;
      if (i == text.size()) break;
      const size_t laenge = html_zeichen(text.substr(++i), gelesen);
      if (laenge == 0) gelesen += '&';
      i += laenge;
    }
    zeilen_.text(gelesen, pre_ > 0);
  }

  // At a "<": a tag, a comment, or just the character.
  void spitze_klammer() {
    const std::string_view ab = rest();
    if (ab.starts_with("<!--")) {
      if (ab.substr(4).starts_with('>') || ab.substr(4).starts_with("->")) return hinter(">", i_);
      return kommentar();
    }
    if (ab.starts_with("<!") || ab.starts_with("<?")) return hinter(">", i_);
    const bool endmarke = ab.starts_with("</");
    const size_t name_ab = i_ + (endmarke ? 2 : 1);
    if (name_ab < html_.size() && ist_buchstabe(html_[name_ab])) return marke(endmarke, name_ab);
    if (endmarke && name_ab < html_.size()) return hinter(">", i_);
    text("<", false);
    ++i_;
  }

  // Comments end with "-->" or "--!>".
  void kommentar() {
    size_t striche = html_.find("--", i_ + 4);
    i_ = html_.size();
    while (striche != html_.npos) {
      size_t danach = std::min(html_.find_first_not_of('-', striche), html_.size());
      if (html_.substr(danach).starts_with('!')) ++danach;
      if (html_.substr(danach).starts_with('>')) {
        i_ = danach + 1;
        return;
      }
      striche = html_.find("--", danach);
    }
  }

  void marke(bool endmarke, size_t name_ab) {
    const size_t name_bis = html_.find_first_of(" \t\n\f\r/>", name_ab);
    i_ = name_bis == html_.npos ? html_.size() : name_bis;
    if (!attribute_ueberspringen()) return;
    // No element that means anything here has a longer name.
    const std::string name =
        base::lower_ascii(html_.substr(name_ab, std::min<size_t>(name_bis - name_ab, 12)));

    if (name == "template") {
      if (!endmarke)
        ++vorlagen_;
      else if (vorlagen_ > 0)
        --vorlagen_;
    }
    if (!endmarke) {
      if (const Inhalt inhalt = inhalt_von(name); inhalt != Inhalt::markup) return ohne_markup(name, inhalt);
      if (name == "plaintext") {
        text(rest(), false);
        i_ = html_.size();
        return;
      }
    }
    if (vorlagen_ > 0) return;

    zeilenumbruch_fressen_ = false;
    if (name == "br") return zeilen_.zeilenende();
    if (name == "td" || name == "th") return zeilen_.leerzeichen();  // a start ends the open cell as well
    if (!ist_block(name)) return;
    zeilen_.blockgrenze();
    if (name != "pre") return;
    if (!endmarke) {
      ++pre_;
      zeilenumbruch_fressen_ = true;
    } else if (pre_ > 0) {
      --pre_;
    }
  }

  // Moves behind the ">" of the tag; false when the text ends before it. Only values can be quoted; a quote
  // elsewhere is part of a name.
  bool attribute_ueberspringen() {
    while (i_ < html_.size()) {
      i_ = std::min(html_.find_first_of("=>", i_), html_.size());
      if (i_ == html_.size()) break;
      if (html_[i_++] == '>') return true;
      i_ = std::min(html_.find_first_not_of(leerraum, i_), html_.size());
      if (i_ == html_.size()) break;
      if (const char c = html_[i_]; c == '"' || c == '\'')
        hinter(std::string_view(&c, 1), i_ + 1);
      else
        i_ = std::min(html_.find_first_of(" \t\n\f\r>", i_), html_.size());
    }
    return false;
  }

  void ohne_markup(std::string_view name, Inhalt inhalt) {
    const size_t beginn = i_;
    size_t ende = html_.find("</", i_);
    while (ende != html_.npos) {
      const size_t danach = ende + 2 + name.size();
      if (danach < html_.size() &&
          std::string_view(" \t\n\f\r/>").find(html_[danach]) != std::string_view::npos &&
          base::equal_ignoring_ascii_case(html_.substr(ende + 2, name.size()), name))
        break;
      ende = html_.find("</", ende + 2);
    }
    ende = std::min(ende, html_.size());
    if (inhalt != Inhalt::verborgen)
      text(html_.substr(beginn, ende - beginn), inhalt == Inhalt::text_mit_verweisen);
    i_ = ende;  // the end tag is read as any other
  }

  std::string_view html_;
  size_t i_ = 0;
  Zeilen zeilen_;
  size_t vorlagen_ = 0, pre_ = 0;  // open elements
  bool zeilenumbruch_fressen_ = false;
};

}  // namespace

std::string text_aus_html(std::string_view html) {
  return Leser(html).lesen();
}

}  // namespace tamrek_core
