#include "core/signaturkontakt.h"

#include <algorithm>
#include <set>
#include <tuple>

#include "app/dto/signatur.h"
#include "app/kontaktgrenzen.h"
#include "app/konto.h"
#include "app/leser/dto.h"
#include "app/leser/signaturen.h"
#include "app/postfach.h"
#include "base/try.h"
#include "base/unicode.h"
#include "store/adressen.h"
#include "store/kontakte.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"

// What a received signature says about its sender, held against the address book and taken over into it.
namespace tamrek_app {

using tamrek_core::Anschrift;
using tamrek_core::Contact;
using tamrek_core::Signaturkontakt;
using tamrek_store::Store;
using Text = std::optional<std::string>;

namespace {

std::string wert(const Text& feld) {
  return std::string(base::trim(feld.value_or("")));
}

// The identities of addresses or numbers, to tell what is there already. Numbers are the same when their
// digits are; nothing is guessed about country codes.
struct Vorhandene {
  std::set<std::string> adressen, nummern;

  explicit Vorhandene(const std::optional<Contact>& kontakt) {
    if (!kontakt) return;
    for (const std::string& adresse : kontakt->emails) neue_adresse(adresse);
    for (const std::string& nummer : kontakt->phones) neue_nummer(nummer);
  }
  Text neue_adresse(std::string_view adresse) {  // its key, when it was not there yet
    Text schluessel = tamrek_store::adresse_schluessel(adresse);
    return schluessel && adressen.insert(*schluessel).second ? schluessel : std::nullopt;
  }
  bool neue_nummer(std::string_view nummer) {
    const std::string schluessel = base::digits_of(nummer);
    return !schluessel.empty() && nummern.insert(schluessel).second;
  }
};

struct Gefunden {
  std::optional<Contact> kontakt;
  std::string absender;  // of the message, "" when there is none
};
Result<Gefunden> finden(Store& store, const std::string& konto, std::string_view nachricht,
                        const Signaturkontakt& signatur) {
  Gefunden gefunden;
  // The message may lie in a shared mailbox; the address book is that of the account which opens it.
  if (const auto id = base::trim(nachricht); !id.empty())
    for (const std::string& jedes : TRY(accounts(store)))
      if (const auto zeile = TRY(gezeigte_nachricht(store, jedes, id))) gefunden.absender = zeile->from_email;
  for (const std::string& adresse : {wert(signatur.email), gefunden.absender})
    if (!gefunden.kontakt && !base::blank(adresse))
      gefunden.kontakt = TRY(kontakt_mit_adresse(store, konto, adresse));
  return gefunden;
}

struct Verschmolzen {
  KontaktEingabe kontakt;
  std::vector<std::string> ergaenzt, uebergangen;
};

Verschmolzen verschmelzen(const std::optional<Contact>& bestehend, const Signaturkontakt& signatur,
                          std::string_view absender) {
  Verschmolzen neu;
  KontaktEingabe& kontakt = neu.kontakt;
  const auto ergaenzt = [&](std::string text) {  // said only of a contact that there was
    if (bestehend) neu.ergaenzt.push_back(std::move(text));
  };
  if (bestehend)
    kontakt = {.id = bestehend->id,
               .name = std::string(base::trim(bestehend->display_name)),
               .adressen = bestehend->emails,
               .telefone = bestehend->phones,
               .telefonarten = bestehend->nummernarten(),
               .firma = wert(bestehend->organization),
               .anschrift = bestehend->address};
  const size_t adressen = kontakt.adressen.size(), nummern = kontakt.telefone.size();

  if (const std::string name = wert(signatur.name); kontakt.name.empty() && !name.empty()) {
    kontakt.name = name;
    ergaenzt("Name „" + name + "“");
  }
  if (const std::string firma = wert(signatur.firma); kontakt.firma.value_or("").empty() && !firma.empty()) {
    kontakt.firma = firma;
    ergaenzt("Firma „" + firma + "“");
  }

  Vorhandene vorhandene(bestehend);
  for (const std::string& adresse : {std::string(absender), wert(signatur.email)})
    if (const Text schluessel = vorhandene.neue_adresse(adresse)) kontakt.adressen.push_back(*schluessel);
  for (; kontakt.adressen.size() > std::max(adressen, kontakt_adressen); kontakt.adressen.pop_back())
    neu.uebergangen.push_back("Mailadresse " + kontakt.adressen.back() + " — ein Kontakt fuehrt hoechstens " +
                              std::to_string(kontakt_adressen) + ".");
  for (size_t i = adressen; i < kontakt.adressen.size(); ++i) ergaenzt("Mailadresse " + kontakt.adressen[i]);

  std::vector<std::string> arten;  // of the added numbers
  const std::tuple<const char*, const char*, const Text&> gelesene[] = {
      {"Telefon", "geschaeftlich", signatur.telefon},
      {"Mobil", "mobil", signatur.mobil},
      {"Fax", "", signatur.fax}};
  for (const auto& [art, nummernart, nummer] : gelesene)
    if (vorhandene.neue_nummer(wert(nummer))) {
      kontakt.telefone.push_back(wert(nummer));
      kontakt.telefonarten.emplace_back(nummernart);
      arten.emplace_back(art);
    }
  for (; kontakt.telefone.size() > std::max(nummern, kontakt_nummern);
       kontakt.telefone.pop_back(), kontakt.telefonarten.pop_back(), arten.pop_back())
    neu.uebergangen.push_back(arten.back() + " " + kontakt.telefone.back() +
                              " — ein Kontakt fuehrt hoechstens " + std::to_string(kontakt_nummern) +
                              " Rufnummern.");
  for (size_t i = 0; i < arten.size(); ++i) ergaenzt(arten[i] + " " + kontakt.telefone[nummern + i]);

  if (!kontakt.anschrift) {
    kontakt.anschrift = Anschrift{.strasse = wert(signatur.strasse),
                                  .plz = wert(signatur.plz),
                                  .ort = wert(signatur.ort),
                                  .land = wert(signatur.land)}
                            .gefuellt();
    if (const auto& neue = kontakt.anschrift) {
      std::vector<std::string> teile{neue->strasse, neue->plz, neue->ort, neue->land};
      std::erase(teile, "");
      ergaenzt("Anschrift " + base::join(teile, ", "));
    }
  }
  if (const std::string rolle = wert(signatur.rolle); !rolle.empty())
    neu.uebergangen.push_back("Funktion „" + rolle + "“ — dafuer gibt es am Kontakt kein Feld.");
  if (const std::string seite = wert(signatur.webseite); !seite.empty())
    neu.uebergangen.push_back("Webseite " + seite + " — dafuer gibt es am Kontakt kein Feld.");
  return neu;
}

}  // namespace

Result<SignaturAbgleichDto> signaturkontakt_abgleich(Store& store, const Kontowahl& konto,
                                                     std::string_view id, const Signaturkontakt& signatur) {
  const std::string account = konto_oder_verbundenes(konto, TRY(hauptkonto(store)).value_or(""));
  const auto [kontakt, absender] = TRY(finden(store, account, id, signatur));
  SignaturAbgleichDto abgleich;

  // `hat` is what the contact holds of the field, none when it lacks it.
  const auto feld = [&](const char* schluessel, const Text& gelesen, const Text& hat) {
    if (wert(gelesen).empty()) return;
    abgleich.felder.push_back(
        {schluessel, wert(gelesen), hat.value_or(""), hat ? Feldlage::vorhanden : Feldlage::neu});
  };
  const auto ohne_feld = [&](const char* schluessel, const Text& gelesen) {
    if (!wert(gelesen).empty()) abgleich.felder.push_back({schluessel, wert(gelesen), "", Feldlage::kein});
  };
  Vorhandene vorhandene(kontakt);
  const auto nummer = [&](const char* schluessel, const Text& gelesen) {
    const bool da = vorhandene.nummern.contains(base::digits_of(wert(gelesen)));
    feld(schluessel, gelesen, da ? Text(wert(gelesen)) : std::nullopt);
  };
  const auto gefuellt = [](const Text& text) { return wert(text).empty() ? std::nullopt : text; };
  const auto anschrift = [&](std::string Anschrift::*teil) {
    return kontakt && kontakt->address ? Text((*kontakt->address).*teil) : std::nullopt;
  };

  feld("name", signatur.name, kontakt ? gefuellt(wert(kontakt->display_name)) : std::nullopt);
  feld("firma", signatur.firma, kontakt ? gefuellt(kontakt->organization) : std::nullopt);
  ohne_feld("rolle", signatur.rolle);
  const Text adresse = tamrek_store::adresse_schluessel(wert(signatur.email));
  feld("email", signatur.email,
       adresse && vorhandene.adressen.contains(*adresse) ? signatur.email : std::nullopt);
  // Anybody can sign with a colleague's address. Whose own address comes to that contact has to be seen.
  if (const Text eigene = tamrek_store::adresse_schluessel(absender);
      eigene && eigene != adresse && !vorhandene.adressen.contains(*eigene))
    feld("absender", absender, std::nullopt);
  nummer("telefon", signatur.telefon);
  nummer("mobil", signatur.mobil);
  nummer("fax", signatur.fax);
  ohne_feld("webseite", signatur.webseite);
  feld("strasse", signatur.strasse, anschrift(&Anschrift::strasse));
  feld("plz", signatur.plz, anschrift(&Anschrift::plz));
  feld("ort", signatur.ort, anschrift(&Anschrift::ort));
  feld("land", signatur.land, anschrift(&Anschrift::land));

  if (kontakt) abgleich.kontakt = kontakt_dto(*kontakt, TRY(kontaktwissen(store, account)));
  return abgleich;
}

Result<KontaktUebernahmeDto> Postfach::signaturkontakt_uebernehmen(const std::string& nachricht,
                                                                   const Signaturkontakt& signatur,
                                                                   const std::optional<std::string>& ordner) {
  if (signatur.ist_leer())
    return std::unexpected(ApiError::ungueltig(
        "In dieser Signatur steht nichts, was sich in einen Kontakt uebernehmen liesse."));
  const auto [bestehend, absender] = TRY(finden(store(), konto(), nachricht, signatur));
  Verschmolzen neu = verschmelzen(bestehend, signatur, absender);
  neu.kontakt.ordner = ordner;
  const std::string id = TRY(kontakt_speichern(neu.kontakt));
  const auto gespeichert = TRY(kontakt_lesen(store(), konto(), id));
  if (!gespeichert)
    return std::unexpected(
        ApiError::ungueltig("Der Kontakt wurde unter " + id + " gespeichert, liegt hier aber nicht vor."));
  return KontaktUebernahmeDto{.angelegt = !bestehend,
                              .kontakt = kontakt_dto(*gespeichert, TRY(kontaktwissen(store(), konto()))),
                              .ergaenzt = std::move(neu.ergaenzt),
                              .uebergangen = std::move(neu.uebergangen)};
}

}  // namespace tamrek_app
