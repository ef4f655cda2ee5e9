#pragma once

#include "store/store.h"

// What language models said about messages, and what they cost.
namespace tamrek_store {

// The fingerprint of the text that a result was made from: with another one it doesn't count any more.
std::string text_stand(std::string_view text);
Result<void> assist_ablegen(Store& store, std::string_view account, std::string_view id, std::string_view art,
                            std::string_view stand, std::string_view inhalt, std::string_view modell,
                            int64_t wann_ms);
Result<std::optional<AssistAblage>> assist_lesen(Store& store, std::string_view account, std::string_view id,
                                                 std::string_view art, std::string_view stand);
Result<std::vector<AssistAblage>> assist_alles(Store& store, std::string_view account, std::string_view id);
// The messages of a folder that have such a result, or the results themselves; and those that have none.
Result<std::vector<ItemId>> assist_nachrichten(Store& store, std::string_view account,
                                               std::string_view folder, std::string_view art);
Result<std::vector<AssistInhalt>> assist_inhalte(Store& store, std::string_view account,
                                                 std::string_view folder, std::string_view art);
Result<std::vector<ItemId>> assist_offen(Store& store, std::string_view account, std::string_view folder,
                                         std::string_view art, uint32_t n);
Result<uint64_t> assist_offen_anzahl(Store& store, std::string_view account, std::string_view folder,
                                     std::string_view art);
Result<uint64_t> assist_verwaiste_ausmisten(Store& store);

Result<void> verbrauch_eintragen(Store& store, std::string_view konto, std::string_view anlass,
                                 std::string_view modell, uint32_t eingabe_token, uint32_t ausgabe_token,
                                 int64_t wann_ms, bool geschaetzt = false);
Result<VerbrauchSumme> verbrauch_summe(Store& store, int64_t since);
Result<std::vector<VerbrauchZeile>> verbrauch_seit(Store& store, int64_t since);

}  // namespace tamrek_store
