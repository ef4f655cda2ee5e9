#pragma once

#include "store/store.h"

// Notes.
namespace tamrek_store {

Result<void> notiz_merken(Store& store, const tamrek_core::Note& note);  // keeps the stored time of creation
Result<std::optional<tamrek_core::Note>> notiz_lesen(Store& store, std::string_view account,
                                                     std::string_view id);
Result<void> notiz_ablegen(Store& store, std::string_view account, std::string_view id,
                           std::string_view ordner);
Result<std::vector<tamrek_core::Note>> notizen_lesen(Store& store, std::string_view account, uint32_t n);
Result<std::vector<tamrek_core::Note>> notizen_im_ordner(Store& store, std::string_view account,
                                                         std::string_view ordner, uint32_t n);
Result<std::vector<tamrek_core::Note>> notizen_finden(Store& store, std::string_view account,
                                                      std::string_view text, uint32_t n);

}  // namespace tamrek_store
