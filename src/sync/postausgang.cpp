#include <algorithm>
#include <exception>
#include <map>
#include <set>

#include "base/leistung.h"
#include "base/zeit.h"
#include "core/entwurf.h"
#include "core/texte.h"
#include "store/einbettung.h"
#include "store/entwuerfe.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/umzug.h"
#include "sync/aufnahme.h"
#include "sync/engine.h"
#include "sync/geduld.h"
#include "sync/ordnerwechsel.h"
#include "sync/wiederkehr.h"

namespace tamrek_sync {

using namespace tamrek_core;
using tamrek_store::Auftrag;
using tamrek_store::Store;

namespace {

bool nimmt_weg(const Mutation& mutation) {
  return std::holds_alternative<Move>(mutation) || std::holds_alternative<Delete>(mutation) ||
         std::holds_alternative<DropDraft>(mutation);
}

// Leaves nothing of earlier edits of its kind.
bool ueberschreibt(const Mutation& mutation) {
  return !ist_post(art(mutation)) && !nimmt_weg(mutation);
}

// One run over the outbox of a mailbox.
class Versand {
public:
  Versand(SyncEngine& engine, int64_t now) : engine_(engine), store_(engine.store), now_(now) {}

  Result<FlushReport> laufen(uint32_t limit) {
    auto auftraege = TRY(pending(store_, engine_.account, limit));
    // The mail that the last run ended at although the server answered others goes last, or it might hold
    // them up for ever. After it comes only what follows on it.
    std::ranges::stable_partition(auftraege, [&](const Auftrag& auftrag) {
      const std::string_view marke = auftrag.client_token, zuvor = tamrek_store::folgt_auf(marke);
      return (zuvor.empty() ? marke : zuvor) != engine_.absprache->ohne_antwort;
    });
    engine_.absprache->ohne_antwort.clear();
    for (const Auftrag& auftrag : auftraege) {
      try {
        TRY(erledigen(auftrag));
      } catch (const std::exception& defekt) {
        tamrek::leistung::fehler("Postausgang: " + std::string(defekt.what()));
        TRY(abgebrochen(auftrag));
      }
      if (report_.ohne_antwort) break;
    }
    if (abgebrochen_ && !report_.ohne_antwort) report_.ohne_antwort = Error::rate_limited(20);
    TRY(nachlesen());
    return std::move(report_);
  }

private:
  Result<void> erledigen(const Auftrag& auftrag) {
    constexpr const char* unlesbar = "Dieser Auftrag ist beschädigt.";
    if (auftrag.attempts >= tamrek_store::haengt_ab) return gescheitert();
    if (!auftrag.art) return aufgeben(auftrag, unlesbar);
    // One at a time: there may be many large attachments in them.
    auto gelesen = outbox_inhalt(store_, auftrag.client_token);
    if (!gelesen) {  // the database hasn't the memory for it either
      tamrek::leistung::fehler("Postausgang: " + gelesen.error().text());
      return abgebrochen(auftrag);
    }
    auto inhalt = std::move(*gelesen);
    if (!inhalt) return {};
    auto mutation = auftrag_lesen(*auftrag.art, auftrag.client_token, inhalt->nachricht, inhalt->ziel,
                                  std::move(inhalt->payload));
    if (!mutation) {
      tamrek::leistung::fehler("Auftrag unlesbar: " + mutation.error());
      return aufgeben(auftrag, unlesbar);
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
    const auto unterwegs = TRY(outbox_beginnen(store_, auftrag.client_token));
    if (!unterwegs) return {};
    // After a power cut nobody would know of a letter that was sent before its job was on the disk.
    if (ist_post(*auftrag.art)) TRY(store_.sichern());

    MutationResult ergebnis = ausfuehren(aenderung);
    if (verschwunden_) ergebnis = TRY(nachgehen(aenderung, *inhalt));
    if (aussichtslos_) {
      holen_.insert(*id);
      return aufgeben(auftrag, aussichtslos_);
    }
    if (ergebnis.error && ergebnis.error->unbeantwortet()) {
      // Without a network all mail keeps its order: this one isn't to blame.
      if (!id && !ergebnis.error->nie_angekommen() && liegt_an_der_frage(*engine_.backend, *ergebnis.error))
        engine_.absprache->ohne_antwort = auftrag.client_token;
      if (ergebnis.error->wartezeit() > laengste_pause)
        ergebnis.error = Error::rate_limited(std::chrono::seconds(laengste_pause).count());
      engine_.absprache->ruhe_bis = tamrek::laufzeit_ms() + 1000 * ergebnis.error->wartezeit().count();
      report_.ohne_antwort = ergebnis.error;
      return {};
    }
    if (anders_) {  // nothing took its place: it counts again
      holen_.insert(*id);
      TRY(outbox_verwerfen(store_, auftrag.client_token));
      return {};
    }
    if (ergebnis.ok && !ergebnis.new_id && auftrag.art == Auftragsart::Move && !verschwunden_)
      ergebnis.new_id = am_ziel(*inhalt);
    if (ergebnis.ok) return gelungen(auftrag, aenderung.front(), ergebnis.new_id);
    return misslungen(auftrag, aenderung.front(), ergebnis);
  }

  // By an exception or an unreadable job: the memory may not suffice for a large letter. The others go on,
  // and next time they go first.
  Result<void> abgebrochen(const Auftrag& auftrag) {
    abgebrochen_ = true;
    ++report_.retrying;
    engine_.absprache->ohne_antwort = auftrag.client_token;
    // There may be too little memory for this note as well.
    (void)mark_wartend(store_, auftrag.client_token,
                       "Das ist unerwartet abgebrochen und wird von selbst noch einmal versucht.");
    return {};
  }

  // Some jobs follow on another one, what is done with a draft that only this computer has waits until the
  // provider has it, too, and into a folder that is being emptied nothing goes.
  Result<bool> ist_so_weit(const Auftrag& auftrag, const Mutation& aenderung) {
    const ItemId* const id = betrifft(aenderung);
    if (const auto zuvor = tamrek_store::folgt_auf(auftrag.client_token); !zuvor.empty()) {
      const auto nach = TRY(outbox_stand_von(store_, zuvor));
      if (!nach) {  // it was taken back: the message is as it was
        if (std::holds_alternative<MarkAnswered>(aenderung))
          TRY(set_antwort(store_, engine_.account, *id, Antwort::keine));
        if (!tamrek_store::nur_hier(*id)) holen_.insert(*id);
        TRY(outbox_verwerfen(store_, auftrag.client_token));
        return false;
      }
      if (!nach->erledigt) return false;
    }
    if (const auto* move = std::get_if<Move>(&aenderung);
        move && engine_.absprache->ist_geschlossen(move->to)) {
      wartend_.insert(*id);
      return false;
    }
    if (!id || !tamrek_store::nur_hier(*id)) return true;
    // Another program has sent the draft meanwhile: there is none any more that this could be about.
    if (const auto entwurf = TRY(outbox_stand_von(store_, *id)); entwurf && entwurf->erledigt)
      TRY(outbox_verwerfen(store_, auftrag.client_token));
    return false;
  }

  // Another try would change nothing; the user is told.
  Result<void> aufgeben(const Auftrag& auftrag, std::string_view grund) {
    TRY(mark_dead(store_, auftrag.client_token, grund, tamrek_store::haengt_ab));
    TRY(umzug_verbergen(store_, auftrag.client_token));
    report_.zurueck = true;
    return gescheitert();
  }

  Result<void> gescheitert() {
    ++report_.given_up;
    return {};
  }

  // Whether somebody has written on in the draft since the user saw it: then both versions stay.
  tamrek_core::Result<bool> inzwischen_anders(const Mutation& aenderung) {
    const auto* alter = std::get_if<DropDraft>(&aenderung);
    if (!alter || alter->stand.empty()) return false;
    const auto da = TRY(engine_.backend->fetch({alter->id}));
    const auto* entwurf = da.empty() ? nullptr : std::get_if<Message>(&da.front());
    return entwurf && entwurfsstand(*entwurf) != alter->stand;
  }

  MutationResult ausfuehren(const std::vector<Mutation>& aenderung) {
    verschwunden_ = anders_ = false;
    aussichtslos_ = nullptr;
    const auto anders = inzwischen_anders(aenderung.front());
    if (!anders) return MutationResult::from(anders.error());
    if ((anders_ = *anders)) return {.ok = true, .new_id = {}, .text = {}};
    auto antwort = engine_.backend->apply(aenderung);
    if (!antwort) return MutationResult::from(antwort.error());
    if (antwort->empty()) return MutationResult::from(Error::protocol("Adapter lieferte kein Ergebnis"));
    MutationResult ergebnis = std::move(antwort->front());
    if (ergebnis.ok || ergebnis.retry) return ergebnis;
    const ItemId* const id = betrifft(aenderung.front());
    if (!id) return ergebnis;
    const auto noch_da = engine_.backend->fetch({*id});
    if (!noch_da) return ergebnis;
    if (noch_da->empty()) {
      verschwunden_ = true;
      return {.ok = true, .new_id = {}, .text = {}};
    }
    // The message is there, so it is the folder that isn't.
    if (std::holds_alternative<Move>(aenderung.front()) && ergebnis.error &&
        ergebnis.error->kind() == ErrorKind::NotFound)
      aussichtslos_ = "Den Zielordner gibt es nicht mehr.";
    return ergebnis;
  }

  // The message of an edit is gone under its id: an earlier try has moved it and its answer got lost, or
  // another device has moved it. If it is nowhere, there is nothing left to do, and nothing the user could do
  // about the job.
  Result<MutationResult> nachgehen(std::vector<Mutation>& aenderung,
                                   const tamrek_store::Auftragsinhalt& auftrag) {
    const MutationResult erledigt{.ok = true, .new_id = {}, .text = {}};
    const ItemId id = *betrifft(aenderung.front());
    auto ordner = engine_.backend->folders();
    if (!ordner || umgezogen(TRY(mail_folders(store_, engine_.account)), *ordner)) {
      verschwunden_ = false;  // the next sync tells the jobs their new folders
      return MutationResult::from(ordner ? Error::server(503, "Das Postfach ist umgezogen.")
                                         : ordner.error());
    }
    // A former draft is gone as soon as it isn't among the drafts: elsewhere it may be the letter that was
    // sent.
    if (std::holds_alternative<DropDraft>(aenderung.front()))
      std::erase_if(*ordner, [](const Folder& jeder) { return jeder.role != FolderRole::drafts; });
    const auto neuer = verbleib(engine_, id, *ordner);
    if (!neuer && !neuer.error().backend()) return std::unexpected(neuer.error());
    if (!neuer) {
      verschwunden_ = false;
      return MutationResult::from(*neuer.error().backend());
    }
    if (neuer->mehrdeutig)
      aussichtslos_ =
          "Diese Nachricht wurde inzwischen woanders verschoben, und es gibt sie mehrfach. Bitte ändere die "
          "richtige noch einmal.";
    if (!neuer->ort) return erledigt;
    verschwunden_ = false;
    const ItemId& heute = neuer->ort->id;
    if (std::holds_alternative<Move>(aenderung.front()) && neuer->ort->folder == auftrag.ziel)
      return MutationResult{.ok = true, .new_id = heute, .text = {}};
    TRY(umbenennen(store_, tamrek_store::Eintragsart::mail, engine_.account, id, heute));
    umadressieren(aenderung.front(), heute);
    holen_.insert(heute);
    return ausfuehren(aenderung);
  }

  // The id of a message whose move was carried out, though the answer broke off before it told.
  std::optional<ItemId> am_ziel(const tamrek_store::Auftragsinhalt& auftrag) {
    const auto neuer = verbleib(engine_, auftrag.nachricht, {Folder{.id = auftrag.ziel}});
    return neuer && neuer->ort ? std::optional(neuer->ort->id) : std::nullopt;
  }

  Result<void> gelungen(const Auftrag& auftrag, const Mutation& aenderung,
                        const std::optional<ItemId>& new_id) {
    const ItemId* const id = betrifft(aenderung);
    engine_.absprache->ausgefuehrt(aenderung);
    TRY(store_.gebuendelt([&]() -> tamrek_store::Result<void> {
      // Whoever does something with the draft meanwhile finds the mark or the id, never neither of them.
      if (std::holds_alternative<SaveDraft>(aenderung))
        TRY(entwurf_angekommen(store_, engine_.account, auftrag.client_token, new_id));
      TRY(mark_done_mit_kennung(store_, auftrag.client_token, now_, new_id));
      if (ueberschreibt(aenderung)) TRY(outbox_ueberholte_abschliessen(store_, auftrag.client_token, now_));
      if (id && new_id && *new_id != *id) TRY(nachfuehren(aenderung, *new_id));
      if (id && (verschwunden_ || (nimmt_weg(aenderung) && !new_id)))
        TRY(austragen(store_, tamrek_store::Eintragsart::mail, engine_.account, *id));
      return {};
    }));
    ++report_.sent;

    if (new_id && !std::holds_alternative<Send>(aenderung))
      holen_.insert(*new_id);
    else if (const auto* move = std::get_if<Move>(&aenderung))
      report_.nachzulesen.insert(move->to);
    else if (!id)  // mail is a draft until it is sent, and a sync may have seen it there
      for (const Folder& folder : TRY(mail_folders(store_, engine_.account)))
        if (folder.role == FolderRole::drafts ||
            (folder.role == FolderRole::sent && std::holds_alternative<Send>(aenderung)))
          report_.nachzulesen.insert(folder.id);
    return {};
  }

  // The message keeps its row, and a page that shows it sees nothing of this.
  tamrek_store::Result<void> nachfuehren(const Mutation& aenderung, const ItemId& new_id) {
    const std::string& konto = engine_.account;
    const ItemId& id = *betrifft(aenderung);
    TRY(umbenennen(store_, tamrek_store::Eintragsart::mail, konto, id, new_id));
    TRY(embed_cancel(store_, doc_key(konto, id)));
    const auto* move = std::get_if<Move>(&aenderung);
    if (!move) return {};
    TRY(Merkliste::mitgebrachte(store_, konto, move->to).ergaenzen({new_id}));
    for (const Folder& folder : TRY(mail_folders(store_, konto)))
      if (folder.id == move->to && durchsuchbar(folder))
        return enqueue_embedding(store_, doc_key(konto, new_id), konto, "", now_);
    return {};
  }

  Result<void> misslungen(const Auftrag& auftrag, const Mutation& aenderung, const MutationResult& ergebnis) {
    const ItemId* const id = betrifft(aenderung);
    if (ergebnis.error) tamrek::leistung::fehler("Postausgang: " + ergebnis.error->text());
    const std::string text = ergebnis.error ? ergebnis.error->klartext() : ergebnis.text;
    if (ergebnis.error &&
        ergebnis.error->ausgeschoepft()) {  // uses up no attempt: it goes once there is room
      TRY(mark_wartend(store_, auftrag.client_token, text));
      ++report_.retrying;
      if (id) wartend_.insert(*id);
      return {};
    }
    const uint32_t versuche = TRY(mark_failed(store_, auftrag.client_token, text));
    const bool nochmal = ergebnis.retry && versuche < tamrek_store::haengt_ab;
    ++(nochmal ? report_.retrying : report_.given_up);
    if (versuche < tamrek_store::haengt_ab) {
      if (id) wartend_.insert(*id);
      return {};
    }
    // The provider never carried out what the local copy shows: the message is where it was.
    TRY(umzug_verbergen(store_, auftrag.client_token));
    report_.zurueck = true;
    if (nimmt_weg(aenderung)) holen_.insert(*id);
    return {};
  }

  // What stands elsewhere now than before is fetched once more: its attachments have other ids, too.
  Result<void> nachlesen() {
    if (holen_.empty()) return {};
    const Absprache::Abruf abruf(*engine_.absprache);
    auto items = engine_.backend->fetch({holen_.begin(), holen_.end()});
    const auto recht = engine_.absprache->eingriff({});
    if (!recht) return {};
    const auto alle = TRY(mail_folders(store_, engine_.account));
    if (!items) {  // the next sync asks again
      const auto eingang = std::ranges::find(alle, FolderRole::inbox, &Folder::role);
      if (eingang != alle.end())
        TRY(Merkliste::fehlende(store_, engine_.account, eingang->id).ergaenzen(holen_));
      return {};
    }
    std::map<FolderId, std::set<ItemId>> mitgebracht;
    std::set<ItemId> weg = holen_;
    for (const Item& item : *items)
      if (const auto* message = std::get_if<Message>(&item)) {
        mitgebracht[message->folder].insert(message->id);
        weg.erase(message->id);
      }
    TRY(store_.gebuendelt([&]() -> tamrek_store::Result<void> {
      const auto offene = TRY(OffeneAenderungen::lesen(store_, engine_.account, abruf));
      for (const auto& [ordner, ids] : mitgebracht)
        TRY(Merkliste::mitgebrachte(store_, engine_.account, ordner).ergaenzen(ids));
      for (Item& item : *items)
        if (auto* message = std::get_if<Message>(&item)) {
          const auto ordner = std::ranges::find(alle, message->folder, &Folder::id);
          TRY(aufnehmen(engine_, ItemId(message->id), *message, offene,
                        ordner != alle.end() && durchsuchbar(*ordner), now_));
        }
      for (const ItemId& id : weg)
        if (!TRY(zieht_um(store_, engine_.account, id)))
          TRY(austragen(store_, tamrek_store::Eintragsart::mail, engine_.account, id));
      return {};
    }));
    return {};
  }

  SyncEngine& engine_;
  Store& store_;
  int64_t now_;
  FlushReport report_;
  bool abgebrochen_ = false;            // a job was, which the next run tries again
  bool anders_ = false;                 // the draft of the job just tried says something else by now
  bool verschwunden_ = false;           // the message of the job just carried out is gone at the provider
  const char* aussichtslos_ = nullptr;  // why trying that job again would change nothing
  // Messages with a job that the next run tries again. What follows for them must wait, too: after a move the
  // earlier job would no longer find its message, and an older edit would replace a newer one.
  std::set<ItemId> wartend_;
  std::set<ItemId> holen_;
};

}  // namespace

Result<FlushReport> SyncEngine::flush_outbox(uint32_t limit, int64_t now) {
  const std::lock_guard allein(absprache->versand);
  if (const int64_t ruhe = absprache->ruhe_bis - tamrek::laufzeit_ms(); ruhe > 0)
    return FlushReport{.ohne_antwort = Error::rate_limited(static_cast<uint64_t>(ruhe + 999) / 1000)};
  return Versand(*this, now).laufen(limit);
}

}  // namespace tamrek_sync
