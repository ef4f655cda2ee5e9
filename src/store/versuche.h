#pragma once

#include "core/anlauf.h"
#include "core/neuanlagen.h"
#include "store/store.h"

// What a provider was asked to make, change, move or answer, until its outcome is known here. It is on the
// disk before the provider is asked, so that another attempt finds what an earlier one has done, also after a
// new start.
namespace tamrek_store {

struct Versuch {
  tamrek_core::Neuanlage anlage;
  std::vector<std::string> inhalte;  // what the provider may have of earlier attempts, the oldest first
  // The account of an earlier attempt that may have got through. This one hasn't begun.
  std::optional<std::string> woanders = {};
};

// The same `nummer` is the same attempt, whatever it says by now. Without one, what says just the same as
// another one of this hour.
Result<Versuch> versuch_beginnen(Store& store, std::string_view account, const std::string& inhalt,
                                 const std::optional<std::string>& nummer = {});
// One that said the same and whose outcome nobody has heard, to find out what the provider has made of it.
Result<std::optional<Versuch>> offener_versuch(Store& store, std::string_view account,
                                               const std::string& inhalt);
// The provider says that it has made nothing. Whoever tries again looks for it all the same.
Result<void> versuch_abgelehnt(Store& store, std::string_view marke);
Result<void> versuch_beenden(Store& store, std::string_view marke);

// Those whose number begins like this.
Result<std::vector<Versuch>> versuche(Store& store, std::string_view account, std::string_view anfang);

// The next attempt at a change of something that the provider has. `was` tells it from all others. A power
// cut may forget it: nobody waits for the disk with each of a thousand.
tamrek_core::Anlauf anlauf(Store& store, std::string_view account, std::string_view was);
Result<void> anlauf_beenden(Store& store, std::string_view was);
Result<void> anlaeufe_vergessen(Store& store, std::string_view account);  // another server knows of none

}  // namespace tamrek_store
