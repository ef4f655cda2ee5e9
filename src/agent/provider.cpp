#include "agent/provider.h"

#include <algorithm>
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
  geschaetzt |= mehr.geschaetzt;
  return *this;
}

std::optional<Ausfall> LlmError::ausfall() const {
  if (art_ == Art::Unlesbar) return std::nullopt;
  if (art_ != Art::Abgelehnt) return Ausfall{.dauerhaft = art_ == Art::KeinEndpunkt};
  switch (status_) {
    case 400:
    case 413:
    case 422:
      return std::nullopt;
    case 408:
    case 425:
    case 429:
      return Ausfall{.warten = warten_};
  }
  return Ausfall{.dauerhaft = status_ >= 400 && status_ < 500, .warten = warten_};
}

base::Grund LlmError::grund() const {
  using base::Grund;
  if (grund_ != Grund::sonst || status_ == 0) return grund_;
  switch (status_) {
    case 401:
    case 403:
      return Grund::modell_schluessel;
    case 404:
      return Grund::modell_fehlt;
    case 402:
    case 429:
      return Grund::modell_ueberlastet;
    case 502:
    case 504:
      return Grund::modell_uebergang;
  }
  return status_ >= 500 ? Grund::modell_gestoert : Grund::modell_weigert;
}

std::string LlmError::text() const {
  switch (art_) {
    case Art::Unerreichbar:
      return "Modell nicht erreichbar: " + meldung_;
    case Art::Abgelehnt:
      return "Modell meldet einen Fehler" + (status_ ? " (" + std::to_string(status_) + ")" : "") + ": " +
             meldung_;
    case Art::Unlesbar:
      return "Antwort des Modells unlesbar: " + meldung_;
    case Art::KeinEndpunkt:
      break;
  }
  return "Kein Endpunkt eingerichtet";
}

}  // namespace tamrek_agent
