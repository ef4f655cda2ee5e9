#include "core/fehler.h"

namespace tamrek_core {

std::string Error::text() const {
  const std::string number = std::to_string(number_);
  switch (kind_) {
    case ErrorKind::Network:
      return "Netzwerkfehler: " + message_;
    case ErrorKind::Timeout:
      return "Zeitüberschreitung nach " + number + " ms";
    case ErrorKind::Server:
      return "Der Server meldet einen Fehler (" + number + "): " + message_;
    case ErrorKind::RateLimited:
      return "Zu viele Anfragen, frühestens in " + number + " s erneut";
    case ErrorKind::Auth:
      return "Anmeldung erforderlich: " + message_;
    case ErrorKind::NotFound:
      return "Nicht gefunden: " + message_;
    case ErrorKind::Protocol:
      return "Unerwartete Antwort des Anbieters: " + message_;
    case ErrorKind::Unsupported:
      return "Nicht unterstützt: " + message_;
    case ErrorKind::Other:
      break;
  }
  return message_;
}

bool Error::retry() const {
  return kind_ == ErrorKind::Network || kind_ == ErrorKind::Timeout || kind_ == ErrorKind::RateLimited ||
         status() > 499;
}

}  // namespace tamrek_core
