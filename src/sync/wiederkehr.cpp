#include "sync/wiederkehr.h"

#include <algorithm>
#include <map>

#include "base/try.h"
#include "store/entwuerfe.h"
#include "store/ordner.h"
#include "sync/aufnahme.h"
#include "sync/geduld.h"
#include "sync/ordnerwechsel.h"

namespace tamrek_sync {

using namespace tamrek_core;
using tamrek_store::Eintragsart;

Result<void> wiedererkennen(SyncEngine& engine, Eintragsart art, const std::vector<Ankunft>& ankuenfte) {
  std::map<Wiederkennung, std::vector<ItemId>> neue;
  for (const auto& [id, wiederkennung] : ankuenfte)
    if (!wiederkennung.empty() && !TRY(steht_hier(engine.store, art, engine.account, id)))
      neue[wiederkennung].push_back(id);

  struct Paar {
    ItemId neu;
    std::vector<ItemId> fruehere;
  };
  std::vector<Paar> paare;
  std::vector<ItemId> stehen_hier;
  for (auto& [wiederkennung, ids] : neue) {
    if (ids.size() != 1) continue;
    auto alle = TRY(verwandte(engine.store, art, engine.account, wiederkennung));
    // What only this computer has goes by its mark until the job that saves it tells the id.
    std::erase_if(alle, [](const auto& jeder) { return tamrek_store::nur_hier(jeder.id); });
    // What was here under this very id has come back, and is nobody else.
    if (alle.empty() || std::ranges::count(alle, ids.front(), &tamrek_store::Verwandter::id) > 0) continue;
    Paar& paar = paare.emplace_back(std::move(ids.front()));
    for (const auto& [id, hier] : alle) {
      paar.fruehere.push_back(id);
      if (hier) stehen_hier.push_back(id);
    }
  }
  if (!stehen_hier.empty()) {
    const auto noch_da = TRY(mit_geduld([&] { return engine.backend->vorhandene(stehen_hier); }));
    for (Paar& paar : paare)
      std::erase_if(paar.fruehere, [&](const ItemId& id) { return std::ranges::count(noch_da, id) > 0; });
  }
  for (const auto& [neu, fruehere] : paare) {
    if (fruehere.size() != 1) continue;
    const auto recht = engine.absprache->eingriff({fruehere.front()});
    if (recht) TRY(umbenennen(engine.store, art, engine.account, fruehere.front(), neu));
  }
  return {};
}

Result<std::vector<Folder>> heutige_ordner(SyncEngine& engine) {
  auto ordner = TRY(engine.backend->folders());
  if (auf_anderem_server(TRY(mail_folders(engine.store, engine.account)), ordner))
    return std::unexpected(andere_kennungen());
  return ordner;
}

Result<Verbleib> verbleib(SyncEngine& engine, const ItemId& id, const std::vector<Folder>& ordner) {
  const auto wiederkennung = TRY(wiederkennung_von(engine.store, Eintragsart::mail, engine.account, id));
  if (wiederkennung.empty()) return Verbleib();
  std::vector<FolderId> ids;
  for (const Folder& jeder : ordner) ids.push_back(jeder.id);
  auto funde = TRY(mit_geduld([&] { return engine.backend->wiederfinden(wiederkennung, ids); }));
  if (funde.empty()) return Verbleib();
  auto alle = TRY(verwandte(engine.store, Eintragsart::mail, engine.account, wiederkennung));
  std::erase_if(alle, [&](const auto& jeder) { return jeder.id == id; });
  // Where several are missing, each may be any of those. Otherwise those that stood here beside it are its
  // copies.
  if (!std::ranges::all_of(alle, &tamrek_store::Verwandter::hier)) return Verbleib{.mehrdeutig = true};
  std::erase_if(funde, [&](const Fundort& fund) {
    return std::ranges::count(alle, fund.id, &tamrek_store::Verwandter::id) > 0;
  });
  if (funde.size() != 1) return Verbleib{.mehrdeutig = !funde.empty()};
  return Verbleib{std::move(funde.front())};
}

Result<std::optional<ItemId>> nachricht_holen(SyncEngine& engine, const ItemId& fruehere) {
  ItemId id = TRY(heutige_kennung(engine.store, engine.account, fruehere));
  if (TRY(steht_hier(engine.store, Eintragsart::mail, engine.account, id)) || tamrek_store::nur_hier(id))
    return id;
  if (!engine.backend || !TRY(war_nachricht(engine.store, engine.account, id))) return std::nullopt;
  return verschobene_holen(engine, id);
}

Result<std::optional<ItemId>> verschobene_holen(SyncEngine& engine, const ItemId& id) {
  // Who copies a mail and throws the first one away has filed it.
  auto ordner = TRY(heutige_ordner(engine));
  const auto korb =
      std::ranges::partition(ordner, [](const Folder& jeder) { return jeder.role != FolderRole::trash; });
  const std::vector<Folder> weggeworfen(korb.begin(), korb.end());
  ordner.erase(korb.begin(), korb.end());
  Verbleib neuer = TRY(verbleib(engine, id, ordner));
  if (!neuer.ort && !neuer.mehrdeutig) neuer = TRY(verbleib(engine, id, weggeworfen));
  // Where ids survive every move, it is there under this one.
  const ItemId dort = neuer.ort ? neuer.ort->id : id;
  const Absprache::Abruf abruf(*engine.absprache);
  auto geholt = TRY(mit_geduld([&] { return engine.backend->fetch({dort}); }));
  auto* nachricht = geholt.empty() ? nullptr : std::get_if<Message>(&geholt.front());
  const auto recht = engine.absprache->eingriff({});
  if (!nachricht || !recht) return std::nullopt;
  bool da = false;
  TRY(engine.store.gebuendelt([&]() -> tamrek_store::Result<void> {
    TRY(umbenennen(engine.store, Eintragsart::mail, engine.account, id, dort));
    const auto offene = TRY(OffeneAenderungen::lesen(engine.store, engine.account, abruf));
    da = TRY(aufnehmen(engine, dort, *nachricht, offene, /*einbetten=*/false, engine.store.jetzt()));
    // Nobody has named it in its folder yet, so nobody would report that it is gone from there.
    return Merkliste::mitgebrachte(engine.store, engine.account, nachricht->folder).ergaenzen({dort});
  }));
  return da ? std::optional(dort) : std::nullopt;
}

}  // namespace tamrek_sync
