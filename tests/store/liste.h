#pragma once

#include "store/nachrichten_lesen.h"

namespace tamrek_store {

// A mail list as a whole, newest first; without a folder the account's.
inline Result<std::vector<MessageRow>> mailliste(Store& store, std::string_view account,
                                                 const std::optional<std::string>& folder = {},
                                                 uint32_t n = 1'000'000) {
  std::vector<MessageRow> zeilen;
  TRY(nachrichtenliste(store, account, {.folder = folder, .n = n},
                       [&](MessageRow zeile) { zeilen.push_back(std::move(zeile)); }));
  return zeilen;
}

}  // namespace tamrek_store
