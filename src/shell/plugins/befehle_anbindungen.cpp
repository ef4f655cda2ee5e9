// Connections to company systems: the settings page.
#include "app/anbindungen/anbindungen.h"
#include "base/result.h"
#include "base/try.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

namespace anbindungen = tamrek_app::anbindungen;
using std::string;

base::Result<base::Json> stand(AppState& state, const Rufer& rufer) {
  TRY(im_hauptfenster(rufer));
  return anbindungen::uebersicht(state.datenverzeichnis);
}

base::Result<void> speichern(AppState& state, const Rufer& rufer, anbindungen::Verbindung verbindung,
                             std::optional<string> schluessel, bool schluessel_loeschen) {
  TRY(im_hauptfenster(rufer));
  return anbindungen::speichern(state.datenverzeichnis, std::move(verbindung),
                                {std::move(schluessel), schluessel_loeschen});
}

base::Result<void> entfernen(AppState& state, const Rufer& rufer, string kennung) {
  TRY(im_hauptfenster(rufer));
  return anbindungen::entfernen(state.datenverzeichnis, kennung);
}

struct Angebot {
  std::vector<anbindungen::Werkzeug> werkzeuge;
  FIELDS(werkzeuge)
};

base::Result<Angebot> entdecken(AppState& state, const Rufer& rufer, string kennung) {
  TRY(im_hauptfenster(rufer));
  return Angebot{TRY(anbindungen::entdecken(state.datenverzeichnis, kennung))};
}

base::Result<base::Json> pruefen(AppState& state, const Rufer& rufer, string kennung, string werkzeug,
                                 base::Json argumente) {
  TRY(im_hauptfenster(rufer));
  return anbindungen::probe(state.datenverzeichnis, kennung, werkzeug, std::move(argumente));
}

}  // namespace

BEFEHLE(anbindungen) {
  return {
      befehl("anbindung_entdecken", entdecken, "kennung")
          .nebenher()
          .abriss("Die Werkzeugliste konnte nicht geladen werden."),
      befehl("anbindung_entfernen", entfernen, "kennung")
          .nebenher()
          .abriss("Die Anbindung konnte nicht entfernt werden."),
      befehl("anbindung_pruefen", pruefen, "kennung", "werkzeug", "argumente")
          .nebenher()
          .abriss("Die Verbindungsprobe ist fehlgeschlagen."),
      befehl("anbindung_speichern", speichern, "verbindung", "schluessel", "schluesselLoeschen")
          .nebenher()
          .abriss("Die Anbindung konnte nicht gespeichert werden."),
      befehl("anbindungen_stand", stand).nebenher().abriss("Anbindungen konnten nicht geladen werden."),
  };
}

}  // namespace tamrek
