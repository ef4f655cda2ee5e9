#pragma once

#include <string>
#include <vector>

#include "agent/tasks.h"
#include "base/result.h"

// Help with what the user writes: their own text, not a received one.
namespace tamrek_agent {

enum class Schreibart { betreff, kuerzen, ausformulieren, rechtschreibung, ton };
ENUM_TEXTS(Schreibart, betreff, kuerzen, ausformulieren, rechtschreibung, ton)
enum class Schreibton { freundlicher, sachlicher };
ENUM_TEXTS(Schreibton, freundlicher, sachlicher)

struct Schreibhilfe {
  Schreibart art = Schreibart::betreff;  // its word is also what the tokens are booked under
  ReplyLength laenge = ReplyLength::mittel;
  Schreibton ton = Schreibton::freundlicher;

  static base::Result<Schreibhilfe, base::ReadError> read_json(const base::Json& json);
};

struct Schreibeingabe {
  std::string text, betreff, empfaenger;
  Anredeform anrede = Anredeform::offen;
};

// {"kind": "betreff", "betreff": …} or {"kind": "text", "text": …}
struct Schreibergebnis {
  bool ist_betreff = false;
  std::string text;
  void write_json(std::string& out) const;
};

// The result invents no number, and loses none where only the wording was to change.
AgentErgebnis<Schreibergebnis> run_schreibhilfe(const LlmProvider& modell, const Schreibhilfe& hilfe,
                                                const Schreibeingabe& eingabe,
                                                const Wartender& wartender = {});

// A wish in the user's own words, about the document written so far or a passage of it.
struct Wunscheingabe {
  std::string anweisung, vorlage;
};
struct Wunschergebnis {
  std::string text;
  std::vector<std::string> ungedeckteZahlen;  // and weekdays and people that neither wish nor document name
  FIELDS(text, ungedeckteZahlen)
};
AgentErgebnis<Wunschergebnis> run_schreibwunsch(const LlmProvider& modell, const Wunscheingabe& eingabe,
                                                const Wartender& wartender = {});

}  // namespace tamrek_agent
