#include "app/sperrwerk/sperrwerk.h"

#include <array>

#include "app/anbindungen/transport.h"
#include "app/dto/mail.h"
#include "base/result.h"
#include "base/try.h"
#include "core/zeit.h"

namespace tamrek_app::sperrwerk {

using base::Json;

namespace {

constexpr std::string_view wort(Aktion aktion) {
  constexpr std::array worte = {"release", "allow-sender", "report-spam", "block-sender"};
  return worte.at(static_cast<size_t>(aktion));
}

std::string verweigert(const Json& antwort) {
  const std::string grund = antwort["state"].text_or();
  if (grund == "own-domain") return "Die eigene Domain kann nicht blockiert werden. Bitte als Spam melden.";
  if (grund == "no-sender") return "Der Absender lässt sich nicht eindeutig bestimmen.";
  if (grund == "no-org") return "Für diese Nachricht ist keine Organisations-Sperrliste verfügbar.";
  return "Sperrwerk konnte diese Aktion nicht ausführen.";
}

// "2026-03-01T08:00:00.250+00:00"; the fraction only when there is one.
std::optional<std::string> zeitpunkt(int64_t ms) {
  constexpr int64_t jahr_0 = -62'167'219'200'000, jahr_10000 = 253'402'300'800'000;
  if (ms < jahr_0 || ms >= jahr_10000) return std::nullopt;
  const int64_t rest = (ms % 1000 + 1000) % 1000;
  std::string text = tamrek_core::zeit::iso_aus_zeit(ms - rest);
  text.pop_back();
  if (rest) text += "." + std::to_string(1000 + rest).substr(1);
  return text + "+00:00";
}

}  // namespace

Sperrwerk::Sperrwerk(tamrek_auth::Browser browser, base::http::Options http, base::Clock uhr)
    : client_(std::move(http)), anmeldung_(std::move(browser), client_, std::move(uhr)) {}

base::Result<Sperrwerk::Griff> Sperrwerk::sperren() {
  auto sitzung = sitzung_.lock();
  if (!sitzung) return std::unexpected("Verbindung nicht verfügbar.");
  return std::move(*sitzung);
}

// ---- requests

base::Result<Json> Sperrwerk::anfragen(const Verbindung& verbindung, const std::string& weg, bool post,
                                       std::optional<Json> koerper) const {
  const Antwort antwort = senden(client_, {.url = verbindung.server + "api/mailbox/v1/" + weg,
                                           .koerper = std::move(koerper),
                                           .post = post,
                                           .token = verbindung.token,
                                           .hoechstens = 2'000'000});
  if (antwort.status == 0)
    return std::unexpected("Sperrwerk ist nicht erreichbar. Serveradresse und Verbindung prüfen.");
  if (antwort.status == 404)
    return std::unexpected(
        "Die Nachricht ist nicht mehr verfügbar oder die Postfach-API fehlt auf dem Server.");
  if (antwort.status == 401)
    return std::unexpected("Der Postfachschlüssel ist ungültig oder abgelaufen. Bitte neu verbinden.");
  if (!antwort.erfolg() && antwort.status != 422)
    return std::unexpected("Sperrwerk hat die Anfrage abgelehnt (HTTP " + std::to_string(antwort.status) +
                           ").");
  if (antwort.rest == Antwort::Rest::zu_gross)
    return std::unexpected("Die Antwort von Sperrwerk ist zu groß.");
  if (antwort.rest == Antwort::Rest::abgebrochen)
    return std::unexpected("Antwort konnte nicht gelesen werden.");
  const auto json = Json::parse(antwort.koerper);
  if (!json) return std::unexpected("Sperrwerk hat keine gültige API-Antwort geliefert.");
  if (!antwort.erfolg()) return std::unexpected(verweigert(*json));
  return anbindungen::saeubern(*json, verbindung.token);
}

base::Result<Json> Sperrwerk::seite(const Verbindung& verbindung, const std::string& auswahl) const {
  Json seite = TRY(anfragen(verbindung, "quarantine" + auswahl));
  if (!seite.is_object() && !seite.is_null())
    return std::unexpected("Die Postfach-API hat ein unerwartetes Format.");
  seite.set("verbindung", verbindung.nummer);
  seite.set("server", verbindung.server);
  seite.set("confirmation_expires_at", verbindung.bestaetigt_bis);
  return seite;
}

// ---- the connection

base::Result<Json> Sperrwerk::anmelden(std::string_view server) {
  const std::string adresse = TRY(basis(server));
  const Json antwort = TRY(anmeldung_.im_browser(adresse));
  auto sitzung = TRY(sperren());
  sitzung->verbindung = TRY(anmeldung_.uebernehmen(adresse, antwort, sitzung->naechste++));
  return seite(*sitzung->verbindung);
}

base::Result<Json> Sperrwerk::verbinden(std::string_view server, const std::string& schluessel) {
  if (!ist_zugriff(schluessel))
    return std::unexpected("Ein postfachgebundener Sperrwerk-Schlüssel ist erforderlich.");
  const std::string adresse = TRY(basis(server));
  auto sitzung = TRY(sperren());
  const Verbindung neu{.server = adresse, .token = schluessel, .nummer = sitzung->naechste++};
  Json erste = TRY(seite(neu));
  if (!erste["email"].text() || !erste["data"].is_list())
    return std::unexpected("Die Postfach-API hat ein unerwartetes Format.");
  TRY(anmeldung_.trennen());
  sitzung->verbindung = neu;
  return erste;
}

base::Result<void> Sperrwerk::trennen() {
  auto sitzung = TRY(sperren());
  TRY(anmeldung_.trennen());
  sitzung->verbindung.reset();
  return {};
}

base::Result<Verbindung> Sperrwerk::aktuell(Griff& sitzung) const {
  auto& verbindung = sitzung->verbindung;
  const bool gilt = verbindung && (!verbindung->ablauf || anmeldung_.jetzt() + 60 < *verbindung->ablauf);
  if (!gilt) {
    Verbindung neu = TRY(anmeldung_.erneuern(verbindung ? verbindung->nummer : sitzung->naechste));
    if (!verbindung) ++sitzung->naechste;
    verbindung = std::move(neu);
  }
  return *verbindung;
}

// ---- held mail, and mail that came through

base::Result<Json> Sperrwerk::liste(uint64_t nummer) {
  auto sitzung = TRY(sperren());
  const Verbindung verbindung = TRY(aktuell(sitzung));
  if (nummer < 1 || nummer > 100'000) return std::unexpected("Ungültige Seite.");
  return seite(verbindung, "?page=" + std::to_string(nummer));
}

base::Result<Json> Sperrwerk::ausfuehren(Aktion aktion, std::optional<uint64_t> nummer, uint64_t id) {
  auto sitzung = TRY(sperren());
  const Verbindung verbindung = TRY(aktuell(sitzung));
  if (nummer != verbindung.nummer)
    return std::unexpected("Die Verbindung wurde gewechselt. Bitte die Liste aktualisieren.");
  if (id < 1) return std::unexpected("Ungültige Nachrichtenkennung.");
  return anfragen(verbindung, "quarantine/" + std::to_string(id) + "/" + std::string(wort(aktion)), true);
}

base::Result<Json> Sperrwerk::mail_feedback(std::string_view aktion, const std::string& postfach,
                                            const MessageDetailDto& nachricht) {
  if (aktion != wort(Aktion::absender_blockieren) && aktion != wort(Aktion::spam_melden))
    return std::unexpected("Unbekannte Aktion.");
  auto sitzung = TRY(sperren());
  const Verbindung verbindung = TRY(aktuell(sitzung));
  const auto empfangen = zeitpunkt(nachricht.receivedAt);
  if (!empfangen) return std::unexpected("Ungültiges Empfangsdatum.");
  return anfragen(verbindung, "messages/" + std::string(aktion), true,
                  Json::object({{"mailbox", postfach},
                                {"sender", nachricht.fromEmail},
                                {"subject", nachricht.subject},
                                {"received_at", *empfangen}}));
}

}  // namespace tamrek_app::sperrwerk
