#pragma once

#include "store/store.h"

// Contacts. Those without a folder belong to the account's default folder.
namespace tamrek_store {

Result<uint64_t> kontakt_merken(Store& store,
                                const tamrek_core::Contact& contact);  // how many addresses are noted
Result<std::optional<tamrek_core::Contact>> kontakt_lesen(Store& store, std::string_view account,
                                                          std::string_view id);
Result<std::vector<tamrek_core::Contact>> kontakte_in(Store& store, std::string_view account,
                                                      const std::optional<CollectionId>& ordner);
Result<std::vector<tamrek_core::Contact>> kontakte_finden(Store& store, std::string_view account,
                                                          std::string_view text,
                                                          const std::optional<CollectionId>& ordner,
                                                          uint32_t n);
Result<std::optional<tamrek_core::Contact>> kontakt_mit_adresse(Store& store, std::string_view account,
                                                                std::string_view address);

}  // namespace tamrek_store
