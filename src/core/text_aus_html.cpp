#include <algorithm>
#include <array>
#include <utility>

#include "base/unicode.h"
#include "core/html_stuecke.h"
#include "core/html_zeichen.h"
#include "core/texte.h"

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

// Puts the pieces together, knowing which elements begin a line and which are not shown.
class Leser {
public:
  std::string lesen(std::string_view html) && {
    HtmlStuecke stuecke(html);
    while (stuecke.weiter()) switch (stuecke.art()) {
        case HtmlStuecke::Art::text:
          text(html_text(stuecke.text()));
          break;
        case HtmlStuecke::Art::woertlich:
          text(stuecke.text());
          break;
        case HtmlStuecke::Art::anfang:
          marke(stuecke.name(), false);
          break;
        case HtmlStuecke::Art::ende:
          marke(stuecke.name(), true);
          break;
      }
    return std::move(zeilen_).fertig();
  }

private:
  void text(std::string_view text) {
    if (vorlagen_ > 0 || verborgen_) return;
    if (zeilenumbruch_fressen_ && !text.empty()) {  // the first line break of a pre
      if (text.starts_with('\r')) text.remove_prefix(1);
      if (text.starts_with('\n')) text.remove_prefix(1);
      zeilenumbruch_fressen_ = false;
    }
    zeilen_.text(text, pre_ > 0);
  }

  void marke(std::string_view name, bool endmarke) {
    verborgen_ = !endmarke && (name == "style" || name == "script" || name == "title");
    if (name == "template") {
      if (!endmarke)
        ++vorlagen_;
      else if (vorlagen_ > 0)
        --vorlagen_;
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

  Zeilen zeilen_;
  size_t vorlagen_ = 0, pre_ = 0;  // open elements
  bool verborgen_ = false;         // the text that follows
  bool zeilenumbruch_fressen_ = false;
};

}  // namespace

std::string text_aus_html(std::string_view html) {
  return Leser().lesen(html);
}

bool gleicher_text(const std::optional<std::string>& a, const std::optional<std::string>& b) {
  const auto form = [](const std::optional<std::string>& text) {
    return base::replace_all(base::trim(text ? std::string_view(*text) : ""), "\r\n", "\n");
  };
  return form(a) == form(b);
}

}  // namespace tamrek_core
