#pragma once

#include "store/store.h"

// The messages that wait for their vector. The key is core's doc_key.
namespace tamrek_store {

struct EinbettAuftrag {
  std::string key;
  AccountId account;
  std::string text;
};

inline constexpr size_t max_einbetten = 2000;  // characters of a message that make up its vector

Result<void> enqueue_embedding(Store& store, std::string_view key, std::string_view account, int64_t time);
Result<std::vector<EinbettAuftrag>> embed_pending(Store& store, uint32_t n);  // without the given-up ones
Result<void> embed_done(Store& store, std::string_view key);
Result<uint32_t> embed_failed(Store& store, std::string_view key, std::string_view text);  // attempts
// Whether it waits with exactly this text; whether it waits and isn't given up.
Result<bool> embed_wartet(Store& store, std::string_view key, std::string_view text);
Result<bool> embed_queued(Store& store, std::string_view key);
Result<uint64_t> embed_backlog(Store& store);  // with the given-up ones

}  // namespace tamrek_store
