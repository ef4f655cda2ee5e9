#pragma once

#include <string>
#include <utility>

#include "base/result.h"

namespace tamrek_store {

// What every operation of the store fails with.
class StoreError {
public:
  enum class Art {
    datenbank,    // SQLite refused: full disk, no permission, locked for too long, newer file
    beschaedigt,  // the file is no sound database any more
    frueher,      // the file is of an earlier build
    datensatz,    // a stored row that cannot be read, or a record that the store does not take
  };
  static StoreError datenbank(std::string meldung) { return {Art::datenbank, std::move(meldung)}; }
  static StoreError beschaedigt() {
    return {Art::beschaedigt, "Die Datenbank ist beschädigt. Sie wird wiederhergestellt."};
  }
  static StoreError frueher() {
    return {Art::frueher, "Die Datenbank stammt aus einer früheren Programmfassung. Sie wird neu angelegt."};
  }
  static StoreError datensatz(std::string meldung) { return {Art::datensatz, std::move(meldung)}; }

  Art art() const { return art_; }
  const std::string& meldung() const { return meldung_; }
  std::string text() const {  // the German sentence shown to the user
    return (art_ == Art::datensatz ? "Beschädigter Datensatz: " : "Datenbankfehler: ") + meldung_;
  }
  bool operator==(const StoreError&) const = default;

private:
  StoreError(Art art, std::string meldung) : art_(art), meldung_(std::move(meldung)) {}

  Art art_;
  std::string meldung_;
};

template <class T, class E = StoreError>
using Result = base::Result<T, E>;

}  // namespace tamrek_store
