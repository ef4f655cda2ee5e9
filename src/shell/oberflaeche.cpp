#include "shell/oberflaeche.h"

#include "fenster/dateien.h"
#include "shell/fassung.h"

namespace tamrek {
namespace {

const fenster::Kopfzeilen fuer_eigene_seiten = {
    {"Content-Type", "application/json"},
    {"Access-Control-Allow-Origin", std::string(fenster::eigener_ursprung)},
    {"Access-Control-Allow-Methods", "POST"},
    {"Access-Control-Allow-Headers", "Content-Type"},
};

// Frames with pages of plugins, mails and documents reach this scheme too. Only the origin, which no page can
// choose, tells them from the program's own pages.
void aufruf_bedienen(Verteiler& verteiler, fenster::Anfrage anfrage, const fenster::Antworter& antworten) {
  if (anfrage.kopfzeile("Origin") != fenster::eigener_ursprung) return antworten({403, {}, ""});
  if (anfrage.methode == "OPTIONS") return antworten({204, fuer_eigene_seiten, ""});
  if (anfrage.methode != "POST") return antworten({405, fuer_eigene_seiten, "null"});
  const std::string name = anfrage.pfad.substr(1);
  verteiler.rufen(name, std::move(anfrage.koerper), std::move(anfrage.fenster),
                  [antworten](Befehlsantwort antwort) {
                    antworten({antwort.gelungen ? 200 : 400, fuer_eigene_seiten, std::move(antwort.json)});
                  });
}

}  // namespace

void seiten_anbinden(fenster::Plattform& plattform, base::Pool& pool,
                     const std::vector<std::string>& plugin_schemata) {
  plattform.schema("tamrek", [&pool, richtlinie = fenster::inhaltsrichtlinie({plugin_schemata, {"aufruf"}})](
                                 fenster::Anfrage anfrage, const fenster::Antworter& antworten) {
    pool.post([anfrage = std::move(anfrage), antworten, richtlinie] {
      antworten(fenster::datei_antwort(anfrage, richtlinie));
    });
  });
}

void aufrufe_anbinden(fenster::Plattform& plattform, Verteiler& verteiler) {
  plattform.schema("aufruf", [&verteiler](fenster::Anfrage anfrage, const fenster::Antworter& antworten) {
    aufruf_bedienen(verteiler, std::move(anfrage), antworten);
  });
}

std::expected<void, std::string> hauptfenster_oeffnen(fenster::Plattform& plattform) {
  return plattform.oeffnen({.label = std::string(fenster::hauptfenster),
                            .seite = "index.html",
                            .titel = std::string(anzeigename),
                            .breite = 1440,
                            .hoehe = 900,
                            .min_breite = 1100,
                            .min_hoehe = 700});
}

}  // namespace tamrek
