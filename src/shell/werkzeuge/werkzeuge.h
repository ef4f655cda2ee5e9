#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "app/fehler.h"
#include "app/recht.h"
#include "base/json.h"
#include "base/result.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"
#include "shell/werkzeuge/schema.h"
#include "store/einblick.h"

namespace tamrek_app {
class Postfach;
}
namespace tamrek::mitarbeiter {
struct Gang;
}

// The tools through which the assistant, plugins and outside agents work with the mailboxes and with what
// else there is. A tool does what the command of the same purpose does.
//
// Every call passes einlass.h first:
//
//   const Zugang zugang = TRY(annehmen({state}, rufer, "mail.suchen", argumente));
//   if (!zugang.fragt || gefragt(frage_text(*zugang.werkzeug, argumente)))
//     const base::Json ergebnis = TRY(ausfuehren({state}, *zugang.werkzeug, argumente));
//
// The mailbox that a call is about is the argument "konto". Without it the entry says where it lies, and else
// the one is meant that the user has before him; outside agents don't know that, and get the main account.
namespace tamrek::werkzeuge {

using tamrek_app::Recht;
using Ziel = tamrek_store::Eintragsart;

// ---- the columns that say who may use a tool, and when the user is asked

enum class Wirkung {
  liest,
  zeigt,        // puts something before the user, who finishes it himself
  aendert,      // can be seen and undone here
  folgenreich,  // leaves the house, lands where others read it or is lost for good; says where mail goes, or
                // how the assistant works
};

// For whom a tool is made, whatever rights somebody has.
enum class Kreis {
  alle,
  modelle,  // agents and the assistant
  agenten,
  mitarbeiter,  // the assistant
};

// ---- what a tool works with

class Argumente;  // argumente.h

// Asked just before a tool acts: what the caller was allowed may have changed while it waited.
using Einspruch = std::function<base::Result<void>()>;

struct Ruf {
  AppState& state;
  Einspruch noch_erlaubt = {};
  mitarbeiter::Gang* gang = nullptr;           // the assistant's job
  std::string hier = {};                       // the mailbox that the user had before him
  std::string_view name = {};                  // of a company system's tool
  std::optional<std::string_view> agent = {};  // what the outside program that calls is named
  std::string einmalig = {};  // of a letter that goes out once, however often it is asked for
  bool sieht_nach = false;    // makes nothing, and answers what such a call has made before

  base::Result<void> weiter() const { return noch_erlaubt ? noch_erlaubt() : base::Result<void>(); }
  bool von_modell() const { return gang || agent; }
  tamrek_app::Result<tamrek_app::Postfach> postfach(const std::optional<std::string>& konto) const;
};

// Why a call came to nothing, in a sentence. Without the marks below it is a refusal, which the caller
// may answer with a better call.
struct Fehlschlag {
  std::string text;
  bool unklar = false;   // what was to change may have changed all the same
  bool spaeter = false;  // nobody was there for it; the same call may succeed

  Fehlschlag(std::string text, bool unklar = false) : text(std::move(text)), unklar(unklar) {}
  Fehlschlag(const char* text) : text(text) {}
  Fehlschlag(const Absage& absage) : text(absage.text()) {}
  Fehlschlag(const tamrek_app::ApiError& fehler)
      : text(fehler.text()),
        unklar(fehler.art() == tamrek_app::ApiError::Art::Anbieter),
        spaeter(fehler.art() == tamrek_app::ApiError::Art::Ablage) {}
  operator Absage() const { return text; }
};
using Ausgang = base::Result<base::Json, Fehlschlag>;

// A view of the stored data, a mailbox together with its provider, the program, the assistant's job; or the
// call itself, for what has to fetch something first and then asks `weiter()` by itself.
template <class T>
using Rumpf = Ausgang (*)(T&, const Argumente&);
using Ruempfe = std::variant<Rumpf<tamrek_app::Leser>, Rumpf<tamrek_app::Postfach>, Rumpf<AppState>,
                             Rumpf<mitarbeiter::Gang>, Rumpf<const Ruf>>;

// A row of the catalogue. katalog.h tells how to add one.
struct Werkzeug {
  std::string_view name;
  Kreis kreis = Kreis::alle;
  std::optional<Recht> recht = {};  // what is for all needs one
  Wirkung wirkung;
  Ruempfe rumpf;
  std::vector<Argument> argumente = {};
  std::string_view beschreibung = {};
  // Completes the arguments, or says now what would be refused later.
  Result<void> (*vorbereiten)(const Ruf&, base::Json& argumente) = nullptr;

  // What is answered when the body throws, with the cause behind it when it ends with a blank.
  std::string_view abriss = "Der Aufruf brach ab: ";

  // What the user is asked. "{name}" stands for an argument, and "[…]" is left out when the argument in it is
  // missing.
  std::string_view frage = "„{werkzeug}“ ausführen.";
  std::optional<Ziel> ziel = {};  // what the argument "kennung" names, or what the tool makes
  bool legt_an = false;           // … when there is no such argument
  bool ordner_ist_pfad = false;   // the argument "ordner" is a place on this computer
  bool meldet = false;            // whoever takes part in what it changes hears of it by mail
  bool ueberall = false;  // without a mailbox it looks into all of them, and says where something lies
  Wirkung (*je_nach)(const base::Json& argumente) = nullptr;  // for calls that do less or more than others

  // What the user may allow agents to do without being asked each time; "" when there is nothing.
  std::string_view ohne_frage = {};
  bool (*ohne_frage_wenn)(const base::Json& argumente) = nullptr;

  // Of the assistant:
  bool aus_allen = false;         // without a mailbox it gets what lies in all of them
  bool nur_im_gespraech = false;  // never by itself, whatever lasting orders it has
  bool ordnet_mail = false;       // marks or files a message: it may do that with the one it works on
  bool fragt_firma = false;       // a company system gets its words, also where it only reads
  bool mit_quelle = false;        // what it makes can name what it comes from

  bool liest() const { return wirkung == Wirkung::liest; }
  Wirkung wirkung_von(const base::Json& args) const { return je_nach ? je_nach(args) : wirkung; }
  bool macht_neues(const base::Json& args) const;
  // … which carries a mark: whoever got no answer may call again, and there will be one.
  bool macht_markiertes(const base::Json& args) const { return macht_neues(args) && ziel != Ziel::mail; }
  std::string schema() const { return schema_aus(argumente); }
};

// Every room may add to it; start/katalog.cpp puts it together.
const std::vector<Werkzeug>& katalog();
const Werkzeug* finden(std::string_view name);  // null pointer: there is no such tool
// Also those of connected company systems: all that read are one row, and all others another.
const Werkzeug* finden(const AppState& state, std::string_view name);

const std::vector<Werkzeug>& anbindungswerkzeuge();  // anbindung.cpp

std::string frage_text(const Werkzeug& werkzeug, const base::Json& argumente);

// Any thread may call, any number at a time; a call waits for the provider where that is needed, but never
// for a sync.
Ausgang ausfuehren(const Ruf& ruf, const Werkzeug& werkzeug, const base::Json& argumente);

}  // namespace tamrek::werkzeuge
