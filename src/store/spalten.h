#pragma once

#include "base/unicode.h"
#include "store/datenbank.h"
#include "store/postausgang.h"

// Forms of columns that several operations share.
namespace tamrek_store {

// Jobs of the outbox for mail that is yet to be made; all others change a message.
#define IST_POST "art IN ('Send', 'SaveDraft', 'TakeBack')"

// The series that an appointment is a date of.
#define SERIENTERMIN \
  "coalesce(extensions ->> '$.\"graph.serientermin\"', extensions ->> '$.\"ews.serientermin\"')"

// The tasks that were made of message ?2 in mailbox ?1. Former versions named none when it was the task's
// own.
#define AUS_NACHRICHT "quelle_nachricht = ?2 AND iif(quelle_konto = '', account, quelle_konto) = ?1"

// Stores an appointment, contact, task or note, and writes nothing when all of it stands there already. Takes
// account, id, and a value for each column as they are named here.
inline std::string eintrag_merken(std::string_view tabelle, std::string_view felder,
                                  std::string_view bleibende = "wiederkennung",
                                  std::string_view anfangs = "") {
  std::string namen, werte, neue;
  const auto dazu = [&](std::string_view liste, const auto& neu) {
    for (const std::string_view jeder : base::split(liste, ','))
      if (const std::string name(base::trim(jeder)); !name.empty()) {
        namen += ", " + name;
        werte += ", ?";
        neue += ", " + neu(name);
      }
  };
  // Who stores an entry that he has just made doesn't know yet how it is known again.
  dazu(bleibende, [](const std::string& n) { return "COALESCE(NULLIF(excluded." + n + ", ''), " + n + ")"; });
  dazu(anfangs, [](const std::string& n) { return n; });
  dazu(felder, [](const std::string& n) { return "excluded." + n; });
  const std::string alle = "(" + namen.substr(2) + ")", danach = "(" + neue.substr(2) + ")";
  return "INSERT INTO " + std::string(tabelle) + " (account, id" + namen + ") VALUES (?, ?" + werte +
         ") ON CONFLICT(account, id) DO UPDATE SET " + alle + " = " + danach + " WHERE " + alle + " IS NOT " +
         danach;
}

// Queues a job. What the outbox tells of its message is as the message is now.
Result<bool> auftrag_eintragen(Datenbank& db, const NeuerAuftrag& auftrag);

// As kennungen.h has it, for whoever only looks at the file.
Result<ItemId> heutige_kennung(Datenbank& db, std::string_view account, std::string_view id);

// Reads the six columns anlass_art, anlass_start, anlass_ende, anlass_ort, einladung_art, einladung_zusage.
void read_row(Row& row, std::optional<tamrek_core::Anlass>& anlass);
void read_row(Row& row, tamrek_core::Antwort& antwort);

// The value as JSON text. It may hold text from outside, and a text that is not UTF-8 would make the whole
// row unreadable later; `feld` names it in the refusal.
template <class T>
Result<std::string> json_spalte(std::string_view feld, const T& wert) {
  std::string text = base::to_json(wert);
  if (base::is_valid_utf8(text)) return text;
  return std::unexpected(StoreError::datensatz(std::string(feld) + " unspeicherbar: invalid UTF-8"));
}

// The beginning of a text as lists show it.
std::optional<std::string> vorschau(const std::optional<std::string>& text);

// Enters new messages into the full-text table, at the end of a transaction.
Result<void> volltext_ergaenzen(Datenbank& db);

// Remember what messages bring along. `neu`: the message was not stored before, so its addresses count.
Result<void> korrespondenten_merken(Datenbank& db, const tamrek_core::Message& message, bool neu);
Result<void> kategorien_merken(Datenbank& db, const std::vector<std::string>& namen, int64_t jetzt);

}  // namespace tamrek_store
