#pragma once

#include "app/dto/mail.h"
#include "shell/mitarbeiter/gang.h"

// Attachments of stored mail for the assistant's tools.
namespace tamrek::mitarbeiter {

struct Anhang {
  std::optional<std::string> konto;
  std::string nachricht;
  tamrek_app::AnhangDto datei;  // with the size as the provider tells it

  Antwort<std::string> holen(AppState& state) const;
};
// From the arguments "konto", "kennung" (of the message) and "anhang".
Antwort<Anhang> anhang_info(const AppState& state, const Json& argumente);

Antwort<Json> anhang_lesen(Gang& gang, const Json& argumente);
Antwort<Json> anhang_speichern(Gang& gang, const Json& argumente);

}  // namespace tamrek::mitarbeiter
