// What the simulated model says about messages and the user's own texts. It picks sentences, numbers and
// names out of the question and knows a handful of German phrases; it invents nothing.
#include <algorithm>
#include <array>
#include <regex>
#include <sstream>

#include "server/modell.h"
#include "server/text.h"

namespace server {

using nlohmann::json;
using std::string;

namespace {

std::regex pattern(const char* text) {
  return std::regex(text, std::regex::ECMAScript | std::regex::icase | std::regex::optimize);
}
bool has(const string& text, const std::regex& what) {
  return std::regex_search(text, what);
}
string first(const string& text, const std::regex& what, size_t group = 0) {
  std::smatch found;
  return std::regex_search(text, found, what) ? found[group].str() : "";
}
string between(const string& text, std::string_view from, std::string_view to) {
  const size_t begin = text.find(from);
  if (begin == string::npos) return "";
  const size_t start = begin + from.size(), end = text.find(to, start);
  return text.substr(start, end == string::npos ? end : end - start);
}
string shortened(const string& text, size_t bytes) {
  if (text.size() <= bytes) return text;
  const size_t blank = text.rfind(' ', bytes);
  return text.substr(0, blank == string::npos ? 0 : blank);
}
string capitalised(string text) {
  if (!text.empty() && text[0] >= 'a' && text[0] <= 'z') text[0] = static_cast<char>(text[0] - 32);
  return text;
}

const std::regex& deadline() {
  static const auto r = pattern(
      R"((bis (zum )?(heute|morgen|montag|dienstag|mittwoch|donnerstag|freitag|ende der woche|\d{1,2}\.\s?(\d{1,2}\.(\d{2,4})?|\w+)))|(heute noch|umgehend|sofort))");
  return r;
}
const std::regex& request() {
  static const auto r = pattern(R"(\?|\bbitte\b|können sie|kannst du|bescheid|wir bitten|rückmeldung)");
  return r;
}
const std::regex& greeting() {
  static const auto r = pattern(R"(^\s*(sehr geehrte|hallo|hi\b|guten (tag|morgen)|moin|liebe[rs]?\b))");
  return r;
}
const std::regex& closing() {
  static const auto r = pattern(
      R"(^\s*(mit (freundlichen|besten)|freundliche gr|beste gr|viele gr|liebe gr|herzliche gr|gruß|--))");
  return r;
}

// A full stop does so when a word follows, not in "20.5.".
bool ends_sentence(const string& text, size_t at) {
  if (text[at] == '!' || text[at] == '?') return true;
  if (text[at] != '.' || text[at + 1] != ' ') return false;
  const auto next = static_cast<unsigned char>(text[at + 2]);
  return std::isalpha(next) || next == 0xC3;  // Ä, Ö, Ü
}

// A received message as the question tells it.
struct Mail {
  string sender, subject, body;   // the body without quotation
  std::vector<string> sentences;  // between greeting and closing formula
  bool familiar = false;

  explicit Mail(const string& question) {
    string text = question;
    if (const size_t mark = text.find("=== Um diese Nachricht geht es ===\n"); mark != string::npos)
      text = text.substr(text.find('\n', mark) + 1);
    sender = between(text, "Absender: ", "\n");
    subject = between(text, "Betreff: ", "\n");
    familiar = text.contains("Mit dieser Person wird geduzt.");
    body = text.substr(std::min(text.find("\n\n"), text.size()));
    static const auto quotation = pattern(R"(\n(>|von: |am .{1,200} schrieb |-----))");
    if (std::smatch quoted; std::regex_search(body, quoted, quotation)) body = quoted.prefix();
    read_sentences();
  }

  string topic() const { return std::regex_replace(subject, pattern(R"(^((aw|wg|re|fwd?): *)+)"), ""); }

private:
  void read_sentences() {
    std::istringstream lines(body);
    string text;
    for (string line; std::getline(lines, line);) {
      line = trimmed(line);
      if (has(line, closing())) break;
      if (line.empty() || (sentences.empty() && text.empty() && has(line, greeting()) && line.size() < 60))
        continue;
      text += line + " ";
    }
    // By hand: std::regex needs a stack as deep as what it matches is long, and a newsletter has no full
    // stops.
    for (size_t begin = 0, i = 0; i < text.size(); ++i) {
      if (!ends_sentence(text, i) && i + 1 < text.size()) continue;
      if (string sentence = trimmed(text.substr(begin, i + 1 - begin)); sentence.size() > 8)
        sentences.push_back(capitalised(sentence));
      begin = i + 1;
    }
    if (sentences.empty()) sentences.push_back(subject);
  }
};

bool matters(const string& sentence) {
  return has(sentence, deadline()) || has(sentence, request()) || has(sentence, pattern(R"(\d)"));
}

// The sentences that say something definite, in their order.
std::vector<string> gist(const Mail& mail, size_t most) {
  std::vector<string> picked;
  for (const string& sentence : mail.sentences)
    if (picked.size() < most && matters(sentence)) picked.push_back(sentence);
  if (picked.empty()) picked.push_back(mail.sentences[0]);
  return picked;
}

json assessment(const Question& question) {
  if (!question.wants({"priority", "bullets", "needs_reply"})) return nullptr;
  const Mail mail(question.user);
  const bool reply = has(mail.body, request()), due = has(mail.body, deadline());
  return {{"priority", due     ? "hoch"
                       : reply ? "mittel"
                               : "niedrig"},
          {"bullets", gist(mail, 4)},
          {"needs_reply", reply}};
}

// ---- tasks about a message

json drafts(const Question& question) {
  if (!question.wants({"drafts"})) return nullptr;
  const Mail mail(question.user);
  const string about = mail.topic();
  const bool du = mail.familiar;
  return {
      {"drafts",
       {{{"title", "Zusagen"},
         {"preview", "Vielen Dank für " + string(du ? "deine" : "Ihre") + " Nachricht zu „" + about +
                         "“. Das machen wir so."}},
        {{"title", "Um Bedenkzeit bitten"},
         {"preview", "Danke für die Nachricht zu „" + about + "“. Ich kläre das intern und melde mich."}},
        {{"title", "Höflich ablehnen"},
         {"preview", "Danke für die Nachricht zu „" + about + "“. Leider können wir das nicht zusagen."}}}}};
}

json tasks(const Question& question) {
  if (!question.wants({"tasks"})) return nullptr;
  json tasks = json::array();
  for (const string& sentence : Mail(question.user).sentences) {
    if (tasks.size() == 4 || !has(sentence, request())) continue;
    string due = first(sentence, deadline());
    static const auto politeness =
        pattern(R"((können sie uns|kannst du|können sie|könnten sie|bitte|sie uns|\buns\b|[?.!]+$))");
    const string title =
        std::regex_replace(std::regex_replace(sentence, politeness, ""), pattern(" {2,}"), " ");
    tasks.push_back(
        {{"title", capitalised(shortened(trimmed(title), 90))}, {"due", due.empty() ? "ohne Frist" : due}});
  }
  return {{"tasks", tasks}};
}

json meeting(const Question& question) {
  if (!question.wants({"title", "note", "slots"})) return nullptr;
  const Mail mail(question.user);
  static constexpr std::array days = {"Montag", "Dienstag", "Mittwoch", "Donnerstag", "Freitag"};
  json slots = json::array();
  for (const char* day : days)
    if (mail.body.contains(day)) {
      const string hour = first(mail.body, pattern(R"(um (\d{1,2}))"), 1);
      const int from = hour.empty() ? 10 : std::stoi(hour);
      char slot[32];
      std::snprintf(slot, sizeof slot, "%.2s %02d:00–%02d:00", day, from % 24, (from + 1) % 24);
      slots.push_back(slot);
    }
  for (const char* other : {"Di 10:00–11:00", "Do 14:00–15:00"})
    if (slots.size() < 2) slots.push_back(other);
  while (slots.size() > 4) slots.erase(slots.size() - 1);
  return {{"title", mail.topic()}, {"note", "Eine Stunde mit " + mail.sender + "."}, {"slots", slots}};
}

json context(const Question& question) {
  if (!question.wants({"note", "points"})) return nullptr;
  const Mail mail(question.user);
  json points = gist(mail, 3);
  if (points.size() < 2) points.push_back("Betreff: " + mail.subject);
  return {{"note", mail.sender + " schreibt zu „" + mail.topic() + "“."}, {"points", points}};
}

json options(const Question& question) {
  if (!question.wants({"request", "options"})) return nullptr;
  const Mail mail(question.user);
  const auto asked = std::ranges::find_if(mail.sentences, [](const string& s) { return has(s, request()); });
  const auto option = [](const char* kind, const char* title, const char* effect) {
    return json{{"kind", kind}, {"title", title}, {"effect", effect}, {"needs", json::array()}};
  };
  return {
      {"request", asked == mail.sentences.end() ? mail.sentences[0] : *asked},
      {"options",
       {option("erledigt", "Bereits erledigt", "Du bestätigst, dass es getan ist."),
        option("zusage", "Werde ich umsetzen", "Du sagst zu, dich darum zu kümmern."),
        option("weiterleiten", "Werde ich weiter geben", "Du kündigst an, dass jemand anders übernimmt."),
        option("rueckfrage", "Ich brauche mehr Informationen", "Du fragst nach, bevor du dich festlegst."),
        option("absage", "Kann ich leider nicht machen", "Du lehnst höflich ab.")}}};
}

json reply(const Question& question) {
  if (!question.wants({"subject", "text"})) return nullptr;
  const Mail mail(question.user);
  const string choice = between(question.system, "Der Empfänger hat sich entschieden: „", "“");
  const string details = between(question.system, "Seine Angaben dazu: „", "“\nBeachte");
  const bool du = mail.familiar;
  struct {
    const char *title, *text;
  } known[] = {{"Bereits erledigt", "das ist bereits erledigt."},
               {"Werde ich umsetzen", "ich kümmere mich darum."},
               {"Werde ich weiter geben", "ich gebe das an die zuständige Stelle weiter."},
               {"Ich brauche mehr Informationen", "bevor ich zusagen kann, brauche ich noch einige Angaben."},
               {"Kann ich leider nicht machen", "leider kann ich das nicht übernehmen."}};
  const auto said = std::ranges::find_if(known, [&](const auto& each) { return choice == each.title; });
  const string name = mail.sender.substr(0, mail.sender.find(du ? ' ' : '\0'));
  string text = (du ? "Hallo " : "Guten Tag ") + name + ",\n\nvielen Dank für " + (du ? "deine" : "Ihre") +
                " Nachricht zu „" + mail.topic() + "“";
  text += said == std::end(known) ? "." : string("; ") + said->text;
  if (!details.empty()) text += " " + capitalised(details);
  if (text.back() != '.' && text.back() != '?' && text.back() != '!') text += '.';
  if (!question.system.contains("höchstens drei Sätze"))
    text += string("\n\nWenn ") + (du ? "du" : "Sie") + " dazu noch Fragen " +
            (du ? "hast, melde dich" : "haben, melden Sie sich") + " gern.";
  return {{"subject", "AW: " + mail.topic()}, {"text", text}};
}

json contact(const Question& question) {
  if (!question.schema.value("properties", json::object()).contains("webseite")) return nullptr;
  const Mail mail(question.user);
  // The signature is what stands behind the closing formula.
  std::istringstream lines(mail.body);
  string signature, company;
  bool inside = false;
  static const auto firm = pattern(R"(\b(GmbH|AG|KG|GbR|e\.V\.|Stadtwerke|Ingenieurbüro|Reisebüro)\b)");
  for (string line; std::getline(lines, line);) {
    if (inside) signature += trimmed(line) + "\n";
    if (inside && company.empty() && has(line, firm)) company = trimmed(line);
    inside = inside || has(line, closing());
  }
  const auto field = [](const string& text) { return text.empty() ? json() : json(trimmed(text)); };
  const string number = R"(([+0(][\d ()/+-]{5,}\d))";
  const auto call = [&](const char* word) {
    return field(first(signature, pattern((word + number).c_str()), 1));
  };
  const auto town = pattern(R"(\b(\d{4,5}) ([A-ZÄÖÜ][^\n,·|]+))");
  json found = {
      {"name", signature.empty() ? json() : json(mail.sender)},
      {"firma", field(company)},
      {"rolle", nullptr},
      {"telefon", call("(?:tel\\w*|fon)[.:]* *")},
      {"mobil", call("(?:mobil|handy)[.:]* *")},
      {"fax", call("fax[.:]* *")},
      {"email", field(first(signature, pattern(R"([\w.+-]+@[\w.-]+\.\w+)")))},
      {"strasse",
       field(first(signature, pattern(R"([A-ZÄÖÜ][^\n,·|\d]*(?:straße|str\.|weg|platz|allee|kai) \d+\w?)")))},
      {"plz", field(first(signature, town, 1))},
      {"ort", field(first(signature, town, 2))},
      {"land", nullptr},
      {"webseite", field(first(signature, pattern(R"((https?://|www\.)[^\s|·]+)")))}};
  return found;
}

// ---- the user's own text

// A number gets lost or invented nowhere, for the client refuses that.
json writing(const Question& question) {
  const bool subject = question.wants({"betreff"});
  const string own = between(question.user, "--- Anfang seines Textes ---\n", "\n--- Ende seines Textes ---");
  if (own.empty() || (!subject && !question.wants({"text"}))) return nullptr;
  if (subject) {
    string line = Mail("Absender: \nBetreff: \n\n" + own).sentences[0];
    line =
        std::regex_replace(line, pattern(R"(^(vielen dank für|anbei|hiermit|ich möchte|wir möchten) )"), "");
    return {{"betreff", capitalised(std::regex_replace(shortened(line, 58), pattern("[.,;!?]+$"), ""))}};
  }
  using Change = std::pair<const char*, const char*>;
  const auto changed = [](string text, std::initializer_list<Change> changes) {
    for (const auto& [from, to] : changes) text = std::regex_replace(text, pattern(from), to);
    return text;
  };
  const string& task = question.system;
  string text = own;
  if (task.contains("Aufgabe:\nKürze")) {
    text = changed(
        text,
        {{R"( (eigentlich|natürlich|sozusagen|im Grunde|auch noch|sehr gerne|wirklich|gewissermaßen|an dieser Stelle)\b)",
          ""},
         {R"(ich wollte (mal|nur)? ?(fragen|nachfragen), ob)", "Können wir klären, ob"}});
  } else if (task.contains("Aufgabe:\nBerichtige")) {
    text = changed(text, {{R"(\bdas selbe\b)", "dasselbe"},
                          {R"(\bstandart\b)", "Standard"},
                          {R"(\bvieleicht\b)", "vielleicht"},
                          {R"(\bnähmlich\b)", "nämlich"},
                          {R"(\bwiederspruch\b)", "Widerspruch"},
                          {R"(\bterminn\b)", "Termin"},
                          {R"(\baufjedenfall\b)", "auf jeden Fall"},
                          {R"(([a-zäöü]) (dass|weil)\b)", "$1, $2"},
                          {" +([,.!?])", "$1"},
                          {" {2,}", " "}});
    for (size_t i = 0; i + 2 < text.size(); ++i)
      if (text[i] == '.' && text[i + 1] == ' ')
        text = text.substr(0, i + 2) + capitalised(text.substr(i + 2));
  } else if (task.contains("Aufgabe:\nMach aus")) {
    std::istringstream lines(own);
    text.clear();
    for (string line; std::getline(lines, line);) {
      line = capitalised(trimmed(std::regex_replace(line, pattern(R"(^\s*[-*•]\s*)"), "")));
      if (line.empty()) continue;
      if (!has(line, pattern("[.!?,]$"))) line += '.';
      text += (text.empty() ? "" : " ") + line;
    }
  } else if (task.contains("Schreibe seinen Text freundlicher")) {
    text = changed(
        text, {{R"(\bich brauche\b)", "ich bräuchte"}, {R"(\bwir brauchen\b)", "wir bräuchten"}, {"!", "."}});
    text += "\n\nVielen Dank!";
  } else if (task.contains("Schreibe seinen Text sachlicher")) {
    text = changed(text, {{"!+", "."}, {R"( (sehr gerne|unbedingt|super|total|echt)\b)", ""}});
  }
  return {{"text", text}};
}

json wish(const Question& question) {
  const string order =
      between(question.user, "--- Anfang seines Auftrags ---\n", "\n--- Ende seines Auftrags ---");
  if (order.empty() || !question.wants({"text"})) return nullptr;
  const string draft = between(question.user, "--- Anfang der Vorlage ---\n", "\n--- Ende der Vorlage ---");
  if (!draft.empty()) return {{"text", draft + "\n\n" + capitalised(order)}};
  return {{"text", "Sehr geehrte Damen und Herren,\n\nes geht um Folgendes: " + order +
                       "\n\nBitte bestätigen Sie uns das bis zum [Datum]. Für Rückfragen steht Ihnen "
                       "[Ansprechpartner] zur Verfügung."}};
}

json translation(const Question& question) {
  if (!question.wants({"text"}) || !question.system.contains("Übersetze den Nachrichtentext")) return nullptr;
  const string language = between(question.system, "Übersetze den Nachrichtentext nach ", ". Übersetze nur");
  return {{"text", "[Das Probemodell kann nicht nach " + language +
                       " übersetzen; hier stünde die Übersetzung.]\n\n" + trimmed(Mail(question.user).body)}};
}

}  // namespace

std::vector<AnswerRule> message_rules() {
  return {assessment, drafts, tasks, meeting, context, options, reply, contact, translation, writing, wish};
}

}  // namespace server
