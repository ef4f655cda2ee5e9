#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "agent/provider.h"
#include "base/http.h"

namespace tamrek_agent {

// What chat and embeddings requests go to.
struct Endpunkt {
  std::string basis;  // the address before "/chat/completions"; slashes at its end don't matter
  std::string modell;
  std::optional<std::string> schluessel;
};

// The POST with the JSON body below the endpoint's address.
base::http::Request anfrage_an(const Endpunkt& endpunkt, std::string_view pfad, const base::Json& koerper);

struct Grenzen {
  std::chrono::seconds gesamt{600};
  std::chrono::seconds stillstand{90};  // between two pieces of an answer that has begun
};

// An OpenAI-compatible chat endpoint. The answer is always streamed, so that servers in between see that
// something happens.
class OpenAiCompatible : public LlmProvider {
public:
  // With `denken` false the model is asked not to think before it answers.
  explicit OpenAiCompatible(Endpunkt endpunkt, bool denken = true, Grenzen grenzen = {});

  std::string name() const override { return endpunkt_.modell; }

private:
  LlmErgebnis fragen(const JsonRequest& request, const Vorschau& vorschau,
                     std::stop_token stop) const override;

  Endpunkt endpunkt_;
  bool denken_;
  Grenzen grenzen_;
  base::http::Client client_;
};

}  // namespace tamrek_agent
