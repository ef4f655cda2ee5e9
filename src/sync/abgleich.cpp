#include <algorithm>
#include <future>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "base/leistung.h"
#include "base/portionen.h"
#include "core/texte.h"
#include "store/einbettung.h"
#include "store/einige.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/umzug.h"
#include "sync/aufnahme.h"
#include "sync/geduld.h"
#include "sync/wiederkehr.h"

namespace tamrek_sync {
namespace {

using namespace tamrek_core;
template <class T>
using StoreResult = tamrek_store::Result<T>;

constexpr uint32_t max_seiten = 1000;
constexpr uint32_t max_platzhalter = 100;
constexpr size_t max_verweigert = 5;  // messages of one request that are left out
constexpr size_t portion = 200;       // messages held in memory while a listing is checked

struct Lieferung {
  std::vector<Item> da;
  std::vector<ItemId> verweigert;
};

// A message that the provider fails to deliver must not keep back the others: it is looked for and left out.
// When nothing else comes either and more than `hoechstens` fail, the fault is not theirs.
Result<Lieferung> liefern(Backend& backend, const std::vector<ItemId>& ids, size_t hoechstens) {
  Lieferung lieferung;
  std::vector<std::vector<ItemId>> offen{ids};
  while (!offen.empty()) {
    const std::vector<ItemId> teil = std::move(offen.back());
    offen.pop_back();
    auto geholt = mit_geduld([&] { return backend.fetch(teil); });
    if (geholt) {
      std::ranges::move(*geholt, std::back_inserter(lieferung.da));
    } else if (!liegt_an_der_frage(backend, geholt.error()) ||
               (teil.size() == 1 && lieferung.da.empty() && lieferung.verweigert.size() == hoechstens)) {
      return std::unexpected(geholt.error());
    } else if (teil.size() == 1) {
      tamrek::leistung::fehler("Nachricht " + teil.front() + " nicht ladbar: " + geholt.error().text());
      lieferung.verweigert.push_back(teil.front());
      std::ranges::reverse(offen);  // the largest part next: its neighbours may be as bad
    } else if (geholt.error().unbeantwortet()) {
      // Each further request with the bad one among them may cost a whole time-out.
      for (auto id = teil.rbegin(); id != teil.rend(); ++id) offen.push_back({*id});
    } else {
      const auto mitte = teil.begin() + static_cast<ptrdiff_t>(teil.size() / 2);
      offen.emplace_back(mitte, teil.end());
      offen.emplace_back(teil.begin(), mitte);
    }
  }
  return lieferung;
}

// A page of changes with all that belongs to it.
struct Seite {
  ChangeBatch batch;
  std::unordered_map<ItemId, Item> geholt{};  // what the page named without content
  std::set<ItemId> ausgeblieben{};            // … and the provider hasn't delivered
};

Result<Seite> seite_holen(Backend& backend, const CollectionId& collection, const SyncRequest& request) {
  Seite seite{TRY(mit_geduld([&] { return backend.sync(collection, request); }))};
  std::vector<ItemId> ohne_inhalt;
  for (const Change& change : seite.batch.changes)
    if (change.art == Change::Art::upsert && !change.item) ohne_inhalt.push_back(change.id);
  if (ohne_inhalt.empty()) return seite;
  Lieferung lieferung = TRY(liefern(backend, ohne_inhalt, max_verweigert));
  seite.ausgeblieben.insert(ohne_inhalt.begin(), ohne_inhalt.end());
  for (Item& item : lieferung.da)
    if (auto id = item_id(item)) {
      seite.ausgeblieben.erase(*id);
      seite.geholt.try_emplace(std::move(*id), std::move(item));
    }
  return seite;
}

// One run over one folder. While a page is being stored, the next one is on its way.
class Abgleich {
public:
  Abgleich(SyncEngine& engine, const CollectionId& collection, std::optional<int64_t> since, int64_t now,
           bool embed, const std::function<void()>& nach_seite)
      : engine_(engine),
        store_(engine.store),
        collection_(collection),
        since_(since),
        now_(now),
        embed_(embed),
        nach_seite_(nach_seite) {}

  Result<SyncReport> laufen() {
    const auto allein = engine_.absprache->ordner(collection_);
    state_ = TRY(sync_state(store_, engine_.account, collection_));
    offen_ = TRY(baseline_offen(store_, engine_.account, collection_));
    const std::set<ItemId> mitgebracht = TRY(mitgebrachte_.lesen());
    ungenannte_ = mitgebracht;
    Bestellung bestellt = bestellen();
    while (true) {
      Seite seite = TRY(bestellt.seite.get());
      ++report_.pages;
      report_.fetched += seite.geholt.size();
      state_ = seite.batch.state;
      const bool mehr = seite.batch.more;
      Bestellung naechste;
      if (mehr && report_.pages < max_seiten) naechste = bestellen();
      TRY(speichern(seite, *bestellt.abruf));
      if (nach_seite_) nach_seite_();
      if (!mehr) break;
      if (!naechste.abruf) return std::move(report_);
      bestellt = std::move(naechste);
    }
    TRY(nachholen());
    if (!mitgebracht.empty()) TRY(spurlose_entfernen(mitgebracht));
    if (offen_) TRY(ungenannte_entfernen());
    return std::move(report_);
  }

private:
  struct Bestellung {
    std::unique_ptr<Absprache::Abruf> abruf;  // from before the provider is asked
    std::future<Result<Seite>> seite;         // waits for the answer when it is given up
  };
  Bestellung bestellen() {
    auto abruf = std::make_unique<Absprache::Abruf>(*engine_.absprache);
    // When there is no thread for it, the one that wants the answer asks itself.
    return {std::move(abruf), std::async(std::launch::async | std::launch::deferred,
                                         [backend = engine_.backend, ordner = collection_,
                                          anfrage = SyncRequest{since_, state_}] {
                                           return seite_holen(*backend, ordner, anfrage);
                                         })};
  }

  // In steps, for others want to write meanwhile, and a slow computer takes long for a page. Its token comes
  // with the last one. A message that was stored before that, and then deleted at the provider before we ask
  // again, would never be reported as deleted: until then it counts as one that nobody has named.
  Result<void> speichern(Seite& seite, const Absprache::Abruf& abruf) {
    if (seite.batch.reset) offen_ = true;
    TRY(bekannte_erkennen(seite));
    std::set<ItemId> vorab;
    for (size_t fertig = 0, alle = seite.batch.changes.size();;) {
      const auto recht = TRY(schreibrecht());
      TRY(store_.gebuendelt([&]() -> StoreResult<void> {
        const auto offene = TRY(OffeneAenderungen::lesen(store_, engine_.account, abruf));
        const size_t ab = fertig;
        fertig = TRY(tamrek_store::einige(
            store_, ab, alle, [&](size_t i) { return uebernehmen(seite, seite.batch.changes[i], offene); }));
        if (fertig == alle) return abschliessen(seite.batch, seite.ausgeblieben, vorab);
        auto ungenannte = TRY(mitgebrachte_.lesen());
        for (size_t i = ab; i < fertig; ++i)
          if (const Change& change = seite.batch.changes[i];
              change.art == Change::Art::upsert && ungenannte.insert(change.id).second)
            vorab.insert(change.id);
        return mitgebrachte_.schreiben(ungenannte);
      }));
      if (fertig == alle) return {};
    }
  }

  Result<void> bekannte_erkennen(const Seite& seite) {
    std::vector<const Item*> items;
    for (const Change& change : seite.batch.changes) {
      if (change.art == Change::Art::remove) continue;
      const auto fund = seite.geholt.find(change.id);
      if (change.item || fund != seite.geholt.end())
        items.push_back(change.item ? &*change.item : &fund->second);
    }
    return bekannte_erkennen(items);
  }
  Result<void> bekannte_erkennen(const std::vector<const Item*>& items) {
    std::vector<Ankunft> ankuenfte;
    for (const Item* item : items) {
      const auto* message = std::get_if<Message>(item);
      if (!message) continue;
      ankuenfte.push_back({message->id, message->wiederkennung});
      // Where the mailbox was on another kind of server before, mail is known by this one.
      if (message->wiederkennung != message->internet_id)
        ankuenfte.push_back({message->id, message->internet_id});
    }
    return wiedererkennen(engine_, tamrek_store::Eintragsart::mail, ankuenfte);
  }

  StoreResult<void> uebernehmen(Seite& seite, Change& change, const OffeneAenderungen& offene) {
    ungenannte_.erase(change.id);
    const auto fund = seite.geholt.find(change.id);
    if (change.art == Change::Art::remove) {
      // Where ids survive a move, the folder that it came to may have brought it already.
      if (const auto hier = TRY(koepfe(store_, engine_.account, {change.id}));
          !hier.empty() && hier.front().folder != collection_)
        return {};
      TRY(entfernen(change.id));
      ++report_.deleted;
      report_.reported_ids.push_back(change.id);
    } else if (change.item) {
      TRY(aufnehmen(change.id, *change.item, offene));
    } else if (fund != seite.geholt.end()) {
      TRY(aufnehmen(change.id, fund->second, offene));
    }
    return {};
  }

  StoreResult<void> abschliessen(const ChangeBatch& batch, const std::set<ItemId>& ausgeblieben,
                                 const std::set<ItemId>& vorab) {
    if (batch.reset) TRY(baseline_beginnen(store_, engine_.account, collection_));
    std::vector<ItemId> genannt;
    if (offen_)
      for (const Change& change : batch.changes)
        if (change.art == Change::Art::upsert) genannt.push_back(change.id);
    if (!genannt.empty()) TRY(baseline_merken(store_, engine_.account, collection_, genannt));
    if (!vorab.empty()) {
      auto ungenannte = TRY(mitgebrachte_.lesen());
      std::erase_if(ungenannte, [&](const ItemId& id) { return vorab.contains(id); });
      TRY(mitgebrachte_.schreiben(ungenannte));
    }
    // A listing from scratch names them all again.
    auto fehlende = batch.reset ? std::set<ItemId>() : TRY(fehlende_.lesen());
    fehlende.insert(ausgeblieben.begin(), ausgeblieben.end());
    fehlende.merge(verfruehte_);
    verfruehte_.clear();
    TRY(fehlende_.schreiben(fehlende));
    return set_sync_state(store_, engine_.account, collection_, batch.state, now_);
  }

  Result<Absprache::Schreibrecht> schreibrecht() {
    auto recht = engine_.absprache->eingriff({});
    if (!recht) return std::unexpected(Error::other("Das Postfach wurde inzwischen entfernt."));
    return recht;
  }

  StoreResult<bool> aufnehmen(const ItemId& id, Item& item, const OffeneAenderungen& offene) {
    auto* message = std::get_if<Message>(&item);
    if (!message || (since_ && message->received_at < *since_)) return false;
    if (offene.wird_erwartet(*message) && TRY(koepfe(store_, engine_.account, {id})).empty()) {
      verfruehte_.insert(id);
      engine_.absprache->geliefert(id);
      return false;
    }
    if (!TRY(tamrek_sync::aufnehmen(engine_, id, *message, offene, embed_, now_))) return false;
    ++report_.upserted;
    report_.upserted_ids.push_back(id);
    return true;
  }

  StoreResult<void> entfernen(const ItemId& id) {
    // Perhaps our own move was carried out and its answer got lost: the job finds out.
    if (!TRY(zieht_um(store_, engine_.account, id)))
      TRY(austragen(store_, tamrek_store::Eintragsart::mail, engine_.account, id));
    TRY(embed_done(store_, doc_key(engine_.account, id)));
    return {};
  }

  // Asks again for what didn't come, and for rows that hold nothing but an id because only a reference was
  // known. What isn't there this time either is gone, and may never be named as deleted.
  Result<void> nachholen() {
    const auto fehlende = TRY(fehlende_.lesen());
    report_.fehlen = fehlende.size();
    auto ids = TRY(unvollstaendige_nachrichten(store_, engine_.account, collection_, max_platzhalter));
    ids.insert(ids.end(), fehlende.begin(), fehlende.end());
    std::erase_if(ids, [&](const ItemId& id) { return !engine_.absprache->nochmal_fragen(id); });
    if (ids.empty()) return {};
    const Absprache::Abruf abruf(*engine_.absprache);
    auto [items, verweigert] = TRY(liefern(*engine_.backend, ids, ids.size()));
    std::vector<const Item*> geholte;
    for (const Item& item : items) geholte.push_back(&item);
    TRY(bekannte_erkennen(geholte));
    const auto recht = TRY(schreibrecht());
    std::set<ItemId> weg(ids.begin(), ids.end());
    for (const ItemId& id : verweigert) weg.erase(id);
    std::set<ItemId> weiterhin = fehlende;
    for (const ItemId& id : weg)
      if (weiterhin.erase(id)) engine_.absprache->geliefert(id);
    for (size_t i = 0; i < items.size();)
      TRY(store_.gebuendelt([&]() -> StoreResult<void> {
        const auto offene = TRY(OffeneAenderungen::lesen(store_, engine_.account, abruf));
        i = TRY(tamrek_store::einige(store_, i, items.size(), [&](size_t j) -> StoreResult<void> {
          const auto id = item_id(items[j]);
          if (!id) return {};
          weg.erase(*id);
          if (TRY(aufnehmen(*id, items[j], offene))) ++report_.fetched;
          return {};
        }));
        return {};
      }));
    for (const ItemId& id : weg) {
      TRY(entfernen(id));
      ungenannte_.erase(id);
    }
    report_.deleted += weg.size();
    report_.reported_ids.insert(report_.reported_ids.end(), weg.begin(), weg.end());
    report_.fehlen = weiterhin.size();
    weiterhin.merge(verfruehte_);
    return fehlende_.schreiben(weiterhin);
  }

  // What was brought here and is gone again without ever having been named.
  Result<void> spurlose_entfernen(const std::set<ItemId>& mitgebracht) {
    Lieferung da;
    if (!ungenannte_.empty())
      da = TRY(liefern(*engine_.backend, {ungenannte_.begin(), ungenannte_.end()}, ungenannte_.size()));
    for (const Item& item : da.da)
      if (const auto id = item_id(item)) ungenannte_.erase(*id);
    for (const ItemId& id : da.verweigert) ungenannte_.erase(id);
    const auto recht = TRY(schreibrecht());
    TRY(store_.gebuendelt([&]() -> StoreResult<void> {
      for (const ItemId& id : ungenannte_) TRY(entfernen(id));
      auto weitere = TRY(mitgebrachte_.lesen());  // since this run began
      std::erase_if(weitere, [&](const ItemId& id) { return mitgebracht.contains(id); });
      weitere.insert(da.verweigert.begin(), da.verweigert.end());
      return mitgebrachte_.schreiben(weitere);
    }));
    report_.deleted += ungenannte_.size();
    report_.reported_ids.insert(report_.reported_ids.end(), ungenannte_.begin(), ungenannte_.end());
    return {};
  }

  // After a listing from scratch: what is stored and was not named is gone, unless the provider still has it.
  // Nothing is removed before every doubtful message was asked for.
  Result<void> ungenannte_entfernen() {
    const auto kandidaten = TRY(nicht_genannte(store_, engine_.account, collection_,
                                               TRY(baseline_stand(store_, engine_.account, collection_))));
    std::unordered_set<ItemId> noch_da;
    std::set<ItemId> ungewisse;
    for (const auto& teil : base::portionen(kandidaten, portion)) {
      const auto lieferung = TRY(liefern(*engine_.backend, {teil.begin(), teil.end()}, max_verweigert));
      for (const Item& item : lieferung.da)
        if (auto id = item_id(item)) noch_da.insert(std::move(*id));
      ungewisse.insert(lieferung.verweigert.begin(), lieferung.verweigert.end());
    }
    std::vector<ItemId> entfernt;
    std::ranges::copy_if(kandidaten, std::back_inserter(entfernt),
                         [&](const ItemId& id) { return !noch_da.contains(id) && !ungewisse.contains(id); });
    for (size_t i = 0; i < entfernt.size();) {
      const auto recht = TRY(schreibrecht());  // the mailbox can't be removed before it ends
      i = TRY(
          tamrek_store::einige(store_, i, entfernt.size(), [&](size_t j) { return entfernen(entfernt[j]); }));
    }
    TRY(fehlende_.ergaenzen(ungewisse));
    TRY(baseline_abschliessen(store_, engine_.account, collection_));
    report_.deleted += entfernt.size();
    report_.deleted_ids = std::move(entfernt);
    return {};
  }

  SyncEngine& engine_;
  tamrek_store::Store& store_;
  const CollectionId& collection_;
  std::optional<int64_t> since_;
  int64_t now_;
  bool embed_;
  const std::function<void()>& nach_seite_;
  const Merkliste fehlende_ = Merkliste::fehlende(store_, engine_.account, collection_);
  const Merkliste mitgebrachte_ = Merkliste::mitgebrachte(store_, engine_.account, collection_);
  std::set<ItemId> ungenannte_;  // of those, what no page has named so far
  std::set<ItemId>
      verfruehte_;  // mail written here that stands under the mark of its job until that is answered
  std::optional<std::string> state_;
  bool offen_ = false;  // the folder is being listed from scratch
  SyncReport report_;
};

}  // namespace

Result<SyncReport> SyncEngine::sync_collection(const CollectionId& collection, std::optional<int64_t> since,
                                               int64_t now, bool embed,
                                               const std::function<void()>& nach_seite) {
  return Abgleich(*this, collection, since, now, embed, nach_seite).laufen();
}

}  // namespace tamrek_sync
