#include "shell/hintergrund.h"

#include <condition_variable>
#include <mutex>
#include <thread>

#include "app/api.h"
#include "app/leser.h"
#include "base/zeit.h"

namespace tamrek {

using namespace std::chrono_literals;

namespace {
constexpr uint64_t volle_ladung = 50;  // the kernel takes no more jobs of a mailbox at a time
}

void hinweis_setzen(AppState& state, std::optional<std::string> text) {
  *state.hinweis->lock_trotzdem() = std::move(text);
}

bool pause(const AppState& state, std::chrono::milliseconds dauer, const std::stop_token& stop) {
  std::mutex mutex;
  std::condition_variable_any niemals;
  std::unique_lock sperre(mutex);
  niemals.wait_for(sperre, stop, dauer / state.zeitraffer, [] { return false; });
  return !stop.stop_requested();
}

void hintergrund_ersetzen(base::Sperre<std::optional<std::stop_source>>& platz,
                          std::optional<std::stop_source> neu) {
  auto laufend = platz.lock_trotzdem();
  if (*laufend) (*laufend)->request_stop();
  *laufend = std::move(neu);
}

bool postausgang_mitnehmen(AppState& state, tamrek_app::Api& kern) {
  Postausgangslauf& lauf = *state.postausgangslauf;
  if (!lauf.neues.exchange(false)) return false;
  const bool zaehlt = lauf.zaehlen.exchange(false), klagt = lauf.klagen.exchange(false);
  const auto versandt = kern.postausgang_leeren(now_ms());
  if (!versandt && klagt)
    hinweis_setzen(
        state, "Die Nachricht liegt im Postausgang, ging aber noch nicht hinaus: " + versandt.error().text());
  if (zaehlt && versandt.value_or(0)) ++*state.sync_stand;
  if (versandt.value_or(0) < volle_ladung) return false;
  if (zaehlt) lauf.zaehlen = true;
  if (klagt) lauf.klagen = true;
  lauf.neues = true;
  return true;
}

void postausgang_im_hintergrund(AppState& state, bool zaehlen, bool klagen) {
  Postausgangslauf& lauf = *state.postausgangslauf;
  if (zaehlen) lauf.zaehlen = true;
  if (klagen) lauf.klagen = true;
  lauf.neues = true;
  // A run that still waits for the kernel takes this job along. Otherwise each of a hundred quick edits would
  // keep a thread waiting behind a long sync.
  if (lauf.wartet.exchange(true)) return;
  state.pool->post([&state, &lauf] {
    for (bool mehr = true; mehr;) {
      // Between two loads the others get their turn; taken again at once, the lock would never reach them.
      std::this_thread::sleep_for(5ms);
      auto kern = state.kern->lock();
      lauf.wartet = false;
      if (!kern) return;
      mehr = postausgang_mitnehmen(state, **kern);
    }
  });
}

void volltext_aufbau_starten(AppState& state) {
  state.pool->post([&state] {
    pause(state, 3s);
    for (int fehlversuche = 0;;) {
      auto leser = state.leser->lock();
      if (!leser) return;
      const auto offen = (*leser)->volltext_aufbau_schritt(200);
      leser->loslassen();
      if (offen) {
        if (*offen == 0) return;
        fehlversuche = 0;
      } else if (++fehlversuche == 20) {
        return hinweis_setzen(state, "Der Volltextindex liess sich nicht aufbauen: " + offen.error().text());
      } else {
        pause(state, 5s);
      }
      pause(state, 120ms);
    }
  });
}

}  // namespace tamrek
