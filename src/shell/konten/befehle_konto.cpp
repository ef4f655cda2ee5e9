// The accounts there are, bringing them up to date, and taking them away.
#include "shell/konten/kontenstand.h"

#include "app/api.h"
#include "app/dto/konto.h"
#include "app/konto.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "app/postfaecher.h"
#include "app/verbindungen.h"
#include "base/grund.h"
#include "base/try.h"
#include "shell/konten/kern.h"
#include "shell/konten/waechter.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"

namespace tamrek {
namespace {

using tamrek_app::Api;
using tamrek_app::Leser;
using tamrek_app::VerlustDto;
using Kern = base::Sperre<Api>::Griff;
using Verluste = std::vector<VerlustDto>;

Result<void> ohne_konto_weiter(AppState& state, Api& kern) {
  return tamrek_app::kern_tauschen(kern, state.datenverzeichnis,
                                   [&] { return Api::ohne_konto(state.datenverzeichnis); });
}

// A kernel that had to start in memory doesn't know the accounts; removing them there would do nothing.
Result<Kern> kern_zum_entfernen(AppState& state) {
  auto kern = kern_abwarten(state);
  if (!kern)
    return std::unexpected(kern.error() == base::SperreFehler::beschaedigt
                               ? std::string(unklarer_zustand)
                               : "Gerade läuft ein Abgleich. Ein Postfach lässt sich erst danach entfernen — "
                                 "sonst bräche er mitten im Schreiben ab.");
  if (!(*kern)->datenverzeichnis()) TRY(ohne_konto_weiter(state, **kern));
  return std::move(*kern);
}

// Deletes the secrets of accounts that are gone. Answers the first error after having tried them all; what is
// left over gets its next try with the next call.
Result<void> vergessen(AppState& state, std::vector<std::string> konten) {
  auto uebrig = state.konten->unvergessen.lock_trotzdem();
  for (std::string& jedes : *uebrig) konten.push_back(std::move(jedes));
  uebrig->clear();
  Result<void> ergebnis;
  for (std::string& jedes : konten) {
    auto geloescht = state.anmeldedienst->speicher.loeschen(jedes);
    if (geloescht) continue;
    if (ergebnis) ergebnis = std::unexpected(geloescht.error().text());
    uebrig->push_back(std::move(jedes));
  }
  return ergebnis;
}

// What goes with the accounts because only this computer has it.
Result<Verluste> verluste(AppState& state, const std::vector<tamrek_app::KontoDto>& konten) {
  Verluste alle;
  for (const auto& konto : konten) {
    auto verlust = TRY(TRY(state.postfaecher->oeffnen(konto.adresse)).verlust());
    if (verlust.notizen || verlust.aufgaben || verlust.ungesendet) alle.push_back(std::move(verlust));
  }
  return alle;
}

Result<Verluste> trennen_verlust(AppState& state) {
  const auto konten = TRY(konten_uebersicht(*TRY(sperren(*state.leser, "leser"))));
  return verluste(state, konten);
}

// Refused once more would go than the user has agreed to: while the question stood there, another window may
// have sent a letter or written a note. `adresse`: with the mailboxes that are shared with it; "" for all.
Result<void> zusage_pruefen(AppState& state, Api& kern, const std::optional<Verluste>& zugesagt,
                            const std::string& adresse = "") {
  if (!zugesagt) return {};
  auto konten = TRY(tamrek_app::konten_uebersicht(kern.store()));
  if (!adresse.empty())
    std::erase_if(konten, [&](const auto& k) { return k.adresse != adresse && k.haupt != adresse; });
  for (const VerlustDto& jetzt : TRY(verluste(state, konten))) {
    const auto da = std::ranges::find(*zugesagt, jetzt.konto, &VerlustDto::konto);
    const VerlustDto gesagt = da == zugesagt->end() ? VerlustDto{} : *da;
    if (jetzt.ungesendet > gesagt.ungesendet || jetzt.notizenNurHier > gesagt.notizenNurHier ||
        jetzt.aufgabenNurHier > gesagt.aufgabenNurHier)
      return std::unexpected(
          Absage("Inzwischen ginge in " + jetzt.konto + " noch mehr verloren.", base::Grund::veraltet));
  }
  return {};
}

Result<void> konto_trennen(AppState& state, std::optional<Verluste> verlust) {
  std::vector<std::string> konten;
  {
    auto kern = TRY(kern_zum_entfernen(state));
    TRY(zusage_pruefen(state, *kern, verlust));
    waechter_anhalten(state);
    state.hinweise->leeren();
    konten = TRY(kern->konten_abmelden(TRY(kern->konten())));
    TRY(kern->konto_vergessen());
    TRY(ohne_konto_weiter(state, *kern));
  }
  entfernte_loeschen(state);
  return vergessen(state, std::move(konten));
}

Result<void> konto_entfernen(AppState& state, std::string adresse, std::optional<Verluste> verlust) {
  adresse = TRY(tamrek_app::hiesige_adresse(state.datenverzeichnis, adresse));
  {
    const auto kennwoerter = kennwoerter_bereitlegen(state);
    auto kern = TRY(kern_zum_entfernen(state));
    TRY(zusage_pruefen(state, *kern, verlust, adresse));
    const auto haupt = TRY(kern->konto());
    const bool ist_haupt = haupt == adresse;
    if (ist_haupt) waechter_anhalten(state);
    TRY(kern->freigabe_abwaehlen(adresse));
    for (const std::string& jedes : TRY(kern->konten_abmelden({adresse}))) state.hinweise->vergessen(jedes);
    if (ist_haupt) {
      // The next of the user's own accounts has taken its place.
      TRY(kern->konto_merken(TRY(kern->konto()).value_or("")));
      kern_erneuern(state, *kern);
    } else {
      // Without what it said of this one.
      anschluss_melden(state, uebrige_anschliessen(*kern, *state.anbieter));
      waechter_anpassen(state);
    }
  }
  if (auto geloescht = state.anmeldedienst->speicher.loeschen(adresse); !geloescht) {
    state.hinweise->setzen(Hinweisquelle::konto, geloescht.error().text());
    state.konten->unvergessen.lock_trotzdem()->push_back(adresse);
  }
  entfernte_loeschen(state);
  ++*state.sync_stand;  // other windows show it, too
  return {};
}

}  // namespace

BEFEHLE(konto) {
  return {
      befehl("konten", tamrek_app::konten_uebersicht),
      befehl("konto_aktuell", tamrek_app::hauptkonto),
      befehl("konto_entfernen", konto_entfernen, "adresse", "verlust")
          .nebenher()
          .abriss("Das Trennen brach ab: "),
      befehl("konto_trennen", konto_trennen, "verlust").nebenher(),
      befehl("sync_now", von_hand_abgleichen).nebenher().abriss("Der Abgleich brach ab: "),
      befehl("trennen_verlust", trennen_verlust).nebenher(),
  };
}

}  // namespace tamrek
