#pragma once

#include "agent/openai.h"
#include "base/result.h"

namespace tamrek_agent {

// The vectors of some texts, in their order.
struct Einbettungen {
  std::vector<std::vector<float>> vektoren;
  Verbrauch verbrauch;
};

// An OpenAI-compatible endpoint that turns texts into vectors. Any number of threads may use it.
class EinbettAnbieter {
public:
  explicit EinbettAnbieter(Endpunkt endpunkt, std::chrono::seconds zeitlimit = std::chrono::seconds(45))
      : endpunkt_(std::move(endpunkt)), zeitlimit_(zeitlimit) {}

  const std::string& modell() const { return endpunkt_.modell; }
  base::Result<Einbettungen, LlmError> einbetten(const std::vector<std::string>& texte,
                                                 std::stop_token stop = {}) const;
  base::Result<uint64_t, LlmError> breite_erfragen(
      std::stop_token stop = {}) const;  // components of its vectors

private:
  Endpunkt endpunkt_;
  std::chrono::seconds zeitlimit_;
  base::http::Client client_;
};

}  // namespace tamrek_agent
