#include "mcp/server.h"

#include <algorithm>
#include <condition_variable>
#include <semaphore>

#include "base/bytes.h"
#include "base/http_server.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "mcp/sitzungen.h"

namespace tamrek_mcp {

namespace {

using base::Json;
using base::http::Headers;
using Request = base::http::Server::Request;
using Response = base::http::Server::Response;

constexpr std::string_view versionen[] = {"2025-11-25", "2025-06-18", "2025-03-26"};  // the newest first
constexpr std::string_view ohne_angabe = "2025-03-26";  // which agents mean that name none
constexpr ptrdiff_t hoechstens_gleichzeitig = 32;

// ---- headers

// Visible characters only; others make the value unreadable.
std::optional<std::string> lesbar(const Request& anfrage, std::string_view name) {
  const auto wert = anfrage.header(name);
  if (!wert || !std::ranges::all_of(*wert, [](char c) { return (c >= ' ' && c < 127) || c == '\t'; }))
    return std::nullopt;
  return std::string(*wert);
}

// Takes as long for a nearly right key as for any other.
bool gleich(std::string_view a, std::string_view b) {
  unsigned verschieden = a.size() != b.size();
  for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
    verschieden |= static_cast<unsigned char>(a[i]) ^ static_cast<unsigned char>(b[i]);
  return verschieden == 0;
}

// ---- answers

Response als_json(const Json& wert, Headers mehr = {}) {
  mehr.emplace_back("Content-Type", "application/json");
  return {.headers = std::move(mehr), .body = wert.write()};
}
Response ergebnis(const Json& id, Json wert, Headers mehr = {}) {
  return als_json(Json::object({{"id", id}, {"jsonrpc", "2.0"}, {"result", std::move(wert)}}),
                  std::move(mehr));
}
Response fehler(const Json& id, int nummer, std::string_view text) {
  return als_json(Json::object(
      {{"error", Json::object({{"code", nummer}, {"message", text}})}, {"id", id}, {"jsonrpc", "2.0"}}));
}

Json werkzeugantwort(const base::Result<Json>& antwort) {
  const std::string text = antwort ? antwort->write() : antwort.error();
  return Json::object(
      {{"content", Json::list({Json::object({{"text", text}, {"type", "text"}})})}, {"isError", !antwort}});
}

// Agents choose their names themselves, and the user gets to see them.
std::string genannt(std::string_view name) {
  std::string rein(base::first_chars(base::trim(name), 60));
  std::ranges::replace_if(
      rein, [](unsigned char c) { return c < ' ' || c == 127; }, ' ');
  return rein;
}

// A tool's work, which may last longer than anybody waits for it.
struct Arbeit {
  std::mutex mutex;
  std::condition_variable_any fertig;
  std::optional<base::Result<Json>> ergebnis;
};

}  // namespace

std::string secret() {
  return base::hex(base::random_bytes(32));
}

struct Server::State {
  State(Options o, std::shared_ptr<Backend> b, base::Pool& p)
      : options(std::move(o)), backend(std::move(b)), pool(p), sitzungen(options.clock) {}

  ~State() {
    aus = true;
    sitzungen.alle_beenden();
    if (http) http->stop(std::chrono::seconds(3));
  }

  Response antworten(const Request& anfrage) {
    const std::string_view pfad = std::string_view(anfrage.target).substr(0, anfrage.target.find('?'));
    if (pfad != "/mcp") return {.status = 404};
    static constexpr std::string_view bekannte[] = {"POST", "GET", "HEAD", "DELETE"};
    if (std::ranges::count(bekannte, anfrage.method) == 0) return {.status = 405};
    if (const int abgewiesen = abweisen(anfrage)) {
      // The user reads it at the agent, which still has the key from before it was renewed.
      if (abgewiesen != 401) return {.status = abgewiesen};
      return {.status = 401,
              .headers = {{"Content-Type", "text/plain; charset=utf-8"}},
              .body = "Dieser Schlüssel gilt nicht. Den gültigen zeigt QXV Vemra unter Einstellungen → MCP."};
    }
    if (anfrage.method == "POST") return post(anfrage);
    if (anfrage.method == "DELETE")
      return {.status = sitzungen.beenden(lesbar(anfrage, "mcp-session-id").value_or("")) ? 204 : 404};
    return {.status = 405, .headers = {{"Allow", "POST, DELETE"}}};
  }

  // The status of the refusal, 0 for none.
  int abweisen(const Request& anfrage) const {
    if (aus) return 503;
    if (anfrage.count("origin") != 0 || anfrage.count("host") != 1) return 403;
    if (anfrage.count("authorization") != 1) return 401;
    if (lesbar(anfrage, "host") != "127.0.0.1:" + std::to_string(port)) return 403;
    return gleich(lesbar(anfrage, "authorization").value_or(""), "Bearer " + options.token) ? 0 : 401;
  }

  Response post(const Request& anfrage) {
    if (!plaetze.try_acquire()) return {.status = 429};
    const std::unique_ptr<std::counting_semaphore<>, void (*)(std::counting_semaphore<>*)> platz(
        &plaetze, [](auto* alle) { alle->release(); });
    const std::string art = lesbar(anfrage, "content-type").value_or("");
    if (anfrage.count("content-type") != 1 || art.substr(0, art.find(';')) != "application/json")
      return {.status = 415};
    const std::string nimmt = lesbar(anfrage, "accept").value_or("");
    if (anfrage.count("accept") != 1 || !nimmt.contains("application/json") ||
        !nimmt.contains("text/event-stream"))
      return {.status = 406};

    const auto nachricht = Json::parse(anfrage.body);
    if (!nachricht) return fehler(Json(), -32700, "Ungültiges JSON.");
    const Json* id = nachricht->find("id");
    if (!nachricht->is_object() || (*nachricht)["jsonrpc"] != Json("2.0") ||
        (id && id->art() != Json::Art::text && id->art() != Json::Art::integer))
      return fehler(Json(), -32600, "Ungültige JSON-RPC-Nachricht.");
    const std::string* methode = (*nachricht)["method"].text();
    if (!methode) return {.status = 400};
    const Json *genannte = nachricht->find("params"), leer = Json::object();
    const Json& parameter = genannte ? *genannte : leer;
    if (!parameter.is_object()) return fehler(id ? *id : Json(), -32602, "params muss ein Objekt sein.");
    if (*methode == "initialize") return eroeffnen(anfrage, id, parameter);
    return id ? beantworten(anfrage, *id, *methode, parameter) : vermerken(anfrage, *methode, parameter);
  }

  Response eroeffnen(const Request& anfrage, const Json* id, const Json& parameter) {
    if (!id) return {.status = 400};
    if (!lesbar(anfrage, "mcp-session-id").value_or("").empty())
      return fehler(*id, -32600, "Sitzung bereits initialisiert.");
    const std::string* gewuenscht = parameter["protocolVersion"].text();
    if (!gewuenscht) return fehler(*id, -32602, "protocolVersion fehlt.");
    const Json& agent = parameter["clientInfo"];
    if (!parameter["capabilities"].is_object() || !agent["name"].text() || !agent["version"].text())
      return fehler(*id, -32602, "capabilities und clientInfo fehlen.");
    const bool bekannt = std::ranges::count(versionen, *gewuenscht) != 0;
    const std::string version = bekannt ? *gewuenscht : std::string(versionen[0]);
    const auto sitzung = sitzungen.eroeffnen(version, genannt(*agent["name"].text()));
    if (!sitzung) return {.status = 429};
    return ergebnis(
        *id,
        Json::object({{"capabilities", Json::object({{"tools", Json::object({{"listChanged", false}})}})},
                      {"instructions", options.instructions},
                      {"protocolVersion", version},
                      {"serverInfo", Json::object({{"name", options.name}, {"version", options.version}})}}),
        {{"mcp-session-id", *sitzung}});
  }

  // What speaks against the request, or none; then the session counts as used.
  std::optional<Response> pruefen(const Request& anfrage, Sitzungen::Sitzung* sitzung) const {
    if (!sitzung) return Response{.status = 404};
    if (anfrage.count("mcp-protocol-version") > 1 ||
        lesbar(anfrage, "mcp-protocol-version").value_or(std::string(ohne_angabe)) != sitzung->version)
      return Response{.status = 400};
    sitzung->zuletzt = options.clock();
    return std::nullopt;
  }

  Response vermerken(const Request& anfrage, const std::string& methode, const Json& parameter) {
    return sitzungen.in(
        lesbar(anfrage, "mcp-session-id").value_or(""), [&](Sitzungen::Sitzung* sitzung) -> Response {
          if (auto einwand = pruefen(anfrage, sitzung)) return std::move(*einwand);
          if (methode == "notifications/initialized") sitzung->bereit = true;
          if (const Json* id = parameter.find("requestId"); id && methode == "notifications/cancelled")
            if (const auto lauf = sitzung->laufende.find(id->write()); lauf != sitzung->laufende.end())
              lauf->second.request_stop();
          return {.status = 202};
        });
  }

  Response beantworten(const Request& anfrage, const Json& id, const std::string& methode,
                       const Json& parameter) {
    const std::string sitzungskennung = lesbar(anfrage, "mcp-session-id").value_or("");
    std::stop_token abgebrochen;
    std::string agent;
    const auto einwand =
        sitzungen.in(sitzungskennung, [&](Sitzungen::Sitzung* sitzung) -> std::optional<Response> {
          if (auto dagegen = pruefen(anfrage, sitzung)) return dagegen;
          if (!sitzung->bereit && methode != "ping") return fehler(id, -32000, "Sitzung noch nicht bereit.");
          const auto stop = sitzung->beginnen(id.write());
          if (!stop) return fehler(id, -32600, "Neue Request-ID bzw. neue Sitzung erforderlich.");
          abgebrochen = *stop;
          agent = sitzung->agent;
          return std::nullopt;
        });
    if (einwand) return *einwand;
    Response antwort = ausfuehren(anfrage, id, methode, parameter, std::move(agent), abgebrochen);
    sitzungen.fertig(sitzungskennung, id.write());
    return antwort;
  }

  Response ausfuehren(const Request& anfrage, const Json& id, const std::string& methode,
                      const Json& parameter, std::string agent, const std::stop_token& abgebrochen) {
    if (methode == "ping") return ergebnis(id, Json::object());
    if (methode == "tools/list") {
      if (parameter.find("cursor")) return fehler(id, -32602, "Dieser Katalog verwendet keinen Cursor.");
      const auto alle = backend->tools();
      return alle ? ergebnis(id, Json::object({{"tools", *alle}})) : fehler(id, -32603, alle.error());
    }
    if (methode != "tools/call") return fehler(id, -32601, "Methode nicht unterstützt.");
    const std::string* name = parameter["name"].text();
    if (!name) return fehler(id, -32602, "Werkzeugname fehlt.");
    const Json* genannte = parameter.find("arguments");
    if (genannte && !genannte->is_object()) return fehler(id, -32602, "arguments muss ein Objekt sein.");
    const auto alle = backend->tools();
    if (!alle) return fehler(id, -32603, alle.error());
    if (std::ranges::none_of(*alle, [&](const Json& jedes) { return jedes["name"] == Json(*name); }))
      return fehler(id, -32602, "Werkzeug nicht freigegeben oder unbekannt.");
    return rufen(anfrage, id, {std::move(agent), *name, genannte ? *genannte : Json::object()}, abgebrochen);
  }

  Response rufen(const Request& anfrage, const Json& id, Call ruf, const std::stop_token& abgebrochen) {
    std::stop_source aufgeben;
    ruf.stop = aufgeben.get_token();
    const std::stop_callback mit_der_sitzung(abgebrochen, [&] { aufgeben.request_stop(); });
    const auto arbeit = std::make_shared<Arbeit>();
    pool.post([arbeit, backend = backend, ruf = std::move(ruf)] {
      base::Result<Json> antwort = std::unexpected("Der Aufruf brach ab.");
      try {
        antwort = backend->call(ruf);
      } catch (const std::exception& ausnahme) {
        antwort = std::unexpected(std::string("Der Aufruf brach ab: ") + ausnahme.what());
      }
      const std::lock_guard sperre(arbeit->mutex);
      arbeit->ergebnis = std::move(antwort);
      arbeit->fertig.notify_all();
    });

    const auto ende = std::chrono::steady_clock::now() + options.patience;
    std::unique_lock sperre(arbeit->mutex);
    while (std::chrono::steady_clock::now() < ende) {
      const auto da = [&] { return arbeit->ergebnis.has_value(); };
      // A tool that was stopped may have an answer before we get here; it isn't one.
      if (arbeit->fertig.wait_for(sperre, abgebrochen, std::chrono::milliseconds(500), da) &&
          !abgebrochen.stop_requested())
        return ergebnis(id, werkzeugantwort(*arbeit->ergebnis));
      if (!abgebrochen.stop_requested() && anfrage.connected()) continue;
      sperre.unlock();
      aufgeben.request_stop();
      return fehler(id, -32000,
                    "Aufruf abgebrochen. Bereits gestartete Änderungen können abgeschlossen werden.");
    }
    sperre.unlock();
    aufgeben.request_stop();
    return fehler(id, -32000, "Zeitüberschreitung. Ausgang vor erneutem Schreiben prüfen.");
  }

  const Options options;
  const std::shared_ptr<Backend> backend;
  base::Pool& pool;
  Sitzungen sitzungen;
  std::counting_semaphore<> plaetze{hoechstens_gleichzeitig};
  std::atomic<uint16_t> port = 0;
  std::atomic<bool> aus = false;
  std::optional<base::http::Server> http;  // ends first
};

base::Result<Server> Server::start(Options options, std::shared_ptr<Backend> backend, base::Pool& pool) {
  if (options.token.size() < 32)
    return std::unexpected("MCP benötigt Loopback und einen starken Zugriffsschlüssel.");
  const base::http::Server::Options http{.port = options.port,
                                         .connections = 256,
                                         .full = base::http::Server::Options::Full::replace_waiting,
                                         .max_body = 1 << 20,
                                         .keep = std::chrono::seconds(30)};
  auto state = std::make_unique<State>(std::move(options), std::move(backend), pool);
  state->port = http.port;
  state->http = TRY(base::http::Server::start(
      http, [state = state.get()](const Request& anfrage) { return state->antworten(anfrage); }));
  state->port = state->http->port();
  return Server(std::move(state));
}

Server::Server(std::unique_ptr<State> state) : state_(std::move(state)) {}
Server::Server(Server&&) noexcept = default;
Server& Server::operator=(Server&&) noexcept = default;
Server::~Server() = default;

uint16_t Server::port() const {
  return state_->port;
}

}  // namespace tamrek_mcp
