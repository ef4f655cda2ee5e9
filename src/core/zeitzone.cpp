#include "core/zeitzone.h"

#include <date/tz.h>
#include <unicode/ucal.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "core/zeit.h"

namespace tamrek_core {

namespace {

using std::chrono::milliseconds;
using Zeitpunkt = date::sys_time<milliseconds>;

// Null when this system doesn't know it. ICU brings rules of its own, which are years old on a stable system.
const date::time_zone* finden(std::string_view name) try {
  return date::locate_zone(std::string(name));
} catch (const std::exception&) {
  return nullptr;
}

const date::time_zone* finden_nach_windows(const std::string& name) {
  UErrorCode status = U_ZERO_ERROR;
  char16_t puffer[128];
  const std::u16string windows(name.begin(), name.end());
  const int32_t laenge = ucal_getTimeZoneIDForWindowsID(windows.data(), static_cast<int32_t>(windows.size()),
                                                        nullptr, puffer, std::size(puffer), &status);
  return U_SUCCESS(status) && laenge > 0 ? finden(std::string(puffer, puffer + laenge)) : nullptr;
}

// Looked up each time: people travel with the program open.
const date::time_zone* zone_des_rechners() try {
  std::string name;
  std::error_code fehler;
  if (const char* gesetzt = std::getenv("TZ"); gesetzt && *gesetzt)
    name = *gesetzt == ':' ? gesetzt + 1 : gesetzt;
  else
    name = std::filesystem::read_symlink("/etc/localtime", fehler).string();
  constexpr std::string_view ordner = "zoneinfo/";
  if (const size_t stelle = name.rfind(ordner); stelle != name.npos) name.erase(0, stelle + ordner.size());
  const auto* zone = finden(name);
  return zone ? zone : date::current_zone();
} catch (const std::exception&) {
  return nullptr;
}

std::string windows_name_von(const date::time_zone* zone) {
  if (!zone) return "";
  UErrorCode status = U_ZERO_ERROR;
  char16_t puffer[128];
  const std::u16string name(zone->name().begin(), zone->name().end());
  const int32_t laenge = ucal_getWindowsTimeZoneID(name.data(), static_cast<int32_t>(name.size()), puffer,
                                                   std::size(puffer), &status);
  return U_SUCCESS(status) && laenge > 0 ? std::string(puffer, puffer + laenge) : "";
}

}  // namespace

std::string Datum::iso() const {
  char text[32];
  std::snprintf(text, sizeof text, "%04d-%02d-%02d", jahr, monat, tag);
  return text;
}

std::string Datum::lesbar() const {
  static constexpr const char* wochentage[] = {"So", "Mo", "Di", "Mi", "Do", "Fr", "Sa"};
  char text[48];
  std::snprintf(text, sizeof text, "%s %02d.%02d.%04d", wochentage[wochentag], tag, monat, jahr);
  return text;
}

Zeitzone::Zeitzone(const std::string& name) : zone_(name.empty() ? zone_des_rechners() : finden(name)) {
  if (!zone_ && !name.empty()) zone_ = finden_nach_windows(name);
  windows_ = windows_name_von(zone_);
  if (!windows_.empty()) return;
  windows_ = "UTC";
  zone_ = finden("Etc/UTC");
}

std::string Zeitzone::name() const {
  return zone_ ? zone_->name() : "Etc/UTC";
}

int64_t Zeitzone::ortszeit(int64_t ms) const {
  if (!zone_) return ms;
  return ms + milliseconds(zone_->get_info(Zeitpunkt(milliseconds(ms))).offset).count();
}

Datum Zeitzone::datum(int64_t ms) const {
  const auto tag = date::floor<date::days>(Zeitpunkt(milliseconds(ortszeit(ms))));
  const date::year_month_day datum(tag);
  return {static_cast<int>(datum.year()), static_cast<int>(static_cast<unsigned>(datum.month())),
          static_cast<int>(static_cast<unsigned>(datum.day())),
          static_cast<int>(date::weekday(tag).c_encoding())};
}

std::string Zeitzone::wanduhr(int64_t ms) const {
  return zeit::iso_aus_zeit(ortszeit(ms)).substr(0, 19);
}

bool Zeitzone::eindeutig(int64_t ms) const {
  return !zone_ || zone_->get_info(date::local_time<milliseconds>(milliseconds(ortszeit(ms)))).result !=
                       date::local_info::ambiguous;
}

int64_t Zeitzone::tagesbeginn(int64_t ms) const {
  const auto tag = date::floor<date::days>(date::local_time<milliseconds>(milliseconds(ms)));
  return zone_ ? milliseconds(zone_->to_sys(tag, date::choose::earliest).time_since_epoch()).count() : ms;
}

int64_t Zeitzone::mitgewandert(int64_t ms, int64_t von, int64_t nach) const {
  const int64_t dort = ortszeit(ms) + ortszeit(nach) - ortszeit(von);
  if (!zone_) return dort;
  const date::local_time<milliseconds> uhr{milliseconds(dort)};
  return milliseconds(zone_->to_sys(uhr, date::choose::earliest).time_since_epoch()).count();
}

}  // namespace tamrek_core
