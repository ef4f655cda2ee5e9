#pragma once

#include <chrono>
#include <functional>
#include <limits>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "shell/rahmen/rufer.h"
#include "shell/rahmen/sperren.h"

namespace tamrek::werkzeuge {

// A call of a tool that waits for the user's yes or no.
struct OffenerRuf {
  Rufer rufer;
  std::string werkzeug;
  base::Json argumente;  // as they were prepared
  std::string frage;
  // For a caller that waits itself; false when it no longer does.
  std::function<bool(bool ja)> beantwortet = {};
};

// The questions that callers have put to the user. Each is answered once at most, and nobody can guess the
// mark of another's. The assistant's own stand in its chat, since its work goes on after a restart.
class Rueckfragen {
public:
  using Uhr = std::function<std::chrono::steady_clock::time_point()>;
  // `geaendert` hears of every question that comes or goes.
  explicit Rueckfragen(std::function<void()> geaendert, Uhr uhr = std::chrono::steady_clock::now)
      : geaendert_(std::move(geaendert)), uhr_(std::move(uhr)) {}

  // The mark of the new question. An error when callers of this kind have so many open already, or when the
  // user wants to be left alone.
  Result<std::string> stellen(OffenerRuf ruf, size_t hoechstens = std::numeric_limits<size_t>::max());
  // Takes the call out, whatever the answer is. None: answered before, withdrawn or too old.
  std::optional<OffenerRuf> herausnehmen(Ruferart art, const std::string& marke);
  // In the order in which they were asked.
  std::vector<std::pair<std::string, OffenerRuf>> offene(Ruferart art) const;
  void zurueckziehen(Ruferart art);  // all of them; who waits gets a no
  void ablehnen(Ruferart art);       // … and those of the next minutes as well, until …
  void wieder_fragen(Ruferart art);

private:
  struct Eintrag {
    OffenerRuf ruf;
    std::chrono::steady_clock::time_point gestellt;
    uint64_t nummer = 0;
  };

  const std::function<void()> geaendert_;
  const Uhr uhr_;
  mutable std::mutex mutex_;
  std::map<std::string, Eintrag> offene_;  // by mark
  std::map<Ruferart, std::chrono::steady_clock::time_point> ruhe_bis_;
  uint64_t gestellte_ = 0;
};

}  // namespace tamrek::werkzeuge
