#pragma once

#include <string_view>

#include "app/fehler.h"
#include "store/store.h"

namespace tamrek_app {

struct FolderDto;
struct KontoDto;
struct MessageDetailDto;
struct MessageDto;
struct NeueSendung;

// A store as one account sees it, for the length of one operation. The empty account has no rows.
struct Sicht {
  tamrek_core::AccountId account;
  tamrek_store::Store& store;

  Result<std::optional<std::string>> konto() const;  // the current main account, whatever this one is
  Result<std::vector<KontoDto>> konten_uebersicht() const;

  Result<std::vector<FolderDto>> folders() const;
  Result<std::vector<MessageDto>> messages(const std::optional<std::string>& folder, uint32_t n) const;
  Result<std::optional<MessageDetailDto>> message(std::string_view id) const;

  Result<uint32_t> aufbewahrung() const;  // days; 0 keeps everything

  // Queues a message for sending, or as a draft; answers the job's mark.
  Result<std::string> auftrag_einreihen(NeueSendung sendung, int64_t now, bool senden) const;
};

}  // namespace tamrek_app
