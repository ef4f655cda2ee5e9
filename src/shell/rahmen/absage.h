#pragma once

#include <concepts>
#include <string>

#include "base/grund.h"

namespace tamrek {

// Why a command was refused, where the page acts on the kind of failure.
class Absage {
public:
  Absage(std::string text, base::Grund grund = base::Grund::sonst) : text_(std::move(text)), grund_(grund) {}
  template <class E>
  requires requires(const E& fehler) { fehler.text(); }
  Absage(const E& fehler) : text_(fehler.text()) {
    if constexpr (requires { fehler.grund(); }) grund_ = fehler.grund();
  }

  const std::string& text() const { return text_; }
  base::Grund grund() const { return grund_; }
  operator std::string() const { return text_; }  // where callers answer nothing but sentences

private:
  std::string text_;
  base::Grund grund_ = base::Grund::sonst;
};

}  // namespace tamrek
