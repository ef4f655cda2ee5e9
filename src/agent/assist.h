#pragma once

#include <string>
#include <vector>

#include "agent/anredeform.h"
#include "agent/fehler.h"

// What a received message says, in short, and how urgent it is.
namespace tamrek_agent {

// An earlier message of the same conversation.
struct FadenTeil {
  std::string zeit, von, text;
  bool ich = false;  // from the mailbox that the job is for
};

struct AssistEingabe {
  std::string von, betreff, text;
  std::vector<FadenTeil> faden;  // oldest first
  Anredeform anrede = Anredeform::offen;
  std::string datum = {};  // when it came
};

enum class Priority { hoch, mittel, niedrig };
ENUM_TEXTS(Priority, hoch, mittel, niedrig)
std::string dringlichkeitswort(Priority dringlichkeit);  // "Hoch", as the user sees it

struct Assessment {
  std::vector<std::string> bullets;
  bool needs_reply = false;  // from the receiver
  Priority priority = Priority::niedrig;
  FIELDS(bullets, needs_reply, priority)
};

AgentErgebnis<Assessment> assess(const LlmProvider& modell, const AssistEingabe& eingabe,
                                 const Wartender& wartender = {});

// A message and what came before it, as models get it. A text of more characters loses its middle.
std::string build_prompt(const AssistEingabe& eingabe, size_t hoechstens);

// From "Dienstag" alone nobody knows the date. It stands with what is particular to this message: the order
// stays the same for all of them.
AssistEingabe mit_empfangstag(AssistEingabe eingabe);

// Asks about a whole message, or about as much of it as the model can hold. The question has no text yet.
AgentErgebnis<std::string> ganz_gelesen(const LlmProvider& modell, JsonRequest frage,
                                        const AssistEingabe& eingabe, const Wartender& wartender);

}  // namespace tamrek_agent
