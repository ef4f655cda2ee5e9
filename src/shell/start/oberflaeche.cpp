#include "shell/start/oberflaeche.h"

#include <zlib.h>

#include "base/grund.h"
#include "base/result.h"
#include "base/unicode.h"
#include "fenster/dateien.h"
#include "shell/dateien/briefbilder.h"
#include "shell/rahmen/fassung.h"

namespace tamrek {
namespace {

const fenster::Kopfzeilen fuer_eigene_seiten = {
    {"Content-Type", "application/json"},
    {"Access-Control-Allow-Origin", std::string(fenster::eigener_ursprung)},
    {"Access-Control-Allow-Methods", "POST"},
    {"Access-Control-Allow-Headers", "Content-Type, Leitung, Gepackt"},
};

// The window's engine hands a page its answer in pieces of 8 KB, and ten thousand rows in seven hundred of
// them take it most of a second. Packed they are a tenth. The page says in the header "Gepackt" that it can
// take that.
fenster::Antwort antwort_fuer(int status, std::string json, bool gepackt) {
  constexpr size_t lohnt_ab = 64 << 10;
  fenster::Antwort antwort{status, fuer_eigene_seiten, std::move(json)};
  if (!gepackt || antwort.koerper.size() < lohnt_ab) return antwort;
  uLongf laenge = compressBound(antwort.koerper.size());
  std::string klein(laenge, '\0');
  if (compress2(reinterpret_cast<Bytef*>(klein.data()), &laenge,
                reinterpret_cast<const Bytef*>(antwort.koerper.data()), antwort.koerper.size(),
                Z_BEST_SPEED) != Z_OK)
    return antwort;
  klein.resize(laenge);
  antwort.koerper = std::move(klein);
  antwort.kopf.front().second = "application/zlib";
  return antwort;
}

// Besides the commands there is "neues", which is answered when there is news, and there are two calls for
// those that take long, whose page gives each a mark of its own in the header "Leitung": leitung/hoeren
// answers what there is so far, leitung/auflegen ends the command.
//
// Frames with pages of plugins, mails and documents reach this scheme too. Only the origin, which no page can
// choose, tells them from the program's own pages.
void aufruf_bedienen(Verteiler& verteiler, Neuigkeiten& neuigkeiten, fenster::Anfrage anfrage,
                     const fenster::Antworter& antworten) {
  if (anfrage.kopfzeile("Origin") != fenster::eigener_ursprung) return antworten({403, {}, ""});
  if (anfrage.methode == "OPTIONS") return antworten({204, fuer_eigene_seiten, ""});
  if (anfrage.methode != "POST") return antworten({405, fuer_eigene_seiten, "null"});
  const std::string name = anfrage.pfad.substr(1);
  const std::string marke(anfrage.kopfzeile("Leitung"));
  const auto senden = [antworten](std::string json) {
    antworten({200, fuer_eigene_seiten, std::move(json)});
  };
  if (name == "neues") return neuigkeiten.hoeren(anfrage.fenster, anfrage.koerper, senden);
  if (name == "leitung/hoeren" || name == "leitung/auflegen") {
    const auto leitung = verteiler.leitung(marke);
    if (!leitung) return senden("null");
    if (name == "leitung/hoeren")
      return leitung->hoeren(base::parse_u32(anfrage.koerper).value_or(0), senden);
    leitung->auflegen();
    return senden("true");
  }
  verteiler.rufen(
      name, std::move(anfrage.koerper), std::move(anfrage.fenster),
      [antworten, gepackt = !anfrage.kopfzeile("Gepackt").empty()](Befehlsantwort antwort) {
        const bool fehlt = antwort.grund == base::Grund::fehlt;
        antworten(antwort_fuer(antwort.gelungen ? 200 : fehlt ? 404 : 400, std::move(antwort.json), gepackt));
      },
      marke);
}

}  // namespace

void seiten_anbinden(fenster::Plattform& plattform, Verteiler& verteiler, Neuigkeiten& neuigkeiten,
                     base::Pool& pool, const std::vector<std::string>& plugin_schemata,
                     const std::filesystem::path& anlagen) {
  plattform.schema("tamrek", [&verteiler, &neuigkeiten, &pool, anlagen,
                              richtlinie = fenster::inhaltsrichtlinie({plugin_schemata, {"aufruf"}})](
                                 fenster::Anfrage anfrage, const fenster::Antworter& antworten) {
    // After a crash of the page nobody else says that it has gone.
    if (anfrage.pfad.ends_with(".html")) {
      verteiler.neue_seite(anfrage.fenster);
      neuigkeiten.vergessen(anfrage.fenster);
    }
    pool.post([anfrage = std::move(anfrage), antworten, richtlinie, anlagen] {
      antworten(briefbilder::ist_adresse(anfrage.pfad) ? briefbilder::antwort(anlagen, anfrage.pfad)
                                                       : fenster::datei_antwort(anfrage, richtlinie));
    });
  });
}

void aufrufe_anbinden(fenster::Plattform& plattform, Verteiler& verteiler, Neuigkeiten& neuigkeiten) {
  plattform.schema("aufruf",
                   [&verteiler, &neuigkeiten](fenster::Anfrage anfrage, const fenster::Antworter& antworten) {
                     aufruf_bedienen(verteiler, neuigkeiten, std::move(anfrage), antworten);
                   });
}

base::Result<void> hauptfenster_oeffnen(fenster::Plattform& plattform) {
  return plattform.oeffnen({.label = std::string(fenster::hauptfenster),
                            .seite = "index.html",
                            .titel = std::string(anzeigename),
                            .breite = 1440,
                            .hoehe = 900,
                            .min_breite = 1100,
                            .min_hoehe = 700});
}

}  // namespace tamrek
