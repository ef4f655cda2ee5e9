#include "shell/kern.h"

#include <algorithm>
#include <iterator>

#include "app/verbindungen.h"
#include "base/leistung.h"
#include "base/try.h"
#include "base/unicode.h"
#include "ews/adressen.h"
#include "shell/hinweise.h"

namespace tamrek {

using tamrek_app::Api;
using tamrek_app::Verbindung;
using Pfad = std::filesystem::path;

namespace {

void nicht_angebunden(const std::string& konto, const std::string& ursache) {
  leistung::fehler("Freigegebenes Postfach " + konto + " konnte nicht angebunden werden: " + ursache);
}

std::expected<std::string, std::string> ews_kennwort(const Anbieter& anbieter, const std::string& konto,
                                                     const std::string& fehlt) {
  auto kennwort = TRY(anbieter.kennwort(konto));
  if (!kennwort) return std::unexpected(fehlt);
  return std::move(*kennwort);
}

// The mailboxes that others share with a further account.
std::expected<void, std::string> seine_geteilten_anbinden(Api& kern, const Anbieter& anbieter,
                                                          const Pfad& datenverzeichnis,
                                                          const Verbindung& eigen) {
  const auto geteilte = tamrek_app::geteilte_verbindungen(datenverzeichnis, eigen.konto);
  if (!geteilte) return {};
  for (const Verbindung& jedes : *geteilte) {
    std::unique_ptr<tamrek_core::Backend> backend;
    if (jedes.art == Verbindung::Art::graph) {
      backend = anbieter.graph(eigen.konto, jedes.konto);
    } else if (jedes.art == Verbindung::Art::ews) {
      if (eigen.art != Verbindung::Art::ews) {
        nicht_angebunden(jedes.konto, eigen.konto + " ist kein Exchange-Konto mehr.");
        continue;
      }
      const std::string kennwort = TRY(
          ews_kennwort(anbieter, eigen.konto, "Für " + eigen.konto + " liegt kein EWS-Kennwort mehr vor."));
      backend = anbieter.ews({eigen.konto, jedes.server, jedes.benutzer, kennwort}, jedes.konto);
    } else {
      continue;
    }
    if (auto an = kern.geteilt_anbinden(jedes.konto, std::move(backend)); !an)
      nicht_angebunden(jedes.konto, an.error().text());
  }
  return {};
}

std::expected<void, std::string> ein_weiteres_konto_anbinden(Api& kern, const Anbieter& anbieter,
                                                             const Pfad& datenverzeichnis,
                                                             const Verbindung& eigen) {
  std::unique_ptr<tamrek_core::Backend> backend;
  if (eigen.art == Verbindung::Art::graph) {
    backend = anbieter.graph(eigen.konto);
  } else {
    const std::string kennwort =
        TRY(ews_kennwort(anbieter, eigen.konto,
                         "Für " + eigen.konto + " liegt kein EWS-Kennwort mehr vor. Bitte neu verbinden."));
    backend = anbieter.ews({eigen.konto, eigen.server, eigen.benutzer, kennwort}, eigen.konto);
  }
  TRY(kern.geteilt_anbinden(eigen.konto, std::move(backend)));
  return seine_geteilten_anbinden(kern, anbieter, datenverzeichnis, eigen);
}

void weitere_konten_anbinden(Api& kern, const Anbieter& anbieter, const Pfad& datenverzeichnis,
                             const std::string& haupt) {
  const auto weitere = tamrek_app::weitere_eigene_verbindungen(datenverzeichnis, haupt);
  if (!weitere) {
    leistung::fehler("Weitere Konten konnten nicht geladen werden: " + weitere.error().text());
    return;
  }
  for (const Verbindung& jedes : *weitere)
    if (auto an = ein_weiteres_konto_anbinden(kern, anbieter, datenverzeichnis, jedes); !an)
      leistung::fehler("Ein weiteres Konto konnte nicht angebunden werden: " + an.error());
}

}  // namespace

std::expected<Api, std::string> kern_fuer(const Anbieter& anbieter, const Pfad& datenverzeichnis,
                                          const std::string& konto) {
  Api kern = TRY(Api::mit_backend(datenverzeichnis, anbieter.graph(konto), konto, konto));
  for (const Verbindung& jedes : TRY(tamrek_app::geteilte_verbindungen(datenverzeichnis, konto)))
    if (jedes.art == Verbindung::Art::graph)
      TRY(kern.geteilt_anbinden(jedes.konto, anbieter.graph(konto, jedes.konto)));
  weitere_konten_anbinden(kern, anbieter, datenverzeichnis, konto);
  return kern;
}

std::expected<Api, std::string> kern_fuer_ews(const Anbieter& anbieter, const Pfad& datenverzeichnis,
                                              const EwsZugang& zugang) {
  const std::string& konto = zugang.konto;
  Api kern = TRY(Api::mit_backend(datenverzeichnis, anbieter.ews(zugang, konto), konto, konto));
  weitere_konten_anbinden(kern, anbieter, datenverzeichnis, konto);
  return kern;
}

std::vector<std::string> geteilte_anbinden_alle(Api& kern, const Anbieter& anbieter,
                                                const EwsZugang& zugang) {
  if (!kern.datenverzeichnis()) return {};
  const auto geteilte = tamrek_app::geteilte_verbindungen(*kern.datenverzeichnis(), zugang.konto);
  if (!geteilte) return {"Freigegebene Postfächer nicht lesbar: " + geteilte.error().text()};
  std::vector<std::string> klagen;
  for (const Verbindung& jedes : *geteilte) {
    if (jedes.art == Verbindung::Art::eas)
      klagen.push_back("Das freigegebene Postfach " + jedes.konto +
                       " war über ActiveSync angebunden — bitte in den Einstellungen entfernen und neu "
                       "eintragen (läuft dann über EWS).");
    if (jedes.art != Verbindung::Art::ews) continue;
    auto backend = anbieter.ews({zugang.konto, jedes.server, jedes.benutzer, zugang.kennwort}, jedes.konto);
    if (auto an = kern.geteilt_anbinden(jedes.konto, std::move(backend)); !an)
      klagen.push_back("Freigegebenes Postfach " + jedes.konto + " nicht angebunden: " + an.error().text());
  }
  return klagen;
}

// ---- at start

namespace {

constexpr const char* umzug =
    "Dieses Postfach war über ActiveSync verbunden — das wurde entfernt. Der Abgleich läuft jetzt über EWS; "
    "der Bestand wird einmal frisch geholt.";

std::expected<Api, std::string> gemerkter_kern(const Anbieter& anbieter, const Pfad& datenverzeichnis,
                                               const std::optional<Verbindung>& verbindung,
                                               std::vector<std::string>& hinweise) {
  if (!verbindung) return Api::ohne_konto(datenverzeichnis);
  const std::string& konto = verbindung->konto;
  if (verbindung->art == Verbindung::Art::graph) return kern_fuer(anbieter, datenverzeichnis, konto);

  EwsZugang zugang{konto, verbindung->server, verbindung->benutzer, ""};
  zugang.kennwort = TRY(
      ews_kennwort(anbieter, konto, "Fuer " + konto + " liegt kein Kennwort mehr vor. Bitte neu verbinden."));
  if (verbindung->art == Verbindung::Art::eas)
    zugang.server = TRY(tamrek_ews::endpunkt_vom_wirt(zugang.server));
  Api kern = TRY(kern_fuer_ews(anbieter, datenverzeichnis, zugang));
  if (verbindung->art == Verbindung::Art::eas) {
    TRY(kern.haupt_auf_ews_merken(zugang.server));
    hinweise.push_back(umzug);
  }
  std::ranges::move(geteilte_anbinden_alle(kern, anbieter, zugang), std::back_inserter(hinweise));
  return kern;
}

}  // namespace

void konto_wiederherstellen(AppState& state, Api& kern) {
  const Pfad& datenverzeichnis = state.datenverzeichnis;
  std::vector<std::string> hinweise;
  const auto gemerkt = tamrek_app::gemerkte_verbindung(datenverzeichnis);
  if (!gemerkt) hinweise.push_back(gemerkt.error().text());

  const auto gebaut = tamrek_app::kern_tauschen(kern, datenverzeichnis, [&] {
    return gemerkter_kern(*state.anbieter, datenverzeichnis, gemerkt.value_or(std::nullopt), hinweise);
  });
  if (!gebaut && !kern.datenverzeichnis()) {
    // The user must know, too: what is saved now is gone at the end.
    hinweise.push_back("Die Ablage unter " + datenverzeichnis.string() +
                       " liess sich nicht oeffnen: " + gebaut.error() + "\n" + std::string(17, ' ') +
                       "Laeuft QXV Vemra bereits? Es startet jetzt fluechtig weiter —" +
                       std::string(18, ' ') + "was hier ankommt, ueberlebt das Fenster nicht.");
    leistung::fehler(hinweise.back());
  } else if (!gebaut) {
    hinweise.push_back(gebaut.error());
  }
  if (!hinweise.empty()) state.hinweise->setzen(Hinweisquelle::start, base::join(hinweise, "\n"));
}

}  // namespace tamrek
