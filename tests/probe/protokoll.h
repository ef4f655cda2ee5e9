#pragma once

#include <condition_variable>
#include <iosfwd>
#include <mutex>

#include "probe/ohne_bildschirm.h"

namespace probe {

// Speaks with whoever drives the program: one JSON object a line in and out.
class Protokoll {
public:
  Protokoll(OhneBildschirm& bildschirm, std::ostream& aus) : bildschirm_(bildschirm), aus_(aus) {}

  // Reads until the end of the input, then gives the calls under way a moment to answer.
  void lesen(std::istream& ein);

  void schreiben(const std::string& zeile);

private:
  void zeile_lesen(const std::string& text);
  void antworten(const base::Json& id, std::string_view schluessel, std::string_view json);

  OhneBildschirm& bildschirm_;
  std::ostream& aus_;
  std::mutex mutex_;
  std::condition_variable beantwortet_;
  size_t offen_ = 0;
};

}  // namespace probe
