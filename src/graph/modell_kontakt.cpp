#include <algorithm>

#include "base/unicode.h"
#include "graph/modell.h"

// The service keeps three kinds of phone numbers and three addresses, the program one list and one address.
// The extras remember where each came from, so that saving a contact puts everything back in its place.
namespace tamrek_graph {

namespace {

constexpr const char* rufnummern_geschaeftlich = "graph.rufnummern.geschaeftlich";
constexpr const char* rufnummer_mobil = "graph.rufnummer.mobil";
constexpr const char* rufnummern_privat = "graph.rufnummern.privat";
constexpr const char* anzeigename_behelf = "graph.anzeigename.behelf";
constexpr const char* anschrift_fach = "graph.anschrift.fach";

// In the order of Anschriftsart.
constexpr const char* faecher[] = {"businessAddress", "homeAddress", "otherAddress"};

constexpr std::pair<const char*, std::string Anschrift::*> anschriftsfelder[] = {
    {"street", &Anschrift::strasse}, {"postalCode", &Anschrift::plz},       {"city", &Anschrift::ort},
    {"state", &Anschrift::region},   {"countryOrRegion", &Anschrift::land},
};

const std::string* nicht_leer(const Json& json) {
  const std::string* text = json.text();
  return text && !base::blank(*text) ? text : nullptr;
}

bool enthaelt(const auto& liste, const std::string& wert) {
  return std::ranges::find(liste, wert) != std::end(liste);
}

std::vector<std::string> nummernliste(const Json& liste) {
  std::vector<std::string> nummern;
  if (liste.is_list())
    for (size_t i = 0; i < liste.size(); ++i)
      if (const std::string* nummer = nicht_leer(liste.at(i))) nummern.push_back(*nummer);
  return nummern;
}

void rufnummern_lesen(const Json& json, Contact& kontakt) {
  std::vector<std::string> arten;
  const auto aufnehmen = [&](const std::vector<std::string>& nummern, const char* herkunft, const char* art) {
    if (nummern.empty()) return;
    kontakt.extensions[herkunft] = base::join(nummern, ";");
    for (const std::string& nummer : nummern) {
      if (enthaelt(kontakt.phones, nummer)) continue;
      kontakt.phones.push_back(nummer);
      arten.emplace_back(art);
    }
  };
  aufnehmen(nummernliste(json["businessPhones"]), rufnummern_geschaeftlich, "geschaeftlich");
  if (const std::string* mobil = nicht_leer(json["mobilePhone"]))
    aufnehmen({*mobil}, rufnummer_mobil, "mobil");
  aufnehmen(nummernliste(json["homePhones"]), rufnummern_privat, "privat");
  kontakt.set_nummernarten(arten);
}

// Numbers without a remembered place take the first free one of another kind.
void rufnummern_verteilen(const Contact& kontakt, Json& json) {
  const auto gemerkt = [&](const char* key) {
    const auto eintrag = kontakt.extensions.find(key);
    return eintrag == kontakt.extensions.end() ? std::vector<std::string_view>()
                                               : base::split(eintrag->second, ';');
  };
  const auto privat = gemerkt(rufnummern_privat), geschaeftlich = gemerkt(rufnummern_geschaeftlich),
             mobil = gemerkt(rufnummer_mobil);
  std::vector<std::string> im_buero, unterwegs, zuhause, neue;
  struct Fach {
    std::string_view art;
    const std::vector<std::string_view>& liste;
    std::vector<std::string>& nummern;
  };
  const Fach orte[] = {
      {"geschaeftlich", geschaeftlich, im_buero}, {"mobil", mobil, unterwegs}, {"privat", privat, zuhause}};
  const std::vector<std::string> arten = kontakt.nummernarten();
  for (size_t i = 0; i < kontakt.phones.size(); ++i) {
    const std::string& nummer = kontakt.phones[i];
    const auto* gewaehlt = std::ranges::find(orte, arten[i], &Fach::art);
    // Who says that it is of another kind now means only that one.
    if (gewaehlt != std::end(orte) && !enthaelt(gewaehlt->liste, nummer)) {
      // There is room for one mobile number: the one that the user has just entered.
      auto& dort = gewaehlt->nummern;
      dort.insert(&dort == &unterwegs ? dort.begin() : dort.end(), nummer);
      continue;
    }
    bool bekannt = false;
    for (const Fach& ort : orte) {
      if (!enthaelt(ort.liste, nummer)) continue;
      ort.nummern.push_back(nummer);
      bekannt = true;
    }
    if (!bekannt) neue.push_back(nummer);
  }
  for (; unterwegs.size() > 1; unterwegs.pop_back())
    (zuhause.size() < 2 ? zuhause : neue).push_back(std::move(unterwegs.back()));
  for (std::string& nummer : neue)
    (im_buero.empty()       ? im_buero
     : unterwegs.empty()    ? unterwegs
     : zuhause.empty()      ? zuhause
     : im_buero.size() == 1 ? im_buero
                            : zuhause)
        .push_back(std::move(nummer));
  json.set("businessPhones", im_buero);
  json.set("mobilePhone", unterwegs.empty() ? Json() : Json(unterwegs.front()));
  json.set("homePhones", zuhause);
}

// An address goes away by emptying its parts.
void anschrift_setzen(const char* fach, const Anschrift& anschrift, Json& json) {
  Json teile = Json::object();
  for (const auto& [key, feld] : anschriftsfelder) teile.set(key, base::trim(anschrift.*feld));
  json.set(fach, std::move(teile));
}
void anschrift_schreiben(const Contact& kontakt, Json& json) {
  const auto fach = kontakt.extensions.find(anschrift_fach);
  if (fach != kontakt.extensions.end())
    for (const char* jedes : faecher)
      if (fach->second == jedes) anschrift_setzen(jedes, {}, json);
  if (kontakt.address && !kontakt.address->ist_leer())
    anschrift_setzen(faecher[static_cast<size_t>(kontakt.address->art)], *kontakt.address, json);
}

// Addresses that were there keep the name that stands with them.
Json adressen_schreiben(const Contact& kontakt, const std::string& name, const Json& bisher) {
  const Json& alte = bisher["emailAddresses"];
  Json adressen = Json::list();
  for (const std::string& email : kontakt.emails) {
    Json adresse = Json::object({{"address", email}});
    if (!name.empty()) adresse.set("name", name);
    for (size_t i = 0; alte.is_list() && i < alte.size(); ++i)
      if (alte.at(i)["address"].text_or() == email) adresse = alte.at(i);
    adressen.push_back(std::move(adresse));
  }
  return adressen;
}

}  // namespace

Anschriften anschriften_aus_json(const Json& json) {
  Anschriften alle;
  for (size_t i = 0; i < alle.size(); ++i) {
    alle[i].art = static_cast<Anschriftsart>(i);
    for (const auto& [key, feld] : anschriftsfelder)
      alle[i].*feld = base::trim(json[faecher[i]][key].text_or());
  }
  return alle;
}

void anschriften_schreiben(const Anschriften& neue, const Anschriften& bisher, Json& json) {
  for (size_t i = 0; i < neue.size(); ++i)
    if (neue[i] != bisher[i]) anschrift_setzen(faecher[i], neue[i], json);
}

std::optional<Contact> kontakt_aus_json(const Json& json, const AccountId& account,
                                        const CollectionId& folder) {
  const std::string* id = json["id"].text();
  if (!id) return std::nullopt;

  Contact kontakt;
  kontakt.id = *id;
  kontakt.account = account;
  kontakt.collection = folder;
  if (const Json& adressen = json["emailAddresses"]; adressen.is_list())
    for (size_t i = 0; i < adressen.size(); ++i)
      if (const std::string* email = nicht_leer(adressen.at(i)["address"])) kontakt.emails.push_back(*email);
  rufnummern_lesen(json, kontakt);
  kontakt.address = gezeigte(anschriften_aus_json(json));
  if (kontakt.address)
    kontakt.extensions[anschrift_fach] = faecher[static_cast<size_t>(kontakt.address->art)];
  if (const std::string* firma = nicht_leer(json["companyName"])) kontakt.organization = *firma;

  if (const std::string* name = nicht_leer(json["displayName"])) {
    kontakt.display_name = *name;
    return kontakt;
  }
  std::vector<std::string> namen;
  for (const char* key : {"givenName", "surname"})
    if (const std::string* name = nicht_leer(json[key])) namen.push_back(*name);
  kontakt.display_name = base::join(namen, " ");
  if (namen.empty() && !kontakt.emails.empty()) kontakt.display_name = kontakt.emails.front();
  if (!kontakt.display_name.empty()) kontakt.extensions[anzeigename_behelf] = kontakt.display_name;
  return kontakt;
}

Json kontakt_nach_json(const Contact& contact, const Contact* alt, const Json& bisher) {
  // A name that was only made up for display must not become the contact's own.
  std::string name(base::trim(contact.display_name));
  const auto behelf = contact.extensions.find(anzeigename_behelf);
  if (behelf != contact.extensions.end() && base::trim(behelf->second) == name) name.clear();

  Json json = Json::object();
  if (!alt || contact.emails != alt->emails)
    json.set("emailAddresses", adressen_schreiben(contact, name, bisher));
  if (!alt || contact.phones != alt->phones) rufnummern_verteilen(contact, json);
  if (!alt || contact.organization != alt->organization)
    json.set("companyName", contact.organization.value_or(""));
  if (!alt || contact.address != alt->address) anschrift_schreiben(contact, json);
  if (alt && contact.display_name == alt->display_name) return json;
  // The service makes one of the others when only this one is taken away.
  if (alt && base::blank(contact.display_name))
    for (const char* key : {"displayName", "givenName", "surname"}) json.set(key, "");
  else if (!name.empty())
    json.set("displayName", name);
  return json;
}

}  // namespace tamrek_graph
