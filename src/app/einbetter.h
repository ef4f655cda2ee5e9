#pragma once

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

}  // namespace tamrek_app
