#pragma once

#include <string>

#include "base/result.h"

namespace tamrek_dokument {

// Why a file can't be shown. The details are a phrase within the sentence.
struct Fehler {
  enum class Art { ungueltig, teil_fehlt, unlesbar, zu_gross, doctype, kennwort } art;
  std::string angabe = {};

  std::string text() const;  // for the user
};

template <class T, class E = Fehler>
using Result = base::Result<T, E>;

inline std::unexpected<Fehler> scheitern(Fehler::Art art, std::string angabe = {}) {
  return std::unexpected(Fehler{art, std::move(angabe)});
}

// "the file itself — 70 MB, 64 MB are allowed"
std::unexpected<Fehler> datei_zu_gross(size_t bytes, size_t erlaubt);

}  // namespace tamrek_dokument
