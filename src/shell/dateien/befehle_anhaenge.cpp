// Attachments of received mail: saved, opened by other programs, dragged out of the window.
#include "app/eingaben.h"
#include "base/try.h"
#include "base/unicode.h"
#include "shell/dateien/anhangdateien.h"
#include "shell/dateien/dateien.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {
namespace {

using tamrek_app::Kontowahl;

struct Anhangziel {
  std::string id;
  Kontowahl konto;
  std::string anhang, name, ordner;
  std::optional<std::string> wunschname;
  bool ueberschreiben = false;
  FIELDS(id, konto, anhang, name, ordner, wunschname, ueberschreiben)
};

Result<std::string> anhang_ablegen(AppState& state, Anhangziel ziel) {
  const std::string dateiname =
      TRY(ablagename(ziel.wunschname.value_or(""), anhang_name_saeubern(ziel.name)));
  const std::string inhalt = TRY(anhang_holen(state, ziel.konto, ziel.id, ziel.anhang));
  const std::string ordner = dateien::auf_platte(ziel.ordner);
  const std::string pfad = TRY(datei_ablegen(ordner, dateiname, inhalt, ziel.ueberschreiben));
  state.neuigkeiten->melden(Neuigkeit::dokumente);
  return base::valid_utf8(pfad);
}

std::unexpected<std::string> ist_programm(const std::string& dateiname, std::string_view art) {
  return std::unexpected("„" + dateiname + "“ ist eine ausführbare Datei (" + std::string(art) +
                         ") — die öffnet QXV Vemra nicht. Wenn du dem Absender wirklich traust, öffne sie "
                         "selbst über den Explorer.");
}

Result<void> kein_programmname(const std::string& dateiname) {
  if (const auto endung = startende_endung(dateiname)) return ist_programm(dateiname, *endung);
  return {};
}

Result<void> im_standardprogramm(fenster::Plattform& plattform, const std::filesystem::path& datei) {
  const std::string dateiname = base::valid_utf8(datei.filename().string());
  TRY(kein_programmname(dateiname));
  if (const auto art = startende_art(datei)) return ist_programm(dateiname, *art);
  if (auto offen = plattform.im_system_oeffnen(datei.string()); !offen)
    return std::unexpected("Das Standardprogramm liess sich nicht starten: " + offen.error());
  return {};
}

Result<void> anhang_oeffnen(AppState& state, fenster::Plattform& plattform, Anhangwahl wahl) {
  const std::string dateiname = anhang_name_saeubern(wahl.name);
  TRY(kein_programmname(dateiname));  // needn't be fetched
  return im_standardprogramm(plattform,
                             TRY(anhang_ins_fach(state, wahl.konto, wahl.id, wahl.anhang, dateiname)));
}

// A file on this computer that the viewer can't show.
Result<void> datei_oeffnen(fenster::Plattform& plattform, std::string pfad) {
  std::error_code fehler;
  const auto datei = std::filesystem::canonical(dateien::auf_platte(pfad), fehler);
  if (fehler || !std::filesystem::is_regular_file(datei, fehler))
    return std::unexpected("Diese Datei gibt es nicht mehr.");
  return im_standardprogramm(plattform, datei);
}

Result<std::string> anhang_bereitstellen(AppState& state, Anhangwahl wahl) {
  return base::valid_utf8(TRY(anhang_ins_fach(state, wahl.konto, wahl.id, wahl.anhang, wahl.name)).string());
}

// Pages may say any path, so only what was put into the compartments can leave the window.
Result<void> anhang_ziehen(AppState& state, fenster::Plattform& plattform, const Rufer& rufer,
                           std::string pfad) {
  std::error_code fehler;
  const auto datei = std::filesystem::canonical(pfad, fehler);
  if (fehler) return std::unexpected("Der Anhang liegt nicht mehr bereit — noch einmal versuchen.");
  const auto ablage = std::filesystem::canonical(anhangablage(state.datenverzeichnis), fehler);
  if (fehler) return std::unexpected("Der Ablageordner für Anhänge fehlt.");
  if (!liegt_in(datei, ablage) || !std::filesystem::is_regular_file(datei, fehler))
    return std::unexpected("Gezogen werden nur Anhänge aus dem eigenen Ablagefach von QXV Vemra.");
  if (auto gezogen = plattform.datei_ziehen(rufer.kennung, datei); !gezogen)
    return std::unexpected("Der Ziehvorgang liess sich nicht starten: " + gezogen.error());
  return {};
}

constexpr std::string_view abgerissen = "Das Holen des Anhangs ist abgerissen.";

}  // namespace

BEFEHLE(anhaenge) {
  return {
      befehl("anhang_ablegen", anhang_ablegen).nebenher().abriss(abgerissen),
      befehl("anhang_bereitstellen", anhang_bereitstellen).nebenher().abriss(abgerissen),
      befehl("anhang_oeffnen", anhang_oeffnen).nebenher().abriss(abgerissen),
      befehl("datei_oeffnen", datei_oeffnen, "pfad").nebenher(),
      befehl("anhang_ziehen", anhang_ziehen, "pfad").nebenher().abriss("Der Ziehvorgang ist abgerissen."),
  };
}

}  // namespace tamrek
