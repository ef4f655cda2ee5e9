#pragma once

#include <expected>
#include <string>

#include "base/record.h"
#include "store/fehler.h"

namespace tamrek::mitarbeiter {

// A sentence of the assistant's own, or what the database or the JSON reader said, unchanged.
class Fehler {
public:
  Fehler(std::string text) : text_(std::move(text)) {}
  Fehler(const char* text) : text_(text) {}
  Fehler(const tamrek_store::StoreError& fehler) : text_(fehler.meldung()) {}
  Fehler(const base::ReadError& fehler) : text_(fehler.text()) {}

  const std::string& text() const { return text_; }

private:
  std::string text_;
};

template <class T>
using Ergebnis = std::expected<T, Fehler>;

}  // namespace tamrek::mitarbeiter
