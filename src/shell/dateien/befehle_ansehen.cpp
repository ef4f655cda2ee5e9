// The viewer: documents from mail, from disk and from the page itself.
#include "dokument/ansehen.h"

#include "base/try.h"
#include "dokument/medien.h"
#include "shell/dateien/anhangdateien.h"
#include "shell/dateien/anlagen.h"
#include "shell/dateien/dateien.h"
#include "shell/dateien/medien.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {
namespace {

using tamrek_dokument::Ansicht;
using tamrek_dokument::Sorte;

// Windows don't play films that a page holds in its memory, so those come from an address, too.
Result<Ansicht> inhalt_ansehen(AppState& state, const std::string& name, std::string inhalt) {
  if (tamrek_dokument::sorte_aus(name) != Sorte::video)
    return tamrek_dokument::ansehen(name, std::move(inhalt));
  Ansicht ansicht = TRY(tamrek_dokument::ansehen(name, inhalt));
  auto& video = std::get<tamrek_dokument::Video>(ansicht.inhalt);
  video.url = TRY(state.medien->freigeben_inhalt(inhalt, video.art));
  video.daten.clear();
  return ansicht;
}

Result<Ansicht> datei_ansehen(AppState& state, std::string name, std::vector<uint8_t> inhalt) {
  return inhalt_ansehen(state, name, std::string(inhalt.begin(), inhalt.end()));
}

Result<Ansicht> anhang_ansehen(AppState& state, Anhangwahl wahl) {
  if (!dateien::zeigbar(wahl.name)) return std::unexpected(tamrek_dokument::nicht_zeigbar(wahl.name));
  return inhalt_ansehen(state, wahl.name, TRY(anhang_holen(state, wahl.konto, wahl.id, wahl.anhang)));
}

Result<Ansicht> anlage_ansehen(AppState& state, anlagen::Anlage anlage) {
  if (!dateien::zeigbar(anlage.name)) return std::unexpected(tamrek_dokument::nicht_zeigbar(anlage.name));
  return inhalt_ansehen(state, anlage.name,
                        TRY(anlagen::lesen(anlagen::ordner(state.datenverzeichnis), anlage)));
}

// Films stay on the disk and are played from there.
Result<Ansicht> film(AppState& state, const std::string& pfad) {
  const auto art = tamrek_dokument::video::art_aus_bytes(TRY(dateien::anfang_lesen(pfad, 16)));
  if (!art)
    return std::unexpected(
        "Die Datei ist kein MP4, WebM oder Ogg — andere Formate spielt die Anzeige nicht ab, dafür gibt es "
        "das Standardprogramm.");
  const auto platte = dateien::auf_platte(pfad);
  std::error_code fehler;
  const uint64_t groesse = std::filesystem::file_size(platte, fehler);
  return Ansicht{dateien::dateiname(pfad),
                 tamrek_dokument::Video{.art = std::string(*art),
                                        .bytes = fehler ? 0 : groesse,
                                        .url = TRY(state.medien->freigeben(platte, *art))}};
}

Result<Ansicht> dokument_lesen(AppState& state, std::string pfad) {
  const std::string name = dateien::dateiname(pfad);
  if (tamrek_dokument::sorte_aus(name) == Sorte::video) return film(state, pfad);
  std::string inhalt = TRY(dateien::datei_lesen(pfad, tamrek_dokument::Grenzen().datei_bytes));
  return tamrek_dokument::ansehen(name, std::move(inhalt));
}

constexpr std::string_view abgerissen = "Das Lesen des Dokuments ist abgerissen.";

}  // namespace

BEFEHLE(ansehen) {
  return {
      befehl("anhang_ansehen", anhang_ansehen).nebenher().abriss(abgerissen),
      befehl("anlage_ansehen", anlage_ansehen, "anlage").nebenher().abriss(abgerissen),
      befehl("datei_ansehen", datei_ansehen, "name", "inhalt").nebenher().abriss(abgerissen),
      befehl("dokument_lesen", dokument_lesen, "pfad").nebenher().abriss(abgerissen),
      befehl("dokument_zeigbar", dateien::zeigbar, "name"),
      befehl(
          "medien_sperren", [](AppState& state, std::string_view url) { state.medien->sperren(url); }, "url"),
  };
}

}  // namespace tamrek
