#pragma once

#include <concepts>
#include <string>

#include "base/record.h"
#include "core/modell.h"

namespace tamrek_app {

// What a contact, a task or a note says, wherever it lies.
template <class T>
std::string aussage(T eintrag) {
  eintrag.id = eintrag.collection = "";
  if constexpr (std::same_as<T, tamrek_core::Note>)
    eintrag.created_at = eintrag.updated_at = 0;
  else
    eintrag.extensions.clear();
  if constexpr (std::same_as<T, tamrek_core::Task>) eintrag.source_message.reset();
  return base::to_json(eintrag);
}

}  // namespace tamrek_app
