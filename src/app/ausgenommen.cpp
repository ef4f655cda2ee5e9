#include "app/ausgenommen.h"

#include "agent/vorpruefung.h"
#include "base/try.h"
#include "base/unicode.h"
#include "store/konten.h"

namespace tamrek_app {

Result<std::optional<KiUmfang>> ki_umfang(tamrek_store::Store& store, std::string_view konto) {
  const std::string text = TRY(konto_wert(store, konto, "ki_umfang")).value_or("");
  if (base::blank(text)) return std::nullopt;
  return base::enum_from<KiUmfang>(base::lower_ascii(base::trim(text))).value_or(KiUmfang::knopf);
}

std::string ki_ausgeschaltet(const std::string& konto) {
  return "Für das Postfach " + konto + " ist die KI ausgeschaltet (Einstellungen → KI).";
}

Result<void> ki_erlaubt(tamrek_store::Store& store, const std::string& konto) {
  if (TRY(ki_umfang(store, konto)) != KiUmfang::aus) return {};
  return std::unexpected(ApiError::ungueltig(ki_ausgeschaltet(konto)));
}

Result<std::vector<std::string>> ki_gesperrt(tamrek_store::Store& store) {
  std::vector<std::string> liste;
  const std::string text = TRY(meta(store, "ki_gesperrt")).value_or("");
  for (const std::string_view zeile : base::split(text, '\n'))
    if (!base::blank(zeile)) liste.emplace_back(base::trim(zeile));
  return liste;
}

Result<Ausgenommene> Ausgenommene::lesen(tamrek_store::Store& store) {
  Ausgenommene alle;
  for (const std::string& konto : TRY(accounts(store)))
    if (TRY(ki_umfang(store, konto)) == KiUmfang::aus) alle.postfaecher_.insert(konto);
  alle.absender_ = TRY(ki_gesperrt(store));
  return alle;
}

bool Ausgenommene::absender(std::string_view adresse) const {
  return tamrek_agent::vorpruefung::gesperrt(adresse, absender_).has_value();
}

}  // namespace tamrek_app
