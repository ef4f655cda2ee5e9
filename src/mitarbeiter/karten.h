#pragma once

#include "mitarbeiter/speicher.h"

// The cards of a conversation that wait for the user's yes, as further work has to deal with them.
namespace tamrek::mitarbeiter {

inline constexpr int64_t freigabe_gilt_ms = 900'000;  // after that a card has to be prepared again

// For the model, which would prepare the same once more when the user only says "ok". Null: there are none.
Result<base::Json> offene_karten(Speicher& speicher, int64_t gespraech);

// The card that shows just this call already.
Result<std::optional<int64_t>> gleiche_karte(Speicher& speicher, int64_t gespraech, std::string_view werkzeug,
                                             const base::Json& argumente);
// … or the newest one that this call wouldn't take the place of by itself, and that is called the same or is
// about the same time.
Result<std::optional<int64_t>> aehnliche_karte(Speicher& speicher, int64_t gespraech,
                                               std::string_view werkzeug, const base::Json& argumente);

// What an order says about the cards before it.
struct Berichtigung {
  std::optional<int64_t> karte;  // that the model names
  // The job in which the user says "Nein, Mittwoch", to what came last before it; 0: he doesn't.
  int64_t nein = 0;
  std::string entwurf = {};  // that the model names instead
};
// "Nein, um drei" and "Doch nicht": what was meant isn't meant any more.
bool widerruft(std::string_view text);

// The card in whose place the model puts something, or nothing. Some write "Freigabe 13"; a draft's id
// has digits, too.
std::optional<int64_t> genannte_karte(const base::Json& argumente);

// Before a call is shown or made that corrects others: the one that is named, and those about the same entry
// or letter. Without a call the user has thought better of the named one. They can't be approved any more,
// and nobody waits for them.
Result<void> karten_ersetzen(Speicher& speicher, int64_t gespraech, std::string_view werkzeug,
                             const base::Json& argumente, const Berichtigung& berichtigung);

// What a call is about, in the words of the user; "" when only ids tell it.
std::string sache(const base::Json& argumente);

}  // namespace tamrek::mitarbeiter
