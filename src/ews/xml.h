#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/result.h"

// The XML that Exchange speaks: a reader for its answers and a writer for the requests. Namespaces and
// prefixes are left out of account in reading.
namespace tamrek_ews::xml {

// An element of an answer. A missing one reads as an element without name, text, attributes and children, so
// that `item.kind("From/Mailbox/Name").text()` needs no checks on the way.
class Element {
public:
  static const Element& keines();  // the missing one
  explicit operator bool() const { return !name_.empty(); }
  std::string_view name() const { return name_; }
  std::string_view text() const { return gesammelt_ ? std::string_view(*gesammelt_) : text_; }
  std::string_view attribut(std::string_view name) const;  // "" when missing
  bool hat_attribut(std::string_view name) const;

  // The first child of this name, or the end of a path of names.
  const Element& kind(std::string_view pfad) const;
  std::vector<const Element*> kinder() const;
  std::vector<const Element*> kinder(std::string_view name) const;

  // Below this element at any depth, in document order.
  std::vector<const Element*> nachkommen(std::string_view name) const;
  const Element& nachkomme(std::string_view name) const;  // the first
  const Element* danach(const Element* ende) const;       // next in document order below `ende`, or null

private:
  friend class Leser;
  friend class Baum;
  struct Attribut {
    std::string_view name, wert;
    const Attribut* weiter = nullptr;
  };

  std::string_view name_, text_;
  std::string* gesammelt_ = nullptr;  // text in several pieces or with references
  const Attribut* attribute_ = nullptr;
  Element *eltern_ = nullptr, *erstes_ = nullptr, *letztes_ = nullptr, *naechstes_ = nullptr;
};

// An answer with all its elements. The elements live as long as it does.
class Baum {
public:
  Baum(Baum&&) noexcept;
  Baum& operator=(Baum&&) noexcept;
  ~Baum();
  const Element& wurzel() const;

private:
  friend class Leser;
  struct Inhalt;
  explicit Baum(std::unique_ptr<Inhalt> inhalt);
  std::unique_ptr<Inhalt> inhalt_;
};

// Bounded for hostile text: no document types, 200 levels, 2 million elements; time is linear. The error is
// an English sentence.
base::Result<Baum> lesen(std::string text);

// For content and attribute values. Drops the characters that XML does not allow: one of them would make the
// server refuse the whole request.
std::string geschuetzt(std::string_view text);

// A well-formed piece of a request. Only literals of the program become one without being escaped.
class Stueck {
public:
  Stueck() = default;
  const std::string& text() const& { return text_; }
  std::string text() && { return std::move(text_); }
  bool leer() const { return text_.empty(); }
  Stueck& operator+=(const Stueck& anderes) {
    text_ += anderes.text_;
    return *this;
  }
  friend Stueck operator+(Stueck a, const Stueck& b) { return a += b; }

  static Stueck roh(std::string text) {  // for text that needs no escaping, such as base64
    Stueck stueck;
    stueck.text_ = std::move(text);
    return stueck;
  }

private:
  std::string text_;
};

namespace detail {
inline const std::string& wert(const Stueck& stueck) {
  return stueck.text();
}
inline std::string wert(std::string_view text) {
  return geschuetzt(text);
}
template <std::integral T>
std::string wert(T wert) {
  if constexpr (std::same_as<T, bool>)
    return wert ? "true" : "false";
  else
    return std::to_string(wert);
}
std::string einsetzen(std::string_view vorlage, std::initializer_list<std::string_view> werte);

// A literal with as many "{}" as there are values.
template <class... Werte>
struct Vorlage {
  consteval Vorlage(const char* text) : text(text) {
    size_t luecken = 0;
    for (size_t i = 0; i + 1 < this->text.size(); ++i) luecken += text[i] == '{' && text[i + 1] == '}';
    if (luecken != sizeof...(Werte)) throw "the number of values does not fit the template";
  }
  std::string_view text;
};
}  // namespace detail

// A template as the protocol writes it; each "{}" takes the next value. Texts are escaped, pieces are not.
//   xml::stueck(R"(<t:ItemId Id="{}"/>)", id)
template <class... Werte>
Stueck stueck(std::type_identity_t<detail::Vorlage<Werte...>> vorlage, const Werte&... werte) {
  return Stueck::roh(detail::einsetzen(vorlage.text, {std::string_view(detail::wert(werte))...}));
}

}  // namespace tamrek_ews::xml
