#include "shell/konten/freigaben.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "app/api.h"
#include "app/dto/abgleich.h"
#include "app/dto/konto.h"
#include "app/postfach.h"
#include "app/postfaecher.h"
#include "app/verbindungen.h"
#include "base/deadline.h"
#include "base/leistung.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "ews/adressen.h"
#include "ews/xml.h"
#include "shell/konten/kern.h"
#include "shell/konten/waechter.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "shell/rahmen/sperren.h"

namespace tamrek {

using namespace std::chrono_literals;
using tamrek_app::Verbindung;
using tamrek_core::ErrorKind;
using tamrek_core::Postfachweg;

namespace {

// Whether the mailbox is attached already, or is the user's own: then it needs its own sign-in, not this one.
bool bekannt(const AppState& state, const std::string& adresse, const EwsZugang& zugang,
             const std::vector<Verbindung>& gemerkte) {
  const auto eigene = tamrek_app::weitere_eigene_verbindungen(state.datenverzeichnis, "");
  return !eigene || base::equal_ignoring_ascii_case(adresse, zugang.konto) ||
         std::ranges::count(gemerkte, adresse, &Verbindung::konto) ||
         std::ranges::count(*eigene, adresse, &Verbindung::konto);
}

std::string_view haus(std::string_view adresse) {
  return adresse.substr(adresse.rfind('@') + 1);
}

// Any server can offer any address, and gets all that is sent from it. One in the house of an account of the
// user's own is for that account's server to offer.
bool ist_anmassung(std::string_view adresse, const Verbindung& ueber, std::vector<Verbindung> eigene) {
  const auto woanders = [&](const Verbindung& jede) {
    return !base::equal_ignoring_ascii_case(haus(jede.konto), haus(adresse));
  };
  std::erase_if(eigene, woanders);
  return woanders(ueber) && !eigene.empty() && !std::ranges::count(eigene, ueber.server, &Verbindung::server);
}

// Asks the Exchange server which mailboxes it offers the user. Those that the user has removed stay out.
base::Result<std::vector<tamrek_ews::Entdeckt>> angebotene(const AppState& state, const EwsZugang& zugang,
                                                           const std::stop_token& stop) {
  constexpr std::string_view schema = "http://schemas.microsoft.com/exchange/autodiscover/outlook/";
  const std::string endpunkt = TRY(tamrek_ews::endpunkt_vom_wirt(zugang.server));
  const std::string frage = R"(<?xml version="1.0" encoding="utf-8"?><Autodiscover xmlns=")" +
                            std::string(schema) + R"(requestschema/2006"><Request><EMailAddress>)" +
                            tamrek_ews::xml::geschuetzt(zugang.konto) +
                            "</EMailAddress><AcceptableResponseSchema>" + std::string(schema) +
                            "responseschema/2006a</AcceptableResponseSchema></Request></Autodiscover>";
  EwsZugang dort = zugang;
  dort.server = endpunkt.substr(0, endpunkt.find('/', 8)) + "/autodiscover/autodiscover.xml";
  const auto antwort = state.anbieter->ews_uebergang(dort)->rufen(frage, stop);
  if (!antwort) return std::unexpected(antwort.error().text());
  if (antwort->status != 200)
    return std::unexpected("Autodiscover antwortet mit " + std::to_string(antwort->status) + ".");
  const auto abgewaehlt = tamrek_app::abgewaehlte_freigaben(state.datenverzeichnis, zugang.konto);
  if (!abgewaehlt) return std::unexpected(abgewaehlt.error().text());
  const auto eigene = tamrek_app::weitere_eigene_verbindungen(state.datenverzeichnis, "");
  if (!eigene) return std::unexpected(eigene.error().text());
  const Verbindung ueber{.konto = zugang.konto, .server = zugang.server};
  auto postfaecher = tamrek_ews::alternative_postfaecher(antwort->koerper);
  std::erase_if(postfaecher, [&](const tamrek_ews::Entdeckt& jedes) {
    return ist_anmassung(jedes.adresse, ueber, *eigene) ||
           std::ranges::any_of(*abgewaehlt, [&](const std::string& konto) {
             return base::equal_ignoring_ascii_case(konto, jedes.adresse);
           });
  });
  for (tamrek_ews::Entdeckt& jedes : postfaecher) {
    auto hier = tamrek_app::hiesige_adresse(state.datenverzeichnis, jedes.adresse);
    if (!hier) return std::unexpected(hier.error().text());
    jedes.adresse = std::move(*hier);
  }
  return postfaecher;
}

}  // namespace

std::string geraetekennung() {
  char text[24];
  std::snprintf(text, sizeof text, "QD%012llX%04X",
                static_cast<unsigned long long>(now_ms() & 0xffff'ffff'ffff),
                static_cast<unsigned>(getpid()) & 0xffff);
  return text;
}

base::Result<void, FreigabeFehler> freigabe_uebernehmen(AppState& state, const Freigabe& freigabe,
                                                        std::unique_ptr<tamrek_core::Backend>& backend,
                                                        const std::stop_token& stop,
                                                        const std::function<void()>& dauert) {
  if (auto platz = tamrek_app::Api::platz_schaffen(kern_schrittweise(state), freigabe.adresse, dauert);
      !platz)
    return std::unexpected(FreigabeFehler{platz.error().text()});
  {
    const auto kennwoerter = kennwoerter_bereitlegen(state);
    auto kern = kern_abwarten(state);
    if (!kern && kern.error() == base::SperreFehler::belegt)
      return std::unexpected(
          FreigabeFehler{"Gerade läuft ein Abgleich. Bitte gleich noch einmal — die Freigabe selbst hat der "
                         "Server angenommen.",
                         true});
    if (!kern) return std::unexpected(FreigabeFehler{std::string(unklarer_zustand)});
    if (stop.stop_requested()) return std::unexpected(FreigabeFehler{"Der Vorgang wurde abgebrochen."});
    auto fertig = tamrek_app::konto_eintragen(state.datenverzeichnis, freigabe.adresse, {freigabe.weg, true},
                                              freigabe.server, freigabe.benutzer, freigabe.haupt);
    if (fertig) fertig = (*kern)->geteilt_anbinden(freigabe.adresse, std::move(backend));
    if (fertig)
      fertig = (*kern)->geteilt_merken_fuer(freigabe.adresse, {freigabe.weg, true}, freigabe.server,
                                            freigabe.benutzer, freigabe.geraet, freigabe.haupt);
    if (!fertig) return std::unexpected(FreigabeFehler{fertig.error().text()});
    waechter_anpassen(state);
    state.hinweise->vergessen(freigabe.adresse);  // it was withdrawn before, perhaps
  }
  state.pool->post("Erstabgleich", [&state, adresse = freigabe.adresse] {
    if (auto geholt = tamrek_app::Api::abgleichen(
            kern_schrittweise(state), [](const auto&) {}, now_ms());
        !geholt)
      state.hinweise->setzen(Hinweisquelle::freigaben,
                             "Erstabgleich des freigegebenen Postfachs: " + geholt.error().text(), adresse);
    ++*state.sync_stand;
  });
  return {};
}

// ---- before an Exchange account is connected

Angebotene ews_freigaben_vorbereiten(const AppState& state, const EwsZugang& zugang) {
  const auto gemerkte = tamrek_app::geteilte_verbindungen(state.datenverzeichnis, zugang.konto);
  if (!gemerkte) {
    leistung::fehler("Freigaben nicht lesbar: " + gemerkte.error().text());
    return {};
  }
  const base::Deadline frist(15s);
  const std::stop_token stop = frist.token();

  Angebotene gefunden;
  const auto angeboten = angebotene(state, zugang, stop);
  for (const tamrek_ews::Entdeckt& jedes : angeboten.value_or(std::vector<tamrek_ews::Entdeckt>{})) {
    if (stop.stop_requested()) break;
    if (bekannt(state, jedes.adresse, zugang, *gemerkte) ||
        std::ranges::count(gefunden, jedes.adresse, &Angebotene::value_type::first))
      continue;
    auto backend = state.anbieter->ews(zugang, jedes.adresse);
    if (auto probe = backend->folders(stop))
      gefunden.emplace_back(jedes.adresse, std::move(backend));
    else if (!stop.stop_requested())
      leistung::fehler("Freigabe " + jedes.adresse + " nicht erreichbar: " + probe.error().text());
  }
  if (stop.stop_requested())
    leistung::fehler("Freigabenprüfung wird im Hintergrund fortgesetzt.");
  else if (!angeboten)
    leistung::fehler("Automatische Freigabenprüfung: " + angeboten.error());
  return gefunden;
}

void ews_freigaben_anbinden(tamrek_app::Api& kern, Angebotene postfaecher, const EwsZugang& zugang) {
  for (auto& [adresse, backend] : postfaecher) {
    auto fertig = tamrek_app::konto_eintragen(*kern.datenverzeichnis(), adresse, {Postfachweg::ews, true},
                                              zugang.server, zugang.benutzer, zugang.konto);
    if (fertig) fertig = kern.geteilt_anbinden(adresse, std::move(backend));
    if (fertig)
      fertig = kern.geteilt_merken_fuer(adresse, {Postfachweg::ews, true}, zugang.server, zugang.benutzer, "",
                                        zugang.konto);
    if (!fertig) leistung::fehler("Freigabe " + adresse + " nicht angebunden: " + fertig.error().text());
  }
}

// ---- in the background

namespace {

class Entdeckung {
public:
  Entdeckung(AppState& state, EwsZugang zugang, std::stop_token stop)
      : state_(state), zugang_(std::move(zugang)), stop_(std::move(stop)) {}

  void laufen() {
    do durchgang();
    while (pause(state_, 1h, stop_));
  }

private:
  void durchgang() {
    const auto angeboten = angebotene(state_, zugang_, stop_);
    if (!angeboten) return;
    const std::string geraet = geraetekennung();
    for (const tamrek_ews::Entdeckt& jedes : *angeboten) {
      if (stop_.stop_requested()) return;
      hinzufuegen(jedes.adresse, geraet);
    }

    const auto gemerkte = tamrek_app::geteilte_verbindungen(state_.datenverzeichnis, zugang_.konto);
    if (!gemerkte) return;
    for (const Verbindung& jede : *gemerkte) {
      if (stop_.stop_requested()) return;
      if (!std::ranges::count(*angeboten, jede.konto, &tamrek_ews::Entdeckt::adresse) && entzogen(jede.konto))
        entfernen(jede.konto);
    }
  }

  void hinzufuegen(const std::string& adresse, const std::string& geraet) {
    const auto gemerkte = tamrek_app::geteilte_verbindungen(state_.datenverzeichnis, zugang_.konto);
    if (!gemerkte || bekannt(state_, adresse, zugang_, *gemerkte)) return;
    auto backend = state_.anbieter->ews(zugang_, adresse);
    if (!backend->folders(stop_)) return;
    if (angemasst(adresse) && !abmelden(adresse)) return;
    const Freigabe freigabe{adresse,          Postfachweg::ews, zugang_.server,
                            zugang_.benutzer, geraet,           zugang_.konto};
    while (!stop_.stop_requested()) {
      const auto fertig = freigabe_uebernehmen(state_, freigabe, backend, stop_);
      if (fertig)
        return state_.hinweise->setzen(Hinweisquelle::freigaben,
                                       "Freigegebenes Postfach " + adresse + " automatisch verbunden.",
                                       adresse);
      if (!fertig.error().belegt) return;
      pause(state_, 30s, stop_);
    }
  }

  // Whether another server offered the mailbox before this one was known.
  bool angemasst(const std::string& adresse) const {
    const auto eigene = tamrek_app::weitere_eigene_verbindungen(state_.datenverzeichnis, "");
    if (!eigene) return false;
    return std::ranges::any_of(*eigene, [&](const Verbindung& jede) {
      const auto ihre = tamrek_app::geteilte_verbindungen(state_.datenverzeichnis, jede.konto);
      return ihre && std::ranges::count(*ihre, adresse, &Verbindung::konto) &&
             ist_anmassung(adresse, jede, *eigene);
    });
  }

  // Whether the server has refused the mailbox three times in a row: a single refusal may be a mishap.
  bool entzogen(const std::string& adresse) const {
    const auto probe = state_.anbieter->ews(zugang_, adresse)->folders(stop_);
    if (probe) {
      (void)tamrek_app::entzug_verwerfen(state_.datenverzeichnis, adresse);
      return false;
    }
    const tamrek_core::Error& fehler = probe.error();
    const bool zeichen =
        fehler.kind() == ErrorKind::NotFound || fehler.status() == 403 || fehler.status() == 404;
    return zeichen && tamrek_app::entzug_zaehlen(state_.datenverzeichnis, adresse).value_or(0) >= 3;
  }

  // Whether it holds nothing that is nowhere else.
  bool entbehrlich(const std::string& adresse) const {
    auto postfach = state_.postfaecher->oeffnen(adresse);
    const auto verlust = postfach ? postfach->verlust() : std::unexpected(postfach.error());
    return verlust && !verlust->endgueltig();
  }

  void entfernen(const std::string& adresse) {
    if (!entbehrlich(adresse))
      return state_.hinweise->setzen(
          Hinweisquelle::entzug,
          "Der Zugriff auf " + adresse +
              " wurde entzogen. Weil dort noch Ungesendetes oder anderes liegt, das es nur hier gibt, "
              "bleibt das Postfach, bis du es in den Einstellungen entfernst.",
          adresse);
    if (!abmelden(adresse)) return;
    state_.hinweise->setzen(
        Hinweisquelle::entzug,
        "Der Zugriff auf " + adresse + " wurde entzogen — das Postfach wurde samt lokaler Kopie entfernt.",
        adresse);
    ++*state_.sync_stand;
  }

  bool abmelden(const std::string& adresse) {
    for (int versuch = 0; versuch < 10 && !stop_.stop_requested(); ++versuch) {
      auto kern = state_.kern->try_lock();
      if (kern) {
        // Nobody is asked, and a letter may have been written since.
        if (stop_.stop_requested() || !entbehrlich(adresse) || !(*kern)->konten_abmelden({adresse}))
          return false;
        waechter_anpassen(state_);
        kern->loslassen();
        entfernte_loeschen(state_);
        return true;
      }
      if (kern.error() == base::SperreFehler::beschaedigt) return false;
      pause(state_, 30s, stop_);
    }
    return false;
  }

  AppState& state_;
  EwsZugang zugang_;
  std::stop_token stop_;
};

}  // namespace

std::stop_source freigaben_entdecken(AppState& state, const EwsZugang& zugang) {
  std::stop_source stop;
  state.pool->keep("Freigabensuche", [&state, zugang, marke = stop.get_token()] {
    if (!marke.stop_requested()) Entdeckung(state, zugang, marke).laufen();
  });
  return stop;
}

}  // namespace tamrek
