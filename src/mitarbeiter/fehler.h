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

  // What was named isn't here.
  static Fehler fehlend(std::string text) {
    Fehler fehler(std::move(text));
    fehler.fehlt_ = true;
    return fehler;
  }

  const std::string& text() const { return text_; }
  bool fehlt() const { return fehlt_; }

private:
  std::string text_;
  bool fehlt_ = false;
};

template <class T>
using Ergebnis = std::expected<T, Fehler>;

}  // namespace tamrek::mitarbeiter
