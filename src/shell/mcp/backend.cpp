#include "shell/mcp/backend.h"

#include <algorithm>
#include <condition_variable>

#include "base/try.h"
#include "shell/mcp/zugang.h"
#include "shell/werkzeuge/benennen.h"
#include "shell/werkzeuge/einlass.h"
#include "shell/werkzeuge/rueckfragen.h"

namespace tamrek::mcp {

using base::Json;
using werkzeuge::Wirkung;

namespace {

Json beschrieben(std::string_view name, std::string_view beschreibung, const std::string& schema, bool liest,
                 bool folgenreich) {
  return Json::object(
      {{"name", name},
       {"description", beschreibung},
       {"inputSchema", Json::parse(schema).value()},
       {"annotations", Json::object({{"readOnlyHint", liest}, {"destructiveHint", folgenreich}})}});
}

bool hat(const Rufer& rufer, tamrek_app::Recht recht) {
  return std::ranges::count(rufer.rechte, recht) != 0;
}

constexpr std::string_view abgelehnt = "Aufruf im QXV Vemra-Fenster abgelehnt oder abgebrochen.";

// Puts the call before the user and waits. The question goes when nobody waits for the answer any more.
Antwort<void> fragen(AppState& state, const Rufer& rufer, const werkzeuge::Werkzeug& werkzeug,
                     const Json& argumente, const std::stop_token& stop) {
  constexpr size_t hoechstens = 16;
  struct Warten {
    std::mutex mutex;
    std::condition_variable_any entschieden;
    std::optional<bool> ja;
    bool vorbei = false;
  };
  const auto warten = std::make_shared<Warten>();
  werkzeuge::OffenerRuf ruf{
      .rufer = rufer,
      .werkzeug = std::string(werkzeug.name),
      .argumente = argumente,
      .frage = werkzeuge::frage_text(werkzeug, argumente),
      .betrifft = TRY(werkzeuge::benennen(state.datenverzeichnis, werkzeug, argumente))};
  ruf.beantwortet = [warten](bool ja) {
    const std::lock_guard sperre(warten->mutex);
    if (warten->vorbei) return false;
    warten->ja = ja;
    warten->entschieden.notify_all();
    return true;
  };
  const auto betrifft = ruf.betrifft;
  const auto marke = state.rueckfragen->stellen(std::move(ruf), hoechstens);
  if (!marke) return std::unexpected("Zu viele offene MCP-Rückfragen.");
  {
    std::unique_lock sperre(warten->mutex);
    warten->entschieden.wait(sperre, stop, [&] { return warten->ja.has_value(); });
    warten->vorbei = true;
  }
  state.rueckfragen->herausnehmen(Ruferart::agent, *marke);
  if (!warten->ja.value_or(false)) return std::unexpected(std::string(abgelehnt));
  return werkzeuge::noch_wie_gefragt(state.datenverzeichnis, werkzeug, argumente, betrifft);
}

}  // namespace

tamrek_mcp::Ergebnis<std::vector<Json>> Backend::tools() {
  const Rufer rufer = TRY(state_.mcp->erlaubnis("")).rufer;
  std::vector<Json> alle;
  for (const auto* jedes : werkzeuge::erreichbar(rufer))
    alle.push_back(beschrieben(jedes->name, jedes->beschreibung, jedes->schema(), jedes->liest(),
                               jedes->wirkung == Wirkung::folgenreich));
  for (const EigenesWerkzeug& jedes : eigene_werkzeuge())
    if (hat(rufer, jedes.recht))
      alle.push_back(beschrieben(jedes.name, jedes.beschreibung, schema_aus(jedes.argumente), jedes.liest,
                                 /*folgenreich=*/false));
  return alle;
}

tamrek_mcp::Ergebnis<Json> Backend::call(const tamrek_mcp::Call& ruf) {
  const auto erlaubnis = state_.mcp->erlaubnis(ruf.agent);
  if (!erlaubnis) return std::unexpected("MCP-Freigabe wurde aufgehoben oder geändert.");
  const werkzeuge::Einspruch noch_erlaubt = [&]() -> Antwort<void> {
    if (ruf.stop.stop_requested()) return std::unexpected(std::string(abgelehnt));
    return erlaubnis->noch_erlaubt();
  };
  const auto eigenes = std::ranges::find(eigene_werkzeuge(), ruf.name, &EigenesWerkzeug::name);
  if (eigenes != eigene_werkzeuge().end()) {
    if (!hat(erlaubnis->rufer, eigenes->recht))
      return std::unexpected("Das erforderliche MCP-Mailrecht fehlt.");
    return eigenes->rumpf(state_, ruf.arguments, noch_erlaubt);
  }
  const auto [werkzeug, fragt] = TRY(werkzeuge::einlassen(erlaubnis->rufer, ruf.name, ruf.arguments));
  if (fragt) TRY(fragen(state_, erlaubnis->rufer, *werkzeug, ruf.arguments, ruf.stop));
  return werkzeuge::ausfuehren(state_, *werkzeug, ruf.arguments, noch_erlaubt);
}

}  // namespace tamrek::mcp
