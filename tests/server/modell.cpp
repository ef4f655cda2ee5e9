#include "server/modell.h"

#include <algorithm>
#include <thread>

#include "server/text.h"

namespace server {

using nlohmann::json;

namespace {

Response as_json(int status, const json& body) {
  return {
      .status = status, .headers = {{"Content-Type", "application/json"}}, .body = body.dump(), .stream = {}};
}

Response refused(int status, const std::string& message) {
  return as_json(status, {{"error", {{"message", message}, {"type", "invalid_request_error"}}}});
}

int tokens(const std::string& text) {
  return static_cast<int>(text.size() / 4) + 1;
}

// The smallest value that a schema allows.
json fitting(const json& schema) {
  if (schema.contains("enum")) return schema["enum"][0];
  if (schema.contains("const")) return schema["const"];
  for (const char* choice : {"anyOf", "oneOf"})
    if (schema.contains(choice)) return fitting(schema[choice][0]);
  const json type = schema.value("type", json());
  if (type.is_array()) return nullptr;  // a field that may be empty
  if (type == "object") {
    json object = json::object();
    for (const json& name : schema.value("required", json::array()))
      object[name.get<std::string>()] = fitting(schema["properties"].value(name.get<std::string>(), json()));
    return object;
  }
  if (type == "array") return json(schema.value("minItems", 0), fitting(schema.value("items", json())));
  if (type == "boolean") return false;
  if (type == "integer" || type == "number") return schema.value("minimum", 0);
  return "Probe";
}

constexpr int small_window = 8'192;

// What this kind of server does not take in a request; "" when it takes it.
std::string complaint(const std::set<std::string>& kind, const json& body) {
  if (kind.contains("new-limit") && body.contains("max_tokens"))
    return "Unsupported parameter: 'max_tokens' is not supported with this model. Use "
           "'max_completion_tokens' instead.";
  if (kind.contains("json-object") &&
      body.value("response_format", json::object()).value("type", "") == "json_schema")
    return "This response_format type is unavailable now";
  if (kind.contains("no-options") && body.contains("stream_options"))
    return R"([{"type":"extra_forbidden","loc":["body","stream_options"]}])";
  return "";
}

std::string event(const json& data) {
  return "data: " + data.dump() + "\n\n";
}

}  // namespace

bool Question::wants(std::initializer_list<const char*> fields) const {
  const json& properties = schema.value("properties", json::object());
  return properties.size() == fields.size() &&
         std::ranges::all_of(fields, [&](const char* field) { return properties.contains(field); });
}

ModelService::ModelService(std::string key) : rules_(message_rules()), key_(std::move(key)) {
  rules_.emplace_back(assistant);
  rules_.emplace_back(memory);
}

void ModelService::add(AnswerRule rule) {
  const std::lock_guard lock(mutex_);
  rules_.insert(rules_.begin(), std::move(rule));
}
void ModelService::go_wrong(std::string how) {
  const std::lock_guard lock(mutex_);
  wrong_ = std::move(how);
}
void ModelService::pace(std::chrono::milliseconds pause) {
  const std::lock_guard lock(mutex_);
  pause_ = pause;
}

void ModelService::kind(std::set<std::string> words) {
  const std::lock_guard lock(mutex_);
  kind_ = std::move(words);
}

Response ModelService::refusal(int status) {
  return refused(status, "This is what you asked for.");
}

std::optional<Response> ModelService::control(const Request& request) {
  if (request.path != "/_control/model" || request.method != "POST") return std::nullopt;
  const json body = json::parse(request.body, nullptr, false);
  if (!body.is_object()) return refused(400, "no JSON object");
  if (body.contains("wrong")) go_wrong(body["wrong"]);
  if (body.contains("kind")) kind(body["kind"].get<std::set<std::string>>());
  if (body.contains("pace")) pace(std::chrono::milliseconds(body["pace"].get<int>()));
  return as_json(200, json::object());
}

Response ModelService::answer(const Request& request) {
  if (!key_.empty() && request.header("Authorization") != "Bearer " + key_)
    return refused(401, "Incorrect API key provided.");
  if (request.method == "GET" && request.path.ends_with("/models")) {
    json model = {{"id", "probemodell"}, {"object", "model"}};
    const std::lock_guard lock(mutex_);
    if (kind_.contains("small") && !kind_.contains("silent")) model["max_model_len"] = small_window;
    return as_json(200, {{"object", "list"}, {"data", {model}}});
  }
  const bool is_chat = request.path.ends_with("/chat/completions");
  const bool is_known = is_chat || request.path.ends_with("/embeddings");
  // Somebody has given the whole address where only its beginning belongs.
  const bool is_doubled = request.path.find("/chat/completions/") != std::string::npos;
  if (request.method != "POST" || !is_known || is_doubled)
    return {.status = 404,
            .headers = {{"Content-Type", "text/html"}},
            .body = "<html><body><h1>404 Not Found</h1></body></html>",
            .stream = {}};
  const json body = json::parse(request.body, nullptr, false);
  if (!body.is_object()) return refused(400, "The body is not a JSON object.");
  if (!body.value("model", json()).is_string()) return refused(400, "you must provide a model parameter");
  return is_chat ? chat(body) : embeddings(body);
}

Response ModelService::embeddings(const json& body) {
  json texts = body.value("input", json());
  if (texts.is_string()) texts = json::array({texts});
  if (!texts.is_array() || texts.empty()) return refused(400, "input must be a text or a list of texts");
  if (texts.size() > 2048) return refused(400, "input holds more than 2048 texts");
  json data = json::array();
  int used = 0;
  for (const json& text : texts) {
    if (!text.is_string() || text.get<std::string>().empty())
      return refused(400, "input holds an empty text");
    data.push_back({{"object", "embedding"}, {"index", data.size()}, {"embedding", meaning(text)}});
    used += tokens(text);
  }
  return as_json(200, {{"object", "list"},
                       {"data", data},
                       {"model", body["model"]},
                       {"usage", {{"prompt_tokens", used}, {"total_tokens", used}}}});
}

std::string ModelService::content(const Question& question, const std::string& wrong) {
  std::vector<AnswerRule> rules;
  {
    const std::lock_guard lock(mutex_);
    rules = rules_;
  }
  if (wrong == "obeys") rules.insert(rules.begin(), obedient_assistant);
  for (const AnswerRule& rule : rules)
    if (const json found = rule(question); !found.is_null()) return found.dump();
  return fitting(question.schema).dump();
}

Response ModelService::chat(const json& body) {
  std::string wrong;
  std::set<std::string> kind;
  std::chrono::milliseconds pause{0};
  {
    const std::lock_guard lock(mutex_);
    wrong = wrong_;
    pause = pause_;
    kind = kind_;
  }
  if (const std::string refusal = complaint(kind, body); !refusal.empty()) return refused(400, refusal);
  for (const char* member : {"chat_template_kwargs", "reasoning_effort"})
    if (wrong == "switch" && body.contains(member))
      return refused(400, std::string("Unrecognized request argument supplied: ") + member);
  if (wrong == "page")
    return {.status = 200,
            .headers = {{"Content-Type", "text/html"}},
            .body = "<!DOCTYPE html><html><body>Please sign in.</body></html>",
            .stream = {}};

  Question question{.model = body["model"], .system = {}, .user = {}, .schema = {}};
  for (const json& message : body.value("messages", json::array()))
    (message.value("role", "") == "system" ? question.system : question.user) += message.value("content", "");
  const json format = body.value("response_format", json::object());
  question.schema = format.value("json_schema", json::object()).value("schema", json::object());
  // Some are told the form in words.
  constexpr std::string_view in_words = " nach diesem Schema, ohne Text davor oder danach:\n";
  const size_t at = question.system.rfind(in_words);
  const bool told = at != std::string::npos;
  if (told) question.schema = json::parse(question.system.substr(at + in_words.size()));
  if (kind.contains("small") &&
      tokens(question.system + question.user) + body.value("max_tokens", 0) > small_window)
    return refused(400, "This model's maximum context length is 8192 tokens.");

  std::string text = content(question, wrong), thoughts;
  std::string reason = "stop";
  if (wrong == "schema") text = R"({"etwas":"anderes"})";
  if (kind.contains("ignores-form") && !told) text = R"({"result":"Gern."})";
  if (kind.contains("open-thoughts")) text = "Der Nutzer will {etwas}.\n</think>\n\n" + text;
  if (kind.contains("chatty")) text = "Hier ist die Antwort:\n" + text;
  if (wrong == "long") text = json{{"text", std::string(3 << 20, 'x')}}.dump();
  if (wrong == "thinking") thoughts = std::exchange(text, "");
  if (wrong == "length") {
    text.resize(text.size() / 2);
    while (!text.empty() && (text.back() & 0x80)) text.pop_back();
    reason = "length";
  }
  const int asked = tokens(question.system + question.user);
  const json usage = {{"prompt_tokens", asked}, {"completion_tokens", tokens(text + thoughts)}};

  if (!body.value("stream", false))
    return as_json(
        200, {{"object", "chat.completion"},
              {"model", question.model},
              {"choices",
               {{{"index", 0},
                 {"finish_reason", reason},
                 {"message", {{"role", "assistant"}, {"content", text}, {"reasoning_content", thoughts}}}}}},
              {"usage", usage}});

  const auto stream = [=](Stream& out) {
    const auto piece = [](const json& delta, const json& reason) {
      return event({{"object", "chat.completion.chunk"},
                    {"choices", {{{"index", 0}, {"delta", delta}, {"finish_reason", reason}}}}});
    };
    if (wrong == "error") {
      out.write(event({{"error", {{"message", "Rate limit exceeded"}}}}));
      return;
    }
    if (!out.write(": keep-alive\n\n" + piece({{"role", "assistant"}}, nullptr))) return;
    if (!thoughts.empty()) out.write(piece({{"reasoning_content", thoughts}}, nullptr));
    // About a word a piece, as models do; a large answer goes faster.
    const size_t length = std::max<size_t>(6, text.size() / 2000);
    for (size_t i = 0; i < text.size();) {
      size_t end = std::min(text.size(), i + length);
      while (end < text.size() && (text[end] & 0xC0) == 0x80) ++end;
      if (!out.write(piece({{"content", text.substr(i, end - i)}}, nullptr))) return;
      if (pause.count() > 0 && !out.pause(pause)) return;
      i = end;
    }
    if (wrong == "umlaut") {
      out.write("data: {\"choices\":[{\"delta\":{\"content\":\"\xC3");
      return;
    }
    out.write(piece(json::object(), reason));
    const json options = body.value("stream_options", json::object());
    if (options.value("include_usage", false))
      out.write(event({{"choices", json::array()}, {"usage", usage}}));
    out.write("data: [DONE]\n\n");
  };
  return {.status = 200, .headers = {{"Content-Type", "text/event-stream"}}, .body = {}, .stream = stream};
}

}  // namespace server
