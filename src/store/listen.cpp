#include <algorithm>

#include "base/unicode.h"
#include "core/entwurf.h"
#include "store/datenbank.h"
#include "store/konten.h"
#include "store/loeschen.h"
#include "store/postausgang.h"
#include "store/spalten.h"

// Lists of messages.
namespace tamrek_store {

// The columns of a MessageRow. Lists leave out the body, which can be megabytes, and the attachments; they
// take the beginning of the text.
#define EINFACHE SPALTEN(LISTENFELDER, KOPFFELDER)
#define ANLASS "anlass_art, anlass_start, anlass_ende, anlass_ort, einladung_art, einladung_zusage"
#define KOPFSPALTEN "SELECT " EINFACHE ", " ANLASS ", "
#define ZEILE KOPFSPALTEN "anhaenge, body_text, body_html FROM messages "
#define LISTENZEILE KOPFSPALTEN "'', vorschau, NULL FROM messages "

#define INDEXZEILE                                            \
  "SELECT id, folder, subject, COALESCE(body_text, ''), "     \
  "COALESCE(NULLIF(from_name, ''), from_email), received_at " \
  "FROM messages "

namespace {

Result<std::vector<MessageRow>> aelteste_zuerst(Result<std::vector<MessageRow>> zeilen) {
  if (zeilen) std::ranges::reverse(*zeilen);
  return zeilen;
}

}  // namespace

Result<std::optional<MessageRow>> message_row(Store& store, std::string_view account, std::string_view id) {
  return store.db().first<MessageRow>(ZEILE "WHERE account = ?1 AND id = ?2", account, id);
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

Result<std::optional<std::string>> absender_von(Store& store, std::string_view account, std::string_view id) {
  return store.db().first<std::string>("SELECT from_email FROM messages WHERE account = ?1 AND id = ?2",
                                       account, id);
}

Result<void> nachrichtenliste(Store& store, std::string_view account,
                              const std::optional<std::string>& folder, uint32_t n,
                              const std::function<void(MessageRow)>& zeile, uint32_t ab) {
  const auto lesen = [&](Row& row) {
    MessageRow gelesen;
    row.read(gelesen);
    zeile(std::move(gelesen));
  };
  if (folder)
    return store.db().each(
        LISTENZEILE
        "WHERE account = ?1 AND folder = ?2 ORDER BY received_at DESC, nr DESC LIMIT ?3 OFFSET ?4",
        lesen, account, *folder, n, ab);
  return store.db().each(LISTENZEILE
                         "WHERE account = ?1 ORDER BY received_at DESC, nr DESC LIMIT ?2 OFFSET ?3",
                         lesen, account, n, ab);
}

Result<std::vector<MessageRow>> faden(Store& store, std::string_view account, std::string_view thread,
                                      uint32_t n, int64_t bis) {
  return aelteste_zuerst(
      store.db().all<MessageRow>(ZEILE "WHERE account = ?1 AND thread = ?2 AND received_at <= ?4 "
                                       "ORDER BY received_at DESC, nr DESC LIMIT ?3",
                                 account, thread, n, bis));
}

Result<std::vector<MessageRow>> faden_leicht(Store& store, std::string_view account, std::string_view thread,
                                             uint32_t n) {
  return aelteste_zuerst(store.db().all<MessageRow>(
      LISTENZEILE "WHERE account = ?1 AND thread = ?2 ORDER BY received_at DESC, nr DESC LIMIT ?3", account,
      thread, n));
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

Result<std::vector<ItemId>> delete_messages_older_than(Store& store, std::string_view account,
                                                       int64_t cutoff) {
  constexpr Loeschmenge menge = LOESCHMENGE("account = ?2 AND received_at < ?3");
  auto ids = TRY(nachrichten_vorab_loeschen(store.db(), menge, account, cutoff));
  TRY(nachrichten_loeschen(store.db(), menge, ids, account, cutoff));
  return ids;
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

Result<std::vector<Nachrichtenkopf>> koepfe(Store& store, std::string_view account,
                                            const std::vector<ItemId>& ids) {
  return store.db().all<Nachrichtenkopf>(
      "SELECT id, folder, subject, received_at FROM messages "
      "WHERE account = ?1 AND id IN (SELECT value FROM json_each(?2))",
      account, base::to_json(ids));
}

Result<std::vector<Indexzeile>> indexzeilen(Store& store, std::string_view account,
                                            const std::vector<ItemId>& ids) {
  return store.db().all<Indexzeile>(INDEXZEILE
                                    "WHERE account = ?1 AND id IN (SELECT value FROM json_each(?2))",
                                    account, base::to_json(ids));
}

Result<std::vector<Textindexzeile>> textindex_offen(Store& store, int64_t nach, uint32_t n) {
  std::vector<Textindexzeile> zeilen;
  TRY(store.db().each(
      "SELECT o.lauf, o.account, o.id, m.nr IS NOT NULL AND COALESCE(f.role, '') NOT IN ('trash', 'junk'), "
      "m.id, m.folder, m.subject, COALESCE(m.body_text, ''), COALESCE(NULLIF(m.from_name, ''), "
      "m.from_email), "
      "m.received_at FROM textindex_offen o LEFT JOIN messages m ON m.account = o.account AND m.id = o.id "
      "LEFT JOIN folders f ON f.account = m.account AND f.id = m.folder "
      "WHERE o.lauf > ?1 ORDER BY o.lauf LIMIT ?2",
      [&](Row& row) {
        Textindexzeile& zeile = zeilen.emplace_back();
        bool suchbar = false;
        row.read(zeile.lauf, zeile.account, zeile.id, suchbar);
        if (suchbar) row.read(zeile.nachricht.emplace());
      },
      nach, n));
  if (nach == 0) store.db().einpraegen();
  return zeilen;
}

Result<void> textindex_erledigt(Store& store, int64_t bis) {
  return schrittweise(store.db(), 5000, [&](uint32_t zeilen) {
    return store.db().transaction([&]() -> Result<bool> {
      if (!store.db().dieselbe()) return false;
      return TRY(store.db().changed(
                 "DELETE FROM textindex_offen WHERE lauf IN (SELECT lauf FROM textindex_offen "
                 "WHERE lauf <= ?1 ORDER BY lauf LIMIT ?2)",
                 bis, zeilen)) == zeilen;
    });
  });
}

Result<void> textindex_alles(Store& store, bool von_vorn) {
  constexpr const char* marke = "textindex_ab";  // the last one noted, for as long as there are more
  if (von_vorn) TRY(set_meta(store, marke, "0"));
  if (!TRY(meta(store, marke))) return {};
  const auto schritt = [&](uint32_t zeilen) -> Result<bool> {
    const auto ab = TRY(meta(store, marke));
    if (!ab) return false;
    if (*ab == "0") TRY(store.db().run("DELETE FROM textindex_offen"));
    const auto bis = TRY(store.db().one<std::optional<int64_t>>(
        "SELECT MAX(nr) FROM (SELECT nr FROM messages WHERE nr > ?1 ORDER BY nr LIMIT ?2)", *ab, zeilen));
    if (!bis) {
      TRY(store.db().run("DELETE FROM meta WHERE key = ?1", marke));
      return false;
    }
    TRY(
        store.db().run("INSERT INTO textindex_offen (account, id) SELECT account, id FROM messages "
                       "WHERE nr > ?1 AND nr <= ?2 ORDER BY nr",
                       *ab, *bis));
    TRY(set_meta(store, marke, std::to_string(*bis)));
    return true;
  };
  return schrittweise(store.db(), 5000, [&](uint32_t zeilen) {
    return store.db().transaction([&] { return schritt(zeilen); });
  });
}

}  // namespace tamrek_store
