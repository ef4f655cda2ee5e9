#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tamrek_core {

// Cuts HTML into text and tags as a browser's tokenizer does, leaving out comments and declarations. It
// builds no tree: mail comes from strangers, and hundreds of thousands of nested elements must cost no more
// than as many bytes of text.
//
//   HtmlStuecke stuecke(html);
//   while (stuecke.weiter())
//     if (stuecke.art() == HtmlStuecke::Art::text) …
class HtmlStuecke {
public:
  enum class Art {
    text,       // with character references
    woertlich,  // text whose "&" and "<" mean nothing else
    anfang,
    ende,
  };
  struct Attribut {
    std::string_view name, wert;  // as written; html_attribut() reads the value
  };

  explicit HtmlStuecke(std::string_view html) : html_(html) {}

  bool weiter();  // to the next piece; false when there is none

  Art art() const { return art_; }
  std::string_view text() const { return text_; }
  // Of tags, in lower case. Only the beginning of names that are longer than any with a meaning.
  const std::string& name() const { return name_; }
  const std::vector<Attribut>& attribute() const { return attribute_; }
  // The piece as it was written.
  std::string_view quelle() const { return html_.substr(beginn_, i_ - beginn_); }

private:
  enum class Inhalt { markup, text, woertlich, alles_woertlich };
  static Inhalt inhalt_von(std::string_view name);

  bool stueck(Art art, size_t bis);
  bool inhalt_lesen();
  bool tag(bool endtag);
  bool attribute_lesen();
  void hinter(char zeichen, size_t ab);
  void hinter_kommentar();
  size_t suchen(std::string_view eines_von, size_t ab) const;
  size_t ueberspringen(std::string_view alle_von, size_t ab) const;

  std::string_view html_;
  size_t i_ = 0, beginn_ = 0;
  Inhalt inhalt_ = Inhalt::markup;  // of the element whose start tag was the last piece

  Art art_ = Art::text;
  std::string_view text_;
  std::string name_;
  std::vector<Attribut> attribute_;
};

}  // namespace tamrek_core
