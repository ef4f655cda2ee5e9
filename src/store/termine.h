#pragma once

#include "store/store.h"

// Appointments.
namespace tamrek_store {

Result<void> termin_merken(Store& store, const tamrek_core::CalendarEvent& event);
Result<std::optional<tamrek_core::CalendarEvent>> termin_lesen(Store& store, std::string_view account,
                                                               std::string_view id);
// All that overlap.
Result<std::vector<tamrek_core::CalendarEvent>> termine_zwischen(Store& store, std::string_view account,
                                                                 int64_t von, int64_t bis);
// The dates of a series that are here beside it.
Result<std::vector<ItemId>> termine_der_serie(Store& store, std::string_view account, std::string_view serie);

}  // namespace tamrek_store
