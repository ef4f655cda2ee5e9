#pragma once

#include <vector>

#include "core/modell.h"
#include "ews/xml.h"

// What several kinds of items hold in the same form.
namespace tamrek_ews {

inline tamrek_core::Address adresse(const xml::Element& mailbox) {
  tamrek_core::Address adresse{.email = std::string(mailbox.kind("EmailAddress").text()), .name = {}};
  if (const std::string_view name = mailbox.kind("Name").text(); !name.empty())
    adresse.name = std::string(name);
  return adresse;
}

// Those with an address.
inline std::vector<tamrek_core::Address> adressen(const std::vector<const xml::Element*>& postfaecher) {
  std::vector<tamrek_core::Address> alle;
  for (const xml::Element* postfach : postfaecher)
    if (!postfach->kind("EmailAddress").text().empty()) alle.push_back(adresse(*postfach));
  return alle;
}

inline void teilnehmer(const xml::Element& liste, std::vector<tamrek_core::Address>& alle) {
  std::vector<const xml::Element*> postfaecher;
  for (const xml::Element* person : liste.kinder("Attendee")) postfaecher.push_back(&person->kind("Mailbox"));
  for (tamrek_core::Address& eine : adressen(postfaecher)) alle.push_back(std::move(eine));
}

// What MyResponseType says.
inline tamrek_core::Zusage zusage(std::string_view antwort) {
  using enum tamrek_core::Zusage;
  if (antwort == "Accept") return zugesagt;
  if (antwort == "Tentative") return vorbehalt;
  if (antwort == "Decline") return abgesagt;
  if (antwort == "Organizer") return organisator;
  return offen;
}

}  // namespace tamrek_ews
