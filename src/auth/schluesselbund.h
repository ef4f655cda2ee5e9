#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/grund.h"
#include "base/result.h"

// The operating system's keychain (Secret Service). Calls block, may come from any thread, and may make the
// system ask the user to unlock it. Values are UTF-8 without U+0000.
namespace tamrek_auth::schluesselbund {

template <class T, class E = base::Klage>
using Result = base::Result<T, E>;

class Eintrag {
public:
  Result<void> setzen(const std::string& text) const;  // replaces what was there
  // None: no such entry. Without `fragt` it fails while the keychain is closed, and the user isn't asked.
  Result<std::optional<std::string>> lesen(bool fragt = true) const;
  Result<bool> loeschen() const;  // whether there was an entry

private:
  friend Result<Eintrag> eintrag(std::string service, std::string account);
  Eintrag(std::string service, std::string account)
      : service_(std::move(service)), account_(std::move(account)) {}
  std::string service_, account_;
};

// Fails when there is no keychain.
Result<Eintrag> eintrag(std::string service, std::string account);

// The user wants something for which it may be needed: he is asked for its password even if he has just left
// that question unanswered.
void wieder_fragen();

// Whether the service's entries can be read without asking the user for the keychain's password. Never asks
// him.
bool offen(const std::string& service);

// Cuts a text into pieces that every keychain takes, never through a character. There is at least one.
std::vector<std::string> stuecke(std::string_view text);

}  // namespace tamrek_auth::schluesselbund
