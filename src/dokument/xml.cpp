#include "dokument/xml.h"

#include <algorithm>

#include "base/try.h"
#include "base/unicode.h"
#include "base/xml.h"

namespace tamrek_dokument::xml {
namespace {

std::string_view ohne_praefix(std::string_view name) {
  const size_t doppelpunkt = name.find(':');
  return doppelpunkt == name.npos ? name : name.substr(doppelpunkt + 1);
}

bool ist_leerraum(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

std::unexpected<Fehler> unlesbar(std::string grund) {
  return scheitern(Fehler::Art::unlesbar, std::move(grund));
}

// None when it holds a reference that can't be resolved.
std::optional<std::string> aufgeloest(std::string_view roh) {
  std::string wert;
  for (size_t i = 0; i < roh.size(); ++i) {
    if (roh[i] == '&') {
      const size_t ende = roh.find(';', i);
      const auto zeichen =
          ende == roh.npos ? std::nullopt : base::xml_reference(roh.substr(i + 1, ende - i - 1));
      if (!zeichen) return std::nullopt;
      base::append_char(wert, *zeichen);
      i = ende;
    } else if (ist_leerraum(roh[i])) {
      if (roh.substr(i, 2) == "\r\n") ++i;
      wert += ' ';
    } else {
      wert += roh[i];
    }
  }
  return wert;
}

}  // namespace

std::optional<std::string> Stueck::attr(std::string_view name) const {
  const auto gefunden = std::ranges::find(attribute, name, &Attribut::name);
  if (gefunden == attribute.end()) return std::nullopt;
  return aufgeloest(gefunden->roh).value_or(std::string(gefunden->roh));
}

Leser::Leser(std::string teil, uint64_t tiefe)
    : teil_(base::valid_utf8(std::move(teil))), rest_(teil_), tiefe_(tiefe) {
  if (rest_.starts_with("\xEF\xBB\xBF")) rest_.remove_prefix(3);
}

Result<std::optional<Stueck>> Leser::weiter() {
  if (leer_) {
    const Stueck ende{Stueck::Art::ende, *leer_};
    leer_.reset();
    return ende;
  }
  while (!rest_.empty()) {
    if (rest_.front() == '<') {
      if (auto stueck = TRY(tag())) return stueck;
    } else if (rest_.front() == '&') {
      if (auto stueck = TRY(verweis())) return stueck;
    } else {
      const std::string_view inhalt = rest_.substr(0, rest_.find_first_of("<&"));
      rest_.remove_prefix(inhalt.size());
      return text(inhalt);
    }
  }
  return std::nullopt;
}

Stueck Leser::text(std::string_view inhalt) {
  if (inhalt.find('\r') != inhalt.npos) {
    puffer_ = base::replace_all(base::replace_all(inhalt, "\r\n", "\n"), "\r", "\n");
    inhalt = puffer_;
  }
  return {Stueck::Art::text, {}, inhalt};
}

Leser::Moeglich Leser::verweis() {
  const size_t ende = rest_.find_first_of(";<&", 1);
  if (ende == rest_.npos || rest_[ende] != ';') return unlesbar("entity or character reference not closed");
  const auto zeichen = base::xml_reference(rest_.substr(1, ende - 1));
  rest_.remove_prefix(ende + 1);
  if (!zeichen || *zeichen == U'\uFFFD') return std::nullopt;
  puffer_.clear();
  base::append_char(puffer_, *zeichen);
  return Stueck{Stueck::Art::text, {}, puffer_};
}

// Takes what begins after `anfang` characters and ends with `ende`.
Result<std::string_view> Leser::abschnitt(size_t anfang, std::string_view ende) {
  const size_t schluss = rest_.find(ende, anfang);
  if (schluss == rest_.npos) return unlesbar("unexpected end of the part within markup");
  const std::string_view dazwischen = rest_.substr(anfang, schluss - anfang);
  rest_.remove_prefix(schluss + ende.size());
  return dazwischen;
}

Leser::Moeglich Leser::tag() {
  if (rest_.starts_with("</")) return beenden();
  if (rest_.starts_with("<![CDATA[")) {
    const std::string_view inhalt = TRY(abschnitt(9, "]]>"));
    if (inhalt.empty()) return std::nullopt;
    return text(inhalt);
  }
  if (rest_.starts_with("<?") || rest_.starts_with("<!--")) {
    const bool anweisung = rest_[1] == '?';
    TRY(abschnitt(anweisung ? 2 : 4, anweisung ? "?>" : "-->"));
    return std::nullopt;
  }
  if (base::equal_ignoring_ascii_case(rest_.substr(0, 9), "<!doctype"))
    return scheitern(Fehler::Art::doctype);
  if (rest_.starts_with("<!")) return unlesbar("unknown markup after \"<!\"");
  return starten();
}

std::string_view Leser::name_nehmen() {
  const std::string_view name = rest_.substr(0, rest_.find_first_of(" \t\r\n/>=<\"'"));
  rest_.remove_prefix(name.size());
  return name;
}

void Leser::leerraum() {
  while (!rest_.empty() && ist_leerraum(rest_.front())) rest_.remove_prefix(1);
}

Leser::Moeglich Leser::beenden() {
  rest_.remove_prefix(2);
  const std::string_view name = name_nehmen();
  leerraum();
  if (!rest_.starts_with('>')) return unlesbar("malformed end tag");
  if (offen_.empty() || offen_.back() != name)
    return unlesbar("end tag `" + base::valid_utf8(std::string(name.substr(0, 100))) +
                    "` does not match the open element");
  rest_.remove_prefix(1);
  offen_.pop_back();
  return Stueck{Stueck::Art::ende, ohne_praefix(name)};
}

Leser::Moeglich Leser::starten() {
  rest_.remove_prefix(1);
  const std::string_view name = name_nehmen();
  if (name.empty()) return unlesbar("tag without a name");
  attribute_.clear();
  volle_namen_.clear();
  for (leerraum(); !rest_.starts_with('>') && !rest_.starts_with("/>"); leerraum()) TRY(attribut());
  TRY(keines_doppelt());
  if (rest_.front() == '/') {
    rest_.remove_prefix(2);
    leer_ = ohne_praefix(name);
  } else {
    rest_.remove_prefix(1);
    if (offen_.size() >= tiefe_) return scheitern(Fehler::Art::zu_gross, "die Verschachtelung im Dokument");
    offen_.push_back(name);
  }
  return Stueck{Stueck::Art::start, ohne_praefix(name), {}, attribute_};
}

Result<void> Leser::attribut() {
  const std::string_view name = name_nehmen();
  leerraum();
  if (name.empty() || !rest_.starts_with('=')) return unlesbar("malformed tag");
  // Documents use some dozens. Millions of empty ones would take a gigabyte.
  if (attribute_.size() == 10'000) return unlesbar("too many attributes");
  rest_.remove_prefix(1);
  leerraum();
  if (!rest_.starts_with('"') && !rest_.starts_with('\'')) return unlesbar("attribute value without quotes");
  attribute_.push_back({ohne_praefix(name), TRY(abschnitt(1, rest_.front() == '"' ? "\"" : "'"))});
  volle_namen_.push_back(name);
  return {};
}

Result<void> Leser::keines_doppelt() {
  std::ranges::sort(volle_namen_);
  const auto doppelt = std::ranges::adjacent_find(volle_namen_);
  if (doppelt == volle_namen_.end()) return {};
  return unlesbar("duplicate attribute `" + base::valid_utf8(std::string(doppelt->substr(0, 100))) + "`");
}

}  // namespace tamrek_dokument::xml
