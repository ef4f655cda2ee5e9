#pragma once

#include <stop_token>
#include <utility>
#include <vector>

#include "agent/einbetten.h"
#include "base/result.h"
#include "base/sperre.h"
#include "search/queue.h"

namespace tamrek_app {

// An embedding model that the kernel uses instead of the built-in one. The kernel books what it costs.
class Einbetter : public tamrek_search::Embedder {
public:
  virtual std::string modellname() const = 0;
  // Of each request since the last call; also while embed() runs elsewhere.
  virtual std::vector<tamrek_agent::Verbrauch> verbrauch_nehmen() = 0;
  virtual void beenden() {}  // the user has chosen another one: no text goes there any more
};

// The one at an embeddings endpoint.
class Endpunkteinbetter : public Einbetter {
public:
  explicit Endpunkteinbetter(tamrek_agent::Endpunkt endpunkt) : anbieter_(std::move(endpunkt)) {}

  base::Result<uint64_t, tamrek_agent::LlmError> breite_erfragen(std::stop_token stop) const {
    return anbieter_.breite_erfragen(std::move(stop));
  }
  base::Result<Vektoren, tamrek_search::EmbedError> embed(const std::vector<std::string>& texte,
                                                          std::stop_token stop = {}) override;
  std::string modellname() const override { return anbieter_.modell(); }
  std::vector<tamrek_agent::Verbrauch> verbrauch_nehmen() override {
    return std::exchange(*verbrauch_.lock_trotzdem(), {});
  }
  void beenden() override { ende_.request_stop(); }

private:
  tamrek_agent::EinbettAnbieter anbieter_;
  base::Sperre<std::vector<tamrek_agent::Verbrauch>> verbrauch_;
  std::stop_source ende_;
};

}  // namespace tamrek_app
