#include "ews/serie.h"

#include <algorithm>
#include <array>

#include "base/unicode.h"
#include "core/zeit.h"

namespace tamrek_ews {

using namespace tamrek_core;

namespace {

constexpr std::array<std::string_view, 7> tage = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                                  "Thursday", "Friday", "Saturday"};
constexpr std::array<std::string_view, 12> monate = {"January",   "February", "March",    "April",
                                                     "May",       "June",     "July",     "August",
                                                     "September", "October",  "November", "December"};

std::optional<std::vector<Wochentag>> tage_lesen(std::string_view text) {
  std::vector<Wochentag> gefunden;
  for (std::string_view wort : base::split(base::trim(text), ' ')) {
    if (wort.empty()) continue;
    const auto name = std::ranges::find(tage, wort);
    int von = static_cast<int>(name - tage.begin()), bis = von;
    if (wort == "Day") von = 0, bis = 6;
    if (wort == "Weekday") von = 1, bis = 5;
    if (wort == "WeekendDay") {
      gefunden.insert(gefunden.end(), {Wochentag::so, Wochentag::sa});
      continue;
    }
    if (bis > 6) return std::nullopt;
    for (int tag = von; tag <= bis; ++tag) gefunden.push_back(static_cast<Wochentag>(tag));
  }
  return gefunden;
}

}  // namespace

std::optional<Wiederholung> serie_lesen(const xml::Element& recurrence) {
  Wiederholung regel;
  const xml::Element* muster = nullptr;
  constexpr std::pair<std::string_view, Takt> takte[] = {{"DailyRecurrence", Takt::taeglich},
                                                         {"WeeklyRecurrence", Takt::woechentlich},
                                                         {"AbsoluteMonthlyRecurrence", Takt::monatlich},
                                                         {"AbsoluteYearlyRecurrence", Takt::jaehrlich}};
  for (const auto& [name, takt] : takte) {
    if (const xml::Element& element = recurrence.kind(name)) {
      muster = &element;
      regel.takt = takt;
    }
  }
  if (!muster) return std::nullopt;
  if (const xml::Element& intervall = muster->kind("Interval"))
    regel.intervall = std::max(1u, base::parse_u32(base::trim(intervall.text())).value_or(1));
  if (regel.takt == Takt::woechentlich) {
    auto gelesen = tage_lesen(muster->kind("DaysOfWeek").text());
    if (!gelesen) return std::nullopt;
    regel.tage = std::move(*gelesen);
    const auto beginn = tage_lesen(muster->kind("FirstDayOfWeek").text());
    regel.wochenbeginn = beginn && !beginn->empty() ? beginn->front() : Wochentag::so;
  }
  if (const xml::Element& anzahl = recurrence.kind("NumberedRecurrence/NumberOfOccurrences")) {
    const auto zahl = base::parse_u32(base::trim(anzahl.text()));
    if (!zahl || *zahl == 0) return std::nullopt;
    regel.ende = *zahl;
  } else if (const xml::Element& ende = recurrence.kind("EndDateRecurrence/EndDate")) {
    const auto ms = zeit::wanduhr_aus_iso(std::string(base::trim(ende.text()).substr(0, 10)) + "T23:59:59");
    if (!ms) return std::nullopt;
    regel.ende = BisMs{*ms};
  }
  return regel;
}

std::optional<xml::Stueck> serie_schreiben(const Wiederholung& regel, const Datum& beginn) {
  xml::Stueck muster;
  uint32_t intervall = regel.intervall;
  Takt takt = regel.takt;
  if (takt == Takt::jaehrlich && intervall > 1) {  // Exchange has no interval of years
    takt = Takt::monatlich;
    if (intervall > 99 / 12) return std::nullopt;
    intervall *= 12;
  }
  switch (takt) {
    case Takt::taeglich:
      muster = xml::stueck("<t:DailyRecurrence><t:Interval>{}</t:Interval></t:DailyRecurrence>", intervall);
      break;
    case Takt::woechentlich: {
      std::vector<Wochentag> gewaehlt = regel.tage;
      if (gewaehlt.empty()) gewaehlt = {static_cast<Wochentag>(beginn.wochentag)};
      std::ranges::sort(gewaehlt);
      gewaehlt.erase(std::ranges::unique(gewaehlt).begin(), gewaehlt.end());
      std::string namen;
      for (Wochentag tag : gewaehlt)
        namen.append(namen.empty() ? "" : " ").append(tage[static_cast<size_t>(tag)]);
      muster = xml::stueck(
          "<t:WeeklyRecurrence><t:Interval>{}</t:Interval><t:DaysOfWeek>{}</t:DaysOfWeek>"
          "<t:FirstDayOfWeek>{}</t:FirstDayOfWeek></t:WeeklyRecurrence>",
          intervall, namen, tage[static_cast<size_t>(regel.wochenbeginn)]);
      break;
    }
    case Takt::monatlich:
      muster = xml::stueck(
          "<t:AbsoluteMonthlyRecurrence><t:Interval>{}</t:Interval><t:DayOfMonth>{}</t:DayOfMonth>"
          "</t:AbsoluteMonthlyRecurrence>",
          intervall, beginn.tag);
      break;
    case Takt::jaehrlich:
      muster = xml::stueck(
          "<t:AbsoluteYearlyRecurrence><t:DayOfMonth>{}</t:DayOfMonth><t:Month>{}</t:Month>"
          "</t:AbsoluteYearlyRecurrence>",
          beginn.tag, monate[beginn.monat - 1]);
      break;
  }
  const std::string von = beginn.iso();
  xml::Stueck dauer;
  if (const uint32_t* anzahl = std::get_if<uint32_t>(&regel.ende))
    dauer = xml::stueck(
        "<t:NumberedRecurrence><t:StartDate>{}</t:StartDate>"
        "<t:NumberOfOccurrences>{}</t:NumberOfOccurrences></t:NumberedRecurrence>",
        von, *anzahl);
  else if (const BisMs* bis = std::get_if<BisMs>(&regel.ende))
    dauer = xml::stueck(
        "<t:EndDateRecurrence><t:StartDate>{}</t:StartDate><t:EndDate>{}</t:EndDate>"
        "</t:EndDateRecurrence>",
        von, zeit::iso_aus_zeit(bis->ms).substr(0, 10));
  else
    dauer = xml::stueck("<t:NoEndRecurrence><t:StartDate>{}</t:StartDate></t:NoEndRecurrence>", von);
  return xml::stueck("<t:Recurrence>{}{}</t:Recurrence>", muster, dauer);
}

}  // namespace tamrek_ews
