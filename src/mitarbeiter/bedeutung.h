#pragma once

#include "mitarbeiter/gedaechtnis.h"

// Finds facts that mean what is asked, whatever words they use.
namespace tamrek::mitarbeiter {

class Einbetter {
public:
  using Vektor = std::vector<float>;
  virtual ~Einbetter() = default;
  // Vectors of one space can be compared.
  virtual const std::string& raum() const = 0;
  // One vector for each text. The error is a sentence for the user.
  virtual Result<std::vector<Vektor>> einbetten(const std::vector<std::string>& texte) = 0;
};

struct Bedeutungstreffer {
  std::vector<size_t> plaetze;  // in the list of facts, the closest first
  size_t indexiert = 0;         // the facts that have a vector by now
};
// The vectors of facts are kept. A search adds at most 32, so the first ones don't see all facts. `revision`
// is that of the memory when the facts were read.
Result<Bedeutungstreffer> nach_bedeutung(Speicher& speicher, const std::vector<Fakt>& fakten,
                                         std::string_view frage, Einbetter& einbetter, int64_t revision);

std::string faktentext(const Fakt& fakt);  // what is searched of it
Result<Einbetter::Vektor> normalisieren(const Einbetter::Vektor& werte);

}  // namespace tamrek::mitarbeiter
