#include <algorithm>

#include "app/anbindungen/konfiguration.h"
#include "base/try.h"
#include "base/zeit.h"
#include "core/zeit.h"
#include "mitarbeiter/gedaechtnis.h"

namespace tamrek::mitarbeiter {

namespace {

using tamrek_app::anbindungen::Konfiguration;
using tamrek_app::anbindungen::Wirkung;
using tamrek_core::zeit::tag_ms;

// None when it cannot be read: then every source counts as changed.
std::optional<Konfiguration> pflege_konfiguration(Speicher& speicher) {
  const auto datei =
      speicher.db().first<std::string>("SELECT file FROM pragma_database_list WHERE name='main'");
  if (!datei || !*datei || (*datei)->empty()) return std::nullopt;
  auto geladen = Konfiguration::laden(std::filesystem::path(**datei).parent_path());
  if (!geladen) return std::nullopt;
  return std::move(*geladen);
}

// Whether the source is still the one that the user pointed to, and is only read.
bool unveraendert(const std::optional<Konfiguration>& konfiguration, const Fachreferenz& referenz,
                  const std::string& abdruck) {
  if (!konfiguration) return false;
  return std::ranges::any_of(konfiguration->verbindungen, [&](const auto& verbindung) {
    return verbindung.kennung == referenz.anbindung && verbindung.aktiv && verbindung.abdruck() == abdruck &&
           std::ranges::any_of(verbindung.werkzeuge, [&](const auto& werkzeug) {
             return werkzeug.kennung == referenz.werkzeug && werkzeug.aktiv &&
                    werkzeug.wirkung == Wirkung::lesen;
           });
  });
}

bool noch_frisch(int64_t geprueft, int64_t tage, int64_t jetzt) {
  int64_t dauer = 0, ende = 0;
  return __builtin_mul_overflow(tage, tag_ms, &dauer) || __builtin_add_overflow(geprueft, dauer, &ende) ||
         jetzt < ende;
}

}  // namespace

Result<Pflegeleser> Pflegeleser::oeffnen(Speicher& speicher) {
  Pflegeleser leser;
  leser.konfiguration_ = pflege_konfiguration(speicher);
  const auto zeile = [&](tamrek_store::Row& row) {
    int64_t erinnerung = 0;
    Zeile gelesene;
    row.read(erinnerung, gelesene);
    leser.zeilen_.emplace(erinnerung, std::move(gelesene));
  };
  TRY(speicher.db().each(
      "SELECT erinnerung,wichtig,gueltig_bis,intervall,referenz,geprueft,version,status,hinweis,stand FROM "
      "gedaechtnis_pflege",
      zeile));
  return leser;
}

Pflege Pflegeleser::lesen(int64_t erinnerung, int64_t version, int64_t jetzt) const {
  static const Zeile vorgabe;
  const auto gefunden = zeilen_.find(erinnerung);
  const Zeile& zeile = gefunden == zeilen_.end() ? vorgabe : gefunden->second;
  Pflege pflege{.wichtig = zeile.wichtig,
                .gueltigBis = zeile.gueltig_bis,
                .intervallTage = zeile.intervall,
                .geprueftAm = zeile.geprueft,
                .gepruefteVersion = zeile.version,
                .pruefstatus = zeile.status,
                .hinweis = zeile.hinweis};
  if (zeile.referenz)
    if (auto referenz = base::from_json<Fachreferenz>(*zeile.referenz))
      pflege.referenz = std::move(*referenz);

  pflege.zustand = pflege.referenz ? "pruefen" : "aus_chat";
  if (pflege.referenz) {
    const bool gleich = unveraendert(konfiguration_, *pflege.referenz, zeile.stand);
    if (!gleich)
      pflege.hinweis =
          "Anbindung wurde geändert, deaktiviert oder ist nicht verfügbar. Fachreferenz vor einer neuen "
          "Bestätigung prüfen.";
    if (gleich && zeile.status == "bestaetigt" && zeile.version == version && zeile.geprueft &&
        noch_frisch(*zeile.geprueft, zeile.intervall, jetzt))
      pflege.zustand = "feld_bestaetigt";
  }
  if (zeile.gueltig_bis && *zeile.gueltig_bis <= jetzt) pflege.zustand = "abgelaufen";
  pflege.erneutPruefen = pflege.zustand == "pruefen" || pflege.zustand == "abgelaufen";
  return pflege;
}

Result<int64_t> erinnerung_im_bereich(Speicher& speicher, int64_t gespraech, int64_t erinnerung) {
  if (TRY(speicher.bereinigt("erinnerung", erinnerung)))
    return std::unexpected("Diese Erinnerung wurde bereinigt.");
  const auto aktuell = TRY(speicher.db().first<int64_t>(
      "SELECT e.aktuell FROM gedaechtnis_erinnerungen e JOIN gespraech_themen g ON g.gespraech=e.gespraech "
      "WHERE e.id=? AND g.thema=(SELECT thema FROM gespraech_themen WHERE gespraech=?)",
      erinnerung, gespraech));
  if (!aktuell) return std::unexpected("Erinnerung gehört nicht zu diesem Gesprächsbereich.");
  return *aktuell;
}

Result<void> pflege_anreichern(Speicher& speicher, std::vector<Fakt>& fakten, int64_t jetzt) {
  if (fakten.empty()) return {};
  const Pflegeleser leser = TRY(Pflegeleser::oeffnen(speicher));
  for (Fakt& fakt : fakten) {
    fakt.pflege = leser.lesen(fakt.erinnerung, fakt.aktuell, jetzt);
    if (fakt.version != fakt.aktuell) {
      fakt.pflege.zustand = "gegenbehauptung";
      fakt.pflege.erneutPruefen = true;
    }
    if (fakt.pflege.erneutPruefen) fakt.hinweis = nachpruefen_hinweis;
  }
  return {};
}

}  // namespace tamrek::mitarbeiter
