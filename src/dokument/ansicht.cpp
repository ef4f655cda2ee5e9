#include "dokument/ansicht.h"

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

}  // namespace tamrek_dokument
