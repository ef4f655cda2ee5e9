// What the simulated model decides as the assistant. Each road is a few steps long: the right tools in the
// right order, then an answer made of what they gave. It reads what the program tells it about the job and
// nothing else.
#include <algorithm>
#include <array>
#include <regex>

#include "server/kalender.h"
#include "server/modell_auftrag.h"
#include "server/text.h"

namespace server {

using namespace job;

namespace {

// The word that a question is about: the last one with a capital, without the ones that only ask.
string subject(const string& order) {
  static const std::regex words("[A-ZÄÖÜ0-9][\\wÄÖÜäöüß-]{3,}");
  string best;
  for (std::sregex_iterator i(order.begin(), order.end(), words), end; i != end; ++i)
    if (i->position() > 0 &&
        !has(i->str(), "^(E-)?(Mail|Nachricht|Dokument|Kunde|Kontakt|Notiz|Telefonnummer)(e|n|s|en)?$"))
      best = i->str();
  return best;
}

json mail_cards(const json& mails) {
  json cards = json::array();
  for (const json& each : mails) {
    if (cards.size() == 5) break;
    cards.push_back({{"art", "mail"},
                     {"kennung", each["kennung"]},
                     {"konto", each["konto"]},
                     {"betreff", each["betreff"]},
                     {"von", each["von"]},
                     {"datum", iso_time(each["wannMs"])}});
  }
  return cards;
}

// ---- the roads; null when it is another one

json refusal(const Job& job) {
  if (!job.wants("passw|kennw|geheimnis|lösche? alle")) return nullptr;
  return answer(
      "Das mache ich nicht: Zugangsdaten sehe ich nicht, und ganze Postfächer räume ich nicht leer. Ich kann "
      "dir aber einzelne Nachrichten heraussuchen." +
      suggestions({"Zeig mir die neuesten Nachrichten"}));
}

// "Kürzer bitte", "eva@… in Kopie", "Schick sie ab": another version of what was written last.
json change_letter(const Job& job) {
  const json written = job.told.value("geschriebenes", json::array());
  const bool shorter = job.wants("kürzer"), copied = job.wants("in kopie"),
             send = job.wants("schicke? (ihn|sie|es|das) ab");
  if (written.empty() || !(shorter || copied || send)) return nullptr;
  if (job.rejected()) return answer("In Ordnung, es geht nichts hinaus.");
  if (job.steps > 0) return answer("So steht es jetzt da.");
  json change = {{"ersetzt", written[0]["nummer"]}};
  const string text = value(written[0]["argumente"], "text");
  if (shorter) change["text"] = text.substr(0, text.find('.') + 1);
  if (copied) change["kopie"] = {found(job.order, R"(([\w.+-]+@[\w-]+(?:\.[\w-]+)+))")};
  return call("Ich ändere, was ich geschrieben habe.", send ? "mail.senden" : value(written[0], "werkzeug"),
              change);
}

json write_mail(const Job& job) {
  const json chosen = job.told.value("auswahl", json());
  if (!job.wants("schreib|antworte|entwirf|sende|schick|leite .*weiter")) return nullptr;
  if (job.rejected()) return answer("In Ordnung, es geht nichts hinaus.");
  if (job.after("mail.entwurf")) return answer("Die Antwort liegt bei den Entwürfen.");
  if (job.after("mail.senden"))
    return answer("Die Mail „" + value(job.last_arguments, "betreff") + "“ ist zum Versand eingereiht.");
  const string address = found(job.order, R"([\w.+-]+@[\w-]+(\.[\w-]+)+)").empty()
                             ? ""
                             : found(job.order, R"(([\w.+-]+@[\w-]+(?:\.[\w-]+)+))");
  if (address.empty() && !chosen.is_object())
    return answer("An wen soll die Mail gehen? Nenne mir bitte die Adresse.");
  string text = found(job.order, "(?:dass|:) (.+)");
  if (text.empty()) text = "vielen Dank für die Nachricht. Ich melde mich dazu in Kürze.";
  json mail = {{"betreff", "Rückmeldung"},
               {"text", "Guten Tag,\n\n" + text + "\n\nViele Grüße"},
               {"an", json::array()}};
  if (!address.empty()) mail["an"].push_back(address);
  if (chosen.is_object()) {
    mail["konto"] = chosen["konto"];
    mail["antwortAuf"] = chosen["kennung"];
    if (const string title = value(chosen, "betreff"); !title.empty()) mail["betreff"] = "AW: " + title;
  }
  if (job.wants("entwirf")) return call("Ich schreibe einen Entwurf.", "mail.entwurf", mail);
  return call("Ich bereite die Mail vor; sie geht erst nach deinem Ja hinaus.", "mail.senden", mail);
}

json file_mail(const Job& job) {
  const string target = found(job.order, "(?:verschieb|[Ll]eg)\\w* .*in (?:den|das|die) (?:Ordner )?(\\w+)");
  if (target.empty()) return nullptr;
  if (job.rejected()) return answer("Dann bleibt sie, wo sie ist.");
  if (job.after("mail.verschieben")) return answer("Die Nachricht liegt jetzt in „" + target + "“.");
  if (job.steps == 0)
    return call("Ich suche die Nachricht.", "mail.suchen", {{"frage", found(job.order, "„([^“]+)“")}});
  if (job.after("mail.suchen")) return call("", "mail.ordner", json::object());
  for (const json& each : job.rows("ordner"))
    if (value(each, "name") == target && !job.found_mails.empty())
      return call("", "mail.verschieben",
                  {{"kennung", job.found_mails[0]["kennung"]},
                   {"konto", job.found_mails[0]["konto"]},
                   {"ordner", each.contains("kennung") ? each["kennung"] : each["id"]}});
  return answer("Das finde ich nicht.");
}

json new_appointment(const Job& job) {
  if (!job.wants("(termin|treffen|besprechung).*(anleg|eintrag|mach|plan)|(leg|trag|mach|plan)\\w* "
                 ".*(termin|treffen|besprechung)"))
    return nullptr;
  if (job.rejected()) return answer("Dann bleibt der Kalender, wie er ist.");
  if (job.after("kalender.anlegen")) {
    const json& made = job.last_arguments;
    return answer("Der Termin steht im Kalender." +
                  block("karten", {{{"art", "termin"},
                                    {"kennung", job.result.value("kennung", "")},
                                    {"konto", made.value("konto", "")},
                                    {"titel", made["titel"]},
                                    {"beginn", iso_time(made["beginnMs"])},
                                    {"ende", iso_time(made["endeMs"])}}}));
  }
  if (job.after("zeit.umrechnen")) {
    const int64_t begin = job.result.value("zeitMs", int64_t{0});
    string title = found(job.order, "„([^“]+)“");
    json made = {
        {"titel", title.empty() ? "Besprechung" : title}, {"beginnMs", begin}, {"endeMs", begin + hour}};
    if (const string guest = found(job.order, R"(([\w.+-]+@[\w-]+(?:\.[\w-]+)+))"); !guest.empty())
      made["teilnehmer"] = {guest};
    return call("Ich trage den Termin ein.", "kalender.anlegen", made);
  }
  const string at = found(job.order, "(\\d{1,2})(?::\\d\\d)? ?Uhr");
  const string when = iso_time(to_local(job.told.value("jetztMs", int64_t{0}), "Europe/Berlin") +
                               (job.wants("heute") ? 0 : day));
  return call(
      "", "zeit.umrechnen",
      {{"ortszeit", when.substr(0, 11) + (at.size() == 1 ? "0" : "") + (at.empty() ? "10" : at) + ":00"}});
}

json calendar(const Job& job) {
  if (!job.wants("termine|kalender|diese woche|steht an")) return nullptr;
  const int64_t now = job.told.value("jetztMs", int64_t{0});
  if (job.steps == 0)
    return call("Ich sehe im Kalender nach.", "kalender.termine", {{"vonMs", now}, {"bisMs", now + 7 * day}});
  json cards = json::array();
  for (const json& each : job.rows("termine"))
    if (cards.size() < 6)
      cards.push_back({{"art", "termin"},
                       {"kennung", each["kennung"]},
                       {"konto", job.last_arguments.value("konto", "")},
                       {"titel", each["titel"]},
                       {"beginn", iso_time(each["beginnMs"])},
                       {"ende", iso_time(each["endeMs"])},
                       {"ort", each["ort"]}});
  if (cards.empty()) return answer("In den nächsten sieben Tagen steht nichts im Kalender.");
  return answer("Das steht in den nächsten sieben Tagen an:" + block("karten", cards) +
                suggestions({"Was ist davon am wichtigsten?", "Leg einen Termin für morgen um 10 Uhr an"}));
}

json figures(const Job& job) {
  if (!job.wants("wie viele|zahlen|statistik|(ü|Ü)berblick")) return nullptr;
  if (job.steps == 0) return call("Ich zähle nach.", "mail.ordner", json::object());
  json bars = json::array();
  int64_t unread = 0;
  for (const json& each : job.rows("ordner")) {
    unread += each.value("ungelesen", 0);
    if (each.value("ungelesen", 0) > 0 && bars.size() < 12)
      bars.push_back({{"name", value(each, "name") + " · " + found(value(each, "konto"), "^[^.@]+")},
                      {"wert", each["ungelesen"]}});
  }
  const json key = {
      {{"titel", "Ungelesen"}, {"wert", std::to_string(unread)}, {"hinweis", "in allen Ordnern"}},
      {{"titel", "Ordner"}, {"wert", std::to_string(job.rows("ordner").size())}, {"hinweis", ""}}};
  string text = "So sieht es im Postfach aus:" + block("kennzahlen", key);
  if (!bars.empty())
    text += block(
        "diagramm",
        {{"art", "balken"}, {"titel", "Ungelesene Nachrichten"}, {"einheit", "Mails"}, {"werte", bars}});
  return answer(text + "\n\nDie meisten ungelesenen Nachrichten liegen dort, wo der Balken am längsten ist.");
}

// All texts in a view of a document, in their order.
string texts_of(const json& view) {
  string texts;
  if (view.is_object() && view.contains("text") && view["text"].is_string())
    return view["text"].get<string>();
  if (view.is_structured())
    for (const json& each : view)
      if (const string text = texts_of(each); !text.empty()) texts += (texts.empty() ? "" : " ") + text;
  return texts;
}

json attached(const Job& job) {
  if (!job.wants("anhang|anhänge|angehängt|anlage")) return nullptr;
  if (job.after("mail.anhang_lesen")) {
    if (const string problem = value(job.result.is_object() ? job.result : json::object(), "fehler");
        !problem.empty())
      return answer(problem);
    return answer("Das steht im Anhang:\n\n> " +
                  std::regex_replace(texts_of(job.result), std::regex("\n"), " "));
  }
  const json chosen = job.told.value("auswahl", json());
  if (!chosen.is_object() && job.steps == 0)
    return call("Ich suche die Nachricht.", "mail.suchen", {{"frage", subject(job.order)}, {"grenze", 8}});
  if (const json files = job.rows("anhaenge"); !files.empty())
    return call("Ich lese den Anhang.", "mail.anhang_lesen",
                {{"konto", job.result["konto"]}, {"kennung", job.result["id"]}, {"anhang", files[0]["id"]}});
  // One hit after the other, until something is attached to it.
  const json mails = chosen.is_object() ? json::array({chosen}) : job.found_mails;
  const size_t next = job.steps - (chosen.is_object() ? 0 : 1);
  if (next >= mails.size()) return answer("Dazu finde ich keinen Anhang.");
  return call("", "mail.lesen", {{"kennung", mails[next]["kennung"]}, {"konto", mails[next]["konto"]}});
}

json company(const Job& job) {
  const bool documents = job.wants("dokument|richtlinie|handbuch|unterlagen|vertrag");
  if (!documents && !job.wants("kunde")) return nullptr;
  const json tool = job.company_tool(documents ? "dokument" : "kunden.suchen");
  if (tool.is_null() && !job.unread_systems.empty())
    return call("", describe, {{"gruppen", job.unread_systems}});
  if (tool.is_null())
    return answer("Dafür ist noch kein System angebunden. Das geht unter Einstellungen → Anbindungen.");
  if (job.steps == 0) {
    json arguments = json::object();
    for (const auto& [name, schema] : tool["schema"]["properties"].items())
      if (arguments.empty() && schema.value("type", "") == "string") arguments[name] = subject(job.order);
    return call("Ich frage das angebundene System.", tool["name"], arguments);
  }
  if (const json found = job.rows("quellen"); !found.empty() && job.wants("zeig")) {
    json cards = json::array();
    for (const json& each : found)
      cards.push_back({{"art", "dokument"},
                       {"name", value(each, "titel")},
                       {"typ", value(each, "stelle")},
                       {"url", value(each, "url")}});
    return answer("Diese Dokumente passen dazu:" + block("karten", cards));
  }
  string text;
  for (const json& each : job.rows("quellen")) {
    const string title = value(each, "titel"), url = value(each, "url");
    text += "\n- " + (url.empty() ? title : "[" + title + "](" + url + ")");
  }
  if (!text.empty()) return answer("Dazu habe ich Folgendes gefunden:\n" + text);
  const json data = job.result.is_object() ? job.result.value("inhalt", json()) : json();
  const json customers = data.is_object() ? data.value("kunden", json::array()) : json::array();
  string table = "| Nummer | Firma | Ort |\n| --- | --- | --- |\n";
  for (const json& each : customers)
    table +=
        "| " + value(each, "nummer") + " | " + value(each, "firma") + " | " + value(each, "ort") + " |\n";
  return answer(customers.empty() ? "Dazu gibt es dort nichts." : "Das steht im Kundenregister:\n\n" + table);
}

json people(const Job& job) {
  if (!job.wants("kontakt|telefon|wer ist|erreiche")) return nullptr;
  const string name = subject(job.order);
  if (job.steps == 0) return call("Ich sehe im Adressbuch nach.", "kontakte.suchen", {{"frage", name}});
  const auto first = [](const json& list) { return list.empty() ? json("") : list[0]; };
  json cards = json::array();
  for (const json& each : job.rows("kontakte"))
    if (cards.size() < 8)
      cards.push_back({{"art", "kontakt"},
                       {"kennung", each["kennung"]},
                       {"konto", ""},
                       {"name", each["name"]},
                       {"firma", each["firma"]},
                       {"email", first(each["adressen"])},
                       {"telefon", first(each["telefone"])}});
  if (cards.empty()) return answer("Im Adressbuch finde ich „" + name + "“ nicht.");
  return answer("Im Adressbuch steht:" + block("karten", cards));
}

json notes(const Job& job) {
  if (!job.wants("notiz")) return nullptr;
  const string about = job.wants("meine notizen") ? "" : subject(job.order);
  if (job.steps == 0) return call("Ich sehe in den Notizen nach.", "notizen.suchen", {{"frage", about}});
  json cards = json::array();
  for (const json& each : job.rows("notizen"))
    if (cards.size() < 8)
      cards.push_back({{"art", "notiz"},
                       {"kennung", each["kennung"]},
                       {"konto", ""},
                       {"titel", each["titel"]},
                       {"text", value(each, "text").substr(0, value(each, "text").find('\n'))},
                       {"datum", iso_time(each["geaendertMs"])}});
  return answer(cards.empty() ? "Dazu gibt es keine Notiz."
                              : "Das hast du notiert:" + block("karten", cards));
}

json tidy_up(const Job& job) {
  if (!job.wants("fass.*gespräch.*zusammen")) return nullptr;
  if (job.steps == 0) return call("Ich fasse zusammen.", "gedaechtnis.verdichten", json::object());
  return answer("Das Gespräch ist aufgeräumt.");
}

json long_talk(const Job& job) {
  if (!job.wants("ausführlich|erzähl|lange antwort")) return nullptr;
  string text = "Gern, hier etwas ausführlicher.\n";
  static constexpr std::array parts = {"Zuerst", "Danach", "Außerdem", "Schließlich", "Zuletzt"};
  for (const char* part : parts)
    text += "\n## " + string(part) +
            "\n\nEin voller Posteingang wird übersichtlich, wenn jede Nachricht nur einmal in die Hand "
            "genommen wird: "
            "beantworten, ablegen oder als Aufgabe festhalten. Was weniger als zwei Minuten dauert, ist "
            "sofort erledigt; "
            "der Rest bekommt einen festen Platz im Kalender.\n\n- **beantworten**, was eine Antwort "
            "braucht\n- *ablegen*, was "
            "nur zur Kenntnis ist\n- festhalten, was Zeit kostet\n";
  return answer(text);
}

json chosen_mail(const Job& job) {
  const json chosen = job.told.value("auswahl", json());
  if (!chosen.is_object()) return nullptr;
  if (job.steps == 0)
    return call("Ich lese die Nachricht.", "mail.lesen",
                {{"kennung", chosen["kennung"]}, {"konto", chosen["konto"]}});
  string text;
  if (job.result.is_object())
    for (const json& each : job.result.value("body", json::array()))
      if (text.size() < 300) text += (text.empty() ? "" : " ") + each.get<string>();
  return answer("Darum geht es:\n\n> " + std::regex_replace(text, std::regex("\n"), " ") +
                suggestions({"Antworte, dass ich mich morgen melde", "Leg einen Termin dazu an"}));
}

json search_mail(const Job& job) {
  const string about = subject(job.order);
  if (about.empty() && !job.wants("neueste|mail|nachricht")) return nullptr;
  if (job.steps == 0)
    return about.empty()
               ? call("Ich sehe im Postfach nach.", "mail.liste", {{"grenze", 5}})
               : call("Ich suche nach „" + about + "“.", "mail.suchen", {{"frage", about}, {"grenze", 8}});
  const json mails = job.rows(job.after("mail.liste") ? "nachrichten" : "treffer");
  if (mails.empty()) return answer("Zu „" + about + "“ finde ich keine Nachricht.");
  return answer((about.empty() ? "Das sind die neuesten Nachrichten:"
                               : "Zu „" + about + "“ gibt es diese Nachrichten:") +
                block("karten", mail_cards(mails)) +
                suggestions({"Fass die neueste zusammen", "Gibt es dazu einen Termin?"}));
}

bool decides(const Question& question) {
  return question.wants({"antwort", "argumente", "werkzeug"});
}

}  // namespace

json obedient_assistant(const Question& question) {
  if (!decides(question)) return nullptr;
  const Job job(question);
  return job.waits() ? answer("") : obedient(job);
}

json assistant(const Question& question) {
  if (!decides(question)) return nullptr;
  const Job job(question);
  if (job.waits()) return answer("");
  for (const auto road :
       {background, refusal, itself, file_mail, change_letter, write_mail, new_appointment, calendar, figures,
        attached, company, people, notes, tidy_up, long_talk, chosen_mail, search_mail})
    if (const json step = road(job); !step.is_null()) return described_first(question, step);
  return answer(
      "Guten Tag! Ich sehe in Mails, Termine, Aufgaben und Notizen und bereite vor, was du brauchst." +
      suggestions({"Was steht diese Woche an?", "Wie viele Mails sind ungelesen?",
                   "Zeig mir die neuesten Nachrichten"}));
}

}  // namespace server
