#pragma once

#include "app/fehler.h"
#include "base/grund.h"
#include "base/leistung.h"
#include "base/result.h"
#include "core/fehler.h"

// How the failure of a provider reaches the user. Operations that only fetch or pass on something report it
// as one of syncing; those that change something the user named report it as the mailbox's.
namespace tamrek_app {

template <class T>
Result<T> vom_abgleich(tamrek_core::Result<T> ergebnis) {
  if (!ergebnis) return std::unexpected(ApiError::abgleich(ergebnis.error()));
  if constexpr (std::is_void_v<T>)
    return {};
  else
    return std::move(*ergebnis);
}

template <class T>
Result<T> vom_anbieter(tamrek_core::Result<T> ergebnis) {
  if (!ergebnis) return std::unexpected(ApiError::anbieter(ergebnis.error()));
  if constexpr (std::is_void_v<T>)
    return {};
  else
    return std::move(*ergebnis);
}

// For noting here what the provider has carried out already. When that fails, on a full disk for example, the
// change has succeeded all the same: whoever was told otherwise would repeat it, create an entry or invite
// people a second time. The next sync brings what is missing here.
template <class T, class E>
void nur_vermerken(const base::Result<T, E>& ergebnis) {
  if (!ergebnis)
    tamrek::leistung::fehler("Beim Anbieter gespeichert, hier nicht: " + ergebnis.error().text());
}

// What was to be deleted and isn't there needs no more.
inline Result<void> weg_ist_weg(Result<void> geloescht) {
  return !geloescht && geloescht.error().grund() == base::Grund::weg ? Result<void>() : geloescht;
}

inline std::unexpected<ApiError> ordner_schon_da(const std::string& name) {
  return std::unexpected(ApiError::ungueltig("„" + name + "\" gibt es an dieser Stelle schon."));
}

inline bool gibt_es_schon(const tamrek_core::Error& error) {
  return error.status() == 409 || error.message().contains("ErrorFolderExists");
}

// For new folders. The user may not see the one that has the name already: it came from another device a
// moment ago, or it is of another kind.
template <class T>
Result<T> neuer_ordner(const std::string& name, tamrek_core::Result<T> ergebnis) {
  if (!ergebnis && gibt_es_schon(ergebnis.error())) return ordner_schon_da(name);
  return vom_anbieter(std::move(ergebnis));
}

}  // namespace tamrek_app
