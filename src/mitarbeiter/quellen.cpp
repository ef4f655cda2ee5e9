#include "mitarbeiter/quellen.h"

#include <algorithm>

#include "app/anbindungen/aufruf.h"
#include "app/jsonzeiger.h"
#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"

namespace tamrek::mitarbeiter {

namespace anbindungen = tamrek_app::anbindungen;
using anbindungen::Konfiguration;
using anbindungen::Verbindung;
using anbindungen::Werkzeug;
using anbindungen::Wirkung;
using base::Json;
using tamrek_app::an_zeiger;

namespace {

// An answer may give an identifier as a number.
bool identisch(const Json* wert, const std::string& kennung) {
  if (!wert) return false;
  if (const std::string* text = wert->text()) return *text == kennung;
  return (wert->art() == Json::Art::integer || wert->art() == Json::Art::real) && wert->write() == kennung;
}

// What must be the same in the question and in the answer, so that no other customer's value is compared.
struct Zuordnung {
  const std::string &kennung, &argument, &pfad;
};
std::array<Zuordnung, 3> zuordnungen(const Fachreferenz& r) {
  return {{{r.kennung, r.kennungArgument, r.kennungPfad},
           {r.mandant, r.mandantArgument, r.mandantPfad},
           {r.konto, r.kontoArgument, r.kontoPfad}}};
}

Result<void> pruefen(const Fachreferenz& r) {
  const auto name = [](const std::string& text) {
    return !base::blank(text) && base::char_count(text) <= 200;
  };
  const Json::Art art = r.erwarteterWert.art();
  const bool einzeln = art == Json::Art::boolean || art == Json::Art::integer || art == Json::Art::real ||
                       art == Json::Art::text;
  if (!name(r.anbindung) || !name(r.werkzeug) || !name(r.objekttyp) || !name(r.kennung) ||
      r.mandant.size() > 200 || r.konto.size() > 200 || !r.argumente.is_object() ||
      r.argumente.write().size() > 8'000 || !einzeln || r.erwarteterWert.write().size() > 2'000)
    return std::unexpected(
        "Fachreferenz braucht System, Objektart, Kennung, Argumente und einen einzelnen erwarteten Wert.");
  for (const std::string* zeiger : {&r.kennungArgument, &r.mandantArgument, &r.kontoArgument, &r.kennungPfad,
                                    &r.mandantPfad, &r.kontoPfad, &r.wertPfad})
    if (zeiger->size() > 300 || (!zeiger->empty() && !zeiger->starts_with('/')))
      return std::unexpected("Feldpfade müssen JSON-Pointer sein (z. B. /kunde/id).");
  for (const auto& [kennung, argument, pfad] : zuordnungen(r))
    if (!kennung.empty() &&
        (argument.empty() || pfad.empty() || !identisch(an_zeiger(r.argumente, argument), kennung)))
      return std::unexpected(
          "Objektkennung, Mandant und Konto müssen zu den gespeicherten Abrufargumenten passen und in der "
          "Antwort prüfbar sein.");
  return {};
}

struct Befund {
  const char *status, *text;
};
constexpr Befund unerreichbar{
    "nicht_verfuegbar",
    "Quelle konnte nicht sicher geprüft werden. Anbindung, Rechte und gespeicherte Referenz prüfen."};

Befund bewerten(const Fachreferenz& referenz, const Json& antwort) {
  for (const auto& [kennung, argument, pfad] : zuordnungen(referenz))
    if (!kennung.empty() && !identisch(an_zeiger(antwort, pfad), kennung))
      return {"falsches_objekt",
              "Antwort gehört nicht zur hinterlegten Objekt-, Mandanten- oder Kontokennung."};
  const Json* wert = an_zeiger(antwort, referenz.wertPfad);
  if (!wert) return {"nicht_verfuegbar", "Das konfigurierte Vergleichsfeld fehlt in der Antwort."};
  if (*wert == referenz.erwarteterWert)
    return {"bestaetigt",
            "Der konfigurierte Vergleichswert stimmt mit dem Fachsystem überein. Dies bestätigt nur dieses "
            "Feld."};
  return {
      "abweichung",
      "Das Fachsystem nennt einen anderen Wert. Die Erinnerung wurde nicht überschrieben; bitte die Quelle "
      "und die Aussage prüfen."};
}

Befund fragen(const Fachreferenz& referenz, const std::string& abdruck, Quellenleser& quellen) {
  const auto unveraendert = [&] {
    const auto jetzt = quellen.abdruck(referenz);
    return jetzt && *jetzt == abdruck;
  };
  if (!unveraendert()) return unerreichbar;
  const auto antwort = quellen.lesen(referenz, abdruck);
  if (!antwort || !unveraendert()) return unerreichbar;
  return bewerten(referenz, *antwort);
}

// ---- the connected systems

class AnbindungenLeser : public Quellenleser {
public:
  explicit AnbindungenLeser(std::filesystem::path ort) : ort_(std::move(ort)) {}

  Result<std::string> abdruck(const Fachreferenz& referenz) override {
    return TRY(gewaehlt(referenz)).first.abdruck();
  }
  Result<Json> lesen(const Fachreferenz& referenz, const std::string& abdruck) override {
    const auto [verbindung, werkzeug] = TRY(gewaehlt(referenz));
    if (verbindung.abdruck() != abdruck) return std::unexpected("Anbindung hat sich geändert.");
    anbindungen::Schluessel schluessel;
    if (!verbindung.schluesselHeader.empty())
      schluessel = TRY(anbindungen::schluessel_lesen(ort_, verbindung.kennung));
    Json argumente = referenz.argumente;
    TRY(anbindungen::vorbereiten(verbindung, werkzeug, argumente));
    return TRY(anbindungen::ausfuehren(verbindung, werkzeug, argumente, schluessel))["inhalt"];
  }

private:
  Result<std::pair<Verbindung, Werkzeug>> gewaehlt(const Fachreferenz& referenz) {
    Konfiguration alle = TRY(Konfiguration::laden(ort_));
    if (Verbindung* verbindung = alle.verbindung(referenz.anbindung); verbindung && verbindung->aktiv)
      for (const Werkzeug& jedes : verbindung->werkzeuge) {
        if (jedes.kennung != referenz.werkzeug || !jedes.aktiv) continue;
        if (jedes.wirkung != Wirkung::lesen)
          return std::unexpected("Quellenprüfung darf keine schreibende Funktion verwenden.");
        return std::pair(*verbindung, jedes);
      }
    return std::unexpected("Diese Unternehmensfunktion ist nicht eingerichtet oder wurde deaktiviert.");
  }

  const std::filesystem::path ort_;
};

// Of the connection as it is while the user sets the reference up.
Result<std::string> abdruck_bei_einrichtung(const Fachreferenz& referenz,
                                            const std::filesystem::path& datenverzeichnis) {
  TRY(pruefen(referenz));
  Konfiguration alle = TRY(Konfiguration::laden(datenverzeichnis));
  const Verbindung* verbindung = alle.verbindung(referenz.anbindung);
  if (!verbindung) return std::unexpected("Bitte die Anbindung zuerst unter Anbindungen anlegen.");
  const auto werkzeug = std::ranges::find(verbindung->werkzeuge, referenz.werkzeug, &Werkzeug::kennung);
  if (werkzeug == verbindung->werkzeuge.end())
    return std::unexpected("Lesewerkzeug fehlt in dieser Anbindung.");
  if (werkzeug->wirkung != Wirkung::lesen)
    return std::unexpected("Quellenprüfung erlaubt ausschließlich als lesend eingerichtete Werkzeuge.");
  TRY(anbindungen::argumente_pruefen(werkzeug->schema, referenz.argumente));
  return verbindung->abdruck();
}

struct Quelle {
  std::string referenz, abdruck;
  int64_t zugeordnet = 0;  // the version that the expected value is from
  FIELDS(referenz, abdruck, zugeordnet)
};

}  // namespace

std::unique_ptr<Quellenleser> anbindungen_leser(std::filesystem::path datenverzeichnis) {
  return std::make_unique<AnbindungenLeser>(std::move(datenverzeichnis));
}

Result<void> pflege_einstellen(Speicher& speicher, int64_t gespraech, int64_t erinnerung,
                               const PflegeEinstellung& einstellung,
                               const std::filesystem::path& datenverzeichnis) {
  constexpr int64_t jahr_10000 = 253'402'300'800'000;
  const int64_t version = TRY(erinnerung_im_bereich(speicher, gespraech, erinnerung));
  const int64_t bis = einstellung.gueltigBis.value_or(0);
  if (einstellung.intervallTage < 1 || einstellung.intervallTage > 3'650 || bis < 0 || bis >= jahr_10000)
    return std::unexpected("Prüfabstand: 1–3650 Tage; Gültigkeitsdatum ist ungültig.");
  std::optional<std::string> referenz;
  std::string abdruck;
  if (einstellung.referenz) {
    abdruck = TRY(abdruck_bei_einrichtung(*einstellung.referenz, datenverzeichnis));
    referenz = base::to_json(*einstellung.referenz);
  }
  TRY(speicher.db().run(
      "INSERT INTO gedaechtnis_pflege(erinnerung,wichtig,gueltig_bis,intervall,referenz,stand,zugeordnet) "
      "VALUES(?,?,?,?,?,?,?) ON CONFLICT(erinnerung) DO UPDATE SET "
      "wichtig=excluded.wichtig,gueltig_bis=excluded.gueltig_bis,intervall=excluded.intervall,"
      "referenz=excluded.referenz,stand=excluded.stand,zugeordnet=excluded.zugeordnet,geprueft=NULL,"
      "version="
      "0,"
      "status='ungeprueft',hinweis=''",
      erinnerung, einstellung.wichtig, einstellung.gueltigBis, einstellung.intervallTage, referenz, abdruck,
      version));
  return {};
}

Result<Quellenpruefung> quelle_pruefen(Speicher& speicher, int64_t gespraech, int64_t erinnerung,
                                       Quellenleser& quellen) {
  const int64_t revision = TRY(speicher.gedaechtnis_revision());
  const int64_t version = TRY(erinnerung_im_bereich(speicher, gespraech, erinnerung));
  const auto benutzte = TRY(fakten(speicher, gespraech));
  if (std::ranges::none_of(benutzte, [&](const Fakt& jeder) {
        return jeder.erinnerung == erinnerung && jeder.version == version;
      }))
    return std::unexpected("Ausgeschlossene Erinnerungen oder Quellen werden nicht geprüft.");
  const auto quelle = speicher.db().first<Quelle>(
      "SELECT referenz,stand,zugeordnet FROM gedaechtnis_pflege WHERE erinnerung=? AND referenz IS NOT "
      "NULL",
      erinnerung);
  if (!quelle || !*quelle) return std::unexpected("Für diese Erinnerung ist keine Fachquelle eingerichtet.");
  if ((*quelle)->zugeordnet != version)
    return std::unexpected(
        "Die Aussage wurde geändert. Bitte den Vergleichswert für die aktuelle Version prüfen und die "
        "Fachreferenz neu speichern.");
  const auto referenz = TRY(base::from_json<Fachreferenz>((*quelle)->referenz));
  TRY(pruefen(referenz));

  const Befund befund = fragen(referenz, (*quelle)->abdruck, quellen);
  const int64_t jetzt = now_ms();
  Quellenpruefung ergebnis{.erinnerung = erinnerung, .hinweis = befund.text};
  ergebnis.revision = TRY(speicher.db().transaction([&]() -> Result<int64_t> {
    if (TRY(speicher.gedaechtnis_revision()) != revision ||
        TRY(erinnerung_im_bereich(speicher, gespraech, erinnerung)) != version)
      return std::unexpected("Erinnerung wurde während der Quellenprüfung geändert; Ergebnis verworfen.");
    TRY(
        speicher.db().run("UPDATE gedaechtnis_pflege SET geprueft=?,version=?,status=?,hinweis=? WHERE "
                          "erinnerung=?",
                          jetzt, version, befund.status, befund.text, erinnerung));
    TRY(speicher.revision_erhoehen(gespraech, jetzt));
    return speicher.gedaechtnis_revision();
  }));
  ergebnis.pflege = TRY(Pflegeleser::oeffnen(speicher)).lesen(erinnerung, version, jetzt);
  return ergebnis;
}

}  // namespace tamrek::mitarbeiter
