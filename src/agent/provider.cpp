#include "agent/provider.h"

#include <algorithm>
#include <limits>

#include "base/shortened.h"
#include "base/unicode.h"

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

namespace {

const char* bedeutung(int status) {
  switch (status) {
    case 401:
    case 403:
      return "Der KI-Dienst nimmt den Schlüssel nicht an. Trag den richtigen unter Einstellungen → KI ein.";
    case 402:
      return "Das Guthaben beim KI-Dienst ist aufgebraucht. Lade es dort auf, oder wähle unter Einstellungen "
             "→ KI einen anderen Dienst.";
    case 404:
      return "Der KI-Dienst kennt dieses Modell nicht. Prüfe Adresse und Modell unter Einstellungen → KI.";
    case 429:
      return "Der KI-Dienst nimmt gerade keine Anfragen mehr an. Versuch es in ein paar Minuten noch einmal.";
  }
  return status >= 500 ? "Der KI-Dienst ist gestört. Versuch es später noch einmal."
                       : "Der KI-Dienst lehnt die Anfrage ab.";
}

}  // namespace

std::string LlmError::erklaert() const {
  if (art_ != Art::Abgelehnt || gedeutet_) return text();
  const std::string worte = base::collapse_space(meldung_);
  return bedeutung(status_) + (worte.empty() ? "" : " (Er meldet: „" + base::shortened(worte, 200) + "“)");
}

}  // namespace tamrek_agent
