#include "store/termine.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/spalten.h"

// Appointments.
namespace tamrek_store {

using tamrek_core::CalendarEvent;

#define TERMINFELDER                                                                              \
  "kalender, titel, beginn_ms, ende_ms, ganztaegig, ort, organisator, teilnehmer, wiederholung, " \
  "extensions, nachricht"
#define TERMINZEILE "SELECT account, id, wiederkennung, " TERMINFELDER " FROM termine "

void read_row(Row& row, CalendarEvent& event) {
  row.read(event.account, event.id, event.wiederkennung, event.collection, event.titel, event.beginn_ms,
           event.ende_ms, event.ganztaegig, event.ort, json(event.organisator), json(event.teilnehmer),
           event.wiederholung, json(event.extensions), event.nachricht);
}

Result<void> termin_merken(Store& store, const CalendarEvent& event) {
  if (event.id.empty()) return std::unexpected(StoreError::datensatz("Termin ohne Kennung"));
  std::optional<std::string> organisator;
  if (event.organisator) organisator = TRY(json_spalte("Organisator", *event.organisator));
  // Dates of a series may get ids that others of them had before.
  TRY(steht_fuer_sich(store, event.account, event.id));
  return store.db().run(Sql::aus<[] { return eintrag_merken("termine", TERMINFELDER); }>(), event.account,
                        event.id, event.wiederkennung, event.collection, event.titel, event.beginn_ms,
                        event.ende_ms, event.ganztaegig, event.ort, organisator,
                        TRY(json_spalte("Teilnehmer", event.teilnehmer)), event.wiederholung,
                        TRY(json_spalte("Erweiterungen", event.extensions)), event.nachricht);
}

Result<std::optional<CalendarEvent>> termin_lesen(Store& store, std::string_view account,
                                                  std::string_view id) {
  return store.db().first<CalendarEvent>(TERMINZEILE "WHERE account = ?1 AND id = ?2", account, id);
}

Result<std::vector<CalendarEvent>> termine_zwischen(Store& store, std::string_view account, int64_t von,
                                                    int64_t bis) {
  return store.db().all<CalendarEvent>(
      TERMINZEILE "WHERE account = ?1 AND ende_wirksam > ?2 AND beginn_ms < ?3 ORDER BY beginn_ms, id",
      account, von, bis);
}

Result<std::vector<ItemId>> termine_der_serie(Store& store, std::string_view account,
                                              std::string_view serie) {
  return store.db().all<ItemId>("SELECT id FROM termine WHERE account = ?1 AND ?2 = " SERIENTERMIN, account,
                                serie);
}

}  // namespace tamrek_store
