#include "app/dto/konto.h"
#include "shell/dateien.h"
#include "shell/werkzeuge/ruempfe.h"

namespace tamrek::werkzeuge {

Antwort<Json> buero_funktionen(AppState& state, const Argumente& argumente) {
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

Antwort<Json> dateien_ordner(AppState&, const Argumente& argumente) {
  const auto pfad = argumente.gefuellt("pfad");
  if (!pfad) return std::unexpected("Das Feld „pfad“ fehlt oder ist leer.");
  return as_json(TRY(dateien::ordner(*pfad)));
}

}  // namespace tamrek::werkzeuge
