#include "shell/abgleich/abgleichtakt.h"

#include <atomic>
#include <future>
#include <set>

#include "app/api.h"
#include "app/dto/mail.h"
#include "app/je_server.h"
#include "app/konto.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "app/postfaecher.h"
#include "base/at_end.h"
#include "base/leistung.h"
#include "base/shutdown.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/abgleich/abgleichstand.h"
#include "shell/abgleich/postausgang.h"
#include "shell/rahmen/hilfen.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/sperren.h"

namespace tamrek {

using namespace std::chrono_literals;
using tamrek_app::Api;
using tamrek_app::SyncResultDto;
using Uhr = std::chrono::steady_clock;
using std::chrono::milliseconds;

namespace {

// Pages hear of a sync at most so often: each of them wakes up for it. One that finds nothing is over by
// then.
constexpr milliseconds meldeabstand{500};

// What a page shows of a sync apart from new mail: what went wrong, and the folders with their numbers.
std::string bild(AppState& state, const tamrek_app::Result<SyncResultDto>& ergebnis) {
  std::string text =
      ergebnis ? base::to_json(ergebnis->teilFehler) + "\n" + std::to_string(ergebnis->haengtImPostausgang)
               : ergebnis.error().text();
  for (const std::string& konto : state.postfaecher->konten())
    if (const auto ordner = folders(*state.leser->lock_trotzdem(), konto)) text += base::to_json(*ordner);
  return text;
}

// The mailboxes whose sync isn't over yet.
using Offene = base::Sperre<std::set<std::string>>;

constexpr milliseconds erste{4000};  // pause before a slow server is asked whether it is there

// A silent server costs a sync minutes. The user needn't wait for that to hear of it.
void stille_melden(AppState& state, const std::shared_ptr<Offene>& offene, int64_t seit) {
  state.pool->post([&state, offene, seit] {
    if (!pause(state, erste)) return;
    const std::set<std::string> langsame = *offene->lock_trotzdem();
    for (const std::string& konto : langsame)
      state.pool->post([&state, offene, seit, konto] {
        bool stumm = false;
        for (milliseconds ruhe = erste;; ruhe *= 2) {
          const auto postfach = state.postfaecher->oeffnen(konto);
          const auto server = postfach ? postfach->backend().value_or(nullptr) : nullptr;
          const bool antwortet = !server || server->erreichbar();
          {
            const auto noch = offene->lock_trotzdem();  // what the sync itself says comes after this
            if (!noch->contains(konto)) return;
            if (antwortet == stumm)
              lage_melden(state, konto, Bereich::post,
                          antwortet ? std::vector<base::Klage>()
                                    : std::vector{base::Klage{"Der Server antwortet nicht.",
                                                              base::Grund::unerreichbar}},
                          seit);
            stumm = !antwortet;
          }
          if (!pause(state, ruhe)) return;
        }
      });
  });
}

// Of those that had no sync of their own: they lie on a server that had just failed, or aren't connected.
void uebrige_melden(AppState& state, const tamrek_app::Result<SyncResultDto>& ergebnis,
                    const std::set<std::string>& gemeldete, int64_t seit) {
  std::vector<tamrek_app::TeilfehlerDto> fehler;
  if (ergebnis) {
    fehler = ergebnis->weitereFehler;
    if (ergebnis->teilFehler) fehler.push_back(*ergebnis->teilFehler);
  } else if (const auto haupt = tamrek_app::hauptkonto(state.leser->lock_trotzdem()->store())) {
    fehler.push_back({haupt->value_or(""), base::Klage::von(ergebnis.error())});
  }
  for (tamrek_app::TeilfehlerDto& jeder : fehler)
    if (!gemeldete.contains(jeder.konto))
      lage_melden(state, jeder.konto, Bereich::post, {std::move(jeder.klage)}, seit);
}

}  // namespace

Result<SyncResultDto> abgleichen(AppState& state) {
  if (state.anderswo)
    return std::unexpected("QXV Vemra läuft bereits in einem anderen Fenster; abgeglichen wird dort.");
  if (!TRY(sperren(*state.kern))->datenverzeichnis())
    return std::unexpected(
        "Auf diesem Rechner lässt sich gerade nichts speichern, deshalb wird nichts abgeglichen.");
  const auto konten = state.postfaecher->konten();
  const int64_t seit = laufzeit_ms();
  const auto offene = std::make_shared<Offene>(std::set(konten.begin(), konten.end()));
  base::Sperre<std::set<std::string>> gemeldete;
  stille_melden(state, offene, seit);
  const leistung::Messung messung("abgleich", 50);
  const auto beginn = Uhr::now();
  auto gemeldet = beginn;
  std::atomic<size_t> fertige = 0;
  const auto melden = [&](const tamrek_app::FortschrittDto& stand) {
    *state.abgleich->fortschritt.lock_trotzdem() = stand;
    if (Uhr::now() - gemeldet < meldeabstand) return;
    gemeldet = Uhr::now();
    state.neuigkeiten->melden(Neuigkeit::abgleich);
  };
  // What one server had is shown, and the time until the next sync runs, while another one is silent.
  const auto fertig = [&](const std::string& konto, const tamrek_app::Result<SyncResultDto>& postfach) {
    offene->lock_trotzdem()->erase(konto);
    gemeldete.lock_trotzdem()->insert(konto);
    std::vector<base::Klage> klagen;
    if (!postfach)
      klagen.push_back(base::Klage::von(postfach.error()));
    else if (postfach->teilFehler)
      klagen.push_back(postfach->teilFehler->klage);
    if (klagen.empty()) state.hinweise->setzen(Hinweisquelle::entzug, std::nullopt, konto);
    lage_melden(state, konto, Bereich::post, std::move(klagen), seit);
    if (!postfach) return;
    nachlesen(state, konto, postfach->nachzulesen);
    ++fertige;
    state.abgleich->zuletzt = laufzeit_ms();
    if (konten.size() > 1 && (postfach->upserted || postfach->deleted)) ++*state.sync_stand;
  };
  const auto ergebnis = [&] {
    const base::AtEnd vorbei([&] {
      state.abgleich->fortschritt.lock_trotzdem()->laeuft = false;
      offene->lock_trotzdem()->clear();
    });
    return Api::abgleichen(kern_schrittweise(state), melden, now_ms(), fertig);
  }();
  uebrige_melden(state, ergebnis, *gemeldete.lock_trotzdem(), seit);
  if (!fertige) state.abgleich->zuletzt = laufzeit_ms();
  if (gemeldet != beginn) state.neuigkeiten->melden(Neuigkeit::abgleich);
  messung.ende(ergebnis ? std::to_string(ergebnis->upserted) + " neu, " + std::to_string(ergebnis->deleted) +
                              " weg"
                        : "gescheitert");
  if (!ergebnis) leistung::fehler(ergebnis.error().text());
  *state.abgleich->bild.lock_trotzdem() = bild(state, ergebnis);
  postausgang_melden(state);
  return ergebnis;
}

tamrek_app::Result<tamrek_app::ZubehoerDto> zubehoer_abgleichen(AppState& state, const std::string& konto) {
  const int64_t seit = laufzeit_ms();
  auto geholt = [&]() -> tamrek_app::Result<tamrek_app::ZubehoerDto> {
    auto postfach = TRY(state.postfaecher->oeffnen(konto));
    const base::AtEnd danach([&] { mitteilung_zeigen(state, postfach); });
    return postfach.sync_zubehoer(now_ms());
  }();
  if (geholt)
    lage_melden(state, konto, Bereich::zubehoer, geholt->klagen, seit);
  else if (!geholt.error().fehlt())  // it isn't attached right now, or was removed meanwhile
    lage_melden(state, konto, Bereich::zubehoer, {base::Klage::von(geholt.error())}, seit);
  return geholt;
}

std::vector<Abgleichbericht::Zubehoer> zubehoer_abgleichen(AppState& state) {
  using Geholt = tamrek_app::Result<tamrek_app::ZubehoerDto>;
  auto leser = tamrek_app::Leser::oeffnen(state.datenverzeichnis);
  if (!leser) return {};
  const auto konten = state.postfaecher->konten();
  auto geholt = tamrek_app::je_server(
      leser->store(), konten, [&](size_t i) { return zubehoer_abgleichen(state, konten[i]); },
      [](size_t, const Geholt& eines) { return eines && eines->verstummt; });
  std::vector<Abgleichbericht::Zubehoer> alle;
  for (size_t i = 0; geholt && i < konten.size(); ++i)
    if (const auto& eines = (*geholt)[i]) alle.push_back({konten[i], eines->kalenderDa});
  return alle;
}

namespace {

// Grows only while the computer sleeps.
milliseconds geschlafen() {
  return milliseconds(laufzeit_ms()) - duration_cast<milliseconds>(Uhr::now().time_since_epoch());
}

}  // namespace

void abgleichtakt_starten(AppState& state, milliseconds abstand) {
  state.abgleich->zuletzt = laufzeit_ms();
  state.pool->keep("Abgleich", [&state, abstand] {
    auto schlaf = geschlafen();
    bool alles = false;
    for (uint64_t lauf = 1;;) {
      // A sync that the user asks for in between puts this one off. Waiting ends late when the computer
      // sleeps meanwhile, so it is done in pieces.
      const int64_t jetzt = laufzeit_ms();
      const milliseconds offen = milliseconds(state.abgleich->zuletzt - jetzt) + abstand;
      if (offen.count() > 0) {
        if (!base::rest(std::min<milliseconds>(offen, 15s / state.zeitraffer))) return;
        continue;
      }
      if (state.postfaecher->konten().empty() || state.anderswo) {
        state.abgleich->zuletzt = jetzt;
        continue;
      }
      state.abgleich->zuletzt = jetzt;
      const std::string vorher = *state.abgleich->bild.lock_trotzdem();
      alles |= lauf % 3 == 0 || geschlafen() - schlaf > abstand;
      // At the same time: the mail of one server may be late.
      std::future<std::vector<Abgleichbericht::Zubehoer>> zubehoer;
      if (alles) zubehoer = state.pool->run([&state] { return zubehoer_abgleichen(state); });
      auto ergebnis = abgleichen(state);
      if (base::shutdown_token().stop_requested()) return;
      bool neues = !ergebnis || ergebnis->upserted || ergebnis->deleted || ergebnis->versandt;
      neues |= vorher != *state.abgleich->bild.lock_trotzdem();
      Abgleichbericht bericht{.nummer = lauf++};
      if (ergebnis)
        bericht.ergebnis = std::move(*ergebnis);
      else
        bericht.fehler = base::Klage::von(ergebnis.error());
      if (alles) {
        bericht.zubehoer = zubehoer.get();
        alles = !bericht.ergebnis;  // a computer that wakes up may have no network yet
        schlaf = geschlafen();
      }
      neues |= !bericht.zubehoer.empty();
      *state.abgleich->bericht.lock_trotzdem() = std::move(bericht);
      // All that is shown would load again.
      if (neues) ++*state.sync_stand;
    }
  });
}

}  // namespace tamrek
