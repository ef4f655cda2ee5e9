#pragma once

#include "app/anbieter.h"
#include "app/dto/ablage.h"
#include "app/kennung.h"
#include "app/konto.h"
#include "app/postfach.h"
#include "app/sicht_dto.h"
#include "base/try.h"
#include "base/unicode.h"

// What the operations on tasks and on notes share. Both can exist on this computer alone: when no provider
// was at hand that keeps them, or when the user wanted it so. Such an item never reaches a provider.
namespace tamrek_app {

using tamrek_core::Backend;

struct Ablageart {
  const char* prefix;  // of ids made here
  bool tamrek_core::Capabilities::*beim_anbieter;
};
inline constexpr Ablageart aufgaben_ablage{"a", &tamrek_core::Capabilities::tasks};
inline constexpr Ablageart notizen_ablage{"n", &tamrek_core::Capabilities::notes};

// The provider that has to carry out a change, or null when the store alone has the item.
inline Backend* anbieter_fuer(const Postfach& postfach, const std::string& id, const Ablageart& art) {
  if (ist_eigene_kennung(art.prefix, id)) return nullptr;
  const auto backend = postfach.backend();
  return backend && (*backend)->capabilities().*art.beim_anbieter ? *backend : nullptr;
}

// Whether an error of Exchange says that there is no such item; deleting it has then succeeded.
inline bool kennung_unbekannt(std::string_view text) {
  return text.contains("ErrorInvalidIdMalformed") || text.contains("ErrorItemNotFound");
}

}  // namespace tamrek_app
