#include "ews/uebergang.h"

#include <algorithm>
#include <map>

#include "base/http.h"
#include "base/sperre.h"
#include "base/unicode.h"
#include "core/fehler.h"

namespace tamrek_ews {

using std::chrono::milliseconds;

std::string TransportFehler::text() const {
  return (art == Art::Anmeldung ? "Keine gueltige Anmeldung: " : "Der Server ist nicht erreichbar: ") +
         ursache;
}

std::expected<int, TransportFehler> Uebergang::strom(std::string, std::function<bool(std::string_view)>,
                                                     std::stop_token) {
  return std::unexpected(TransportFehler{TransportFehler::Art::Netz, "Dieser Weg kann nicht mitlesen."});
}

namespace {

// Fewer bytes within the time limit count as silence: a server that trickles would hold a call for days.
constexpr uint64_t fortschritt = 64;

}  // namespace

struct HttpUebergang::Zustand {
  Zustand(std::string url, std::string benutzer, std::string kennwort, Einstellungen e)
      : url(std::move(url)),
        benutzer(std::move(benutzer)),
        kennwort(std::move(kennwort)),
        einstellungen(std::move(e)),
        client({.user_agent = "QXV Vemra", .ca_files = einstellungen.ca_files}) {}

  std::string url, benutzer, kennwort;
  Einstellungen einstellungen;
  base::http::Client client;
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

  std::expected<base::http::Response, TransportFehler> senden(std::string xml, milliseconds stille,
                                                              std::function<bool(std::string_view)> teil,
                                                              const std::stop_token& stop) {
    if (auto grund = hindernis()) return std::unexpected(std::move(*grund));
    base::http::Request anfrage{.method = "POST", .url = url, .body = std::move(xml)};
    anfrage.headers = {{"Content-Type", "text/xml; charset=utf-8"}};
    if (teil) anfrage.headers.emplace_back("Accept-Encoding", "identity");  // packers hold pieces back
    if (std::string alle = keks_zeile(); !alle.empty())
      anfrage.headers.emplace_back("Cookie", std::move(alle));
    anfrage.limits = {.connect = einstellungen.stille, .idle = stille, .idle_bytes = fortschritt};
    anfrage.basic_auth = {benutzer, kennwort};
    anfrage.on_data = std::move(teil);

    auto antwort = client.send(anfrage, stop);
    if (!antwort)
      return std::unexpected(
          TransportFehler{TransportFehler::Art::Netz, tamrek_core::netzursache(antwort.error())});
    kekse_merken(antwort->headers);
    return std::move(*antwort);
  }

  std::string keks_zeile() {
    std::string zeile;
    for (const auto& [name, wert] : *kekse.lock_trotzdem())
      zeile += (zeile.empty() ? "" : "; ") + name + "=" + wert;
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

std::expected<Antwort, TransportFehler> HttpUebergang::rufen(std::string xml, std::stop_token stop) {
  auto antwort = zustand_->senden(std::move(xml), zustand_->einstellungen.stille, nullptr, stop);
  if (!antwort) return std::unexpected(std::move(antwort).error());
  return Antwort{antwort->status, std::move(antwort->body)};
}

std::expected<int, TransportFehler> HttpUebergang::strom(std::string xml,
                                                         std::function<bool(std::string_view)> teil,
                                                         std::stop_token stop) {
  auto antwort =
      zustand_->senden(std::move(xml), zustand_->einstellungen.strom_stille, std::move(teil), stop);
  if (!antwort) return std::unexpected(std::move(antwort).error());
  return antwort->status;
}

}  // namespace tamrek_ews
