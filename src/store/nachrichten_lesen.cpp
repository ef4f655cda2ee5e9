#include "store/nachrichten_lesen.h"

#include <algorithm>

#include "base/unicode.h"
#include "core/entwurf.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/loeschen.h"
#include "store/packen.h"
#include "store/postausgang.h"
#include "store/spalten.h"

namespace tamrek_store {

static void read_row(Row& row, MessageRow& zeile) {
  MessageRow::each_field(zeile, [&](std::string_view, auto& feld) { row.read(feld); });
  row.read(zeile.anlass, zeile.anhaenge, zeile.body_text, zeile.body_html);
  if (zeile.body_html) zeile.body_html = entpackt(*zeile.body_html);
}

namespace {

// Reads a MessageRow.
std::string zeile(std::string_view anhaenge_und_text, std::string_view welche) {
  return "SELECT " + spalten<MessageRow>() +
         ", anlass_art, anlass_start, anlass_ende, anlass_ort, einladung_art, einladung_zusage, " +
         std::string(anhaenge_und_text) + " FROM messages WHERE " + std::string(welche);
}
std::string ganze_zeile(std::string_view welche) {
  return zeile("anhaenge, body_text, body_html", welche);
}
// Lists leave out the body, which can be megabytes, and the attachments; they take the beginning of the text.
std::string listenzeile(std::string_view welche) {
  return zeile("'', vorschau, NULL", welche);
}

Result<std::vector<MessageRow>> aelteste_zuerst(Result<std::vector<MessageRow>> zeilen) {
  if (zeilen) std::ranges::reverse(*zeilen);
  return zeilen;
}

}  // namespace

Result<std::optional<MessageRow>> message_row(Store& store, std::string_view account, std::string_view id) {
  return store.db().first<MessageRow>(Sql::aus<[] { return ganze_zeile("account = ?1 AND id = ?2"); }>(),
                                      account, id);
}

// Message ?2 of mailbox ?1, whatever it is called by now: it can get another id between two questions.
#define DIESE_NACHRICHT                                                                              \
  "account = ?1 AND id = coalesce((SELECT heute FROM kennungen WHERE account = ?1 AND frueher = ?2 " \
  "AND heute <> ''), ?2)"

Result<std::optional<MessageRow>> gezeigte_nachricht(Store& store, std::string_view account,
                                                     std::string_view id) {
  return store.db().first<MessageRow>(Sql::aus<[] { return ganze_zeile(DIESE_NACHRICHT); }>(), account, id);
}

Result<std::vector<std::string>> verweise(Store& store, std::string_view account, std::string_view id) {
  const ItemId heutige = heutige_kennung(store, account, id).value_or(ItemId(id));
  // A draft has none of its own: it goes on with those that it was begun with.
  const auto entwurf = TRY(store.db().first<std::string>(
      "SELECT coalesce(extensions ->> ?3, '') FROM messages WHERE account = ?1 AND id = ?2 AND folder IN "
      "(SELECT id FROM folders WHERE account = ?1 AND role = 'drafts')",
      account, heutige, tamrek_core::entwurf_bezug));
  if (entwurf) {
    std::vector<std::string> alle;
    for (const std::string_view jeder : base::split(*entwurf, ' '))
      if (!jeder.empty()) alle.emplace_back(jeder);
    return alle;
  }
  // They stand in lines of a header, so nothing else may look like one.
  return store.db().all<std::string>(
      "SELECT internet_id FROM (SELECT m.internet_id, m.received_at, m.nr, m.id = ?2 AS letzte FROM messages "
      "m JOIN messages diese ON diese.account = ?1 AND diese.id = ?2 WHERE m.account = ?1 AND (m.id = ?2 OR "
      "m.thread = diese.thread AND m.thread <> '' AND m.received_at < diese.received_at) AND m.internet_id "
      "GLOB '<?*>' AND m.internet_id NOT GLOB '*[^!-~]*' AND length(m.internet_id) < 900 AND "
      "diese.internet_id <> '' ORDER BY letzte DESC, m.received_at DESC, m.nr DESC LIMIT 20) ORDER BY "
      "letzte, "
      "received_at, nr",
      account, heutige);
}

Result<std::optional<Nachrichtenstelle>> beantwortete(Store& store, std::string_view account,
                                                      std::string_view id) {
  const ItemId entwurf = heutige_kennung(store, account, id).value_or(ItemId(id));
  const auto anderswo = TRY(
      store.db().first<std::string>("SELECT extensions ->> ?3 FROM messages WHERE account = ?1 AND id = ?2 "
                                    "AND extensions ->> ?3 IS NOT NULL",
                                    account, entwurf, tamrek_core::entwurf_antwort));
  if (anderswo) {
    const size_t ende = anderswo->find(' ');
    return Nachrichtenstelle{anderswo->substr(0, ende), anderswo->substr(ende + 1)};
  }
  const auto alle = TRY(verweise(store, account, entwurf));
  if (alle.empty()) return std::nullopt;
  auto davor = TRY(store.db().first<ItemId>(
      "SELECT m.id FROM messages m JOIN messages e ON e.account = ?1 AND e.id = ?2 WHERE m.account = ?1 AND "
      "m.thread = e.thread AND m.thread <> '' AND m.internet_id = ?3 AND m.id <> ?2 LIMIT 1",
      account, entwurf, alle.back()));
  if (!davor) return std::nullopt;
  return Nachrichtenstelle{AccountId(account), std::move(*davor)};
}

Result<std::optional<std::string>> absender_von(Store& store, std::string_view account, std::string_view id) {
  return store.db().first<std::string>("SELECT from_email FROM messages WHERE account = ?1 AND id = ?2",
                                       account, id);
}

Result<Empfaenger> empfaenger_von(Store& store, std::string_view account, std::string_view id) {
  Empfaenger empfaenger;
  TRY(store.db().each(
      "SELECT an_liste, cc_liste, bcc_liste FROM messages WHERE " DIESE_NACHRICHT,
      [&](Row& row) {
        row.read(json_oder_leer(empfaenger.to), json_oder_leer(empfaenger.cc),
                 json_oder_leer(empfaenger.bcc));
      },
      account, id));
  return empfaenger;
}

Result<void> nachrichtenliste(Store& store, std::string_view account, const Listenwahl& wahl,
                              const std::function<void(MessageRow)>& zeile) {
  const auto lesen = [&](Row& row) {
    if (wahl.gewollt && !wahl.gewollt(row.abdruck())) return;
    MessageRow gelesen;
    row.read(gelesen);
    zeile(std::move(gelesen));
  };
  if (wahl.folder)
    return store.db().each(
        Sql::aus<[] {
          return listenzeile(
              "account = ?1 AND folder = ?2 ORDER BY received_at DESC, nr DESC LIMIT ?3 OFFSET ?4");
        }>(),
        lesen, account, *wahl.folder, wahl.n, wahl.ab);
  return store.db().each(
      Sql::aus<[] {
        return listenzeile("account = ?1 ORDER BY received_at DESC, nr DESC LIMIT ?2 OFFSET ?3");
      }>(),
      lesen, account, wahl.n, wahl.ab);
}

Result<std::vector<MessageRow>> faden(Store& store, std::string_view account, std::string_view thread,
                                      uint32_t n, int64_t bis) {
  return aelteste_zuerst(store.db().all<MessageRow>(
      Sql::aus<[] {
        return ganze_zeile(
            "account = ?1 AND thread = ?2 AND received_at <= ?4 ORDER BY received_at DESC, nr DESC LIMIT ?3");
      }>(),
      account, thread, n, bis));
}

Result<std::vector<MessageRow>> faden_leicht(Store& store, std::string_view account, std::string_view thread,
                                             uint32_t n) {
  return aelteste_zuerst(store.db().all<MessageRow>(
      Sql::aus<[] {
        return listenzeile("account = ?1 AND thread = ?2 ORDER BY received_at DESC, nr DESC LIMIT ?3");
      }>(),
      account, thread, n));
}

Result<uint64_t> message_count(Store& store, std::string_view account) {
  return store.db().one<uint64_t>("SELECT COALESCE(SUM(gesamt), 0) FROM ordner_stand WHERE account = ?1",
                                  account);
}

Result<uint64_t> messages_older_than(Store& store, std::string_view account, int64_t cutoff) {
  return store.db().one<uint64_t>("SELECT COUNT(*) FROM messages WHERE account = ?1 AND received_at < ?2",
                                  account, cutoff);
}

Result<std::vector<ItemId>> unvollstaendige_nachrichten(Store& store, std::string_view account,
                                                        std::string_view folder, uint32_t n) {
  return store.db().all<ItemId>(
      // Without the hint SQLite takes the index in the order of ids, and visits every message of the account.
      "SELECT id FROM messages INDEXED BY messages_ordner "
      "WHERE account = ?1 AND folder = ?2 AND received_at = 0 AND subject = '' "
      "AND from_email = '' ORDER BY id LIMIT ?3",
      account, folder, n);
}

Result<void> jede_kennung(Store& store, std::string_view account,
                          const std::function<void(std::string_view)>& kennung) {
  std::string id;
  return store.db().each(
      "SELECT id FROM messages WHERE account = ?1",
      [&](Row& row) {
        row.read(id);
        kennung(id);
      },
      account);
}

Result<std::optional<ItemId>> einladung_zu(Store& store, std::string_view account, std::string_view titel,
                                           int64_t beginn_ms, int64_t ende_ms) {
  // Without the plus, SQLite reads all mail by its time instead of the few invitations of this moment.
  return store.db().first<ItemId>(
      "SELECT id FROM messages WHERE account = ?1 AND anlass_art = 'termin' AND anlass_start = ?3 "
      "AND anlass_ende = ?4 AND einladung_art IN ('anfrage', 'aktualisierung') AND instr(subject, ?2) > 0 "
      "AND folder IN (SELECT id FROM folders WHERE account = ?1 AND role IN ('inbox', 'trash')) "
      "ORDER BY +received_at DESC LIMIT 1",
      account, titel, beginn_ms, ende_ms);
}

Result<std::vector<Nachrichtenkopf>> koepfe(Store& store, std::string_view account,
                                            const std::vector<ItemId>& ids) {
  return store.db().all<Nachrichtenkopf>(
      "SELECT id, folder, subject, received_at FROM messages "
      "WHERE account = ?1 AND id IN (SELECT value FROM json_each(?2))",
      account, base::to_json(ids));
}

}  // namespace tamrek_store
