#include "shell/abgleich/postausgang.h"

#include <algorithm>

#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/aenderungen.h"
#include "app/postfaecher.h"
#include "base/leistung.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/abgleich/pflege.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"

namespace tamrek {

using Lauf = Postausgang::Lauf;

void Lauf::dazu(const Lauf& auftrag) {
  laeuft |= auftrag.laeuft;
  neues |= auftrag.neues;
  zaehlen |= auftrag.zaehlen;
  klagen |= auftrag.klagen;
}

namespace {

using namespace std::chrono_literals;

// What was written without a network goes out by itself once there is one.
void spaeter_nochmal(AppState& state, const std::string& konto, const tamrek_core::Error& grund) {
  if (grund.kind() == tamrek_core::ErrorKind::Auth)
    return;  // only the user can help, and servers count tries
  if (!state.postausgang->laeufe.lock_trotzdem()->spaeter.insert(konto).second) return;
  state.pool->post([&state, konto, dauer = std::max<std::chrono::milliseconds>(grund.wartezeit(), 20s)] {
    if (!pause(state, dauer)) return;
    state.postausgang->laeufe.lock_trotzdem()->spaeter.erase(konto);
    postausgang_im_hintergrund(state, true);
  });
}

// Reads folders in which a job has made something. Servers may take some seconds to show sent mail there.
void nachlesen(AppState& state, const std::string& konto, const std::set<std::string>& ordner) {
  for (const std::string& jeder : ordner)
    state.pool->post([&state, konto, jeder] {
      for (auto ruhe = 500ms; ruhe < 20s; ruhe *= 2) {
        const auto neue =
            tamrek_app::Api::ordner_abgleichen(kern_schrittweise(state), konto, jeder, now_ms());
        if (!neue) return;
        if (*neue) {
          ++*state.sync_stand;
          return;
        }
        if (!pause(state, ruhe)) return;
      }
    });
}

}  // namespace

tamrek_app::Result<uint64_t> postausgang_leeren(AppState& state, const std::string& konto) {
  const auto bericht = TRY(TRY(state.postfaecher->oeffnen(konto)).postausgang_leeren(now_ms()));
  if (bericht.ohne_antwort) {
    spaeter_nochmal(state, konto, *bericht.ohne_antwort);
    sicherheitskopie_erneuern(state, "outbox");  // what waits exists only here
  }
  if (bericht.zurueck) ++*state.sync_stand;
  nachlesen(state, konto, bericht.nachzulesen);
  postausgang_melden(state);
  return bericht.sent;
}

namespace {

// „Angebot“, or what was to happen to it.
std::string benannt(const tamrek_app::PostausgangDto& auftrag) {
  if (auftrag.nachricht.empty()) return "„" + auftrag.betreff + "“";
  return "„" + auftrag.betreff + (auftrag.text.empty() ? "“" : ": " + auftrag.text + "“");
}

std::string satz(const std::vector<const tamrek_app::PostausgangDto*>& auftraege, std::string_view einer,
                 std::string_view mehrere) {
  if (auftraege.empty()) return "";
  const auto& erster = *auftraege.front();
  if (auftraege.size() == 1)
    return benannt(erster) + " " + std::string(einer) + " " + erster.fehler.value_or("");
  return benannt(erster) + " und " +
         (auftraege.size() == 2 ? "ein weiterer Auftrag"
                                : std::to_string(auftraege.size() - 1) + " weitere") +
         " " + std::string(mehrere);
}

}  // namespace

void postausgang_melden(AppState& state) {
  auto leser = state.zweitleser->lock_trotzdem();  // there may be thousands of jobs, and no change waits here
  const auto offene = postausgang(*leser);
  leser.loslassen();
  if (!offene) return;
  std::vector<const tamrek_app::PostausgangDto*> haengende, wartende;
  for (const auto& jeder : *offene) {
    if (jeder.haengt) haengende.push_back(&jeder);
    // Has a reason, but no attempt was counted.
    else if (jeder.fehler && jeder.versuche == 0)
      wartende.push_back(&jeder);
  }
  const std::string texte[] = {
      satz(haengende, "ging nicht hinaus und bleibt im Postausgang liegen.",
           "gehen nicht hinaus. Im Postausgang steht, warum."),
      satz(wartende, "wartet im Postausgang.", "warten im Postausgang. Dort steht, worauf.")};
  std::string text = texte[0] + (texte[0].empty() || texte[1].empty() ? "" : " ") + texte[1];
  state.hinweise->setzen(Hinweisquelle::postausgang,
                         text.empty() ? std::nullopt : std::optional(std::move(text)));
}

namespace {

void laufen(AppState& state, const std::string& konto) {
  const auto stand = [&] { return state.postausgang->laeufe.lock_trotzdem(); };
  for (;;) {
    auto laeufe = stand();
    Lauf& lauf = laeufe->je_konto[konto];
    const Lauf auftrag = std::exchange(lauf, {.laeuft = lauf.neues});
    laeufe.loslassen();
    if (!auftrag.neues) return;

    const auto versandt = postausgang_leeren(state, konto);
    if (!versandt) leistung::fehler("Postausgang: " + versandt.error().text());
    if (!versandt && auftrag.klagen)
      state.hinweise->setzen(Hinweisquelle::postausgang,
                             "Die Nachricht liegt im Postausgang, ging aber noch nicht hinaus. Es wird von "
                             "selbst weiter versucht.");
    if (auftrag.zaehlen && versandt.value_or(0)) ++*state.sync_stand;
    // It needn't ask the user whether this mail was sent, should it ever be needed.
    if (auftrag.klagen && versandt.value_or(0)) {
      sicherheitskopie_erneuern(state, "outbox");
      // The draft that was sent may lie in another mailbox, whose run is over.
      postausgang_im_hintergrund(state, false);
    }
    if (versandt.value_or(0) >= tamrek_app::Postfach::ladung) stand()->je_konto[konto].dazu(auftrag);
  }
}

// Waits at the start until the accounts are restored.
void verteilen(AppState& state) {
  const auto konten = state.postfaecher->konten();
  const auto laeufe = state.postausgang->laeufe.lock_trotzdem();
  const Lauf auftrag = std::exchange(laeufe->alle, {});
  for (const std::string& konto : konten) {
    Lauf& lauf = laeufe->je_konto[konto];
    if (!lauf.laeuft) state.pool->post("Postausgang", [&state, konto] { laufen(state, konto); });
    lauf.dazu(auftrag);
  }
}

}  // namespace

void postausgang_im_hintergrund(AppState& state, bool zaehlen, bool klagen) {
  const auto laeufe = state.postausgang->laeufe.lock_trotzdem();
  if (!laeufe->alle.laeuft) state.pool->post("Postausgang", [&state] { verteilen(state); });
  laeufe->alle.dazu({true, true, zaehlen, klagen});
}

bool postausgang_laeuft(AppState& state) {
  const auto laeufe = state.postausgang->laeufe.lock_trotzdem();
  return laeufe->alle.laeuft ||
         std::ranges::any_of(laeufe->je_konto, [](const auto& jeder) { return jeder.second.laeuft; });
}

}  // namespace tamrek
