#include "app/kontaktgrenzen.h"
#include "app/postfach/eintrag.h"

// Contacts live at the provider, as appointments do.
namespace tamrek_app {

using tamrek_core::Contact;

namespace {

std::vector<std::string> saeubern(const std::vector<std::string>& texte) {
  std::vector<std::string> sauber;
  for (const std::string& text : texte)
    if (!base::blank(text)) sauber.emplace_back(base::trim(text));
  return sauber;
}

// Which kind of number each of those that were cleaned is.
std::vector<std::string> nummernarten(const Kontaktblick& blick, const std::vector<std::string>& sauber) {
  std::vector<std::string> arten(sauber.size());
  for (size_t i = 0; i < std::min(blick.telefone.size(), blick.telefonarten.size()); ++i)
    if (const auto art = blick.telefonarten[i]; art == "geschaeftlich" || art == "mobil" || art == "privat")
      for (size_t j = 0; j < sauber.size(); ++j)
        if (sauber[j] == base::trim(blick.telefone[i])) arten[j] = art;
  return arten;
}

// What the user sees of a contact, in its record.
void sehen(const Kontaktblick& blick, Contact& kontakt) {
  const std::string firma(base::trim(blick.firma.value_or("")));
  kontakt.display_name = base::trim(blick.name);
  kontakt.emails = saeubern(blick.adressen);
  kontakt.phones = saeubern(blick.telefone);
  kontakt.set_nummernarten(nummernarten(blick, kontakt.phones));
  kontakt.organization = firma.empty() ? std::nullopt : std::optional(firma);
  kontakt.address = blick.anschrift ? blick.anschrift->gefuellt() : std::nullopt;
}

std::unexpected<ApiError> zu_viele(const char* was, size_t grenze, size_t anzahl) {
  return std::unexpected(ApiError::ungueltig("Ein Kontakt fuehrt hoechstens " + std::to_string(grenze) + " " +
                                             was + "; dieser hat " + std::to_string(anzahl) +
                                             ". Entferne eine, dann laesst er sich speichern."));
}

std::unexpected<ApiError> keiner_genannt() {
  return std::unexpected(ApiError::ungueltig("Kein Kontakt genannt."));
}

}  // namespace

Result<void> kontakt_fasst(const std::vector<std::string>& adressen, const std::vector<std::string>& telefone,
                           const Contact& bisher) {
  if (adressen.size() > std::max(kontakt_adressen, bisher.emails.size()))
    return zu_viele("Mailadressen", kontakt_adressen, adressen.size());
  if (telefone.size() > std::max(kontakt_nummern, bisher.phones.size()))
    return zu_viele("Rufnummern (geschaeftlich, mobil, privat)", kontakt_nummern, telefone.size());
  return {};
}

Result<std::string> Postfach::ordner_aufloesen(const std::optional<std::string>& ordner) {
  if (ordner && !base::blank(*ordner)) return std::string(base::trim(*ordner));
  const auto alle = TRY(sammelordner_lesen(store(), tamrek_store::Sammlung::kontakte, konto()));
  const auto standard = std::ranges::find_if(alle, &tamrek_core::Sammelordner::standard);
  return standard == alle.end() ? "" : standard->id;
}

Result<std::string> Postfach::kontakt_speichern(const KontaktEingabe& eingabe) {
  const std::string name(base::trim(eingabe.name));
  const std::string firma(base::trim(eingabe.firma.value_or("")));
  const auto adressen = saeubern(eingabe.adressen), telefone = saeubern(eingabe.telefone);
  if (name.empty() && adressen.empty() && telefone.empty() && firma.empty())
    return std::unexpected(ApiError::ungueltig(
        "Ein Kontakt braucht mindestens einen Namen, eine Adresse, eine Nummer oder eine Firma."));
  return speichern<Contact>(eingabe, [&](const std::string& id, const auto& bisher) -> Result<std::string> {
    const std::string ordner = id.empty() ? TRY(ordner_aufloesen(eingabe.ordner)) : "";
    Contact kontakt = bisher.value_or(Contact{.id = id, .account = konto(), .collection = ordner});
    Contact vorher = kontakt;
    if (const auto& blick = eingabe.vorher) sehen(*blick, vorher);
    TRY(kontakt_fasst(adressen, telefone, vorher));
    sehen(Kontaktblick{name, adressen, telefone, eingabe.telefonarten, firma, eingabe.anschrift}, kontakt);
    return sichern(TRY(backend()), kontakt, vorher, eingabe.formular, ordner);
  });
}

Result<void> Postfach::kontakt_entfernen(const std::string& id) {
  if (base::blank(id)) return keiner_genannt();
  TRY(entfernen<Contact>(id));
  return {};
}

Result<std::string> Postfach::kontakt_verschieben(const std::string& id,
                                                  const std::optional<std::string>& nach) {
  if (base::blank(id)) return keiner_genannt();
  return verlegen<Contact>(id, TRY(ordner_aufloesen(nach)));
}

}  // namespace tamrek_app
