#include "app/konto.h"

#include <algorithm>
#include <cstdint>

#include "app/kennung.h"
#include "base/try.h"
#include "base/unicode.h"
#include "store/adressen.h"
#include "store/aufgaben.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/notizen.h"

namespace tamrek_app {

using tamrek_store::Store;

Result<std::optional<std::string>> hauptkonto(Store& store) {
  std::optional<std::string> konto = TRY(meta(store, "ms_konto"));
  if (konto && base::blank(*konto)) konto.reset();
  return konto;
}

Result<std::string> gemeintes_konto(Store& store, const Kontowahl& konto) {
  if (konto) return *konto;
  return TRY(hauptkonto(store)).value_or("");
}

std::string konto_oder_verbundenes(const Kontowahl& konto, std::string_view haupt) {
  const std::string_view genannt = konto ? base::trim(*konto) : std::string_view();
  return std::string(genannt.empty() ? haupt : genannt);
}

Result<std::string> heutiges_konto(Store& store, const Kontowahl& konto) {
  std::string genannt = konto_oder_verbundenes(konto, TRY(gemeintes_konto(store)));
  return TRY(account_mit_adresse(store, genannt)).value_or(std::move(genannt));
}

Result<std::string> eigenes_konto(Store& store, const std::string& hier) {
  std::string eigenes = hier;
  if (const auto art = TRY(postfachart(store, hier)); art && art->geteilt)
    eigenes = TRY(konto_wert(store, hier, "eas_haupt")).value_or("");
  return TRY(account_da(store, eigenes)) ? eigenes : TRY(gemeintes_konto(store));
}

Result<std::optional<tamrek_core::Postfachart>> postfachart(Store& store, const std::string& konto) {
  return tamrek_core::Postfachart::aus(TRY(konto_wert(store, konto, "protokoll")).value_or("graph"));
}

Result<uint32_t> aufbewahrung(Store& store, std::string_view konto) {
  const std::optional<std::string> wert = TRY(konto_wert(store, konto, "aufbewahrung_tage"));
  return wert ? base::parse_u32(*wert).value_or(0) : 0;
}

namespace {

// The account and the shared mailboxes that hang on it.
Result<std::vector<std::string>> mit_angehaengten(Store& store, std::string_view konto) {
  std::vector<std::string> alle{std::string(konto)};
  for (const std::string& jedes : TRY(accounts(store)))
    if (jedes != konto && TRY(konto_wert(store, jedes, "eas_haupt")) == konto) alle.push_back(jedes);
  return alle;
}

}  // namespace

Result<void> aufbewahrung_setzen(Store& store, std::string_view konto, uint32_t tage) {
  for (const std::string& jedes : TRY(mit_angehaengten(store, konto)))
    TRY(set_konto_wert(store, jedes, "aufbewahrung_tage", std::to_string(tage)));
  return {};
}

Result<void> vom_anbieter_vergessen(Store& store, const std::string& konto) {
  for (const auto& aufgabe : TRY(aufgaben_lesen(store, konto, UINT32_MAX)))
    if (!ist_eigene_kennung("a", aufgabe.id))
      TRY(austragen(store, tamrek_store::Eintragsart::aufgabe, konto, aufgabe.id));
  for (const auto& notiz : TRY(notizen_lesen(store, konto, UINT32_MAX)))
    if (!ist_eigene_kennung("n", notiz.id))
      TRY(austragen(store, tamrek_store::Eintragsart::notiz, konto, notiz.id));
  return {};
}

Result<std::vector<std::string>> eigene_adressen(Store& store) {
  std::vector<std::string> adressen = TRY(accounts(store));
  std::ranges::move(TRY(vermerkte_adressen(store)), std::back_inserter(adressen));
  for (std::string& adresse : adressen) adresse = base::lower(base::trim(adresse));
  std::erase_if(adressen, [](const std::string& adresse) { return !adresse.contains('@'); });
  std::ranges::sort(adressen);
  adressen.erase(std::ranges::unique(adressen).begin(), adressen.end());
  return adressen;
}

}  // namespace tamrek_app
