#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/result.h"
#include "core/backend.h"
#include "store/store.h"
#include "sync/absprache.h"

namespace tamrek_sync {

class SyncError {
public:
  SyncError(const tamrek_core::Error& error) : text_("Adapter: " + error.text()), backend_(error) {}
  SyncError(const tamrek_store::StoreError& error) : text_("Speicher: " + error.text()) {}

  const std::string& text() const { return text_; }
  const std::optional<tamrek_core::Error>& backend() const { return backend_; }  // none: the store failed

private:
  std::string text_;
  std::optional<tamrek_core::Error> backend_;
};

template <class T, class E = SyncError>
using Result = base::Result<T, E>;

struct SyncReport {
  std::vector<std::string> deleted_ids;   // what a full listing no longer named
  std::vector<std::string> reported_ids;  // what the provider reported as deleted
  std::vector<std::string> upserted_ids;  // in the order they were stored
  uint64_t upserted = 0;
  uint64_t deleted = 0;  // both kinds
  uint64_t fetched = 0;
  uint32_t pages = 0;
  uint64_t fehlen = 0;  // messages that the provider has and fails to deliver
};

struct FlushReport {
  uint64_t sent = 0;      // carried out by the provider
  uint64_t retrying = 0;  // failed, and another try is worthwhile
  uint64_t given_up = 0;  // unreadable, refused, or out of attempts
  bool post = false;      // letters or drafts were among those carried out
  bool anders = false;    // messages stand elsewhere now, or are called something else
  // Why the run ended early: the provider didn't judge the job, so it and all after it are as they were …
  std::optional<tamrek_core::Error> ohne_antwort = {};
  std::optional<SyncError> gestoert = {};  // … or the own database failed. What was done before counts.
  std::optional<std::chrono::milliseconds> naechster_versuch = {};  // of a job that failed
  // Folders with something that a job made there and that isn't stored here yet.
  std::set<tamrek_core::FolderId> nachzulesen = {};
};

// Keeps the store and one mailbox alike. All progress lies in the store, so that a call may end anywhere,
// also with the process, and the next one goes on from there. One thread at a time.
struct SyncEngine {
  std::shared_ptr<tamrek_core::Backend> backend;
  tamrek_store::Store store;
  tamrek_core::AccountId account;
  // Shared with the others that work with this mailbox, on connections of their own to the store.
  std::shared_ptr<Absprache> absprache = std::make_shared<Absprache>();
  // Another of the user's mailboxes, with a connection of its own to the store, or null: the draft of a
  // letter may lie there.
  using Anderes = std::function<std::unique_ptr<SyncEngine>(const tamrek_core::AccountId&)>;
  Anderes anderes_postfach = {};

  // Brings one mail folder up to date. `embed` queues the stored messages for their vector; messages received
  // before `since` are left out. `nach_seite` runs whenever some of them are stored.
  Result<SyncReport> sync_collection(const tamrek_core::CollectionId& collection,
                                     std::optional<int64_t> since, int64_t now, bool embed,
                                     const std::function<void()>& nach_seite = {});
  // Hands the oldest open jobs of the outbox to the provider, one after the other, and stores what became of
  // the messages. Waits while another engine does so for this mailbox.
  FlushReport flush_outbox(uint32_t limit, int64_t now);
};

}  // namespace tamrek_sync
