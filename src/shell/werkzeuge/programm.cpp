#include "app/dto/konto.h"
#include "dokument/ansehen.h"
#include "shell/dateien/dateien.h"
#include "shell/werkzeuge/katalog.h"

namespace tamrek::werkzeuge {
namespace {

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

Result<std::string> pfad_aus(const Argumente& argumente) {
  const auto pfad = argumente.gefuellt("pfad");
  if (!pfad) return std::unexpected("Das Feld „pfad“ fehlt oder ist leer.");
  return *pfad;
}

Ausgang dateien_ordner(AppState&, const Argumente& argumente) {
  return as_json(TRY(dateien::ordner(TRY(pfad_aus(argumente)))));
}

Ausgang dateien_lesen(AppState&, const Argumente& argumente) {
  constexpr tamrek_dokument::Grenzen grenzen{.luecken_fuellen = true};
  const std::string pfad = TRY(pfad_aus(argumente));
  std::string inhalt = TRY(dateien::datei_lesen(pfad, grenzen.datei_bytes));
  return as_json(TRY(tamrek_dokument::ansehen(dateien::dateiname(pfad), std::move(inhalt), grenzen)));
}

}  // namespace

std::vector<Werkzeug> programmwerkzeuge() {
  using R = Recht;
  using W = Wirkung;
  using namespace haeufig;
  return {
      {.name = "buero.funktionen",
       .recht = R::mail_lesen,
       .wirkung = W::liest,
       .rumpf = buero_funktionen,
       .argumente = {konto},
       .beschreibung = "Zeigt die tatsächlich unterstützten Bürofunktionen je verbundenem Postfach.",
       .ueberall = true},
      {.name = "dateien.ordner",
       .recht = R::dateien_lesen,
       .wirkung = W::liest,
       .rumpf = dateien_ordner,
       .argumente = {muss(text("pfad"))},
       .beschreibung = "Liest einen Ordner auf diesem Rechner — Namen, Grössen, Daten."},
      {.name = "dateien.lesen",
       .recht = R::dateien_lesen,
       .wirkung = W::liest,
       .rumpf = dateien_lesen,
       .argumente = {muss(text("pfad"))},
       .beschreibung = "Liest ein Dokument als Text — DOCX, XLSX, PDF, TXT."},
  };
}

}  // namespace tamrek::werkzeuge
