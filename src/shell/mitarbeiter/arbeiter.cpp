#include "shell/mitarbeiter/arbeiter.h"

#include <fcntl.h>
#include <sys/file.h>

#include <charconv>
#include <memory>

#include "base/leistung.h"
#include "base/shutdown.h"
#include "base/systemfehler.h"
#include "base/zeit.h"
#include "mitarbeiter/klingel.h"
#include "mitarbeiter/vergessen.h"
#include "shell/mitarbeiter/scheitern.h"
#include "shell/mitarbeiter/schritt.h"
#include "shell/mitarbeiter/stand.h"
#include "shell/modell/modell.h"
#include "shell/rahmen/hintergrund.h"

namespace tamrek::mitarbeiter {

using namespace std::chrono_literals;

namespace {

// Commands ring. Nobody tells when a job's pause is over, when the model is free or what another process
// wrote.
constexpr auto pause_mit_arbeit = 2'000ms, pause_ohne_arbeit = 30'000ms;
constexpr int64_t aufnahme_alle_ms = 30'000, pause_nach_fehler_ms = 30'000;

Result<Speicher> oeffnen(AppState& state) {
  Speicher speicher = TRY(Speicher::oeffnen(state.datenverzeichnis));
  speicher.db().on_change([&state] { state.neuigkeiten->melden(Neuigkeit::mitarbeiter); });
  return speicher;
}

// One step of a job. A defect ends the job that met it, not the program.
Result<void> gehen(AppState& state, Speicher& speicher, Arbeit arbeit, const std::stop_token& stop) {
  const int64_t id = arbeit.id;
  const bool nebenher = arbeit.nebenher();
  const auto getan = [&]() -> Result<void> {
    try {
      return schritt(state, speicher, std::move(arbeit), stop);
    } catch (const std::exception& defekt) {
      leistung::fehler("Auftrag " + std::to_string(id) + " des Assistenten: " + defekt.what());
      return std::unexpected(
          std::string("Das ist unerwartet abgebrochen. Bitte stelle den Auftrag noch einmal."));
    }
  }();
  // The next start tells the user that it was interrupted.
  if (getan || base::shutdown_token().stop_requested()) return {};
  if (TRY(gescheitert(speicher, id, getan.error().text())) && nebenher)
    TRY(speicher.nebenarbeit_ruht_bis(now_ms() + pause_nach_fehler_ms / state.zeitraffer));
  return {};
}

// Hands out the jobs. Each step has a thread and a connection of its own, so that nothing slow holds up the
// rest.
class Arbeiter {
public:
  Arbeiter(AppState& state, Speicher speicher) : state_(state), speicher_(std::move(speicher)) {}

  void arbeiten() {
    while (!base::shutdown_token().stop_requested()) {
      const auto getan = takt();
      if (!getan) {
        (void)speicher_.setzen("status", "Mitarbeiter: " + getan.error().text());
        letzte_aufnahme_ = laufzeit_ms();
      } else if (std::exchange(gestoert_, false) && !*getan) {
        (void)speicher_.setzen("status", "Bereit");
      }
      gestoert_ = !getan;
      if (!getan || !*getan)
        state_.mitarbeiter->warten(
            (speicher_.spaeter_etwas().value_or(true) ? pause_mit_arbeit : pause_ohne_arbeit) /
            state_.zeitraffer);
    }
  }

private:
  // Answers whether there was a job.
  Result<bool> takt() {
    if (!angelaufen_) {  // until then nobody knows what may still be done
      TRY(speicher_.wiederanlauf(now_ms()));
      angelaufen_ = true;
    }
    const Einstellungen einstellungen = TRY(speicher_.einstellungen());
    if (einstellungen.aktiv &&
        (!letzte_aufnahme_ || laufzeit_ms() - *letzte_aufnahme_ >= aufnahme_alle_ms / state_.zeitraffer))
      TRY(neues_aufnehmen(einstellungen, now_ms()));

    TRY(speicher_.hintergrund_einteilen(now_ms()));
    // Work on the side leaves the model to the user.
    Belegung belegung = state_.mitarbeiter->belegung(modell_stockt(state_));
    belegung.nebenher = belegung.nebenher || modell_vergeben(state_);
    if (!TRY(speicher_.naechster(belegung))) {
      TRY(erledigtes_leeren(speicher_));
      // Where a deletion could not finish, the file was in use.
      if (!belegung.nebenher && laufzeit_ms() >= tilgen_ab_ && !spuren_tilgen(speicher_))
        tilgen_ab_ = laufzeit_ms() + pause_nach_fehler_ms / state_.zeitraffer;
      return false;
    }
    Speicher eigener = TRY(oeffnen(state_));
    auto arbeit = TRY(nehmen(belegung));
    if (!arbeit) return true;  // stopped just now
    Klingel::Schritt platz(*state_.mitarbeiter, *arbeit);
    state_.pool->post(
        "Mitarbeiter-Schritt", [&state = state_, platz = std::move(platz), speicher = std::move(eigener),
                                arbeit = std::move(*arbeit)]() mutable {
          if (const auto getan = gehen(state, speicher, std::move(arbeit), platz.stop()); !getan)
            leistung::fehler("Mitarbeiter: " + getan.error().text());
        });
    return true;
  }

  // Taken before it begins: the next look would find it once more, and news would still join it.
  Result<std::optional<Arbeit>> nehmen(const Belegung& belegung) {
    return speicher_.db().transaction([&]() -> Result<std::optional<Arbeit>> {
      auto arbeit = TRY(speicher_.naechster(belegung));
      if (arbeit) TRY(speicher_.beginnen(arbeit->id));
      return arbeit;
    });
  }

  Result<void> neues_aufnehmen(const Einstellungen& einstellungen, int64_t jetzt) {
    // What comes of a change that the assistant makes just now would look like news.
    if (state_.mitarbeiter->aendert()) return {};
    TRY(speicher_.ereignisse(state_.datenverzeichnis, zeit_der_post(state_)));
    letzte_aufnahme_ = laufzeit_ms();
    const auto gemerkt = TRY(speicher_.meta("proaktiv"));
    int64_t letzter = jetzt;
    if (gemerkt) std::from_chars(gemerkt->data(), gemerkt->data() + gemerkt->size(), letzter);
    if (!gemerkt) TRY(speicher_.setzen("proaktiv", std::to_string(jetzt)));
    if (letzter > jetzt) return speicher_.setzen("proaktiv", std::to_string(jetzt));  // the clock was set
    if (!einstellungen.proaktiv || jetzt - letzter < tamrek_core::zeit::tag_ms) return {};
    // The last one may still wait for its turn.
    if (TRY(speicher_.db().one<bool>("SELECT EXISTS(SELECT 1 FROM arbeit WHERE art='impuls' AND status IN "
                                     "('wartet','budget','pausiert'))")))
      return {};
    return speicher_.db().transaction([&]() -> Result<void> {
      TRY(speicher_.auftrag(
          allgemein, Auftragsart::impuls,
          {.anlass = "Prüfe kurz offene Aufgaben und anstehende Termine. Wenn sinnvoll, mache einen "
                     "konkreten Vorschlag und frage nach einem passenden Arbeitsauftrag. Keine neue "
                     "Aufgabe ohne Nutzerregel erstellen. Keine Meldung, wenn nichts Sinnvolles "
                     "ansteht."},
          jetzt));
      return speicher_.setzen("proaktiv", std::to_string(jetzt));
    });
  }

  AppState& state_;
  Speicher speicher_;
  bool angelaufen_ = false, gestoert_ = false;
  // By the clock that nobody can set.
  std::optional<int64_t> letzte_aufnahme_;
  int64_t tilgen_ab_ = 0;
};

void laufen(AppState& state) {
  // The lock belongs to the open file, so it ends with the process, however that ends.
  int datei = -1;
  while ((datei = ::open((state.datenverzeichnis / "mitarbeiter.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC,
                         0666)) < 0) {
    leistung::fehler(std::string("Mitarbeiter-Sperre: ") + base::systemfehler());
    if (!pause(state, 60s)) return;  // the disk may be full
  }
  const std::unique_ptr<const int, void (*)(const int*)> schliessen(&datei,
                                                                    [](const int* d) { ::close(*d); });
  while (::flock(datei, LOCK_EX | LOCK_NB) != 0)
    if (!pause(state, 2s)) return;
  // The lock is for the steps, too, and after a defect some may still run.
  const auto ausklingen = [&state](const int*) { state.mitarbeiter->ausklingen(); };
  ausklingen(nullptr);
  const std::unique_ptr<const int, decltype(ausklingen)> vor_dem_schliessen(&datei, ausklingen);
  auto speicher = oeffnen(state);
  for (bool geklagt = false; !speicher; speicher = oeffnen(state)) {  // others may be busy with it
    if (!std::exchange(geklagt, true)) leistung::fehler("Mitarbeiter: " + speicher.error().text());
    if (!pause(state, 2s)) return;
  }
  Arbeiter(state, std::move(*speicher)).arbeiten();
}

}  // namespace

void starten(AppState& state) {
  state.pool->keep("Mitarbeiter", [&state] { laufen(state); });
}

}  // namespace tamrek::mitarbeiter
