#include <algorithm>

#include "base/try.h"
#include "base/unicode.h"
#include "core/zusammenfuehren.h"
#include "ews/dienst.h"
#include "ews/ews.h"

namespace tamrek_ews {

namespace {

constexpr std::string_view lesen_kontext = "Kontakte lesen", speichern_kontext = "Kontakt speichern";

// A contact has named places for addresses and numbers. The record shows the first of them; a new value takes
// the first free one.
struct Platzart {
  const char *feld, *liste;  // the field of a single place, the element that holds all
  std::vector<const char*> plaetze;
  bool gleichwertig;  // the places differ in their order only
};
const Platzart email_plaetze{
    "contacts:EmailAddress", "EmailAddresses", {"EmailAddress1", "EmailAddress2", "EmailAddress3"}, true};
const Platzart telefon_plaetze{"contacts:PhoneNumber",
                               "PhoneNumbers",
                               {"BusinessPhone", "MobilePhone", "HomePhone", "BusinessPhone2", "HomePhone2",
                                "OtherTelephone", "PrimaryPhone"},
                               false};
constexpr const char* anschrift_plaetze[] = {"Business", "Home", "Other"};  // by Anschriftsart

// Of the places for numbers, as Contact::nummernarten.
constexpr std::string_view platz_arten[] = {"geschaeftlich", "mobil", "privat", "geschaeftlich",
                                            "privat",        "",      ""};
constexpr size_t mobil_platz = 1;

// The parts of a postal address in the order that Exchange demands.
struct Anschriftsteil {
  const char *element, *feld;
  std::string Anschrift::*teil;
};
constexpr Anschriftsteil anschrift_teile[] = {
    {"Street", "contacts:PhysicalAddress:Street", &Anschrift::strasse},
    {"City", "contacts:PhysicalAddress:City", &Anschrift::ort},
    {"State", "contacts:PhysicalAddress:State", &Anschrift::region},
    {"CountryOrRegion", "contacts:PhysicalAddress:CountryOrRegion", &Anschrift::land},
    {"PostalCode", "contacts:PhysicalAddress:PostalCode", &Anschrift::plz},
};

const xml::Element& eintrag(const xml::Element& liste, std::string_view schluessel) {
  for (const xml::Element* eintrag : liste.kinder("Entry"))
    if (eintrag->attribut("Key") == schluessel) return *eintrag;
  return xml::Element::keines();
}
bool enthaelt(const std::vector<std::string>& werte, const std::string& wert) {
  return std::ranges::find(werte, wert) != werte.end();
}
std::string getrimmt(std::string_view text) {
  return std::string(base::trim(text));
}

std::vector<std::string> belegung(const xml::Element& kontakt, const Platzart& art) {
  std::vector<std::string> werte;
  for (const char* platz : art.plaetze)
    werte.push_back(getrimmt(eintrag(kontakt.kind(art.liste), platz).text()));
  return werte;
}

Anschriften anschriften(const xml::Element& kontakt) {
  Anschriften alle;
  for (size_t i = 0; i < alle.size(); ++i) {
    alle[i].art = static_cast<Anschriftsart>(i);
    const xml::Element& quelle = eintrag(kontakt.kind("PhysicalAddresses"), anschrift_plaetze[i]);
    for (const auto& [element, feld, teil] : anschrift_teile)
      alle[i].*teil = getrimmt(quelle.kind(element).text());
  }
  return alle;
}

constexpr Lesefeld<Contact> felder[] = {
    {"item:ParentFolderId", [](auto& e, auto& k) { k.collection = e.kind("ParentFolderId").attribut("Id"); }},
    {"contacts:EmailAddresses",
     [](auto& e, auto& k) {
       for (std::string& wert : belegung(e, email_plaetze))
         if (wert.contains('@')) k.emails.push_back(std::move(wert));
     }},
    {"contacts:PhoneNumbers",
     [](auto& e, auto& k) {
       const std::vector<std::string> werte = belegung(e, telefon_plaetze);
       std::vector<std::string> arten;
       for (size_t i = 0; i < werte.size(); ++i)
         if (!werte[i].empty() && k.phones.size() < 3 && !enthaelt(k.phones, werte[i])) {
           k.phones.push_back(werte[i]);
           arten.emplace_back(platz_arten[i]);
         }
       k.set_nummernarten(arten);
     }},
    {"contacts:CompanyName",
     [](auto& e, auto& k) {
       if (const std::string_view firma = e.kind("CompanyName").text(); !base::blank(firma))
         k.organization = std::string(firma);
     }},
    {"contacts:PhysicalAddresses", [](auto& e, auto& k) { k.address = gezeigte(anschriften(e)); }},
    {"contacts:DisplayName",
     [](auto& e, auto& k) {
       const std::string ganz =
           getrimmt(e.kind("GivenName").text()) + " " + getrimmt(e.kind("Surname").text());
       for (std::string_view name :
            {e.kind("DisplayName").text(), e.kind("FileAs").text(), std::string_view(ganz)})
         if (k.display_name.empty()) k.display_name = getrimmt(name);
       if (k.display_name.empty() && !k.emails.empty()) k.display_name = k.emails.front();
     }},
    wiederkennung<Contact>,
    eigene_marke<Contact>,
};

xml::Stueck form() {
  return item_form(felder, "", {"contacts:FileAs", "contacts:GivenName", "contacts:Surname"});
}

Contact kontakt_lesen(const Dienst& dienst, const ItemId& id, const xml::Element& e) {
  Contact kontakt;
  kontakt.id = id;
  kontakt.account = dienst.postfach();
  lesen(felder, e, kontakt);
  return kontakt;
}

// Trimmed, without blank and repeated ones.
std::vector<std::string> bereinigt(const std::vector<std::string>& werte) {
  std::vector<std::string> ergebnis;
  for (const std::string& wert : werte)
    if (std::string rein = getrimmt(wert); !rein.empty() && !enthaelt(ergebnis, rein))
      ergebnis.push_back(std::move(rein));
  return ergebnis;
}

// Of the numbers as `bereinigt` leaves them; none when no number has a kind.
std::vector<std::string> arten(const Contact& kontakt) {
  const std::vector<std::string> alle = kontakt.nummernarten();
  if (std::ranges::all_of(alle, &std::string::empty)) return {};
  std::vector<std::string> ergebnis;
  for (const std::string& nummer : bereinigt(kontakt.phones))
    ergebnis.push_back(alle[static_cast<size_t>(
        std::ranges::find(kontakt.phones, nummer, [](const std::string& n) { return getrimmt(n); }) -
        kontakt.phones.begin())]);
  return ergebnis;
}

xml::Stueck eintrag_schreiben(const char* platz, const std::string& wert) {
  return xml::stueck(R"(<t:Entry Key="{}">{}</t:Entry>)", platz, wert);
}
xml::Stueck in_liste(std::string_view liste, const xml::Stueck& eintraege) {
  return eintraege.leer() ? eintraege : xml::stueck("<t:{}>{}</t:{}>", liste, eintraege, liste);
}

// The place for a new value: one of its kind, else one of none, else the first free one.
std::vector<std::string>::iterator freier_platz(std::vector<std::string>& belegung, std::string_view art) {
  for (const std::string_view gesucht : {art, std::string_view()})
    for (size_t i = 0; !art.empty() && i < belegung.size(); ++i)
      if (belegung[i].empty() && platz_arten[i] == gesucht)
        return belegung.begin() + static_cast<ptrdiff_t>(i);
  return std::ranges::find(belegung, "");
}

// Puts the values into the order of `neu`. Numbers keep their kind unless the user has moved them.
void ordnen(const Platzart& art, const std::vector<std::string>& alt, const std::vector<std::string>& neu,
            std::vector<std::string>& belegung) {
  const auto davon = [](std::vector<std::string> werte, const std::vector<std::string>& in) {
    std::erase_if(werte, [&](const std::string& wert) { return !enthaelt(in, wert); });
    return werte;
  };
  if (!art.gleichwertig && davon(alt, neu) == davon(neu, alt)) return;
  std::vector<std::string> gesehen;
  for (std::string& wert : belegung) {
    if (!enthaelt(neu, wert) || enthaelt(gesehen, wert) || gesehen.size() == neu.size()) continue;
    gesehen.push_back(wert);
    wert = neu[gesehen.size() - 1];
  }
}

// What has to change so that the places hold `neu` instead of `alt`, the values that the record showed.
// Answers what they hold then. Everything else on the server stays as it is.
Result<std::vector<std::string>> plaetze_aendern(const Platzart& art, const xml::Element& kontakt,
                                                 const std::vector<std::string>& alt,
                                                 const std::vector<std::string>& neu,
                                                 const std::vector<std::string>& arten,
                                                 std::vector<Feldwert>& werte) {
  const std::vector<std::string> vorher = belegung(kontakt, art);
  std::vector<std::string> nachher = vorher;
  const auto art_von = [&](const std::string& wert) -> std::string {
    const auto stelle = std::ranges::find(neu, wert) - neu.begin();
    return std::cmp_less(stelle, arten.size()) ? arten[static_cast<size_t>(stelle)] : "";
  };
  // Gone, or said to be of another kind now.
  for (size_t i = 0; i < nachher.size(); ++i)
    if (enthaelt(alt, nachher[i]) && (!enthaelt(neu, nachher[i]) || (!art_von(nachher[i]).empty() &&
                                                                     art_von(nachher[i]) != platz_arten[i])))
      nachher[i].clear();
  for (const std::string& wert : neu) {
    if (enthaelt(nachher, wert)) continue;
    const std::string seine = art_von(wert);
    const auto frei = freier_platz(nachher, seine);
    if (frei == nachher.end())
      return std::unexpected(Error::other("Im Kontakt ist kein Platz fuer " + wert + " frei."));
    *frei = wert;
    // There is room for one mobile number: the one that the user has just entered.
    if (seine == "mobil") std::swap(*frei, nachher[mobil_platz]);
  }
  if (arten.empty()) ordnen(art, alt, neu, nachher);
  for (size_t i = 0; i < nachher.size(); ++i) {
    if (nachher[i] == vorher[i]) continue;
    const char* platz = art.plaetze[i];
    werte.push_back(
        {{art.feld, platz},
         nachher[i].empty() ? xml::Stueck() : in_liste(art.liste, eintrag_schreiben(platz, nachher[i]))});
  }
  return nachher;
}

void anschriften_aendern(const Anschriften& bisher, const Anschriften& neu, std::vector<Feldwert>& werte) {
  for (size_t i = 0; i < neu.size(); ++i)
    for (const auto& [element, feld, teil] : anschrift_teile) {
      const std::string& wert = neu[i].*teil;
      if (wert == bisher[i].*teil) continue;
      xml::Stueck inhalt;
      if (!wert.empty())
        inhalt = in_liste("PhysicalAddresses", xml::stueck(R"(<t:Entry Key="{}"><t:{}>{}</t:{}></t:Entry>)",
                                                           anschrift_plaetze[i], element, wert, element));
      werte.push_back({{feld, anschrift_plaetze[i]}, std::move(inhalt)});
    }
}

xml::Stueck neuer_kontakt(const Contact& kontakt, std::string_view marke) {
  xml::Stueck inhalt = sendemarke.wert(marke);
  if (const std::string name = getrimmt(kontakt.display_name); !name.empty())
    inhalt += xml::stueck("<t:FileAs>{}</t:FileAs><t:DisplayName>{}</t:DisplayName>", name, name);
  if (const std::string firma = getrimmt(kontakt.organization.value_or("")); !firma.empty())
    inhalt += xml::stueck("<t:CompanyName>{}</t:CompanyName>", firma);
  const auto plaetze = [](const Platzart& art, const std::vector<std::string>& werte) {
    xml::Stueck eintraege;
    for (size_t i = 0; i < std::min(werte.size(), art.plaetze.size()); ++i)
      if (!werte[i].empty()) eintraege += eintrag_schreiben(art.plaetze[i], werte[i]);
    return in_liste(art.liste, eintraege);
  };
  inhalt += plaetze(email_plaetze, bereinigt(kontakt.emails));
  if (const auto adresse = kontakt.address ? kontakt.address->gefuellt() : std::nullopt) {
    xml::Stueck teile;
    for (const auto& [element, feld, teil] : anschrift_teile)
      if (const std::string wert = getrimmt((*adresse).*teil); !wert.empty())
        teile += xml::stueck("<t:{}>{}</t:{}>", element, wert, element);
    inhalt += in_liste("PhysicalAddresses",
                       xml::stueck(R"(<t:Entry Key="{}">{}</t:Entry>)",
                                   anschrift_plaetze[static_cast<size_t>(adresse->art)], teile));
  }
  // Into the place of their kind, in the order of the places.
  std::vector<std::string> nummern(telefon_plaetze.plaetze.size());
  const std::vector<std::string> neue = bereinigt(kontakt.phones), von = arten(kontakt);
  for (size_t i = 0; i < neue.size(); ++i)
    if (const auto frei = freier_platz(nummern, i < von.size() ? von[i] : ""); frei != nummern.end())
      *frei = neue[i];
  return inhalt += plaetze(telefon_plaetze, nummern);
}

}  // namespace

Result<Liste<Contact>> EwsBackend::contacts(const CollectionId& folder) {
  Liste<Contact> alle;
  TRY(dienst_->jedes(lesen_kontext, dienst_->ordner(folder, "contacts"), "Contact", 100, form(),
                     [&](const Posten& posten) -> Result<void> {
                       if (posten.fehler) return alle.auslassen(posten.id, *posten.fehler);
                       Contact& kontakt =
                           alle.emplace_back(kontakt_lesen(*dienst_, posten.id, *posten.element));
                       if (!folder.empty()) kontakt.collection = folder;
                       return {};
                     }));
  return alle;
}

Result<ItemId> EwsBackend::contact_create(const Contact& contact, const Neuanlage& anlage) {
  return anlegen(anlage,
                 {speichern_kontext,
                  "den neuen Kontakt",
                  dienst_->ordner(contact.collection, "contacts"),
                  {},
                  xml::stueck("<t:Contact>{}</t:Contact>", neuer_kontakt(contact, anlage.marke))},
                 Sammlung::kontakte);
}

Result<Contact> EwsBackend::contact_save(const Contact& contact, const Contact& vorher,
                                         const Anlauf& anlauf) {
  const Stapel gelesen = TRY(eintrag(speichern_kontext, contact.id, "Contact", form()));
  const xml::Element& dort = TRY(gelesen.posten.front().gebraucht(speichern_kontext));
  const Contact alt = kontakt_lesen(*dienst_, contact.id, dort);
  Contact neu = zusammengefuehrt(vorher, contact, alt);

  // Only what differs, so that everything the record cannot hold survives.
  std::vector<Feldwert> werte;
  const auto text = [&](const char* feld, std::string_view element, const std::string& wert) {
    werte.push_back(
        {feld, wert.empty() ? xml::Stueck() : xml::stueck("<t:{}>{}</t:{}>", element, wert, element)});
  };
  if (const std::string name = getrimmt(neu.display_name); name != alt.display_name) {
    text("contacts:DisplayName", "DisplayName", name);
    text("contacts:FileAs", "FileAs", name);
  }
  if (const std::string firma = getrimmt(neu.organization.value_or(""));
      firma != getrimmt(alt.organization.value_or("")))
    text("contacts:CompanyName", "CompanyName", firma);
  TRY(plaetze_aendern(email_plaetze, dort, alt.emails, bereinigt(neu.emails), {}, werte));
  const std::vector<std::string> nummern =
      TRY(plaetze_aendern(telefon_plaetze, dort, alt.phones, bereinigt(neu.phones), arten(neu), werte));
  std::vector<std::string> jetzt;
  for (const std::string& nummer : neu.phones) {
    const auto platz = std::ranges::find(nummern, getrimmt(nummer));
    jetzt.emplace_back(platz == nummern.end() ? "" : platz_arten[platz - nummern.begin()]);
  }
  neu.set_nummernarten(jetzt);
  const Anschriften bisher = anschriften(dort),
                    danach = TRY(zusammengefuehrt(vorher.address, contact.address, bisher));
  anschriften_aendern(bisher, danach, werte);
  neu.address = gezeigte(danach);
  if (!werte.empty()) TRY(anlauf.los(fassung_von(dort)));
  neu.id = TRY(dienst_->aendern(speichern_kontext, contact.id, "Contact", werte)).value_or(contact.id);
  return neu;
}

Result<void> EwsBackend::contact_delete(const ItemId& contact, const Anlauf& anlauf) {
  constexpr std::string_view kontext = "Kontakt löschen";
  const Stapel gelesen = TRY(eintrag(kontext, contact, "Contact", item_form({"item:ParentFolderId"})));
  const Posten& posten = gelesen.posten.front();
  if (posten.weg()) return std::unexpected(Error::not_found("Kontakt löschen: ErrorItemNotFound"));
  if (posten.element) TRY(anlauf.los(fassung_von(*posten.element)));
  return dienst_->loeschen(kontext, contact, "MoveToDeletedItems");
}

Result<Fundort> EwsBackend::contact_move(const Contact& contact, const CollectionId& target,
                                         const Neuanlage& umzug) {
  return umziehen("Kontakt verschieben", {contact.id, contact.collection}, target, "contacts", umzug);
}

}  // namespace tamrek_ews
