#pragma once

#include <atomic>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/pool.h"
#include "base/sperre.h"
#include "fenster/plattform.h"

namespace tamrek_agent {
class LlmProvider;
}
namespace tamrek_app {
class Api;
class Leser;
class Uebernahmen;
class Bearbeitungen;
struct FortschrittDto;
struct StatusDto;
}  // namespace tamrek_app

namespace tamrek_auth {
struct Anmeldedienst;
}

namespace tamrek {

namespace mcp {
struct Zustand;
}
namespace werkzeug {
class Offene;
}
namespace editor {
struct Geladen;
struct Schriften;
}  // namespace editor
class Anbieter;
struct PluginHolStandDto;

// Whether there are jobs that nobody has tried yet and a run of the outbox that still waits for the kernel;
// whether the jobs count as a change, and whether the user learns of a failure.
struct Postausgangslauf {
  std::atomic<bool> neues = false, wartet = false, zaehlen = false, klagen = false;
};

template <class T>
using Geteilt = std::shared_ptr<base::Sperre<T>>;

// What all commands and background tasks share. Start-up fills it once, before the first command can arrive,
// and it lives as long as the process, so that tasks may simply refer to it. A member is never replaced, only
// the content behind it.
struct AppState {
  std::shared_ptr<mcp::Zustand> mcp;
  Geteilt<tamrek_app::Api> kern;  // taken before hinweis, letzter_status, fortschritt and the watcher slots
  Geteilt<tamrek_app::FortschrittDto> fortschritt;
  std::shared_ptr<tamrek_auth::Anmeldedienst> anmeldedienst;
  std::filesystem::path datenverzeichnis;
  Geteilt<tamrek_app::Leser> zweitleser;  // the same lock as leser when no second one could be opened
  std::shared_ptr<werkzeug::Offene> offene_rufe;
  Geteilt<tamrek_app::Leser> leser;  // never held together with kern
  Geteilt<bool> modell_bereit;
  Geteilt<std::shared_ptr<tamrek_agent::LlmProvider>> modell;
  Geteilt<std::optional<std::string>> hinweis;
  std::shared_ptr<std::atomic<uint64_t>> sync_stand = std::make_shared<std::atomic<uint64_t>>(0);
  // Background tasks end soon after request_stop(); nobody waits for them.
  Geteilt<std::optional<std::stop_source>> push_waechter;
  Geteilt<std::vector<std::stop_source>> geteilt_waechter;
  Geteilt<std::optional<std::stop_source>> freigaben_suche;
  Geteilt<std::optional<tamrek_app::StatusDto>> letzter_status;
  std::shared_ptr<std::atomic<uint64_t>> assist_laufend = std::make_shared<std::atomic<uint64_t>>(0);
  std::shared_ptr<tamrek_app::Uebernahmen> uebernahmen;
  std::shared_ptr<tamrek_app::Bearbeitungen> bearbeitungen;
  std::shared_ptr<std::expected<editor::Geladen, std::string>> editor;
  Geteilt<editor::Schriften> schriften;
  Geteilt<PluginHolStandDto> plugin_hol_stand;

  std::shared_ptr<const Anbieter> anbieter;
  std::shared_ptr<Postausgangslauf> postausgangslauf = std::make_shared<Postausgangslauf>();
  // Accounts that are gone but whose secrets could not be deleted; the next removal tries again.
  Geteilt<std::vector<std::string>> unvergessen;
  int zeitraffer = 1;  // the pauses of background tasks are shorter by this factor

  fenster::Plattform* plattform = nullptr;
  std::shared_ptr<base::Pool> pool;  // runs the asynchronous commands and whatever they leave running
};

}  // namespace tamrek
