#include "shell/abgleich/postausgang.h"

#include <algorithm>

#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/aenderungen.h"
#include "app/postfaecher.h"
#include "base/at_end.h"
#include "base/leistung.h"
#include "base/shutdown.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/abgleich/pflege.h"
#include "shell/abgleich/postfachlagen.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "store/konten.h"
#include "store/postausgang.h"

namespace tamrek {

namespace {

using namespace std::chrono_literals;

void spaeter_nochmal(AppState& state, const std::string& konto, std::chrono::milliseconds dauer) {
  const int64_t um = laufzeit_ms() + dauer.count();
  {
    const auto laeufe = state.postausgang->laeufe.lock_trotzdem();
    auto& wiederholung = laeufe->spaeter[konto];
    if (wiederholung.um && wiederholung.um <= um) return;
    wiederholung.um = um;
  }
  state.pool->post([&state, konto, dauer, um] {
    const bool weiter = base::rest(dauer);
    auto laeufe = state.postausgang->laeufe.lock_trotzdem();
    if (auto& wiederholung = laeufe->spaeter[konto]; wiederholung.um == um) wiederholung.um = 0;
    laeufe.loslassen();
    if (weiter) postausgang_im_hintergrund(state);
  });
}

// What was written without a network goes out by itself once there is one. A connection that has just broken
// is there again at once, mostly.
void ohne_antwort_nochmal(AppState& state, const std::string& konto, const tamrek_core::Error& grund) {
  if (grund.kind() == tamrek_core::ErrorKind::Auth)
    return;  // only the user can help, and servers count tries
  constexpr std::chrono::milliseconds ruhe[] = {2s, 8s, 20s};
  const int vergeblich = state.postausgang->laeufe.lock_trotzdem()->spaeter[konto].vergeblich++;
  const auto dauer = ruhe[std::min<int>(vergeblich, std::ssize(ruhe) - 1)];
  spaeter_nochmal(state, konto,
                  std::max<std::chrono::milliseconds>(grund.wartezeit(), dauer) / state.zeitraffer);
}

// What waits for a sign-in, or for the keychain with it, says nothing by itself, and the next sync may be
// minutes away. A shared mailbox is opened by its owner's account.
void anmeldung_melden(AppState& state, tamrek_app::Postfach& postfach, const tamrek_core::Error& grund,
                      int64_t seit) {
  if (grund.grund() != base::Grund::anmeldung && grund.grund() != base::Grund::schluessel_gesperrt) return;
  const auto haupt = konto_wert(postfach.store(), postfach.konto(), "eas_haupt");
  lage_melden(state, haupt ? haupt->value_or(postfach.konto()) : postfach.konto(), Bereich::post,
              {base::Klage::von(grund)}, seit);
}

}  // namespace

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

tamrek_app::Result<uint64_t> postausgang_leeren(AppState& state, const std::string& konto) {
  auto postfach = TRY(state.postfaecher->oeffnen(konto));
  const int64_t seit = laufzeit_ms();
  const auto bericht = TRY(postfach.postausgang_leeren(now_ms()));
  if (bericht.ohne_antwort) {
    ohne_antwort_nochmal(state, konto, *bericht.ohne_antwort);
    anmeldung_melden(state, postfach, *bericht.ohne_antwort, seit);
  } else {
    state.postausgang->laeufe.lock_trotzdem()->spaeter[konto].vergeblich = 0;
  }
  if (bericht.naechster_versuch) spaeter_nochmal(state, konto, *bericht.naechster_versuch);
  if (bericht.sent) zutritt_melden(state, konto);
  if (bericht.anders) ++*state.sync_stand;
  if (bericht.post) postausgang_im_hintergrund(state);  // other mailboxes may have jobs that waited for it
  // What waits exists only here, and nobody need ask the user whether the rest was sent.
  if (bericht.ohne_antwort || bericht.post) sicherheitskopie_erneuern(state, "outbox");
  nachlesen(state, konto, bericht.nachzulesen);
  postausgang_melden(state);
  if (!bericht.gestoert) return bericht.sent;
  // The disk is full, perhaps, and nobody tells when there is room.
  spaeter_nochmal(state, konto, 20s / state.zeitraffer);
  if (ungesendet(postfach.store(), konto).value_or(1) > 0)
    state.hinweise->setzen(Hinweisquelle::postausgang,
                           "Die Nachricht liegt im Postausgang, ging aber noch nicht hinaus: " +
                               tamrek_app::ApiError(*bericht.gestoert).text());
  return std::unexpected(tamrek_app::ApiError(*bericht.gestoert));
}

namespace {

// „Angebot“ for a letter, „Entwurf ablegen: Angebot“ for anything else.
std::string benannt(const tamrek_app::PostausgangDto& auftrag) {
  const bool brief = !auftrag.an.empty();
  return "„" + auftrag.betreff + (brief || auftrag.text.empty() ? "" : ": " + auftrag.text) + "“";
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
  const auto doch_gesendete = tamrek_store::doch_gesendete(leser->store());
  leser.loslassen();
  if (doch_gesendete)
    for (const std::string& betreff : *doch_gesendete)
      state.hinweise->setzen(Hinweisquelle::doch_gesendet,
                             "„" + (betreff.empty() ? "(ohne Betreff)" : betreff) +
                                 "“ war schon hinausgegangen, bevor es sich zurücknehmen ließ. Es steht bei "
                                 "den gesendeten Nachrichten.",
                             betreff);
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

// Answers false when it has to be done again.
bool leeren(AppState& state, const std::string& konto) {
  return base::guarded("Postausgang", [&] {
    while (true) {
      const auto versandt = postausgang_leeren(state, konto);
      if (!versandt) leistung::fehler("Postausgang: " + versandt.error().text());
      if (versandt.value_or(0) < tamrek_app::Postfach::ladung) return;
    }
  });
}

// Waits at the start until the accounts are restored.
bool verteilen(AppState& state) {
  const auto konten = state.postfaecher->konten();
  const auto laeufe = state.postausgang->laeufe.lock_trotzdem();
  for (const std::string& konto : konten)
    laeufe->je_konto
        .try_emplace(
            konto, *state.pool, "Postausgang", [&state, konto] { return leeren(state, konto); },
            30s / state.zeitraffer)
        .first->second.wake();
  return true;
}

}  // namespace

Postausgang::Postausgang(AppState& state)
    : laeufe(Laeufe{.alle = {*state.pool, "Postausgang", [&state] { return verteilen(state); }}}) {}

void nach_dem_verwerfen(AppState& state) {
  postausgang_melden(state);
  postausgang_im_hintergrund(state);
}

void postausgang_im_hintergrund(AppState& state) {
  state.postausgang->laeufe.lock_trotzdem()->alle.wake();
}

bool postausgang_laeuft(AppState& state) {
  const auto laeufe = state.postausgang->laeufe.lock_trotzdem();
  return laeufe->alle.running() ||
         std::ranges::any_of(laeufe->je_konto, [](const auto& jeder) { return jeder.second.running(); });
}

}  // namespace tamrek
