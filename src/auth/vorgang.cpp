#include "auth/vorgang.h"

#include "auth/adressen.h"
#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_auth {
namespace {

std::string rueckruf_adresse(const Registrierung& registrierung, const Rueckrufserver& server) {
  return registrierung.rueckruf_basis + ":" + std::to_string(server.port());
}

}  // namespace

Result<Anmeldevorgang> Anmeldevorgang::starten(const Registrierung& registrierung,
                                               const std::optional<std::string>& login_hint) {
  Anmeldevorgang vorgang(TRY(Rueckrufserver::neu()));
  vorgang.pkce_ = Pkce::neu();
  vorgang.state_ = Pkce::neu().verifier;
  vorgang.redirect_uri_ = rueckruf_adresse(registrierung, vorgang.server_);
  Paare paare = {{"client_id", registrierung.client_id},      {"response_type", "code"},
                 {"redirect_uri", vorgang.redirect_uri_},     {"response_mode", "query"},
                 {"scope", bereiche_text(registrierung)},     {"state", vorgang.state_},
                 {"code_challenge", vorgang.pkce_.challenge}, {"code_challenge_method", "S256"}};
  if (login_hint)
    paare.emplace_back("login_hint", *login_hint);
  else
    paare.emplace_back("prompt", "select_account");
  vorgang.adresse_ = registrierung.plattform + "/" + base::url_encode(registrierung.mandant) +
                     "/oauth2/v2.0/authorize?" + formular(paare);
  return vorgang;
}

Result<std::string> Anmeldevorgang::warten(uint32_t seconds, std::stop_token stop) {
  return server_.warten(state_, seconds, std::move(stop));
}

Result<Anmeldung> Anmeldevorgang::einloesen(const Anmelder& anmelder, const std::string& code,
                                            int64_t now_ms) const {
  return anmelder.code_einloesen(code, redirect_uri_, pkce_.verifier, now_ms);
}

Result<Freigabevorgang> Freigabevorgang::starten(const Registrierung& registrierung,
                                                 const std::string& address) {
  const std::string tenant = TRY(mandant_fuer_freigabe(address));
  Freigabevorgang vorgang(TRY(Rueckrufserver::neu()));
  vorgang.state_ = Pkce::neu().verifier;
  vorgang.adresse_ = freigabe_adresse(registrierung, tenant, rueckruf_adresse(registrierung, vorgang.server_),
                                      vorgang.state_);
  return vorgang;
}

Result<void> Freigabevorgang::warten(uint32_t seconds, std::stop_token stop) {
  TRY(server_.empfangen(state_, seconds, std::move(stop), [](const Paare& abfrage) -> Result<void> {
    const std::string* zustimmung = wert(abfrage, "admin_consent");
    if (!zustimmung || !base::equal_ignoring_ascii_case(*zustimmung, "true"))
      return std::unexpected(AuthError::abgelehnt("access_denied", "Die Freigabe wurde nicht erteilt."));
    return {};
  }));
  return {};
}

}  // namespace tamrek_auth
