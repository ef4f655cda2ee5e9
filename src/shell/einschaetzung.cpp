#include "shell/einschaetzung.h"

#include <condition_variable>
#include <map>
#include <mutex>

#include "agent/assist.h"
#include "app/leser.h"
#include "base/leistung.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/hintergrund.h"
#include "shell/modell.h"
#include "shell/rahmen/sperren.h"

namespace tamrek {

using tamrek_agent::Wartender;
using tamrek_app::AssistDto;
using tamrek_app::KiUmfang;
using namespace std::chrono_literals;

namespace {

using Ergebnis = std::expected<AssistDto, Einschaetzfehler>;
using Konto = std::optional<std::string>;

AssistDto uebergangen(std::string grund) {
  return {.uebergangen = std::move(grund)};
}

// Whoever goes through the list only passes by. Answers whether they have stayed.
bool verweilt(const std::stop_token& weg) {
  std::mutex mutex;
  std::condition_variable_any uhr;
  std::unique_lock lock(mutex);
  uhr.wait_for(lock, weg, 400ms, [] { return false; });
  return !weg.stop_requested();
}

Ergebnis einschaetzen(AppState& state, const std::string& id, const Konto& konto,
                      const Wartender& wartender) {
  const auto modell = TRY(modell_nehmen(state));
  const auto auftrag = TRY(TRY(sperren(*state.leser, "leser"))->assist_eingabe(konto, id));
  auto antwort = tamrek_agent::assess(*modell, auftrag.eingabe, wartender);
  const bool am_modell = !antwort && antwort.error().am_modell();
  auto einschaetzung = gebucht(state, std::move(antwort), auftrag.konto, "einschaetzung", modell->name());
  if (!einschaetzung) return std::unexpected(Einschaetzfehler(einschaetzung.error(), am_modell));
  const AssistDto ergebnis{.priority = tamrek_agent::dringlichkeitswort(einschaetzung->priority),
                           .bullets = std::move(einschaetzung->bullets),
                           .needsReply = einschaetzung->needs_reply,
                           .model = modell->name()};
  auto leser = TRY(sperren(*state.leser, "leser"));
  if (const auto gemerkt = leser->assist_merken(konto, id, ergebnis, modell->name(), now_ms()); !gemerkt)
    leistung::fehler("Einschaetzung nicht gemerkt (" + id + "): " + gemerkt.error().text());
  (void)leser->anrede_erschliessen(konto, id, now_ms());  // a by-product
  return ergebnis;
}

}  // namespace

Ergebnis einschaetzung(AppState& state, const std::string& id, const Konto& konto, bool erzwingen,
                       const Wartender& wartender) {
  {
    auto leser = TRY(sperren(*state.leser, "leser"));
    if (!erzwingen)
      if (auto gemerkt = TRY(leser->assist_gemerkt(konto, id)); gemerkt && !gemerkt->uebergangen)
        return std::move(*gemerkt);
    const KiUmfang umfang = TRY(leser->ki_umfang_wirksam(TRY(leser->sicht(konto)).account));
    if (umfang == KiUmfang::aus) return uebergangen("Für dieses Postfach ist der Assistent abgeschaltet");
    if (!erzwingen) {
      if (umfang == KiUmfang::knopf)
        return uebergangen("Für dieses Postfach rechnet der Assistent nur auf Klick");
      if (auto grund = TRY(leser->assist_uebergehen(konto, id))) {
        AssistDto ergebnis = uebergangen(std::move(*grund));
        // Keeps it out of the queue. Otherwise it is found out again, which costs nothing.
        (void)leser->assist_merken(konto, id, ergebnis, "vorpruefung", now_ms());
        return ergebnis;
      }
    }
  }
  if (!erzwingen && wartender.stop.stop_possible() && !verweilt(wartender.stop))
    return std::unexpected(Einschaetzfehler("Abgebrochen"));
  return einschaetzen(state, id, konto, wartender);
}

// ---- the queue

namespace {

constexpr uint32_t je_durchgang = 3;
constexpr int hoechstens_versuche = 2;  // a message that always fails would hold up the others

class Warteschlange {
public:
  explicit Warteschlange(AppState& state) : state_(state) {}

  // Answers whether there was anything to do.
  bool durchgang() {
    const std::vector<std::string> wartende = naechste();
    for (const std::string& id : wartende) {
      if (state_.modellarbeiten > 0) break;
      const auto ergebnis = einschaetzung(state_, id, {}, false);
      if (ergebnis) continue;
      // What the model made of the mail is not for a log that the user may send to others.
      const std::string& klage = ergebnis.error().text();
      leistung::fehler("Warteschlange (" + id + "): " + klage.substr(0, klage.find(" — Antwort war: ")));
      if (ergebnis.error().am_modell) break;
      ++fehlversuche_[id];
    }
    return !wartende.empty();
  }

  void aufraeumen() {
    if (auto leser = state_.leser->lock()) (void)(*leser)->assist_ausmisten();
  }

private:
  std::vector<std::string> naechste() {
    auto leser = state_.leser->lock();
    if (!leser) return {};
    auto offen = (*leser)
                     ->assist_warteschlange(je_durchgang + static_cast<uint32_t>(fehlversuche_.size()))
                     .value_or(std::vector<std::string>());
    std::erase_if(offen, [&](const std::string& id) {
      const auto bekannt = fehlversuche_.find(id);
      return bekannt != fehlversuche_.end() && bekannt->second >= hoechstens_versuche;
    });
    if (offen.size() > je_durchgang) offen.resize(je_durchgang);
    return offen;
  }

  AppState& state_;
  std::map<std::string, int> fehlversuche_;
};

}  // namespace

void warteschlange_starten(AppState& state) {
  state.pool->post([&state] {
    Warteschlange warteschlange(state);
    while (pause(state, 300s)) {
      if (!*state.modell_bereit->lock_trotzdem() || state.modellarbeiten > 0) continue;
      if (warteschlange.durchgang()) continue;
      warteschlange.aufraeumen();
      pause(state, 1800s);
    }
  });
}

}  // namespace tamrek
