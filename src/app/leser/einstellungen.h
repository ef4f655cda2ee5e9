#pragma once

#include <map>

#include "app/eingaben.h"
#include "app/fehler.h"

namespace tamrek_store {
class Store;
}

// The user's preferences.
namespace tamrek_app {

using tamrek_store::Store;

struct KategorieDto;
struct MeldungKontoDto;

Result<bool> klick_liest(Store& store);
Result<void> klick_liest_setzen(Store& store, bool an);
Result<bool> telefon_waehlt(Store& store);
Result<void> telefon_waehlt_setzen(Store& store, bool an);
Result<bool> meldungen_an(Store& store);  // of new mail, all accounts
Result<void> meldungen_setzen(Store& store, bool an);
Result<bool> meldungen_fuer(Store& store, std::string_view konto);  // false also when they are off for all
Result<void> meldungen_fuer_setzen(Store& store, std::string_view konto, bool an);
Result<std::vector<MeldungKontoDto>> meldungen_postfaecher(Store& store);  // each account's own switch
Result<std::map<std::string, std::string>> kalender_farben(Store& store);
Result<void> kalender_farbe_setzen(Store& store, std::string_view kalender,
                                   const std::optional<std::string>& farbe);
Result<std::vector<KategorieDto>> kategorie_farben(Store& store);
Result<void> kategorie_farbe_setzen(Store& store, std::string_view name, std::string_view farbe);
Result<void> kategorie_vergessen(Store& store, std::string_view name);
Result<std::string> rueckmeldung_ziel(Store& store);
Result<void> rueckmeldung_ziel_setzen(Store& store, std::string_view ziel);
// How many days mail is kept on this computer, 0 for ever. It is one value for all mailboxes, but each may
// have been connected with its own: then the shortest is shown, and choosing one deletes wherever it is
// shorter than before.
Result<uint32_t> kuerzeste_aufbewahrung(Store& store);
Result<void> set_aufbewahrung(Store& store, uint32_t tage);
Result<uint64_t> aufbewahrung_loescht(Store& store, uint32_t tage, int64_t jetzt);

}  // namespace tamrek_app
