#include "sync/ordnerwechsel.h"
#include "store/kennungen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/umzug.h"

#include <algorithm>

namespace tamrek_sync {

using tamrek_core::Folder;
using tamrek_core::FolderId;
using tamrek_core::FolderRole;

namespace {

// The names from the top down. Where providers name a parent for folders at the top, it isn't among the
// folders.
std::vector<std::string> pfad(const std::vector<Folder>& alle, const Folder& ordner) {
  std::vector<std::string> namen;
  const Folder* jeder = &ordner;
  while (jeder && namen.size() < alle.size()) {
    namen.push_back(jeder->name);
    const auto eltern =
        std::ranges::find(alle, jeder->parent, [](const Folder& f) { return std::optional(f.id); });
    jeder = eltern == alle.end() ? nullptr : &*eltern;
  }
  return namen;
}

}  // namespace

bool auf_anderem_server(const std::vector<Folder>& bisher, const std::vector<Folder>& jetzt) {
  return !bisher.empty() && !jetzt.empty() && std::ranges::none_of(bisher, [&](const Folder& jeder) {
    return std::ranges::find(jetzt, jeder.id, &Folder::id) != jetzt.end();
  });
}

tamrek_core::Error andere_kennungen() {
  return tamrek_core::Error::server(503, "Das Postfach liegt auf einem anderen Server.");
}

tamrek_store::Result<void> mitziehen(tamrek_store::Store& store, std::string_view account,
                                     const std::vector<Folder>& bisher, const std::vector<Folder>& jetzt) {
  return store.gebuendelt([&]() -> tamrek_store::Result<void> {
    TRY(serverwechsel(store, account, /*andere_art=*/false));
    for (const Folder& alter : bisher) {
      const auto neuer = std::ranges::find_if(jetzt, [&](const Folder& jeder) {
        return alter.role == FolderRole::other ? pfad(jetzt, jeder) == pfad(bisher, alter)
                                               : jeder.role == alter.role;
      });
      if (neuer == jetzt.end()) continue;
      TRY(outbox_ordner_umbenennen(store, account, alter.id, neuer->id));
      TRY(folder_settings_umbenennen(store, account, alter.id, neuer->id));
    }
    return {};
  });
}

tamrek_store::Result<void> weggeworfenes_meiden(tamrek_store::Store& store, std::string_view account,
                                                const std::vector<Folder>& bisher,
                                                const std::vector<Folder>& jetzt) {
  const auto eben_weggeworfen = [&](const FolderId& id) {
    return im_papierkorb(jetzt, id) && !im_papierkorb(bisher, id);
  };
  if (std::ranges::none_of(jetzt, eben_weggeworfen, &Folder::id)) return {};
  for (const auto& auftrag : TRY(outbox_offen(store, account))) {
    if (auftrag.ziel.empty() || !eben_weggeworfen(auftrag.ziel)) continue;
    TRY(mark_dead(store, auftrag.client_token, zielordner_weg, tamrek_store::haengt_ab));
    TRY(umzug_verbergen(store, auftrag.client_token));
  }
  return {};
}

}  // namespace tamrek_sync
