#include "core/einzeltermin.h"

#include <algorithm>
#include <ranges>

#include "core/texte.h"
#include "core/wiederholung.h"
#include "core/zeit.h"
#include "core/zeitzone.h"
#include "core/zusammenfuehren.h"

namespace tamrek_core {

namespace {

using zeit::tag_ms;

int64_t geteilt(int64_t zahl, int64_t durch) {  // rounded down, before 1970 as well
  return (zahl - (zahl % durch + durch) % durch) / durch;
}

Datum datum(int64_t tag) {
  return Zeitzone("Etc/UTC").datum(tag * tag_ms);
}

Wochentag wochentag(int64_t tag) {
  return static_cast<Wochentag>(datum(tag).wochentag);
}

// Which of its rounds a day belongs to: a series has the same dates in each.
int64_t runde(const Wiederholung& regel, int64_t beginn, int64_t tag) {
  const auto zaehlen = [&](int64_t jeder) -> int64_t {
    switch (regel.takt) {
      case Takt::taeglich:
        return jeder;
      case Takt::woechentlich:
        // 1970 began on a Thursday. Of a series with dates each week, it is the week on the calendar here.
        return geteilt(jeder + 4 - static_cast<int>(regel.intervall > 1 ? regel.wochenbeginn : Wochentag::mo),
                       7);
      case Takt::monatlich:
        return datum(jeder).jahr * int64_t{12} + datum(jeder).monat;
      case Takt::jaehrlich:
        return datum(jeder).jahr;
    }
    return 0;
  };
  return geteilt(zaehlen(tag) - zaehlen(beginn), regel.intervall);
}

// The date as the series alone would have it.
CalendarEvent regelhaft(CalendarEvent serie, int64_t beginn) {
  serie.ende_ms += beginn - serie.beginn_ms;
  serie.beginn_ms = beginn;
  return serie;
}

int64_t dauer(const CalendarEvent& termin) {
  return termin.ende_ms - termin.beginn_ms;
}

bool gleiche_stunde(const CalendarEvent& einer, const CalendarEvent& anderer) {
  const auto tageszeit = [](const CalendarEvent& termin) {
    return Zeitzone(termin.ganztaegig ? "Etc/UTC" : "").wanduhr(termin.beginn_ms).substr(10);
  };
  return einer.ganztaegig == anderer.ganztaegig && tageszeit(einer) == tageszeit(anderer);
}

bool hat_eigenen_tag(const CalendarEvent& regel, const Einzeltermin& einzeln) {
  return einzeln.eigener_tag || erster_tag(*einzeln.termin) != erster_tag(regel);
}

bool hat_eigene_stunde(const CalendarEvent& regel, const Einzeltermin& einzeln) {
  return einzeln.eigene_stunde || !gleiche_stunde(*einzeln.termin, regel);
}

// `jetzt` gets the length that `neu` has and `vorher` hadn't, and its day and hour where they are its own.
void zeit_uebernehmen(const CalendarEvent& vorher, const CalendarEvent& neu, bool eigener_tag,
                      bool eigene_stunde, CalendarEvent& jetzt) {
  const CalendarEvent dort = jetzt, &tag = eigener_tag ? neu : dort, &stunde = eigene_stunde ? neu : dort;
  const bool eigene_laenge = neu.ganztaegig != vorher.ganztaegig || dauer(neu) != dauer(vorher);
  const CalendarEvent& laenge =
      stunde.ganztaegig == neu.ganztaegig && (eigene_laenge || dort.ganztaegig != neu.ganztaegig) ? neu
                                                                                                  : dort;
  const Zeitzone uhr(stunde.ganztaegig ? "Etc/UTC" : "");
  const auto mitternacht = [&](const CalendarEvent& termin) {
    return uhr.tagesbeginn(erster_tag(termin) * tag_ms);
  };
  jetzt.ganztaegig = stunde.ganztaegig;
  jetzt.beginn_ms = &tag == &stunde
                        ? tag.beginn_ms
                        : uhr.mitgewandert(stunde.beginn_ms, mitternacht(stunde), mitternacht(tag));
  jetzt.ende_ms = jetzt.beginn_ms + dauer(laenge);
}

}  // namespace

std::string serie_von(const CalendarEvent& termin) {
  for (const char* schluessel : {"graph.serientermin", "ews.serientermin"})
    if (const auto serie = termin.extensions.find(schluessel); serie != termin.extensions.end())
      return serie->second;
  return "";
}

bool ist_eigener(const CalendarEvent& termin) {
  const auto zusage = termin.extensions.find(termin_zusage);
  return zusage == termin.extensions.end() || zusage->second == base::text_of(Zusage::organisator);
}

int64_t erster_tag(const CalendarEvent& termin) {
  const Zeitzone uhr(termin.ganztaegig ? "Etc/UTC" : "");
  return geteilt(*zeit::wanduhr_aus_iso(uhr.wanduhr(termin.beginn_ms)), tag_ms);
}

Serientag::Serientag(const CalendarEvent& serie, Zeitzone zone)
    : zone_(std::move(zone)), ganztaegig_(serie.ganztaegig) {
  if (!ganztaegig_) unterschied_ = erster_tag(serie) - von(serie.beginn_ms);
}

int64_t Serientag::von(int64_t beginn_ms) const {
  if (ganztaegig_ && beginn_ms % tag_ms == 0) return beginn_ms / tag_ms;
  return geteilt(*zeit::wanduhr_aus_iso(zone_.wanduhr(beginn_ms)), tag_ms) + unterschied_;
}

Einzeltermin Serientag::einzeln(int64_t beginn_ms, std::optional<CalendarEvent> termin) const {
  const int64_t tag = von(beginn_ms);
  return {tag, ganztaegig_ ? tag * tag_ms : beginn_ms, std::move(termin)};
}

std::vector<int64_t> serientage(const CalendarEvent& serie, int64_t bis) {
  const auto regel = Wiederholung::aus_rrule(serie.wiederholung.value_or(""));
  if (!regel) return {};
  if (const auto* letzter = std::get_if<BisMs>(&regel->ende))
    bis = std::min(bis, geteilt(letzter->ms, tag_ms));
  std::vector<int64_t> tage = regel->tage_vor(datum(erster_tag(serie)), datum(bis + 1));
  if (const auto* anzahl = std::get_if<uint32_t>(&regel->ende); anzahl && tage.size() > *anzahl)
    tage.resize(*anzahl);
  return tage;
}

bool endet_vor(const CalendarEvent& serie, int64_t tag) {
  const auto tage = serientage(serie, tag + 366);
  return tage.empty() || tage.back() < tag;
}

std::map<int64_t, int64_t> nachfolger(const CalendarEvent& alt, const CalendarEvent& neu, int64_t weiter,
                                      int64_t bis) {
  const auto davor = Wiederholung::aus_rrule(alt.wiederholung.value_or("")),
             danach = Wiederholung::aus_rrule(neu.wiederholung.value_or(""));
  std::map<int64_t, int64_t> paare;
  if (!davor || !danach) {  // only their hours can have changed
    for (int64_t tag = erster_tag(alt); tag <= bis; ++tag) paare.emplace(tag, tag);
    return paare;
  }
  // Another number of weeks makes other rounds: then the same date is only what lies in the same week.
  Wiederholung runden = *danach;
  if (davor->intervall != danach->intervall) runden.intervall = 1;
  constexpr int64_t laengste_runde = 366;
  const std::vector<int64_t> neue =
      serientage(neu, bis + std::max<int64_t>(weiter, 0) + laengste_runde * danach->intervall);
  std::map<int64_t, std::vector<int64_t>> uebrige, freie;  // by their rounds
  std::vector<int64_t> am_selben_tag;
  for (const int64_t tag : serientage(alt, bis)) {
    const int64_t dann = tag + weiter;
    if (std::ranges::binary_search(neue, dann)) {
      paare.emplace(tag, dann);
      am_selben_tag.push_back(dann);
    } else if (dann > erster_tag(neu) || std::ranges::count(danach->tage, wochentag(dann)) == 0) {
      uebrige[runde(runden, erster_tag(neu), dann)].push_back(tag);
    }
  }
  if (davor->takt != danach->takt) return paare;
  for (const int64_t tag : neue)
    if (!std::ranges::binary_search(am_selben_tag, tag))
      freie[runde(runden, erster_tag(neu), tag)].push_back(tag);
  for (const auto& [wann, tage] : uebrige) {
    const auto& dort = freie[wann];
    const size_t zahl = std::min(tage.size(), dort.size());
    const size_t ab = wann == 0 ? tage.size() - zahl : 0;  // the first one may have begun before
    for (size_t i = 0; i < zahl; ++i) paare.emplace(tage[ab + i], dort[i]);
  }
  return paare;
}

int64_t schnitt(const CalendarEvent& alt, const CalendarEvent& neu, const std::vector<Einzeltermin>& einzelne,
                int64_t jetzt) {
  const Zeitzone uhr(alt.ganztaegig ? "Etc/UTC" : "");
  const auto beginnt = [&](int64_t tag) {
    const auto einzeln = std::ranges::find(einzelne, tag, &Einzeltermin::tag);
    if (einzeln != einzelne.end() && einzeln->termin) return einzeln->termin->beginn_ms;
    return uhr.mitgewandert(alt.beginn_ms, uhr.tagesbeginn(erster_tag(alt) * tag_ms),
                            uhr.tagesbeginn(tag * tag_ms));
  };
  int64_t ab = erster_tag(neu);
  for (const auto& [tag, _] : std::views::reverse(nachfolger(alt, neu, 0, ab - 1))) {
    if (tag == erster_tag(alt) || beginnt(tag) <= jetzt) break;
    ab = tag;
  }
  return ab;
}

void zeit_uebernehmen(const CalendarEvent& vorher, const CalendarEvent& neu, CalendarEvent& jetzt) {
  const auto verlegt = [&](const CalendarEvent& termin) {
    return termin.beginn_ms != vorher.beginn_ms || termin.ganztaegig != vorher.ganztaegig;
  };
  if (verlegt(neu) && verlegt(jetzt) && !ist_serie(jetzt))
    wann(jetzt) = wann(neu);
  else
    zeit_uebernehmen(vorher, neu, erster_tag(neu) != erster_tag(vorher), !gleiche_stunde(neu, vorher), jetzt);
}

void eigenes_merken(const CalendarEvent& alt, const Einzeltermin& einzeln, Einzeltermin& jetzt) {
  if (!einzeln.termin || !jetzt.termin) return;
  const CalendarEvent regel = regelhaft(alt, einzeln.eigentlich);
  jetzt.eigener_tag =
      hat_eigenen_tag(regel, einzeln) && erster_tag(*jetzt.termin) == erster_tag(*einzeln.termin);
  jetzt.eigene_stunde = hat_eigene_stunde(regel, einzeln) && gleiche_stunde(*jetzt.termin, *einzeln.termin);
}

void wortlaut_folgen(const CalendarEvent& frueher, const CalendarEvent& jetzt, CalendarEvent& termin) {
  if (termin.titel == frueher.titel) termin.titel = jetzt.titel;
  if (gleicher_text(termin.ort, frueher.ort)) termin.ort = jetzt.ort;
  if (gleicher_text(termin.nachricht, frueher.nachricht) &&
      !gleicher_text(termin.nachricht, jetzt.nachricht)) {
    termin.nachricht = jetzt.nachricht.value_or("");
    termin.html = jetzt.html;
  }
}

CalendarEvent angeglichen(const CalendarEvent& alt, const Einzeltermin& einzeln, const CalendarEvent& neu,
                          const Einzeltermin& dort, bool verlegbar) {
  const CalendarEvent &er = *einzeln.termin, &jetzt = *dort.termin;
  const CalendarEvent frueher = regelhaft(alt, einzeln.eigentlich), regel = regelhaft(neu, dort.eigentlich);
  CalendarEvent soll = regel;
  if (er.titel != frueher.titel) soll.titel = er.titel;
  if (!gleicher_text(er.ort, frueher.ort)) soll.ort = er.ort;
  if (!gleicher_text(er.nachricht, frueher.nachricht)) {
    soll.nachricht = er.nachricht;
    soll.html = er.html;
  }
  zeit_uebernehmen(frueher, er, verlegbar && hat_eigenen_tag(frueher, einzeln),
                   hat_eigene_stunde(frueher, einzeln), soll);

  // Where the provider has dropped what was different, nothing of it is left. Otherwise what says the same as
  // the series does so because somebody wanted it.
  const auto blieb = [&](const auto& war, const auto& ist, const auto& sonst) {
    return gleicher_text(ist, war) && !gleicher_text(ist, sonst);
  };
  const bool verworfen = !blieb(er.titel, jetzt.titel, regel.titel) && !blieb(er.ort, jetzt.ort, regel.ort) &&
                         !blieb(er.nachricht, jetzt.nachricht, regel.nachricht) &&
                         (wann(jetzt) != wann(er) || wann(jetzt) == wann(regel));
  CalendarEvent danach = jetzt;
  if (verworfen) wortlaut_folgen(regel, soll, danach);
  if (wann(jetzt) == wann(er) || wann(jetzt) == wann(regel)) wann(danach) = wann(soll);
  if (ist_eigener(alt)) gaeste_uebernehmen(frueher, er, danach);
  if (danach.teilnehmer != jetzt.teilnehmer)
    for (const auto& [name, wert] : er.extensions)  // who of them needn't come
      if (name.ends_with(".beiwerk")) danach.extensions[name] = wert;
  for (const auto& [name, wert] : er.extensions)  // whether it is private, and the like
    if (const auto serie = alt.extensions.find(name);
        name.ends_with(".merkmale") && serie != alt.extensions.end() && serie->second != wert)
      danach.extensions[name] = wert;
  return danach;
}

}  // namespace tamrek_core
