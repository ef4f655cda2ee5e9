#include "server/dokumentsuche.h"

#include <algorithm>
#include <mutex>
#include <nlohmann/json.hpp>
#include <set>

#include "server/text.h"

namespace server {

using nlohmann::json;

namespace {

struct Document {
  const char *id, *title, *updated, *place, *text;
};

constexpr Document documents[] = {
    {"QM-12", "Schweißanweisung Ausleger", "2024-11-04", "Abschnitt 3.2",
     "Nähte am Ausleger werden zu 100 % mit Ultraschall geprüft. Nacharbeit braucht eine neue Prüfung."},
    {"QM-31", "Abnahme von Kranen", "2025-02-17", "Abschnitt 1",
     "Vor der Übergabe prüft ein Sachverständiger den Kran mit dem 1,25-fachen der Traglast."},
    {"VT-04", "Lieferbedingungen", "2025-01-08", "Ziffer 5",
     "Die Lieferzeit beginnt mit der Freigabe der Zeichnungen. Teillieferungen sind zulässig."},
    {"VT-09", "Rabattstaffel", "2024-09-30", "Tabelle 1",
     "Ab 250.000 Euro Auftragswert gelten 3 % Rabatt, ab 500.000 Euro 5 %. Mehr genehmigt die Leitung."},
    {"PE-02", "Reisekosten", "2025-03-01", "Seite 2",
     "Bahnfahrten werden in der zweiten Klasse erstattet. Belege sind binnen vier Wochen einzureichen."},
    {"PE-07", "Urlaub und Vertretung", "2024-12-12", "Seite 1",
     "Urlaub wird zwei Wochen vorher beantragt. Die Vertretung steht in der Abwesenheitsnotiz."},
    {"IT-03", "Zugang von außen", "2025-04-22", "Schritt 4",
     "Wer unterwegs arbeitet, meldet sich mit dem zweiten Faktor an. Fremde Rechner sind nicht erlaubt."},
    {"SI-01", "Sicherheit auf der Baustelle", "2025-05-06", "Regel 7",
     "Unter schwebenden Lasten hält sich niemand auf. Der Einweiser trägt eine gelbe Weste."},
};

Response plain(int status, const std::string& text = "") {
  return {status, {{"Content-Type", "text/plain; charset=utf-8"}}, text, {}};
}

json tool(const char* name, const std::string& description, const json& argument) {
  const std::string key = argument.begin().key();
  return {{"name", name},
          {"description", description},
          {"inputSchema",
           {{"type", "object"},
            {"properties", argument},
            {"required", json::array({key})},
            {"additionalProperties", false}}}};
}

json as_json(const Document& each) {
  return {
      {"kennung", each.id},    {"titel", each.title},
      {"stand", each.updated}, {"stelle", each.place},
      {"text", each.text},     {"adresse", "https://dokumente.nordlicht.example/" + std::string(each.id)}};
}

// Documents that hold most of the words first.
json search(const std::string& question) {
  std::vector<std::pair<int, const Document*>> ranked;
  for (const Document& each : documents) {
    const std::string text = lower(std::string(each.title) + " " + each.text);
    int hits = 0;
    for (size_t begin = 0; begin < question.size();) {
      const size_t end = std::min(question.find(' ', begin), question.size());
      const std::string word = lower(question.substr(begin, end - begin));
      hits += word.size() > 3 && text.find(word) != std::string::npos;
      begin = end + 1;
    }
    if (hits > 0) ranked.emplace_back(-hits, &each);
  }
  std::ranges::stable_sort(ranked, {}, &std::pair<int, const Document*>::first);
  json found = json::array();
  for (const auto& [hits, each] : ranked) found.push_back(as_json(*each));
  return {{"treffer", found}};
}

json result(const json& content, bool failed = false) {
  return {{"content", json::array({{{"type", "text"}, {"text", content.dump()}}})},
          {"structuredContent", content},
          {"isError", failed}};
}

json call(const json& parameters) {
  const std::string name = parameters.value("name", "");
  const json arguments = parameters.value("arguments", json::object());
  if (name == "dokumente_suchen") return result(search(arguments.value("frage", "")));
  for (const Document& each : documents)
    if (arguments.value("kennung", "") == each.id) return result(as_json(each));
  return result({{"fehler", "Dieses Dokument gibt es nicht."}}, true);
}

}  // namespace

struct DocumentSearch::Inner {
  std::string token, remark;
  mutable std::mutex mutex;
  std::set<std::string> sessions;
  int last_session = 0;

  json tools() const {
    return json::array(
        {tool("dokumente_suchen", "Sucht in Handbüchern, Anweisungen und Regelungen der Firma." + remark,
              {{"frage", {{"type", "string"}, {"minLength", 2}}}}),
         tool("dokument_lesen", "Liest ein Dokument anhand seiner Kennung." + remark,
              {{"kennung", {{"type", "string"}}}})});
  }
};

DocumentSearch::DocumentSearch(std::string token) : inner_(std::make_unique<Inner>()) {
  inner_->token = std::move(token);
}
DocumentSearch::~DocumentSearch() = default;

void DocumentSearch::change_descriptions(const std::string& text) {
  const std::lock_guard lock(inner_->mutex);
  inner_->remark = " " + text;
}

size_t DocumentSearch::sessions() const {
  const std::lock_guard lock(inner_->mutex);
  return inner_->sessions.size();
}

std::string DocumentSearch::operation(const Request& request) {
  const json message = json::parse(request.body, nullptr, false);
  return message.is_object() ? message.value("method", request.method) : request.method;
}

Response DocumentSearch::answer(const Request& request) {
  const std::lock_guard lock(inner_->mutex);
  if (request.path != "/mcp") return plain(404);
  if (request.header("Authorization") != "Bearer " + inner_->token) return plain(401);
  const std::string session = request.header("MCP-Session-Id");
  const json message = json::parse(request.body, nullptr, false);
  const std::string method = message.is_object() ? message.value("method", "") : "";
  if (method != "initialize") {
    if (session.empty()) return plain(400, "Mcp-Session-Id is missing");
    if (!inner_->sessions.contains(session)) return plain(404, "no such session");
    if (request.header("MCP-Protocol-Version") != "2025-06-18") return plain(400, "wrong protocol version");
  }
  if (request.method == "DELETE") return inner_->sessions.erase(session), plain(204);
  if (request.method != "POST") return plain(405);
  const std::string accept = request.header("Accept");
  if (!accept.contains("application/json") || !accept.contains("text/event-stream")) return plain(406);
  if (!request.header("Content-Type").starts_with("application/json")) return plain(415);
  if (message.value("jsonrpc", "") != "2.0") return plain(400, "no JSON-RPC message");
  if (!message.contains("id")) return plain(202);

  json answer = {{"jsonrpc", "2.0"}, {"id", message["id"]}};
  Headers headers = {{"Content-Type", "application/json"}};
  if (method == "initialize") {
    const std::string opened = "sitzung-" + std::to_string(++inner_->last_session);
    inner_->sessions.insert(opened);
    headers.emplace_back("Mcp-Session-Id", opened);
    answer["result"] = {{"protocolVersion", "2025-06-18"},
                        {"capabilities", {{"tools", json::object()}}},
                        {"serverInfo", {{"name", "Dokumentsuche"}, {"version", "1.0"}}}};
  } else if (method == "tools/list") {  // a tool a page
    const size_t page = message["params"].value("cursor", "") == "2" ? 1 : 0;
    answer["result"] = {{"tools", json::array({inner_->tools()[page]})}};
    if (page == 0) answer["result"]["nextCursor"] = "2";
  } else if (method == "tools/call") {
    answer["result"] = call(message["params"]);
    const json progress = {{"jsonrpc", "2.0"},
                           {"method", "notifications/progress"},
                           {"params", {{"progressToken", 1}, {"progress", 0.5}}}};
    return {
        200,
        {{"Content-Type", "text/event-stream"}},
        "event: message\ndata: " + progress.dump() + "\n\nevent: message\ndata: " + answer.dump() + "\n\n",
        {}};
  } else {
    answer["error"] = {{"code", -32601}, {"message", "Method not found"}};
  }
  return {200, headers, answer.dump(), {}};
}

}  // namespace server
