#include "shell/werkzeuge/zeiten.h"

#include <date/tz.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <sstream>

#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "core/zeit.h"
#include "core/zeitzone.h"

namespace tamrek::werkzeuge {

using std::string;
using tamrek_core::zeit::tag_ms;
using tamrek_core::zeit::wanduhr_aus_iso;

namespace {

constexpr int64_t stunde_ms = 3'600'000;

const tamrek_core::Zeitzone& berlin() {
  static const tamrek_core::Zeitzone zone("Europe/Berlin");
  return zone;
}

int64_t mitternacht(int64_t ms) {
  return ms - (ms % tag_ms + tag_ms) % tag_ms;
}

// The day in Berlin, as midnight in UTC.
int64_t tag_in_berlin(int64_t ms) {
  return mitternacht(wanduhr_aus_iso(berlin().wanduhr(ms)).value_or(ms));
}

constexpr std::string_view erwartet =
    "Erwartet wird eine Ortszeit als JJJJ-MM-TTTHH:MM, ein Tag als JJJJ-MM-TT oder Millisekunden seit 1970.";

Result<Zeitangabe> aus_text(std::string_view name, string text) {
  if (text.size() > 10 && text[10] == ' ') text[10] = 'T';
  if (text.size() > 16 && text[16] != ':') text.insert(16, ":00");
  if (const auto ms = tamrek_core::zeit::zeit_aus_iso(text)) {
    Zeitangabe zeit = zeitpunkt(*ms);
    // With an offset the day stands there, whatever day it is here. In UTC it may be the evening before.
    if (const int64_t uhr = wanduhr_aus_iso(text).value_or(*ms); uhr / 1'000 != *ms / 1'000)
      zeit.tag = mitternacht(uhr);
    return zeit;
  }
  const auto ms = ortszeit_lesen(text.substr(0, text.find('.')), *date::locate_zone("Europe/Berlin"));
  if (!ms) return std::unexpected("„" + string(name) + "\": " + ms.error().text());
  return Zeitangabe{*ms, tag_in_berlin(*ms), text.size() == 10};
}

}  // namespace

bool Zeitangabe::mit_uhrzeit() const {
  return !nur_datum && ms != mitternacht(ms) && ms != berlin().tagesbeginn(tag);
}

int64_t Zeitangabe::als_ende() const {
  return nur_datum ? berlin().tagesbeginn(tag + tag_ms) : ms;
}

int64_t Zeitangabe::tag_danach() const {
  // Midnight in UTC is an hour or two after midnight in Berlin, and no further day.
  return (nur_datum ? tag : tag_in_berlin(ms - 2 * stunde_ms - 1)) + tag_ms;
}

Zeitangabe zeitpunkt(int64_t ms) {
  // Midnight in UTC is the same day in Berlin. The last minute of a day isn't.
  const bool ende_in_utc = ms - mitternacht(ms) >= tag_ms - 60'000;
  return {.ms = ms, .tag = ende_in_utc ? mitternacht(ms) : tag_in_berlin(ms)};
}

Result<Zeitangabe> zeit_lesen(std::string_view name, const base::Json& wert) {
  if (const string* text = wert.text()) return aus_text(name, string(base::trim(*text)));
  const auto ms = wert.int64();
  if (!ms)
    return std::unexpected("Das Feld „" + string(name) + "\" fehlt oder ist keine Zeit. " + string(erwartet));
  // Read as milliseconds, the seconds from 2001 to 2099 are a few weeks of 1970.
  constexpr int64_t jahr_2001 = 978'307'200, jahr_2100 = 4'102'444'800;
  if (*ms >= jahr_2001 && *ms < jahr_2100)
    return std::unexpected("„" + string(name) + "\" steht in Sekunden. " + string(erwartet));
  if (!tamrek_core::zeit::im_kalender(*ms)) return std::unexpected(string(tamrek_core::zeit::ungueltig));
  return zeitpunkt(*ms);
}

Result<void> nicht_laengst_vorbei(int64_t ms) {
  const int64_t jetzt = now_ms();
  if (ms >= jetzt - 31 * tag_ms) return {};
  return std::unexpected(berlin().datum(ms).lesbar() + " liegt in der Vergangenheit. Heute ist " +
                         berlin().datum(jetzt).lesbar() + ". Bitte das Jahr prüfen.");
}

namespace {

// What a call says about when an appointment is.
struct Angaben {
  std::optional<Zeitangabe> beginn, ende;
  std::optional<bool> ganztaegig;

  bool keine() const { return !beginn && !ende && !ganztaegig; }
  // Who names days and no time of day means whole days.
  bool nur_tage() const { return beginn && beginn->nur_datum && (!ende || ende->nur_datum); }
  bool ohne_uhrzeit() const { return (beginn && beginn->nur_datum) || (ende && ende->nur_datum); }
};

Result<Angaben> angaben(const base::Json& argumente) {
  Angaben alle{.ganztaegig = argumente["ganztaegig"].boolean()};
  for (const auto& [feld, zeit] : {std::pair{"beginnMs", &alle.beginn}, {"endeMs", &alle.ende}})
    if (!argumente[feld].is_null()) *zeit = TRY(zeit_lesen(feld, argumente[feld]));
  return alle;
}

// Models fill in false. What is all day stays so where only days, or something else, are named beside it.
bool bleibt_ganztaegig(const base::Json& argumente, const Angaben& neue) {
  const bool uhrzeit = (neue.beginn && !neue.beginn->nur_datum) || (neue.ende && !neue.ende->nur_datum);
  const bool anderes =
      neue.beginn || neue.ende || argumente.find("titel") || argumente.find("ort") || argumente.find("text");
  return anderes && !uhrzeit;
}

// `tage`: whether it will be about whole days.
Result<void> eindeutig(const Angaben& neue, const std::optional<Terminzeit>& bisher, bool tage) {
  if (!tage && bisher && bisher->ganztaegig && !(neue.beginn && neue.ende))
    return std::unexpected("Ein Termin, der nicht mehr ganztägig ist, braucht „beginnMs\" und „endeMs\".");
  if (!tage && neue.ohne_uhrzeit())
    return std::unexpected("„beginnMs\" und „endeMs\": Zu dem Tag fehlt die Uhrzeit, JJJJ-MM-TTTHH:MM.");
  if (tage && neue.beginn && neue.beginn->mit_uhrzeit() && !neue.ganztaegig)
    return std::unexpected(
        "Dieser Termin ist ganztägig. Soll er eine Uhrzeit bekommen, gib auch „ganztaegig\" als false an.");
  return {};
}

int64_t als_beginn(const Zeitangabe& zeit, bool tage) {
  return tage ? zeit.tag : zeit.ms;
}
int64_t als_ende(const Zeitangabe& zeit, bool tage) {
  return tage ? zeit.tag_danach() : zeit.als_ende();
}

int64_t dauer(const std::optional<Terminzeit>& bisher, bool tage) {
  if (!bisher) return tage ? tag_ms : stunde_ms;
  return als_ende(zeitpunkt(bisher->ende), tage) - als_beginn(zeitpunkt(bisher->beginn), tage);
}

}  // namespace

Result<Terminzeit> terminzeit(const base::Json& argumente, const std::optional<Terminzeit>& bisher) {
  Angaben neue = TRY(angaben(argumente));
  if (bisher && bisher->ganztaegig && bleibt_ganztaegig(argumente, neue)) neue.ganztaegig.reset();
  if (bisher && neue.keine()) return *bisher;
  const bool tage = neue.ganztaegig.value_or(bisher ? bisher->ganztaegig : neue.nur_tage());
  TRY(eindeutig(neue, bisher, tage));

  const Zeitangabe beginn = neue.beginn ? *neue.beginn : zeitpunkt(bisher ? bisher->beginn : 0);
  Terminzeit neu{.beginn = als_beginn(beginn, tage), .ganztaegig = tage};
  neu.ende = neue.ende ? als_ende(*neue.ende, tage) : neu.beginn + dauer(bisher, tage);
  const bool nur_erinnerung = !tage && (!bisher || bisher->ende == bisher->beginn);
  if (neu.ende < neu.beginn || (neu.ende == neu.beginn && !nur_erinnerung))
    return std::unexpected(bisher ? "Das Ende muss nach dem Beginn liegen."
                                  : "Das Ende liegt vor dem Beginn.");
  // What is long over may be corrected.
  if (!bisher || nicht_laengst_vorbei(bisher->beginn)) TRY(nicht_laengst_vorbei(neu.beginn));
  return neu;
}

bool ist_vorbei(const Terminzeit& zeit) {
  return zeit.ganztaegig ? zeit.ende <= tag_in_berlin(now_ms()) : zeit.ende < now_ms();
}

Result<void> beginnt_im_rhythmus(const tamrek_core::Wiederholung& serie, const Terminzeit& erster) {
  const tamrek_core::Zeitzone zone(erster.ganztaegig ? "UTC" : "");
  const auto faellt_auf = [&](int64_t ms) {
    return std::ranges::count(serie.tage, static_cast<tamrek_core::Wochentag>(zone.datum(ms).wochentag)) != 0;
  };
  if (serie.tage.empty() || faellt_auf(erster.beginn)) return {};
  int64_t naechster = erster.beginn;
  while (!faellt_auf(naechster)) naechster += tag_ms;
  return std::unexpected(
      "„beginnMs\" ist " + zone.datum(erster.beginn).lesbar() +
      ", und auf diesen Wochentag fällt die Serie nicht. Der erste Termin danach wäre am " +
      zone.datum(naechster).lesbar() + ". Bitte mit dem gemeinten Tag noch einmal aufrufen.");
}

Result<int64_t> ortszeit_lesen(const string& text, const date::time_zone& zone) {
  std::optional<date::local_seconds> zeit;
  for (const auto& [muster, laenge] :
       {std::pair{"%Y-%m-%dT%H:%M:%S", 19}, {"%Y-%m-%dT%H:%M", 16}, {"%Y-%m-%d", 10}}) {
    date::local_seconds gelesen;
    std::istringstream eingabe(text);
    if (text.size() == static_cast<size_t>(laenge) && (eingabe >> date::parse(muster, gelesen)) &&
        eingabe.peek() == std::char_traits<char>::eof())
      zeit = gelesen;
  }
  if (!zeit) return std::unexpected("Ortszeit bitte als JJJJ-MM-TTTHH:MM angeben.");
  const date::local_info info = zone.get_info(*zeit);
  if (info.result == date::local_info::nonexistent)
    return std::unexpected("Diese Ortszeit existiert wegen der Zeitumstellung nicht.");
  if (info.result == date::local_info::ambiguous)
    return std::unexpected(
        "Diese Ortszeit tritt bei der Zeitumstellung zweimal auf. Bitte den gewünschten Zeitpunkt mit "
        "eindeutigem UTC-Bezug klären.");
  return std::chrono::milliseconds(zeit->time_since_epoch() - info.first.offset).count();
}

}  // namespace tamrek::werkzeuge
