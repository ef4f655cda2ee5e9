// What the simulated model reads out of a conversation: facts that the user tells it to remember, and
// summaries of old messages.
#include <regex>

#include "server/modell.h"

namespace server {

using nlohmann::json;
using std::string;

namespace {

// "Merk dir zu Nordhafen: Die Frist ist drei Monate." The words before the verb say which fact it is.
json learned(const json& told) {
  static const std::regex sentence("Merk dir zu ([^:]+): ((.+?) (?:ist|sind|beträgt) [^.]+)");
  const string text = told["neueNachricht"]["text"];
  json topics = json::array(), facts = json::array();
  if (std::smatch match; std::regex_search(text, match, sentence)) {
    topics.push_back({{"titel", match[1].str()}, {"sicherheit", 0.95}});
    facts.push_back({{"thema", match[1].str()},
                     {"schluessel", match[1].str() + "/" + match[3].str()},
                     {"text", match[2].str() + "."},
                     {"zitat", match[2].str()},
                     {"bestehend", 0},
                     {"sicherheit", 0.95},
                     {"begruendung", "Der Wert ist ein anderer."},
                     {"korrektur", text.starts_with("Nein")}});
  }
  return {{"themen", topics}, {"fakten", facts}};
}

json summary(const json& told) {
  json ids = json::array();
  for (const json& each : told["nachrichten"]) ids.push_back(each["id"]);
  const json first = told["nachrichten"][0];
  string text = first["text"];  // a summary is short
  if (text.size() > 300) text.resize(std::max(text.rfind(' ', 300), size_t{1}));
  return {{"zusammenfassung", "Es begann mit: " + text},
          {"behandelteNachrichten", ids},
          {"notizen", {{{"art", "fakt"}, {"text", text}, {"belege", json::array({first["id"]})}}}}};
}

}  // namespace

json memory(const Question& question) {
  if (question.wants({"themen", "fakten"})) return learned(json::parse(question.user));
  if (question.wants({"zusammenfassung", "behandelteNachrichten", "notizen"}))
    return summary(json::parse(question.user));
  return nullptr;
}

}  // namespace server
