#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/provider.h"

// Reading what a chat-completion endpoint sends.
namespace tamrek_agent {

Verbrauch extract_usage(const base::Json& antwort);

// Takes a streamed answer piece by piece, however the pieces fall. An endpoint that doesn't stream and sends
// one JSON object is understood as well. Never fails: what is lost or unreadable sets `beschaedigt`.
class StromLeser {
public:
  void schlucken_bytes(std::string_view stueck);
  void abschliessen();  // the body has ended, or the end mark came

  std::string inhalt, gedanken;
  std::optional<std::string> abbruchgrund;  // the finish reason reported last
  Verbrauch verbrauch;
  std::optional<LlmError> fehler;  // that the endpoint reports within its answer
  bool beschaedigt = false;
  bool fertig = false;  // the end mark was seen; nothing of interest follows

private:
  void schlucken(std::string_view text);
  void zeile(std::string_view zeile);
  void haeppchen(const base::Json& wert);

  std::string bytepuffer_;    // the beginning of a character
  std::string zeilenpuffer_;  // the beginning of a line
  std::string rohtext_;       // everything, until the first data line comes
  bool datenzeilen_ = false;
};

// An answer without what models write around it, such as thoughts, a sentence or a code fence.
struct Ausgewickelt {
  std::string gedanken, json;
  std::vector<std::string> weitere;  // objects that follow the first
};
Ausgewickelt auswickeln(std::string_view text);

// The text under "antwort", if that is the first key, of an answer that is still arriving.
std::optional<std::string> arbeitsvorschau(std::string_view text);

// All texts of an answer that is still arriving, a line each, without the words that only the program reads.
std::optional<std::string> textvorschau(std::string_view text);

// An answer with a refusing status, as an error with a German explanation where there is one. `warten` is how
// long the service wants to be left alone.
LlmError ablehnung_deuten(int status, std::string_view koerper, std::chrono::seconds warten = {});
bool ist_zu_lang(std::string_view klage);  // in lower case: the question exceeds what the model can hold
uint32_t genanntes_fenster(
    std::string_view klage);  // tokens that such a refusal says the model holds; 0: none
// A German explanation of an answer without content.
base::Klage leere_antwort_deuten(const std::optional<std::string>& abbruchgrund, bool nachgedacht);

}  // namespace tamrek_agent
