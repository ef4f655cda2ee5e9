#include <algorithm>

#include "agent/anrede.h"
#include "app/konto.h"
#include "app/leser.h"
#include "app/leser/texte.h"
#include "app/sicht_dto.h"
#include "base/unicode.h"

// Salutations, the user's own addresses, and the known ones.
namespace tamrek_app {

using tamrek_store::Anrede;
using tamrek_store::AnredeEintrag;

namespace {

// The text between the last "<" and the last ">" with what stands before it.
std::optional<std::pair<std::string_view, std::string_view>> name_und_adresse(std::string_view text) {
  const size_t auf = text.rfind('<'), zu = text.rfind('>');
  if (auf == text.npos || zu == text.npos || auf > zu) return std::nullopt;
  return {{text.substr(0, auf), text.substr(auf + 1, zu - auf - 1)}};
}

}  // namespace

std::string blanke_adresse(std::string_view text) {
  const auto teile = name_und_adresse(text);
  return std::string(base::trim(teile ? teile->second : text));
}

std::optional<std::string> name_vor_adresse(std::string_view text) {
  const auto teile = name_und_adresse(text);
  if (!teile) return std::nullopt;
  std::string_view name = base::trim(teile->first);
  name.remove_prefix(std::min(name.find_first_not_of('"'), name.size()));
  name = base::trim(name.substr(0, name.find_last_not_of('"') + 1));
  if (name.empty()) return std::nullopt;
  return std::string(name);
}

Result<std::optional<AnredeEintrag>> Leser::anrede(const Kontowahl& konto, std::string_view adresse) {
  return store_.anrede_lesen(TRY(sicht(konto)).account, adresse);
}

Result<std::vector<AnredeEintrag>> Leser::anreden(const Kontowahl& konto) {
  return store_.anreden(TRY(sicht(konto)).account);
}

Result<bool> Leser::anrede_setzen(const Kontowahl& konto, std::string_view adresse, Anrede anrede,
                                  int64_t now) {
  return TRY(store_.anrede_setzen(TRY(sicht(konto)).account, adresse, anrede, now));
}

Result<bool> Leser::anrede_vergessen(const Kontowahl& konto, std::string_view adresse) {
  return TRY(store_.anrede_vergessen(TRY(sicht(konto)).account, adresse));
}

Result<std::optional<Anrede>> Leser::anrede_erschliessen(const Kontowahl& konto, std::string_view id,
                                                         int64_t now) {
  const std::string account = TRY(sicht(konto)).account;
  const auto nachricht = TRY(store_.message_row(account, id));
  if (!nachricht || base::equal_ignoring_ascii_case(nachricht->from_email, account)) return std::nullopt;
  const auto befund = tamrek_agent::anrede::anrede(nachricht->body_text.value_or(""));
  if (befund.urteil != tamrek_agent::anrede::Anredebefund::Urteil::sicher) return std::nullopt;
  const Anrede anrede = befund.sie ? Anrede::sie : Anrede::du;
  const int64_t wann = std::min(now, nachricht->received_at);
  if (!TRY(store_.anrede_vormerken(account, nachricht->from_email, anrede, wann))) return std::nullopt;
  return anrede;
}

Result<void> Leser::bin_ich_setzen(const std::vector<std::string>& adressen, bool eigen, int64_t now) {
  for (const std::string& adresse : adressen)
    TRY(eigen ? store_.eigene_adresse_setzen(adresse, now) : store_.eigene_adresse_vergessen(adresse));
  return {};
}

Result<std::vector<std::string>> Leser::eigene_adressen() {
  return tamrek_app::eigene_adressen(store_);
}

Result<std::vector<AdresseDto>> Leser::adressen() {
  TRY(store_.adressen_nachtragen());
  return je(TRY(store_.bekannte_adressen(20'000)), adresse_dto);
}

}  // namespace tamrek_app
