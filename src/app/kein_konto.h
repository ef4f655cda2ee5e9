#pragma once

#include "core/backend.h"

namespace tamrek_app {

// Stands in for a provider while no mailbox is connected.
class KeinKonto : public tamrek_core::Backend {
public:
  tamrek_core::Capabilities capabilities() const override;
  tamrek_core::Result<std::vector<tamrek_core::Folder>> folders(std::stop_token stop) override;
  tamrek_core::Result<tamrek_core::ChangeBatch> sync(const tamrek_core::CollectionId& collection,
                                                     const tamrek_core::SyncRequest& request) override;
  tamrek_core::Result<std::vector<tamrek_core::Item>> fetch(
      const std::vector<tamrek_core::ItemId>& ids) override;
  tamrek_core::Result<std::vector<tamrek_core::MutationResult>> apply(
      const std::vector<tamrek_core::Mutation>& mutations, const tamrek_core::Anlauf& anlauf) override;
  tamrek_core::Result<std::vector<tamrek_core::Notification>> watch(
      const tamrek_core::CollectionId& collection, std::stop_token stop) override;
};

}  // namespace tamrek_app
