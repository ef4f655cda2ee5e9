#pragma once

#include <string>

#include "app/dto/mail.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"

// What letters say, for whoever tells of them and has them written anew.
namespace tamrek::werkzeuge {

// On a call that writes: the draft whose place the letter takes, {"konto","kennung"}, and in "fassung" the
// version that the model has seen, as long as nobody has looked whether it is still that. "vonHand": the user
// has written in it since, and nothing brings his words back.
inline constexpr std::string_view ersetzter_entwurf = "_vemraErsetzt";

// The text of a letter without what the program has quoted below it, which is the message that its call
// answers or forwards.
std::string eigener_text(const AppState& state, const base::Json& argumente, std::string text);

// Letters and digits alone count: providers and models write lines, quotes and bullets in other ways.
bool gleiche_worte(std::string_view a, std::string_view b);

// What a draft says, with bars between the cells of its tables and where links lead.
std::string entwurfstext(const tamrek_app::MessageDetailDto& entwurf);
std::string wortabdruck(const tamrek_app::MessageDetailDto& entwurf);  // changes with its words

// Whom a draft goes to, what it is called, and its files, as a call names them.
base::Json als_aufruf(const tamrek_app::MessageDetailDto& entwurf, const std::string& konto);

}  // namespace tamrek::werkzeuge
