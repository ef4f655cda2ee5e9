#include <algorithm>
#include <set>

#include "app/anbieter.h"
#include "app/dto/mail.h"
#include "app/konto.h"
#include "app/postfach.h"
#include "app/postfach/versuch.h"
#include "base/try.h"
#include "base/unicode.h"
#include "store/ordner.h"
#include "store/umzug.h"
#include "sync/aufnahme.h"

namespace tamrek_app {

using tamrek_core::Folder;
using tamrek_core::FolderRole;

namespace {

// All folders below one, at any depth. The provider's parent links may be wrong and form a circle.
std::vector<std::string> darunter(const std::vector<Folder>& alle, const std::string& oben) {
  std::set<std::string> gesehen{oben};
  std::vector<std::string> reihe{oben};
  for (size_t i = 0; i < reihe.size(); ++i)
    for (const Folder& jeder : alle)
      if (jeder.parent == reihe[i] && gesehen.insert(jeder.id).second) reihe.push_back(jeder.id);
  reihe.erase(reihe.begin());
  return reihe;
}

}  // namespace

Result<FolderDto> Postfach::ordner_anlegen(const std::string& roher_name,
                                           const std::optional<std::string>& eltern) {
  const std::string name(base::trim(roher_name));
  if (name.empty()) return std::unexpected(ApiError::ungueltig("Ein Ordner braucht einen Namen."));
  std::vector<Folder> ordner = TRY(mail_folders(store(), konto()));
  if (eltern && std::ranges::find(ordner, *eltern, &Folder::id) == ordner.end())
    return std::unexpected(ApiError::ungueltig("Diesen Ordner gibt es in diesem Postfach nicht: " + *eltern));
  // Some providers name a parent for folders at the top as well; it isn't among the folders.
  const auto daneben = [&](const Folder& jeder) {
    if (eltern) return jeder.parent == eltern;
    return !jeder.parent || std::ranges::find(ordner, *jeder.parent, &Folder::id) == ordner.end();
  };
  for (const Folder& jeder : ordner)
    if (base::equal_ignoring_ascii_case(jeder.name, name) && daneben(jeder)) return ordner_schon_da(name);

  const auto anbieter = TRY(backend());
  const Folder neu =
      TRY(neuer_ordner(name, TRY(einmal(store(), konto(), "Ordner " + eltern.value_or("") + "/" + name,
                                        [&](const tamrek_core::Neuanlage& anlage) {
                                          return anbieter->folder_create(name, eltern, anlage);
                                        }))));
  const auto recht = TRY(eingriff({tamrek_sync::Absprache::ordnerliste}));
  ordner = TRY(mail_folders(store(), konto()));  // a sync may have brought others meanwhile
  if (std::ranges::find(ordner, neu.id, &Folder::id) == ordner.end()) ordner.push_back(neu);
  TRY(set_mail_folders(store(), konto(), ordner));
  return FolderDto{.id = neu.id, .name = neu.name, .konto = konto(), .parent = neu.parent, .role = "other"};
}

Result<std::vector<std::string>> Postfach::ordner_leeren(const std::string& rohe_id) {
  const std::string id(base::trim(rohe_id));
  if (id.empty()) return std::unexpected(ApiError::ungueltig("Kein Ordner genannt."));
  const std::vector<Folder> alle = TRY(mail_folders(store(), konto()));
  const auto ordner = std::ranges::find(alle, id, &Folder::id);
  if (ordner == alle.end()) return std::unexpected(ApiError::ungueltig("Diesen Ordner gibt es nicht: " + id));
  if (ordner->role != FolderRole::trash && ordner->role != FolderRole::junk)
    return std::unexpected(
        ApiError::ungueltig("„" + ordner->name +
                            "\" lässt sich nicht leeren. Das geht nur beim Papierkorb und "
                            "beim Spam-Ordner — endgültiges Löschen kennt keinen Rückweg."));

  const std::vector<std::string> unterordner = darunter(alle, id);
  std::vector<std::string> leeren{id};
  leeren.insert(leeren.end(), unterordner.begin(), unterordner.end());
  // It would be gone for good.
  if (TRY(noch_darin(store(), konto(), leeren)))
    return std::unexpected(
        ApiError::ungueltig("Was du aus „" + ordner->name +
                            "“ herausgeholt hast, hat der Server noch nicht verschoben. Beim Leeren ginge es "
                            "verloren; versuch es bitte gleich noch einmal."));
  // What is thrown away meanwhile gets there afterwards, or it would be gone for good.
  const auto geschlossen = zugang_.absprache->geschlossen(leeren);
  // That can take many minutes, in which everything else is brought up to date as always.
  TRY(vom_anbieter(TRY(backend())->folder_empty(id)));
  TRY(eingriff({tamrek_sync::Absprache::ordnerliste}));  // not held: a full folder takes its time
  // What has come in meanwhile goes here, too, and is brought again by the next sync. It must not be stored
  // in the middle of this.
  std::vector<std::shared_ptr<void>> allein;
  for (const std::string& jeder : leeren) allein.push_back(zugang_.absprache->ordner(jeder));
  auto geloescht = TRY(tamrek_store::ordner_leeren(store(), konto(), leeren, unterordner));
  // Or the provider would be asked for each of them, that is gone: there may be thousands.
  for (const std::string& jeder : leeren)
    (void)tamrek_sync::Merkliste::mitgebrachte(store(), konto(), jeder).schreiben({});
  for (const std::string& jede : geloescht) zugang_.absprache->ausgefuehrt(tamrek_core::Delete{jede});
  return geloescht;
}

}  // namespace tamrek_app
