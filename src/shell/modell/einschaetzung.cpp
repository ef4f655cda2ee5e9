#include "shell/modell/einschaetzung.h"

#include <algorithm>
#include <map>

#include "agent/assist.h"
#include "app/konto.h"
#include "app/leser.h"
#include "app/leser/adressen.h"
#include "app/leser/ki.h"
#include "base/leistung.h"
#include "base/result.h"
#include "base/shutdown.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/modell/modell.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "shell/rahmen/sperren.h"

namespace tamrek {

using tamrek_agent::Wartender;
using tamrek_app::AssistDto;
using tamrek_app::KiUmfang;
using namespace std::chrono_literals;

namespace {

using Konto = std::optional<std::string>;

AssistDto uebergangen(std::string grund, bool abgeschaltet = false) {
  return {.uebergangen = std::move(grund), .abgeschaltet = abgeschaltet};
}

// Going through the list opens one message after the other. Answers whether the user has stayed with this.
bool verweilt(const std::stop_token& weg) {
  return base::rest(1500ms, weg);
}

base::Result<AssistDto, Einschaetzfehler> einschaetzen(AppState& state, const std::string& id,
                                                       const Konto& konto, const Wartender& wartender) {
  const auto modell = TRY(modell_nehmen(state));
  const auto auftrag = TRY(assist_eingabe(*TRY(sperren(*state.leser, "leser")), konto, id));
  auto antwort = tamrek_agent::assess(*modell, auftrag.eingabe, wartender);
  const auto ausfall = antwort ? std::nullopt : antwort.error().ausfall();
  auto einschaetzung = gebucht(state, std::move(antwort), auftrag.konto, "einschaetzung", modell->name());
  if (!einschaetzung) return std::unexpected(Einschaetzfehler(einschaetzung.error(), ausfall));
  if (wartender.stop.stop_possible()) modellruhe_beenden(state);  // the user has seen that it works
  const AssistDto ergebnis{.priority = tamrek_agent::dringlichkeitswort(einschaetzung->priority),
                           .bullets = std::move(einschaetzung->bullets),
                           .needsReply = einschaetzung->needs_reply,
                           .model = modell->name()};
  auto leser = TRY(sperren(*state.leser, "leser"));
  if (const auto gemerkt = assist_merken(*leser, konto, id, ergebnis, modell->name(), now_ms()); !gemerkt)
    leistung::fehler("Einschaetzung nicht gemerkt (" + id + "): " + gemerkt.error().text());
  (void)anrede_erschliessen(*leser, konto, id, now_ms());  // a by-product
  return ergebnis;
}

}  // namespace

base::Result<AssistDto, Einschaetzfehler> einschaetzung(AppState& state, const std::string& id,
                                                        const Konto& konto, bool erzwingen,
                                                        const Wartender& wartender) {
  {
    auto leser = TRY(sperren(*state.leser, "leser"));
    const KiUmfang umfang = TRY(ki_umfang_wirksam(*leser, TRY(gemeintes_konto(*leser, konto))));
    if (umfang == KiUmfang::aus)
      return uebergangen("Für dieses Postfach ist der Assistent abgeschaltet", /*abgeschaltet=*/true);
    if (!erzwingen)
      if (auto gemerkt = TRY(assist_gemerkt(*leser, konto, id)); gemerkt && !gemerkt->uebergangen)
        return std::move(*gemerkt);
    if (!erzwingen) {
      if (umfang == KiUmfang::knopf)
        return uebergangen("Für dieses Postfach rechnet der Assistent nur auf Klick");
      if (auto grund = TRY(assist_uebergehen(*leser, konto, id))) {
        AssistDto ergebnis = uebergangen(std::move(*grund));
        // Keeps it out of the queue. Otherwise it is found out again, which costs nothing.
        (void)assist_merken(*leser, konto, id, ergebnis, "vorpruefung", now_ms());
        return ergebnis;
      }
    }
  }
  if (!erzwingen && wartender.stop.stop_possible() && !verweilt(wartender.stop))
    return std::unexpected(Einschaetzfehler(Absage("Abgebrochen")));
  return einschaetzen(state, id, konto, wartender);
}

// ---- the queue

namespace {

constexpr uint32_t je_durchgang = 3;
constexpr int genug_fehlschlaege = 3;  // in a row: it is not the messages
constexpr std::chrono::seconds uebliche_pause = 300s, laengste_pause = 6h;

class Warteschlange {
public:
  explicit Warteschlange(AppState& state) : state_(state) {}

  // Answers whether there was anything to do.
  bool durchgang() {
    std::vector<std::string> wartende = naechste();
    // The one that the last pass ended at may be what the model says nothing to. The others go first.
    std::ranges::stable_partition(wartende, [&](const std::string& id) { return id != zuletzt_; });
    for (const std::string& id : wartende) {
      if (modell_vergeben(state_)) break;
      const auto ergebnis = einschaetzung(state_, id, {}, false);
      if (ergebnis) {
        // What was passed over has asked no model.
        if (!ergebnis->uebergangen && !ergebnis->ausAblage) gelungen();
        continue;
      }
      // What the model made of the mail is not for a log that the user may send to others.
      const std::string& klage = ergebnis.error().text();
      const std::string kurze = klage.substr(0, klage.find(" — Antwort war: "));
      leistung::fehler("Warteschlange (" + id + "): " + kurze);
      gescheitert(id, kurze, ergebnis.error().ausfall);
      if (ergebnis.error().ausfall || in_folge_ >= genug_fehlschlaege) break;
    }
    return !wartende.empty();
  }

  // Until the next pass: longer after each failure of the service, and as long as that says.
  std::chrono::seconds pause() const { return pause_; }

  void aufraeumen() {
    auto leser = sperren(*state_.leser);
    if (!leser) return;
    if (const uint64_t weg = assist_ausmisten(**leser).value_or(0))
      leistung::fehler(std::to_string(weg) + " verwaiste Assistenten-Ergebnisse ausgemistet");
  }

private:
  std::vector<std::string> naechste() {
    auto leser = sperren(*state_.leser);
    if (!leser) return {};
    return assist_warteschlange(**leser, je_durchgang).value_or(std::vector<std::string>());
  }

  void gelungen() {
    if (in_folge_ >= genug_fehlschlaege) state_.hinweise->setzen(Hinweisquelle::modell, std::nullopt);
    in_folge_ = 0;
    pause_ = uebliche_pause;
    ++*state_.sync_stand;  // the list shows what the message wants
  }

  void gescheitert(const std::string& id, const std::string& klage,
                   const std::optional<tamrek_agent::Ausfall>& ausfall) {
    const bool andere_gingen = in_folge_ == 0;
    ++in_folge_;
    if ((!ausfall || (andere_gingen && id == zuletzt_)) && ++fehlversuche_[id] > 1) {
      // Later ones have their turn, also after the next start.
      if (auto leser = sperren(*state_.leser))
        (void)assist_merken(**leser, {}, id, uebergangen("Das Modell kam mit dieser Nachricht nicht zurecht"),
                            "vorpruefung", now_ms());
    }
    zuletzt_ = id;
    if (ausfall) pause_ = std::max(ausfall->warten, std::min(2 * pause_, laengste_pause));
    if (ausfall ? ausfall->dauerhaft : in_folge_ >= genug_fehlschlaege)
      modellruhe_beginnen(state_, klage);
    else if (in_folge_ == genug_fehlschlaege)
      state_.hinweise->setzen(
          Hinweisquelle::modell,
          "Neue Nachrichten werden zusammengefasst, sobald das Modell wieder antwortet. " + klage);
  }

  AppState& state_;
  std::map<std::string, int> fehlversuche_;
  std::string zuletzt_;  // the message that failed last
  int in_folge_ = 0;
  std::chrono::seconds pause_ = uebliche_pause;
};

}  // namespace

void warteschlange_starten(AppState& state) {
  state.pool->keep("Einschätzungen", [&state] {
    Warteschlange warteschlange(state);
    while (pause(state, warteschlange.pause())) {
      if (!*state.modell_bereit->lock_trotzdem() || modell_vergeben(state) || modellruhe(state)) continue;
      if (warteschlange.durchgang()) continue;
      warteschlange.aufraeumen();
      pause(state, 1800s);
    }
  });
}

}  // namespace tamrek
