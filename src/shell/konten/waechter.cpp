#include "shell/konten/waechter.h"

#include <algorithm>

#include "app/api.h"
#include "app/dto/abgleich.h"
#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/dto.h"
#include "app/leser/einstellungen.h"
#include "app/leser/mail.h"
#include "app/postfaecher.h"
#include "app/texte.h"
#include "app/verbindungen.h"
#include "base/leistung.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/abgleich/postausgang.h"
#include "shell/abgleich/postfachlagen.h"
#include "shell/konten/freigaben.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "store/kennungen.h"
#include "store/ordner.h"
#include "store/postausgang.h"

namespace tamrek {

using namespace std::chrono_literals;
using tamrek_app::Leser;
using tamrek_app::Verbindung;
using tamrek_core::Postfachweg;

namespace {

constexpr uint32_t neueste = 25;

// The newest messages of an inbox, and from when on others are news. None while it is read for the first
// time. On another server it is another inbox.
struct Bekannte {
  std::string eingang;
  std::vector<tamrek_app::MessageDto> mails;
  int64_t seit = 0;
};
using Neueste = std::optional<Bekannte>;
Neueste neueste_im(Leser& leser, const std::string& konto, const std::string& eingang) {
  if (baseline_offen(leser.store(), konto, eingang).value_or(true) ||
      !sync_state(leser.store(), konto, eingang).value_or(std::nullopt))
    return std::nullopt;
  auto alle = messages(leser, konto, eingang, neueste);
  if (!alle) return std::nullopt;
  // Servers tell the time of receipt in seconds, so a new message may be as old as a known one.
  const int64_t seit = alle->empty() ? 0 : alle->front().receivedAt;
  return Bekannte{eingang, std::move(*alle), seit};
}

// To whoever begins to listen, all is news that was received since, even if another sync has fetched it
// first.
Bekannte bekannt_vor(Neueste neueste, const std::string& eingang, int64_t beginn) {
  if (!neueste) return {.eingang = eingang, .mails = {}, .seit = beginn};
  std::erase_if(neueste->mails,
                [&](const tamrek_app::MessageDto& mail) { return mail.receivedAt >= beginn; });
  neueste->seit = std::min(neueste->seit, beginn);
  return std::move(*neueste);
}

std::optional<std::string> eingang_von(Leser& leser, const std::string& konto) {
  const auto alle = folders(leser, konto);
  if (!alle) return std::nullopt;
  const auto eingang = std::ranges::find(*alle, "inbox", &tamrek_app::FolderDto::role);
  return eingang == alle->end() ? std::nullopt : std::optional(eingang->id);
}

bool ist_neu(const tamrek_app::MessageDto& mail, const std::vector<tamrek_app::MessageDto>& bisher) {
  return !std::ranges::count(bisher, mail.id, &tamrek_app::MessageDto::id);
}

// At most one notification for everything that came since `bisher` were the newest messages.
void neue_post_melden(AppState& state, Leser& leser, const std::string& konto, const Bekannte& bisher,
                      std::vector<tamrek_app::MessageDto> neue) {
  if (!meldungen_fuer(leser, konto).value_or(true)) return;
  std::erase_if(neue, [&](const tamrek_app::MessageDto& mail) {
    return mail.receivedAt < bisher.seit || mail.isRead || !ist_neu(mail, bisher.mails) ||
           war_schon_hier(leser.store(), konto, mail.id).value_or(false);
  });
  if (neue.empty()) return;
  std::string text = tamrek_app::preview(neue.front().subject, 150);
  if (neue.size() > 1) text += " · und " + std::to_string(neue.size() - 1) + " weitere";
  state.plattform->melden(neue.front().fromLabel, text);
}

// Whoever reads an invitation looks into the calendar next. Servers put the appointment there a moment after
// its mail has come.
void kalender_nachziehen(AppState& state, const std::string& konto) {
  state.pool->post([&state, konto] {
    for (const auto ruhe : {0s, 10s}) {
      if (!pause(state, ruhe)) return;
      auto postfach = state.postfaecher->oeffnen(konto);
      if (!postfach) return;
      const auto neues = postfach->sync_kalender(now_ms());
      if (!neues) return;
      if (!*neues) continue;
      ++*state.sync_stand;
      return;
    }
  });
}

// Brings the named folders up to date, leaves those that failed.
void abgleichen(AppState& state, const std::string& konto, const std::string& eingang,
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
}

// The watcher of one mailbox.
class Waechter {
public:
  Waechter(AppState& state, std::string konto, std::unique_ptr<tamrek_core::Backend> backend,
           std::stop_token stop, Neueste bekannte)
      : state_(state),
        konto_(std::move(konto)),
        backend_(std::move(backend)),
        stop_(std::move(stop)),
        bekannte_(std::move(bekannte)) {}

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
    const auto eingang = eingang_von(*leser_, konto_);
    if (!eingang) return 15s;

    if (!bekannte_ || bekannte_->eingang != *eingang)
      bekannte_ = bekannt_vor(neueste_im(*leser_, konto_, *eingang), *eingang, beginn_);
    if (ordner_.empty()) {
      const auto meldungen = backend_->watch(*eingang, stop_);
      if (stop_.stop_requested()) return std::nullopt;
      if (!meldungen) return gescheitert(meldungen.error());
      unterbrochen_ = false;
      if (std::exchange(abweisungen_, 0) > 1)
        state_.hinweise->setzen(Hinweisquelle::waechter, std::nullopt, konto_);
      versuche_ = 0;
      for (const tamrek_core::Notification& jede : *meldungen)
        if (jede.collection && !std::ranges::count(ordner_, *jede.collection))
          ordner_.push_back(*jede.collection);
      if (ordner_.empty()) return 0s;
    }

    abgleichen(state_, konto_, *eingang, ordner_);
    if (ordner_.empty()) {
      zutritt_melden(state_, konto_);
      // What waits for the mailbox to be open again doesn't try by itself.
      if (ungesendet(leser_->store(), konto_).value_or(0) > 0) postausgang_im_hintergrund(state_);
    }
    ++*state_.sync_stand;
    if (const auto bisher = std::exchange(bekannte_, neueste_im(*leser_, konto_, *eingang));
        bisher && bekannte_) {
      neue_post_melden(state_, *leser_, konto_, *bisher, bekannte_->mails);
      if (std::ranges::any_of(bekannte_->mails, [&](const tamrek_app::MessageDto& mail) {
            return mail.anlass && ist_neu(mail, bisher->mails);
          }))
        kalender_nachziehen(state_, konto_);
    }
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

  std::chrono::milliseconds abgewiesen(const tamrek_core::Error& grund) {
    const std::chrono::milliseconds pause(tamrek_ews::ruhe_nach_abweisung_ms(++abweisungen_));
    if (abweisungen_ == 1) return pause;
    // A sign-in that isn't valid for anything has a notice of its own, with the way to renew it.
    const int64_t seit = laufzeit_ms();
    const auto sonst = backend_->folders(stop_);
    if (!sonst && sonst.error().kind() == tamrek_core::ErrorKind::Auth)
      lage_melden(state_, konto_, Bereich::post, {base::Klage::von(sonst.error())}, seit);
    else
      state_.hinweise->setzen(Hinweisquelle::waechter,
                              "Neue Nachrichten für " + konto_ + " kommen verspätet an: " + grund.text(),
                              konto_);
    return pause;
  }

  AppState& state_;
  std::string konto_;
  std::unique_ptr<tamrek_core::Backend> backend_;
  std::stop_token stop_;
  std::optional<Leser> leser_;
  const int64_t beginn_ = now_ms() / 1000 * 1000;  // in seconds, like the times of receipt
  // Of which the user has heard. From before listening: another sync may be quicker to fetch what is
  // reported.
  Neueste bekannte_;
  std::vector<std::string> ordner_;  // with something new that isn't fetched yet
  int versuche_ = 0;
  bool unterbrochen_ = false;
  size_t abweisungen_ = 0;  // in a row
};

using Backendmacher = std::function<std::unique_ptr<tamrek_core::Backend>()>;

std::stop_source waechter_fuer(AppState& state, const std::string& postfach, const Backendmacher& backend,
                               Neueste bekannte) {
  std::stop_source stop;
  // After a defect with another backend: its first subscription reports what came meanwhile.
  state.pool->keep("Wächter", [&state, postfach, backend, bekannte, marke = stop.get_token()]() mutable {
    if (marke.stop_requested()) return;
    Waechter(state, postfach, backend(), marke, std::exchange(bekannte, std::nullopt)).laufen();
  });
  return stop;
}

// None when the account is not on an Exchange server or has no password.
std::optional<EwsZugang> ews_zugang(const AppState& state, const Verbindung& konto) {
  if (konto.weg != Postfachweg::ews) return std::nullopt;
  auto kennwort = state.anbieter->kennwort(konto.konto);
  if (!kennwort || !*kennwort) return std::nullopt;
  return EwsZugang{konto.konto, konto.server, konto.benutzer, std::move(**kennwort)};
}

// All mailboxes that can be listened to, and the accounts whose server can tell of shared ones.
struct Hoerbare {
  std::map<std::string, Backendmacher> postfaecher;
  std::map<std::string, EwsZugang> konten;
};
tamrek_app::Result<Hoerbare> hoerbare(AppState& state) {
  // Where it can't be read the others are heard all the same.
  const auto haupt = tamrek_app::gemerkte_verbindung(state.datenverzeichnis).value_or(std::nullopt);
  auto eigene = TRY(
      tamrek_app::weitere_eigene_verbindungen(state.datenverzeichnis, haupt ? haupt->konto : std::string()));
  if (haupt) eigene.push_back(*haupt);
  Hoerbare alle;
  for (const Verbindung& eigen : eigene) {
    const auto zugang = ews_zugang(state, eigen);
    if (zugang) alle.konten.emplace(eigen.konto, *zugang);
    if (!zugang && eigen.weg != Postfachweg::graph) continue;
    auto postfaecher = TRY(tamrek_app::geteilte_verbindungen(state.datenverzeichnis, eigen.konto));
    std::erase_if(postfaecher, [&](const Verbindung& geteilt) { return geteilt.weg != eigen.weg; });
    postfaecher.push_back(eigen);
    for (const Verbindung& jedes : postfaecher)
      alle.postfaecher[jedes.konto] = [&state, zugang, konto = eigen.konto, jedes]() {
        if (!zugang)
          return state.anbieter->graph(konto,
                                       jedes.konto == konto ? std::nullopt : std::optional(jedes.konto));
        return state.anbieter->ews({konto, jedes.server, jedes.benutzer, zugang->kennwort}, jedes.konto);
      };
  }
  return alle;
}

// Ends what belongs to mailboxes that are gone, and begins what is missing.
void anpassen(base::Sperre<Waechterstand::Laufende>& welche, const auto& alle, const auto& beginnen) {
  const auto laufende = welche.lock_trotzdem();
  std::erase_if(*laufende,
                [&](auto& jeder) { return !alle.contains(jeder.first) && jeder.second.request_stop(); });
  for (const auto& [konto, womit] : alle)
    if (!laufende->contains(konto)) laufende->emplace(konto, beginnen(konto, womit));
}

}  // namespace

void waechter_starten(AppState& state) {
  waechter_anhalten(state);
  waechter_anpassen(state);
}

void waechter_anpassen(AppState& state) {
  const auto alle = hoerbare(state);
  if (!alle) return leistung::fehler("Wächter: " + alle.error().text());
  auto leser = Leser::oeffnen(state.datenverzeichnis);
  anpassen(state.waechter->horchende, alle->postfaecher,
           [&](const std::string& postfach, const Backendmacher& backend) {
             const auto eingang = leser ? eingang_von(*leser, postfach) : std::nullopt;
             return waechter_fuer(state, postfach, backend,
                                  eingang ? neueste_im(*leser, postfach, *eingang) : std::nullopt);
           });
  anpassen(state.waechter->suchende, alle->konten,
           [&](const std::string&, const EwsZugang& zugang) { return freigaben_entdecken(state, zugang); });
}

void waechter_anhalten(AppState& state) {
  for (auto* welche : {&state.waechter->horchende, &state.waechter->suchende}) {
    const auto laufende = welche->lock_trotzdem();
    for (auto& [postfach, stop] : *laufende) stop.request_stop();
    laufende->clear();
  }
  state.hinweise->setzen(Hinweisquelle::waechter, std::nullopt);
}

}  // namespace tamrek
