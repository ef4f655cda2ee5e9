#pragma once

#include "store/store.h"

// What is made or moved while its answer may get lost. The mark is on disk before the provider is asked, and
// the same entry gets the same one until its outcome is known. `eintrag` is all that the user entered. The
// same `formular` gets the same mark whatever it holds, also after a new start of the program.
namespace tamrek_store {

Result<tamrek_core::Neuanlage> neuanlage_beginnen(Store& store, std::string_view account,
                                                  std::string_view eintrag,
                                                  const std::optional<std::string>& formular = {});
Result<void> neuanlage_unklar(Store& store, std::string_view marke, std::string_view stand);  // of a form
Result<void> neuanlage_abgelehnt(Store& store, std::string_view marke);  // all attempts of a form
// `id`: of what a form has made or changed.
Result<void> neuanlage_geklaert(Store& store, std::string_view marke, std::string_view eintrag = {},
                                std::string_view id = {});
// Nothing of it is left at the provider.
Result<void> neuanlage_vergessen(Store& store, std::string_view marke);

// The other account that this form was saved to.
Result<std::optional<std::string>> neuanlage_woanders(Store& store, std::string_view account,
                                                      std::string_view formular);
// The id that came of it, when the form held just this and all was well.
Result<std::optional<std::string>> neuanlage_erledigt(Store& store, std::string_view account,
                                                      std::string_view formular, std::string_view eintrag);
// Those without an outcome whose `eintrag` begins like this.
Result<std::vector<tamrek_core::Neuanlage>> neuanlagen_offen(Store& store, std::string_view account,
                                                             std::string_view anfang);

}  // namespace tamrek_store
