#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "core/modell.h"
#include "core/wiederholung.h"
#include "core/zeitzone.h"
#include "core/zusammenfuehren.h"

// The service's JSON and the program's records. A member that is missing or of another type than expected
// counts as absent; only identifiers are required. Errors are German texts.
namespace tamrek_graph {

using namespace tamrek_core;
using base::Json;

// modell_mail.cpp
extern const char* const mailfelder;  // what message_aus_json() reads, as $select names it
std::optional<Message> message_aus_json(const Json& json, const AccountId& account);
bool vollstaendige_mail(const Json& json);      // whether a change carries all that a stored message needs
bool ist_ereignis_nachricht(const Json& json);  // an invitation, its answer or its cancellation
// Without its role: names say nothing about it.
std::optional<Folder> folder_aus_json(const Json& json, const AccountId& account);
std::optional<Address> adresse_aus_json(const Json& json);
Zusage zusage_aus_json(const Json& event);

// modell_zeit.cpp
// Wall clock as if it were UTC, and the offset in minutes when the text carries one.
base::Result<std::pair<int64_t, std::optional<int>>> wanduhr(const Json& json);
base::Result<int64_t> zeit_aus_graph(const Json& json);  // refuses zones other than UTC
base::Result<int64_t> tag_aus_graph(const Json& json);   // UTC midnight of the day meant
Json zeit_nach_graph(int64_t ms, const Zeitzone& zone);

// Properties that the service has no member for. Exchange knows them under the same names.
inline constexpr const char* eigenschaften = "singleValueExtendedProperties";
inline constexpr const char* sendemarkenfeld =
    "String {00020329-0000-0000-c000-000000000046} Name TAMREK-Sendemarke";
inline constexpr const char* puenktlichkeitsfeld =
    "String {00020329-0000-0000-c000-000000000046} Name TAMREK-Puenktlich";
inline Json eigenschaft(const char* feld, const std::string& wert) {
  return Json::object({{"id", feld}, {"value", wert}});
}

// modell_termin.cpp
base::Result<CalendarEvent> termin_aus_json(const Json& json, const AccountId& account,
                                            const CollectionId& kalender);
// What differs from `alt`, or everything without one.
base::Result<Json> termin_nach_json(const CalendarEvent& event, const CalendarEvent* alt,
                                    const Zeitzone& zone);
Json teilnehmer_nach_json(const std::vector<Address>& teilnehmer);
std::optional<Wiederholung> wiederholung_aus_json(const Json& json);
// The days since 1970 of a series from its first day on, for patterns like "each first Monday", too, which
// the record above can't hold.
std::vector<int64_t> tage_aus_json(const Json& recurrence, int64_t erster, int64_t bis);
Json wiederholung_nach_json(const Wiederholung& wiederholung, const Datum& beginn, const Zeitzone& zone);

// modell_kontakt.cpp
std::optional<Contact> kontakt_aus_json(const Json& json, const AccountId& account,
                                        const CollectionId& folder);
// What differs from `alt`, which was just read from `bisher`; or everything without one.
Json kontakt_nach_json(const Contact& contact, const Contact* alt = nullptr, const Json& bisher = {});
Anschriften anschriften_aus_json(const Json& json);
void anschriften_schreiben(const Anschriften& neue, const Anschriften& bisher, Json& json);

// Plain text of a body object; its HTML as well when it has any.
struct Inhalt {
  std::string text, html;
};
std::optional<Inhalt> inhalt_aus_json(const Json& body);

}  // namespace tamrek_graph
