#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/eingaben.h"
#include "app/fehler.h"
#include "core/postfachart.h"
#include "store/store.h"

// What kernel and read views both ask about accounts.
namespace tamrek_app {

// The remembered main account; none when there is none or it is blank.
Result<std::optional<std::string>> hauptkonto(tamrek_store::Store& store);

// The account that a view is of: the named one just as it is, even an empty one, or the main one. "" without
// any.
Result<std::string> gemeintes_konto(tamrek_store::Store& store, const Kontowahl& konto = {});

// The account that an operation means: the named one, trimmed, or `haupt` when none is named.
std::string konto_oder_verbundenes(const Kontowahl& konto, std::string_view haupt);

// … as its address is written today: a letter may have been begun before the account was connected anew.
Result<std::string> heutiges_konto(tamrek_store::Store& store, const Kontowahl& konto);

// Where something goes that the user makes without naming a mailbox, while he is in `hier`: there, or, where
// that one is shared, into the one of his own through which it is opened. "" when he is in none: the main
// account.
Result<std::string> eigenes_konto(tamrek_store::Store& store, const std::string& hier);

// None when another version of the program has noted what this one doesn't know.
Result<std::optional<tamrek_core::Postfachart>> postfachart(tamrek_store::Store& store,
                                                            const std::string& konto);

// How many days of mail an account keeps here; 0 keeps everything.
Result<uint32_t> aufbewahrung(tamrek_store::Store& store, std::string_view konto);
Result<void> aufbewahrung_setzen(tamrek_store::Store& store, std::string_view konto,
                                 uint32_t tage);  // also for the mailboxes shared with the account

// Leaves only the tasks and notes that were made here and that no provider has.
Result<void> vom_anbieter_vergessen(tamrek_store::Store& store, const std::string& konto);

// The user's own addresses in lower case, sorted, each once.
Result<std::vector<std::string>> eigene_adressen(tamrek_store::Store& store);

}  // namespace tamrek_app
