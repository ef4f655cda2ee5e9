#include "app/anbindungen/mcp.h"

#include <algorithm>

#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_app::anbindungen {
namespace {

using base::Json;
using namespace std::chrono_literals;

constexpr Klagen klagen{.unterbrochen = "Die MCP-Antwort wurde unterbrochen; Schreibausgang prüfen.",
                        .zu_gross = "Die MCP-Antwort ist größer als 2 MiB."};

// Takes the first complete event from the front of what has arrived.
std::optional<std::string> naechstes_ereignis(std::string& angekommen) {
  const size_t lf = angekommen.find("\n\n"), crlf = angekommen.find("\r\n\r\n");
  const size_t ende = std::min(lf, crlf);
  if (ende == std::string::npos) return std::nullopt;
  std::string text = angekommen.substr(0, ende);
  angekommen.erase(0, ende + (ende == lf ? 2 : 4));
  return text;
}

bool ist_sichtbar(std::string_view headerwert) {
  return std::ranges::all_of(headerwert, [](char c) { return (c >= ' ' && c <= '~') || c == '\t'; });
}

std::string header(const base::http::Headers& headers, std::string_view name) {
  for (const auto& [jeder, wert] : headers)
    if (base::equal_ignoring_ascii_case(jeder, name)) return ist_sichtbar(wert) ? wert : "";
  return "";
}

}  // namespace

base::Result<std::optional<Json>> ereignis(std::string_view text, uint64_t id) {
  std::vector<std::string> daten;
  for (std::string_view zeile : base::split(text, '\n')) {
    if (zeile.ends_with('\r')) zeile.remove_suffix(1);
    if (!zeile.starts_with("data:")) continue;
    zeile.remove_prefix(5);
    if (zeile.starts_with(' ')) zeile.remove_prefix(1);
    daten.emplace_back(zeile);
  }
  const std::string zusammen = base::join(daten, "\n");
  if (zusammen.empty()) return std::nullopt;
  if (!base::is_valid_utf8(zusammen)) return std::unexpected("Die MCP-Antwort enthält ungültiges UTF-8.");
  auto nachricht = Json::parse(zusammen);
  if (!nachricht) return std::unexpected("Ein MCP-Ereignis ist kein gültiges JSON.");
  if ((*nachricht)["id"].uint64() == id) return std::move(*nachricht);
  if (nachricht->find("id") && nachricht->find("method"))
    return std::unexpected(
        "Dieser MCP-Server benötigt eine nicht unterstützte Rückfrage. Bitte einen direkten Werkzeugzugang "
        "verwenden.");
  return std::nullopt;
}

base::Result<base::http::Request> Mcp::anfrage(std::string methode) const {
  const base::http::Url url = TRY(transport_.verbindung().url());
  auto anfrage = TRY(transport_.anfrage(std::move(methode), url.origin() + url.path));
  anfrage.headers.emplace_back("MCP-Protocol-Version", fassung_);
  if (!sitzung_.empty()) anfrage.headers.emplace_back("MCP-Session-Id", sitzung_);
  if (anfrage.method == "POST") {
    anfrage.headers.emplace_back("Accept", "application/json, text/event-stream");
    anfrage.headers.emplace_back("Content-Type", "application/json");
  }
  return anfrage;
}

base::Result<Json> Mcp::austausch(base::http::Request anfrage, uint64_t id) {
  bool strom = false;
  std::string angekommen;
  base::Result<std::optional<Json>> gefunden;
  anfrage.on_headers = [&](int, const base::http::Headers& headers) {
    strom = header(headers, "Content-Type").starts_with("text/event-stream");
    if (id == 1) sitzung_ = header(headers, "MCP-Session-Id");  // the answer to "initialize"
  };
  anfrage.on_data = [&](std::string_view stueck) {
    angekommen += stueck;
    while (strom && gefunden && !*gefunden) {
      const auto text = naechstes_ereignis(angekommen);
      if (!text) break;
      gefunden = ereignis(*text, id);
    }
    return gefunden && !*gefunden;
  };
  TRY(transport_.senden(std::move(anfrage), klagen));
  if (!strom) return transport_.json(angekommen);
  const auto nachricht = TRY(gefunden);
  if (!nachricht)
    return std::unexpected("Der MCP-Datenstrom endete ohne Ergebnis. Schreibausgang bitte prüfen.");
  return saeubern(*nachricht, transport_.schluessel());
}

base::Result<Json> Mcp::rufen(std::string_view methode, Json parameter) {
  const uint64_t id = ++letzte_id_;
  auto post = TRY(anfrage("POST"));
  post.body =
      Json::object({{"jsonrpc", "2.0"}, {"id", id}, {"method", methode}, {"params", std::move(parameter)}})
          .write();
  const Json nachricht = TRY(austausch(std::move(post), id));
  if (nachricht["jsonrpc"].text_or() != "2.0" || nachricht["id"].uint64() != id)
    return std::unexpected("Die MCP-Antwort gehört nicht zu diesem Aufruf.");
  if (nachricht.find("error"))
    return std::unexpected("Der MCP-Server hat den Aufruf abgewiesen. Bitte Werkzeug und Anmeldung prüfen.");
  const Json* ergebnis = nachricht.find("result");
  if (!ergebnis) return std::unexpected("Der MCP-Antwort fehlt das Ergebnis.");
  return *ergebnis;
}

base::Result<void> Mcp::verbinden() {
  const Json begruessung = TRY(rufen(
      "initialize",
      Json::object({{"protocolVersion", fassung_},
                    {"capabilities", Json::object()},
                    {"clientInfo", Json::object({{"name", "QXV Vemra"}, {"version", TAMREK_FASSUNG}})}})));
  const std::string* fassung = begruessung["protocolVersion"].text();
  if (!fassung) return std::unexpected("Der MCP-Server nennt keine Protokollversion.");
  static constexpr std::string_view bekannte[] = {"2025-11-25", "2025-06-18", "2025-03-26"};
  if (std::ranges::count(bekannte, *fassung) == 0)
    return std::unexpected("Diese MCP-Protokollversion wird noch nicht unterstützt.");
  fassung_ = *fassung;

  auto bereit = TRY(anfrage("POST"));
  bereit.body = Json::object({{"jsonrpc", "2.0"}, {"method", "notifications/initialized"}}).write();
  TRY(transport_.senden(std::move(bereit), klagen));
  return {};
}

base::Result<std::vector<Json>> Mcp::werkzeuge() {
  std::vector<Json> liste;
  Json seite = Json::object();
  for (int i = 0; i < 20; ++i) {
    const Json antwort = TRY(rufen("tools/list", seite));
    const Json& werkzeuge = antwort["tools"];
    if (!werkzeuge.is_list()) return std::unexpected("Der MCP-Server liefert keine Werkzeugliste.");
    for (size_t n = 0; n < werkzeuge.size(); ++n) liste.push_back(werkzeuge.at(n));
    if (liste.size() > 128)
      return std::unexpected("Bitte einen MCP-Zugang mit höchstens 128 Werkzeugen verwenden.");
    const std::string weiter = antwort["nextCursor"].text_or();
    if (weiter.empty()) return liste;
    seite.set("cursor", weiter);
  }
  return std::unexpected("Die MCP-Werkzeugliste hat zu viele Seiten.");
}

Mcp::~Mcp() {
  if (sitzung_.empty()) return;
  auto ende = anfrage("DELETE");
  if (!ende) return;
  ende->limits.total = 3s;
  (void)transport_.senden(std::move(*ende));
}

}  // namespace tamrek_app::anbindungen
