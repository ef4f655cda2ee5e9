#include "core/fehler.h"

#include <chrono>

#include "base/grund.h"
#include "base/http.h"
#include "base/leistung.h"
#include "base/unicode.h"
#include "core/ungesagt.h"

namespace tamrek_core {

constexpr std::string_view serie_im_weg = "ErrorOccurrenceCrossingBoundary", ohne_gaeste = "ungesagt";
constexpr uint16_t getan = 200;

Error niemand_eingeladen(const Error& warum) {
  return Error::server(
      400, "Niemand ist eingeladen, deshalb steht auch der Termin nicht im Kalender. " + warum.klartext(),
      ohne_gaeste);
}
Error nur_geaendert(const std::string& titel, const Error& warum) {
  return Error::server(
      getan, "„" + titel + "“ ist geändert, aber die Teilnehmer wissen nichts davon. " + warum.klartext(),
      ohne_gaeste);
}
Error nur_geloescht(const std::string& titel, const Error& warum) {
  return Error::server(getan,
                       "„" + titel +
                           "“ ist gelöscht, aber die Teilnehmer wissen nichts davon und bekommen "
                           "keine Absage mehr. " +
                           warum.klartext(),
                       ohne_gaeste);
}
bool ist_nur_ungesagt(const Error& error) {
  return error.status() == getan;
}

std::string Error::text() const {
  const std::string number = std::to_string(number_);
  switch (kind_) {
    case ErrorKind::Network:
      return "Netzwerkfehler: " + message_;
    case ErrorKind::Timeout:
      return "Zeitüberschreitung nach " + number + " ms";
    case ErrorKind::Server:
      if (code_ == ohne_gaeste) return message_;
      if (code_ == serie_im_weg || ueberholt()) return klartext();  // nothing has failed, it just doesn't go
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

namespace {

constexpr std::string_view zu_gross =
    "Die Nachricht ist größer, als der Server erlaubt. Verteil die Anhänge auf mehrere Nachrichten.";
constexpr std::string_view kein_recht = "Der Server erlaubt das nicht. Vielleicht fehlt dir ein Recht.";

constexpr std::pair<std::string_view, std::string_view> klartexte[] = {
    {"ErrorSubmissionQuotaExceeded",
     "Von diesem Postfach ging heute schon so viel Post hinaus, wie es darf."},
    {"ErrorMessageSizeExceeded", zu_gross},
    {"ErrorSendAsDenied", "Von dieser Adresse darfst du nicht senden."},
    {"ErrorInvalidRecipients", "Der Server nimmt eine der Empfängeradressen nicht an."},
    {"ErrorMessageSubmissionBlocked", "Der Server hat dieses Postfach für das Senden gesperrt."},
    {"ErrorAccessDenied", kein_recht},
    {"ErrorToFolderNotFound", "Den Zielordner gibt es nicht mehr."},
    {serie_im_weg,
     "Ein Termin einer Serie kann nicht am selben Tag liegen wie ein anderer und nicht an ihm vorbei."},
};

}  // namespace

std::string Error::klartext() const {
  if (ueberholt()) return "Jemand anders ändert das gerade auch. Versuch es gleich noch einmal.";
  for (const auto& [code, satz] : klartexte)
    if (code_ == code) return std::string(satz);
  if (ausgeschoepft())
    return "Dein Postfach ist voll. Lösch, was du nicht mehr brauchst, und leere den Papierkorb.";
  switch (kind_) {
    case ErrorKind::Server:
      if (status() == 413) return std::string(zu_gross);
      if (status() == 403) return std::string(kein_recht);
      return status() > 499 ? "Der Server hat gerade eine Störung." : "Der Server hat das abgelehnt.";
    case ErrorKind::NotFound:
      return "Der Server findet nicht, worum es geht.";
    case ErrorKind::Protocol:
      return "Der Server hat unverständlich geantwortet.";
    case ErrorKind::Network:
    case ErrorKind::Timeout:
    case ErrorKind::RateLimited:
      return "Der Server ist gerade nicht zu erreichen.";
    case ErrorKind::Auth:
      return "Der Server verlangt eine neue Anmeldung.";
    case ErrorKind::Unsupported:
    case ErrorKind::Other:
      break;
  }
  return message_;
}

bool Error::ausgeschoepft() const {
  return status() == 507 || code_.contains("QuotaExceeded");
}

bool Error::ueberholt() const {
  return status() == 412 || code_ == "ErrorIrresolvableConflict" || code_ == "ErrorStaleObject" ||
         code_.starts_with("ErrorChangeKeyRequired");
}

bool Error::retry() const {
  return kind_ == ErrorKind::Network || kind_ == ErrorKind::Timeout || kind_ == ErrorKind::RateLimited ||
         (kind_ == ErrorKind::Protocol && number_) || status() > 499;
}

bool ist_webseite(std::string_view text) {
  if (text.starts_with("\xef\xbb\xbf")) text.remove_prefix(3);
  text = base::trim(text);
  const auto beginnt = [&](std::string_view anfang) {
    return base::equal_ignoring_ascii_case(text.substr(0, anfang.size()), anfang);
  };
  return beginnt("<!doctype html") || beginnt("<html") || beginnt("<!--") || beginnt("<head");
}

std::string netzursache(const base::http::Error& fehler) {
  using Kind = base::http::Error::Kind;
  switch (fehler.kind) {
    case Kind::cancelled:
      return "Der Vorgang wurde abgebrochen.";
    case Kind::timeout:
      return "Der Server hat innerhalb von " +
             std::to_string(std::chrono::ceil<std::chrono::seconds>(fehler.elapsed).count()) +
             " Sekunden nicht geantwortet.";
    case Kind::too_large:
      return "Die Antwort ist größer als erlaubt.";
    case Kind::files:
      return "Gerade sind zu viele Dateien und Verbindungen offen.";
    default:
      break;
  }
  tamrek::leistung::schreiben("netz", 0, fehler.text);
  switch (fehler.kind) {
    case Kind::url:
      return "Die Adresse ist ungültig.";
    case Kind::redirects:
      return "Der Server verweist immer weiter an andere Adressen.";
    case Kind::resolve:
      return "Der Servername ist unbekannt.";
    case Kind::connect:
      return "Es kommt keine Verbindung zustande.";
    case Kind::tls:
      return "Die Verbindung ist nicht vertrauenswürdig.";
    default:
      return "Die Verbindung ist abgebrochen.";
  }
}

base::Grund netzgrund(const base::http::Error& fehler) {
  using Kind = base::http::Error::Kind;
  switch (fehler.kind) {
    case Kind::resolve:
      return base::Grund::unbekannt;
    case Kind::connect:
    case Kind::files:
    case Kind::url:
      return base::Grund::unverbunden;
    case Kind::tls:
      return base::Grund::unsicher;
    default:
      return base::Grund::unerreichbar;
  }
}

base::Grund Error::grund() const {
  using base::Grund;
  switch (kind_) {
    case ErrorKind::Network:
      return number_ ? static_cast<Grund>(number_) : Grund::unerreichbar;
    case ErrorKind::Timeout:
      return Grund::unerreichbar;
    case ErrorKind::Auth:
      return number_ ? static_cast<Grund>(number_) : Grund::anmeldung;
    case ErrorKind::NotFound:
      return Grund::weg;
    case ErrorKind::RateLimited:
      return Grund::ueberlastet;
    case ErrorKind::Protocol:
      return number_ ? Grund::fremd : Grund::unverstanden;
    case ErrorKind::Server:
      if (ueberholt()) return Grund::veraltet;
      if (ausgeschoepft()) return code_ == "ErrorSubmissionQuotaExceeded" ? Grund::server : Grund::voll;
      return number_ == 403   ? Grund::verboten
             : number_ == 404 ? Grund::weg
             : number_ == 503 ? Grund::ueberlastet
             : number_ >= 500 ? Grund::gestoert
                              : Grund::server;
    default:
      return Grund::sonst;
  }
}

bool Error::nie_angekommen() const {
  using enum base::Grund;
  return kind_ == ErrorKind::Network &&
         (grund() == unbekannt || grund() == unverbunden || grund() == unsicher || grund() == anmeldedienst);
}

bool Error::unbeantwortet() const {
  return kind_ == ErrorKind::Network || kind_ == ErrorKind::Timeout || kind_ == ErrorKind::RateLimited ||
         kind_ == ErrorKind::Auth || (kind_ == ErrorKind::Protocol && number_) || status() == 502 ||
         status() == 503 || status() == 504;
}

std::chrono::seconds Error::wartezeit() const {
  return std::chrono::seconds(kind_ == ErrorKind::RateLimited ? number_ : 0);
}

}  // namespace tamrek_core
