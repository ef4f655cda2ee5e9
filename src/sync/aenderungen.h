#pragma once

#include <set>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/auftrag.h"
#include "store/store.h"
#include "sync/absprache.h"

namespace tamrek_sync {

// The message as this edit leaves it, apart from the folder.
void eintragen(const tamrek_core::Mutation& was, tamrek_core::Message& message);

// What the user changed in stored messages and the provider has yet to learn. A message as the provider still
// sees it must pass through here before it is stored, or the change would vanish from the screen.
class OffeneAenderungen {
public:
  // With what was carried out since `abruf`, for messages that were asked for then. In the transaction that
  // stores them: what the user does in between would be undone.
  static tamrek_store::Result<OffeneAenderungen> lesen(tamrek_store::Store& store, std::string_view account,
                                                       const Absprache::Abruf& abruf);

  // False when it must not be stored: the user has deleted it, or a move has ended its id.
  bool anwenden(tamrek_core::Message& message) const;

  // The user has written it here, and the provider has got it already. Until the answer is known it stands
  // here under the mark of its job.
  bool wird_erwartet(const tamrek_core::Message& message) const;

private:
  struct Aenderung {
    tamrek_core::Mutation was;
    bool ausgefuehrt = false;
  };
  void aufnehmen(tamrek_core::Mutation mutation, bool ausgefuehrt);

  std::unordered_map<tamrek_core::ItemId, std::vector<Aenderung>> je_nachricht_;
  std::set<std::pair<tamrek_core::FolderId, std::string>> erwartete_;  // with their Message-IDs
};

}  // namespace tamrek_sync
