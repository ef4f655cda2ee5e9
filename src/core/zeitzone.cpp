#include "core/zeitzone.h"

#include <unicode/ucal.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>

#include "core/zeit.h"

namespace tamrek_core {

namespace {

using Kalender = std::unique_ptr<UCalendar, decltype(&ucal_close)>;

Kalender kalender(const std::u16string& zone, int64_t ms) {
  UErrorCode status = U_ZERO_ERROR;
  Kalender k(ucal_open(zone.data(), static_cast<int32_t>(zone.size()), "de_DE", UCAL_GREGORIAN, &status),
             ucal_close);
  if (k) ucal_setMillis(k.get(), static_cast<double>(ms), &status);
  return k;
}

int feld(const Kalender& k, UCalendarDateFields feld) {
  UErrorCode status = U_ZERO_ERROR;
  return ucal_get(k.get(), feld, &status);
}

// ICU looks at the computer's zone only once, and people travel with the program open.
std::u16string zone_des_rechners() {
  std::string name;
  std::error_code fehler;
  if (const char* gesetzt = std::getenv("TZ"); gesetzt && *gesetzt)
    name = *gesetzt == ':' ? gesetzt + 1 : gesetzt;
  else
    name = std::filesystem::read_symlink("/etc/localtime", fehler).string();
  constexpr std::string_view ordner = "zoneinfo/";
  if (const size_t stelle = name.rfind(ordner); stelle != name.npos) name.erase(0, stelle + ordner.size());
  UErrorCode status = U_ZERO_ERROR;
  char16_t puffer[128];
  UBool bekannt = false;
  const std::u16string gefragt(name.begin(), name.end());
  if (!name.empty())
    ucal_getCanonicalTimeZoneID(gefragt.data(), static_cast<int32_t>(gefragt.size()), puffer,
                                std::size(puffer), &bekannt, &status);
  if (bekannt && U_SUCCESS(status)) return gefragt;
  status = U_ZERO_ERROR;
  const int32_t laenge = ucal_getDefaultTimeZone(puffer, std::size(puffer), &status);
  return U_SUCCESS(status) ? std::u16string(puffer, static_cast<size_t>(laenge)) : std::u16string();
}

}  // namespace

std::string Datum::iso() const {
  char text[32];
  std::snprintf(text, sizeof text, "%04d-%02d-%02d", jahr, monat, tag);
  return text;
}

Zeitzone::Zeitzone(const std::string& name) : name_(name.begin(), name.end()) {
  UErrorCode status = U_ZERO_ERROR;
  char16_t puffer[128];
  if (name_.empty()) name_ = zone_des_rechners();
  const int32_t laenge = ucal_getWindowsTimeZoneID(name_.data(), static_cast<int32_t>(name_.size()), puffer,
                                                   std::size(puffer), &status);
  if (U_SUCCESS(status) && laenge > 0) {
    windows_.assign(puffer, puffer + laenge);
  } else {
    windows_ = "UTC";
    name_ = u"Etc/UTC";
  }
}

Datum Zeitzone::datum(int64_t ms) const {
  const Kalender k = kalender(name_, ms);
  if (!k) return {};
  return {feld(k, UCAL_YEAR), feld(k, UCAL_MONTH) + 1, feld(k, UCAL_DATE), feld(k, UCAL_DAY_OF_WEEK) - 1};
}

std::string Zeitzone::wanduhr(int64_t ms) const {
  const Kalender k = kalender(name_, ms);
  const int64_t versatz = k ? feld(k, UCAL_ZONE_OFFSET) + feld(k, UCAL_DST_OFFSET) : 0;
  return zeit::iso_aus_zeit(ms + versatz).substr(0, 19);
}

int64_t Zeitzone::tagesbeginn(int64_t ms) const {
  const Kalender utc = kalender(u"Etc/UTC", ms), hier = kalender(name_, ms);
  if (!utc || !hier) return ms;
  UErrorCode status = U_ZERO_ERROR;
  ucal_clear(hier.get());
  ucal_setDateTime(hier.get(), feld(utc, UCAL_YEAR), feld(utc, UCAL_MONTH), feld(utc, UCAL_DATE), 0, 0, 0,
                   &status);
  const double ergebnis = ucal_getMillis(hier.get(), &status);
  return U_SUCCESS(status) ? static_cast<int64_t>(ergebnis) : ms;
}

}  // namespace tamrek_core
