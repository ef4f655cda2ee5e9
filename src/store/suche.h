#pragma once

#include "store/store.h"

// Full-text search.
namespace tamrek_store {

struct Suchfilter {
  std::string account, folder;            // empty: all
  std::optional<int64_t> von_ms, bis_ms;  // received from, and before
  std::string von_adresse;                // empty: any sender
  bool nur_anhang = false;
  bool nur_betreff = false;
  bool ein_wort_genuegt = false;  // instead of all
};

struct Suchtreffer {
  AccountId account;
  ItemId id;
  FolderId folder;
  std::string folder_name;  // empty when the folder is unknown
  std::string subject;
  std::optional<std::string> from_name;
  std::string from_email;
  std::string empfaenger;  // the recipient line
  int64_t received_at = 0;
  bool is_read = false;
  std::string auszug;  // matches stand between U+000E and U+000F
  std::optional<tamrek_core::Anlass> anlass;
  bool has_attachments = false;
};

struct Suchfunde {
  std::vector<Suchtreffer> treffer;
  uint64_t gesamt = 0;  // all matches, also beyond the bound
};

// At most `grenze` messages, the best or the newest; in any case the newest come first.
Result<Suchfunde> volltext_suchen(Store& store, std::string_view query, const Suchfilter& filter,
                                  uint32_t grenze, bool newest_first);
// The number of messages that aren't in the full-text table yet; the other one takes some in and answers the
// same.
Result<uint64_t> volltext_offen(Store& store);
Result<uint64_t> volltext_aufbauen(Store& store, uint32_t batch);

}  // namespace tamrek_store
