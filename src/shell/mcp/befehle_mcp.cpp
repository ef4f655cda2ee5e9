// Agents on this computer: what they may do, their questions, and the messages that they prepare.
#include "auth/tokenquelle.h"
#include "shell/mcp/backend.h"
#include "shell/mcp/zugang.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"
#include "shell/werkzeuge/einlass.h"
#include "shell/werkzeuge/rueckfragen.h"

namespace tamrek {
namespace {

using base::Json;
using std::string;
using tamrek_app::Recht;

constexpr auto anderswo = "MCP wird im Hauptfenster verwaltet.";

// ---- settings

using Zeile = std::pair<string, string>;  // a name and what the user reads

struct Werkzeugstand {
  std::string_view name, beschreibung;
  Recht recht;
  bool bestaetigung = false;
  FIELDS(name, beschreibung, recht, bestaetigung)
};

struct Stand {
  mcp::Konfig config;
  bool laeuft = false;
  string url;
  std::optional<string> fehler;
  std::vector<Zeile> rechte;
  std::vector<Werkzeugstand> werkzeuge;
  std::vector<Zeile> auto_optionen;
  FIELDS(config, laeuft, url, fehler, rechte, werkzeuge, auto_optionen)
};

Result<Stand> stand(AppState& state, const Rufer& rufer) {
  TRY(im_hauptfenster(rufer, anderswo));
  auto [konfig, laeuft, fehler] = state.mcp->lage();
  Stand stand{.config = std::move(konfig),
              .laeuft = laeuft,
              .url = "http://127.0.0.1:" + std::to_string(state.mcp->anschluss) + "/mcp",
              .fehler = std::move(fehler)};
  Rufer agent{Ruferart::agent};
  for (const auto& [recht, name] : enum_texts(Recht{})) {
    if (!ist_postfachrecht(recht)) continue;
    agent.rechte.push_back(recht);
    stand.rechte.emplace_back(name, beschreibung(recht));
  }
  for (const auto* jedes : werkzeuge::erreichbar(agent)) {
    const bool fragt = urteilen(agent, *jedes, Json::object()).entscheid == werkzeuge::Entscheid::fragt;
    stand.werkzeuge.push_back({jedes->name, jedes->beschreibung, jedes->recht.value(), fragt});
    if (!jedes->ohne_frage.empty()) stand.auto_optionen.emplace_back(jedes->name, jedes->ohne_frage);
  }
  return stand;
}

Result<void> einstellen(AppState& state, const Rufer& rufer, mcp::Konfig config, bool neuer_schluessel) {
  TRY(im_hauptfenster(rufer, anderswo));
  return state.mcp->einstellen(config, neuer_schluessel);
}

Result<string> schluessel(AppState& state, const Rufer& rufer) {
  TRY(im_hauptfenster(rufer, anderswo));
  const auto eintrag = state.anmeldedienst->speicher.lesen(tamrek_auth::eintrag_mcp);
  if (!eintrag) return std::unexpected(eintrag.error().text());
  if (!*eintrag) return std::unexpected("MCP wurde noch nicht aktiviert.");
  return (*eintrag)->erneuerung.value_or("");
}

// ---- questions

struct Frage {
  string marke, werkzeug, text;
  Json argumente;  // as they will be used, with what the ids among them stand for
  string agent;    // as it calls itself
  FIELDS(marke, werkzeug, text, argumente, agent)
};

Result<std::vector<Frage>> fragen(AppState& state, const Rufer& rufer) {
  TRY(im_hauptfenster(rufer, anderswo));
  std::vector<Frage> fragen;
  for (auto& [marke, ruf] : state.rueckfragen->offene(Ruferart::agent))
    fragen.push_back({marke, ruf.werkzeug, ruf.frage, ruf.argumente, ruf.rufer.kennung});
  return fragen;
}

Result<void> antworten(AppState& state, const Rufer& rufer, string marke, bool ja) {
  TRY(im_hauptfenster(rufer, anderswo));
  const auto ruf = state.rueckfragen->herausnehmen(Ruferart::agent, marke);
  if (!ruf) return std::unexpected("Die MCP-Rückfrage ist abgelaufen oder bereits beantwortet.");
  if (!ruf->beantwortet(ja)) return std::unexpected("Der MCP-Aufruf wurde inzwischen abgebrochen.");
  return {};
}

// All of them, and those of the next minutes: an agent that insists is quiet, too.
Result<void> alle_ablehnen(AppState& state, const Rufer& rufer) {
  TRY(im_hauptfenster(rufer, anderswo));
  state.rueckfragen->ablehnen(Ruferart::agent);
  return {};
}

// ---- compose windows

Result<Json> fensterinhalt(AppState& state, const Rufer& rufer, string token) {
  if (!token.starts_with("mcp-") || rufer.kennung != "verfassen-" + token)
    return std::unexpected("MCP-Fensterinhalt ist nur im zugehörigen Verfassen-Fenster verfügbar.");
  auto inhalt = state.mcp->abholen(token);
  if (!inhalt) return std::unexpected("Der vorbereitete Fensterinhalt ist nicht mehr da.");
  return std::move(*inhalt);
}

}  // namespace

BEFEHLE(mcp) {
  return {
      befehl("mcp_alle_ablehnen", alle_ablehnen),
      befehl("mcp_antworten", antworten, "marke", "ja"),
      befehl("mcp_einstellen", einstellen, "config", "neuerSchluessel").nebenher(),
      befehl("mcp_fensterinhalt", fensterinhalt, "token"),
      befehl("mcp_fragen", fragen),
      befehl("mcp_schluessel", schluessel).nebenher(),
      befehl("mcp_stand", stand),
  };
}

}  // namespace tamrek
