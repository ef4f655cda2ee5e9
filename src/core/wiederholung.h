#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/zeitzone.h"

namespace tamrek_core {

enum class Takt { taeglich, woechentlich, monatlich, jaehrlich };
enum class Wochentag { so, mo, di, mi, don, fr, sa };
struct BisMs {
  int64_t ms = 0;
  bool operator==(const BisMs&) const = default;
};

// How an appointment repeats. Day and month of monthly and yearly ones come from the appointment's start.
struct Wiederholung {
  Takt takt = Takt::taeglich;
  uint32_t intervall = 1;
  std::vector<Wochentag> tage;
  std::variant<std::monostate, uint32_t, BisMs> ende = {};  // none, count, until
  Wochentag wochenbeginn = Wochentag::mo;  // of every other week, Saturday and Sunday may be in two

  std::string rrule() const;
  void verschieben(int um);  // all its dates, by days
  // The dates that a series which begins on the one day has before the other, whatever its end, as days since
  // 1970.
  std::vector<int64_t> tage_vor(const Datum& beginn, const Datum& tag) const;
  uint32_t termine_vor(const Datum& beginn, const Datum& tag) const;  // how many
  // Whether one of them is on this day, which may lie beyond its end.
  bool hat_termin_am(const Datum& beginn, const Datum& tag) const;
  // None for a rule that this record cannot hold exactly, so that it is never saved as another one.
  static std::optional<Wiederholung> aus_rrule(std::string_view text);
  bool operator==(const Wiederholung&) const = default;
};

}  // namespace tamrek_core
