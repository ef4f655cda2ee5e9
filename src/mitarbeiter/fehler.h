#pragma once

#include <string>

#include "base/grund.h"
#include "base/record.h"
#include "base/result.h"
#include "store/fehler.h"

namespace tamrek::mitarbeiter {

// A sentence of the assistant's own, or what the database or the JSON reader said, unchanged.
class Fehler {
public:
  Fehler(std::string text) : text_(std::move(text)) {}
  Fehler(const char* text) : text_(text) {}
  Fehler(const tamrek_store::StoreError& fehler) : text_(fehler.meldung()) {}
  Fehler(const base::ReadError& fehler) : text_(fehler.text()) {}
  template <class E>
  requires requires(const E& fehler) { base::Grund(fehler.grund()); }
  Fehler(const E& fehler) : text_(fehler.text()), grund_(fehler.grund()) {}

  // What was named isn't here.
  static Fehler fehlend(std::string text) { return {std::move(text), base::Grund::fehlt}; }
  // Things have moved on since the user decided.
  static Fehler veraltet(std::string text) { return {std::move(text), base::Grund::veraltet}; }

  const std::string& text() const { return text_; }
  base::Grund grund() const { return grund_; }
  bool fehlt() const { return grund_ == base::Grund::fehlt; }

private:
  Fehler(std::string text, base::Grund grund) : text_(std::move(text)), grund_(grund) {}

  std::string text_;
  base::Grund grund_ = base::Grund::sonst;
};

template <class T, class E = Fehler>
using Result = base::Result<T, E>;

}  // namespace tamrek::mitarbeiter
