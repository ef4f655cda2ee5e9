#pragma once

#include <vector>

#include "core/fehler.h"
#include "core/modell.h"
#include "store/store.h"

namespace tamrek_sync {

// Whether two listings of a mailbox's folders have none in common: it lies on another server now, and all its
// ids are others.
bool auf_anderem_server(const std::vector<tamrek_core::Folder>& bisher,
                        const std::vector<tamrek_core::Folder>& jetzt);

// What fails there until a sync has led to the present ids.
tamrek_core::Error andere_kennungen();

// What the user has set for the folders of such a mailbox holds for those that they are now, and its waiting
// jobs go there.
tamrek_store::Result<void> mitziehen(tamrek_store::Store& store, std::string_view account,
                                     const std::vector<tamrek_core::Folder>& bisher,
                                     const std::vector<tamrek_core::Folder>& jetzt);

inline constexpr std::string_view zielordner_weg = "Den Zielordner gibt es nicht mehr.";

// Another device has thrown a folder away into which a waiting job was to move something. Whoever has ordered
// that still saw it in its place, and would lose the message with the bin: it stays where it is.
tamrek_store::Result<void> weggeworfenes_meiden(tamrek_store::Store& store, std::string_view account,
                                                const std::vector<tamrek_core::Folder>& bisher,
                                                const std::vector<tamrek_core::Folder>& jetzt);

}  // namespace tamrek_sync
