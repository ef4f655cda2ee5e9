#include "server/modell_auftrag.h"

#include <regex>

#include "server/text.h"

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
  static const std::regex groups("\n(anbindung\\.[a-z0-9_]+): ");
  const std::string& text = question.system;
  for (const string& line : split(text, '\n'))
    if (line.starts_with("Werkzeuge in anbindung."))
      for (const json& each : json::parse(line.substr(line.find(": ") + 2), nullptr, false))
        tools.push_back(each);
  for (std::sregex_iterator i(text.begin(), text.end(), groups), end; i != end; ++i)
    if (!text.contains("\nWerkzeuge in " + (*i)[1].str())) unread_systems.push_back((*i)[1].str());
  order = value(told, "nutzerauftrag");
  for (const json& each : told.value("arbeitsschritte", json::array())) {
    if (each.contains("werkzeug") && each.contains("argumente")) {
      if (value(each, "werkzeug") == describe) continue;
      last_tool = value(each, "werkzeug");
      last_arguments = each["argumente"];
      ++steps;
    } else if (each.contains("ergebnis") && steps > 0) {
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

json described_first(const Question& question, const json& step) {
  const string tool = value(step, "werkzeug");
  if (tool.empty() || tool.starts_with("anbindung.") || question.system.contains("\n" + tool + " {"))
    return step;
  const string area = tool.substr(0, tool.find('.'));
  return call("", describe, {{"gruppen", {area == "auftrag" || area == "mitarbeiter" ? "regeln" : area}}});
}

}  // namespace server::job
