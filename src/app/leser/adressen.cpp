#include <algorithm>

#include "agent/anrede.h"
#include "app/konto.h"
#include "app/leser/adressen.h"
#include "base/unicode.h"
#include "core/namen.h"
#include "store/adressen.h"
#include "store/nachrichten_lesen.h"

// Salutations, the user's own addresses, and the known ones.
namespace tamrek_app {

using tamrek_store::Anrede;
using tamrek_store::AnredeEintrag;
using tamrek_store::Store;

Result<std::optional<AnredeEintrag>> anrede(Store& store, const Kontowahl& konto, std::string_view adresse) {
  return anrede_lesen(store, TRY(gemeintes_konto(store, konto)), adresse);
}

Result<std::vector<AnredeEintrag>> anreden(Store& store, const Kontowahl& konto) {
  return gemerkte_anreden(store, TRY(gemeintes_konto(store, konto)));
}

Result<bool> anrede_setzen(Store& store, const Kontowahl& konto, std::string_view adresse, Anrede anrede,
                           int64_t now) {
  return TRY(anrede_eintragen(store, TRY(gemeintes_konto(store, konto)), adresse, anrede, now));
}

Result<bool> anrede_vergessen(Store& store, const Kontowahl& konto, std::string_view adresse) {
  return TRY(anrede_streichen(store, TRY(gemeintes_konto(store, konto)), adresse));
}

Result<std::optional<Anrede>> anrede_erschliessen(Store& store, const Kontowahl& konto, std::string_view id,
                                                  int64_t now) {
  const std::string account = TRY(gemeintes_konto(store, konto));
  const auto nachricht = TRY(gezeigte_nachricht(store, account, id));
  if (!nachricht || base::equal_ignoring_ascii_case(nachricht->from_email, account)) return std::nullopt;
  const auto befund = tamrek_agent::anrede::anrede(nachricht->body_text.value_or(""));
  if (befund.urteil != tamrek_agent::anrede::Anredebefund::Urteil::sicher) return std::nullopt;
  const Anrede anrede = befund.sie ? Anrede::sie : Anrede::du;
  const int64_t wann = std::min(now, nachricht->received_at);
  if (!TRY(anrede_vormerken(store, account, nachricht->from_email, anrede, wann))) return std::nullopt;
  return anrede;
}

Result<void> bin_ich_setzen(Store& store, const std::vector<std::string>& adressen, bool eigen, int64_t now) {
  for (const std::string& adresse : adressen)
    TRY(eigen ? eigene_adresse_setzen(store, adresse, now) : eigene_adresse_vergessen(store, adresse));
  return {};
}

Result<std::vector<tamrek_store::BekannteAdresse>> adressen(Store& store) {
  auto alle = TRY(bekannte_adressen(store, 20'000));
  // All mail names the user, who hardly ever means themselves when typing the first letters of a namesake.
  const auto eigene = TRY(eigene_adressen(store));
  std::ranges::stable_partition(
      alle, [&](const auto& jede) { return !std::ranges::binary_search(eigene, base::lower(jede.email)); });
  for (auto& jede : alle) jede.name = tamrek_core::zeigbarer_name({jede.email, std::move(jede.name)});
  return alle;
}

}  // namespace tamrek_app
