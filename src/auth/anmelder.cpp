#include "auth/anmelder.h"

#include <algorithm>

#include "auth/adressen.h"
#include "base/bytes.h"
#include "base/http.h"
#include "base/json.h"
#include "base/number.h"
#include "base/shortened.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/fehler.h"

namespace tamrek_auth {
namespace {

using base::Json;

// The token comes straight from the platform over TLS, so its signature tells nothing new.
Json angaben_aus_id_token(std::string_view token) {
  const auto teile = base::split(token, '.');
  if (teile.size() < 2) return {};
  const auto nutzlast = base::base64_decode(teile[1], base::Base64::url);
  return nutzlast ? Json::parse(*nutzlast).value_or(Json()) : Json();
}

std::string erste(const Json& angaben, std::initializer_list<const char*> namen) {
  for (const char* name : namen)
    if (const std::string* wert = angaben[name].text(); wert && !base::blank(*wert))
      return std::string(base::trim(*wert));
  return "";
}

int64_t dauer_s(const Json& wert) {
  double sekunden = wert.real().value_or(3600);
  if (const auto zahl = base::parse_number<int64_t>(wert.text_or())) sekunden = static_cast<double>(*zahl);
  return static_cast<int64_t>(std::clamp(sekunden, 0.0, 1e9));
}

AuthError ablehnung(int status, std::string_view body) {
  const auto json = Json::parse(body);
  if (!json || !json->is_object())
    return AuthError::abgelehnt(std::to_string(status), base::shortened(body, 200, "…"));
  const std::string* text = (*json)["error_description"].text();
  return AuthError::abgelehnt((*json)["error"].text_or("unbekannt"),
                              text ? erste_zeile(*text) : base::shortened(body, 200, "…"));
}

}  // namespace

Result<Anmeldung> anmeldung_aus_json(std::string_view body, int64_t now_ms, const Anmeldung* previous) {
  const auto json = Json::parse(body);
  if (!json) return std::unexpected(AuthError::unlesbar(json.error()));
  if (!json->is_object()) return std::unexpected(AuthError::unlesbar("Die Antwort ist kein Objekt."));
  Anmeldung anmeldung;
  anmeldung.zugriff = (*json)["access_token"].text_or();
  if (anmeldung.zugriff.empty()) return std::unexpected(AuthError::unlesbar("Es fehlt das Zugriffszeichen."));

  const Json angaben = angaben_aus_id_token((*json)["id_token"].text_or());
  anmeldung.anmeldename = erste(angaben, {"preferred_username", "upn"});
  anmeldung.konto = erste(angaben, {"email"});
  // A new sign-in name is no new address.
  if (anmeldung.konto.empty()) anmeldung.konto = previous ? previous->konto : anmeldung.anmeldename;
  if (anmeldung.konto.empty())
    return std::unexpected(AuthError::unlesbar("Im Anmeldezeichen steht kein Kontoname."));

  // Without one the sign-in would fail an hour after it was reported as successful.
  if (const std::string* neue = (*json)["refresh_token"].text(); neue && !neue->empty())
    anmeldung.erneuerung = *neue;
  else if (previous)
    anmeldung.erneuerung = previous->erneuerung;
  if (!anmeldung.erneuerung)
    return std::unexpected(AuthError::unlesbar("Der Anmeldedienst hat keine dauerhafte Anmeldung erteilt."));

  anmeldung.ablauf_ms = now_ms + dauer_s((*json)["expires_in"]) * 1000;
  anmeldung.oauth = true;
  return anmeldung;
}

Anmelder::Anmelder(Registrierung registrierung) : Anmelder(std::move(registrierung), {}) {}
Anmelder::Anmelder(Registrierung registrierung, const base::http::Options& options)
    : registrierung_(std::move(registrierung)), client_(std::make_unique<base::http::Client>(options)) {}
Anmelder::Anmelder(Anmelder&&) noexcept = default;
Anmelder::~Anmelder() = default;

Result<Anmeldung> Anmelder::code_einloesen(const std::string& code, const std::string& redirect_uri,
                                           const std::string& verifier, int64_t now_ms) const {
  return anfragen({{"client_id", registrierung_.client_id},
                   {"grant_type", "authorization_code"},
                   {"code", code},
                   {"redirect_uri", redirect_uri},
                   {"code_verifier", verifier},
                   {"scope", bereiche_text(registrierung_)}},
                  now_ms, nullptr);
}

Result<Anmeldung> Anmelder::erneuern(const Anmeldung& previous, int64_t now_ms) const {
  return anfragen({{"client_id", registrierung_.client_id},
                   {"grant_type", "refresh_token"},
                   {"refresh_token", previous.erneuerung.value_or("")},
                   {"scope", bereiche_text(registrierung_)}},
                  now_ms, &previous);
}

Result<Anmeldung> Anmelder::anfragen(const Form& form, int64_t now_ms, const Anmeldung* previous) const {
  base::http::Request anfrage;
  anfrage.method = "POST";
  anfrage.url =
      registrierung_.plattform + "/" + base::url_encode(registrierung_.mandant) + "/oauth2/v2.0/token";
  // An hour lies between two refreshes; on a kept connection that died meanwhile it would stay unclear
  // whether the platform has already replaced the refresh token.
  anfrage.headers = {{"Content-Type", "application/x-www-form-urlencoded"},
                     {"Accept", "application/json"},
                     {"Connection", "close"}};
  anfrage.body = formular(form);
  anfrage.limits.total = std::chrono::seconds(30);
  anfrage.limits.max_body = 1 << 20;
  auto antwort = client_->send(anfrage);
  if (!antwort) {
    const bool zeit = antwort.error().kind == base::http::Error::Kind::timeout;
    return std::unexpected(
        AuthError::netz(zeit ? zeitlimit_text : tamrek_core::netzursache(antwort.error())));
  }
  const std::string body = base::valid_utf8(std::move(antwort->body));
  if (!antwort->ok()) return std::unexpected(ablehnung(antwort->status, body));
  return anmeldung_aus_json(body, now_ms, previous);
}

}  // namespace tamrek_auth
