#include <algorithm>

#include "app/kennung.h"
#include "app/leser/dto.h"
#include "base/unicode.h"
#include "core/einzeltermin.h"
#include "core/namen.h"
#include "store/ablage.h"
#include "store/adressen.h"

// Records of appointments, contacts, tasks and notes.
namespace tamrek_app {

TerminDto termin_dto(tamrek_core::CalendarEvent termin) {
  TerminDto dto;
  dto.id = std::move(termin.id);
  dto.konto = std::move(termin.account);
  dto.titel = std::move(termin.titel);
  dto.beginnMs = termin.beginn_ms;
  dto.endeMs = termin.ende_ms;
  dto.ganztaegig = termin.ganztaegig;
  dto.ort = std::move(termin.ort);
  dto.nachricht = std::move(termin.nachricht);
  if (termin.organisator) dto.organisator = tamrek_core::name_oder_adresse(*termin.organisator);
  dto.teilnehmer = je(termin.teilnehmer, tamrek_core::name_oder_adresse);
  if (std::string serie = serie_von(termin); !serie.empty()) dto.serienMaster = std::move(serie);
  if (const auto zusage = termin.extensions.find(tamrek_core::termin_zusage);
      zusage != termin.extensions.end())
    dto.zusage = zusage->second;
  dto.entfaellt = termin.extensions.contains(tamrek_core::termin_entfaellt);
  dto.serie = dto.serienMaster || ist_serie(termin);
  dto.wiederholung = std::move(termin.wiederholung);
  return dto;
}

KontaktDto kontakt_dto(tamrek_core::Contact kontakt, const Kontaktwissen& wissen) {
  KontaktDto dto;
  if (!wissen.anreden.empty()) {
    for (const std::string& adresse : kontakt.emails) {
      const auto schluessel = tamrek_store::adresse_schluessel(adresse);
      if (!schluessel) continue;
      const auto eintrag = wissen.anreden.find(*schluessel);
      if (eintrag == wissen.anreden.end()) continue;
      dto.anrede = base::text_of(eintrag->second.anrede);
      dto.anredeGesetzt = eintrag->second.herkunft == tamrek_store::AnredeHerkunft::gesetzt;
      break;
    }
  }
  dto.binIch = std::ranges::any_of(kontakt.emails, [&](const std::string& adresse) {
    return wissen.eigene_adressen.contains(base::lower(base::trim(adresse)));
  });
  dto.id = std::move(kontakt.id);
  dto.konto = std::move(kontakt.account);
  dto.ordner = std::move(kontakt.collection);
  dto.name = std::move(kontakt.display_name);
  dto.adressen = std::move(kontakt.emails);
  dto.telefonarten = kontakt.nummernarten();
  dto.telefone = std::move(kontakt.phones);
  dto.firma = std::move(kontakt.organization);
  dto.anschrift = std::move(kontakt.address);
  return dto;
}

AufgabeDto aufgabe_dto(tamrek_core::Task aufgabe) {
  const bool nur_hier = ist_eigene_kennung("a", aufgabe.id);
  std::string woher = aufgabe.source_account.empty() ? aufgabe.account : std::move(aufgabe.source_account);
  return {
      .id = std::move(aufgabe.id),
      .titel = std::move(aufgabe.title),
      .faelligMs = aufgabe.due_at,
      .erledigt = aufgabe.completed,
      .quelle = std::move(aufgabe.source_message),
      .ordner = std::move(aufgabe.collection),
      .nurHier = nur_hier,
      .konto = std::move(aufgabe.account),
      .quelleKonto = std::move(woher),
  };
}

NotizDto notiz_dto(tamrek_core::Note notiz) {
  const bool nur_hier = ist_eigene_kennung("n", notiz.id);
  return {
      .id = std::move(notiz.id),
      .titel = std::move(notiz.title),
      .text = std::move(notiz.body),
      .html = std::move(notiz.html),
      .erstelltMs = notiz.created_at,
      .geaendertMs = notiz.updated_at,
      .ordner = std::move(notiz.collection),
      .nurHier = nur_hier,
  };
}

}  // namespace tamrek_app
