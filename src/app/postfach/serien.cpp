#include "app/postfach/serien.h"

#include "app/postfach/eintrag.h"
#include "base/bytes.h"
#include "core/wiederholung.h"
#include "core/zeit.h"
#include "sync/geduld.h"

// Some providers drop what was different about single dates when their series changes, others leave it as it
// was. So it is read before, carried over, and compared afterwards: only what is missing there is written.
namespace tamrek_app {

using namespace tamrek_core;
using tamrek_core::zeit::tag_ms;
using tamrek_sync::mit_geduld;

namespace {

constexpr std::string_view wechselnummer = "serienwechsel-";

std::optional<Serienwechsel> letzter_stand(const tamrek_store::Versuch& versuch) {
  if (versuch.inhalte.empty()) return std::nullopt;
  auto gelesen = base::from_json<Serienwechsel>(versuch.inhalte.back());
  return gelesen ? std::optional(std::move(*gelesen)) : std::nullopt;
}

// The former series, up to the day before the new one begins.
CalendarEvent verkuerzt(const Serienwechsel& wechsel) {
  CalendarEvent kuerzer = wechsel.bisher;
  auto regel = Wiederholung::aus_rrule(kuerzer.wiederholung.value_or(""));
  if (regel) regel->ende = BisMs{erster_tag(wechsel.neu) * tag_ms - 1000};
  if (regel) kuerzer.wiederholung = regel->rrule();
  return kuerzer;
}

// Whether the former series has no date any more on or after the first day of the new one.
bool ist_geendet(const Serienwechsel& wechsel, const CalendarEvent& dort) {
  const int64_t erster = erster_tag(wechsel.neu);
  const auto tage = serientage(dort, erster + 366);
  return tage.empty() || tage.back() < erster;
}

// One date of a series that was changed by itself.
bool ist_ausnahme(const CalendarEvent& termin) {
  return std::ranges::any_of(termin.extensions, [](const auto& jede) {
    return jede.first.ends_with(".terminart") && base::lower(jede.second) == "exception";
  });
}

// The single dates of `danach`, which is what has become of the series, or the one that takes its place.
Result<void> einzelne_nachtragen(Backend& anbieter, const Serienwechsel& wechsel, const CalendarEvent& danach,
                                 int64_t weiter) {
  if (wechsel.einzelne.empty()) return {};
  const bool neue = danach.id != wechsel.bisher.id;
  const int64_t letzter = std::ranges::max(wechsel.einzelne, {}, &Einzeltermin::tag).tag;
  const auto plaetze = nachfolger(wechsel.bisher, danach, weiter, letzter);
  std::map<int64_t, const Einzeltermin*> soll;
  for (const Einzeltermin& jeder : wechsel.einzelne)
    if (const auto platz = plaetze.find(jeder.tag);
        platz != plaetze.end() && (!neue || jeder.tag >= erster_tag(danach)))
      soll.emplace(platz->second, &jeder);
  std::set<int64_t> tage;
  for (const auto& [tag, _] : soll) tage.insert(tag);

  // One may have to wait until another has left the day to which it goes. What the provider refuses to the
  // end stays when the rule has it.
  constexpr int runden = 4;
  for (int runde = 1; runde <= runden; ++runde) {
    bool fehlte = false;
    for (const Einzeltermin& dort :
         TRY(vom_anbieter(mit_geduld([&] { return anbieter.einzelne(danach, tage); })))) {
      const auto platz = soll.find(dort.tag);
      if (platz == soll.end() || !dort.termin) continue;
      const Einzeltermin& einzeln = *platz->second;
      tamrek_core::Result<void> getan;
      if (!einzeln.termin) {
        if (ist_ausnahme(*dort.termin)) continue;  // somebody has made something of it since
        getan = mit_geduld([&] { return anbieter.event_delete(dort.termin->id, true); });
      } else {
        CalendarEvent wie = angeglichen(wechsel.bisher, einzeln, danach, dort);
        if (wechsel.gezogen == einzeln.tag) {
          wie.beginn_ms = wechsel.dorthin.beginnMs;
          wie.ende_ms = wechsel.dorthin.endeMs;
        }
        if (runde == runden) {
          wie.beginn_ms = dort.termin->beginn_ms;
          wie.ende_ms = dort.termin->ende_ms;
        }
        if (wie == *dort.termin) continue;
        if (const auto ergebnis = mit_geduld([&] { return anbieter.event_save(wie, *dort.termin, true); });
            !ergebnis)
          getan = std::unexpected(ergebnis.error());
      }
      if (!getan && getan.error().unbeantwortet()) return vom_anbieter(getan);
      fehlte = true;
    }
    if (!fehlte) break;
  }
  return {};
}

}  // namespace

Result<std::optional<Serienwechsel>> frueherer_wechsel(Store& store, const std::string& konto,
                                                       const std::string& nummer) {
  const std::string marke = std::string(wechselnummer) + nummer;
  for (const auto& versuch : TRY(versuche(store, konto, marke)))
    if (versuch.anlage.marke == marke) return letzter_stand(versuch);
  return std::nullopt;
}

// `nummer` names the order as long as it may come once more. Answers the id of the series from then on.
Result<std::string> Postfach::serie_umstellen(const std::shared_ptr<Backend>& anbieter,
                                              const std::string& nummer, Serienwechsel wechsel,
                                              const std::optional<std::string>& formular) {
  const std::string marke = std::string(wechselnummer) + nummer;
  const auto vermerken = [&] { return vormerken(store(), konto(), base::to_json(wechsel), marke); };
  tamrek_store::Versuch versuch;
  if (wechsel.teilt) {
    versuch = TRY(vormerken(store(), konto(), wortlaut(wechsel.neu),
                            formular ? std::optional("teilung-" + *formular) : std::nullopt));
    wechsel.anlage = versuch.anlage.marke;
  }
  if (wechsel.marke.empty()) {  // not a repetition
    wechsel.marke = base::random_uuid();
    TRY(versuch_beenden(store(), marke));
    TRY(vermerken());
  }
  if (wechsel.teilt) {
    // The new one is complete before the former one ends: after a kill in between no date is missing. Nobody
    // is invited before that.
    wechsel.neu.id = TRY(anlegen(*anbieter, wechsel.neu, versuch)).id;
    wechsel.neu.wiederkennung = versuch.anlage.marke;
    TRY(vermerken());
    auto geendet = einzelne_nachtragen(*anbieter, wechsel, wechsel.neu, 0);
    if (geendet)
      if (const auto ende =
              mit_geduld([&] { return anbieter->event_save(verkuerzt(wechsel), wechsel.bisher); });
          !ende)
        geendet = vom_anbieter(tamrek_core::Result<void>(std::unexpected(ende.error())));
    if (!geendet && !TRY(serie_klaeren(*anbieter, wechsel))) {
      if (!formular) nur_vermerken(versuch_beenden(store(), versuch.anlage.marke));
      return std::unexpected(geendet.error());
    }
    if (!formular) nur_vermerken(versuch_beenden(store(), versuch.anlage.marke));
    const auto recht = TRY(eingriff({wechsel.neu.id}));
    nur_vermerken(termin_merken(store(), wechsel.neu));
  } else {
    CalendarEvent neu = wechsel.neu;
    if (!wechsel.einzelne.empty()) neu.extensions[spaeter_sagen] = "ja";
    TRY(sichern(anbieter, std::move(neu), wechsel.gesehen, std::nullopt));
  }
  wechsel.gilt = true;
  TRY(vermerken());
  // The user has what he ordered. What is left of it the next sync does, too.
  wechsel.fertig = serie_vollenden(*anbieter, wechsel).has_value();
  if (wechsel.fertig) TRY(vermerken());
  return wechsel.neu.id;
}

// After a failure: whether the former series has ended all the same. If not, the new one goes again, which
// nobody else has heard of.
Result<bool> Postfach::serie_klaeren(Backend& anbieter, const Serienwechsel& wechsel) {
  const auto dort = TRY(vom_anbieter(mit_geduld([&] { return anbieter.event_by_id(wechsel.bisher.id); })));
  if (!dort || ist_geendet(wechsel, *dort)) return true;
  TRY(weg_ist_weg(vom_anbieter(mit_geduld([&] { return anbieter.event_delete(wechsel.neu.id, true); }))));
  return false;
}

// What is to be done once the series has changed. It may have been done in part.
Result<void> Postfach::serie_vollenden(Backend& anbieter, const Serienwechsel& wechsel) {
  const auto einladen = [&](const CalendarEvent& serie) {
    return vom_anbieter(mit_geduld([&] { return anbieter.event_einladen(serie, wechsel.marke); }));
  };
  if (!wechsel.einzelne.empty())
    if (const auto serie = TRY(vom_anbieter(anbieter.event_by_id(wechsel.bisher.id)))) {
      TRY(einzelne_nachtragen(anbieter, wechsel, *serie, wechsel.teilt ? 0 : wechsel.weiter));
      if (!wechsel.teilt && !serie->teilnehmer.empty()) return einladen(*serie);
    }
  return wechsel.teilt ? einladen(wechsel.neu) : Result<void>();
}

// Brings to an end what was begun and got no further, but for the order that is about to go on.
Result<void> Postfach::serien_beenden(const std::string& serie, std::string_view ausser) {
  for (const auto& versuch : TRY(versuche(store(), konto(), wechselnummer))) {
    const std::string& marke = versuch.anlage.marke;
    auto wechsel = letzter_stand(versuch);
    if (!wechsel || wechsel->fertig || marke == std::string(wechselnummer) + std::string(ausser) ||
        (!serie.empty() && wechsel->bisher.id != serie))
      continue;
    const auto allein = serie.empty() ? zugang_.absprache->ordner(wechsel->bisher.id) : nullptr;
    wechsel = TRY(frueherer_wechsel(store(), konto(), marke.substr(wechselnummer.size())));
    if (!wechsel || wechsel->fertig) continue;
    const auto anbieter = TRY(backend());
    if (!wechsel->gilt && wechsel->teilt) {
      if (wechsel->neu.id.empty()) {  // it may have been made all the same
        wechsel->neu.extensions.erase(termin_vorlage);
        const auto fund = anbieter->event_create(
            wechsel->neu, {.marke = wechsel->anlage, .wiederholt = true, .nur_beenden = true});
        if (!fund && fund.error().kind() != ErrorKind::NotFound)
          return vom_anbieter(tamrek_core::Result<void>(std::unexpected(fund.error())));
        wechsel->neu.id = fund.value_or("");
      }
      wechsel->gilt = !wechsel->neu.id.empty() && TRY(serie_klaeren(*anbieter, *wechsel));
    } else if (!wechsel->gilt) {
      const auto dort = TRY(vom_anbieter(anbieter->event_by_id(wechsel->bisher.id)));
      wechsel->gilt = dort && wortlaut(*dort) != wortlaut(wechsel->bisher);
    }
    if (!wechsel->gilt) {
      TRY(versuch_beenden(store(), marke));
      continue;
    }
    TRY(serie_vollenden(*anbieter, *wechsel));
    wechsel->fertig = true;
    TRY(vormerken(store(), konto(), base::to_json(*wechsel), marke));
  }
  return {};
}

}  // namespace tamrek_app
