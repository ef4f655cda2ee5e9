#include "agent/provider.h"

#include <algorithm>
#include <array>
#include <limits>

namespace tamrek_agent {

namespace {
uint32_t zusammen(uint32_t a, uint32_t b) {
  return static_cast<uint32_t>(std::min<uint64_t>(uint64_t{a} + b, std::numeric_limits<uint32_t>::max()));
}
}  // namespace

uint32_t Verbrauch::summe() const {
  return zusammen(eingabe_token, ausgabe_token);
}
Verbrauch& Verbrauch::operator+=(const Verbrauch& mehr) {
  eingabe_token = zusammen(eingabe_token, mehr.eingabe_token);
  ausgabe_token = zusammen(ausgabe_token, mehr.ausgabe_token);
  return *this;
}

bool LlmError::am_endpunkt() const {
  if (art_ != Art::Abgelehnt) return art_ == Art::Unerreichbar || art_ == Art::KeinEndpunkt;
  constexpr std::array liegen_an_der_frage = {400, 413, 422};
  return std::ranges::find(liegen_an_der_frage, status_) == liegen_an_der_frage.end();
}

std::string LlmError::text() const {
  switch (art_) {
    case Art::Unerreichbar:
      return "Modell nicht erreichbar: " + meldung_;
    case Art::Abgelehnt:
      return "Modell meldet einen Fehler (" + std::to_string(status_) + "): " + meldung_;
    case Art::Unlesbar:
      return "Antwort des Modells unlesbar: " + meldung_;
    case Art::KeinEndpunkt:
      break;
  }
  return "Kein Endpunkt eingerichtet";
}

}  // namespace tamrek_agent
