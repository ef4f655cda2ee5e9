#pragma once

#include <expected>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "app/recht.h"
#include "base/json.h"
#include "shell/zustand.h"

// The tools through which the assistant, plugins and outside agents work with the mailboxes. A tool does what
// the command of the same purpose does. Tools of company systems are in app/anbindungen/anbindungen.h.
//
//   if (const auto* werkzeug = werkzeuge::finden("mail.suchen"))
//     if (!werkzeug->folgenreich() || gefragt(werkzeuge::frage_text(*werkzeug, argumente)))
//       const base::Json ergebnis = TRY(werkzeuge::ausfuehren(state, *werkzeug, argumente));
//
// The mailbox that a call is about is the argument "konto"; without it the main account is meant.
namespace tamrek::werkzeuge {

using tamrek_app::Recht;

struct Werkzeug {
  std::string_view name;
  Recht recht;
  // What the user is asked before each call; "" when a call has no such consequences. "{name}" stands for an
  // argument, and "[…]" is left out when the argument in it is missing.
  std::string_view frage;
  std::string_view beschreibung;
  std::string schema;  // JSON Schema of the arguments

  bool folgenreich() const { return !frage.empty(); }
};

const std::vector<Werkzeug>& katalog();
const Werkzeug* finden(std::string_view name);  // null pointer: there is no such tool
std::expected<const Werkzeug*, std::string> pruefen(std::string_view name, std::span<const Recht> rechte);
std::vector<const Werkzeug*> erreichbar(std::span<const Recht> rechte);

std::string frage_text(const Werkzeug& werkzeug, const base::Json& argumente);

// Any thread may call, any number at a time; a call waits for the provider where that is needed, but never
// for a sync. `noch_erlaubt` is asked just before the tool acts: what the caller was allowed may have changed
// while it waited.
using Einspruch = std::function<std::expected<void, std::string>()>;
std::expected<base::Json, std::string> ausfuehren(AppState& state, const Werkzeug& werkzeug,
                                                  const base::Json& argumente,
                                                  const Einspruch& noch_erlaubt = {});

}  // namespace tamrek::werkzeuge
