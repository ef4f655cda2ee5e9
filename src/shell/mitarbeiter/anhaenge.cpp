#include "shell/mitarbeiter/anhaenge.h"

#include <algorithm>

#include "app/leser.h"
#include "base/unicode.h"
#include "dokument/ansehen.h"
#include "shell/anhangdateien.h"
#include "shell/werkzeuge/argumente.h"

namespace tamrek::mitarbeiter {

using werkzeuge::Argumente;

Antwort<Anhang> anhang_info(const AppState& state, const Json& werte) {
  const Argumente argumente(werte);
  Anhang anhang{.konto = argumente.konto(), .nachricht = TRY(argumente.pflicht("kennung"))};
  const std::string kennung = TRY(argumente.pflicht("anhang"));
  auto leser = TRY(tamrek_app::Leser::oeffnen(state.datenverzeichnis));
  const auto nachricht =
      TRY(leser.message(anhang.konto ? *anhang.konto : TRY(leser.konto()).value_or(""), anhang.nachricht));
  if (!nachricht) return std::unexpected("Die Nachricht liegt hier nicht vor.");
  if (nachricht->hasAttachments && nachricht->anhaenge.empty())
    return std::unexpected(
        "Die Anhangliste dieser älteren Nachricht fehlt noch. Bitte die Nachricht zuerst in QXV Vemra "
        "öffnen.");
  const auto gefunden = std::ranges::find(nachricht->anhaenge, kennung, &tamrek_app::AnhangDto::id);
  if (gefunden == nachricht->anhaenge.end())
    return std::unexpected("Dieser Anhang gehört nicht zur angegebenen Nachricht.");
  anhang.datei = *gefunden;
  return anhang;
}

Antwort<std::string> Anhang::holen(AppState& state) const {
  return anhang_holen(state, konto, nachricht, datei.id);
}

namespace {

// The model sees the first 24,000 characters of a result. A hostile attachment of a few kilobytes can become
// gigabytes.
constexpr tamrek_dokument::Grenzen auszug{
    .text_bytes = 100'000, .bausteine = 20'000, .felder = 20'000, .mappe_bytes = 100'000};

}  // namespace

Antwort<Json> anhang_lesen(Gang& gang, const Json& argumente) {
  constexpr uint64_t hoechstens = 5 * 1024 * 1024;
  const Anhang anhang = TRY(anhang_info(gang.state, argumente));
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
  if (dokument)
    return base::as_json(TRY(tamrek_dokument::ansehen(anhang.datei.name, std::move(inhalt), auszug)));
  if (!base::is_valid_utf8(inhalt)) return std::unexpected("Dieser Textanhang ist nicht UTF-8-kodiert.");
  return Json::object({{"name", anhang.datei.name}, {"text", std::move(inhalt)}});
}

namespace {

// Names and places come from a model that has read strangers' mail. Hidden folders hold what the system
// trusts and starts by itself.
Antwort<void> ablage_pruefen(const std::string& ordner, const std::string& name) {
  if (ordner.starts_with("\\\\") || ordner.starts_with("//"))
    return std::unexpected(
        "Der Agent speichert Anhänge in lokalen Ordnern. Bitte für Netzwerkablagen den Explorer verwenden.");
  std::error_code fehler;
  for (const auto& teil : std::filesystem::weakly_canonical(ordner, fehler))
    if (teil.native().starts_with('.'))
      return std::unexpected("Der Agent speichert Anhänge nicht in versteckten Ordnern.");
  if (fehler) return std::unexpected("Zielordner fehlt.");
  if (const auto endung = startende_endung(name))
    return std::unexpected("„" + name + "“ ist eine ausführbare Datei (" + std::string(*endung) +
                           "); der Agent speichert sie nicht.");
  return {};
}

}  // namespace

Antwort<Json> anhang_speichern(Gang& gang, const Json& argumente) {
  const Anhang anhang = TRY(anhang_info(gang.state, argumente));
  const std::string ordner = argumente["ordner"].text_or();
  if (ordner.empty()) return std::unexpected("Zielordner fehlt.");
  const std::string name =
      TRY(ablagename(argumente["dateiname"].text_or(), anhang_name_saeubern(anhang.datei.name)));
  TRY(ablage_pruefen(ordner, name));
  const std::string inhalt = TRY(anhang.holen(gang.state));
  const std::string pfad = TRY(datei_ablegen(ordner, name, inhalt, /*ueberschreiben=*/false));
  herkunftsmarke_setzen(pfad);
  return Json::object({{"gespeichert", true}, {"pfad", pfad}, {"groesse", uint64_t{inhalt.size()}}});
}

}  // namespace tamrek::mitarbeiter
