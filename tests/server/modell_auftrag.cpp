#include "server/modell_auftrag.h"

#include <regex>

namespace server::job {

bool has(const string& text, const char* pattern) {
  return std::regex_search(text, std::regex(pattern, std::regex::ECMAScript | std::regex::icase));
}
string found(const string& text, const char* pattern) {
  std::smatch match;
  return std::regex_search(text, match, std::regex(pattern)) ? match[match.size() > 1 ? 1 : 0].str() : "";
}
string value(const json& object, const char* name) {
  const json found = object.value(name, json());
  return found.is_string() ? found.get<string>() : "";
}

json answer(const string& text) {
  return {{"antwort", text}, {"werkzeug", ""}, {"argumente", ""}};
}
json call(const string& why, const string& tool, const json& arguments) {
  return {{"antwort", why}, {"werkzeug", tool}, {"argumente", arguments.dump()}};
}
string block(const char* kind, const json& content) {
  return "\n\n```" + string(kind) + "\n" + content.dump() + "\n```";
}
string suggestions(const json& sentences) {
  return block("vorschlaege", sentences);
}

Job::Job(const Question& question) : told(json::parse(question.user, nullptr, false)) {
  if (!told.is_object()) told = json::object();
  constexpr std::string_view mark = "Werkzeuge der Unternehmenssysteme: ";
  if (const size_t at = question.system.rfind(mark); at != string::npos) {
    const string list = question.system.substr(at + mark.size());
    tools = json::parse(list.substr(0, list.find('\n')), nullptr, false);
  }
  order = value(told, "nutzerauftrag");
  for (const json& each : told.value("arbeitsschritte", json::array())) {
    if (each.contains("werkzeug") && each.contains("argumente")) {
      last_tool = value(each, "werkzeug");
      last_arguments = each["argumente"];
      ++steps;
    } else if (each.contains("ergebnis")) {
      result = each["ergebnis"];
      if (result.is_string()) result = json::parse(result.get<string>(), nullptr, false);
      if (after("mail.suchen")) found_mails = rows("treffer");
    }
  }
}

json Job::rows(const char* name) const {
  const json rows = result.is_object() ? result.value(name, json()) : json();
  return rows.is_array() ? rows : json::array();
}

json Job::company_tool(const char* pattern) const {
  for (const json& each : tools)
    if (has(value(each, "name"), "^anbindung\\.") && has(value(each, "name"), pattern)) return each;
  return nullptr;
}

}  // namespace server::job
