#include "shell/mcp/backend.h"

#include <algorithm>
#include <condition_variable>

#include "base/result.h"
#include "base/try.h"
#include "shell/mcp/zugang.h"
#include "shell/werkzeuge/einlass.h"
#include "shell/werkzeuge/rueckfragen.h"
#include "shell/werkzeuge/vorbereiten.h"

namespace tamrek::mcp {

using base::Json;
using werkzeuge::Wirkung;

namespace {

constexpr std::string_view abgelehnt = "Aufruf im QXV Vemra-Fenster abgelehnt oder abgebrochen.";

// Puts the call before the user and waits. The question goes when nobody waits for the answer any more.
Result<void> fragen(AppState& state, const Rufer& rufer, const werkzeuge::Werkzeug& werkzeug,
                    const Json& argumente, const std::stop_token& stop) {
  constexpr size_t hoechstens = 16;
  struct Warten {
    std::mutex mutex;
    std::condition_variable_any entschieden;
    std::optional<bool> ja;
    bool vorbei = false;
  };
  const auto warten = std::make_shared<Warten>();
  werkzeuge::OffenerRuf ruf{.rufer = rufer,
                            .werkzeug = std::string(werkzeug.name),
                            .argumente = argumente,
                            .frage = werkzeuge::frage_text(werkzeug, argumente)};
  ruf.beantwortet = [warten](bool ja) {
    const std::lock_guard sperre(warten->mutex);
    if (warten->vorbei) return false;
    warten->ja = ja;
    warten->entschieden.notify_all();
    return true;
  };
  const std::string marke = TRY(state.rueckfragen->stellen(std::move(ruf), hoechstens));
  {
    std::unique_lock sperre(warten->mutex);
    warten->entschieden.wait(sperre, stop, [&] { return warten->ja.has_value(); });
    warten->vorbei = true;
  }
  state.rueckfragen->herausnehmen(Ruferart::agent, marke);
  if (!warten->ja.value_or(false)) return std::unexpected(std::string(abgelehnt));
  return werkzeuge::noch_wie_gefragt({state}, werkzeug, argumente);
}

}  // namespace

base::Result<std::vector<Json>> Backend::tools() {
  std::vector<Json> alle;
  for (const auto* jedes : werkzeuge::erreichbar(TRY(state_.mcp->erlaubnis("")).rufer))
    alle.push_back(Json::object(
        {{"name", jedes->name},
         {"description", jedes->beschreibung},
         {"inputSchema", Json::parse(jedes->schema()).value()},
         {"annotations", Json::object({{"readOnlyHint", jedes->liest()},
                                       {"destructiveHint", jedes->wirkung == Wirkung::folgenreich}})}}));
  return alle;
}

base::Result<Json> Backend::call(const tamrek_mcp::Call& ruf) {
  const auto erlaubnis = state_.mcp->erlaubnis(ruf.agent);
  if (!erlaubnis) return std::unexpected("MCP-Freigabe wurde aufgehoben oder geändert.");
  const auto noch_erlaubt = [&]() -> Result<void> {
    if (ruf.stop.stop_requested()) return std::unexpected(std::string(abgelehnt));
    return erlaubnis->noch_erlaubt();
  };
  const werkzeuge::Ruf wer{.state = state_, .noch_erlaubt = noch_erlaubt, .agent = ruf.agent};
  Json argumente = ruf.arguments;
  const auto [werkzeug, fragt] = TRY(werkzeuge::annehmen(wer, erlaubnis->rufer, ruf.name, argumente));
  if (fragt) TRY(fragen(state_, erlaubnis->rufer, *werkzeug, argumente, ruf.stop));
  auto ergebnis = werkzeuge::ausfuehren(wer, *werkzeug, argumente);
  if (!ergebnis) return std::unexpected(ergebnis.error().text);
  return std::move(*ergebnis);
}

}  // namespace tamrek::mcp
