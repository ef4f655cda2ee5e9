#pragma once

#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "agent/assist.h"
#include "base/result.h"
#include "core/signaturkontakt.h"

// What a user can have done with a received message, one question to the model each.
namespace tamrek_agent {

enum class ReplyLength { kurz, mittel, lang };
ENUM_TEXTS(ReplyLength, kurz, mittel, lang)

// Also the names of the results.
enum class AssistArt { drafts, tasks, meeting, context, translation, options, reply, contact };
ENUM_TEXTS(AssistArt, drafts, tasks, meeting, context, translation, options, reply, contact)

struct AssistTask {
  AssistArt art = AssistArt::options;
  std::string tone;             // of drafts
  std::string target;           // language of a translation
  std::string choice, details;  // of a reply: what the user decided, and what they add to it
  ReplyLength length = ReplyLength::mittel;

  static base::Result<AssistTask, base::ReadError> read_json(const base::Json& json);
};

struct Draft {
  std::string title, preview;
  FIELDS(title, preview)
};
struct TaskItem {
  std::string title, due;  // due as the message puts it
  FIELDS(title, due)
};
struct ReplyOption {
  std::string kind, title, effect;
  std::vector<std::string> needs;
  FIELDS(kind, title, effect, needs)
};

// The results, in the order of AssistArt.
struct Drafts {
  std::vector<Draft> drafts;
  FIELDS(drafts)
};
struct Tasks {
  std::vector<TaskItem> tasks;
  FIELDS(tasks)
};
struct Meeting {
  std::string title, note;
  std::vector<std::string> slots;
  FIELDS(title, note, slots)
};
struct Context {
  std::string note;
  std::vector<std::string> points;
  FIELDS(note, points)
};
struct Translation {
  std::string text;
  std::vector<std::string> zuPruefen = {};  // numbers that differ; written only when there are any
  FIELDS(text)
};
struct Options {
  std::string request;
  std::vector<ReplyOption> options;
  FIELDS(request, options)
};
struct Reply {
  std::string subject, text;
  std::vector<std::string> zuPruefen = {};  // what neither the message nor the user has said
  FIELDS(subject, text)
};
struct Contact {
  tamrek_core::Signaturkontakt kontakt;
  FIELDS(kontakt)
};

// {"kind": …} and the fields of the result.
struct AssistResult : std::variant<Drafts, Tasks, Meeting, Context, Translation, Options, Reply, Contact> {
  using variant::variant;
  void write_json(std::string& out) const;
};

AgentErgebnis<AssistResult> run_task(const LlmProvider& modell, const AssistEingabe& eingabe,
                                     const AssistTask& task, const Wartender& wartender = {});

// Under what a task's tokens are booked.
std::string_view verbrauchsanlass(AssistArt art);

}  // namespace tamrek_agent
