#include "store/umzug.h"

#include <algorithm>
#include <deque>
#include <ranges>
#include <utility>

#include "base/sperre.h"
#include "store/datenbank.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/postausgang.h"

// Messages that the user has moved and the provider hasn't yet. They stand where they go. The open job notes
// where its message stood before; of several, each notes where the one before it leads, so that any can be
// taken out.
namespace tamrek_store {

namespace {

struct Umzug {
  AccountId account;
  ItemId nachricht;
  FolderId herkunft, ziel;
  FIELDS(account, nachricht, herkunft, ziel)
};

Result<std::optional<Umzug>> umzug(Datenbank& db, std::string_view client_token) {
  return db.first<Umzug>(
      "SELECT account, nachricht, herkunft, ziel FROM outbox WHERE client_token = ?1 AND art = 'Move'",
      client_token);
}

struct Spaeterer {
  std::string client_token;
  FolderId herkunft;
  FIELDS(client_token, herkunft)
};

// The next job that moves the same message on.
Result<std::optional<Spaeterer>> danach(Datenbank& db, std::string_view client_token) {
  return db.first<Spaeterer>(
      "SELECT o.client_token, o.herkunft FROM outbox o JOIN outbox dieser ON dieser.client_token = ?1 "
      "WHERE o.account = dieser.account AND o.nachricht = dieser.nachricht AND o.art = 'Move' "
      "AND o.done_at IS NULL AND o.attempts < ?2 "
      "AND (o.created_at, o.rowid) > (dieser.created_at, dieser.rowid) ORDER BY o.created_at, o.rowid LIMIT "
      "1",
      client_token, haengt_ab);
}

Result<void> herkunft_setzen(Datenbank& db, std::string_view client_token, std::string_view ordner) {
  return db.run("UPDATE outbox SET herkunft = ?2 WHERE client_token = ?1", client_token, ordner);
}

struct Vermisste {
  AccountId account;
  ItemId id;
  std::string internet_id, betreff;
  FolderId ordner;
  int64_t eingang = 0;
  std::vector<tamrek_core::Attachment> anhaenge;
  FIELDS(account, id, internet_id, betreff, ordner, eingang, anhaenge)
};

// What only windows ask for isn't in the file, too, for none outlives the process. The oldest ones are
// forgotten.
base::Sperre<std::deque<std::pair<std::filesystem::path, Vermisste>>>& alle_vermissten() {
  static auto& alle = *new base::Sperre<std::deque<std::pair<std::filesystem::path, Vermisste>>>;
  return alle;
}
constexpr size_t hoechstens_vermisste = 2000;

// The newest one for which the function says yes.
template <class F>
std::optional<Vermisste> vermisste_wo(const Store& store, std::string_view account, const F& passt) {
  const auto alle = alle_vermissten().lock_trotzdem();
  for (const auto& [datei, jede] : std::views::reverse(*alle))
    if (passt(jede) && jede.account == account && datei == store.datei()) return jede;
  return {};
}

#define VERMISSTE \
  "SELECT account, id, internet_id, '', ordner, eingang, '[]' FROM vermisste WHERE account = ?1 AND "

Result<std::optional<Vermisste>> vermisste(Store& store, std::string_view account, std::string_view id) {
  if (auto diese = vermisste_wo(store, account, [&](const Vermisste& jede) { return jede.id == id; }))
    return diese;
  return store.db().first<Vermisste>(VERMISSTE "id = ?2 ORDER BY nr DESC LIMIT 1", account, id);
}

// The same message under an id that it had before and that is not `id`.
Result<std::optional<Vermisste>> frueher_vermisste(Store& store, std::string_view account,
                                                   std::string_view id, std::string_view internet_id,
                                                   int64_t eingang) {
  return store.db().first<Vermisste>(
      VERMISSTE "internet_id = ?2 AND eingang = ?3 AND id <> ?4 ORDER BY nr DESC LIMIT 1", account,
      internet_id, eingang, id);
}

Result<std::optional<Vermisste>> vermisste_zeile(Store& store, std::string_view account,
                                                 std::string_view id) {
  return store.db().first<Vermisste>(
      "SELECT account, id, internet_id, subject, folder, received_at, anhaenge FROM messages "
      "WHERE account = ?1 AND id = ?2 AND internet_id <> ''",
      account, id);
}

// The stored message that can only be this one. Of mail to oneself the sent one is another.
Result<std::optional<ItemId>> wiedergefunden(Store& store, const Vermisste& diese) {
  auto ids = TRY(store.db().all<ItemId>(
      "SELECT id FROM messages WHERE account = ?1 AND received_at = ?2 AND internet_id = ?3 AND folder NOT "
      "IN (SELECT id FROM folders WHERE account = ?1 AND role = 'sent' AND id <> ?4) LIMIT 2",
      diese.account, diese.eingang, diese.internet_id, diese.ordner));
  return ids.size() == 1 ? std::optional(std::move(ids.front())) : std::nullopt;
}

// What only this computer knows about a message.
Result<void> zubehoer_umziehen(Datenbank& db, std::string_view account, std::string_view id,
                               std::string_view new_id) {
  TRY(db.run("UPDATE OR REPLACE assist_ergebnis SET id = ?3 WHERE account = ?1 AND id = ?2", account, id,
             new_id));
  return db.run("UPDATE aufgaben SET quelle_nachricht = ?3 WHERE account = ?1 AND quelle_nachricht = ?2",
                account, id, new_id);
}

Result<void> ordner_setzen(Datenbank& db, const Umzug& umzug, std::string_view ordner) {
  return db.run("UPDATE messages SET folder = ?3 WHERE account = ?1 AND id = ?2", umzug.account,
                umzug.nachricht, ordner);
}

}  // namespace

Result<void> umzug_zeigen(Store& store, std::string_view client_token) {
  return store.db().transaction([&]() -> Result<void> {
    const auto dieser = TRY(umzug(store.db(), client_token));
    if (!dieser) return {};
    if (const auto spaeterer = TRY(danach(store.db(), client_token))) {
      TRY(herkunft_setzen(store.db(), client_token, spaeterer->herkunft));
      return herkunft_setzen(store.db(), spaeterer->client_token, dieser->ziel);
    }
    const auto steht_in = TRY(store.db().first<FolderId>(
        "SELECT folder FROM messages WHERE account = ?1 AND id = ?2", dieser->account, dieser->nachricht));
    if (!steht_in) return {};
    TRY(herkunft_setzen(store.db(), client_token, *steht_in));
    return ordner_setzen(store.db(), *dieser, dieser->ziel);
  });
}

Result<void> umzug_verbergen(Store& store, std::string_view client_token) {
  return store.db().transaction([&]() -> Result<void> {
    const auto dieser = TRY(umzug(store.db(), client_token));
    if (!dieser || dieser->herkunft.empty()) return {};  // not shown, or no longer
    if (const auto spaeterer = TRY(danach(store.db(), client_token)))
      TRY(herkunft_setzen(store.db(), spaeterer->client_token, dieser->herkunft));
    else
      TRY(ordner_setzen(store.db(), *dieser, dieser->herkunft));
    return herkunft_setzen(store.db(), client_token, "");
  });
}

Result<bool> zieht_um(Store& store, std::string_view account, std::string_view id) {
  return store.db().one<bool>(
      "SELECT EXISTS (SELECT 1 FROM outbox WHERE account = ?1 AND nachricht = ?2 AND done_at IS NULL "
      "AND art = 'Move' AND attempts < ?3)",
      account, id, haengt_ab);
}

Result<std::vector<Umziehende>> umziehende(Store& store, std::string_view account) {
  return store.db().all<Umziehende>(
      "SELECT nachricht, internet_id, ziel FROM outbox "
      "WHERE account = ?1 AND done_at IS NULL AND art = 'Move' AND attempts < ?2",
      account, haengt_ab);
}

Result<bool> noch_darin(Store& store, std::string_view account, const std::vector<FolderId>& ordner) {
  return store.db().one<bool>(
      "SELECT EXISTS (SELECT 1 FROM outbox o WHERE account = ?1 AND done_at IS NULL AND art = 'Move' "
      "AND attempts < ?2 AND herkunft IN (SELECT value FROM json_each(?3)) "
      "AND NOT EXISTS (SELECT 1 FROM messages m WHERE m.account = ?1 AND m.id = o.nachricht "
      "AND m.folder IN (SELECT value FROM json_each(?3))))",
      account, haengt_ab, base::to_json(ordner));
}

Result<void> nachricht_umziehen(Store& store, std::string_view account, std::string_view id,
                                std::string_view new_id) {
  if (id == new_id) return {};
  return store.gebuendelt([&]() -> Result<void> {
    TRY(vermissen(store, account, id));
    // A sync may have brought it under the new id already. This row has what the user did to it since.
    if (TRY(store.db().one<bool>("SELECT EXISTS (SELECT 1 FROM messages WHERE account = ?1 AND id = ?2)",
                                 account, id)))
      TRY(delete_message(store, account, new_id));
    for (const Sql sql :
         {Sql("UPDATE messages SET id = ?3, thread = iif(thread = id, ?3, thread) WHERE account = ?1 AND id "
              "= ?2"),
          Sql("UPDATE outbox SET nachricht = ?3 WHERE account = ?1 AND nachricht = ?2 AND done_at IS NULL")})
      TRY(store.db().run(sql, account, id, new_id));
    return zubehoer_umziehen(store.db(), account, id, new_id);
  });
}

Result<void> vermissen(Store& store, std::string_view account, std::string_view id) {
  auto diese = TRY(vermisste_zeile(store, account, id));
  if (!diese) return {};
  TRY(store.db().run(
      "INSERT INTO vermisste (account, id, internet_id, ordner, eingang) VALUES (?1, ?2, ?3, ?4, "
      "?5)",
      account, id, diese->internet_id, diese->ordner, diese->eingang));
  TRY(store.db().run("DELETE FROM vermisste WHERE nr <= last_insert_rowid() - ?1", hoechstens_vermisste));
  const auto alle = alle_vermissten().lock_trotzdem();
  alle->emplace_back(store.datei(), std::move(*diese));
  if (alle->size() > hoechstens_vermisste) alle->pop_front();
  return {};
}

Result<void> vermisste_beschreiben(Store& store, std::string_view account, std::string_view id,
                                   std::string_view client_token) {
  const auto diese = TRY(vermisste(store, account, id));
  if (!diese) return {};
  return store.db().run(
      "UPDATE outbox SET internet_id = ?2, betreff = ?3, herkunft = ?4 "
      "WHERE client_token = ?1 AND internet_id = '' AND art <> 'DropDraft'",
      client_token, diese->internet_id, diese->betreff, diese->ordner);
}

Result<void> vermisste_beerben(Store& store, std::string_view account, std::string_view id) {
  const auto diese = TRY(vermisste(store, account, id));
  const auto heute = diese ? TRY(wiedergefunden(store, *diese)) : std::nullopt;
  return heute ? zubehoer_umziehen(store.db(), account, id, *heute) : Result<void>();
}

Result<void> vermisste_ist_da(Store& store, const tamrek_core::Message& message) {
  const auto diese =
      TRY(frueher_vermisste(store, message.account, message.id, message.internet_id, message.received_at));
  return diese ? vermisste_beerben(store, message.account, diese->id) : Result<void>();
}

Result<bool> war_nachricht(Store& store, std::string_view account, std::string_view id) {
  const bool bekannt = TRY(store.db().one<bool>(
      "SELECT EXISTS (SELECT 1 FROM messages WHERE account = ?1 AND id = ?2) OR EXISTS "
      "(SELECT 1 FROM outbox WHERE account = ?1 AND ?2 IN (nachricht, new_id, client_token))",
      account, id));
  return (bekannt && !id.empty()) || TRY(vermisste(store, account, id));
}

Result<bool> nur_umgezogen(Store& store, std::string_view account, std::string_view id) {
  const auto diese = TRY(vermisste_zeile(store, account, id));
  if (!diese) return false;
  if (TRY(frueher_vermisste(store, account, "", diese->internet_id, diese->eingang))) return true;
  // Its former folder may be looked at later than the new one.
  return store.db().one<bool>(
      "SELECT EXISTS (SELECT 1 FROM messages WHERE account = ?1 AND received_at = ?2 AND internet_id = ?3 "
      "AND id <> ?4 AND folder NOT IN (SELECT id FROM folders WHERE account = ?1 AND role = 'sent'))",
      account, diese->eingang, diese->internet_id, id);
}

Result<ItemId> gezeigte_kennung(Store& store, std::string_view account, std::string_view id) {
  ItemId heute = TRY(heutige_kennung(store, account, id));
  if (!TRY(koepfe(store, account, {heute})).empty()) return heute;
  const auto diese = TRY(vermisste(store, account, heute));
  auto gefunden = diese ? TRY(wiedergefunden(store, *diese)) : std::nullopt;
  return gefunden ? std::move(*gefunden) : std::move(heute);
}

Result<Anhangort> gezeigter_anhang(Store& store, std::string_view account, std::string_view nachricht,
                                   std::string_view anhang) {
  using tamrek_core::Attachment;
  Anhangort ort{TRY(gezeigte_kennung(store, account, nachricht)), std::string(anhang)};
  const auto heute = TRY(message_row(store, account, ort.nachricht));
  if (!heute || std::ranges::count(heute->anhaenge, anhang, &Attachment::id)) return ort;
  const auto damals = vermisste_wo(store, account, [&](const Vermisste& jede) {
    return std::ranges::count(jede.anhaenge, anhang, &Attachment::id) > 0;
  });
  if (!damals) return ort;
  const auto platz = std::ranges::find(damals->anhaenge, anhang, &Attachment::id) - damals->anhaenge.begin();
  const std::string& name = damals->anhaenge[static_cast<size_t>(platz)].filename;
  // Several may have the same name; they keep their order.
  auto dieser = std::ranges::find(heute->anhaenge, name, &Attachment::filename);
  if (std::cmp_less(platz, heute->anhaenge.size()) &&
      heute->anhaenge[static_cast<size_t>(platz)].filename == name)
    dieser = heute->anhaenge.begin() + platz;
  if (dieser != heute->anhaenge.end()) ort.anhang = dieser->id;
  return ort;
}

}  // namespace tamrek_store
