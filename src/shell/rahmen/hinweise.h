#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/sperre.h"

namespace tamrek {

// Who has something to tell the user. Each replaces only what it said itself.
enum class Hinweisquelle {
  datenbank,
  uhr,
  start,  // which mailboxes are not attached, and why
  konto,
  freigaben,
  entzug,  // of access to a shared mailbox
  waechter,
  postausgang,
  doch_gesendet,  // a letter that was taken back
  teilnehmer,     // who don't know how their meeting is now
  erinnerungen,
  volltext,
  anhaenge,
  bearbeitungen,
  modell,
  einbetten,
  plugins,
  agenten,
};

// The notices that the user interface shows. Any thread may call any operation at any time.
class Hinweise {
public:
  // `geaendert` is called after each change of the text.
  explicit Hinweise(std::function<void()> geaendert = [] {}) : geaendert_(std::move(geaendert)) {}

  // No text: it is over. `worum`: the one of several that the source tells, such as a mailbox; else it means
  // all.
  void setzen(Hinweisquelle quelle, std::optional<std::string> text, const std::string& worum = "");
  void vergessen(const std::string& worum);  // whoever told it
  void leeren();
  std::optional<std::string> text() const;  // all of them, the oldest first; none when there is none

private:
  struct Hinweis {
    Hinweisquelle quelle;
    std::string worum, text;
    bool operator==(const Hinweis&) const = default;
  };
  using Liste = std::vector<Hinweis>;
  void aendern(const std::function<void(Liste&)>& tun);

  std::function<void()> geaendert_;
  mutable base::Sperre<Liste> offene_;
};

}  // namespace tamrek
