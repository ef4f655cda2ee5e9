#pragma once

#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/auftrag.h"
#include "store/store.h"
#include "sync/absprache.h"

namespace tamrek_sync {

// What the user changed in stored messages and the provider has yet to learn. A message as the provider still
// sees it must pass through here before it is stored, or the change would vanish from the screen, and a
// message that was moved away would come back under an id that is about to end.
class OffeneAenderungen {
public:
  // With what was carried out since `abruf`, for messages that were asked for then.
  static tamrek_store::Result<OffeneAenderungen> lesen(tamrek_store::Store& store, std::string_view account,
                                                       const Absprache::Abruf& abruf);

  // False when the user has moved or deleted the message: then it must not be stored.
  bool anwenden(tamrek_core::Message& message) const;

private:
  void aufnehmen(tamrek_core::Mutation mutation);

  std::unordered_map<tamrek_core::ItemId, std::vector<tamrek_core::Mutation>> je_nachricht_;
};

}  // namespace tamrek_sync
