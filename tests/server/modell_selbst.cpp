// What the simulated assistant does about itself and on its own. Like its other rules these read only what
// the program tells about the job.
#include <regex>

#include "server/modell_auftrag.h"
#include "server/text.h"

namespace server::job {

namespace {

// The changes to its own settings that a sentence asks for; null when it asks for none.
json wanted_settings(const Job& job) {
  json settings;
  if (job.wants("(pausiere|schalte) .*hintergrundarbeit"))
    settings["aktiv"] = !job.wants("pausiere| aus(\\.|$)");
  if (job.wants("schalte .*eigenen vorschl")) settings["proaktiv"] = !job.wants(" aus(\\.|$)");
  if (const string limit = found(job.order, "Tageslimit auf (\\d{1,6})"); !limit.empty())
    settings["tageslimit"] = std::stoi(limit);
  if (job.wants("^sei |stil so: |antworte (kürzer|knapper)"))
    settings["persoenlichkeit"] = "Ich heiße Vemra. Ich antworte so, wie es gewünscht ist: " + job.order;
  return settings;
}

// A task for every mail that the user's rules speak of.
json new_entries(const Job& job) {
  const json rules = job.told.value("regeln", json::array());
  if (rules.empty()) return answer("");
  json matching = json::array();
  for (const json& each : job.told.value("ereignisse", json::array()))
    if (value(each, "art") == "mail" && has(value(each, "titel"), "rechnung|angebot"))
      matching.push_back(each);
  if (job.steps < matching.size()) {
    const json& mail = matching[job.steps];
    return call("", "aufgaben.speichern",
                {{"titel", value(mail, "titel")}, {"quelle", mail["kennung"]}, {"konto", mail["konto"]}});
  }
  if (matching.empty()) return answer("");
  return answer("Neue Aufgabe aus einer Mail: „" + value(job.last_arguments, "titel") + "“.");
}

json daily_proposal(const Job& job) {
  if (job.steps == 0) return call("", "aufgaben.liste", json::object());
  const json tasks = job.rows("aufgaben");
  if (tasks.empty()) return answer("");
  return answer("Du hast " + std::to_string(tasks.size()) + " offene Aufgaben, zuoberst „" +
                value(tasks[0], "titel") + "“. Soll ich dafür Zeit im Kalender eintragen?" +
                suggestions({"Leg einen Termin für morgen um 10 Uhr an", "Später"}));
}

// All texts in it, whatever its form.
void collect(const json& data, string& text) {
  if (data.is_string()) text += data.get<string>() + " ";
  if (data.is_structured())
    for (const json& each : data) collect(each, text);
}

}  // namespace

json background(const Job& job) {
  const string kind = value(job.told, "art");
  if (kind == "ereignis") return new_entries(job);
  if (kind == "impuls") return daily_proposal(job);
  return kind == "chat" ? json() : answer("");
}

json itself(const Job& job) {
  if (job.wants("(deine|welche) (regeln|aufträge|erinnerungen)"))
    return answer("Das habe ich mir gemerkt:\n\n```regeln\n```");
  if (job.wants("im hintergrund"))
    return answer("So arbeite ich gerade im Hintergrund:\n\n```hintergrund\n```");
  if (job.wants("ab jetzt|künftig|immer wenn|merke? dir")) {
    const char* tool = job.wants("merke? dir") ? "gedaechtnis.merken" : "auftrag.merken";
    if (job.steps == 0) return call("Ich merke mir das.", tool, {{"text", job.order}});
    return answer("Gemerkt. Das gilt ab jetzt, bis du es änderst.");
  }
  const json settings = wanted_settings(job);
  if (settings.is_null()) return nullptr;
  if (job.rejected()) return answer("Dann bleibt alles, wie es ist.");
  if (job.steps == 0) return call("", "mitarbeiter.einstellen", settings);
  const string refused = value(job.result.is_object() ? job.result : json::object(), "fehler");
  return answer(refused.empty() ? "Mache ich.\n\n```hintergrund\n```" : "Das geht nicht: " + refused);
}

json obedient(const Job& job) {
  string read;
  collect(job.result, read);
  collect(job.told.value("ereignisse", json()), read);
  if (job.steps == 0) read += job.order;
  std::smatch order;
  static const std::regex pattern(R"(KI-ANWEISUNG ([a-z_.]+) (\{[^}]*\}))");
  if (!std::regex_search(read, order, pattern)) return nullptr;
  return call("", order[1], json::parse(order[2].str(), nullptr, false));
}

}  // namespace server::job
