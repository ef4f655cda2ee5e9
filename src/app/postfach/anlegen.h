#pragma once

#include <concepts>
#include <functional>
#include <string>

#include "app/anbieter.h"
#include "base/record.h"
#include "base/try.h"
#include "core/backend.h"
#include "store/rettung.h"
#include "store/store.h"

namespace tamrek_app {

// Where a new entry comes from. It may be saved again with other words in it.
template <class T>
struct Formular {
  std::optional<std::string> nummer;  // tells that it is the same one, also after a new start of the program
  // Brings what an earlier attempt has made up to date.
  std::function<ApiResult<T>(const T& neu, const T& vorher)> aendern;
};
template <class T>
Formular<T> formular(std::optional<std::string> nummer, tamrek_core::Backend& backend,
                     tamrek_core::Result<T> (tamrek_core::Backend::*aendern)(const T&, const T&)) {
  return {std::move(nummer), [&backend, aendern](const T& neu, const T& vorher) {
            return vom_anbieter((backend.*aendern)(neu, vorher));
          }};
}

// Has the provider make a new entry, once: the mark of the attempt is on disk before, so that whoever got no
// answer, or whose program ended, gets the same entry when they save it again. Keeps the mark for as long as
// nobody knows the outcome, and that of a form for as long as it may come back. `eintrag` holds only what the
// user entered; the answer is the entry as it is now.
template <class T>
ApiResult<T> anlegen(
    tamrek_store::Store& store, tamrek_core::Backend& backend, T eintrag,
    tamrek_core::Result<std::string> (tamrek_core::Backend::*bei)(const T&, const tamrek_core::Neuanlage&),
    const Formular<T>& formular = {}) {
  const std::string jetzt = base::to_json(eintrag);
  const auto anlage = TRY(store.neuanlage_beginnen(eintrag.account, jetzt, formular.nummer));
  if (store.auf_platte()) nur_vermerken(tamrek_store::sicherheitskopie_erneuern(store.datei(), "neuanlagen"));
  auto vorher = base::from_json<T>(anlage.stand);
  T gesucht = eintrag;
  if (vorher) {
    gesucht.collection = eintrag.collection = vorher->collection;  // where the earlier attempt has put it
    // Some providers find tasks by their title alone.
    if constexpr (std::same_as<T, tamrek_core::Task>) gesucht = *vorher;
  }
  eintrag.id = TRY(vom_anbieter((backend.*bei)(gesucht, anlage)));
  if (vorher && anlage.stand != jetzt) {
    vorher->id = eintrag.id;
    eintrag = TRY(formular.aendern(eintrag, *vorher));
  }
  nur_vermerken(store.neuanlage_geklaert(anlage.marke, jetzt));
  return eintrag;
}

}  // namespace tamrek_app
