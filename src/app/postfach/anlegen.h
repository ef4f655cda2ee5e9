#pragma once

#include <algorithm>
#include <concepts>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "app/anbieter.h"
#include "base/record.h"
#include "base/try.h"
#include "core/backend.h"
#include "store/neuanlagen.h"
#include "store/rettung.h"

namespace tamrek_app {

// Where a new entry comes from. It may be saved again with other words in it.
template <class T>
struct Formular {
  std::optional<std::string> nummer;  // tells that it is the same one, also after a new start of the program
  // Brings what an earlier attempt has made up to date.
  std::function<Result<T>(const T& neu, const T& vorher)> aendern;
};
template <class T>
Formular<T> formular(std::optional<std::string> nummer, tamrek_core::Backend& backend,
                     tamrek_core::Result<T> (tamrek_core::Backend::*aendern)(const T&, const T&)) {
  return {std::move(nummer), [&backend, aendern](const T& neu, const T& vorher) {
            return vom_anbieter((backend.*aendern)(neu, vorher));
          }};
}

// What the provider may have of a form: an answer got lost, or those of several attempts with other words.
template <class T>
std::vector<T> bisherige(const std::string& stand) {
  if (auto mehrere = base::from_json<std::vector<T>>(stand)) return std::move(*mehrere);
  if (auto einer = base::from_json<T>(stand)) return {std::move(*einer)};
  return {};
}

// The mark of what a provider is about to make or move, on disk before it is asked.
inline Result<tamrek_core::Neuanlage> vormerken(tamrek_store::Store& store, const std::string& konto,
                                                std::string_view inhalt,
                                                const std::optional<std::string>& nummer = {}) {
  auto anlage = TRY(neuanlage_beginnen(store, konto, inhalt, nummer));
  if (store.auf_platte()) nur_vermerken(tamrek_store::sicherheitskopie_erneuern(store.datei(), "neuanlagen"));
  return anlage;
}

// Nobody was let in, now or before: there is nothing to look for when it is tried again. Any other refusal
// may come from somebody in between, after the provider has acted.
inline bool nie_eingelassen(const tamrek_core::Neuanlage& anlage, const tamrek_core::Error& fehler) {
  return !anlage.wiederholt && fehler.kind() == tamrek_core::ErrorKind::Auth;
}

// Has the provider make something that has no form, a folder or a rule, once. `was` tells it from all others.
template <class F>
auto einmal(tamrek_store::Store& store, const std::string& konto, const std::string& was, F&& machen)
    -> Result<decltype(machen(tamrek_core::Neuanlage()))> {
  const auto anlage = TRY(vormerken(store, konto, was));
  auto ergebnis = machen(anlage);
  if (ergebnis)
    nur_vermerken(neuanlage_geklaert(store, anlage.marke));
  else if (gibt_es_schon(ergebnis.error()) ||  // before this attempt: a repetition is refused, too
           nie_eingelassen(anlage, ergebnis.error()))
    nur_vermerken(neuanlage_vergessen(store, anlage.marke));
  return Result<decltype(ergebnis)>(std::in_place, std::move(ergebnis));
}

// Has the provider make a new entry, once: the mark of the attempt is on disk before, so that whoever got no
// answer, or whose program ended, gets the same entry when they save it again. Keeps the mark for as long as
// nobody knows the outcome, and that of a form for as long as it may come back. `eintrag` holds only what the
// user entered; the answer is the entry as it is now.
template <class T>
Result<T> anlegen(
    tamrek_store::Store& store, tamrek_core::Backend& backend, T eintrag,
    tamrek_core::Result<std::string> (tamrek_core::Backend::*bei)(const T&, const tamrek_core::Neuanlage&),
    const Formular<T>& formular = {}) {
  const std::string jetzt = base::to_json(eintrag);
  const auto anlage = TRY(vormerken(store, eintrag.account, jetzt, formular.nummer));
  // The user chose another account after the first one gave no clear answer. Whoever saves again knows of it.
  if (formular.nummer && !anlage.wiederholt)
    if (const auto dort = TRY(neuanlage_woanders(store, eintrag.account, *formular.nummer)))
      return std::unexpected(
          ApiError::ungueltig("Das erste Speichern kam bei " + *dort +
                              " vielleicht doch an. Fehlt es dort, speichere noch einmal."));
  auto frueher = bisherige<T>(anlage.stand);
  T gesucht = eintrag;
  if (!frueher.empty()) {
    // Where the first attempt has put it.
    gesucht.collection = eintrag.collection = frueher.front().collection;
    // Some providers find tasks by their title alone, which an attempt to change it may have changed.
    if constexpr (std::same_as<T, tamrek_core::Task>) {
      gesucht = frueher.front();
      eintrag.id = frueher.back().id;
    }
  }
  const bool einziger = formular.nummer && frueher.empty();
  if (einziger && anlage.wiederholt) TRY(neuanlage_unklar(store, anlage.marke, jetzt));
  if (eintrag.id.empty()) {
    auto id = (backend.*bei)(gesucht, anlage);
    // Plainly refused: nothing of it is there, and the user may correct it or choose another place.
    if (!id && einziger && id.error().kind() == tamrek_core::ErrorKind::Server && !id.error().retry())
      nur_vermerken(neuanlage_abgelehnt(store, anlage.marke));
    if (!id && nie_eingelassen(anlage, id.error())) nur_vermerken(neuanlage_vergessen(store, anlage.marke));
    eintrag.id = TRY(vom_anbieter(std::move(id)));
  }
  if (!frueher.empty() && anlage.stand != jetzt) {
    for (T& jeder : frueher) jeder.id = eintrag.id;
    auto moegliche = frueher;
    const auto gleich = [jetziger = base::to_json(eintrag)](const T& t) {
      return base::to_json(t) == jetziger;
    };
    if (std::ranges::none_of(frueher, gleich)) moegliche.push_back(eintrag);
    TRY(neuanlage_unklar(store, anlage.marke, base::to_json(moegliche)));
    // What the user left as it was in one of them was changed in another, so each counts.
    T geaendert = eintrag;
    for (T& jeder : frueher) {
      jeder.id = eintrag.id = geaendert.id;
      geaendert = TRY(formular.aendern(eintrag, jeder));
    }
    eintrag = std::move(geaendert);
  }
  nur_vermerken(neuanlage_geklaert(store, anlage.marke, jetzt, eintrag.id));
  return eintrag;
}

// Whoever saves a form has it do so again until they hear that all is well. That can be days later, when the
// window was closed at once, and what became of the entry since must stay as it is. Answers the entry's id.
template <class T>
Result<std::optional<std::string>> schon_gespeichert(tamrek_store::Store& store, const std::string& konto,
                                                     const std::optional<std::string>& formular,
                                                     const T& inhalt) {
  if (!formular) return std::nullopt;
  return TRY(neuanlage_erledigt(store, konto, *formular, base::to_json(inhalt)));
}

// Has the provider change an entry, and notes for schon_gespeichert() that the form has done so.
template <class T, class E>
Result<T> aendern(tamrek_store::Store& store, tamrek_core::Backend& backend, const T& neu, const T& vorher,
                  tamrek_core::Result<T> (tamrek_core::Backend::*bei)(const T&, const T&), const E& eingabe) {
  const std::string inhalt = base::to_json(eingabe);
  std::string marke;
  if (eingabe.formular) marke = TRY(neuanlage_beginnen(store, neu.account, inhalt, eingabe.formular)).marke;
  T geaendert = TRY(vom_anbieter((backend.*bei)(neu, vorher)));
  if (eingabe.formular) nur_vermerken(neuanlage_geklaert(store, marke, inhalt, geaendert.id));
  return geaendert;
}

}  // namespace tamrek_app
