#include "core/zeit.h"

#include <algorithm>
#include <chrono>
#include <cstdio>

namespace tamrek_core::zeit {

namespace {

using namespace std::chrono;

struct Teile {
  int jahr;
  unsigned monat, tag, wochentag;
  int stunde, minute, sekunde;
};

Teile zerlegt(int64_t ms) {
  constexpr sys_seconds erste = sys_days(year(0) / January / 1);
  constexpr sys_seconds letzte = sys_days(year(9999) / December / 31) + 24h - 1s;
  const auto zeit = std::clamp(floor<seconds>(sys_time<milliseconds>(milliseconds(ms))), erste, letzte);
  const auto tag = floor<days>(zeit);
  const year_month_day datum(tag);
  const hh_mm_ss uhr(zeit - tag);
  return {int(datum.year()),
          unsigned(datum.month()),
          unsigned(datum.day()),
          weekday(tag).c_encoding(),
          static_cast<int>(uhr.hours().count()),
          static_cast<int>(uhr.minutes().count()),
          static_cast<int>(uhr.seconds().count())};
}

std::optional<int> ziffern(std::string_view text, size_t ab, size_t anzahl) {
  if (text.size() < ab + anzahl) return std::nullopt;
  int wert = 0;
  for (const char c : text.substr(ab, anzahl)) {
    if (c < '0' || c > '9') return std::nullopt;
    wert = wert * 10 + (c - '0');
  }
  return wert;
}

}  // namespace

std::string iso_aus_zeit(int64_t ms) {
  const Teile t = zerlegt(ms);
  char text[32];
  std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02dZ", t.jahr, t.monat, t.tag, t.stunde,
                t.minute, t.sekunde);
  return text;
}

std::string rfc2822_aus_zeit(int64_t ms) {
  static constexpr const char* tage[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
  static constexpr const char* monate[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                           "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  const Teile t = zerlegt(ms);
  char text[48];
  std::snprintf(text, sizeof text, "%s, %02u %s %04d %02d:%02d:%02d +0000", tage[t.wochentag], t.tag,
                monate[t.monat - 1], t.jahr, t.stunde, t.minute, t.sekunde);
  return text;
}

std::optional<int64_t> wanduhr_aus_iso(std::string_view text) {
  if (text.size() < 19 || text[4] != '-' || text[7] != '-' || text[10] != 'T' || text[13] != ':' ||
      text[16] != ':')
    return std::nullopt;
  const auto jahr = ziffern(text, 0, 4), monat = ziffern(text, 5, 2), tag = ziffern(text, 8, 2);
  const auto stunde = ziffern(text, 11, 2), minute = ziffern(text, 14, 2), sekunde = ziffern(text, 17, 2);
  if (!jahr || !monat || !tag || !stunde || !minute || !sekunde) return std::nullopt;
  const year_month_day datum{year(*jahr), month(*monat), day(*tag)};
  if (!datum.ok() || *stunde > 23 || *minute > 59 || *sekunde > 60) return std::nullopt;
  const sys_seconds zeit = sys_days(datum) + hours(*stunde) + minutes(*minute) + seconds(*sekunde);
  return duration_cast<milliseconds>(zeit.time_since_epoch()).count();
}

std::optional<int64_t> zeit_aus_iso(std::string_view text) {
  const auto wanduhr = wanduhr_aus_iso(text);
  if (!wanduhr) return std::nullopt;
  text.remove_prefix(19);

  int64_t ms = 0;
  if (text.starts_with('.')) {
    text.remove_prefix(1);
    const size_t stellen = std::min(text.find_first_not_of("0123456789"), text.size());
    if (stellen == 0) return std::nullopt;
    for (size_t i = 0; i < 3; ++i) ms = ms * 10 + (i < stellen ? text[i] - '0' : 0);
    text.remove_prefix(stellen);
  }

  if (text == "Z" || text == "z") return *wanduhr + ms;
  if (!text.starts_with('+') && !text.starts_with('-')) return std::nullopt;
  const bool doppelpunkt = text.size() == 6 && text[3] == ':';
  if (text.size() != 3 && text.size() != 5 && !doppelpunkt) return std::nullopt;
  const auto stunden = ziffern(text, 1, 2);
  const auto minuten = text.size() == 3 ? 0 : ziffern(text, doppelpunkt ? 4 : 3, 2);
  if (!stunden || !minuten || *stunden > 23 || *minuten > 59) return std::nullopt;
  const int64_t versatz = (*stunden * 60 + *minuten) * 60'000;
  return *wanduhr + ms - (text[0] == '+' ? versatz : -versatz);
}

}  // namespace tamrek_core::zeit
