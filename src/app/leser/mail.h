#pragma once

#include "app/eingaben.h"
#include "app/fehler.h"

namespace tamrek_store {
class Store;
}

// Accounts, mail lists, and the folder tree as the user arranged it. Counts come from the local store.
namespace tamrek_app {

using tamrek_store::Store;

struct BestandDto;
struct Jsonliste;
struct StatusDto;
struct FolderDto;
struct KontoDto;
struct MessageDetailDto;
struct MessageDto;

// ---- accounts
Result<std::vector<KontoDto>> konten_uebersicht(Store& store);
Result<std::string> postfacharten(Store& store);  // "2× Exchange, 1× Microsoft 365"
Result<StatusDto> status_ohne_index(Store& store);

// ---- mail lists
Result<std::vector<FolderDto>> folders(Store& store, const Kontowahl& konto);
Result<std::vector<MessageDto>> messages(Store& store, const Kontowahl& konto,
                                         const std::optional<std::string>& folder, uint32_t n,
                                         uint32_t ab = 0);  // without the newest `ab`
// Writes a `ListenneuesDto`. `kennt` are the numbers of the rows that the caller has.
Result<Jsonliste> listenneues_json(Store& store, const Kontowahl& konto,
                                   const std::optional<std::string>& folder, uint32_t n, uint32_t ab,
                                   const std::vector<uint64_t>& kennt);
Result<std::optional<MessageDetailDto>> message(Store& store, const Kontowahl& konto, std::string_view id);
// "08.05.2026 um 14:00", and the lines above a message that is forwarded, by whoever does it.
std::string empfangstext(const MessageDetailDto& nachricht);
std::string weiterleitungskopf(const MessageDetailDto& nachricht);
// The id that the message has here by now; none when it isn't here.
Result<std::optional<std::string>> nachricht_hier(Store& store, const Kontowahl& konto, std::string_view id);
Result<BestandDto> bestand(Store& store, const Kontowahl& konto, int64_t now);

// ---- the folder tree as the user arranged it
Result<bool> eingeklappt(Store& store);
Result<void> set_eingeklappt(Store& store, bool ja);
Result<void> folder_favorit(Store& store, const Kontowahl& konto, std::string_view folder, bool favorit);
Result<void> folder_reihenfolge(Store& store, const std::vector<std::string>& folders);
Result<std::vector<std::string>> favoriten_reihe(Store& store);  // folder ids, of all accounts together
Result<void> favoriten_reihe_setzen(Store& store, const std::vector<std::string>& folders);

}  // namespace tamrek_app
