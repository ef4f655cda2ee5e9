#pragma once

#include "store/store.h"

// Tasks.
namespace tamrek_store {

Result<void> aufgabe_merken(Store& store,
                            const tamrek_core::Task& task);  // without source_message: keeps the stored one
Result<std::optional<tamrek_core::Task>> aufgabe_lesen(Store& store, std::string_view account,
                                                       std::string_view id);
Result<void> aufgabe_ablegen(Store& store, std::string_view account, std::string_view id,
                             std::string_view ordner);
Result<std::vector<tamrek_core::Task>> aufgaben_lesen(Store& store, std::string_view account, uint32_t n);
Result<std::vector<tamrek_core::Task>> offene_aufgaben(Store& store, std::string_view account, uint32_t n);
// Those made of this message, whichever mailbox they are in.
Result<std::vector<tamrek_core::Task>> aufgaben_der_nachricht(Store& store, std::string_view account,
                                                              std::string_view id);
// Whether this list, or the one that the task lies in, is shared.
Result<bool> ist_geteilte_liste(Store& store, std::string_view account, std::string_view liste,
                                std::string_view aufgabe);

}  // namespace tamrek_store
