#include "shell/mitarbeiter/arbeiter.h"

#include <fcntl.h>
#include <sys/file.h>

#include <charconv>
#include <cstring>
#include <memory>

#include "base/leistung.h"
#include "base/shutdown.h"
#include "base/zeit.h"
#include "mitarbeiter/aufbewahrung.h"
#include "shell/hintergrund.h"
#include "shell/mitarbeiter/schritt.h"

namespace tamrek::mitarbeiter {

using namespace std::chrono_literals;

void Klingel::laeuten() {
  const std::lock_guard sperre(mutex_);
  geklingelt_worden_ = true;
  if (nebenher_) schritt_.request_stop();
  geklingelt_.notify_all();
}
void Klingel::anhalten(int64_t gespraech) {
  const std::lock_guard sperre(mutex_);
  if (gespraech_ == gespraech) schritt_.request_stop();
}
bool Klingel::warten(std::chrono::milliseconds hoechstens) {
  std::unique_lock sperre(mutex_);
  geklingelt_.wait_for(sperre, base::shutdown_token(), hoechstens, [&] { return geklingelt_worden_; });
  return std::exchange(geklingelt_worden_, false);
}
std::stop_token Klingel::schritt_beginnt(int64_t gespraech, bool nebenher) {
  const std::lock_guard sperre(mutex_);
  gespraech_ = gespraech;
  nebenher_ = nebenher;
  schritt_ = std::stop_source();
  return schritt_.get_token();
}

namespace {

constexpr int64_t tag_ms = 86'400'000, aufnahme_alle_ms = 30'000, pause_nach_fehler_ms = 30'000;

class Arbeiter {
public:
  Arbeiter(AppState& state, Speicher speicher) : state_(state), speicher_(std::move(speicher)) {}

  void arbeiten() {
    while (!base::shutdown_token().stop_requested()) {
      const int64_t jetzt = now_ms();
      const auto getan = takt(jetzt);
      if (!getan) {
        (void)speicher_.setzen("status", "Mitarbeiter: " + getan.error().text());
        letzte_aufnahme_ = jetzt;
      } else if (std::exchange(gestoert_, false) && !*getan) {
        (void)speicher_.setzen("status", "Bereit");
      }
      gestoert_ = !getan;
      // A job goes on at once; without one there is time. Whoever rings wants something now.
      if (getan && *getan) continue;
      if (state_.mitarbeiter->warten(2'000ms / state_.zeitraffer)) nicht_vor_ = 0;
    }
  }

private:
  // Answers whether there was a job.
  Ergebnis<bool> takt(int64_t jetzt) {
    speicher_.gespraech = 1;
    if (!angelaufen_) {  // until then nobody knows what may still be done
      TRY(speicher_.wiederanlauf(jetzt));
      angelaufen_ = true;
    }
    const Einstellungen einstellungen = TRY(speicher_.einstellungen());
    if (einstellungen.aktiv && jetzt - letzte_aufnahme_ >= aufnahme_alle_ms / state_.zeitraffer)
      TRY(neues_aufnehmen(einstellungen, jetzt));
    if (jetzt < nicht_vor_) return false;
    auto arbeit = TRY(speicher_.naechster());
    if (!arbeit) {
      // Where a deletion could not finish, the file was in use.
      if (!spuren_tilgen(speicher_)) nicht_vor_ = jetzt + pause_nach_fehler_ms / state_.zeitraffer;
      return false;
    }
    // Work on the side leaves the model to the user. His own question doesn't wait for the assessment of the
    // message that he has just opened.
    const bool nebenher = arbeit->art != "chat" && arbeit->art != "freigabe";
    if (nebenher && state_.modellarbeiten > 0) return false;
    TRY(speicher_.gespraech_waehlen(arbeit->inhalt["gespraech"].int64().value_or(1)));

    const int64_t id = arbeit->id;
    const auto getan = gehen(std::move(*arbeit), nebenher);
    if (getan) return true;
    // The next start tells the user that it was interrupted.
    if (base::shutdown_token().stop_requested()) return false;
    const std::string& grund = getan.error().text();
    TRY(speicher_.status(id, "fehler"));
    TRY(speicher_.nachricht("assistent", "Auftrag " + std::to_string(id) + ": " + grund, now_ms()));
    TRY(speicher_.setzen("status", grund));
    // The user's next question may have been waiting behind this one, and nobody rings for it again.
    if (nebenher) nicht_vor_ = now_ms() + pause_nach_fehler_ms / state_.zeitraffer;
    return true;
  }

  // A defect ends the job that met it, not the program.
  Ergebnis<void> gehen(Arbeit arbeit, bool nebenher) {
    try {
      return schritt(state_, speicher_, std::move(arbeit),
                     state_.mitarbeiter->schritt_beginnt(speicher_.gespraech, nebenher));
    } catch (const std::exception& defekt) {
      return std::unexpected(std::string("Unerwarteter Fehler: ") + defekt.what());
    }
  }

  Ergebnis<void> neues_aufnehmen(const Einstellungen& einstellungen, int64_t jetzt) {
    TRY(speicher_.ereignisse(state_.datenverzeichnis, jetzt));
    letzte_aufnahme_ = jetzt;
    TRY(speicher_.db().run(
        "UPDATE arbeit SET status='wartet' WHERE status='budget' AND "
        "CASE WHEN json_valid(inhalt) THEN coalesce(json_extract(inhalt,'$.budgetTag'),0) ELSE 0 END<?",
        jetzt / tag_ms));

    const auto gemerkt = TRY(speicher_.meta("proaktiv"));
    int64_t letzter = jetzt;
    if (gemerkt) std::from_chars(gemerkt->data(), gemerkt->data() + gemerkt->size(), letzter);
    if (!gemerkt) TRY(speicher_.setzen("proaktiv", std::to_string(jetzt)));
    if (!einstellungen.proaktiv || jetzt - letzter < tag_ms) return {};
    return speicher_.db().transaction([&]() -> Ergebnis<void> {
      TRY(speicher_.auftrag(
          "impuls",
          Json::object({{"anlass",
                         "Prüfe kurz offene Aufgaben und anstehende Termine. Wenn sinnvoll, mache einen "
                         "konkreten Vorschlag und frage nach einem passenden Arbeitsauftrag. Keine neue "
                         "Aufgabe ohne Nutzerregel erstellen. Keine Meldung, wenn nichts Sinnvolles "
                         "ansteht."}}),
          jetzt));
      return speicher_.setzen("proaktiv", std::to_string(jetzt));
    });
  }

  AppState& state_;
  Speicher speicher_;
  bool angelaufen_ = false, gestoert_ = false;
  int64_t letzte_aufnahme_ = 0, nicht_vor_ = 0;
};

void laufen(AppState& state) {
  // The lock belongs to the open file, so it ends with the process, however that ends.
  const int datei =
      ::open((state.datenverzeichnis / "mitarbeiter.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
  if (datei < 0) return leistung::fehler(std::string("Mitarbeiter-Sperre: ") + std::strerror(errno));
  const std::unique_ptr<const int, void (*)(const int*)> schliessen(&datei,
                                                                    [](const int* d) { ::close(*d); });
  while (::flock(datei, LOCK_EX | LOCK_NB) != 0)
    if (!pause(state, 2s)) return;
  auto speicher = Speicher::oeffnen(state.datenverzeichnis);
  if (!speicher) return leistung::fehler("Mitarbeiter: " + speicher.error().text());
  speicher->db().on_change([&state] { state.neuigkeiten->melden(Neuigkeit::mitarbeiter); });
  Arbeiter(state, std::move(*speicher)).arbeiten();
}

}  // namespace

void starten(AppState& state) {
  state.pool->keep("Mitarbeiter", [&state] { laufen(state); });
}

}  // namespace tamrek::mitarbeiter
