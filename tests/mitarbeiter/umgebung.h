#pragma once

#include <gmock/gmock.h>

#include <filesystem>

#include "base/testordner.h"
#include "mitarbeiter/speicher.h"

namespace tamrek::mitarbeiter {

template <class T>
T ok(Result<T> ergebnis) {
  if (!ergebnis) throw std::runtime_error(ergebnis.error().text());
  if constexpr (!std::is_void_v<T>) return std::move(*ergebnis);
}
template <class T>
std::string fehler(const Result<T>& ergebnis) {
  return ergebnis ? "" : ergebnis.error().text();
}

// The assistant's database in a folder of its own.
struct MitSpeicher : testing::Test {
  const Testordner eigener;
  const std::filesystem::path& ordner = eigener.pfad;
  Speicher speicher = ok(Speicher::oeffnen(ordner));
  int64_t hier = allgemein;  // the conversation
  int64_t jetzt = 1'700'000'000'000;
};

}  // namespace tamrek::mitarbeiter
