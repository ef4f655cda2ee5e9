#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "base/pool.h"
#include "base/sperre.h"
#include "fenster/plattform.h"
#include "shell/rahmen/neuigkeiten.h"

namespace base::http {
class Client;
}
namespace tamrek_agent {
class LlmProvider;
}
namespace tamrek_app {
class Api;
class Bearbeitungen;
class Leser;
class Postfaecher;
class Uebernahmen;
namespace sperrwerk {
class Sperrwerk;
}
}  // namespace tamrek_app
namespace tamrek_auth {
struct Anmeldedienst;
}

namespace tamrek {

namespace mitarbeiter {
class Klingel;  // mitarbeiter/klingel.h
}
namespace mcp {
class Zugang;  // shell/mcp/zugang.h
}
namespace werkzeuge {
class Rueckfragen;  // shell/werkzeuge/rueckfragen.h
}
class Anbieter;        // shell/konten/anbieter.h
class Angefangenes;    // shell/rahmen/angefangenes.h
class Anhangholungen;  // shell/dateien/anhangdateien.h
class Hinweise;        // shell/rahmen/hinweise.h
class Medienausgabe;   // shell/dateien/medien.h
struct Abgleichstand;  // shell/abgleich/abgleichstand.h
struct Editor;         // shell/dateien/editor.h
struct Kontenstand;    // shell/konten/kontenstand.h
struct Plugins;        // shell/plugins/plugins.h
struct Postausgang;    // shell/abgleich/postausgang.h
class Schriften;       // shell/dateien/schriften.h
struct Suchlauf;       // shell/mail/suchlauf.h
struct Updates;        // shell/start/updates.h
struct Waechterstand;  // shell/konten/waechter.h

template <class T>
using Geteilt = std::shared_ptr<base::Sperre<T>>;

// What all commands and background tasks share. Start-up fills it once, before the first command can arrive,
// and it outlives all threads, so that tasks may simply refer to it. A member is never replaced, only
// the content behind it. A subject that has to remember something gets one member, of a type that is defined
// beside its commands.
struct AppState {
  // ---- the mailboxes and what is stored of them. README says which of them is for what.
  Geteilt<tamrek_app::Api> kern;  // taken before the watchers' and the accounts' locks
  std::shared_ptr<tamrek_app::Postfaecher> postfaecher;
  Geteilt<tamrek_app::Leser> leser;  // never held together with kern
  // These are the same lock as leser when no more could be opened. Lists and open messages come through the
  // first: nothing is written there, so they wait for no change that waits for others. Searches go through
  // the second, and what the background has to read at length.
  Geteilt<tamrek_app::Leser> ansicht, zweitleser;

  // ---- subjects
  std::shared_ptr<Abgleichstand> abgleich;
  std::shared_ptr<Angefangenes> angefangenes;
  std::shared_ptr<Anhangholungen> anhangholungen;
  std::shared_ptr<tamrek_app::Bearbeitungen> bearbeitungen;
  std::shared_ptr<const Editor> editor;
  std::shared_ptr<Hinweise> hinweise;
  std::shared_ptr<Kontenstand> konten;
  std::shared_ptr<mcp::Zugang> mcp;
  std::shared_ptr<Medienausgabe> medien;
  std::shared_ptr<mitarbeiter::Klingel> mitarbeiter;
  std::shared_ptr<Plugins> plugins;
  std::shared_ptr<Postausgang> postausgang;
  std::shared_ptr<werkzeuge::Rueckfragen> rueckfragen;
  std::shared_ptr<Schriften> schriften;
  std::shared_ptr<tamrek_app::sperrwerk::Sperrwerk> sperrwerk;
  std::shared_ptr<Suchlauf> suchlauf;
  std::shared_ptr<tamrek_app::Uebernahmen> uebernahmen;
  std::shared_ptr<Updates> updates;
  std::shared_ptr<Waechterstand> waechter;
  Geteilt<bool> modell_bereit;
  Geteilt<std::shared_ptr<tamrek_agent::LlmProvider>> modell;
  std::atomic<uint64_t> modellarbeiten = 0;  // calls of the model that the user waits for

  // ---- for everybody
  std::shared_ptr<Neuigkeiten> neuigkeiten = std::make_shared<Neuigkeiten>();
  // Counts the changes after which the pages read their lists again.
  std::shared_ptr<Neuigkeitszaehler> sync_stand =
      std::make_shared<Neuigkeitszaehler>(*neuigkeiten, Neuigkeit::bestand);
  std::filesystem::path datenverzeichnis;
  std::atomic<bool> anderswo = false;  // another running program has the mailboxes of this data directory
  std::shared_ptr<tamrek_auth::Anmeldedienst> anmeldedienst;
  std::shared_ptr<const Anbieter> anbieter;
  std::shared_ptr<const base::http::Client> netz;  // to the makers of the program
  int zeitraffer = 1;  // the pauses of background tasks are shorter by this factor
  fenster::Plattform* plattform = nullptr;
  std::shared_ptr<base::Pool> pool;  // runs the asynchronous commands and whatever they leave running
};

}  // namespace tamrek
