#pragma once

#include <cstdint>
#include <string>

namespace date {
class time_zone;
}

// The zone in which appointments are written. In UTC a series would move by an hour at each clock change, and
// an all-day appointment would spread over two days in other programs.
namespace tamrek_core {

struct Datum {
  int jahr = 1970, monat = 1, tag = 1;  // month from 1
  int wochentag = 4;                    // Sunday is 0
  std::string iso() const;              // "YYYY-MM-DD"
  std::string lesbar() const;           // "Di 19.01.2027"
};

class Zeitzone {
public:
  // By IANA name or that of Windows, or the computer's own for "". One that Windows has no name for becomes
  // UTC.
  explicit Zeitzone(const std::string& name);

  std::string name() const;  // the IANA name
  const std::string& windows_name() const { return windows_; }
  Datum datum(int64_t ms) const;
  std::string wanduhr(int64_t ms) const;  // "YYYY-MM-DDTHH:MM:SS", what clocks show there
  // Whether clocks there show the time of this instant only once: in an autumn night one hour comes twice.
  bool eindeutig(int64_t ms) const;
  // The beginning of the day there whose date is that of the instant in UTC.
  int64_t tagesbeginn(int64_t ms) const;
  // Where an instant goes that moves on the wall clock as another one does from `von` to `nach`.
  int64_t mitgewandert(int64_t ms, int64_t von, int64_t nach) const;

private:
  int64_t ortszeit(int64_t ms) const;  // the wall clock as if it were UTC

  const date::time_zone* zone_;  // null on a system without time zones: then UTC
  std::string windows_;
};

}  // namespace tamrek_core
