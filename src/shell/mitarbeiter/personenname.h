#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tamrek::mitarbeiter {

// A name as readers take it: "Bernd Müller", "MUELLER, Bernd" and a spelling with invisible characters or
// letters of another script are one person.
class Personenname {
public:
  explicit Personenname(std::string_view name);

  // "Dr. Bernd Müller" is taken for Bernd Müller. A single word is in too many names to say so.
  bool gilt_als(const Personenname& bekannter) const;

private:
  std::vector<std::string> worte_;  // sorted
};

}  // namespace tamrek::mitarbeiter
