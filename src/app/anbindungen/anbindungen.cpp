#include "app/anbindungen/anbindungen.h"

#include <algorithm>
#include <limits>
#include <mutex>

#include "app/anbindungen/aufruf.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"

namespace tamrek_app::anbindungen {
namespace {

using base::Json;

// Held while the file and the key in the keychain are changed, and while both are read for a call: a key must
// never go to the address that its connection had before.
std::mutex beides;

struct Gewaehlt {
  Verbindung verbindung;
  Werkzeug werkzeug;
};

base::Result<Gewaehlt> suchen(const Ort& ort, std::string_view name) {
  const Konfiguration alle = TRY(Konfiguration::laden(ort));
  for (const Verbindung& verbindung : alle.verbindungen)
    for (const Werkzeug& werkzeug : verbindung.werkzeuge)
      if (verbindung.aktiv && werkzeug.aktiv && verbindung.werkzeugname(werkzeug) == name)
        return Gewaehlt{verbindung, werkzeug};
  return std::unexpected("Diese Unternehmensfunktion ist nicht eingerichtet oder wurde deaktiviert.");
}

base::Result<Schluessel> schluessel_von(const Ort& ort, const Verbindung& verbindung) {
  if (verbindung.schluesselHeader.empty()) return std::nullopt;
  return schluessel_lesen(ort, verbindung.kennung);
}

base::Result<Verbindung> gespeicherte(const Ort& ort, std::string_view kennung) {
  Konfiguration alle = TRY(Konfiguration::laden(ort));
  if (Verbindung* gefunden = alle.verbindung(kennung)) return std::move(*gefunden);
  return std::unexpected("Bitte die Verbindung zuerst speichern.");
}

std::string dienst(const Verbindung& verbindung) {
  const auto url = base::http::parse_url(verbindung.basisUrl);
  return url ? url->origin() : "";
}

// A key is sent only to the service that it was entered for. Answers whether the stored one has to go,
// because nobody would use it any more.
base::Result<bool> schluessel_hinfaellig(const Ort& ort, const Verbindung* bisher, const Verbindung& neu) {
  if (bisher && (bisher->basisUrl.empty() || dienst(*bisher) == dienst(neu))) return false;
  const auto hinterlegt = schluessel_lesen(ort, neu.kennung);
  if (!hinterlegt && !neu.schluesselHeader.empty()) return std::unexpected(hinterlegt.error());
  if (!hinterlegt || !*hinterlegt) return false;
  if (!bisher || neu.schluesselHeader.empty()) return true;
  return std::unexpected(
      "Bitte den Zugangsschlüssel für die neue Adresse eingeben. Der hinterlegte gilt nur für " +
      dienst(*bisher) + ".");
}

}  // namespace

base::Result<Json> katalog(const Ort& ort) {
  const Konfiguration alle = TRY(Konfiguration::laden(ort));
  Json liste = Json::list();
  for (const Verbindung& verbindung : alle.verbindungen) {
    for (const Werkzeug& werkzeug : verbindung.werkzeuge) {
      if (!verbindung.aktiv || !werkzeug.aktiv) continue;
      const std::string wirkung = werkzeug.wirkung == Wirkung::lesen
                                      ? "Liest Daten aus dem eingerichteten System"
                                      : "Ändert das externe System; konkrete Freigabe erforderlich";
      liste.push_back(
          Json::object({{"name", verbindung.werkzeugname(werkzeug)},
                        {"beschreibung", verbindung.name + " · " + wirkung + ". " + werkzeug.beschreibung},
                        {"schema", werkzeug.schema}}));
    }
  }
  return liste;
}

bool ist_werkzeugname(std::string_view name) {
  const auto teile = base::split(name, '.');
  return teile.size() == 3 && teile[0] == "anbindung" && ist_kennung(teile[1]) && ist_kennung(teile[2]);
}

base::Result<void> vorbereiten(const Ort& ort, std::string_view name, Json& argumente) {
  const auto [verbindung, werkzeug] = TRY(suchen(ort, name));
  return vorbereiten(verbindung, werkzeug, argumente);
}

bool lesend(const Ort& ort, std::string_view name) {
  const auto gewaehlt = suchen(ort, name);
  return gewaehlt && gewaehlt->werkzeug.wirkung == Wirkung::lesen;
}

base::Result<Json> ausfuehren(const Ort& ort, std::string_view name, const Json& argumente) {
  std::unique_lock sperre(beides);
  const auto [verbindung, werkzeug] = TRY(suchen(ort, name));
  const Schluessel schluessel = TRY(schluessel_von(ort, verbindung));
  sperre.unlock();
  return ausfuehren(verbindung, werkzeug, argumente, schluessel);
}

base::Result<Json> uebersicht(const Ort& ort) {
  const Konfiguration alle = TRY(Konfiguration::laden(ort));
  Json liste = Json::list();
  for (const Verbindung& verbindung : alle.verbindungen) {
    const auto schluessel = schluessel_von(ort, verbindung);
    Json eintrag = Json::object({{"verbindung", base::as_json(verbindung)},
                                 {"hatSchluessel", schluessel && schluessel->has_value()}});
    if (!schluessel) eintrag.set("klage", schluessel.error());
    liste.push_back(std::move(eintrag));
  }
  return Json::object({{"verbindungen", std::move(liste)}});
}

base::Result<void> speichern(const Ort& ort, Verbindung verbindung, Schluesselwechsel schluessel) {
  const std::lock_guard sperre(beides);
  TRY(verbindung.pruefen());
  Konfiguration alle = TRY(Konfiguration::laden(ort));
  Verbindung* platz = alle.verbindung(verbindung.kennung);
  if (!schluessel.neu && !schluessel.loeschen)
    schluessel.loeschen = TRY(schluessel_hinfaellig(ort, platz, verbindung));
  if (platz) {
    verbindung.revision = platz->revision + (platz->revision < std::numeric_limits<uint64_t>::max());
  } else {
    verbindung.revision = static_cast<uint64_t>(tamrek::now_ms());
    platz = &alle.verbindungen.emplace_back();
  }
  *platz = verbindung;
  if (!schluessel.neu && !schluessel.loeschen) return alle.speichern(ort);

  // Until the keychain has the new key, nobody may use the connection with the old one.
  platz->aktiv = false;
  TRY(alle.speichern(ort));
  TRY(schluessel_setzen(ort, verbindung.kennung, schluessel.loeschen ? std::nullopt : schluessel.neu));
  platz->aktiv = verbindung.aktiv;
  return alle.speichern(ort);
}

base::Result<void> entfernen(const Ort& ort, std::string_view verbindung) {
  const std::lock_guard sperre(beides);
  Konfiguration alle = TRY(Konfiguration::laden(ort));
  const Verbindung* da = alle.verbindung(verbindung);
  if (!da) return {};
  // The key first: once the connection is gone, nobody could try again.
  if (auto weg = schluessel_setzen(ort, da->kennung, std::nullopt); !weg && !da->schluesselHeader.empty())
    return weg;
  std::erase_if(alle.verbindungen, [&](const Verbindung& jede) { return jede.kennung == verbindung; });
  return alle.speichern(ort);
}

base::Result<std::vector<Werkzeug>> entdecken(const Ort& ort, std::string_view verbindung) {
  std::unique_lock sperre(beides);
  const Verbindung gewaehlt = TRY(gespeicherte(ort, verbindung));
  const Schluessel schluessel = TRY(schluessel_von(ort, gewaehlt));
  sperre.unlock();
  return entdecken(gewaehlt, schluessel);
}

base::Result<Json> probe(const Ort& ort, std::string_view verbindung, std::string_view werkzeug,
                         Json argumente) {
  std::unique_lock sperre(beides);
  Verbindung gewaehlt = TRY(gespeicherte(ort, verbindung));
  const Schluessel schluessel = TRY(schluessel_von(ort, gewaehlt));
  sperre.unlock();
  const auto eintrag = std::ranges::find(gewaehlt.werkzeuge, werkzeug, &Werkzeug::kennung);
  if (eintrag == gewaehlt.werkzeuge.end())
    return std::unexpected("Bitte ein gespeichertes Werkzeug auswählen.");
  if (eintrag->wirkung != Wirkung::lesen)
    return std::unexpected(
        "Die Verbindungsprobe ist ausschließlich für ausdrücklich als lesend eingerichtete Werkzeuge "
        "verfügbar.");
  gewaehlt.aktiv = eintrag->aktiv = true;  // it is tried before the assistant may use it
  TRY(vorbereiten(gewaehlt, *eintrag, argumente));
  return ausfuehren(gewaehlt, *eintrag, argumente, schluessel);
}

}  // namespace tamrek_app::anbindungen
