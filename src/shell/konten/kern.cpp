#include "shell/konten/kern.h"

#include <algorithm>
#include <iterator>
#include <semaphore>

#include "app/ablage.h"
#include "app/ausgenommen.h"
#include "app/leser.h"
#include "app/verbindungen.h"
#include "auth/schluesselbund.h"
#include "base/at_end.h"
#include "base/leistung.h"
#include "base/result.h"
#include "base/shutdown.h"
#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "ews/adressen.h"
#include "mitarbeiter/vergessen.h"
#include "shell/abgleich/abgleichstand.h"
#include "shell/abgleich/abgleichtakt.h"
#include "shell/abgleich/postausgang.h"
#include "shell/dateien/anhangdateien.h"
#include "shell/konten/alleinrecht.h"
#include "shell/konten/kontenstand.h"
#include "shell/konten/waechter.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "shell/rahmen/sperren.h"
#include "store/datenbank.h"
#include "store/konten.h"

namespace tamrek {

using namespace std::chrono_literals;
using tamrek_app::Api;
using tamrek_app::Verbindung;
using tamrek_core::Postfachweg;
using Backend = std::unique_ptr<tamrek_core::Backend>;

namespace {

constexpr const char* umzug =
    "Dieses Postfach war über ActiveSync verbunden — das wurde entfernt. Der Abgleich läuft jetzt über EWS; "
    "der Bestand wird einmal frisch geholt.";
constexpr const char* anderswo =
    "QXV Vemra läuft schon in einem anderen Fenster. Hier kannst du Nachrichten lesen, ordnen und schreiben; "
    "abgeglichen und gesendet wird im anderen Fenster. Anhänge, Termine und Kontakte gehen erst, wenn es zu "
    "ist: Dann übernimmt dieses von selbst.";
constexpr const char* haengt =
    "QXV Vemra läuft schon, antwortet aber nicht. Warte einen Augenblick und starte es dann noch einmal. "
    "Hilft das nicht, melde dich am Computer ab und wieder an. Hier kannst du Nachrichten lesen, ordnen und "
    "schreiben; gesendet werden sie erst danach.";

// One of the user's own accounts, with what opens it and the mailboxes shared with it.
struct Schluessel {
  const Anbieter& anbieter;
  Verbindung eigen;
  std::string kennwort;  // of an Exchange account

  static base::Result<Schluessel> holen(const Anbieter& anbieter, const Verbindung& eigen, bool haupt,
                                        Anschluss& bericht) {
    Schluessel schluessel{anbieter, eigen, ""};
    if (eigen.weg == Postfachweg::graph) return schluessel;
    auto kennwort = anbieter.kennwort(eigen.konto);
    if (!kennwort) {
      bericht.spaeter = true;  // the keychain may be closed
      bericht.unverbunden[eigen.konto] = {kennwort.error().text, kennwort.error().grund};
      return std::unexpected((haupt ? "Anmeldespeicher nicht lesbar: " : "") + kennwort.error().text);
    }
    if (!*kennwort) {
      std::string text =
          haupt ? "Fuer " + eigen.konto + " liegt kein Kennwort mehr vor. Bitte neu verbinden."
                : "Für " + eigen.konto + " liegt kein EWS-Kennwort mehr vor. Bitte neu verbinden.";
      bericht.unverbunden[eigen.konto] = {text, base::Grund::anmeldung};
      return std::unexpected(std::move(text));
    }
    schluessel.kennwort = std::move(**kennwort);
    if (eigen.weg == Postfachweg::eas)
      schluessel.eigen.server = TRY(tamrek_ews::endpunkt_vom_wirt(eigen.server));
    return schluessel;
  }

  Backend backend() const {
    if (eigen.weg == Postfachweg::graph) return anbieter.graph(eigen.konto);
    return anbieter.ews({eigen.konto, eigen.server, eigen.benutzer, kennwort}, eigen.konto);
  }
  base::Result<Backend> backend(const Verbindung& geteilt) const {
    if (geteilt.weg == Postfachweg::graph) return anbieter.graph(eigen.konto, geteilt.konto);
    if (eigen.weg == Postfachweg::graph)
      return std::unexpected(eigen.konto + " ist kein Exchange-Konto mehr.");
    return anbieter.ews({eigen.konto, geteilt.server, geteilt.benutzer, kennwort}, geteilt.konto);
  }
};

// Of a locked keychain or a missing password each mailbox tells itself, with the way out.
void beklagen(Anschluss& bericht, const std::string& konto, std::string klage) {
  const auto warum = bericht.unverbunden.find(konto);
  const auto grund = warum == bericht.unverbunden.end() ? base::Grund::sonst : warum->second.grund;
  if (grund == base::Grund::schluessel_gesperrt || grund == base::Grund::anmeldung)
    leistung::fehler(klage);
  else
    bericht.klagen.push_back(std::move(klage));
}

// A mailbox that the account of `schluessel` may open, too.
base::Result<void> geteiltes_anbinden(Api& kern, const Schluessel& schluessel, const Verbindung& geteilt,
                                      bool haupt) {
  if (geteilt.weg == Postfachweg::eas)
    return std::unexpected("Das freigegebene Postfach " + geteilt.konto +
                           " war über ActiveSync angebunden — bitte in den Einstellungen entfernen und neu "
                           "eintragen (läuft dann über EWS).");
  const auto scheitern = [&](const std::string& grund) {
    return std::unexpected("Freigegebenes Postfach " + geteilt.konto +
                           (haupt ? " nicht angebunden: " : " konnte nicht angebunden werden: ") + grund);
  };
  auto backend = schluessel.backend(geteilt);
  if (!backend) return scheitern(backend.error());
  if (auto an = kern.geteilt_anbinden(geteilt.konto, std::move(*backend)); !an)
    return scheitern(an.error().text());
  return {};
}

// One of the user's own accounts with the mailboxes shared with it, as far as they aren't attached yet.
base::Result<void> eigenes_anbinden(Api& kern, const Anbieter& anbieter, const Verbindung& eigen,
                                    Anschluss& bericht) {
  const bool haupt = kern.konto_id() == eigen.konto;
  const auto geteilte = tamrek_app::geteilte_verbindungen(*kern.datenverzeichnis(), eigen.konto);
  if (!geteilte) bericht.klagen.push_back("Freigegebene Postfächer nicht lesbar: " + geteilte.error().text());
  std::vector<Verbindung> offene = geteilte.value_or(std::vector<Verbindung>());
  std::erase_if(offene, [&](const Verbindung& jedes) { return kern.ist_angebunden(jedes.konto); });
  const bool fehlt = !kern.ist_angebunden(eigen.konto);
  if (!fehlt && offene.empty()) return {};
  const Schluessel schluessel = TRY(Schluessel::holen(anbieter, eigen, haupt, bericht));
  if (fehlt) {
    TRY(kern.geteilt_anbinden(eigen.konto, schluessel.backend()));
    if (eigen.weg == Postfachweg::eas) {
      TRY(kern.auf_ews_merken(eigen.konto, schluessel.eigen.server, eigen.benutzer));
      bericht.klagen.push_back(eigen.konto + ": " + umzug);
    }
  }
  for (const Verbindung& jedes : offene)
    if (auto an = geteiltes_anbinden(kern, schluessel, jedes, haupt); !an)
      bericht.klagen.push_back(std::move(an).error());
  return {};
}

}  // namespace

Anschluss uebrige_anschliessen(Api& kern, const Anbieter& anbieter, const std::string& ausser) {
  Anschluss bericht;
  if (!kern.datenverzeichnis()) return bericht;
  const auto eigene = tamrek_app::weitere_eigene_verbindungen(*kern.datenverzeichnis(), "");
  if (!eigene)
    bericht.klagen.push_back("Weitere Konten konnten nicht geladen werden: " + eigene.error().text());
  for (const Verbindung& eigen : eigene.value_or(std::vector<Verbindung>())) {
    if (eigen.konto == ausser) continue;
    if (auto an = eigenes_anbinden(kern, anbieter, eigen, bericht); !an)
      beklagen(bericht, eigen.konto,
               (kern.konto_id() == eigen.konto ? "" : "Ein weiteres Konto konnte nicht angebunden werden: ") +
                   an.error());
  }
  kern.unverbundene_nennen(bericht.unverbunden);
  return bericht;
}

// ---- at start

namespace {

// Puts the kernel of the remembered main account into `kern`.
Anschluss wiederherstellen(AppState& state, Api& kern) {
  const auto& datenverzeichnis = state.datenverzeichnis;
  Anschluss bericht;
  kern.postfaecher_setzen(nullptr);  // nobody hears of some mailboxes before all are there
  const auto gemerkt = tamrek_app::gemerkte_verbindung(datenverzeichnis);
  if (!gemerkt) bericht.klagen.push_back(gemerkt.error().text());
  const auto haupt = gemerkt.value_or(std::nullopt);

  const auto gebaut = tamrek_app::kern_tauschen(kern, datenverzeichnis, [&]() -> base::Result<Api> {
    if (!haupt) return Api::ohne_konto(datenverzeichnis);
    const auto schluessel = Schluessel::holen(*state.anbieter, *haupt, true, bericht);
    if (!schluessel) {
      beklagen(bericht, haupt->konto, schluessel.error());
      Api ohne = TRY(Api::ohne_konto(datenverzeichnis));
      ohne.unverbundene_nennen(bericht.unverbunden);
      return ohne;
    }
    Api neu = TRY(Api::mit_backend(datenverzeichnis, schluessel->backend(), haupt->konto, haupt->konto));
    if (haupt->weg == Postfachweg::eas) {
      TRY(neu.auf_ews_merken(haupt->konto, schluessel->eigen.server, haupt->benutzer));
      bericht.klagen.emplace_back(umzug);
    }
    return neu;
  });
  if (!gebaut) {
    // The user must know, too: what is saved now is gone at the end.
    bericht.klagen.push_back("Die Ablage unter " + datenverzeichnis.string() +
                             " liess sich nicht oeffnen: " + gebaut.error() +
                             " Es startet jetzt fluechtig weiter — was hier ankommt, ueberlebt das Fenster "
                             "nicht.");
    bericht.spaeter = true;
  }
  const bool ohne_haupt = haupt && kern.konto_id() != haupt->konto;
  Anschluss uebrige = uebrige_anschliessen(kern, *state.anbieter, ohne_haupt ? haupt->konto : "");
  std::ranges::move(uebrige.klagen, std::back_inserter(bericht.klagen));
  bericht.spaeter |= uebrige.spaeter;
  kern.postfaecher_setzen(state.postfaecher);
  kern.bekanntgeben();
  return bericht;
}

// The read views had to do without the store when it could not be opened. Answers whether one has it only
// now.
bool leser_erneuern(AppState& state) {
  bool neues = false;
  for (const auto& jeder : {state.leser, state.ansicht, state.zweitleser}) {
    const auto leser = jeder->lock_trotzdem();
    if (leser->store().auf_platte()) continue;
    auto neu = tamrek_app::Leser::oeffnen(state.datenverzeichnis);
    if (!neu) continue;
    *leser = std::move(*neu);
    neues = true;
  }
  return neues;
}

// The secrets of accounts that a kill kept from being removed altogether. Only at the start, before anybody
// else gets the kernel: the user may be connecting one of them again.
void entfernte_vergessen(const AppState& state, Api& kern) {
  for (const std::string& jedes : entfernte_konten(kern.store()).value_or(std::vector<std::string>()))
    if (const auto weg = state.anmeldedienst->speicher.loeschen(jedes); !weg)
      leistung::fehler(weg.error().text());
}

// What isn't in their own database: opened attachments, and what the assistant knows.
mitarbeiter::Result<void> entfernte_spuren_tilgen(AppState& state) {
  const auto konten = TRY(entfernte_konten(TRY(sperren(*state.leser, "leser"))->store()));
  if (konten.empty()) return {};
  for (const std::string& jedes : konten) anhaenge_vergessen(state.datenverzeichnis, jedes);
  auto speicher = TRY(mitarbeiter::Speicher::oeffnen(state.datenverzeichnis));
  for (const std::string& jedes : konten) TRY(mitarbeiter::postfach_vergessen(speicher, jedes, now_ms()));
  state.neuigkeiten->melden(Neuigkeit::mitarbeiter);
  return {};
}

// False: an exception got in the way. It must not leave the lock, or everybody would be refused the kernel
// from then on; the next try makes it anew.
bool unversehrt_erneuern(AppState& state, Api& kern) {
  const bool fertig = base::guarded("Konten", [&] { kern_erneuern(state, kern); });
  if (!fertig) state.konten->unvollstaendig = true;
  return fertig;
}

void fehlendes_anbinden(AppState& state) {
  const auto kennwoerter = kennwoerter_bereitlegen(state);
  const auto kern = state.kern->lock_trotzdem();
  unversehrt_erneuern(state, *kern);
}

// Looks every now and then whether something is missing that comes by itself. While the keychain is closed,
// each try asks for its password, and comes ever later. Whoever has opened it waits for his mail.
void nachholen(AppState& state) {
  constexpr std::chrono::milliseconds takt = 1min, hoechstens = 30min;
  auto ruhe = takt, gewartet = 0min + 0ms;
  while (pause(state, takt)) {
    gewartet += takt;
    // The disk has room again: that is what the kernel may have waited for, too.
    const bool sofort = leser_erneuern(state);
    if (sofort) ++*state.sync_stand;
    const bool verschlossen = schluesselbund_fehlt(state);
    if (!sofort && !state.konten->unvollstaendig) ruhe = takt;
    if (!sofort && !state.konten->unvollstaendig && !verschlossen) continue;
    const bool offen = state.anmeldedienst->speicher.offen();
    if (sofort || (state.konten->unvollstaendig && (offen || gewartet >= ruhe))) {
      fehlendes_anbinden(state);
      ruhe = std::min(2 * ruhe, hoechstens);
      gewartet = 0ms;
    }
    if (!verschlossen || !offen) continue;
    // Or the notice of it would stand until the next sync.
    (void)abgleichen(state);
    zubehoer_abgleichen(state);
    ++*state.sync_stand;
  }
}

}  // namespace

Result<tamrek_app::SyncResultDto> von_hand_abgleichen(AppState& state) {
  tamrek_auth::schluesselbund::wieder_fragen();
  if (state.konten->unvollstaendig) fehlendes_anbinden(state);
  return abgleichen(state);
}

void anschluss_melden(AppState& state, const Anschluss& bericht) {
  std::optional<std::string> text;
  if (!bericht.klagen.empty()) text = base::join(bericht.klagen, "\n");
  state.hinweise->setzen(Hinweisquelle::start, std::move(text));
}

std::shared_ptr<void> kennwoerter_bereitlegen(const AppState& state, std::vector<std::string> konten) {
  const auto eigene = tamrek_app::weitere_eigene_verbindungen(state.datenverzeichnis, "");
  for (const Verbindung& jede : eigene.value_or(std::vector<Verbindung>()))
    if (jede.weg != Postfachweg::graph) konten.push_back(jede.konto);
  return state.anbieter->kennwoerter_bereitlegen(konten);
}

void kern_erneuern(AppState& state, Api& kern) {
  const Anschluss bericht = wiederherstellen(state, kern);
  for (const std::string& klage : bericht.klagen) leistung::fehler(klage);
  anschluss_melden(state, bericht);
  state.konten->unvollstaendig = bericht.spaeter;
  waechter_starten(state);
  postausgang_im_hintergrund(state);  // what was written while a mailbox was missing
  ++*state.sync_stand;
}

void entfernte_loeschen(AppState& state) {
  // The assistant's next request must not send what it knows of them. And once they are deleted nobody could
  // tell which there were.
  state.pool->keep("Entfernte Postfächer", [&state, vergessen = entfernte_spuren_tilgen(state)] {
    ++state.konten->loeschende;
    const base::AtEnd fertig([&] { --state.konten->loeschende; });
    const auto weg = [&]() -> Result<void> {
      if (!vergessen) return std::unexpected(vergessen.error().text());
      TRY(Api::abgemeldete_loeschen(kern_schrittweise(state)));
      return {};
    }();
    if (weg) return;
    leistung::fehler(weg.error().text());
    state.hinweise->setzen(
        Hinweisquelle::konto,
        "Ein entferntes Postfach ließ sich noch nicht ganz von diesem Rechner löschen. Beim "
        "nächsten Start geht es weiter. " +
            weg.error());
  });
}

base::Result<base::Sperre<tamrek_app::Api>::Griff, base::SperreFehler> kern_abwarten(AppState& state) {
  const auto beginn = std::chrono::steady_clock::now();
  while (true) {
    auto kern = state.kern->try_lock();
    if (kern || kern.error() == base::SperreFehler::beschaedigt) return kern;
    const bool lange = std::chrono::steady_clock::now() - beginn > 3s;
    if (lange && state.abgleich->fortschritt.lock_trotzdem()->laeuft) return kern;
    base::rest(20ms);
  }
}

void kern_oeffnen(AppState& state) {
  const auto gesperrt = std::make_shared<std::counting_semaphore<>>(0);
  state.pool->keep("Konten", [&state, gesperrt, erstmals = true]() mutable {
    if (state.anderswo) {
      state.hinweise->setzen(Hinweisquelle::start, state.konten->anderes_haengt ? haengt : anderswo);
      state.kern->lock_trotzdem()->bekanntgeben();
      gesperrt->release();
      while (!alleinrecht_nehmen(state.datenverzeichnis))
        if (!pause(state, 2s)) return;
      state.anderswo = false;
      // The other program may have put sound files in the place of damaged ones.
      tamrek_store::Datenbank::austauschen([] {});
    }
    for (bool fertig = false; !fertig;) {
      {
        const auto kern = state.kern->lock_trotzdem();
        gesperrt->release();
        fertig = unversehrt_erneuern(state, *kern);
        if (std::exchange(erstmals, false)) entfernte_vergessen(state, *kern);
      }
      if (!fertig && !pause(state, 10s)) return;
    }
    leser_erneuern(state);
    entfernte_loeschen(state);
    nachholen(state);
  });
  gesperrt->acquire();
}

}  // namespace tamrek
