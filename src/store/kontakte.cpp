#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include <map>
#include <unordered_map>

#include "store/adressen.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/kontakte.h"
#include "store/spalten.h"
#include "store/wortsuche.h"

// Contacts.
namespace tamrek_store {

using tamrek_core::Contact;

namespace {

// Contacts without a folder belong to the account's default folder.
#define IM_ORDNER                                                                                \
  "(ordner = ?2 OR (ordner = '' AND EXISTS (SELECT 1 FROM kontaktordner WHERE account = ?1 AND " \
  "id = ?2 AND standard = 1)))"
#define KONTAKTFELDER "ordner, name, telefone, firma, anschrift, extensions"
#define KONTAKTZEILE "SELECT account, id, wiederkennung, " KONTAKTFELDER " FROM kontakte "

std::string ohne_akzente(std::string_view text) {
  UErrorCode fehler = U_ZERO_ERROR;
  const auto* zerlegung = icu::Normalizer2::getNFDInstance(fehler);
  if (U_FAILURE(fehler)) return std::string(text);
  const icu::UnicodeString zerlegt = zerlegung->normalize(
      icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<int32_t>(text.size()))), fehler);
  icu::UnicodeString ergebnis;
  for (int32_t i = 0; i < zerlegt.length(); i = zerlegt.moveIndex32(i, 1)) {
    const UChar32 c = zerlegt.char32At(i);
    if (c == U'ß')
      ergebnis.append(u"ss", 2);
    else if (u_charType(c) != U_NON_SPACING_MARK)
      ergebnis.append(c);
  }
  std::string utf8;
  return ergebnis.toUTF8String(utf8);
}

// What the contact is sorted by; "Özgür" stands under O.
std::string sortier_name(const Contact& contact) {
  std::string_view name = base::trim(contact.display_name);
  if (name.empty() && contact.organization) name = base::trim(*contact.organization);
  if (name.empty() && !contact.emails.empty()) name = base::trim(contact.emails.front());
  return ohne_akzente(base::lower(name));
}

}  // namespace

void read_row(Row& row, Contact& contact) {
  row.read(contact.account, contact.id, contact.wiederkennung, contact.collection, contact.display_name,
           json(contact.phones), contact.organization, json(contact.address), json(contact.extensions));
}

namespace {

struct Adresse {
  std::string anzeige;
  int64_t rang = 0;
  bool operator==(const Adresse&) const = default;
};
using Adressen = std::map<std::string, Adresse>;  // by what they are found with

// The first of those that are the same.
Adressen adressen_von(const Contact& contact) {
  Adressen alle;
  for (size_t rang = 0; rang < contact.emails.size(); ++rang)
    if (const auto schluessel = adresse_schluessel(contact.emails[rang]))
      alle.try_emplace(*schluessel, contact.emails[rang], static_cast<int64_t>(rang));
  return alle;
}

Result<Adressen> gemerkte_adressen(Store& store, const Contact& contact) {
  Adressen alle;
  TRY(store.db().each(
      "SELECT adresse, anzeige, rang FROM kontakt_adressen WHERE account = ?1 AND kontakt = ?2",
      [&](Row& row) {
        std::string schluessel;
        Adresse adresse;
        row.read(schluessel, adresse.anzeige, adresse.rang);
        alle.emplace(std::move(schluessel), std::move(adresse));
      },
      contact.account, contact.id));
  return alle;
}

}  // namespace

Result<uint64_t> kontakt_merken(Store& store, const Contact& contact) {
  if (contact.id.empty()) return std::unexpected(StoreError::datensatz("Kontakt ohne Kennung"));
  const std::string telefone = TRY(json_spalte("Telefonnummern", contact.phones));
  const std::string extensions = TRY(json_spalte("Erweiterungen", contact.extensions));
  std::optional<std::string> anschrift;
  if (contact.address) anschrift = TRY(json_spalte("Anschrift", *contact.address));
  return store.db().transaction([&]() -> Result<uint64_t> {
    TRY(store.db().run(Sql::aus<[] { return eintrag_merken("kontakte", KONTAKTFELDER ", sortier_name"); }>(),
                       contact.account, contact.id, contact.wiederkennung, contact.collection,
                       contact.display_name, telefone, contact.organization, anschrift, extensions,
                       sortier_name(contact)));
    const auto adressen = adressen_von(contact);
    if (adressen == TRY(gemerkte_adressen(store, contact))) return adressen.size();
    TRY(store.db().run("DELETE FROM kontakt_adressen WHERE account = ?1 AND kontakt = ?2", contact.account,
                       contact.id));
    for (const auto& [schluessel, adresse] : adressen)
      TRY(
          store.db().run("INSERT INTO kontakt_adressen (account, kontakt, adresse, anzeige, rang) VALUES "
                         "(?1, ?2, ?3, ?4, ?5)",
                         contact.account, contact.id, schluessel, adresse.anzeige, adresse.rang));
    return adressen.size();
  });
}

Result<std::optional<Contact>> kontakt_lesen(Store& store, std::string_view account, std::string_view id) {
  auto contact = TRY(store.db().first<Contact>(KONTAKTZEILE "WHERE account = ?1 AND id = ?2", account, id));
  if (contact)
    contact->emails = TRY(store.db().all<std::string>(
        "SELECT anzeige FROM kontakt_adressen WHERE account = ?1 AND kontakt = ?2 ORDER BY rang, adresse",
        account, id));
  return contact;
}

Result<std::vector<Contact>> kontakte_in(Store& store, std::string_view account,
                                         const std::optional<CollectionId>& ordner) {
  return kontakte_finden(store, account, "", ordner, UINT32_MAX);
}

Result<std::vector<Contact>> kontakte_finden(Store& store, std::string_view account, std::string_view text,
                                             const std::optional<CollectionId>& ordner, uint32_t n) {
  const Wortsuche gesucht(text);
  std::vector<Contact> kontakte;
  if (n == 0) return kontakte;
  TRY(store.db().each(
      KONTAKTZEILE "WHERE account = ?1 AND (?2 IS NULL OR " IM_ORDNER ") ORDER BY sortier_name, id",
      [&](Row& row) {
        Contact contact;
        row.read(contact);
        if (row.verwirf()) return true;
        if (gesucht.trifft({contact.display_name, contact.organization.value_or("")}))
          kontakte.push_back(std::move(contact));
        return kontakte.size() < n;
      },
      account, ordner));

  // One read for the addresses of all: a read for each contact would be many times slower.
  std::unordered_map<std::string_view, std::vector<std::string>*> emails;
  for (Contact& contact : kontakte) emails.emplace(contact.id, &contact.emails);
  if (emails.empty()) return kontakte;
  TRY(store.db().each(
      "SELECT kontakt, anzeige FROM kontakt_adressen WHERE account = ?1 ORDER BY kontakt, rang, adresse",
      [&](Row& row) {
        std::string id, anzeige;
        row.read(id, anzeige);
        if (const auto found = emails.find(id); found != emails.end())
          found->second->push_back(std::move(anzeige));
      },
      account));
  return kontakte;
}

Result<std::optional<Contact>> kontakt_mit_adresse(Store& store, std::string_view account,
                                                   std::string_view address) {
  const auto schluessel = adresse_schluessel(address);
  if (!schluessel) return std::nullopt;
  const auto id = TRY(store.db().first<ItemId>(
      "SELECT kontakt FROM kontakt_adressen WHERE account = ?1 AND adresse = ?2 ORDER BY kontakt LIMIT 1",
      account, *schluessel));
  if (!id) return std::nullopt;
  return kontakt_lesen(store, account, *id);
}

}  // namespace tamrek_store
