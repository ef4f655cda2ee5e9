#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// Server addresses as people type them, and the mailboxes that a server offers by itself.
namespace tamrek_ews {

// The https address of the EWS endpoint, or a German sentence saying what is wrong with the text.
base::Result<std::string> adresse_normalisieren(std::string_view text);
// The same for a stored https address; nothing but the host is taken over.
base::Result<std::string> endpunkt_vom_wirt(std::string_view adresse);

struct Entdeckt {
  std::string adresse;  // lower case
  std::string name;
  bool operator==(const Entdeckt&) const = default;
};

// The mailboxes delegated to the user, from an autodiscover answer; none when it is unreadable.
std::vector<Entdeckt> alternative_postfaecher(std::string_view koerper);

}  // namespace tamrek_ews
