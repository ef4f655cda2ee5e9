#include "auth/registrierung.h"

#include <cctype>
#include <cstdlib>

#include "auth/adressen.h"
#include "base/bytes.h"
#include "base/unicode.h"

namespace tamrek_auth {
namespace {

std::optional<std::string> umgebung(const char* name) {
  const char* value = std::getenv(name);
  if (!value) return std::nullopt;
  return std::string(base::trim(base::valid_utf8(value)));
}

std::string oder(std::optional<std::string> value, std::string_view vorgabe) {
  return value && !value->empty() ? std::move(*value) : std::string(vorgabe);
}

}  // namespace

Registrierung registrierung_aus_umgebung(std::string plattform) {
  Registrierung r;
  // A variable that is set but blank stays blank: the check of the id then says so instead of using ours.
  r.client_id = umgebung("TAMREK_MS_CLIENT_ID").value_or(TAMREK_MS_CLIENT_ID_VORGABE);
  // The .Shared scopes exist for work accounts only.
  r.mandant = oder(umgebung("TAMREK_MS_MANDANT"), "organizations");
  r.freigabe_ziel = umgebung("TAMREK_MS_FREIGABE_ZIEL");
  if (r.freigabe_ziel && r.freigabe_ziel->empty()) r.freigabe_ziel.reset();
  r.rueckruf_basis = "http://localhost";
  r.plattform = std::move(plattform);
  r.bereiche = {"openid",
                "profile",
                "email",
                "offline_access",
                "Mail.ReadWrite",
                "Mail.ReadWrite.Shared",
                "Mail.Send",
                "Mail.Send.Shared",
                "Calendars.ReadWrite",
                "Calendars.ReadWrite.Shared",
                "Contacts.ReadWrite",
                "Contacts.ReadWrite.Shared",
                "Tasks.ReadWrite",
                "Tasks.ReadWrite.Shared",
                "MailboxSettings.ReadWrite",
                "ShortNotes.ReadWrite"};
  return r;
}

bool ist_anwendungs_id(std::string_view text) {
  if (text.size() != 36) return false;
  for (size_t i = 0; i < text.size(); ++i) {
    const bool strich = i == 8 || i == 13 || i == 18 || i == 23;
    if (strich ? text[i] != '-' : !std::isxdigit(static_cast<unsigned char>(text[i]))) return false;
  }
  return true;
}

Result<std::string> mandant_aus_adresse(std::string_view address) {
  const size_t at = address.rfind('@');
  const std::string mandant =
      at == std::string_view::npos ? "" : base::lower_ascii(base::trim(address.substr(at + 1)));
  const size_t punkt = mandant.find('.', 1);
  // It becomes a path segment of the sign-in address, so nothing but a host name passes.
  const bool gut = !mandant.empty() && punkt != std::string::npos && punkt + 1 < mandant.size() &&
                   mandant.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-.") == std::string::npos;
  if (!gut) return std::unexpected(AuthError::mandant(std::string(address)));
  return mandant;
}

Result<std::string> mandant_fuer_freigabe(std::string_view address) {
  if (base::blank(address)) return "organizations";
  return mandant_aus_adresse(address);
}

bool Registrierung::eingetragen() const {
  return client_id.find_first_not_of("0-") != std::string::npos;
}

std::optional<std::string> Registrierung::freigabe_bei(const AuthError& error,
                                                       const std::optional<std::string>& address) const {
  if (!error.ohne_zustimmung()) return std::nullopt;
  auto tenant = mandant_fuer_freigabe(address.value_or(""));
  if (!tenant) return std::nullopt;
  // An administrator opens it on another computer, where nobody listens: no state, and no port.
  return freigabe_adresse(*this, *tenant, freigabe_ziel.value_or(rueckruf_basis), std::nullopt);
}

std::string bereiche_text(const Registrierung& registrierung) {
  return base::join(registrierung.bereiche, " ");
}

std::string freigabe_adresse(const Registrierung& registrierung, const std::string& tenant,
                             const std::string& ziel, const std::optional<std::string>& state) {
  Paare paare = {{"client_id", registrierung.client_id},
                 {"scope", bereiche_text(registrierung)},
                 {"redirect_uri", ziel}};
  if (state) paare.emplace_back("state", *state);
  return registrierung.plattform + "/" + base::url_encode(tenant) + "/v2.0/adminconsent?" + formular(paare);
}

std::string formular(const Paare& paare) {
  std::string out;
  for (const auto& [name, value] : paare) {
    if (!out.empty()) out += '&';
    out += base::url_encode(name) + "=" + base::url_encode(value);
  }
  return out;
}

}  // namespace tamrek_auth
