#include "ews/uebergang.h"

#include <algorithm>
#include <atomic>
#include <map>

#include "base/http.h"
#include "base/result.h"
#include "base/retry_after.h"
#include "base/sperre.h"
#include "base/unicode.h"
#include "core/fehler.h"
#include "core/serveruhr.h"

namespace tamrek_ews {

using std::chrono::milliseconds;

std::string TransportFehler::text() const {
  return (art == Art::Anmeldung ? "Keine gueltige Anmeldung: " : "Der Server ist nicht erreichbar: ") +
         ursache;
}

base::Result<int, TransportFehler> Uebergang::strom(std::string, std::function<bool(std::string_view)>,
                                                    std::stop_token) {
  return std::unexpected(TransportFehler{TransportFehler::Art::Netz, "Dieser Weg kann nicht mitlesen."});
}

namespace {

// Fewer bytes within the time limit count as silence: a server that trickles would hold a call for days.
constexpr uint64_t fortschritt = 64;

constexpr milliseconds verbindungsaufbau{10'000};

// Such a request may go out a second time when the connection breaks.
bool liest_nur(std::string_view xml) {
  constexpr std::string_view davor = "<soap:Body><m:";
  const size_t stelle = xml.find(davor);
  if (stelle == xml.npos) return false;
  xml.remove_prefix(stelle + davor.size());
  return xml.starts_with("Get") || xml.starts_with("Find") || xml.starts_with("Sync");
}

base::http::Options als_vemra(base::http::Options netz) {
  netz.user_agent = "QXV Vemra";
  return netz;
}

}  // namespace

using SignIn = base::http::Request::SignIn;

struct HttpUebergang::Zustand {
  Zustand(std::string url, std::string benutzer, std::string kennwort, Einstellungen e)
      : url(std::move(url)),
        benutzer(std::move(benutzer)),
        kennwort(std::move(kennwort)),
        einstellungen(std::move(e)),
        client(als_vemra(einstellungen.netz)) {}

  std::string url, benutzer, kennwort;
  Einstellungen einstellungen;
  base::http::Client client;
  tamrek_core::Serveruhr uhr;
  std::atomic<SignIn> anmeldeart = SignIn::basic;  // as the server last asked for it
  // Behind a load balancer a subscription lives on one server only, and its cookie leads back there.
  base::Sperre<std::map<std::string, std::string>> kekse;

  std::optional<TransportFehler> hindernis() const {
    const auto adresse = base::http::parse_url(url);
    const bool hier =
        adresse && (adresse->host == "127.0.0.1" || adresse->host == "[::1]" || adresse->host == "localhost");
    if (!adresse || (adresse->scheme != "https" && !(adresse->scheme == "http" && hier)))
      return TransportFehler{TransportFehler::Art::Netz, "Keine https-Adresse: " + url};
    if (kennwort.empty())
      return TransportFehler{TransportFehler::Art::Anmeldung, "Windows-Anmeldung ist hier nicht verfügbar."};
    return std::nullopt;
  }

  base::Result<base::http::Response, TransportFehler> senden(std::string xml, milliseconds stille,
                                                             std::function<bool(std::string_view)> teil,
                                                             const std::stop_token& stop) {
    if (auto grund = hindernis()) return std::unexpected(std::move(*grund));
    base::http::Request anfrage{.method = "POST", .url = url, .body = std::move(xml)};
    anfrage.headers = {{"Content-Type", "text/xml; charset=utf-8"}};
    if (teil) anfrage.headers.emplace_back("Accept-Encoding", "identity");  // packers hold pieces back
    if (std::string alle = keks_zeile(); !alle.empty())
      anfrage.headers.emplace_back("Cookie", std::move(alle));
    // Whoever listens has to know of a gap: nobody tells again what was told in it.
    anfrage.repeatable = !teil && liest_nur(anfrage.body);
    anfrage.limits = {.connect = std::min(einstellungen.stille, verbindungsaufbau),
                      .idle = stille,
                      .idle_bytes = fortschritt};
    anfrage.login = {benutzer, kennwort};
    anfrage.sign_in = anmeldeart;
    anfrage.on_data = std::move(teil);

    auto antwort = client.send(anfrage, stop);
    if (antwort && antwort->status == 401) {
      const auto art = angebotene_art(antwort->headers);
      if (!art) return std::unexpected(art.error());
      if (*art != anfrage.sign_in) {
        anmeldeart = anfrage.sign_in = *art;
        antwort = client.send(anfrage, stop);
      }
      // Without a ticket of the Windows domain this way ends before any password is looked at.
      if (*art == SignIn::negotiate && antwort && antwort->status == 401)
        return std::unexpected(nicht_moeglich("Negotiate"));
    }
    if (!antwort)
      return std::unexpected(TransportFehler{TransportFehler::Art::Netz,
                                             tamrek_core::netzursache(antwort.error()),
                                             tamrek_core::netzgrund(antwort.error())});
    kekse_merken(antwort->headers);
    return std::move(*antwort);
  }

  static TransportFehler nicht_moeglich(const std::string& angebot) {
    return {TransportFehler::Art::Anmeldung,
            "Der Server nimmt hier keine Anmeldung mit Benutzer und Kennwort an; er verlangt „" + angebot +
                "“. Über das Kennwort sagt das nichts.",
            base::Grund::server};
  }

  // How the server wants users to sign in. A server that names no way is taken to mean the usual one.
  static base::Result<SignIn, TransportFehler> angebotene_art(const base::http::Headers& kopfzeilen) {
    constexpr std::pair<std::string_view, SignIn> arten[] = {
        {"Basic", SignIn::basic}, {"NTLM", SignIn::ntlm}, {"Negotiate", SignIn::negotiate}};
    std::vector<std::string> angebote;
    for (const auto& [name, wert] : kopfzeilen)
      if (base::equal_ignoring_ascii_case(name, "WWW-Authenticate"))
        for (const std::string_view teil : base::split(wert, ','))
          angebote.emplace_back(base::trim(teil).substr(0, base::trim(teil).find(' ')));
    for (const auto& [name, art] : arten)
      if (std::ranges::any_of(angebote, [&](const std::string& angebot) {
            return base::equal_ignoring_ascii_case(angebot, name);
          }))
        return art;
    if (angebote.empty()) return SignIn::basic;
    return std::unexpected(nicht_moeglich(angebote.front()));
  }

  std::string keks_zeile() {
    std::string zeile;
    const auto gemerkt = kekse.lock_trotzdem();
    for (const auto& [name, wert] : *gemerkt) zeile += (zeile.empty() ? "" : "; ") + name + "=" + wert;
    return zeile;
  }

  void kekse_merken(const base::http::Headers& kopfzeilen) {
    const auto gemerkt = kekse.lock_trotzdem();
    for (const auto& [name, wert] : kopfzeilen) {
      if (!base::equal_ignoring_ascii_case(name, "Set-Cookie")) continue;
      const std::string_view paar = std::string_view(wert).substr(0, wert.find(';'));
      const size_t gleich = paar.find('=');
      if (gleich == paar.npos || paar.size() > 4096) continue;
      const std::string keks(base::trim(paar.substr(0, gleich)));
      const std::string_view inhalt = base::trim(paar.substr(gleich + 1));
      if (inhalt.empty())
        gemerkt->erase(keks);
      else if (gemerkt->size() < 50 || gemerkt->contains(keks))
        gemerkt->insert_or_assign(keks, inhalt);
    }
  }
};

std::shared_ptr<HttpUebergang> HttpUebergang::neu(std::string url, std::string benutzer, std::string kennwort,
                                                  Einstellungen einstellungen) {
  auto zustand = std::make_unique<Zustand>(std::move(url), std::move(benutzer), std::move(kennwort),
                                           std::move(einstellungen));
  return std::shared_ptr<HttpUebergang>(new HttpUebergang(std::move(zustand)));
}

std::shared_ptr<HttpUebergang> HttpUebergang::neu(std::string url, std::string benutzer,
                                                  std::string kennwort) {
  return neu(std::move(url), std::move(benutzer), std::move(kennwort), {});
}

HttpUebergang::HttpUebergang(std::unique_ptr<Zustand> zustand) : zustand_(std::move(zustand)) {}
HttpUebergang::~HttpUebergang() = default;

base::Result<Antwort, TransportFehler> HttpUebergang::rufen(std::string xml, std::stop_token stop) {
  auto antwort = zustand_->senden(std::move(xml), zustand_->einstellungen.stille, nullptr, stop);
  if (!antwort) return std::unexpected(std::move(antwort).error());
  // Only Exchange knows its time. What stands in its way may have any.
  if (antwort->ok() && !tamrek_core::ist_webseite(antwort->body)) zustand_->uhr.stellen(antwort->date());
  const auto wartezeit = base::http::retry_after(*antwort);
  return Antwort{antwort->status, std::move(antwort->body), wartezeit};
}

std::optional<int64_t> HttpUebergang::serverzeit() const {
  return zustand_->uhr.jetzt();
}

base::Result<int, TransportFehler> HttpUebergang::strom(std::string xml,
                                                        std::function<bool(std::string_view)> teil,
                                                        std::stop_token stop) {
  auto antwort =
      zustand_->senden(std::move(xml), zustand_->einstellungen.strom_stille, std::move(teil), stop);
  if (!antwort) return std::unexpected(std::move(antwort).error());
  return antwort->status;
}

}  // namespace tamrek_ews
