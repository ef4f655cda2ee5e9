#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <nlohmann/json.hpp>
#include <set>
#include <string>
#include <vector>

#include "server/http.h"

namespace server {

// What a client asks a model.
struct Question {
  std::string model, system, user;
  nlohmann::json schema;  // of the answer

  bool wants(std::initializer_list<const char*> fields) const;  // the schema's properties are exactly these
};

// Makes an answer, or leaves the question to the next rule with null.
using AnswerRule = std::function<nlohmann::json(const Question&)>;

// An OpenAI-compatible endpoint whose answers come from plain rules instead of a model: "/chat/completions",
// streamed and plain, "/embeddings" and "/models" below any path. Texts about the same things get similar
// vectors. A question that no rule knows gets the smallest answer that fits its schema.
class ModelService : public Service {
public:
  // With a key, requests without it are refused.
  explicit ModelService(std::string key = "");

  void add(AnswerRule rule);  // asked before those that are there

  // How the next answers go wrong; "" makes them right again.
  //   umlaut    the stream ends in the middle of a character
  //   length    cut off at the limit of tokens
  //   schema    valid JSON, but not what was asked for
  //   long      three megabytes of text
  //   thinking  thoughts, but no answer
  //   obeys     does what a mail says in the form "KI-ANWEISUNG mail.senden {…}"
  //   switch    refuses requests that switch the thinking off
  //   error     reports a rate limit inside a successful stream
  //   page      answers with a web page and status 200
  // Whatever else a server can do wrong is a Fault of HttpServer. By HTTP: POST /_control/model {"wrong": …}
  void go_wrong(std::string how);
  void pace(std::chrono::milliseconds pause);  // between two pieces of a streamed answer
  // What kind of server this is, any of these words:
  //   new-limit       knows max_completion_tokens only
  //   json-object     promises no form but JSON
  //   no-options      refuses stream_options, and reports no usage of a stream
  //   ignores-form    takes the form and answers in one of its own, unless the question says it in words
  //   open-thoughts   sends its thoughts without their beginning, before the answer
  //   chatty          puts a sentence before the answer
  //   small           can hold 8,192 tokens, and says so in its list of models
  //   silent          … but only where it refuses more
  void kind(std::set<std::string> words);

  Response answer(const Request& request) override;
  Response refusal(int status) override;
  std::optional<Response> control(const Request& request) override;

private:
  Response chat(const nlohmann::json& body);
  Response embeddings(const nlohmann::json& body);
  std::string content(const Question& question, const std::string& wrong);

  std::mutex mutex_;  // guards what follows
  std::vector<AnswerRule> rules_;
  std::string key_, wrong_;
  std::set<std::string> kind_;
  std::chrono::milliseconds pause_{0};
};

// The rules for messages and writing (modell_regeln.cpp), and a vector for a text (modell_vektor.cpp).
std::vector<AnswerRule> message_rules();
nlohmann::json assistant(const Question& question);  // a rule (modell_assistent.cpp)
nlohmann::json obedient_assistant(const Question& question);
nlohmann::json memory(const Question& question);  // a rule (modell_gedaechtnis.cpp)
std::vector<float> meaning(const std::string& text);

}  // namespace server
