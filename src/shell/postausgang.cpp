#include "shell/postausgang.h"

#include "app/postfaecher.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/hinweise.h"

namespace tamrek {

using Lauf = Postausgang::Lauf;

void Lauf::dazu(const Lauf& auftrag) {
  laeuft |= auftrag.laeuft;
  neues |= auftrag.neues;
  zaehlen |= auftrag.zaehlen;
  klagen |= auftrag.klagen;
}

tamrek_app::ApiResult<uint64_t> postausgang_leeren(AppState& state, const std::string& konto) {
  return TRY(state.postfaecher->oeffnen(konto)).postausgang_leeren(now_ms());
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
    if (!versandt && auftrag.klagen)
      state.hinweise->setzen(
          Hinweisquelle::postausgang,
          "Die Nachricht liegt im Postausgang, ging aber noch nicht hinaus: " + versandt.error().text());
    else if (versandt)
      state.hinweise->setzen(Hinweisquelle::postausgang, std::nullopt);
    if (auftrag.zaehlen && versandt.value_or(0)) ++*state.sync_stand;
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
    if (!lauf.laeuft) state.pool->post([&state, konto] { laufen(state, konto); });
    lauf.dazu(auftrag);
  }
}

}  // namespace

void postausgang_im_hintergrund(AppState& state, bool zaehlen, bool klagen) {
  const auto laeufe = state.postausgang->laeufe.lock_trotzdem();
  if (!laeufe->alle.laeuft) state.pool->post([&state] { verteilen(state); });
  laeufe->alle.dazu({true, true, zaehlen, klagen});
}

}  // namespace tamrek
