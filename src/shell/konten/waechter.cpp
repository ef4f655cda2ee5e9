#include "shell/konten/waechter.h"

#include <algorithm>

#include "app/api.h"
#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/einstellungen.h"
#include "app/leser/mail.h"
#include "app/verbindungen.h"
#include "base/leistung.h"
#include "base/zeit.h"
#include "shell/konten/freigaben.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "store/umzug.h"

namespace tamrek {

using namespace std::chrono_literals;
using tamrek_app::Leser;
using tamrek_app::Verbindung;
using tamrek_core::Postfachweg;

namespace {

constexpr uint32_t neueste = 25;

// At most one notification for everything that came since these were the newest messages.
void neue_post_melden(AppState& state, Leser& leser, const std::string& konto, const std::string& eingang,
                      const std::vector<tamrek_app::MessageDto>& bisher) {
  if (!meldungen_fuer(leser, konto).value_or(true)) return;
  auto neue = messages(leser, konto, eingang, neueste);
  if (!neue) return;
  // Servers tell the time of receipt in seconds, so a new message may be as old as a known one.
  const int64_t seit = bisher.empty() ? 0 : bisher.front().receivedAt;
  std::erase_if(*neue, [&](const tamrek_app::MessageDto& mail) {
    return mail.receivedAt < seit || mail.isRead ||
           std::ranges::count(bisher, mail.id, &tamrek_app::MessageDto::id) ||
           nur_umgezogen(leser.store(), konto, mail.id).value_or(false);
  });
  if (neue->empty()) return;
  std::string text = neue->front().subject;
  if (neue->size() > 1) text += " · und " + std::to_string(neue->size() - 1) + " weitere";
  state.plattform->melden(neue->front().fromLabel, text);
}

// Brings the named folders up to date, leaves those that failed and answers how much is new in the inbox.
uint64_t abgleichen(AppState& state, const std::string& konto, const std::string& eingang,
                    std::vector<std::string>& ordner) {
  const leistung::Messung messung("neue-post", 50);
  const size_t gemeldet = ordner.size();
  uint64_t neue = 0;
  std::erase_if(ordner, [&](const std::string& jeder) {
    const auto geholt = tamrek_app::Api::ordner_abgleichen(kern_schrittweise(state, "kern (neue Post)"),
                                                           konto, jeder, now_ms());
    if (geholt && jeder == eingang) neue += *geholt;
    return geholt.has_value();
  });
  messung.ende(std::to_string(gemeldet) + " Ordner, " + std::to_string(neue) + " neu");
  return neue;
}

// The watcher of one mailbox.
class Waechter {
public:
  Waechter(AppState& state, std::string konto, std::unique_ptr<tamrek_core::Backend> backend,
           std::stop_token stop)
      : state_(state), konto_(std::move(konto)), backend_(std::move(backend)), stop_(std::move(stop)) {}

  void laufen() {
    while (const auto ruhe = runde())
      if (!pause(state_, *ruhe, stop_)) return;
  }

private:
  // Listens once. Answers how long to rest before the next time, or none when there shall be no next time.
  std::optional<std::chrono::milliseconds> runde() {
    if (!leser_) {
      auto leser = Leser::oeffnen(state_.datenverzeichnis);
      if (!leser) return 15s;
      leser_.emplace(std::move(*leser));
    }
    const auto alle = folders(*leser_, konto_);
    if (!alle) return 15s;
    const auto eingang = std::ranges::find(*alle, "inbox", &tamrek_app::FolderDto::role);
    if (eingang == alle->end()) return 15s;

    if (ordner_.empty()) {
      const auto meldungen = backend_->watch(eingang->id, stop_);
      if (stop_.stop_requested()) return std::nullopt;
      if (!meldungen) return gescheitert(meldungen.error());
      unterbrochen_ = false;
      if (std::exchange(abweisungen_, 0) > 1) state_.hinweise->setzen(Hinweisquelle::waechter, std::nullopt);
      versuche_ = 0;
      for (const tamrek_core::Notification& jede : *meldungen)
        if (jede.collection && !std::ranges::count(ordner_, *jede.collection))
          ordner_.push_back(*jede.collection);
      if (ordner_.empty()) return 0s;
    }

    const auto bisher = messages(*leser_, konto_, eingang->id, neueste);
    const uint64_t neue = abgleichen(state_, konto_, eingang->id, ordner_);
    ++*state_.sync_stand;
    if (neue && bisher) neue_post_melden(state_, *leser_, konto_, eingang->id, *bisher);
    if (ordner_.empty()) return 0s;
    if (++versuche_ < 4) return 30s;
    ordner_.clear();  // left to the next sync
    return 0s;
  }

  std::chrono::milliseconds gescheitert(const tamrek_core::Error& grund) {
    using tamrek_core::ErrorKind;
    if (grund.kind() == ErrorKind::Auth) return abgewiesen(grund);
    if (grund.kind() != ErrorKind::Network && grund.kind() != ErrorKind::Timeout) return 30s;
    // Mostly another network is there already.
    return std::exchange(unterbrochen_, true) ? 10s : 1s;
  }

  // Servers refuse a valid password, too, while they restart. But they also count tries and lock accounts.
  std::chrono::milliseconds abgewiesen(const tamrek_core::Error& grund) {
    constexpr std::chrono::minutes pausen[] = {1min, 5min, 15min, 60min};
    const auto pause = pausen[std::min<size_t>(abweisungen_, std::size(pausen) - 1)];
    if (++abweisungen_ > 1)
      state_.hinweise->setzen(Hinweisquelle::waechter,
                              "Neue Nachrichten für " + konto_ + " kommen verspätet an: " + grund.text());
    return pause;
  }

  AppState& state_;
  std::string konto_;
  std::unique_ptr<tamrek_core::Backend> backend_;
  std::stop_token stop_;
  std::optional<Leser> leser_;
  std::vector<std::string> ordner_;  // with something new that isn't fetched yet
  int versuche_ = 0;
  bool unterbrochen_ = false;
  size_t abweisungen_ = 0;  // in a row
};

using Backendmacher = std::function<std::unique_ptr<tamrek_core::Backend>()>;

std::stop_source waechter_fuer(AppState& state, const std::string& postfach, const Backendmacher& backend) {
  std::stop_source stop;
  // After a defect with another backend: its first subscription reports what came meanwhile.
  state.pool->keep("Wächter", [&state, postfach, backend, marke = stop.get_token()] {
    if (!marke.stop_requested()) Waechter(state, postfach, backend(), marke).laufen();
  });
  return stop;
}

std::stop_source ews_waechter(AppState& state, const EwsZugang& zugang, const std::string& postfach) {
  return waechter_fuer(state, postfach,
                       [&state, zugang, postfach] { return state.anbieter->ews(zugang, postfach); });
}
std::stop_source graph_waechter(AppState& state, const std::string& konto,
                                const std::optional<std::string>& geteiltes = {}) {
  return waechter_fuer(state, geteiltes.value_or(konto),
                       [&state, konto, geteiltes] { return state.anbieter->graph(konto, geteiltes); });
}

// The mailboxes shared with the main account, which is on an Exchange server when there is a `kennwort`.
void geteilt_push_starten(AppState& state, const std::string& haupt,
                          const std::optional<std::string>& kennwort) {
  const auto geteilte = tamrek_app::geteilte_verbindungen(state.datenverzeichnis, haupt);
  auto laufende = state.waechter->geteilte.lock_trotzdem();
  for (std::stop_source& jeder : *laufende) jeder.request_stop();
  laufende->clear();
  if (!geteilte) return;
  for (const Verbindung& jedes : *geteilte)
    if (kennwort && jedes.weg == Postfachweg::ews)
      laufende->push_back(
          ews_waechter(state, EwsZugang{haupt, jedes.server, jedes.benutzer, *kennwort}, jedes.konto));
    else if (!kennwort && jedes.weg == Postfachweg::graph)
      laufende->push_back(graph_waechter(state, haupt, jedes.konto));
}

// The remembered main account when it is at Microsoft 365.
std::optional<std::string> graph_hauptkonto(const AppState& state) {
  const auto haupt = tamrek_app::gemerkte_verbindung(state.datenverzeichnis);
  if (!haupt || !*haupt || (*haupt)->weg != Postfachweg::graph) return std::nullopt;
  return (*haupt)->konto;
}

}  // namespace

std::optional<EwsZugang> haupt_ews_zugang(const AppState& state) {
  const auto haupt = tamrek_app::gemerkte_verbindung(state.datenverzeichnis);
  if (!haupt || !*haupt || (*haupt)->weg != Postfachweg::ews) return std::nullopt;
  auto kennwort = state.anbieter->kennwort((*haupt)->konto);
  if (!kennwort || !*kennwort) return std::nullopt;
  return EwsZugang{(*haupt)->konto, (*haupt)->server, (*haupt)->benutzer, std::move(**kennwort)};
}

void waechter_starten(AppState& state) {
  state.hinweise->setzen(Hinweisquelle::waechter, std::nullopt);  // that was the one before
  if (const auto konto = graph_hauptkonto(state)) {
    hintergrund_ersetzen(state.waechter->haupt, graph_waechter(state, *konto));
    geteilt_push_starten(state, *konto, std::nullopt);
  }
  const auto haupt = haupt_ews_zugang(state);
  if (!haupt) return;
  hintergrund_ersetzen(state.waechter->haupt, ews_waechter(state, *haupt, haupt->konto));
  geteilt_push_starten(state, haupt->konto, haupt->kennwort);
  freigaben_entdecken_starten(state, *haupt);
}

void geteilt_push_starten(AppState& state, const std::string& konto) {
  if (const auto haupt = haupt_ews_zugang(state); haupt && haupt->konto == konto)
    geteilt_push_starten(state, konto, haupt->kennwort);
  else if (graph_hauptkonto(state) == konto)
    geteilt_push_starten(state, konto, std::nullopt);
}

void waechter_anhalten(AppState& state) {
  hintergrund_ersetzen(state.waechter->haupt, std::nullopt);
  hintergrund_ersetzen(state.waechter->freigaben_suche, std::nullopt);
  auto geteilte = state.waechter->geteilte.lock_trotzdem();
  for (std::stop_source& jeder : *geteilte) jeder.request_stop();
  geteilte->clear();
  state.hinweise->setzen(Hinweisquelle::waechter, std::nullopt);
}

}  // namespace tamrek
