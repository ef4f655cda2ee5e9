#pragma once

#include <atomic>

#include "agent/einbetten.h"
#include "search/queue.h"

namespace tamrek_app {

// An embedding model that the kernel uses instead of the built-in one. The kernel books what it costs.
class Einbetter : public tamrek_search::Embedder {
public:
  struct Verbrauch {
    uint64_t token = 0, aufrufe = 0;
    bool operator==(const Verbrauch&) const = default;
  };
  virtual std::string modellname() const = 0;
  virtual Verbrauch verbrauch_nehmen() = 0;  // since the last call; also while embed() runs elsewhere
};

// The one at an embeddings endpoint.
class Endpunkteinbetter : public Einbetter {
public:
  explicit Endpunkteinbetter(tamrek_agent::Endpunkt endpunkt) : anbieter_(std::move(endpunkt)) {}

  std::expected<uint64_t, tamrek_agent::LlmError> breite_erfragen(std::stop_token stop) const {
    return anbieter_.breite_erfragen(std::move(stop));
  }
  std::expected<Vektoren, tamrek_search::EmbedError> embed(const std::vector<std::string>& texte,
                                                           std::stop_token stop = {}) override;
  std::string modellname() const override { return anbieter_.modell(); }
  Verbrauch verbrauch_nehmen() override { return {token_.exchange(0), aufrufe_.exchange(0)}; }

private:
  tamrek_agent::EinbettAnbieter anbieter_;
  std::atomic<uint64_t> token_ = 0, aufrufe_ = 0;
};

}  // namespace tamrek_app
