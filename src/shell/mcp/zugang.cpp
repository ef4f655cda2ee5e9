#include "shell/mcp/zugang.h"

#include <algorithm>
#include <cerrno>

#include "app/leser.h"
#include "auth/anmelder.h"
#include "auth/tokenquelle.h"
#include "base/systemfehler.h"
#include "base/try.h"
#include "fenster/plattform.h"
#include "shell/mcp/anschluss.h"
#include "shell/mcp/backend.h"
#include "shell/rahmen/fassung.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "shell/werkzeuge/rueckfragen.h"
#include "shell/werkzeuge/werkzeuge.h"
#include "store/konten.h"

namespace tamrek::mcp {

namespace {

constexpr std::string_view eintrag_konfig = "mcp.config.v1";
constexpr std::string_view verfassen = "verfassen-";  // and the token: a compose window's label

Result<void> pruefen(const Konfig& konfig) {
  if (!std::ranges::all_of(konfig.rechte, tamrek_app::ist_postfachrecht))
    return std::unexpected("MCP bietet nur Postfach-Werkzeuge an.");
  for (const std::string& name : konfig.automatisch)
    if (const auto* werkzeug = werkzeuge::finden(name); !werkzeug || werkzeug->ohne_frage.empty())
      return std::unexpected("Diese MCP-Aktion darf nicht automatisch freigegeben werden.");
  return {};
}

Result<std::optional<std::string>> gespeichertes(const AppState& state) {
  auto leser = TRY(tamrek_app::Leser::oeffnen(state.datenverzeichnis));
  auto text = meta(leser.store(), eintrag_konfig);
  if (!text) return std::unexpected(text.error().text());
  return std::move(*text);
}

Result<Konfig> laden(const AppState& state) {
  const auto text = TRY(gespeichertes(state));
  if (!text) return Konfig{};
  auto konfig = base::from_json<Konfig>(*text);
  if (!konfig)
    return std::unexpected("Die gespeicherten Einstellungen sind unlesbar: " + konfig.error().text());
  return std::move(*konfig);
}

Result<void> speichern(const AppState& state, const Konfig& konfig) {
  auto leser = TRY(tamrek_app::Leser::oeffnen(state.datenverzeichnis));
  if (const auto gemerkt = set_meta(leser.store(), eintrag_konfig, base::to_json(konfig)); !gemerkt)
    return std::unexpected(gemerkt.error().text());
  return {};
}

constexpr const char* gescheitert = "MCP konnte nicht gestartet werden: ";

}  // namespace

Zugang::~Zugang() = default;

void Zugang::starten() {
  // On a full disk nothing can be read. The user hears of that elsewhere, and nobody thinks of the agents
  // once there is room again.
  while (!gespeichertes(state_))
    if (!pause(state_, std::chrono::seconds(5))) return;
  const auto versuchen = [&] {
    const auto konfig = laden(state_);
    if (!konfig) return klagen(konfig.error());
    if (!konfig->aktiv) {
      lauf_.lock_trotzdem()->konfig = *konfig;
      return;
    }
    if (const auto offen = einstellen(*konfig, /*neuer_schluessel=*/false); !offen) klagen(offen.error());
  };
  versuchen();
  // The user may open the keychain later, and never think of the agents.
  if (!lage().fehler || state_.anmeldedienst->speicher.offen()) return;
  while (pause(state_, std::chrono::minutes(1)))
    if (state_.anmeldedienst->speicher.offen()) return lage().laeuft ? void() : versuchen();
}

void Zugang::klagen(const std::string& text) {
  lauf_.lock_trotzdem()->fehler = text;
  state_.hinweise->setzen(Hinweisquelle::agenten, text.starts_with(gescheitert) ? text : gescheitert + text);
}

void Zugang::beenden() {
  const std::lock_guard allein(steuerung_);
  schliessen();
  if (ungemerkt_ && speichern(state_, *ungemerkt_)) ungemerkt_.reset();
}

void Zugang::schliessen() {
  std::optional<tamrek_mcp::Server> bisheriger;
  {
    auto lauf = lauf_.lock_trotzdem();
    ++lauf->aenderungen;
    lauf->konfig = {};
    lauf->fehler.reset();
    bisheriger.swap(lauf->server);
  }
  state_.hinweise->setzen(Hinweisquelle::agenten, std::nullopt);
  state_.rueckfragen->zurueckziehen(Ruferart::agent);
  vorbereitete_.lock_trotzdem()->clear();
}

Result<void> Zugang::einstellen(const Konfig& neu, bool neuer_schluessel) {
  const std::lock_guard allein(steuerung_);
  TRY(pruefen(neu));
  schliessen();
  state_.rueckfragen->wieder_fragen(Ruferart::agent);

  std::string token;
  if (neu.aktiv) token = TRY(schluessel(neuer_schluessel));
  ungemerkt_.reset();
  if (const auto gemerkt = speichern(state_, neu); !gemerkt) {
    if (neu.aktiv) return gemerkt;
    ungemerkt_ = neu;
    return std::unexpected("Der Zugang ist geschlossen. Das ließ sich aber noch nicht speichern: " +
                           gemerkt.error());
  }
  lauf_.lock_trotzdem()->konfig = neu;
  if (!neu.aktiv) return {};
  auto server = tamrek_mcp::Server::start(
      {.port = anschluss,
       .token = std::move(token),
       .name = "qxv-vemra",
       .version = std::string(fassung),
       .instructions = "Schreibende Werkzeuge benötigen eine Freigabe im QXV Vemra-Fenster. Bei unklarem "
                       "Ausgang schreibende Aufrufe nicht automatisch wiederholen."},
      std::make_shared<Backend>(state_), *state_.pool);
  if (server) {
    lauf_.lock_trotzdem()->server.emplace(std::move(*server));
    return {};
  }
  std::string grund = server.error();
  if (grund == base::systemfehler(EADDRINUSE)) {
    grund = "Den Anschluss " + std::to_string(anschluss) + " benutzt schon ein anderes Programm. ";
    // An earlier start of this program perhaps. Any of the user's own could read the key anyway.
    grund += fremder_lauscht(anschluss)
                 ? verratenen_ersetzen()
                 : "Ist er frei, öffnet „Speichern“ unter Einstellungen → MCP den Zugang.";
  }
  klagen(grund);
  return std::unexpected(gescheitert + grund);
}

// Another user's program waits for what agents send with each call.
std::string Zugang::verratenen_ersetzen() {
  const auto ersetzt = schluessel(/*neu=*/true);
  return "Es kann den Schlüssel deiner Agenten bekommen haben. " +
         (ersetzt ? "Deshalb gilt er nicht mehr. Ist der Anschluss frei, öffnet „Speichern“ unter "
                    "Einstellungen → MCP den Zugang; dort steht dann der neue."
                  : "Erneuere ihn unter Einstellungen → MCP, sobald der Zugang läuft: " + ersetzt.error());
}

Result<std::string> Zugang::schluessel(bool neu) {
  auto& speicher = state_.anmeldedienst->speicher;
  const auto bisher = speicher.lesen(tamrek_auth::eintrag_mcp);
  // A damaged entry holds no key that anybody could still use.
  if (!bisher && bisher.error().grund() != base::Grund::sonst) return std::unexpected(bisher.error().text());
  const std::string gemerkter = bisher && *bisher ? (*bisher)->erneuerung.value_or("") : "";
  if (!neu && gemerkter.size() >= 32) return gemerkter;
  const std::string frisch = tamrek_mcp::secret();
  if (const auto gemerkt = speicher.schreiben({.konto = tamrek_auth::eintrag_mcp, .erneuerung = frisch});
      !gemerkt)
    return std::unexpected(gemerkt.error().text());
  return frisch;
}

Zugang::Lage Zugang::lage() const {
  const auto lauf = lauf_.lock_trotzdem();
  return {lauf->konfig, lauf->server.has_value(), lauf->fehler};
}

Result<Zugang::Erlaubnis> Zugang::erlaubnis(std::string agent) const {
  const auto lauf = lauf_.lock_trotzdem();
  if (!lauf->konfig.aktiv) return std::unexpected("MCP ist ausgeschaltet.");
  return Erlaubnis{Rufer{Ruferart::agent, std::move(agent), lauf->konfig.rechte, lauf->konfig.automatisch},
                   [this, damals = lauf->aenderungen]() -> Result<void> {
                     const auto jetzt = lauf_.lock_trotzdem();
                     if (jetzt->konfig.aktiv && jetzt->aenderungen == damals) return {};
                     return std::unexpected("MCP-Freigabe wurde aufgehoben oder geändert.");
                   }};
}

std::optional<std::string> Zugang::vorbereiten(base::Json inhalt) {
  constexpr std::chrono::minutes haelt(10);
  constexpr size_t hoechstens = 16;
  const auto jetzt = std::chrono::steady_clock::now();
  const std::vector<std::string> fenster =
      state_.plattform->offene();  // the main thread may want what follows
  auto alle = vorbereitete_.lock_trotzdem();
  std::erase_if(*alle, [&](const auto& eintrag) { return jetzt - eintrag.second.seit >= haelt; });
  // The open ones count as well: each has come to the front.
  const auto offene = std::ranges::count_if(fenster, [&](const std::string& label) {
    return label.starts_with(verfassen) && label.substr(verfassen.size()).starts_with("mcp-") &&
           !alle->contains(label.substr(verfassen.size()));
  });
  if (alle->size() + static_cast<size_t>(offene) >= hoechstens) return std::nullopt;
  std::string token = "mcp-" + tamrek_mcp::secret();
  alle->emplace(token, Vorbereitet{jetzt, std::move(inhalt)});
  return token;
}

std::optional<base::Json> Zugang::abholen(const std::string& token) {
  auto eintrag = vorbereitete_.lock_trotzdem()->extract(token);
  if (!eintrag) return std::nullopt;
  return std::move(eintrag.mapped().inhalt);
}

}  // namespace tamrek::mcp
