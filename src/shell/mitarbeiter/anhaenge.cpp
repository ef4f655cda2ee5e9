#include "shell/mitarbeiter/anhaenge.h"

#include <algorithm>

#include "base/unicode.h"
#include "dokument/ansehen.h"
#include "shell/werkzeuge/anhang.h"

namespace tamrek::mitarbeiter {

using werkzeuge::Anhang;

namespace {

// The model sees the first 24,000 characters of a result. A hostile attachment of a few kilobytes can become
// gigabytes.
constexpr tamrek_dokument::Grenzen auszug{.text_bytes = 100'000, .bausteine = 20'000, .mappe_bytes = 900'000};

// What the text doesn't say, or leaves out.
Json warnungen(const tamrek_dokument::Ansicht& ansicht) {
  std::string alle;
  std::visit(
      [&](const auto& inhalt) {
        if constexpr (requires { inhalt.warnungen; })
          for (const auto& jede : inhalt.warnungen) alle += (alle.empty() ? "" : " ") + jede.text;
      },
      ansicht.inhalt);
  return alle.empty() ? Json() : Json(alle);
}

}  // namespace

werkzeuge::Ausgang anhang_lesen(Gang& gang, const werkzeuge::Argumente& argumente) {
  constexpr uint64_t hoechstens = 5 * 1024 * 1024;
  const Anhang anhang = TRY(werkzeuge::anhang_info(gang.state, argumente));
  if (anhang.datei.groesse > hoechstens)
    return std::unexpected("Zum Lesen sind Anhänge auf 5 MiB begrenzt; bitte speichern.");
  const std::string name = base::lower_ascii(anhang.datei.name);
  const auto endet_auf = [&](std::initializer_list<std::string_view> endungen) {
    return std::ranges::any_of(endungen, [&](std::string_view jede) { return name.ends_with(jede); });
  };
  const bool dokument = endet_auf({".docx", ".xlsx"});
  if (!dokument && !endet_auf({".txt", ".csv", ".json", ".xml", ".md", ".log"}))
    return std::unexpected(
        "Dieser Anhang kann gespeichert werden; die Textauswertung unterstützt TXT, CSV, JSON, DOCX und "
        "XLSX.");
  std::string inhalt = TRY(anhang.holen(gang.state));
  if (inhalt.size() > hoechstens) return std::unexpected("Anhang ist zum Lesen zu groß.");
  if (dokument) {
    const auto ansicht = TRY(tamrek_dokument::ansehen(anhang.datei.name, std::move(inhalt), auszug));
    return Json::object({{"name", anhang.datei.name},
                         {"body", Json::list({als_text(ansicht)})},  // of a long one the nearest pieces
                         {"hinweis", warnungen(ansicht)}});
  }
  if (!base::is_valid_utf8(inhalt)) return std::unexpected("Dieser Textanhang ist nicht UTF-8-kodiert.");
  return Json::object({{"name", anhang.datei.name}, {"text", std::move(inhalt)}});
}

}  // namespace tamrek::mitarbeiter
