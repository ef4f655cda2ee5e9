#include "app/leser/dto.h"
#include "app/postfach/eintrag.h"
#include "app/postfach/serien.h"
#include "core/serienzone.h"
#include "core/wiederholung.h"
#include "core/zeit.h"
#include "core/zeitzone.h"
#include "store/nachrichten.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "sync/wiederkehr.h"

// Appointments live at the provider; what it accepted is noted here, so that it shows before the next sync.
namespace tamrek_app {

using namespace tamrek_core;
using tamrek_store::Eintragsart;

namespace {

std::optional<std::string> gefuellt(const std::optional<std::string>& text) {
  if (!text || base::blank(*text)) return std::nullopt;
  return std::string(base::trim(*text));
}

struct Antwort {
  std::string einladung, kommentar;
  int antwort;
  bool senden;
  FIELDS(einladung, kommentar, antwort, senden)
};

// Whole days lie on midnights in UTC, the others on the clocks here.
Zeitzone uhr_fuer(bool ganztaegig) {
  return Zeitzone(ganztaegig ? "Etc/UTC" : "");
}

Terminzeiten zeiten(const CalendarEvent& termin) {
  return {termin.beginn_ms, termin.ende_ms, termin.ganztaegig};
}
std::string tag(const Terminzeiten& zeiten) {
  return uhr_fuer(zeiten.ganztaegig).datum(zeiten.beginnMs).iso();
}

bool faellt_in(const std::string& serie, const CalendarEvent& termin) {
  const auto regel = Wiederholung::aus_rrule(serie);
  const int wochentag = uhr_fuer(termin.ganztaegig).datum(termin.beginn_ms).wochentag;
  return regel && std::ranges::count(regel->tage, static_cast<Wochentag>(wochentag)) != 0;
}

// By how many days all dates of a series move when it gets another first one, and nothing else of its rhythm
// is different: none when each stays on its day, or in its week or month.
int64_t gewandert(const CalendarEvent& bisher, const CalendarEvent& neu) {
  auto davor = Wiederholung::aus_rrule(bisher.wiederholung.value_or("")),
       mit = Wiederholung::aus_rrule(mitgewanderte_serie(bisher, neu).value_or("")),
       genannt = Wiederholung::aus_rrule(neu.wiederholung.value_or(""));
  if (!davor || !mit || !genannt) return 0;
  davor->ende = mit->ende = genannt->ende = {};
  const Datum alt = uhr_fuer(bisher.ganztaegig).datum(bisher.beginn_ms),
              jetzt = uhr_fuer(neu.ganztaegig).datum(neu.beginn_ms);
  const int64_t weiter = erster_tag(neu) - erster_tag(bisher);
  const bool dieselben =
      *davor == *genannt && davor->hat_termin_am(weiter > 0 ? alt : jetzt, weiter > 0 ? jetzt : alt);
  return *mit == *genannt && !dieselben ? weiter : 0;
}

// The rule of a series all of whose dates have moved, the last one as well.
std::optional<std::string> ganz_mitgewandert(const CalendarEvent& bisher, const CalendarEvent& neu) {
  const auto serie = mitgewanderte_serie(bisher, neu);
  auto regel = Wiederholung::aus_rrule(serie.value_or(""));
  auto* bis = regel ? std::get_if<BisMs>(&regel->ende) : nullptr;
  const int64_t weiter = erster_tag(neu) - erster_tag(bisher);
  if (!bis || weiter == 0) return serie;
  bis->ms += weiter * zeit::tag_ms;
  return regel->rrule();
}

// The end of a series that goes on as `neu`: it has a date for each of the former one's that go along, also
// for the last, whatever the weekday.
decltype(Wiederholung::ende) fortgesetztes_ende(const CalendarEvent& bisher, CalendarEvent neu) {
  constexpr int64_t fuenfzig_jahre = 50 * 366;
  const auto davor = Wiederholung::aus_rrule(bisher.wiederholung.value_or(""));
  auto regel = Wiederholung::aus_rrule(neu.wiederholung.value_or(""));
  if (!davor || !regel || davor->ende.index() == 0) return {};
  const auto tage = serientage(bisher, erster_tag(bisher) + fuenfzig_jahre);
  if (tage.empty() || tage.back() < erster_tag(neu)) return davor->ende;
  regel->ende = {};
  neu.wiederholung = regel->rrule();
  const auto plaetze = nachfolger(bisher, neu, 0, tage.back());
  const auto letzter = plaetze.find(tage.back());
  if (letzter == plaetze.end()) return davor->ende;
  if (const auto* bis = std::get_if<BisMs>(&davor->ende))
    return BisMs{bis->ms + (letzter->second - letzter->first) * zeit::tag_ms};
  return static_cast<uint32_t>(serientage(neu, letzter->second).size());
}

std::optional<std::string> fortgesetzt(const CalendarEvent& bisher, const CalendarEvent& neu) {
  auto regel = Wiederholung::aus_rrule(neu.wiederholung.value_or(""));
  if (!regel) return neu.wiederholung;
  regel->ende = fortgesetztes_ende(bisher, neu);
  return regel->rrule();
}

// The rule that a form sends along. An end that it has left as it was may be another one by now.
std::string mit_heutigem_ende(const std::string& serie, const std::string& gesehen,
                              const std::optional<std::string>& heutige) {
  auto neu = Wiederholung::aus_rrule(serie);
  const auto damals = Wiederholung::aus_rrule(gesehen), heute = Wiederholung::aus_rrule(heutige.value_or(""));
  if (!neu || !damals || !heute || neu->ende != damals->ende || heute->ende == damals->ende) return serie;
  neu->ende = heute->ende;
  return neu->rrule();
}

bool in_derselben_woche(int64_t gesehen, int64_t jetzt) {
  return std::abs(gesehen - jetzt) < 7 * zeit::tag_ms;
}

// At some providers the id of a series' date only says which one of them it is. Where others have given the
// series another rhythm, it names quite another day by now, and the series may have another date on the day
// that the user saw.
Result<bool> ist_derselbe(Backend& anbieter, int64_t gesehen, const CalendarEvent& jetzt) {
  const int64_t tag = erster_tag({.beginn_ms = gesehen, .ganztaegig = jetzt.ganztaegig});
  if (erster_tag(jetzt) == tag) return true;
  if (!in_derselben_woche(gesehen, jetzt.beginn_ms)) return false;
  const int64_t mitternacht = uhr_fuer(jetzt.ganztaegig).tagesbeginn(tag * zeit::tag_ms);
  const auto an_dem_tag = TRY(vom_anbieter(anbieter.events(mitternacht, mitternacht + zeit::tag_ms)));
  return std::ranges::none_of(an_dem_tag.termine, [&](const CalendarEvent& jeder) {
    return serie_von(jeder) == serie_von(jetzt) && erster_tag(jeder) == tag;
  });
}

std::unexpected<ApiError> anderer_termin() {
  return std::unexpected(ApiError::ungueltig(
      "Die Serie hat sich inzwischen geändert. Sieh dir bitte noch einmal an, wann dieser "
      "Termin jetzt ist."));
}

bool hat_dateien(const CalendarEvent& termin) {
  return std::ranges::any_of(termin.extensions,
                             [](const auto& jede) { return jede.first.ends_with(".dateien"); });
}

// Others may have let a series begin anew, or end, before the date at which its form was opened.
bool endet_inzwischen(const TerminEingabe& eingabe, const CalendarEvent& bisher) {
  if (!eingabe.terminMs || !eingabe.vorher || !bisher.wiederholung) return false;
  const int64_t tag = erster_tag({.beginn_ms = *eingabe.terminMs, .ganztaegig = eingabe.vorher->ganztaegig});
  CalendarEvent gesehen = bisher;
  gesehen.beginn_ms = eingabe.vorher->beginnMs;
  gesehen.wiederholung = eingabe.vorher->serie;
  return endet_vor(bisher, tag) && !endet_vor(gesehen, tag);
}

// A form that says on which days a series is says so of the rhythm that it showed.
bool hat_anderen_takt(const TerminEingabe& eingabe, const CalendarEvent& bisher) {
  if (!eingabe.serie || !eingabe.vorher) return false;
  auto damals = Wiederholung::aus_rrule(eingabe.vorher->serie.value_or("")),
       heute = Wiederholung::aus_rrule(bisher.wiederholung.value_or(""));
  if (!damals || !heute) return false;
  damals->ende = heute->ende = {};
  std::ranges::sort(damals->tage);
  std::ranges::sort(heute->tage);
  return *damals != *heute;
}

std::unexpected<ApiError> fester_rhythmus() {
  return std::unexpected(
      ApiError::ungueltig("Der Rhythmus dieser Serie lässt sich hier nicht ändern. Verschieben lässt "
                          "sich nur ihre Uhrzeit."));
}

}  // namespace

Result<std::optional<CalendarEvent>> Postfach::termin_beim_anbieter(const std::string& id) {
  const std::string heute = TRY(heutige_kennung(store(), konto(), id));
  return vom_anbieter(TRY(backend())->event_by_id(heute));
}

Result<std::optional<TerminDto>> Postfach::termin_holen(const std::string& id) {
  return TRY(termin_beim_anbieter(id)).transform(termin_dto);
}

// Whoever is invited stays invited, and a second appointment for the others would invite the first ones
// twice.
template <>
Result<CalendarEvent> Postfach::aendern(Backend& anbieter, const CalendarEvent& neu,
                                        const CalendarEvent& vorher, const Anlauf& anlauf) {
  const auto fehlt_in = [](const CalendarEvent& termin) {
    return [&](const Address& gast) { return !eingeladen(termin, gast); };
  };
  if (std::ranges::any_of(neu.teilnehmer, fehlt_in(vorher)) ||
      std::ranges::any_of(vorher.teilnehmer, fehlt_in(neu))) {
    const auto dort = TRY(vom_anbieter(anbieter.event_by_id(neu.id)));
    if (dort && (std::ranges::any_of(neu.teilnehmer, fehlt_in(*dort)) ||
                 std::ranges::any_of(vorher.teilnehmer, [&](const Address& gast) {
                   return !eingeladen(neu, gast) && eingeladen(*dort, gast);
                 })))
      return std::unexpected(
          ApiError::ungueltig("Die Einladung ist beim ersten Speichern schon hinausgegangen. Ihre Teilnehmer "
                              "lassen sich danach nicht mehr ändern."));
  }
  // What becomes of a series is noted by itself: see serien.h.
  auto gesichert = anbieter.event_save(neu, vorher, neu.extensions.contains(spaeter_sagen),
                                       ist_serie(vorher) ? Anlauf() : anlauf);
  if (nur_ungesagt(neu.id, gesichert)) gesichert = neu;
  CalendarEvent termin = TRY(vom_anbieter(std::move(gesichert)));
  termin.extensions.insert(vorher.extensions.begin(),
                           vorher.extensions.end());  // the series that it belongs to
  return termin;
}

bool teilt_serie(const Terminzeiten& bisher, const Terminzeiten& neu, int64_t jetzt) {
  return neu.beginnMs > bisher.beginnMs && bisher.beginnMs < jetzt && tag(bisher) != tag(neu);
}

Result<std::string> Postfach::termin_speichern(const TerminEingabe& eingabe) {
  if (base::blank(eingabe.titel))
    return std::unexpected(ApiError::ungueltig("Ein Termin braucht einen Titel."));
  if (eingabe.endeMs < eingabe.beginnMs)
    return std::unexpected(ApiError::ungueltig("Der Termin endet vor seinem Beginn."));
  const auto bestellen = [&](const std::string& id, auto bisher) -> Result<std::string> {
    const auto anbieter = TRY(backend());
    const auto allein = id.empty() ? nullptr : zugang_.absprache->ordner(id);
    const std::string auftrag = base::to_json(eingabe), nummer = eingabe.formular.value_or("");
    const auto frueher =
        nummer.empty() || id.empty() ? std::nullopt : TRY(frueherer_wechsel(store(), konto(), nummer));
    if (!id.empty()) TRY(serien_beenden(id, frueher && !frueher->gilt ? nummer : ""));
    if (frueher && frueher->gilt && frueher->auftrag == auftrag) return frueher->neu.id;
    // Far from today an appointment is only there. Saving it must not take away what nobody named.
    if (!id.empty() && (!bisher || ist_serie(*bisher))) bisher = TRY(vom_anbieter(anbieter->event_by_id(id)));
    // … nor count from where this very form has ended a series. The rest of it others may have changed since.
    const bool geht_weiter = frueher && (frueher->teilt || !frueher->gilt);
    const std::string fassung = frueher && !frueher->gilt ? frueher->fassung : bisher ? bisher->fassung : "";
    if (bisher && !geht_weiter && endet_inzwischen(eingabe, *bisher)) return anderer_termin();
    if (bisher && ist_serie(*bisher) && geht_weiter) {
      if (bisher->id == frueher->bisher.id)
        bisher->wiederholung = frueher->bisher.wiederholung;
      else
        bisher = frueher->bisher;
    }

    // An earlier attempt of this very form may have changed it.
    if (bisher && !frueher && hat_anderen_takt(eingabe, *bisher)) return anderer_termin();

    if (bisher && eingabe.vorher && !serie_von(*bisher).empty()) {
      const auto dort = TRY(vom_anbieter(anbieter->event_by_id(id)));
      if (dort && dort->beginn_ms != eingabe.beginnMs &&
          !TRY(ist_derselbe(*anbieter, eingabe.vorher->beginnMs, *dort)))
        return anderer_termin();
    }

    CalendarEvent termin = bisher.value_or(CalendarEvent{.id = id, .account = konto()});
    CalendarEvent vorher = termin;
    if (const auto& blick = eingabe.vorher) {
      vorher.titel = base::trim(blick->titel);
      vorher.beginn_ms = blick->beginnMs;
      vorher.ende_ms = blick->endeMs;
      vorher.ganztaegig = blick->ganztaegig;
      vorher.ort = gefuellt(blick->ort);
      if (eingabe.nachricht) vorher.nachricht = blick->nachricht;
      if (eingabe.serie && blick->serie && eingabe.serie != blick->serie) vorher.wiederholung = blick->serie;
    }
    termin.titel = base::trim(eingabe.titel);
    termin.beginn_ms = eingabe.beginnMs;
    termin.ende_ms = eingabe.endeMs;
    termin.ganztaegig = eingabe.ganztaegig;
    termin.ort = gefuellt(eingabe.ort);
    if (base::blank(eingabe.id.value_or(""))) {
      termin.teilnehmer.clear();
      for (const std::string& adresse : eingabe.teilnehmer)
        if (!base::blank(adresse)) termin.teilnehmer.push_back({.email = std::string(base::trim(adresse))});
      if (!termin.teilnehmer.empty()) termin.extensions[termin_zusage] = base::text_of(Zusage::organisator);
    }
    const bool andere_tage = bisher && ist_serie(*bisher) && tag(zeiten(termin)) != tag(zeiten(vorher));
    const bool ab_dann = andere_tage && (eingabe.abDann || teilt_serie(zeiten(vorher), zeiten(termin),
                                                                       dortige_zeit(*anbieter, store())));
    if (auto serie = gefuellt(eingabe.serie); serie || !bisher) {
      if (serie && bisher && eingabe.vorher && eingabe.vorher->serie)
        serie = mit_heutigem_ende(*serie, *eingabe.vorher->serie, bisher->wiederholung);
      termin.wiederholung = serie;
    } else if (andere_tage && !(ab_dann && faellt_in(bisher->wiederholung.value_or(""), termin)))
      termin.wiederholung = mitgewanderte_serie(*bisher, termin);
    // The form counts the dates that go along. Others may have changed since how many that are.
    if (ab_dann && (!gefuellt(eingabe.serie) || termin.wiederholung == fortgesetzt(vorher, termin)))
      termin.wiederholung = fortgesetzt(*bisher, termin);
    if (andere_tage && !termin.wiederholung) return fester_rhythmus();
    if (id.empty() && eingabe.puenktlich) termin.extensions[termin_puenktlich] = "ja";
    if (eingabe.nachricht) termin.nachricht = eingabe.nachricht;
    if (!bisher || !ist_serie(*bisher)) return sichern(anbieter, termin, vorher, eingabe.formular);
    Serienwechsel wechsel{
        .auftrag = auftrag, .bisher = *bisher, .neu = termin, .gesehen = vorher, .fassung = fassung};
    wechsel.teilt = ab_dann;
    if (ab_dann)
      wechsel.neu = TRY(neue_serie(*bisher, termin, vorher));
    else
      wechsel.weiter = gewandert(*bisher, termin);
    if (geht_weiter) {
      wechsel.bisher = frueher->bisher;
      wechsel.einzelne = frueher->einzelne;
      wechsel.marke = frueher->marke;
    } else {
      wechsel.einzelne = TRY(einzelne_lesen(store(), konto(), *anbieter, *bisher));
    }
    wechsel.ab = schnitt(wechsel.bisher, wechsel.neu, wechsel.einzelne, dortige_zeit(*anbieter, store()));
    return serie_umstellen(anbieter, nummer.empty() ? id : nummer, std::move(wechsel), eingabe.formular);
  };
  return speichern<CalendarEvent>(eingabe, [&](const std::string& id, const auto& bisher) {
    return auf_neuem_stand([&] { return bestellen(id, bisher); });
  });
}

// The series that takes the place of `bisher` from the beginning of `neu` on.
Result<CalendarEvent> Postfach::neue_serie(const CalendarEvent& bisher, const CalendarEvent& neu,
                                           const CalendarEvent& vorher) {
  if (!ist_eigener(bisher)) return std::unexpected(ApiError::ungueltig(std::string(fremde_serie)));
  CalendarEvent ab_dann = zusammengefuehrt(vorher, neu, bisher);
  if (!Wiederholung::aus_rrule(bisher.wiederholung.value_or("")) ||
      !Wiederholung::aus_rrule(neu.wiederholung.value_or("")))
    return fester_rhythmus();
  ab_dann.wiederholung = neu.wiederholung;
  ab_dann.id = ab_dann.wiederkennung = "";
  std::erase_if(ab_dann.extensions, [](const auto& jede) {  // what the provider says of the former one alone
    return jede.first.contains('.') && !jede.first.ends_with(".beiwerk");
  });
  ab_dann.extensions[termin_vorlage] = bisher.id;
  return ab_dann;
}

Result<SerienverlusteDto> Postfach::serie_verluste(const TerminEingabe& eingabe) {
  const auto anbieter = TRY(backend());
  const std::string id = TRY(heutige_kennung(store(), konto(), eingabe.id.value_or("")));
  auto bisher = TRY(vom_anbieter(anbieter->event_by_id(id)));
  const bool gezogen = bisher && !serie_von(*bisher).empty();
  if (gezogen) bisher = TRY(vom_anbieter(anbieter->event_by_id(serie_von(*bisher))));
  SerienverlusteDto verluste;
  if (!bisher || !ist_serie(*bisher)) return verluste;
  CalendarEvent neu = *bisher;
  neu.beginn_ms = eingabe.beginnMs;
  neu.ende_ms = eingabe.endeMs;
  neu.ganztaegig = eingabe.ganztaegig;
  neu.wiederholung = eingabe.serie;
  if (gezogen && eingabe.vorher) {
    const Zeitzone uhr = uhr_fuer(neu.ganztaegig);
    neu.beginn_ms = uhr.mitgewandert(bisher->beginn_ms, eingabe.vorher->beginnMs, eingabe.beginnMs);
    neu.wiederholung = ganz_mitgewandert(*bisher, neu);
  }
  const bool teilt = !gezogen && teilt_serie(zeiten(*bisher), zeiten(neu), dortige_zeit(*anbieter, store()));
  const int64_t weiter = gezogen ? erster_tag(neu) - erster_tag(*bisher)
                         : teilt ? 0
                                 : gewandert(*bisher, neu);
  const auto einzelne = TRY(vom_anbieter(anbieter->einzelne(*bisher)));
  if (einzelne.empty()) return verluste;
  const int64_t ab = teilt ? schnitt(*bisher, neu, einzelne, dortige_zeit(*anbieter, store())) : 0;
  const int64_t letzter = std::ranges::max(einzelne, {}, &Einzeltermin::tag).tag;
  const auto plaetze = nachfolger(*bisher, neu, weiter, letzter);
  const auto tage = serientage(neu, letzter + 366);
  for (const Einzeltermin& jeder : einzelne) {
    if (!jeder.termin || jeder.tag < ab) continue;
    const auto platz = plaetze.find(jeder.tag);
    // One that was moved to another day can't stay there where another date takes it, or one on the way.
    const int64_t eigener = erster_tag(*jeder.termin);
    const auto im_weg = [&](int64_t tag) {
      const auto [von, bis] = std::minmax(eigener, platz->second);
      return tag != platz->second && von <= tag && tag <= bis;
    };
    const bool folgt = gezogen && jeder.termin->id == id;
    if (!folgt && (platz == plaetze.end() || (eigener != jeder.tag && std::ranges::any_of(tage, im_weg))))
      verluste.termine.push_back(termin_dto(*jeder.termin));
    else if (hat_dateien(*jeder.termin) && !hat_dateien(*bisher))
      verluste.dateien.push_back(termin_dto(*jeder.termin));
  }
  std::ranges::sort(verluste.termine, {}, &TerminDto::beginnMs);
  std::ranges::sort(verluste.dateien, {}, &TerminDto::beginnMs);
  return verluste;
}

// An order says where one of the dates goes. What that means for the series is on the disk before the
// provider hears of it, so that the same order never moves it any further.
Result<std::string> Postfach::serie_verschieben(const Serienverschiebung& eingabe) {
  const auto bestellen = [&](const std::string& genannte) -> Result<std::string> {
    const auto anbieter = TRY(backend());
    // The series to which the date belongs by now.
    auto gezogen = eingabe.termin ? TRY(termin_holen(*eingabe.termin)) : std::nullopt;
    const std::string id = gezogen ? gezogen->serienMaster.value_or(genannte) : genannte;
    const auto allein = zugang_.absprache->ordner(id);
    const std::string auftrag = base::to_json(eingabe);
    const auto frueher = TRY(frueherer_wechsel(store(), konto(), id));
    if (frueher && frueher->auftrag == auftrag && !frueher->gilt)
      return serie_umstellen(anbieter, id, *frueher);
    TRY(serien_beenden(id));
    if (frueher && frueher->auftrag == auftrag) return id;

    const auto serie = TRY(vom_anbieter(anbieter->event_by_id(id)));
    if (gezogen) gezogen = TRY(termin_holen(*eingabe.termin));  // as it is in this version of the series
    // Another device may have let it begin anew before the date that the user saw.
    const int64_t gesehen =
        erster_tag({.beginn_ms = eingabe.von.beginnMs, .ganztaegig = eingabe.von.ganztaegig});
    if (!serie || (!gezogen && serie->wiederholung && endet_vor(*serie, gesehen)))
      return std::unexpected(ApiError::weg());
    Serienwechsel wechsel{
        .auftrag = auftrag, .bisher = *serie, .neu = *serie, .gesehen = *serie, .fassung = serie->fassung};
    wechsel.einzelne = TRY(einzelne_lesen(store(), konto(), *anbieter, *serie));
    // Another device may have moved them all since the user saw that date: to another hour, or to another day
    // of that week. One that has a time of its own tells nothing of the others. Who only goes on from the
    // last order may still name it by an id that is another date's by now.
    const auto voriger = base::from_json<Serienverschiebung>(frueher ? frueher->auftrag : "");
    const bool geht_weiter =
        voriger && voriger->nach == eingabe.von && zeiten(frueher->neu) == zeiten(*serie);
    Terminzeiten von = eingabe.von;
    if (gezogen && !geht_weiter) {
      const Terminzeiten jetzt{gezogen->beginnMs, gezogen->endeMs, gezogen->ganztaegig};
      const auto einzeln = std::ranges::find_if(wechsel.einzelne, [&](const Einzeltermin& jeder) {
        return jeder.termin && jeder.termin->id == gezogen->id;
      });
      const bool folgt = einzeln == wechsel.einzelne.end() || einzeln->eigentlich == jetzt.beginnMs;
      if (folgt && in_derselben_woche(von.beginnMs, jetzt.beginnMs) && jetzt.ganztaegig == von.ganztaegig)
        von = {jetzt.beginnMs, jetzt.beginnMs + von.endeMs - von.beginnMs, von.ganztaegig};
      if (einzeln != wechsel.einzelne.end() && jetzt == von) wechsel.gezogen = einzeln->tag;
    } else if (geht_weiter && frueher->gezogen) {
      const auto plaetze = nachfolger(frueher->bisher, *serie, frueher->weiter, *frueher->gezogen);
      if (const auto platz = plaetze.find(*frueher->gezogen); platz != plaetze.end())
        wechsel.gezogen = platz->second;
    }
    wechsel.dorthin = eingabe.nach;
    const Zeitzone uhr = uhr_fuer(von.ganztaegig);
    CalendarEvent& neu = wechsel.neu;
    neu.beginn_ms = uhr.mitgewandert(serie->beginn_ms, von.beginnMs, eingabe.nach.beginnMs);
    neu.ende_ms = uhr.mitgewandert(serie->ende_ms, von.endeMs, eingabe.nach.endeMs);
    neu.wiederholung = ganz_mitgewandert(*serie, neu);
    wechsel.weiter = erster_tag(neu) - erster_tag(*serie);
    if (!serie->wiederholung && wechsel.weiter != 0) return fester_rhythmus();
    // In a short month the series has another day than the one to which the user has dragged that date.
    const int64_t bisher = erster_tag({.beginn_ms = von.beginnMs, .ganztaegig = von.ganztaegig}),
                  ziel = bisher + wechsel.weiter;
    if (gezogen && !wechsel.gezogen && wechsel.weiter != 0 &&
        std::ranges::binary_search(serientage(*serie, bisher), bisher) &&
        !std::ranges::binary_search(serientage(neu, ziel), ziel)) {
      wechsel.gezogen = bisher;
      wechsel.einzelne.push_back(
          {bisher, von.beginnMs, TRY(vom_anbieter(anbieter->event_by_id(gezogen->id)))});
    }
    return serie_umstellen(anbieter, id, std::move(wechsel));
  };
  return am_eintrag(Eintragsart::termin, eingabe.id,
                    [&](const std::string& id) { return auf_neuem_stand([&] { return bestellen(id); }); });
}

Result<void> Postfach::noch_derselbe(const std::string& id, int64_t beginn_ms) {
  const auto anbieter = TRY(backend());
  const auto dort = TRY(vom_anbieter(anbieter->event_by_id(TRY(heutige_kennung(store(), konto(), id)))));
  if (dort && !serie_von(*dort).empty() && !TRY(ist_derselbe(*anbieter, beginn_ms, *dort)))
    return anderer_termin();
  return {};
}

Result<void> Postfach::termin_entfernen(const std::string& id, std::optional<int64_t> beginn_ms) {
  if (base::blank(id)) return std::unexpected(ApiError::ungueltig("Kein Termin genannt."));
  const std::string heute = TRY(heutige_kennung(store(), konto(), id));
  const auto hier = TRY(termin_lesen(store(), konto(), heute));
  if (hier && !beginn_ms) beginn_ms = hier->beginn_ms;
  if (beginn_ms && (!hier || !serie_von(*hier).empty())) TRY(noch_derselbe(heute, *beginn_ms));
  if (!TRY(termine_der_serie(store(), konto(), id)).empty()) {
    const auto anbieter = TRY(backend());
    if (const auto serie = TRY(vom_anbieter(anbieter->event_by_id(id))); serie && ist_eigener(*serie))
      TRY(eigene_gaeste(store(), *anbieter, *serie, TRY(vom_anbieter(anbieter->einzelne(*serie))), false));
  }
  const bool unbekannt = TRY(entfernen<CalendarEvent>(id)).unbekannt.has_value();
  // Where others have begun its series anew, a single date goes on under an id that nobody here knows.
  if (unbekannt && hier && !serie_von(*hier).empty()) return std::unexpected(ApiError::weg());
  // Nothing may remind of the dates of a series until the next sync.
  for (const ItemId& termin : TRY(termine_der_serie(store(), konto(), id))) {
    const auto recht = TRY(eingriff({termin}));
    TRY(austragen(store(), Eintragsart::termin, konto(), termin));
  }
  return {};
}

Result<void> Postfach::einladung_beantworten(const std::string& nachricht, Einladungsantwort antwort,
                                             const std::optional<std::string>& kommentar, bool senden,
                                             const Nachsorge& ablegen) {
  if (base::blank(nachricht)) return std::unexpected(ApiError::ungueltig("Keine Nachricht genannt."));
  const auto anbieter = TRY(backend());
  if (!anbieter->capabilities().einladungen)
    return std::unexpected(
        ApiError::ungueltig(konto() +
                            " kann Besprechungsanfragen nicht beantworten — das Postfach ist über einen "
                            "Anbieter angebunden, der dafür keinen Weg hat."));
  const auto vermerken = [&](const ItemId& id) -> tamrek_store::Result<void> {
    static constexpr Zusage zusagen[] = {Zusage::zugesagt, Zusage::vorbehalt, Zusage::abgesagt};
    TRY(set_zusage(store(), konto(), id, zusagen[static_cast<size_t>(antwort)]));
    if (const auto abgelegt = ablegen ? ablegen(store(), id) : Result<void>(); !abgelegt)
      return std::unexpected(tamrek_store::StoreError::datensatz(abgelegt.error().text()));
    return {};
  };
  // Who changes their mind still has the invitation before them, which the first answer has put into the bin.
  ItemId zuletzt;
  const auto beantworten = [&](const ItemId& id) -> Result<void> {
    zuletzt = id;
    const ItemId heute =
        TRY(vom_anbieter(anbieter->einladung_beantworten(id, antwort, kommentar, senden, anlauf_)));
    nur_vermerken(store().gebuendelt([&]() -> tamrek_store::Result<void> {
      TRY(umbenennen(store(), Eintragsart::mail, konto(), id, heute));  // the server may have thrown it away
      return vermerken(heute);
    }));
    return {};
  };
  const auto beantwortet = am_eintrag(Eintragsart::mail, nachricht, [&](const ItemId& id) -> Result<void> {
    // An attempt that got through may have put the invitation into the bin, where it has another id.
    std::string einladung = TRY(wiederkennung_von(store(), Eintragsart::mail, konto(), id));
    if (einladung.empty()) einladung = id;
    const Antwort was{std::move(einladung), kommentar.value_or(""), static_cast<int>(antwort), senden};
    return im_anlauf(base::to_json(was), [&] { return beantworten(id); });
  });
  if (beantwortet || beantwortet.error().grund() != base::Grund::weg) return beantwortet;
  const auto da = TRY(vom_anbieter(anbieter->fetch({zuletzt})));
  if (!da.empty() && std::holds_alternative<Message>(da.front()))
    return std::unexpected(
        ApiError::ungueltig("Der Termin dieser Einladung steht nach einer Absage nicht mehr im Kalender. Der "
                            "Organisator kann dich neu einladen."));
  // Another device may have put it into the bin.
  const auto dort = TRY(verbleib(zugang_, zuletzt, TRY(mail_folders(store(), konto())))).ort;
  if (!dort || dort->id == zuletzt)
    return std::unexpected(
        ApiError::ungueltig("Die Mail mit dieser Einladung wurde woanders gelöscht. Ohne sie lässt sich hier "
                            "nicht antworten: Schreib dem Organisator, oder antworte dort."));
  TRY(umbenennen(store(), Eintragsart::mail, konto(), zuletzt, dort->id));
  return einladung_beantworten(dort->id, antwort, kommentar, senden, ablegen);
}

}  // namespace tamrek_app
