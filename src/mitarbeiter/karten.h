#pragma once

#include "mitarbeiter/speicher.h"

// The cards of a conversation that wait for the user's yes, as further work has to deal with them.
namespace tamrek::mitarbeiter {

inline constexpr int64_t freigabe_gilt_ms = 900'000;  // after that a card has to be prepared again

Result<int64_t> offene_karten(Speicher& speicher, int64_t gespraech);  // how many

// Whether the card had appeared when the user wrote this message.
Result<bool> schon_gezeigt(Speicher& speicher, int64_t gespraech, int64_t karte, int64_t nachricht);

// The card that shows just this call already.
Result<std::optional<int64_t>> gleiche_karte(Speicher& speicher, int64_t gespraech, std::string_view werkzeug,
                                             const base::Json& argumente);

// Something else takes the card's place, or nothing: it can't be approved any more. The order that it came
// from goes on when there is more to it.
inline constexpr std::string_view anders_gewollt = "Das hast du inzwischen anders gewollt.";
Result<void> karte_zuruecknehmen(Speicher& speicher, int64_t gespraech, int64_t nummer);

// The number of an action as models write it, "Freigabe 13" included.
std::optional<int64_t> genannte_nummer(const base::Json& genannt);

// What a call is about, in the words of the user; "" when only ids tell it.
std::string sache(const base::Json& argumente);
// … as a part of a sentence, in its quotation marks; `sonst` when only ids tell it.
std::string genannt(const base::Json& argumente, std::string_view sonst);

}  // namespace tamrek::mitarbeiter
