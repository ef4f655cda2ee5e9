#include <algorithm>
#include <set>

#include "app/anbieter.h"
#include "app/api.h"
#include "app/dto/mail.h"
#include "app/konto.h"
#include "base/try.h"
#include "base/unicode.h"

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

ApiResult<FolderDto> Api::ordner_anlegen(const Konto& konto, const std::string& roher_name,
                                         const std::optional<std::string>& eltern) {
  const std::string name(base::trim(roher_name));
  if (name.empty()) return std::unexpected(ApiError::ungueltig("Ein Ordner braucht einen Namen."));
  const std::string id = konto_oder_verbundenes(konto, konto_id());
  std::vector<Folder> ordner = TRY(store().folders(id));
  if (eltern && std::ranges::find(ordner, *eltern, &Folder::id) == ordner.end())
    return std::unexpected(ApiError::ungueltig("Diesen Ordner gibt es in diesem Postfach nicht: " + *eltern));
  // Some providers name a parent for folders at the top as well; it isn't among the folders.
  const auto daneben = [&](const Folder& jeder) {
    if (eltern) return jeder.parent == eltern;
    return !jeder.parent || std::ranges::find(ordner, *jeder.parent, &Folder::id) == ordner.end();
  };
  for (const Folder& jeder : ordner)
    if (base::equal_ignoring_ascii_case(jeder.name, name) && daneben(jeder)) return ordner_schon_da(name);

  const Folder neu = TRY(neuer_ordner(name, TRY(backend_von(konto))->folder_create(name, eltern)));
  ordner.push_back(neu);
  TRY(store().set_folders(id, ordner));
  return FolderDto{.id = neu.id, .name = neu.name, .konto = id, .parent = neu.parent, .role = "other"};
}

ApiResult<uint64_t> Api::ordner_leeren(const Konto& konto, const std::string& rohe_id) {
  const std::string id(base::trim(rohe_id));
  if (id.empty()) return std::unexpected(ApiError::ungueltig("Kein Ordner genannt."));
  const std::string account = konto_oder_verbundenes(konto, konto_id());
  const std::vector<Folder> alle = TRY(store().folders(account));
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
  TRY(vom_anbieter(TRY(backend_von(konto))->folder_empty(id)));
  const auto geloescht = TRY(store().ordner_leeren(account, leeren, unterordner));
  TRY(aus_dem_index(account, geloescht));
  TRY(index_.commit());
  return geloescht.size();
}

}  // namespace tamrek_app
