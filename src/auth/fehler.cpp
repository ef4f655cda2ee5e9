#include "auth/fehler.h"

namespace tamrek_auth {

std::string AuthError::text() const {
  switch (kind_) {
    case AuthErrorKind::Netz:
      return "Anmeldedienst nicht erreichbar: " + cause_;
    case AuthErrorKind::Abgelehnt:
      return "Anmeldung abgelehnt (" + code_ + "): " + cause_;
    case AuthErrorKind::Unlesbar:
      return "Antwort des Anmeldedienstes unlesbar: " + cause_;
    case AuthErrorKind::FremderRueckruf:
      return "Der Rückruf gehört nicht zu dieser Anmeldung und wurde verworfen.";
    case AuthErrorKind::Zeit:
      return "Die Anmeldung wurde nicht innerhalb von " + cause_ + " Sekunden abgeschlossen.";
    case AuthErrorKind::Speicher:
      return "Anmeldespeicher: " + cause_;
    case AuthErrorKind::Mandant:
      return "Aus '" + cause_ +
             "' laesst sich kein Mandant ableiten. Bitte die vollstaendige E-Mail-Adresse angeben.";
    case AuthErrorKind::EinAusgabe:
      return "Ein-/Ausgabe: " + cause_;
  }
  return cause_;
}

bool AuthError::ohne_zustimmung() const {
  return kind_ == AuthErrorKind::Abgelehnt &&
         (code_ == "consent_required" || cause_.contains("AADSTS65001") || cause_.contains("AADSTS90094"));
}

base::Grund AuthError::grund() const {
  using base::Grund;
  if (kind_ == AuthErrorKind::Netz) return Grund::anmeldedienst;
  if (kind_ != AuthErrorKind::Abgelehnt) return grund_;
  return ohne_zustimmung()          ? Grund::zustimmung
         : code_ == "access_denied" ? Grund::abgebrochen
                                    : Grund::abgelehnt;
}

}  // namespace tamrek_auth
