#pragma once

#include "base/http.h"
#include "base/record.h"
#include "base/result.h"

namespace tamrek_app {

// An error report, a wish or a question to the makers of the program.
struct Rueckmeldung {
  std::string titel, text;
  std::string art;                           // "fehler", "wunsch", "frage"
  std::string fassung, system, postfaecher;  // circumstances, one line each
  std::string protokoll;                     // shortened, or "" when the user leaves it out

  base::Result<void> taugt() const;  // the error tells the user what is missing
  std::string rumpf() const;         // the report in Markdown
};

// The end of the performance log, as much as goes into a report.
std::string protokoll_kuerzen(std::string_view protokoll);

// What the service made of a report.
struct Vorgang {
  std::string url;
  uint64_t nummer = 0;  // 0: the service gave none
  FIELDS(url, nummer)
  DEFAULTED(nummer)
};

// Hands a report to the service at this address. Nothing leaves the computer that isn't in the report.
base::Result<Vorgang> senden(const base::http::Client& netz, std::string_view ziel,
                             const Rueckmeldung& meldung);

}  // namespace tamrek_app
