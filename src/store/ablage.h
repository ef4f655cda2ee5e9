#pragma once

#include <map>

#include "core/sammlung.h"
#include "store/store.h"

// The folders of contacts, tasks and notes.
namespace tamrek_store {

using tamrek_core::Sammlung;

Result<std::vector<tamrek_core::Sammelordner>> sammelordner_lesen(Store& store, Sammlung sammlung,
                                                                  std::string_view account);
Result<void> sammelordner_merken(Store& store, Sammlung sammlung, const tamrek_core::Sammelordner& ordner);
Result<void> sammelordner_entfernen(Store& store, Sammlung sammlung, std::string_view account,
                                    std::string_view id);
// Deletes all folders but those named, contacts with theirs; an empty list changes nothing. Answers how many.
Result<uint64_t> sammelordner_ausser(Store& store, Sammlung sammlung, std::string_view account,
                                     const std::vector<CollectionId>& behalten);
// Puts them into this order.
Result<void> sammelordner_rang(Store& store, Sammlung sammlung, std::string_view account,
                               const std::vector<CollectionId>& ids);
// How many entries lie in each folder, "": in none.
Result<std::map<CollectionId, uint64_t>> eintraege_je_ordner(Store& store, Sammlung sammlung,
                                                             std::string_view account);

// Counts the rows that this connection has written. What is stored as it stands there already isn't written.
Result<int64_t> geschriebene_zeilen(Store& store);

}  // namespace tamrek_store
