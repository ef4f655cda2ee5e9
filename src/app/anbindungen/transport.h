#pragma once

#include <string>
#include <string_view>

#include "app/anbindungen/schluessel.h"
#include "base/http.h"
#include "base/result.h"

// Requests to a connected system: with its key, without redirects, limited in time and size, never repeated.
// Nothing that a system answers is handed on with the key in it, and none of its texts get into an error.
namespace tamrek_app::anbindungen {

base::Json saeubern(const base::Json& wert, const Schluessel& schluessel);

// What the user reads when the answer doesn't arrive as a whole.
struct Klagen {
  std::string_view unterbrochen = "Die Antwort wurde unterbrochen; einen Schreibausgang bitte prüfen.";
  std::string_view zu_gross = "Die Systemantwort überschreitet 2 MiB; bitte die Abfrage eingrenzen.";
};

class Transport {
public:
  // Both must live longer.
  Transport(const Verbindung& verbindung, const Schluessel& schluessel)
      : verbindung_(verbindung), schluessel_(schluessel) {}

  base::Result<base::http::Request> anfrage(std::string methode, std::string url) const;  // with the key

  // Succeeds with a 2xx status only.
  base::Result<base::http::Response> senden(base::http::Request anfrage, const Klagen& klagen = {}) const;

  base::Result<base::Json> json(std::string_view koerper) const;  // the answer's body, without the key

  const Verbindung& verbindung() const { return verbindung_; }
  const Schluessel& schluessel() const { return schluessel_; }

private:
  const Verbindung& verbindung_;
  const Schluessel& schluessel_;
  base::http::Client client_{{.user_agent = ""}};
};

}  // namespace tamrek_app::anbindungen
