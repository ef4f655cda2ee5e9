#include "dokument/ansehen.h"

#include "base/result.h"
#include "base/unicode.h"
#include "dokument/docx.h"
#include "dokument/klartext.h"
#include "dokument/medien.h"
#include "dokument/xlsx.h"

namespace tamrek_dokument {

std::optional<Sorte> sorte_aus(std::string_view name) {
  const std::string klein = base::lower_ascii(name);
  if (klein.ends_with(".docx") || klein.ends_with(".docm")) return Sorte::docx;
  if (klein.ends_with(".xlsx") || klein.ends_with(".xlsm")) return Sorte::xlsx;
  if (klein.ends_with(".txt")) return Sorte::klartext;
  if (bild::nach_endung(name)) return Sorte::bild;
  if (pdf::nach_endung(name)) return Sorte::pdf;
  if (video::nach_endung(name)) return Sorte::video;
  return std::nullopt;
}

std::string nicht_zeigbar(std::string_view name) {
  return "„" + std::string(name) +
         "“ kann QXV Vemra nicht selbst anzeigen — es zeigt Word, Excel,          Textdateien, Bilder, PDF "
         "und Videos.";
}

base::Result<Ansicht> ansehen(const std::string& name, std::string bytes, const Grenzen& grenzen) {
  const auto als_ansicht = [&](auto gelesen) -> base::Result<Ansicht> {
    if (!gelesen) return std::unexpected(gelesen.error().text());
    return Ansicht{name, std::move(*gelesen)};
  };
  const auto sorte = sorte_aus(name);
  if (!sorte) return std::unexpected(nicht_zeigbar(name));
  switch (*sorte) {
    case Sorte::docx:
      return als_ansicht(docx::lesen(std::move(bytes), grenzen));
    case Sorte::xlsx:
      return als_ansicht(xlsx::lesen(std::move(bytes), grenzen));
    case Sorte::klartext:
      return als_ansicht(klartext::lesen(std::move(bytes), grenzen));
    case Sorte::bild:
      return als_ansicht(bild::lesen(std::move(bytes)));
    case Sorte::pdf:
      return als_ansicht(pdf::lesen(std::move(bytes)));
    case Sorte::video:
      return als_ansicht(video::lesen(std::move(bytes)));
  }
  return std::unexpected(nicht_zeigbar(name));
}

}  // namespace tamrek_dokument
