// Connecting accounts and mailboxes that others share.
#include "app/api.h"
#include "app/postfaecher.h"
#include "app/verbindungen.h"
#include "auth/vorgang.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "ews/adressen.h"
#include "shell/abgleich/postausgang.h"
#include "shell/abgleich/postfachlagen.h"
#include "shell/konten/freigaben.h"
#include "shell/konten/kern.h"
#include "shell/konten/verbindenfehler.h"
#include "shell/konten/waechter.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"

namespace tamrek {
namespace {

using tamrek_app::Api;
using tamrek_app::Verbindung;
using tamrek_auth::Anmeldung;
using tamrek_auth::Registrierung;
using tamrek_core::Postfachweg;

constexpr uint32_t wartezeit_s = 300;  // for the user in the browser

// For errors that need no consent: texts, and whatever has one.
template <class T, class E>
base::Result<T, VerbindenFehler> schlicht(base::Result<T, E> ergebnis) {
  if (!ergebnis) return std::unexpected(VerbindenFehler::schlicht(std::move(ergebnis).error()));
  if constexpr (std::is_void_v<T>)
    return {};
  else
    return std::move(*ergebnis);
}

// Why nobody can sign in at Microsoft 365 with this program, whatever they type.
std::optional<std::string> microsoft_hindernis(AppState& state) {
  const Registrierung& registrierung = state.anmeldedienst->anmelder.registrierung();
  const std::string& id = registrierung.client_id;
  if (!tamrek_auth::ist_anwendungs_id(id))
    return "TAMREK_MS_CLIENT_ID ist keine Anwendungs-ID. Erwartet wird eine Kennung der Form "
           "11112222-bbbb-3333-cccc-4444dddd5555, gefunden wurde " +
           (id.empty() ? "nichts" : "'" + id + "'") + ".";
  if (!registrierung.eingetragen())
    return "Die Anmeldung bei Microsoft 365 ist in diesem Programm noch nicht eingerichtet. Das kann nur, "
           "wer es "
           "bereitgestellt hat, meist die IT-Abteilung.";
  return std::nullopt;
}

base::Result<void, VerbindenFehler> microsoft_pruefen(AppState& state) {
  if (auto hindernis = microsoft_hindernis(state))
    return std::unexpected(VerbindenFehler::schlicht(*std::move(hindernis)));
  return {};
}

// Makes this account the main one. `zugang`: where an Exchange account is.
Result<void> kern_mit(AppState& state, Api& kern, const std::string& konto,
                      std::unique_ptr<tamrek_core::Backend> backend, const EwsZugang* zugang = nullptr) {
  return tamrek_app::kern_tauschen(kern, state.datenverzeichnis, [&]() -> Result<Api> {
    TRY(tamrek_app::konto_eintragen(state.datenverzeichnis, konto,
                                    {zugang ? Postfachweg::ews : Postfachweg::graph},
                                    zugang ? zugang->server : "", zugang ? zugang->benutzer : "", konto));
    return TRY(Api::mit_backend(state.datenverzeichnis, std::move(backend), konto, konto));
  });
}

// Beside a large mailbox the end of a removal takes minutes.
std::function<void()> entfernung_zeigen(Leitung& leitung) {
  return [&leitung] {
    leitung.zeigen(
        "Das Postfach wird noch von diesem Rechner gelöscht. Danach wird es verbunden; das kann einige "
        "Minuten dauern.");
  };
}

// Stores the secret. What takes long for somebody who was here before is done without the kernel.
base::Result<void, VerbindenFehler> raum_schaffen(AppState& state, Leitung& leitung,
                                                  const Anmeldung& anmeldung, Postfachweg weg) {
  const auto kern = kern_schrittweise(state, "kern");
  // First, or the end of a removal would take the new secret along.
  TRY(schlicht(Api::platz_schaffen(kern, anmeldung.konto, entfernung_zeigen(leitung))));
  TRY(schlicht(leitung.noch_gewollt()));
  TRY(schlicht(state.anmeldedienst->speicher.schreiben(anmeldung)));
  return schlicht(Api::anderes_leeren(kern, anmeldung.konto, weg));
}

// Whoever connects an account once more renews it. That deletes nothing: only the settings do, after a
// question.
Result<void> aufbewahrung_vereinbaren(Api& kern, bool bekannt, uint32_t tage) {
  const uint32_t bisher = TRY(kern.aufbewahrung());
  if (bekannt && tage != 0 && (bisher == 0 || tage < bisher)) return {};
  TRY(kern.set_aufbewahrung(tage));
  return {};
}

void restliche_anbinden(AppState& state, Api& kern) {
  anschluss_melden(state, uebrige_anschliessen(kern, *state.anbieter));
  postausgang_im_hintergrund(state);  // what has waited for its mailbox
}

// ---- Microsoft 365

base::Result<Anmeldung, VerbindenFehler> im_browser_anmelden(AppState& state, const Leitung& leitung,
                                                             const std::optional<std::string>& adresse) {
  tamrek_auth::Anmeldedienst& dienst = *state.anmeldedienst;
  const Registrierung& registrierung = dienst.anmelder.registrierung();
  TRY(microsoft_pruefen(state));
  auto vorgang = TRY(schlicht(tamrek_auth::Anmeldevorgang::starten(registrierung, adresse)));
  TRY(schlicht(dienst.browser(vorgang.adresse())));
  const auto mit_freigabe = [&](const tamrek_auth::AuthError& fehler) {
    return std::unexpected(VerbindenFehler::aus(fehler, registrierung, adresse));
  };
  const auto code = vorgang.warten(wartezeit_s, leitung.stop());
  if (!code) return mit_freigabe(code.error());
  auto anmeldung = vorgang.einloesen(dienst.anmelder, *code, dienst.uhr());
  if (!anmeldung) return mit_freigabe(anmeldung.error());
  return std::move(*anmeldung);
}

// Whether the user is called so, by his address or by the name that he signs in with.
bool ist(const Anmeldung& anmeldung, const std::string& name) {
  return base::lower(name) == base::lower(anmeldung.konto) ||
         base::lower(name) == base::lower(anmeldung.anmeldename);
}

// A browser in which somebody is signed in already answers for them unasked. An address may differ from the
// one that was asked for, since mailboxes have several; but one that is here already is only meant by who
// names it.
base::Result<void, VerbindenFehler> gemeintes_pruefen(AppState& state, const Anmeldung& anmeldung,
                                                      const std::optional<std::string>& adresse) {
  const std::string& konto = anmeldung.konto;
  if (adresse && ist(anmeldung, *adresse)) return {};
  const auto verbundene = state.postfaecher->konten();
  if (std::ranges::count(verbundene, konto) == 0) return {};
  return std::unexpected(VerbindenFehler::schlicht(
      "Im Browser ist " + konto + " angemeldet. Dieses Postfach ist hier schon verbunden. " +
      (adresse ? "Wähle dort " + *adresse + "." : "Trage die Adresse des Postfachs ein, das du meinst.")));
}

base::Result<std::string, VerbindenFehler> konto_verbinden(AppState& state, Leitung& leitung,
                                                           std::optional<std::string> adresse,
                                                           uint32_t aufbewahrung) {
  if (adresse) adresse = base::trim(*adresse);
  if (adresse && adresse->empty()) adresse.reset();
  Anmeldung anmeldung = TRY(im_browser_anmelden(state, leitung, adresse));
  const std::string konto = anmeldung.konto =
      TRY(schlicht(tamrek_app::hiesige_adresse(state.datenverzeichnis, anmeldung.konto)));
  TRY(gemeintes_pruefen(state, anmeldung, adresse));
  TRY(raum_schaffen(state, leitung, anmeldung, Postfachweg::graph));
  const auto kennwoerter = kennwoerter_bereitlegen(state);
  auto kern = TRY(schlicht(sperren(*state.kern, "kern")));
  waechter_anhalten(state);
  const bool bekannt = std::ranges::count(TRY(schlicht(kern->konten())), konto) > 0;
  TRY(schlicht(kern_mit(state, *kern, konto, state.anbieter->graph(konto))));
  TRY(schlicht(kern->konto_merken(konto)));
  TRY(schlicht(kern->graph_verbindung_merken()));
  TRY(schlicht(aufbewahrung_vereinbaren(*kern, bekannt, aufbewahrung)));
  restliche_anbinden(state, *kern);
  neue_anmeldung_melden(state, konto);
  waechter_starten(state);
  return konto;
}

base::Result<void, VerbindenFehler> freigabe_starten(AppState& state, Leitung& leitung, std::string adresse) {
  const Registrierung& registrierung = state.anmeldedienst->anmelder.registrierung();
  TRY(microsoft_pruefen(state));
  adresse = base::trim(adresse);
  const auto mit_freigabe = [&](const tamrek_auth::AuthError& fehler) {
    return std::unexpected(VerbindenFehler::aus(fehler, registrierung, adresse));
  };
  auto vorgang = tamrek_auth::Freigabevorgang::starten(registrierung, adresse);
  if (!vorgang) return mit_freigabe(vorgang.error());
  TRY(schlicht(state.anmeldedienst->browser(vorgang->adresse())));
  if (auto erteilt = vorgang->warten(wartezeit_s, leitung.stop()); !erteilt)
    return mit_freigabe(erteilt.error());
  return {};
}

// ---- Exchange

Result<std::string> exchange_adresse(const std::string& adresse, bool windows, const std::string& kennwort,
                                     const std::string& server) {
  if (!adresse.contains('@'))
    return std::unexpected("Es fehlt die E-Mail-Adresse des Postfachs — sie wird der Absender.");
  if (windows) return std::unexpected("Windows-Anmeldung ist hier nicht verfügbar.");
  if (kennwort.empty()) return std::unexpected("Es fehlt das Kennwort.");
  return tamrek_ews::adresse_normalisieren(server);
}

struct ExchangeEingabe {
  std::string server, adresse, benutzer, kennwort;
  bool windowsAnmeldung = false;
  uint32_t aufbewahrungTage = 0;
  FIELDS(server, adresse, benutzer, kennwort, windowsAnmeldung, aufbewahrungTage)
  DEFAULTED(windowsAnmeldung)
};

base::Result<std::string, VerbindenFehler> exchange_verbinden(AppState& state, Leitung& leitung,
                                                              ExchangeEingabe eingabe) {
  const std::string benutzer(base::trim(eingabe.benutzer)), &kennwort = eingabe.kennwort;
  const std::string adresse =
      TRY(schlicht(tamrek_app::hiesige_adresse(state.datenverzeichnis, eingabe.adresse)));
  const std::string endpunkt =
      TRY(schlicht(exchange_adresse(adresse, eingabe.windowsAnmeldung, kennwort, eingabe.server)));
  const EwsZugang zugang{adresse, endpunkt, benutzer.empty() ? adresse : benutzer, kennwort};

  state.anbieter->wieder_anmelden(zugang);
  if (auto probe = state.anbieter->ews(zugang, adresse)->folders(); !probe)
    return std::unexpected(VerbindenFehler::schlicht(
        probe.error(), "Der EWS-Endpunkt " + endpunkt + " hat die Probe nicht bestanden: "));
  auto freigaben = ews_freigaben_vorbereiten(state, zugang);

  TRY(raum_schaffen(state, leitung, {.konto = adresse, .erneuerung = kennwort}, Postfachweg::ews));
  const auto kennwoerter = kennwoerter_bereitlegen(state, {adresse});
  auto kern = TRY(schlicht(sperren(*state.kern, "kern")));
  const bool bekannt = std::ranges::count(TRY(schlicht(kern->konten())), adresse) > 0;
  TRY(schlicht(kern_mit(state, *kern, adresse, state.anbieter->ews(zugang, adresse), &zugang)));
  TRY(schlicht(kern->konto_merken(adresse)));
  TRY(schlicht(kern->ews_verbindung_merken(endpunkt, zugang.benutzer)));
  TRY(schlicht(aufbewahrung_vereinbaren(*kern, bekannt, eingabe.aufbewahrungTage)));
  state.hinweise->leeren();
  restliche_anbinden(state, *kern);
  ews_freigaben_anbinden(*kern, std::move(freigaben), zugang);
  neue_anmeldung_melden(state, adresse);
  waechter_starten(state);
  return adresse;
}

// ---- mailboxes of others

// The account that may open the mailbox: the named one, or the main account.
base::Result<std::optional<Verbindung>, tamrek_app::ApiError> besitzer(const AppState& state,
                                                                       const tamrek_app::Kontowahl& konto) {
  auto haupt = TRY(tamrek_app::gemerkte_verbindung(state.datenverzeichnis));
  if (!konto || (haupt && haupt->konto == *konto)) return haupt;
  const std::string ausser = TRY(tamrek_app::gemerktes_konto(state.datenverzeichnis)).value_or("");
  for (Verbindung& jede : TRY(tamrek_app::weitere_eigene_verbindungen(state.datenverzeichnis, ausser)))
    if (jede.konto == *konto) return std::move(jede);
  return std::nullopt;
}

// ---- an account whose sign-in has expired

// What the server takes instead of the old secret.
base::Result<Anmeldung, VerbindenFehler> neues_geheimnis(AppState& state, const Leitung& leitung,
                                                         const Verbindung& konto,
                                                         const std::string& kennwort) {
  if (konto.weg == Postfachweg::graph) {
    Anmeldung anmeldung = TRY(im_browser_anmelden(state, leitung, konto.konto));
    // Somebody else's mail must not get into this mailbox.
    if (!ist(anmeldung, konto.konto))
      return std::unexpected(VerbindenFehler::schlicht("Im Browser hat sich " + anmeldung.konto +
                                                       " angemeldet, gebraucht wird " + konto.konto + "."));
    anmeldung.konto = konto.konto;
    return anmeldung;
  }
  if (kennwort.empty())
    return std::unexpected(VerbindenFehler::schlicht(std::string("Es fehlt das Kennwort.")));
  // That of a former ActiveSync account stood elsewhere on the same computer.
  const std::string server = konto.weg == Postfachweg::eas
                                 ? TRY(schlicht(tamrek_ews::endpunkt_vom_wirt(konto.server)))
                                 : konto.server;
  const EwsZugang zugang{konto.konto, server, konto.benutzer, kennwort};
  state.anbieter->wieder_anmelden(zugang);
  const auto probe = state.anbieter->ews(zugang, konto.konto)->folders();
  if (!probe) return std::unexpected(VerbindenFehler::schlicht(probe.error()));
  return Anmeldung{.konto = konto.konto, .erneuerung = kennwort};
}

// The account stays what it is, with all that is stored of it.
base::Result<void, VerbindenFehler> neu_anmelden(AppState& state, Leitung& leitung, std::string adresse,
                                                 std::optional<std::string> kennwort) {
  const auto konto = TRY(schlicht(besitzer(state, adresse)));
  if (!konto || konto->konto != adresse)
    return std::unexpected(VerbindenFehler::schlicht(adresse + " ist hier kein Konto."));
  TRY(schlicht(state.anmeldedienst->speicher.schreiben(
      TRY(neues_geheimnis(state, leitung, *konto, kennwort.value_or(""))))));
  const auto kennwoerter = kennwoerter_bereitlegen(state);
  auto kern = TRY(schlicht(sperren(*state.kern, "kern")));
  kern_erneuern(state, *kern);
  neue_anmeldung_melden(state, adresse);
  return {};
}

Result<void> ews_postfach(AppState& state, Leitung& leitung, const Verbindung& haupt,
                          const std::string& adresse) {
  const auto kennwort = state.anbieter->kennwort(haupt.konto);
  if (!kennwort) return std::unexpected(kennwort.error().text);
  if (!*kennwort)
    return std::unexpected("Für " + haupt.konto + " liegt kein Kennwort mehr vor. Bitte neu verbinden.");
  const EwsZugang zugang{haupt.konto, TRY(tamrek_ews::endpunkt_vom_wirt(haupt.server)), haupt.benutzer,
                         **kennwort};
  auto backend = state.anbieter->ews(zugang, adresse);
  if (auto probe = backend->folders(); !probe)
    return std::unexpected("Der Server hat den Zugriff auf " + adresse + " nicht angenommen: " +
                           Absage(probe.error()) + " | Das Postfach muss für " + haupt.konto +
                           " mit Vollzugriff freigegeben sein — eine frisch erteilte Freigabe braucht beim "
                           "Server manchmal bis zu einer Stunde.");
  auto fertig = freigabe_uebernehmen(
      state, {adresse, Postfachweg::ews, zugang.server, zugang.benutzer, geraetekennung(), haupt.konto},
      backend, leitung.stop(), entfernung_zeigen(leitung));
  if (!fertig) return std::unexpected(std::move(fertig).error().text);
  return {};
}

Result<void> graph_postfach(AppState& state, Leitung& leitung, const Verbindung& haupt,
                            const std::string& adresse) {
  auto backend = state.anbieter->graph(haupt.konto, adresse);
  if (auto probe = backend->folders(); !probe)
    return std::unexpected("Der Graph-Zugriff auf " + adresse + " wurde abgelehnt: " + Absage(probe.error()) +
                           ". Das Postfach muss für " + haupt.konto +
                           " freigegeben sein; danach das Hauptkonto neu verbinden, um die "
                           "Shared-Berechtigungen zu erteilen.");
  auto fertig = freigabe_uebernehmen(state, {adresse, Postfachweg::graph, "", "", "", haupt.konto}, backend,
                                     leitung.stop(), entfernung_zeigen(leitung));
  if (!fertig) return std::unexpected(std::move(fertig).error().text);
  return {};
}

base::Result<std::string, VerbindenFehler> geteiltes_postfach(AppState& state, Leitung& leitung,
                                                              std::string adresse,
                                                              std::optional<std::string> hauptkonto) {
  adresse = base::lower(base::trim(adresse));
  if (!adresse.contains('@'))
    return std::unexpected(
        VerbindenFehler::schlicht("Bitte die E-Mail-Adresse des freigegebenen Postfachs angeben."));
  adresse = TRY(schlicht(tamrek_app::hiesige_adresse(state.datenverzeichnis, adresse)));
  const auto haupt = TRY(schlicht(besitzer(state, hauptkonto)));
  if (!haupt || haupt->weg == Postfachweg::eas)
    return std::unexpected(VerbindenFehler::schlicht(
        "Freigegebene Postfächer gehen nur an einem verbundenen Exchange-Postfach."));
  TRY(schlicht(haupt->weg == Postfachweg::ews ? ews_postfach(state, leitung, *haupt, adresse)
                                              : graph_postfach(state, leitung, *haupt, adresse)));
  return adresse;
}

}  // namespace

BEFEHLE(verbinden) {
  return {
      befehl("exchange_verbinden", exchange_verbinden).nebenher(),
      befehl("freigabe_starten", freigabe_starten, "adresse").nebenher().abriss("Die Freigabe brach ab: "),
      befehl("geteiltes_postfach", geteiltes_postfach, "adresse", "hauptkonto").nebenher(),
      befehl("konto_verbinden", konto_verbinden, "adresse", "aufbewahrungTage")
          .nebenher()
          .abriss("Der Anmeldevorgang brach ab: "),
      befehl("microsoft_hindernis", microsoft_hindernis),
      befehl("neu_anmelden", neu_anmelden, "adresse", "kennwort")
          .nebenher()
          .abriss("Der Anmeldevorgang brach ab: "),
  };
}

}  // namespace tamrek
