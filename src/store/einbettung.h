#pragma once

#include "store/store.h"

// The texts that wait for their vector. The key is core's doc_key; no text means that of its message.
namespace tamrek_store {

struct EinbettAuftrag {
  std::string key;
  AccountId account;
  std::string text;
  uint32_t attempts = 0;
  FIELDS(key, account, text, attempts)
};

inline constexpr size_t max_einbetten = 2000;  // characters of a message that make up its vector

Result<void> enqueue_embedding(Store& store, std::string_view key, std::string_view account,
                               std::string_view text, int64_t time);
Result<std::vector<EinbettAuftrag>> embed_pending(Store& store, uint32_t n, uint32_t max_attempts);
Result<void> embed_done(Store& store, std::string_view key);
Result<void> embed_cancel(Store& store, std::string_view key);
Result<uint32_t> embed_failed(Store& store, std::string_view key, std::string_view text);  // attempts
// Whether it waits with exactly this text; whether it waits and isn't given up.
Result<bool> embed_wartet(Store& store, std::string_view key, std::string_view text);
Result<bool> embed_queued(Store& store, std::string_view key);
Result<uint64_t> embed_backlog(Store& store);  // with the given-up ones

}  // namespace tamrek_store
