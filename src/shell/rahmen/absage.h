#pragma once

#include <string>

#include "base/grund.h"

namespace tamrek {

// Why something was refused: a German sentence, and what kind of failure it was for whoever has to act on it.
// Takes the place of the errors of the floors below, and of the sentence where that is all that is wanted.
class Absage {
public:
  Absage(std::string text, base::Grund grund = base::Grund::sonst) : text_(std::move(text)), grund_(grund) {}
  Absage(const char* text) : text_(text) {}
  template <class E>
  requires requires(const E& fehler) { std::string(fehler.text()); }
  Absage(const E& fehler) : text_(fehler.text()) {
    if constexpr (requires { fehler.grund(); }) grund_ = fehler.grund();
  }

  const std::string& text() const { return text_; }
  base::Grund grund() const { return grund_; }
  operator const std::string&() const { return text_; }

  // It stays the same failure when more is said about it.
  friend Absage operator+(const std::string& davor, const Absage& absage) {
    return {davor + absage.text_, absage.grund_};
  }
  friend Absage operator+(const Absage& absage, const std::string& danach) {
    return {absage.text_ + danach, absage.grund_};
  }

private:
  std::string text_;
  base::Grund grund_ = base::Grund::sonst;
};

}  // namespace tamrek
