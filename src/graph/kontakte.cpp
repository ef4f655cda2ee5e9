#include <algorithm>
#include <array>
#include <deque>

#include "base/unicode.h"
#include "core/zusammenfuehren.h"
#include "graph/backend.h"
#include "graph/modell.h"

// Contacts and their folders. The empty folder id is the default address book.
namespace tamrek_graph {

namespace {

constexpr const char* kontaktfelder =
    "?$select=id,displayName,givenName,surname,companyName,emailAddresses,businessPhones,homePhones,"
    "mobilePhone,parentFolderId,businessAddress,homeAddress,otherAddress";

std::string kontakte_pfad(const Zugang& zugang, const CollectionId& folder) {
  return zugang.wurzel() + (folder.empty() ? "" : "/contactFolders/" + segment(folder)) + "/contacts";
}
// In whichever folder it lies: another device may have moved it.
std::string kontakt_pfad(const Zugang& zugang, const ItemId& id) {
  return kontakte_pfad(zugang, "") + "/" + segment(id);
}

// All that a contact consists of, without what the service gives a new one by itself.
Json kopierrumpf(const Json& kontakt) {
  static constexpr auto eigenes = std::to_array<std::string_view>(
      {"id", "changeKey", "parentFolderId", "createdDateTime", "lastModifiedDateTime"});
  Json kopie = Json::object();
  for (const auto& [key, wert] : kontakt.members())
    if (!key.contains('@') && std::ranges::find(eigenes, key) == eigenes.end()) kopie.set(key, wert);
  return kopie;
}

}  // namespace

Result<Liste<Contact>> GraphBackend::contacts(const CollectionId& folder) {
  Liste<Contact> kontakte;
  for (const Json& json :
       TRY(zugang_.alle_seiten(kontakte_pfad(zugang_, folder) + kontaktfelder + "&$top=100"))) {
    auto kontakt = kontakt_aus_json(json, konto_, folder.empty() ? json["parentFolderId"].text_or() : folder);
    if (kontakt)
      kontakte.push_back(std::move(*kontakt));
    else
      TRY(kontakte.auslassen("", Error::protocol("Kontakt unlesbar; Adressbuchabruf ist unvollständig")));
  }
  return kontakte;
}

Result<std::vector<Sammelordner>> GraphBackend::kontaktordner() {
  std::vector<Sammelordner> alle;
  // The default address book is no folder of the list; only its contacts tell its id.
  const Json probe = TRY(zugang_.hole(zugang_.wurzel() + "/contacts?$top=1"));
  if (const Json& werte = probe["value"]; werte.is_list() && werte.size() > 0)
    if (const std::string id = werte.at(0)["parentFolderId"].text_or(); !base::blank(id))
      alle.push_back({.id = id, .account = konto_, .name = "Kontakte", .standard = true});

  const std::string pfad = zugang_.wurzel() + "/contactFolders";
  std::deque<std::string> offen = {pfad + "?$top=100"};
  while (!offen.empty()) {
    const std::string liste = std::move(offen.front());
    offen.pop_front();
    for (const Json& json : TRY(zugang_.alle_seiten(liste))) {
      const std::string* id = json["id"].text();
      if (!id) {
        alle.push_back({.id = "", .account = konto_, .name = json["displayName"].text_or()});
        continue;
      }
      if (alle.size() == 200)
        return std::unexpected(
            Error::protocol("Mehr als 200 Kontaktordner — der Anbieter verweist im Kreis."));
      offen.push_back(pfad + "/" + segment(*id) + "/childFolders?$top=100");
      alle.push_back(
          {.id = *id, .account = konto_, .name = json["displayName"].text_or(), .standard = false});
    }
  }
  return alle;
}

GraphBackend::Stellen GraphBackend::adressbuecher() {
  return {[this]() -> Result<std::vector<CollectionId>> {
            std::vector<CollectionId> alle;
            for (Sammelordner& ordner : TRY(kontaktordner()))
              if (!ordner.id.empty()) alle.push_back(std::move(ordner.id));
            return alle;
          },
          [this](const CollectionId& ordner) { return kontakte_pfad(zugang_, ordner); }};
}

Result<ItemId> GraphBackend::contact_create(const Contact& contact, const Neuanlage& anlage) {
  return TRY(mit_marke_anlegen(anlage, "Graph hat den neuen Kontakt ohne Kennung bestaetigt.",
                               adressbuecher(), contact.collection,
                               [&]() -> Result<Json> { return kontakt_nach_json(contact); }))
      .id;
}

// One that was deleted keeps its id, and is still found under it.
Result<Json> GraphBackend::kontakt_dort(const ItemId& contact, std::string_view felder) const {
  const std::string pfad = kontakt_pfad(zugang_, contact);
  auto antworten = TRY(zugang_.stapel(
      {pfad + std::string(felder), zugang_.wurzel() + "/mailFolders/deleteditems?$select=id"}));
  Json kontakt = TRY(pruefen(std::move(antworten[0]), pfad));
  if (const auto papierkorb = kennung(antworten[1].koerper);
      papierkorb && kontakt["parentFolderId"].text_or() == *papierkorb)
    return std::unexpected(Error::not_found("Der Kontakt wurde gelöscht."));
  return kontakt;
}

Result<Contact> GraphBackend::contact_save(const Contact& contact, const Contact& vorher,
                                           const Anlauf& anlauf) {
  const Json bisher = TRY(kontakt_dort(contact.id, kontaktfelder));
  // "" until a listing has told which one the default address book is.
  const CollectionId ordner =
      contact.collection.empty() ? "" : bisher["parentFolderId"].text_or(contact.collection);
  const auto alt = kontakt_aus_json(bisher, konto_, ordner);
  if (!alt) return std::unexpected(Error::protocol("Kontakt unlesbar; er bleibt, wie er ist."));
  Contact neu = zusammengefuehrt(vorher, contact, *alt);
  neu.address = alt->address;
  Json json = kontakt_nach_json(neu, &*alt, bisher);
  const Anschriften dort = anschriften_aus_json(bisher);
  anschriften_schreiben(TRY(zusammengefuehrt(vorher.address, contact.address, dort)), dort, json);
  if (json.members().empty()) return neu;
  TRY(anlauf.los(fassung_von(bisher)));
  // Read again, because the places of numbers and addresses have changed with it.
  const Json antwort = TRY(zugang_.schreiben("PATCH", kontakt_pfad(zugang_, contact.id), json));
  return kontakt_aus_json(antwort, konto_, ordner).value_or(neu);
}

Result<void> GraphBackend::contact_delete(const ItemId& contact, const Anlauf& anlauf) {
  TRY(anlauf.los(fassung_von(TRY(kontakt_dort(contact, "?$select=id,parentFolderId")))));
  return zugang_.loeschen_was_da_ist(kontakt_pfad(zugang_, contact));
}

Result<Json> GraphBackend::kontaktkopie(const ItemId& contact) const {
  const auto bild = zugang_.hole(kontakt_pfad(zugang_, contact) + "/photo");
  if (!bild && bild.error().kind() != ErrorKind::NotFound) return std::unexpected(bild.error());
  Json json = TRY(kontakt_dort(contact, "?" + mit_marke));
  if (!json.is_object())
    return std::unexpected(
        Error::protocol("Der Kontakt kam nicht als Objekt zurueck; es gibt nichts zu kopieren."));
  if (bild)
    return std::unexpected(Error::unsupported(
        "Der Kontakt „" + json["displayName"].text_or() +
        "“ hat ein Bild. Microsoft Graph kann Kontakte nicht verschieben; der Ersatzweg — im "
        "Zielordner anlegen, im Ursprung loeschen — wuerde das Bild verlieren. QXV Vemra "
        "verschiebt ihn deshalb nicht."));
  return kopierrumpf(json);
}

// The service cannot move contacts: the copy comes first, so that nothing is lost when a step fails.
Result<Fundort> GraphBackend::contact_move(const Contact& contact, const CollectionId& target,
                                           const Neuanlage& umzug) {
  const Fundort neu = TRY(mit_marke_anlegen(
      umzug, "Graph hat die Kopie ohne Kennung bestaetigt; der Kontakt bleibt, wo er war.", adressbuecher(),
      target, [&] { return kontaktkopie(contact.id); },
      /*kopie=*/true));
  const std::string dort = kontakt_pfad(zugang_, neu.id);
  if (umzug.wiederholt) TRY(kopie_nachziehen([&] { return kontakt_dort(contact.id); }, dort, kopierrumpf));
  return umzug_beenden(
      kontakt_pfad(zugang_, contact.id),
      [&] { return kontakt_dort(contact.id, "?$select=id,parentFolderId"); }, neu, dort);
}

}  // namespace tamrek_graph
