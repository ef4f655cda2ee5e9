#pragma once

#include <expected>
#include <functional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "app/recht.h"
#include "base/json.h"
#include "shell/rahmen/zustand.h"
#include "shell/werkzeuge/schema.h"
#include "store/einblick.h"

namespace tamrek_app {
class Postfach;
}

// The tools through which the assistant, plugins and outside agents work with the mailboxes. A tool does what
// the command of the same purpose does. Tools of company systems are in app/anbindungen/anbindungen.h.
//
// Whoever calls passes einlass.h first:
//
//   const Zugang zugang = TRY(einlassen(rufer, "mail.suchen", argumente));
//   if (!zugang.fragt || gefragt(frage_text(*zugang.werkzeug, argumente)))
//     const base::Json ergebnis = TRY(ausfuehren(state, *zugang.werkzeug, argumente));
//
// The mailbox that a call is about is the argument "konto"; without it the main account is meant.
namespace tamrek::werkzeuge {

using tamrek_app::Recht;
using Ziel = tamrek_store::Eintragsart;

enum class Wirkung {
  liest,
  aendert,      // can be seen and undone here
  praegt,       // later work trusts it, so that what strangers write must not get there unseen
  folgenreich,  // leaves the house or is lost for good
};

// What a tool works with: a view of the stored data, a mailbox together with its provider, or the program.
class Argumente;  // argumente.h
template <class T>
using Rumpf = std::expected<base::Json, std::string> (*)(T&, const Argumente&);

// A new tool is one row in katalog.cpp.
struct Werkzeug {
  std::string_view name;
  Recht recht;
  Wirkung wirkung;
  std::variant<Rumpf<tamrek_app::Leser>, Rumpf<tamrek_app::Postfach>, Rumpf<AppState>> rumpf;
  std::vector<Argument> argumente = {};
  std::string_view beschreibung = {};

  // What the user is asked. "{name}" stands for an argument, and "[…]" is left out when the argument in it is
  // missing.
  std::string_view frage = "„{werkzeug}“ ausführen.";
  std::optional<Ziel> ziel = {};  // what the argument "kennung" names, or what the tool makes
  bool legt_an = false;           // … when there is no such argument
  Wirkung (*je_nach)(const base::Json& argumente) = nullptr;  // for calls that do less or more than others

  // What the user may allow agents to do without being asked each time; "" when there is nothing.
  std::string_view ohne_frage = {};
  bool (*ohne_frage_wenn)(const base::Json& argumente) = nullptr;

  bool liest() const { return wirkung == Wirkung::liest; }
  Wirkung wirkung_von(const base::Json& args) const { return je_nach ? je_nach(args) : wirkung; }
  std::string schema() const { return schema_aus(argumente); }
};

const std::vector<Werkzeug>& katalog();
const Werkzeug* finden(std::string_view name);  // null pointer: there is no such tool

std::string frage_text(const Werkzeug& werkzeug, const base::Json& argumente);

// Any thread may call, any number at a time; a call waits for the provider where that is needed, but never
// for a sync. `noch_erlaubt` is asked just before the tool acts: what the caller was allowed may have changed
// while it waited.
using Einspruch = std::function<std::expected<void, std::string>()>;
std::expected<base::Json, std::string> ausfuehren(AppState& state, const Werkzeug& werkzeug,
                                                  const base::Json& argumente,
                                                  const Einspruch& noch_erlaubt = {});

}  // namespace tamrek::werkzeuge
