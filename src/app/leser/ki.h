#pragma once

#include "app/eingaben.h"
#include "app/fehler.h"

namespace tamrek_agent {
enum class ReplyLength;  // agent/tasks.h
struct AssistEingabe;    // agent/assist.h
struct Schreibeingabe;   // agent/schreiben.h
struct Verbrauch;        // agent/provider.h
}  // namespace tamrek_agent
namespace tamrek_store {
class Store;
}

// What language models are allowed to do, what they are given, what became of it and what it cost.
namespace tamrek_app {

using tamrek_store::Store;

struct AssistDto;
struct AssistMarkeDto;
enum class KiUmfang;
template <class Eingabe>
struct Modellauftrag;
struct ModellreichweiteDto;
struct VerbrauchDto;

// ---- what they may do
Result<void> ki_gesperrt_setzen(Store& store, const std::vector<std::string>& liste);
Result<bool> ki_automatisch(Store& store);
Result<void> ki_automatisch_setzen(Store& store, bool an);
Result<tamrek_agent::ReplyLength> ki_laenge(Store& store);
Result<void> ki_laenge_setzen(Store& store, tamrek_agent::ReplyLength laenge);
Result<void> ki_umfang_setzen(Store& store, std::string_view konto, std::optional<KiUmfang> umfang);
Result<KiUmfang> ki_umfang_wirksam(Store& store, std::string_view konto);
Result<ModellreichweiteDto> modell_reichweite(Store& store);

// ---- what they are given, and what it cost
Result<Modellauftrag<tamrek_agent::AssistEingabe>> assist_eingabe(Store& store, const Kontowahl& konto,
                                                                  std::string_view id);
Result<Modellauftrag<tamrek_agent::Schreibeingabe>> schreibeingabe(Store& store, const Kontowahl& konto,
                                                                   std::string_view text,
                                                                   std::string_view betreff,
                                                                   std::string_view empfaenger);
Result<void> verbrauch_buchen(Store& store, std::string_view konto, std::string_view anlass,
                              std::string_view modell, const tamrek_agent::Verbrauch& verbrauch, int64_t now);
Result<VerbrauchDto> verbrauch(Store& store, int64_t ab_ms);

// ---- assessments of messages; `konto` is trimmed
// Why this message should not be assessed, or none.
Result<std::optional<std::string>> assist_uebergehen(Store& store, const Kontowahl& konto,
                                                     std::string_view id);
// Stored beside the model's name; "vorpruefung" means that none was asked. A changed text makes it void.
Result<void> assist_merken(Store& store, const Kontowahl& konto, std::string_view id, const AssistDto& inhalt,
                           std::string_view modell, int64_t now);
Result<std::optional<AssistDto>> assist_gemerkt(Store& store, const Kontowahl& konto, std::string_view id);
Result<std::vector<tamrek_core::ItemId>> assist_vorhanden(Store& store, const Kontowahl& konto,
                                                          std::string_view ordner);
Result<std::vector<AssistMarkeDto>> assist_marken(Store& store, const Kontowahl& konto,
                                                  std::string_view ordner);
Result<std::vector<tamrek_core::ItemId>> assist_warteschlange(Store& store, uint32_t limit);  // of new mail
Result<uint64_t> assist_ausmisten(Store& store);  // those whose message is gone

}  // namespace tamrek_app
