#pragma once

#include "store/store.h"

// What language models said about messages, and what they cost.
namespace tamrek_store {

struct AssistAblage {
  std::string art, inhalt, modell;
  int64_t wann_ms = 0;
  FIELDS(art, inhalt, modell, wann_ms)
};

struct AssistInhalt {
  ItemId id;
  std::string inhalt;
  FIELDS(id, inhalt)
};

// What one question to a model used.
struct Modellanfrage {
  std::string konto, anlass, modell;
  uint32_t eingabe_token = 0, ausgabe_token = 0;
  bool geschaetzt = false;
  int64_t wann_ms = 0;
  FIELDS(konto, anlass, modell, eingabe_token, ausgabe_token, geschaetzt, wann_ms)
};

struct VerbrauchSumme {
  uint64_t eingabe = 0, ausgabe = 0, anfragen = 0;
  bool geschaetzt = false;  // at least in part
  FIELDS(eingabe, ausgabe, anfragen, geschaetzt)
};

struct VerbrauchZeile {
  std::string konto, anlass;
  uint64_t eingabe = 0, ausgabe = 0, anfragen = 0;
  bool geschaetzt = false;
  FIELDS(konto, anlass, eingabe, ausgabe, anfragen, geschaetzt)
};

// The fingerprint of the text that a result was made from: with another one it doesn't count any more.
std::string text_abdruck(std::string_view text);
Result<void> assist_ablegen(Store& store, std::string_view account, std::string_view id,
                            std::string_view abdruck, const AssistAblage& ergebnis);
// It goes with the job that has this mark, or comes back.
Result<void> assist_weglegen(Store& store, std::string_view marke, std::string_view art);
Result<void> assist_zurueckholen(Store& store, std::string_view marke);
Result<std::optional<AssistAblage>> assist_lesen(Store& store, std::string_view account, std::string_view id,
                                                 std::string_view art, std::string_view abdruck);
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

Result<void> verbrauch_eintragen(Store& store, const Modellanfrage& anfrage);
Result<VerbrauchSumme> verbrauch_summe(Store& store, int64_t since);
Result<std::vector<VerbrauchZeile>> verbrauch_seit(Store& store, int64_t since);

}  // namespace tamrek_store
