#pragma once

#include <algorithm>
#include <deque>
#include <string>
#include <utility>

#include "app/anbieter.h"
#include "base/record.h"
#include "base/sperre.h"
#include "base/try.h"
#include "core/backend.h"
#include "store/rettung.h"
#include "store/store.h"

namespace tamrek_app {

// What a form of the page held when it was first saved in this run of the program: `eintrag`, if that is now.
// Nobody has more than a few forms open whose saving failed.
template <class T>
T erster_stand(const std::string& formular, const T& eintrag) {
  constexpr size_t hoechstens = 50;
  static base::Sperre<std::deque<std::pair<std::string, T>>> sperre;
  const std::string name = eintrag.account + " " + formular;
  const auto alle = sperre.lock_trotzdem();
  const auto dieses = std::ranges::find(*alle, name, &std::pair<std::string, T>::first);
  if (dieses != alle->end()) return dieses->second;
  if (alle->size() == hoechstens) alle->pop_front();
  return alle->emplace_back(name, eintrag).second;
}

// Has the provider make a new entry, once: the mark of the attempt is on disk before, so that whoever got no
// answer, or whose program ended, gets the same entry when they save it again. Keeps the mark for as long as
// nobody knows the outcome. `eintrag` holds only what the user entered. Where that can change before it is
// saved again, `formular` tells that it is the same one; `aendern` then brings an earlier attempt's up to
// date.
template <class T>
ApiResult<std::string> anlegen(
    tamrek_store::Store& store, tamrek_core::Backend& backend, const T& eintrag,
    tamrek_core::Result<std::string> (tamrek_core::Backend::*bei)(const T&, const tamrek_core::Neuanlage&),
    const std::optional<std::string>& formular = {},
    tamrek_core::Result<T> (tamrek_core::Backend::*aendern)(const T&, const T&) = nullptr) {
  T vorher = formular ? erster_stand(*formular, eintrag) : eintrag;
  const std::string zuerst = base::to_json(vorher);
  const auto anlage = TRY(store.neuanlage_beginnen(eintrag.account, zuerst));
  if (store.auf_platte()) nur_vermerken(tamrek_store::sicherheitskopie_erneuern(store.datei(), "neuanlagen"));
  auto id = vom_anbieter((backend.*bei)(eintrag, anlage));
  if (id && anlage.wiederholt && zuerst != base::to_json(eintrag)) {
    T neu = eintrag;
    neu.id = vorher.id = *id;
    id = TRY(vom_anbieter((backend.*aendern)(neu, vorher))).id;
  }
  if (id) nur_vermerken(store.neuanlage_geklaert(anlage.marke));
  return id;
}

}  // namespace tamrek_app
