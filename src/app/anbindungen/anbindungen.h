#pragma once

#include "app/anbindungen/konfiguration.h"
#include "base/result.h"

// What the assistant does with the connected systems. A tool has the name "anbindung.VERBINDUNG.WERKZEUG".
// Any thread may call; a call waits for the system, at most some minutes.
//
//   Json argumente = …;                                    // as the model gave them
//   TRY(anbindungen::vorbereiten(ort, name, argumente));   // marks them; keep them as they are now
//   …ask the user, unless anbindungen::lesend(ort, name)…
//   const Json ergebnis = TRY(anbindungen::ausfuehren(ort, name, argumente));
namespace tamrek_app::anbindungen {

using Ort = std::filesystem::path;  // the data directory

// A list of {"name", "beschreibung", "schema"}: the active tools of all active connections.
base::Result<base::Json> katalog(const Ort& ort);
bool ist_werkzeugname(std::string_view name);  // by its form; there need not be such a tool
base::Result<void> vorbereiten(const Ort& ort, std::string_view name, base::Json& argumente);
bool lesend(const Ort& ort, std::string_view name);  // false also when there is no such tool
base::Result<base::Json> ausfuehren(const Ort& ort, std::string_view name, const base::Json& argumente);

// ---- the settings page

// {"verbindungen": [{"verbindung", "hatSchluessel"}]}, and "klage" where the key can't be read.
base::Result<base::Json> uebersicht(const Ort& ort);
struct Schluesselwechsel {
  std::optional<std::string> neu;
  bool loeschen = false;  // also when there is a new one
};
// With another service's address it needs a new key, or none: the old one is never sent there.
base::Result<void> speichern(const Ort& ort, Verbindung verbindung, Schluesselwechsel schluessel);
base::Result<void> entfernen(const Ort& ort, std::string_view verbindung);
base::Result<std::vector<Werkzeug>> entdecken(const Ort& ort, std::string_view verbindung);
// Calls a reading tool, also one that is switched off; its connection has to be on.
base::Result<base::Json> probe(const Ort& ort, std::string_view verbindung, std::string_view werkzeug,
                               base::Json argumente);

}  // namespace tamrek_app::anbindungen
