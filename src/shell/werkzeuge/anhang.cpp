#include "shell/werkzeuge/anhang.h"

#include <algorithm>
#include <cstdlib>

#include "app/leser.h"
#include "base/unicode.h"
#include "shell/dateien/anhangdateien.h"
#include "shell/werkzeuge/argumente.h"

namespace tamrek::werkzeuge {

using base::Json;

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

// Names and places come from a model that has read strangers' mail. Hidden folders hold what the system
// trusts and starts by itself.
Antwort<void> ablage_pruefen(const std::string& ordner, const std::string& name) {
  if (ordner.starts_with("\\\\") || ordner.starts_with("//"))
    return std::unexpected(
        "Der Agent speichert Anhänge in lokalen Ordnern. Bitte für Netzwerkablagen den Explorer verwenden.");
  std::error_code fehler;
  const auto ort = std::filesystem::weakly_canonical(ordner, fehler);
  const char* heim = std::getenv("HOME");
  if (std::ranges::any_of(ort, [](const auto& teil) { return teil.native().starts_with('.'); }) ||
      (heim && liegt_in(ort / "x", std::filesystem::path(heim) / "Library")))
    return std::unexpected("Der Agent speichert Anhänge nicht in versteckten Ordnern.");
  if (fehler) return std::unexpected("Zielordner fehlt.");
  if (const auto endung = startende_endung(name))
    return std::unexpected("„" + name + "“ ist eine ausführbare Datei (" + std::string(*endung) +
                           "); der Agent speichert sie nicht.");
  return {};
}

}  // namespace

Antwort<Json> anhang_speichern(AppState& state, const Json& argumente, const Einspruch& noch_erlaubt) {
  const Anhang anhang = TRY(anhang_info(state, argumente));
  const std::string ordner = argumente["ordner"].text_or();
  if (ordner.empty()) return std::unexpected("Zielordner fehlt.");
  const std::string name =
      TRY(ablagename(argumente["dateiname"].text_or(), anhang_name_saeubern(anhang.datei.name)));
  TRY(ablage_pruefen(ordner, name));
  const std::string inhalt = TRY(anhang.holen(state));
  if (noch_erlaubt) TRY(noch_erlaubt());
  const std::string pfad = TRY(datei_ablegen(ordner, name, inhalt, /*ueberschreiben=*/false));
  herkunftsmarke_setzen(pfad);
  state.neuigkeiten->melden(Neuigkeit::dokumente);
  return Json::object({{"gespeichert", true}, {"pfad", pfad}, {"groesse", uint64_t{inhalt.size()}}});
}

}  // namespace tamrek::werkzeuge
