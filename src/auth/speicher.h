#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "auth/anmelder.h"
#include "auth/fehler.h"
#include "auth/schluesselbund.h"

namespace tamrek_auth {

inline constexpr const char* schluesselbund_dienst = "QXV Vemra";
inline constexpr const char* eintrag_modell = "tamrek:modell";  // language-model key
inline constexpr const char* eintrag_mcp = "tamrek:mcp:local-token";

// The credential store: refresh tokens, passwords and keys by name, written to the keychain and nowhere else.
// A value is spread over several entries, since keychains limit their length. What it has read once it still
// knows when the keychain is closed later, as some are with the screen: that stops no mailbox, and nobody is
// asked for a password while he writes. Any thread may call; all errors are of the kind Speicher.
class Anmeldespeicher {
public:
  explicit Anmeldespeicher(std::string service = schluesselbund_dienst) : service_(std::move(service)) {}

  Result<std::optional<Anmeldung>> lesen(const std::string& name);
  Result<void> schreiben(const Anmeldung& anmeldung);  // under anmeldung.konto
  Result<void> loeschen(const std::string& name);      // a missing entry is no error
  // Writes only while the entry still holds this refresh token, and tells whether it did: a refresh under way
  // must not bring back an account that the user has removed, nor overwrite a new password.
  Result<bool> austauschen(const Anmeldung& anmeldung, const std::string& alte_erneuerung);

  // Whether it answers without asking the user for the keychain's password.
  bool offen() const { return schluesselbund::offen(service_); }

private:
  Result<std::optional<Anmeldung>> im_schluesselbund(const std::string& name, bool fragt) const;
  Result<std::optional<Anmeldung>> gelesen(const std::string& name);
  Result<void> geschrieben(const Anmeldung& anmeldung);

  std::string service_;
  std::mutex mutex_;
  std::map<std::string, Anmeldung> bekannte_;  // by name, as the keychain had them
};

}  // namespace tamrek_auth
