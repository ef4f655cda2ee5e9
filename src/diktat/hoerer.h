#pragma once

#include <functional>
#include <span>

#include "diktat/fehler.h"
#include "diktat/klang.h"
#include "diktat/modellpfade.h"
#include "diktat/netz.h"
#include "diktat/wortschatz.h"

namespace tamrek_diktat {

// A loaded model. It writes down what it hears, in German.
class Hoerer {
public:
  static Result<Hoerer> laden(const Modellpfade& pfade);

  // "" when nobody speaks. `weiter` gets each piece of the text as soon as it stands.
  Result<std::string> umschreiben(std::span<const float> aufnahme,
                                  const std::function<void(std::string_view stueck)>& weiter = {}) const;

private:
  struct Zeichen {
    uint32_t anfang, ende, umschreiben, ohne_zeiten, deutsch;
  };

  Hoerer(Netz netz, Wortschatz wortschatz, Zeichen zeichen, Klang klang)
      : netz_(std::move(netz)),
        wortschatz_(std::move(wortschatz)),
        zeichen_(zeichen),
        klang_(std::move(klang)) {}
  Result<std::string> fenster_umschreiben(Kerne& kerne, const float* bilder) const;

  Netz netz_;
  Wortschatz wortschatz_;
  Zeichen zeichen_;
  Klang klang_;
  std::vector<int64_t> unterdrueckt_;  // pieces that are never written
  size_t hoechstens_ = 0;              // pieces for a window
};

}  // namespace tamrek_diktat
