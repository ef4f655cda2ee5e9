#include "core/wiederholung.h"

#include <algorithm>
#include <chrono>
#include <iterator>

#include "base/unicode.h"
#include "core/zeit.h"

namespace tamrek_core {

namespace {

constexpr std::string_view takte[] = {"DAILY", "WEEKLY", "MONTHLY", "YEARLY"};
constexpr std::string_view tagkuerzel[] = {"SU", "MO", "TU", "WE", "TH", "FR", "SA"};

template <class E>
std::optional<E> aus_wort(const auto& worte, std::string_view wort) {
  const auto found = std::ranges::find(worte, wort);
  if (found == std::end(worte)) return std::nullopt;
  return static_cast<E>(found - std::begin(worte));
}

std::chrono::sys_days als_tag(const Datum& datum) {
  return std::chrono::year(datum.jahr) / datum.monat / datum.tag;
}

bool enthaelt(const auto& liste, const auto& wert) {
  return std::ranges::find(liste, wert) != std::end(liste);
}

std::optional<uint32_t> anzahl(std::string_view text) {
  const auto zahl = base::parse_u32(text);
  return zahl && *zahl > 0 ? zahl : std::nullopt;
}

// "20260131T120000Z" or "20260131", which lasts until the end of that day.
std::optional<int64_t> bis(std::string_view text) {
  std::string iso;
  if (text.size() == 16 && text.ends_with('Z')) text.remove_suffix(1);
  if (text.size() == 15 && text[8] == 'T') {
    iso = std::string(text.substr(9, 2)) + ":" + std::string(text.substr(11, 2)) + ":" +
          std::string(text.substr(13));
  } else if (text.size() == 8) {
    iso = "23:59:59";
  } else {
    return std::nullopt;
  }
  return zeit::wanduhr_aus_iso(std::string(text.substr(0, 4)) + "-" + std::string(text.substr(4, 2)) + "-" +
                               std::string(text.substr(6, 2)) + "T" + iso);
}

}  // namespace

std::string Wiederholung::rrule() const {
  std::string regel = "FREQ=" + std::string(takte[static_cast<size_t>(takt)]);
  if (intervall > 1) regel += ";INTERVAL=" + std::to_string(intervall);
  if (takt == Takt::woechentlich && !tage.empty()) {
    std::string_view trenner = ";BYDAY=";
    for (size_t i = 0; i < std::size(tagkuerzel); ++i) {
      if (!enthaelt(tage, static_cast<Wochentag>(i))) continue;
      regel.append(trenner).append(tagkuerzel[i]);
      trenner = ",";
    }
  }
  if (takt == Takt::woechentlich && wochenbeginn != Wochentag::mo)
    regel.append(";WKST=").append(tagkuerzel[static_cast<size_t>(wochenbeginn)]);
  if (auto* zahl = std::get_if<uint32_t>(&ende)) regel += ";COUNT=" + std::to_string(*zahl);
  if (auto* letzter = std::get_if<BisMs>(&ende)) {
    std::string zeitpunkt = zeit::iso_aus_zeit(letzter->ms);
    std::erase_if(zeitpunkt, [](char c) { return c == '-' || c == ':'; });
    regel += ";UNTIL=" + zeitpunkt;
  }
  return regel;
}

void Wiederholung::verschieben(int um) {
  const auto weiter = [&](Wochentag& tag) {
    tag = static_cast<Wochentag>((static_cast<int>(tag) + um + 7) % 7);
  };
  std::ranges::for_each(tage, weiter);
  if (intervall > 1 && tage.size() > 1) weiter(wochenbeginn);  // else it says nothing
}

bool Wiederholung::hat_termin_am(const Datum& beginn, const Datum& tag) const {
  const std::chrono::year_month_day danach = als_tag(tag) + std::chrono::days(1);
  const Datum naechster{
      .jahr = int(danach.year()), .monat = int(unsigned(danach.month())), .tag = int(unsigned(danach.day()))};
  return termine_vor(beginn, naechster) > termine_vor(beginn, tag);
}

uint32_t Wiederholung::termine_vor(const Datum& beginn, const Datum& tag) const {
  return static_cast<uint32_t>(tage_vor(beginn, tag).size());
}

std::vector<int64_t> Wiederholung::tage_vor(const Datum& beginn, const Datum& tag) const {
  using namespace std::chrono;
  const sys_days erster = als_tag(beginn), ende = als_tag(tag);
  const auto abstand = static_cast<int>(std::min(intervall, 10'000u));  // no calendar reaches any further
  std::vector<int64_t> alle;
  const auto dazu = [&](sys_days jeder) { alle.push_back(jeder.time_since_epoch().count()); };
  if (takt == Takt::taeglich) {
    for (sys_days jeder = erster; jeder < ende; jeder += days(abstand)) dazu(jeder);
  } else if (takt == Takt::woechentlich) {
    const int davor = (beginn.wochentag - static_cast<int>(wochenbeginn) + 7) % 7;
    for (sys_days jeder = erster; jeder < ende; jeder += days(1)) {
      const auto seither = (jeder - erster).count();
      const auto wochentag = static_cast<Wochentag>((beginn.wochentag + seither) % 7);
      const bool gemeint =
          tage.empty() ? static_cast<int>(wochentag) == beginn.wochentag : enthaelt(tage, wochentag);
      if (gemeint && (davor + seither) / 7 % abstand == 0) dazu(jeder);
    }
  } else {
    const months schritt(takt == Takt::jaehrlich ? 12 * abstand : abstand);
    const year_month anfang = year(beginn.jahr) / beginn.monat;
    // A month without that day has the date on its last one.
    const auto am = [&](const year_month& monat) {
      const sys_days letzter = monat / last;
      return std::min(letzter, sys_days(monat / 1) + days(beginn.tag - 1));
    };
    for (year_month monat = anfang; am(monat) < ende; monat += schritt) dazu(am(monat));
  }
  return alle;
}

std::optional<Wiederholung> Wiederholung::aus_rrule(std::string_view text) {
  std::string regel(base::trim(text));
  for (char& c : regel)
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  if (regel.starts_with("RRULE:")) regel.erase(0, 6);

  Wiederholung ergebnis;
  std::vector<std::string_view> gesehen;
  for (const std::string_view teil : base::split(regel, ';')) {
    if (teil.empty()) continue;
    const size_t gleich = teil.find('=');
    if (gleich == teil.npos) return std::nullopt;
    const std::string_view name = teil.substr(0, gleich), wert = teil.substr(gleich + 1);
    if (enthaelt(gesehen, name)) return std::nullopt;
    gesehen.push_back(name);

    if (name == "FREQ") {
      const auto takt = aus_wort<Takt>(takte, wert);
      if (!takt) return std::nullopt;
      ergebnis.takt = *takt;
    } else if (name == "INTERVAL") {
      const auto zahl = anzahl(wert);
      if (!zahl) return std::nullopt;
      ergebnis.intervall = *zahl;
    } else if (name == "BYDAY") {
      for (const std::string_view kuerzel : base::split(wert, ',')) {
        const auto tag = aus_wort<Wochentag>(tagkuerzel, kuerzel);
        if (!tag) return std::nullopt;
        if (!enthaelt(ergebnis.tage, *tag)) ergebnis.tage.push_back(*tag);
      }
    } else if (name == "COUNT" || name == "UNTIL") {
      if (ergebnis.ende.index() != 0) return std::nullopt;
      if (name == "COUNT") {
        const auto zahl = anzahl(wert);
        if (!zahl) return std::nullopt;
        ergebnis.ende = *zahl;
      } else {
        const auto ms = bis(wert);
        if (!ms) return std::nullopt;
        ergebnis.ende = BisMs{*ms};
      }
    } else if (name == "WKST") {
      const auto tag = aus_wort<Wochentag>(tagkuerzel, wert);
      if (!tag) return std::nullopt;
      ergebnis.wochenbeginn = *tag;
    } else {
      return std::nullopt;
    }
  }
  if (!enthaelt(gesehen, std::string_view("FREQ"))) return std::nullopt;
  if (ergebnis.takt != Takt::woechentlich) {
    if (!ergebnis.tage.empty()) return std::nullopt;
    ergebnis.wochenbeginn = Wochentag::mo;
  }
  return ergebnis;
}

}  // namespace tamrek_core
