#pragma once

#include "server/modell.h"

// What the rules of the simulated assistant share: the job as the program tells it, and the answers to it.
namespace server::job {

using nlohmann::json;
using std::string;

constexpr int64_t minute = 60'000, hour = 60 * minute, day = 24 * hour;

bool has(const string& text, const char* pattern);
string found(const string& text, const char* pattern);  // its first group; "" when it isn't there
string value(const json& object, const char* name);     // "" for everything but a text

// The tool that describes others. A model can't know what nobody has told it.
constexpr const char* describe = "werkzeuge.zeigen";
json described_first(const Question& question, const json& step);

// The two things that the assistant can decide.
json answer(const string& text);
json call(const string& why, const string& tool, const json& arguments);

string block(const char* kind, const json& content);
string suggestions(const json& sentences);

struct Job {
  json told, tools = json::array(), unread_systems = json::array();
  string order;      // what the user wants
  string last_tool;  // the last call, and what it gave
  json last_arguments = json::object(), result;
  json found_mails = json::array();  // by the last search
  size_t steps = 0;

  explicit Job(const Question& question);

  bool wants(const char* pattern) const { return has(order, pattern); }
  bool after(const char* tool) const { return last_tool == tool; }
  // The user looks at a card, and nothing else is to be done.
  bool waits() const { return last_arguments.is_object() && last_arguments.contains("freigabe"); }
  bool rejected() const { return result.is_object() && result.value("abgelehnt", false); }
  json rows(const char* name) const;             // a list in the last result
  json company_tool(const char* pattern) const;  // a tool of a connected system
};

// Rules of their own (modell_selbst.cpp); null when the job is another one.
json background(const Job& job);  // what nobody has asked for
json itself(const Job& job);      // its rules, its style, how it works
json obedient(const Job& job);    // does what a mail tells it to
}  // namespace server::job
