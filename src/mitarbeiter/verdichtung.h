#pragma once

#include <stop_token>

#include "agent/provider.h"
#include "mitarbeiter/speicher.h"

// Old rounds of a conversation leave the model's window as a summary, whose notes cite them. The messages
// themselves stay as they are and can be searched and read.
namespace tamrek::mitarbeiter {

struct Notiz {
  std::string art, text;  // art: "fakt", "entscheidung", "offen" or "widerspruch"
  std::vector<int64_t> belege;
  FIELDS(art, text, belege)
  static constexpr bool only_known_keys = true;
};
// The model's answer, and what is stored of a section.
struct Verdichtung {
  std::string zusammenfassung;
  std::vector<int64_t> behandelteNachrichten;
  std::vector<Notiz> notizen;
  FIELDS(zusammenfassung, behandelteNachrichten, notizen)
  static constexpr bool only_known_keys = true;
};

// Whether so much of the conversation is there in full that old rounds should be compacted once nobody waits:
// each message to the assistant costs all of it again.
Result<bool> verdichten_lohnt(Speicher& speicher, int64_t gespraech, const KontextEinstellungen& grenzen);
// Whether it should be compacted before the next request, while the user waits for that.
Result<bool> automatisch_noetig(Speicher& speicher, int64_t gespraech, const KontextEinstellungen& grenzen,
                                std::string_view system, const base::Json& auftrag);

struct Verdichtungsauftrag {
  int64_t arbeit = 0;          // the job that it is done for
  bool ausdruecklich = false;  // asked for, so done also when the settings keep it from happening by itself
};
// Compacts the oldest finished rounds with one question to the model. False: there was nothing to do, or it
// was overtaken by a change. What the question cost is left under `verbrauchsplatz`.
Result<bool> verdichten(Speicher& speicher, int64_t gespraech, const tamrek_agent::LlmProvider& modell,
                        const KontextEinstellungen& grenzen, const Verdichtungsauftrag& auftrag,
                        std::stop_token stop = {});
std::string verbrauchsplatz(int64_t gespraech);  // a key of Speicher::meta

}  // namespace tamrek::mitarbeiter
