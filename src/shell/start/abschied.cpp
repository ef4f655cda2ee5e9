#include "shell/start/abschied.h"

#include "app/bearbeitungen.h"
#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/aenderungen.h"
#include "base/leistung.h"
#include "base/shutdown.h"
#include "base/unicode.h"
#include "shell/abgleich/postausgang.h"
#include "shell/konten/kontenstand.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/start/updates.h"

namespace tamrek {

using namespace std::chrono_literals;

namespace {

// A large attachment may take minutes. Edits are kept and reach the provider with the next start, too.
constexpr std::chrono::milliseconds fuer_post = 5min, fuer_anderes = 30s;

// The subjects of the mail that waits, without what was given up: the user has heard of that.
std::vector<std::string> ungesendet(AppState& state) {
  std::vector<std::string> betreffe;
  const auto leser = state.leser->lock_trotzdem();
  for (auto& jeder : postausgang(*leser).value_or(std::vector<tamrek_app::PostausgangDto>()))
    if (jeder.nachricht.empty() && !jeder.haengt) betreffe.push_back(std::move(jeder.betreff));
  return betreffe;
}

void warten_melden(AppState& state, const std::vector<std::string>& betreffe) {
  const size_t weitere = betreffe.size() - 1;
  std::string wer = "„" + betreffe.front() + "“";
  if (weitere)
    wer += " und " + std::to_string(weitere) + (weitere == 1 ? " weitere" : " weitere Nachrichten");
  const std::string text = wer + (weitere ? " warten" : " wartet") + " im Postausgang und " +
                           (weitere ? "gehen" : "geht") + " hinaus, sobald QXV Vemra wieder läuft.";
  if (!state.plattform->melden("Noch nicht versendet", text)) leistung::fehler("Beim Beenden: " + text);
}

}  // namespace

bool Abschied::genommen() {
  if (stand_ == Stand::keiner) {
    stand_ = Stand::laeuft;
    verschoben_ = std::stop_source();
    state_.pool->post("Abschied", [this, verschoben = verschoben_.get_token()] {
      base::guarded("Abschied", [&] { nehmen(verschoben); });
      state_.plattform->posten([this, verschoben] {
        if (!verschoben.stop_requested()) stand_ = Stand::genommen;
      });
    });
  }
  return stand_ == Stand::genommen;
}

void Abschied::verschieben() {
  verschoben_.request_stop();
  stand_ = Stand::keiner;
  state_.updates->neustart = false;
}

void Abschied::nehmen(const std::stop_token& verschoben) {
  const auto beginn = std::chrono::steady_clock::now();
  state_.bearbeitungen->nachsichern();
  // What has been saved last may still be on its way into the outbox. And who has removed a mailbox may not
  // start the program again.
  const auto beschaeftigt = [&] {
    return !verteiler_.unvollendet().empty() || postausgang_laeuft(state_) || state_.konten->loeschende;
  };
  for (auto post = ungesendet(state_); beschaeftigt(); post = ungesendet(state_)) {
    const auto hoechstens = post.empty() ? fuer_anderes : fuer_post;
    if (std::chrono::steady_clock::now() - beginn >= hoechstens / state_.zeitraffer) break;
    if (!base::rest(50ms, verschoben)) return;
  }
  for (const std::string_view name : verteiler_.unvollendet())
    leistung::fehler("Beim Beenden abgebrochen: " + std::string(name));
  if (state_.anderswo) return;  // the other program sends it
  if (const auto post = ungesendet(state_); !post.empty()) warten_melden(state_, post);
}

}  // namespace tamrek
