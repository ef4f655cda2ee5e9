#pragma once

#include "app/eingaben.h"
#include "app/fehler.h"
#include "store/suche.h"

// The search for mail, and for the user's reply to a message.
namespace tamrek_app {

using tamrek_store::Store;

struct AntwortSucheDto;
struct SuchergebnisDto;

// `weite` is "ordner", "alles", or anything else for one account; `konto` is trimmed.
Result<SuchergebnisDto> suche(Store& store, std::string_view anfrage, std::string_view weite,
                              const Kontowahl& konto, const std::optional<std::string>& ordner,
                              const tamrek_store::Suchfilter& filter, uint32_t grenze, bool nach_datum);
Result<AntwortSucheDto> antwort_suchen(Store& store, const Kontowahl& konto, std::string_view id);

}  // namespace tamrek_app
