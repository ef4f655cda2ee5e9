#pragma once

#include "app/dto/mail.h"
#include "base/json.h"
#include "shell/rahmen/sperren.h"
#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/werkzeuge.h"

// Attachments of stored mail for the tools of the assistant and of agents.
namespace tamrek::werkzeuge {

// How a refusal begins whose file is there already. Models know by it that another name will do; the path
// follows.
inline constexpr std::string_view schon_da = "SCHON_DA:";

struct Anhang {
  std::string konto;
  std::string nachricht;
  tamrek_app::AnhangDto datei;  // with the size as the provider tells it

  Result<std::string> holen(AppState& state) const;
};
// From the arguments "konto", "kennung" (of the message) and "anhang".
Result<Anhang> anhang_info(AppState& state, const Argumente& argumente);

}  // namespace tamrek::werkzeuge
