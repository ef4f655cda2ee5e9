#include "app/dto/konto.h"
#include "dokument/ansehen.h"
#include "shell/dateien/dateien.h"
#include "shell/werkzeuge/ruempfe.h"

namespace tamrek::werkzeuge {

Ausgang buero_funktionen(AppState& state, const Argumente& argumente) {
  std::vector<std::string> konten;
  if (const auto konto = argumente.konto())
    konten.push_back(*konto);
  else
    konten = state.postfaecher->konten();
  Json postfaecher = Json::list();
  for (const std::string& konto : konten) {
    const auto postfach = TRY(state.postfaecher->oeffnen(konto));
    postfaecher.push_back(
        Json::object({{"konto", konto}, {"funktionen", as_json(TRY(postfach.backend())->capabilities())}}));
  }
  return Json::object({{"externeVerfuegbarkeit", "nicht unterstützt"}, {"postfaecher", postfaecher}});
}

namespace {

Result<std::string> pfad_aus(const Argumente& argumente) {
  const auto pfad = argumente.gefuellt("pfad");
  if (!pfad) return std::unexpected("Das Feld „pfad“ fehlt oder ist leer.");
  return *pfad;
}

}  // namespace

Ausgang dateien_ordner(AppState&, const Argumente& argumente) {
  return as_json(TRY(dateien::ordner(TRY(pfad_aus(argumente)))));
}

Ausgang dateien_lesen(AppState&, const Argumente& argumente) {
  constexpr tamrek_dokument::Grenzen grenzen;
  const std::string pfad = TRY(pfad_aus(argumente));
  std::string inhalt = TRY(dateien::datei_lesen(pfad, grenzen.datei_bytes));
  return as_json(TRY(tamrek_dokument::ansehen(dateien::dateiname(pfad), std::move(inhalt), grenzen)));
}

}  // namespace tamrek::werkzeuge
