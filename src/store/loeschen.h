#pragma once

#include "base/schrittweite.h"
#include "base/shutdown.h"
#include "store/datenbank.h"
#include "store/store.h"

// Deleting a message costs about 0.2 ms, half of it for the full text. One delete of a large mailbox would
// keep every other connection from writing for longer than it waits, and the user's commands would fail. So
// most of a large set goes first, in steps that nobody notices, with pauses between them.
namespace tamrek_store {

// An account that is being removed keeps its row until nothing is left of it, and has this setting.
#define ENTFERNTE_KONTEN "account_settings WHERE key = 'entfernt'"

// Between the steps of long work. What the end of the program cuts off goes on at the next start.
inline Result<void> andere_vorlassen() {
  if (base::rest(std::chrono::milliseconds(10))) return {};
  return std::unexpected(StoreError::datenbank("Das Programm wird beendet."));
}

// How many rows a step takes, so that nobody waits for it for longer than a moment.
inline base::Schrittweite schrittweite(uint32_t hoechstens) {
  return {(hoechstens + 3) / 4, hoechstens, std::chrono::milliseconds(40)};
}

// Takes steps of so many rows at most, until one says that it was the last.
template <class F>
Result<void> schrittweise(const Datenbank& db, uint32_t hoechstens, F&& schritt) {
  auto zeilen = schrittweite(hoechstens);
  while (TRY(schritt(zeilen.weite()))) {
    zeilen.geschafft(zeilen.weite(), db.zuletzt_gehalten());
    TRY(andere_vorlassen());
  }
  return {};
}

// What is to be deleted, as the three statements that need the same condition. Its parameters begin with ?2,
// for the first is the number of rows of a step. The order has an index, and ends with the time: such mail
// lies together in the file. In any other order each message costs twice as much, and pages of its own in the
// log.
struct Loeschmenge {
  Sql viele;             // whether it takes several steps
  Sql schritt;           // some of them
  Sql rest;              // all of them
  uint32_t bleiben = 0;  // so many at least, until the rest goes
};
#define LOESCHMENGE(bedingung, reihenfolge)                                          \
  Loeschmenge {                                                                      \
    "SELECT EXISTS (SELECT 1 FROM messages WHERE " bedingung " LIMIT 1 OFFSET ?1)",  \
        "DELETE FROM messages WHERE nr IN (SELECT nr FROM messages WHERE " bedingung \
        " ORDER BY " reihenfolge " LIMIT ?1) RETURNING id",                          \
        "DELETE FROM messages WHERE " bedingung " RETURNING id"                      \
  }
inline constexpr Loeschmenge alle_des_kontos = LOESCHMENGE("account = ?2", "received_at");

// Deletes in steps until few enough are left for one transaction. Answers the ids.
template <class... P>
Result<std::vector<ItemId>> nachrichten_vorab_loeschen(Datenbank& db, const Loeschmenge& menge,
                                                       const P&... parameter) {
  std::vector<ItemId> ids;
  // Each also merges a part of the full-text table, which takes the longer the more went at once.
  auto zeilen = schrittweite(50);
  while (TRY(db.one<bool>(menge.viele, menge.bleiben + zeilen.weite(), parameter...))) {
    if (!ids.empty()) TRY(andere_vorlassen());
    TRY(db.each(
        menge.schritt, [&](Row& row) { row.read(ids.emplace_back()); }, zeilen.weite(), parameter...));
    zeilen.geschafft(zeilen.weite(), db.zuletzt_gehalten());
  }
  return ids;
}

// Deletes the rest and adds their ids.
template <class... P>
Result<void> nachrichten_loeschen(Datenbank& db, const Loeschmenge& menge, std::vector<ItemId>& ids,
                                  const P&... parameter) {
  return db.each(
      menge.rest, [&](Row& row) { row.read(ids.emplace_back()); }, 0, parameter...);
}

// Takes the words of deleted mail out of the full-text table. The steps are small only beside mail that is
// there: words that nobody has any more go all at once.
Result<void> woerter_aussortieren(Datenbank& db);

}  // namespace tamrek_store
