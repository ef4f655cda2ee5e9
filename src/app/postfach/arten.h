#pragma once

#include "app/anbieter.h"
#include "app/dto/abgleich.h"
#include "app/dto/ablage.h"
#include "app/kennung.h"
#include "app/konto.h"
#include "app/leser/dto.h"
#include "app/postfach.h"
#include "base/try.h"
#include "base/unicode.h"
#include "store/ablage.h"
#include "store/aufgaben.h"
#include "store/einblick.h"
#include "store/kontakte.h"
#include "store/notizen.h"
#include "store/termine.h"

// What is done alike with every kind of entry, by its names in store and provider.
namespace tamrek_app {

using tamrek_core::Backend;
using tamrek_store::Store;

template <class T>
struct Ablage;

template <>
struct Ablage<tamrek_core::Contact> {
  static constexpr const char* art = "Kontakt";
  static constexpr const char* ordnerart = "Kontaktordner";
  static constexpr auto titel = &tamrek_core::Contact::display_name;
  static constexpr auto sammlung = tamrek_store::Sammlung::kontakte;
  static constexpr auto eintragsart = tamrek_store::Eintragsart::kontakt;
  static constexpr auto anzahl = &ZubehoerDto::kontakte;
  static constexpr auto eintrag = &tamrek_store::kontakt_lesen;
  static constexpr auto merken = &tamrek_store::kontakt_merken;
  static constexpr auto anlegen = &Backend::contact_create;
  static constexpr auto aendern = &Backend::contact_save;
  static constexpr auto verschieben = &Backend::contact_move;
  static auto loeschen(Backend& bei, const tamrek_core::Contact& kontakt, const tamrek_core::Anlauf& anlauf) {
    return bei.contact_delete(kontakt.id, anlauf);
  }
  static std::string fehlt(const std::string& id) {
    return "Der Kontakt " + id +
           " liegt in diesem Postfach nicht vor — ohne seinen bisherigen Ordner laesst er sich nicht "
           "verschieben.";
  }
};

template <>
struct Ablage<tamrek_core::CalendarEvent> {
  static constexpr const char* art = "Termin";
  static constexpr auto titel = &tamrek_core::CalendarEvent::titel;
  static constexpr auto eintragsart = tamrek_store::Eintragsart::termin;
  static constexpr auto anzahl = &ZubehoerDto::termine;
  static constexpr auto eintrag = &tamrek_store::termin_lesen;
  static constexpr auto merken = &tamrek_store::termin_merken;
  static constexpr auto anlegen = &Backend::event_create;
  static auto loeschen(Backend& bei, const tamrek_core::CalendarEvent& termin,
                       const tamrek_core::Anlauf& anlauf) {
    return bei.event_delete(termin.id, /*still=*/false, anlauf);
  }
};

// Tasks and notes can exist on this computer alone: when no provider was at hand that keeps them, or when the
// user wanted it so. Such an item never reaches a provider.
template <>
struct Ablage<tamrek_core::Task> {
  static constexpr const char* art = "Aufgabe";
  static constexpr const char* mehrzahl = "Aufgaben";
  static constexpr const char* ordnerart = "Aufgabenordner";
  static constexpr const char* prefix = "a";  // of ids made here
  static constexpr auto titel = &tamrek_core::Task::title;
  static constexpr auto beim_anbieter = &tamrek_core::Capabilities::tasks;

  static constexpr auto eintrag = &tamrek_store::aufgabe_lesen;
  static constexpr auto eintraege = &tamrek_store::aufgaben_lesen;
  static constexpr auto merken = &tamrek_store::aufgabe_merken;
  static constexpr auto ablegen = &tamrek_store::aufgabe_ablegen;
  static constexpr auto sammlung = tamrek_store::Sammlung::aufgaben;
  static constexpr auto eintragsart = tamrek_store::Eintragsart::aufgabe;
  static constexpr auto anzahl = &ZubehoerDto::aufgaben;

  static constexpr auto holen = &Backend::tasks;
  static constexpr auto anlegen = &Backend::task_create;
  static constexpr auto aendern = &Backend::task_save;
  static constexpr auto verschieben = &Backend::task_move;
  static auto loeschen(Backend& bei, const tamrek_core::Task& aufgabe, const tamrek_core::Anlauf& anlauf) {
    return bei.task_delete(aufgabe, anlauf);
  }
  static std::string fehlt(const std::string&) { return "Diese Aufgabe gibt es hier nicht."; }
};

template <>
struct Ablage<tamrek_core::Note> {
  static constexpr const char* art = "Notiz";
  static constexpr const char* mehrzahl = "Notizen";
  static constexpr const char* ordnerart = "Notizordner";
  static constexpr const char* prefix = "n";
  static constexpr auto titel = &tamrek_core::Note::title;
  static constexpr auto beim_anbieter = &tamrek_core::Capabilities::notes;

  static constexpr auto eintrag = &tamrek_store::notiz_lesen;
  static constexpr auto eintraege = &tamrek_store::notizen_lesen;
  static constexpr auto merken = &tamrek_store::notiz_merken;
  static constexpr auto ablegen = &tamrek_store::notiz_ablegen;
  static constexpr auto sammlung = tamrek_store::Sammlung::notizen;
  static constexpr auto eintragsart = tamrek_store::Eintragsart::notiz;
  static constexpr auto anzahl = &ZubehoerDto::notizen;

  static constexpr auto holen = &Backend::notes;
  static constexpr auto anlegen = &Backend::note_create;
  static constexpr auto verschieben = &Backend::note_move;
  static auto loeschen(Backend& bei, const tamrek_core::Note& notiz, const tamrek_core::Anlauf& anlauf) {
    return bei.note_delete(notiz.id, anlauf);
  }
  static std::string fehlt(const std::string&) { return "Diese Notiz gibt es hier nicht."; }
};

template <class T>
constexpr bool auch_nur_hier = requires {
  Ablage<T>::prefix;
};

// The provider that has to carry out a change, or null when the store alone has the item. An error when that
// provider can't be asked now: it would never hear of what was only stored here.
template <class T>
Result<std::shared_ptr<Backend>> anbieter_fuer(Postfach& postfach, const std::string& id) {
  if constexpr (auch_nur_hier<T>) {
    if (ist_eigene_kennung(Ablage<T>::prefix, id)) return nullptr;
    if (!(TRY(postfach.kann()).*Ablage<T>::beim_anbieter)) return nullptr;
  }
  return postfach.backend();
}

}  // namespace tamrek_app
