#include <algorithm>

#include "base/unicode.h"
#include "core/entwurf.h"
#include "store/datenbank.h"
#include "store/loeschen.h"
#include "store/spalten.h"
#include "store/store.h"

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

Result<std::optional<MessageRow>> Store::message_row(std::string_view account, std::string_view id) {
  return db_->first<MessageRow>(ZEILE "WHERE account = ?1 AND id = ?2", account, id);
}

Result<std::vector<std::string>> Store::verweise(std::string_view account, std::string_view id) {
  const ItemId heutige = heutige_kennung(account, id).value_or(ItemId(id));
  // A draft has none of its own: it goes on with those that it was begun with.
  const auto entwurf = TRY(db_->first<std::string>(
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
  return db_->all<std::string>(
      "SELECT internet_id FROM (SELECT m.internet_id, m.received_at, m.nr, m.id = ?2 AS letzte FROM messages "
      "m JOIN messages diese ON diese.account = ?1 AND diese.id = ?2 WHERE m.account = ?1 AND (m.id = ?2 OR "
      "m.thread = diese.thread AND m.thread <> '' AND m.received_at < diese.received_at) AND m.internet_id "
      "GLOB '<?*>' AND m.internet_id NOT GLOB '*[^!-~]*' AND length(m.internet_id) < 900 AND "
      "diese.internet_id <> '' ORDER BY letzte DESC, m.received_at DESC, m.nr DESC LIMIT 20) ORDER BY "
      "letzte, "
      "received_at, nr",
      account, heutige);
}

Result<std::optional<std::string>> Store::absender_von(std::string_view account, std::string_view id) {
  return db_->first<std::string>("SELECT from_email FROM messages WHERE account = ?1 AND id = ?2", account,
                                 id);
}

Result<void> Store::liste(std::string_view account, const std::optional<std::string>& folder, uint32_t n,
                          const std::function<void(MessageRow)>& zeile, uint32_t ab) {
  const auto lesen = [&](Row& row) {
    MessageRow gelesen;
    row.read(gelesen);
    zeile(std::move(gelesen));
  };
  if (folder)
    return db_->each(
        LISTENZEILE
        "WHERE account = ?1 AND folder = ?2 ORDER BY received_at DESC, nr DESC LIMIT ?3 OFFSET ?4",
        lesen, account, *folder, n, ab);
  return db_->each(LISTENZEILE "WHERE account = ?1 ORDER BY received_at DESC, nr DESC LIMIT ?2 OFFSET ?3",
                   lesen, account, n, ab);
}

Result<std::vector<MessageRow>> Store::faden(std::string_view account, std::string_view thread, uint32_t n,
                                             int64_t bis) {
  return aelteste_zuerst(db_->all<MessageRow>(ZEILE
                                              "WHERE account = ?1 AND thread = ?2 AND received_at <= ?4 "
                                              "ORDER BY received_at DESC, nr DESC LIMIT ?3",
                                              account, thread, n, bis));
}

Result<std::vector<MessageRow>> Store::faden_leicht(std::string_view account, std::string_view thread,
                                                    uint32_t n) {
  return aelteste_zuerst(db_->all<MessageRow>(
      LISTENZEILE "WHERE account = ?1 AND thread = ?2 ORDER BY received_at DESC, nr DESC LIMIT ?3", account,
      thread, n));
}

Result<uint64_t> Store::message_count(std::string_view account) {
  return db_->one<uint64_t>("SELECT COALESCE(SUM(gesamt), 0) FROM ordner_stand WHERE account = ?1", account);
}

Result<uint64_t> Store::messages_older_than(std::string_view account, int64_t cutoff) {
  return db_->one<uint64_t>("SELECT COUNT(*) FROM messages WHERE account = ?1 AND received_at < ?2", account,
                            cutoff);
}

Result<std::vector<ItemId>> Store::unvollstaendige_nachrichten(std::string_view account,
                                                               std::string_view folder, uint32_t n) {
  return db_->all<ItemId>(
      // Without the hint SQLite takes the index in the order of ids, and visits every message of the account.
      "SELECT id FROM messages INDEXED BY messages_ordner "
      "WHERE account = ?1 AND folder = ?2 AND received_at = 0 AND subject = '' "
      "AND from_email = '' ORDER BY id LIMIT ?3",
      account, folder, n);
}

Result<std::vector<ItemId>> Store::delete_messages_older_than(std::string_view account, int64_t cutoff) {
  constexpr Loeschmenge menge = LOESCHMENGE("account = ?2 AND received_at < ?3");
  auto ids = TRY(nachrichten_vorab_loeschen(*db_, menge, account, cutoff));
  TRY(nachrichten_loeschen(*db_, menge, ids, account, cutoff));
  return ids;
}

Result<void> Store::jede_kennung(std::string_view account,
                                 const std::function<void(std::string_view)>& kennung) {
  std::string id;
  return db_->each(
      "SELECT id FROM messages WHERE account = ?1",
      [&](Row& row) {
        row.read(id);
        kennung(id);
      },
      account);
}

Result<std::vector<Nachrichtenkopf>> Store::koepfe(std::string_view account, const std::vector<ItemId>& ids) {
  return db_->all<Nachrichtenkopf>(
      "SELECT id, folder, subject, received_at FROM messages "
      "WHERE account = ?1 AND id IN (SELECT value FROM json_each(?2))",
      account, base::to_json(ids));
}

Result<std::vector<Indexzeile>> Store::indexzeilen(std::string_view account, const std::vector<ItemId>& ids) {
  return db_->all<Indexzeile>(INDEXZEILE "WHERE account = ?1 AND id IN (SELECT value FROM json_each(?2))",
                              account, base::to_json(ids));
}

Result<std::vector<Textindexzeile>> Store::textindex_offen(int64_t nach, uint32_t n) {
  std::vector<Textindexzeile> zeilen;
  TRY(db_->each(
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
  if (nach == 0) db_->einpraegen();
  return zeilen;
}

Result<void> Store::textindex_erledigt(int64_t bis) {
  return schrittweise(*db_, 5000, [&](uint32_t zeilen) {
    return db_->transaction([&]() -> Result<bool> {
      if (!db_->dieselbe()) return false;
      return TRY(db_->changed("DELETE FROM textindex_offen WHERE lauf IN (SELECT lauf FROM textindex_offen "
                              "WHERE lauf <= ?1 ORDER BY lauf LIMIT ?2)",
                              bis, zeilen)) == zeilen;
    });
  });
}

Result<void> Store::textindex_alles(bool von_vorn) {
  constexpr const char* marke = "textindex_ab";  // the last one noted, for as long as there are more
  if (von_vorn) TRY(set_meta(marke, "0"));
  if (!TRY(meta(marke))) return {};
  const auto schritt = [&](uint32_t zeilen) -> Result<bool> {
    const auto ab = TRY(meta(marke));
    if (!ab) return false;
    if (*ab == "0") TRY(db_->run("DELETE FROM textindex_offen"));
    const auto bis = TRY(db_->one<std::optional<int64_t>>(
        "SELECT MAX(nr) FROM (SELECT nr FROM messages WHERE nr > ?1 ORDER BY nr LIMIT ?2)", *ab, zeilen));
    if (!bis) {
      TRY(db_->run("DELETE FROM meta WHERE key = ?1", marke));
      return false;
    }
    TRY(
        db_->run("INSERT INTO textindex_offen (account, id) SELECT account, id FROM messages "
                 "WHERE nr > ?1 AND nr <= ?2 ORDER BY nr",
                 *ab, *bis));
    TRY(set_meta(marke, std::to_string(*bis)));
    return true;
  };
  return schrittweise(*db_, 5000,
                      [&](uint32_t zeilen) { return db_->transaction([&] { return schritt(zeilen); }); });
}

}  // namespace tamrek_store
