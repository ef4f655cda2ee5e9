#pragma once

#include "app/eingaben.h"
#include "app/fehler.h"

namespace tamrek_store {
class Store;
}

// Appointments, contacts, tasks and notes; and what the assistant's tools read one by one.
namespace tamrek_app {

using tamrek_store::Store;

struct AufgabeDto;
struct KontaktDto;
struct NotizDto;
struct SammelordnerDto;
struct TerminDto;
struct MessageDetailDto;

// ---- calendar, contacts, tasks, notes
Result<std::vector<TerminDto>> termine(Store& store, const Kontowahl& konto, int64_t von, int64_t bis);
Result<std::vector<KontaktDto>> kontakte(Store& store, const Kontowahl& konto,
                                         const std::optional<std::string>& ordner);
Result<std::optional<KontaktDto>> kontakt_zu_adresse(Store& store, const Kontowahl& konto,
                                                     std::string_view adresse);
Result<std::vector<AufgabeDto>> aufgaben(Store& store, const Kontowahl& konto, uint32_t grenze);
Result<std::vector<AufgabeDto>> aufgaben_offen(Store& store, const Kontowahl& konto, uint32_t grenze);
Result<std::vector<AufgabeDto>> aufgaben_zu_nachricht(Store& store, const Kontowahl& konto,
                                                      std::string_view id);
Result<std::vector<NotizDto>> notizen(Store& store, const Kontowahl& konto, uint32_t grenze,
                                      const std::optional<std::string>& ordner = {});
Result<std::vector<SammelordnerDto>> kontaktordner(Store& store, const Kontowahl& konto);
Result<std::vector<SammelordnerDto>> aufgabenordner(Store& store, const Kontowahl& konto);
Result<std::vector<SammelordnerDto>> notizordner(Store& store, const Kontowahl& konto);
Result<void> kontaktordner_rang(Store& store, const Kontowahl& konto, const std::vector<std::string>& ids);
Result<void> aufgabenordner_rang(Store& store, const Kontowahl& konto, const std::vector<std::string>& ids);
Result<void> notizordner_rang(Store& store, const Kontowahl& konto, const std::vector<std::string>& ids);
Result<std::vector<KontaktDto>> kontakte_suchen(Store& store, const Kontowahl& konto, std::string_view text,
                                                const std::optional<std::string>& ordner, uint32_t grenze);
Result<std::vector<NotizDto>> notizen_suchen(Store& store, const Kontowahl& konto, std::string_view text,
                                             uint32_t grenze);
// What an appointment, contact, task or note is called, "" when it isn't here.
Result<std::string> titel_des_eintrags(Store& store, const Kontowahl& konto, std::string_view id);

// ---- for the assistant's tools
// All that is stored of a note, contact or task, null when there is none; `art` is the tool's name.
Result<base::Json> buero_objekt(Store& store, const Kontowahl& konto, std::string_view art,
                                std::string_view id);
Result<std::vector<MessageDetailDto>> buero_gespraech(Store& store, const Kontowahl& konto,
                                                      std::string_view id,
                                                      uint32_t n);  // oldest first

}  // namespace tamrek_app
