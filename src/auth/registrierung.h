#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "auth/fehler.h"

namespace tamrek_auth {

// How this program is known to the identity platform.
struct Registrierung {
  std::string client_id;                     // application id, trimmed
  std::vector<std::string> bereiche;         // scopes
  std::string rueckruf_basis;                // "http://localhost"
  std::string mandant;                       // tenant in the sign-in addresses
  std::optional<std::string> freigabe_ziel;  // where an administrator lands after consenting by link
  std::string plattform;                     // base address of the identity platform, no final slash

  // Whether anybody has registered the program there: an id of zeros stands for none.
  bool eingetragen() const;

  // The link by which an administrator can lift this error, when consent is what is missing.
  std::optional<std::string> freigabe_bei(const AuthError& error,
                                          const std::optional<std::string>& address) const;
};

// From TAMREK_MS_CLIENT_ID, TAMREK_MS_MANDANT and TAMREK_MS_FREIGABE_ZIEL. The platform is an argument and no
// variable, so that no other program can redirect sign-ins.
Registrierung registrierung_aus_umgebung(std::string plattform = "https://login.microsoftonline.com");

bool ist_anwendungs_id(std::string_view text);                      // 8-4-4-4-12 hexadecimal digits
Result<std::string> mandant_aus_adresse(std::string_view address);  // its domain
// The same; without an address the one that the administrator signs in to.
Result<std::string> mandant_fuer_freigabe(std::string_view address);

}  // namespace tamrek_auth
