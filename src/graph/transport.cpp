#include "graph/transport.h"

#include <algorithm>

#include "base/grund.h"
#include "base/result.h"
#include "base/retry_after.h"
#include "base/shortened.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_graph {

using tamrek_core::Error;
using tamrek_core::Result;

namespace {

Error fehler(const base::http::Error& error) {
  using Kind = base::http::Error::Kind;
  if (error.kind == Kind::cancelled) return Error::abgebrochen();
  if (error.kind == Kind::timeout) return Error::timeout(static_cast<uint64_t>(error.elapsed.count()));
  return Error::network(tamrek_core::netzursache(error), tamrek_core::netzgrund(error));
}

bool gleiche_herkunft(std::string_view eine, std::string_view andere) {
  const auto a = base::http::parse_url(eine), b = base::http::parse_url(andere);
  return a && b && a->origin() == b->origin();
}

// The service has other statuses for what it says nothing about. With this one alone a letter would count as
// sent that the sign-in page of a wireless network has swallowed.
bool sagt_noch_nichts(int status) {
  return status == 200;
}

}  // namespace

std::string Antwort::meldung() const {
  if (const std::string* text = koerper["error"]["message"].text()) return *text;
  return "HTTP " + std::to_string(status);
}

bool hat_namen_ueberall(std::string_view pfad) {
  return std::ranges::none_of(
      base::split(pfad.substr(1, pfad.find('?') - 1), '/'),
      [](std::string_view name) { return name.empty() || name == "." || name == ".."; });
}

Transport::Transport(std::shared_ptr<tamrek_auth::TokenQuelle> token, std::string basis,
                     base::http::Options options)
    : token_(std::move(token)), basis_(std::move(basis)), client_(std::move(options)) {}

Result<Antwort> Transport::anfrage(Anfrage anfrage, std::stop_token stop) const {
  // The token is for the service alone. Where an answer leads elsewhere, it is as with an address that has
  // expired: whoever wants to go on from there begins anew.
  if (anfrage.mit_token && anfrage.ziel.starts_with("http") && !gleiche_herkunft(anfrage.ziel, basis_))
    return Antwort{410, {}};
  if (anfrage.ziel.starts_with('/') && !hat_namen_ueberall(anfrage.ziel)) return Antwort{404, {}};
  base::http::Request request;
  request.method = std::move(anfrage.methode);
  if (anfrage.ziel.starts_with("http"))
    request.url = std::move(anfrage.ziel);
  else if (anfrage.ziel.starts_with("/beta/"))
    request.url = basis_.substr(0, basis_.rfind('/')) + anfrage.ziel;
  else
    request.url = basis_ + anfrage.ziel;
  request.headers = std::move(anfrage.koepfe);
  if (anfrage.mit_token)
    request.headers.emplace_back("Prefer", std::string(bleibende_ids) + (anfrage.wunsch.empty() ? "" : ", ") +
                                               std::string(anfrage.wunsch));
  request.body = std::move(anfrage.koerper);
  request.repeatable = anfrage.liest_nur;
  request.limits.idle = std::chrono::seconds(120);  // large mails may take long, a dead line may not
  request.limits.idle_bytes = 64;                   // a trickle is no progress
  // A redirected change would become a mere GET, and its success would not mean that anything was changed.
  request.max_redirects = request.method == "GET" ? 10 : 0;
  int status = 0;
  request.on_headers = [&](int gemeldet, const base::http::Headers&) { status = gemeldet; };

  std::string token;
  const auto senden = [&]() -> Result<base::Result<base::http::Response, base::http::Error>> {
    status = 0;
    if (anfrage.mit_token) {
      auto neuer = token_->token();
      if (!neuer) {
        const auto& [text, grund] = neuer.error();
        // Without a network there is no new token either. That goes by; the user has nothing to see to.
        return std::unexpected(grund == base::Grund::anmeldedienst ? Error::network(text, grund)
                                                                   : Error::auth(text, grund));
      }
      if (!token.empty()) request.headers.pop_back();
      token = std::move(*neuer);
      request.headers.emplace_back("Authorization", "Bearer " + token);
    }
    return client_.send(request, stop);
  };
  auto antwort = TRY(senden());
  if (status == 401 && anfrage.mit_token) {
    token_->abgelehnt(token);
    if (token_->token().value_or(token) != token) antwort = TRY(senden());
  }
  if (!antwort) {
    // The service has acted once its status is here. A change whose answer breaks off after that must not be
    // tried again; what was to be read, however, is missing.
    if (request.method != "GET" && status != 0 && !sagt_noch_nichts(status)) return Antwort{status, {}};
    return std::unexpected(fehler(antwort.error()));
  }
  if (antwort->ok() && !tamrek_core::ist_webseite(antwort->body)) uhr_.stellen(antwort->date());
  const std::optional<uint64_t> wartezeit = base::http::retry_after(*antwort);
  const auto nur_status = [&] { return Antwort{antwort->status, {}, wartezeit}; };
  const auto fremd = [&](const std::string& was) {
    return std::unexpected(Error::fremd("Statt des Dienstes antwortet jemand anderes (HTTP " +
                                        std::to_string(antwort->status) + "): " + was));
  };
  if (antwort->status / 100 == 3 || antwort->status == 407) return fremd("eine Weiterleitung oder ein Proxy");
  if (anfrage.roh && antwort->ok()) {
    if (tamrek_core::ist_webseite(antwort->body))
      return fremd(base::shortened(base::valid_utf8(antwort->body), 200));
    return Antwort{
        .status = antwort->status, .koerper = {}, .wartezeit = {}, .datei = std::move(antwort->body)};
  }
  const std::string text = base::valid_utf8(std::move(antwort->body));
  if (base::blank(text) && sagt_noch_nichts(antwort->status)) return fremd("eine leere Seite");
  if (base::blank(text)) return nur_status();
  auto json = base::Json::parse(text);
  if (!json) {
    // These codes say enough, whether the service or a proxy sends them.
    constexpr int klare[] = {401, 413, 429, 502, 503, 504};
    if (std::ranges::find(klare, antwort->status) != std::end(klare)) return nur_status();
    return fremd(base::shortened(text, 200));
  }
  return Antwort{antwort->status, std::move(*json), wartezeit};
}

}  // namespace tamrek_graph
