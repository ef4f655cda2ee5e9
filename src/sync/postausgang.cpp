#include <algorithm>
#include <map>
#include <set>

#include "core/entwurf.h"
#include "sync/aufnahme.h"
#include "sync/engine.h"

namespace tamrek_sync {

using namespace tamrek_core;
using tamrek_store::Auftrag;
using tamrek_store::Store;

namespace {

// The message that a job is about; none for mail that is yet to be made.
bool nimmt_weg(const Mutation& mutation) {
  return std::holds_alternative<Move>(mutation) || std::holds_alternative<Delete>(mutation) ||
         std::holds_alternative<DropDraft>(mutation);
}

void umadressieren(Mutation& mutation, const ItemId& id) {
  std::visit(
      [&](auto& felder) {
        if constexpr (requires { felder.id; }) felder.id = id;
      },
      mutation);
}

// What an edit is called in the outbox when it leaves nothing of earlier ones of its kind; else nothing.
std::string_view ueberschreibt(const Mutation& mutation) {
  if (std::holds_alternative<MarkRead>(mutation)) return "MarkRead";
  if (std::holds_alternative<Flag>(mutation)) return "Flag";
  if (std::holds_alternative<MarkAnswered>(mutation)) return "MarkAnswered";
  if (std::holds_alternative<SetCategories>(mutation)) return "SetCategories";
  return "";
}

// One run over the outbox of a mailbox.
class Versand {
public:
  Versand(SyncEngine& engine, int64_t now) : engine_(engine), store_(engine.store), now_(now) {}

  SyncResult<FlushReport> laufen(uint32_t limit) {
    auto auftraege = TRY(store_.pending(engine_.account, limit));
    // The mail that the last run ended at goes last, or one that never gets an answer would hold up all
    // others.
    std::ranges::stable_partition(auftraege, [&](const Auftrag& auftrag) {
      return auftrag.client_token != engine_.absprache->ohne_antwort;
    });
    engine_.absprache->ohne_antwort.clear();
    for (const Auftrag& auftrag : auftraege) {
      TRY(erledigen(auftrag));
      if (report_.ohne_antwort) break;
    }
    TRY(nachlesen());
    return std::move(report_);
  }

private:
  SyncResult<void> erledigen(const Auftrag& auftrag) {
    // One at a time: there may be many large attachments in them.
    const bool aufgegeben = auftrag.attempts >= Store::haengt_ab;
    if (aufgegeben && auftrag.client_token.starts_with("qd-")) return gescheitert();
    auto inhalt = TRY(store_.outbox_inhalt(auftrag.client_token));
    if (!inhalt) return {};
    auto mutation = mutation_from_json(*inhalt);
    inhalt.reset();
    if (aufgegeben) {
      if (mutation) TRY(zurueckholen(*mutation));
      return gescheitert();
    }
    if (!mutation) {
      TRY(store_.mark_dead(auftrag.client_token, "Auftrag unlesbar: " + mutation.error(), Store::haengt_ab));
      return gescheitert();
    }
    std::vector<Mutation> aenderung;  // filled by moving: a braced list would copy the attachments
    aenderung.push_back(std::move(*mutation));
    if (!TRY(ist_so_weit(auftrag, aenderung.front()))) return {};
    const ItemId* const id = betrifft(aenderung.front());
    if (id && wartend_.contains(*id)) {
      ++report_.retrying;
      return {};
    }
    // The jobs before this one took their time, and the user may have taken this one back meanwhile.
    const auto unterwegs = TRY(store_.outbox_beginnen(auftrag.client_token));
    if (!unterwegs) return {};

    MutationResult ergebnis = ausfuehren(aenderung);
    if (verschwunden_ && !std::holds_alternative<DropDraft>(aenderung.front())) {
      // The user may have filed it when this job was already waiting, or a moment before. What a former draft
      // is called today is the version that has taken its place.
      const ItemId heute = TRY(store_.heutige_kennung(engine_.account, *id));
      if (heute != *id) {
        umadressieren(aenderung.front(), heute);
        ergebnis = ausfuehren(aenderung);
      }
    }
    if (ergebnis.error && ergebnis.error->unbeantwortet()) {
      if (!id) engine_.absprache->ohne_antwort = auftrag.client_token;
      engine_.absprache->ruhe_bis = std::chrono::steady_clock::now() + ergebnis.error->wartezeit();
      report_.ohne_antwort = ergebnis.error;
      return {};
    }
    if (anders_) {  // nothing took its place: it counts again
      holen_.push_back(*id);
      TRY(store_.outbox_verwerfen(auftrag.client_token));
      return {};
    }
    if (ergebnis.ok) return gelungen(auftrag, aenderung.front(), ergebnis.new_id);

    const uint32_t versuche = TRY(store_.mark_failed(auftrag.client_token, ergebnis.text));
    const bool nochmal = ergebnis.retry && versuche < Store::haengt_ab;
    ++(nochmal ? report_.retrying : report_.given_up);
    if (versuche < Store::haengt_ab && id) wartend_.insert(*id);
    if (versuche >= Store::haengt_ab) TRY(zurueckholen(aenderung.front()));
    return {};
  }

  // A draft stays until the letter that takes its place is through, and what is done with a draft that only
  // this computer has waits until the provider has it, too.
  SyncResult<bool> ist_so_weit(const Auftrag& auftrag, const Mutation& aenderung) {
    const ItemId* const id = betrifft(aenderung);
    if (std::holds_alternative<DropDraft>(aenderung)) {
      const auto nach = TRY(store_.outbox_stand_von(Store::ersatz_fuer(auftrag.client_token)));
      if (!nach) {  // it was taken back, and the program ended before the draft could count again
        if (!Store::nur_hier(*id)) holen_.push_back(*id);
        TRY(store_.outbox_verwerfen(auftrag.client_token));
        return false;
      }
      if (!nach->erledigt) return false;
    }
    return !id || !Store::nur_hier(*id);
  }

  SyncResult<void> gescheitert() {
    ++report_.given_up;
    return {};
  }

  // Whether somebody has written on in the draft since the user saw it: then both versions stay.
  Result<bool> inzwischen_anders(const Mutation& aenderung) {
    const auto* alter = std::get_if<DropDraft>(&aenderung);
    if (!alter || alter->stand.empty()) return false;
    const auto da = TRY(engine_.backend->fetch({alter->id}));
    const auto* entwurf = da.empty() ? nullptr : std::get_if<Message>(&da.front());
    return entwurf && entwurfsstand(*entwurf) != alter->stand;
  }

  MutationResult ausfuehren(const std::vector<Mutation>& aenderung) {
    verschwunden_ = anders_ = false;
    const auto anders = inzwischen_anders(aenderung.front());
    if (!anders) return MutationResult::from(anders.error());
    if ((anders_ = *anders)) return {.ok = true, .new_id = {}, .text = {}};
    auto antwort = engine_.backend->apply(aenderung);
    if (!antwort) return MutationResult::from(antwort.error());
    if (antwort->empty()) return {.new_id = {}, .text = "Adapter lieferte kein Ergebnis"};
    MutationResult ergebnis = std::move(antwort->front());
    if (ergebnis.ok || ergebnis.retry) return ergebnis;
    // An edit fails when its message is gone: deleted elsewhere, or moved by an earlier try whose answer got
    // lost. Then there is nothing left to do, and nothing the user could do about the job.
    if (const ItemId* id = betrifft(aenderung.front()))
      if (const auto noch_da = engine_.backend->fetch({*id}); noch_da && noch_da->empty()) {
        verschwunden_ = true;
        return {.ok = true, .new_id = {}, .text = {}};
      }
    return ergebnis;
  }

  SyncResult<void> gelungen(const Auftrag& auftrag, const Mutation& aenderung,
                            const std::optional<ItemId>& new_id) {
    const ItemId* const id = betrifft(aenderung);
    if (std::holds_alternative<SaveDraft>(aenderung))
      TRY(store_.entwurf_angekommen(engine_.account, auftrag.client_token, new_id));
    engine_.absprache->ausgefuehrt(aenderung);
    TRY(store_.mark_done_mit_kennung(auftrag.client_token, now_, new_id));
    ++report_.sent;
    if (id && new_id) TRY(store_.nachricht_umziehen(engine_.account, *id, *new_id));
    if (const auto art = ueberschreibt(aenderung); !art.empty())
      TRY(store_.outbox_ueberholte_abschliessen(auftrag.client_token, art, *id, now_));
    // A move that was given up and tried again: the message is still shown where it was.
    if (verschwunden_ || (nimmt_weg(aenderung) && new_id != *id))
      TRY(store_.delete_message(engine_.account, *id));

    if (new_id && !std::holds_alternative<Send>(aenderung))
      holen_.push_back(*new_id);
    else if (const auto* move = std::get_if<Move>(&aenderung))
      report_.nachzulesen.insert(move->to);
    else if (!id)
      TRY(ordner_merken(std::holds_alternative<Send>(aenderung) ? FolderRole::sent : FolderRole::drafts));
    return {};
  }

  SyncResult<void> ordner_merken(FolderRole role) {
    for (const Folder& folder : TRY(store_.folders(engine_.account)))
      if (folder.role == role) report_.nachzulesen.insert(folder.id);
    return {};
  }

  // The provider never carried out what the local copy shows: the message is where it was.
  SyncResult<void> zurueckholen(const Mutation& aenderung) {
    if (nimmt_weg(aenderung) && !TRY(store_.message_row(engine_.account, *betrifft(aenderung))))
      holen_.push_back(*betrifft(aenderung));
    return {};
  }

  SyncResult<void> nachlesen() {
    if (holen_.empty()) return {};
    const Absprache::Abruf abruf(*engine_.absprache);
    auto items = engine_.backend->fetch(holen_);
    if (!items) return {};  // the next sync brings them
    const auto recht = engine_.absprache->eingriff({});
    if (!recht) return {};
    std::set<FolderId> durchsuchbare;
    for (const Folder& folder : TRY(store_.folders(engine_.account)))
      if (durchsuchbar(folder)) durchsuchbare.insert(folder.id);
    const auto offene = OffeneAenderungen::lesen(store_, engine_.account, abruf);
    if (!offene) return std::unexpected(offene.error());
    std::map<FolderId, std::set<ItemId>> mitgebracht;
    for (const Item& item : *items)
      if (const auto* message = std::get_if<Message>(&item)) mitgebracht[message->folder].insert(message->id);
    for (auto& [ordner, ids] : mitgebracht) {
      const auto liste = Merkliste::mitgebrachte(engine_, ordner);
      ids.merge(TRY(liste.lesen()));
      TRY(liste.schreiben(ids));
    }
    for (Item& item : *items)
      if (auto* message = std::get_if<Message>(&item))
        TRY(aufnehmen(engine_, ItemId(message->id), *message, *offene,
                      durchsuchbare.contains(message->folder), now_));
    return {};
  }

  SyncEngine& engine_;
  Store& store_;
  int64_t now_;
  FlushReport report_;
  bool anders_ = false;        // the draft of the job just tried says something else by now
  bool verschwunden_ = false;  // the message of the job just carried out is gone at the provider
  // Messages with a job that the next run tries again. What follows for them must wait, too: after a move the
  // earlier job would no longer find its message, and an older edit would replace a newer one.
  std::set<ItemId> wartend_;
  std::vector<ItemId> holen_;  // messages that stand elsewhere now than the store knows
};

}  // namespace

SyncResult<FlushReport> SyncEngine::flush_outbox(uint32_t limit, int64_t now) {
  const std::lock_guard allein(absprache->versand);
  const auto ruhe = absprache->ruhe_bis - std::chrono::steady_clock::now();
  if (ruhe.count() > 0)
    return FlushReport{.ohne_antwort = Error::rate_limited(
                           static_cast<uint64_t>(std::chrono::ceil<std::chrono::seconds>(ruhe).count()))};
  return Versand(*this, now).laufen(limit);
}

}  // namespace tamrek_sync
