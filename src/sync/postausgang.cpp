#include "sync/engine.h"

#include <set>

namespace tamrek_sync {

using namespace tamrek_core;
using tamrek_store::Store;

namespace {

// The message that a job is about; none for mail that is yet to be made.
const ItemId* betrifft(const Mutation& mutation) {
  return std::visit(
      [](const auto& m) -> const ItemId* {
        if constexpr (requires { m.id; })
          return &m.id;
        else
          return nullptr;
      },
      mutation);
}

// An edit fails when its message is gone: deleted elsewhere, or moved by an earlier try whose answer got
// lost. Then there is nothing left to do, and nothing the user could do about the job.
bool gegenstandslos(Backend& backend, const ItemId& id) {
  const auto noch_da = backend.fetch({id});
  return noch_da && noch_da->empty();
}

// What an edit is called in the outbox when it leaves nothing of earlier ones of its kind; else nothing.
std::string_view ueberschreibt(const Mutation& mutation) {
  if (std::holds_alternative<MarkRead>(mutation)) return "MarkRead";
  if (std::holds_alternative<Flag>(mutation)) return "Flag";
  if (std::holds_alternative<MarkAnswered>(mutation)) return "MarkAnswered";
  if (std::holds_alternative<SetCategories>(mutation)) return "SetCategories";
  return "";
}

}  // namespace

SyncResult<FlushReport> SyncEngine::flush_outbox(uint32_t limit, int64_t now) {
  const std::lock_guard allein(absprache->versand);
  FlushReport report;
  // Messages with a job that the next run tries again. What follows for them must wait, too: after a move the
  // earlier job would no longer find its message, and an older edit would replace a newer one.
  std::set<ItemId> wartend;
  for (const auto& auftrag : TRY(store.pending(account, limit))) {
    if (auftrag.attempts >= Store::haengt_ab) {
      ++report.given_up;
      continue;
    }
    // One at a time: there may be many large attachments in them.
    auto inhalt = TRY(store.outbox_inhalt(auftrag.client_token));
    if (!inhalt) continue;
    auto mutation = mutation_from_json(*inhalt);
    inhalt.reset();
    if (!mutation) {
      TRY(store.mark_dead(auftrag.client_token, "Auftrag unlesbar: " + mutation.error(), Store::haengt_ab));
      ++report.given_up;
      continue;
    }
    std::vector<Mutation> aenderung;  // filled by moving: a braced list would copy the attachments
    aenderung.push_back(std::move(*mutation));
    const ItemId* const id = betrifft(aenderung.front());
    if (id && wartend.contains(*id)) {
      ++report.retrying;
      continue;
    }
    // The jobs before this one took their time, and the user may have taken this one back meanwhile.
    const auto unterwegs = TRY(store.outbox_beginnen(auftrag.client_token));
    if (!unterwegs) continue;

    auto antwort = backend->apply(aenderung);
    MutationResult ergebnis;
    if (!antwort)
      ergebnis = MutationResult::from(antwort.error());
    else if (antwort->empty())
      ergebnis.text = "Adapter lieferte kein Ergebnis";
    else
      ergebnis = std::move(antwort->front());

    if (!ergebnis.ok && !ergebnis.retry && id && gegenstandslos(*backend, *id))
      ergebnis = {.ok = true, .new_id = {}, .text = {}};

    if (ergebnis.ok) {
      absprache->ausgefuehrt(aenderung.front());
      TRY(store.mark_done_mit_kennung(auftrag.client_token, now, ergebnis.new_id));
      if (id && ergebnis.new_id) TRY(store.antwort_umziehen(account, *id, *ergebnis.new_id));
      if (const auto art = ueberschreibt(aenderung.front()); !art.empty())
        TRY(store.outbox_ueberholte_abschliessen(auftrag.client_token, art, *id, now));
      ++report.sent;
    } else {
      const uint32_t versuche = TRY(store.mark_failed(auftrag.client_token, ergebnis.text));
      const bool nochmal = ergebnis.retry && versuche < Store::haengt_ab;
      ++(nochmal ? report.retrying : report.given_up);
      if (versuche < Store::haengt_ab && id) wartend.insert(*id);
    }
  }
  return report;
}

}  // namespace tamrek_sync
