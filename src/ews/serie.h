#pragma once

#include <optional>
#include <string>

#include "core/wiederholung.h"
#include "core/zeitzone.h"
#include "ews/xml.h"

// How appointments repeat, in the words of Exchange.
namespace tamrek_ews {

// None for a rule that our record cannot hold.
std::optional<tamrek_core::Wiederholung> serie_lesen(const xml::Element& recurrence);
// The Recurrence element for a series that starts on this day; none for a rule that Exchange cannot hold.
std::optional<xml::Stueck> serie_schreiben(const tamrek_core::Wiederholung& regel,
                                           const tamrek_core::Datum& beginn);

}  // namespace tamrek_ews
