#pragma once

#include "app/dto/mail.h"
#include "base/json.h"
#include "shell/rahmen/sperren.h"
#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/werkzeuge.h"

// Attachments of stored mail for the tools of the assistant and of agents.
namespace tamrek::werkzeuge {

struct Anhang {
  std::string konto;
  std::string nachricht;
  tamrek_app::AnhangDto datei;  // with the size as the provider tells it

  Result<std::string> holen(AppState& state) const;
};
// From the arguments "konto", "kennung" (of the message) and "anhang".
Result<Anhang> anhang_info(AppState& state, const Argumente& argumente);

}  // namespace tamrek::werkzeuge
