#include "dokument/ansicht.h"

#include "base/unicode.h"

namespace tamrek_dokument {

void Absatzstil::write_json(std::string& out) const {
  switch (art) {
    case Art::standard:
      out += R"({"art":"standard"})";
      break;
    case Art::ueberschrift:
      out += R"({"art":"ueberschrift","grad":)" + std::to_string(stufe) + "}";
      break;
    case Art::liste:
      out += R"({"art":"liste","tiefe":)" + std::to_string(stufe) + R"(,"nummeriert":)" +
             (nummeriert ? "true}" : "false}");
      break;
    case Art::zitat:
      out += R"({"art":"zitat"})";
      break;
  }
}

void Block::write_json(std::string& out) const {
  if (const auto* absatz = std::get_if<Absatz>(&inhalt)) {
    out += R"({"art":"absatz","stil":)";
    base::write_json(out, absatz->stil);
    out += R"(,"laeufe":)";
    base::write_json(out, absatz->laeufe);
  } else {
    out += R"({"art":"tabelle","zeilen":)";
    base::write_json(out, std::get<Tabelle>(inhalt).zeilen);
  }
  out += '}';
}

void Ansicht::write_json(std::string& out) const {
  // In the order of the variant: the value of "art", and the key of the content.
  static constexpr std::pair<std::string_view, std::string_view> arten[] = {
      {"text", "dokument"}, {"mappe", "mappe"}, {"klartext", "klartext"},
      {"bild", "bild"},     {"pdf", "pdf"},     {"video", "video"}};
  static_assert(std::size(arten) == std::variant_size_v<decltype(inhalt)>);
  const auto& [art, schluessel] = arten[inhalt.index()];
  out += R"({"art":)";
  base::write_json_text(out, art);
  out += R"(,"name":)";
  base::write_json_text(out, name);
  out += ',';
  base::write_json_text(out, schluessel);
  out += ':';
  std::visit([&](const auto& jeder) { base::write_json(out, jeder); }, inhalt);
  out += '}';
}

namespace {

std::string zeile(const Absatz& absatz) {
  std::string text;
  for (const Lauf& lauf : absatz.laeufe)
    text += lauf.durchgestrichen && !lauf.text.empty() ? "~~" + lauf.text + "~~" : lauf.text;
  switch (absatz.stil.art) {
    case Absatzstil::Art::ueberschrift:
      return std::string(absatz.stil.stufe, '#') + " " + text;
    case Absatzstil::Art::liste:
      return std::string(2 * size_t{absatz.stil.stufe}, ' ') + "- " + text;
    case Absatzstil::Art::zitat:
      return "> " + text;
    case Absatzstil::Art::standard:
      break;
  }
  return text;
}

std::string zelltext(const Zelle& zelle) {
  std::string text;
  for (const Absatz& absatz : zelle.absaetze)
    if (const std::string einer = zeile(absatz); !base::blank(einer))
      text += (text.empty() ? "" : " / ") + einer;
  return text;
}

std::string zelltext(const std::optional<Feld>& feld) {
  return feld ? feld->text : "";
}

void reihen(std::string& text, const auto& zeilen) {
  for (const auto& jede : zeilen) {
    std::string reihe;
    for (size_t i = 0; i < jede.size(); ++i)
      reihe += (i ? " | " : "") + base::collapse_space(zelltext(jede[i]));
    text += reihe + "\n";
  }
}

}  // namespace

std::string als_text(const Ansicht& ansicht) {
  std::string text;
  if (const auto* dokument = std::get_if<Dokument>(&ansicht.inhalt))
    for (const Block& block : dokument->bloecke) {
      if (const auto* absatz = std::get_if<Absatz>(&block.inhalt))
        text += zeile(*absatz) + "\n";
      else
        reihen(text, std::get<Tabelle>(block.inhalt).zeilen);
    }
  if (const auto* mappe = std::get_if<Mappe>(&ansicht.inhalt))
    for (const Blatt& blatt : mappe->blaetter) {
      text += "# Blatt " + blatt.name + "\n";
      reihen(text, blatt.zeilen);
    }
  return text;
}

}  // namespace tamrek_dokument
