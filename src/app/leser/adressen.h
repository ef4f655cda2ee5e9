#pragma once

#include "app/eingaben.h"
#include "app/fehler.h"
#include "store/adressen.h"

// Salutations, the user's own addresses, and the known ones.
namespace tamrek_app {

using tamrek_store::Store;

Result<std::optional<tamrek_store::AnredeEintrag>> anrede(Store& store, const Kontowahl& konto,
                                                          std::string_view adresse);
Result<std::vector<tamrek_store::AnredeEintrag>> anreden(Store& store, const Kontowahl& konto);
// False when the text holds no address.
Result<bool> anrede_setzen(Store& store, const Kontowahl& konto, std::string_view adresse,
                           tamrek_store::Anrede anrede, int64_t now);
Result<bool> anrede_vergessen(Store& store, const Kontowahl& konto, std::string_view adresse);
// Learns the salutation from a received message; answers it when it is new and clear.
Result<std::optional<tamrek_store::Anrede>> anrede_erschliessen(Store& store, const Kontowahl& konto,
                                                                std::string_view id, int64_t now);
Result<void> bin_ich_setzen(Store& store, const std::vector<std::string>& adressen, bool eigen, int64_t now);
// For completion, most used first, the user last.
Result<std::vector<tamrek_store::BekannteAdresse>> adressen(Store& store);

}  // namespace tamrek_app
