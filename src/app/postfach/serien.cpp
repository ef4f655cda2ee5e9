#include "app/postfach/serien.h"

#include "app/postfach/eintrag.h"
#include "base/bytes.h"
#include "core/texte.h"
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

// The former series, with the dates that stay.
CalendarEvent verkuerzt(const Serienwechsel& wechsel) {
  CalendarEvent kuerzer = wechsel.bisher;
  auto regel = Wiederholung::aus_rrule(kuerzer.wiederholung.value_or(""));
  if (regel) regel->ende = BisMs{wechsel.ab * tag_ms - 1000};
  if (regel) kuerzer.wiederholung = regel->rrule();
  return kuerzer;
}

// Whether the series is as the order wants it.
bool steht_da(const Serienwechsel& wechsel, CalendarEvent dort) {
  dort.fassung.clear();
  return zusammengefuehrt(wechsel.gesehen, wechsel.neu, dort) == dort;
}

// One date of a series that was changed by itself.
bool ist_ausnahme(const CalendarEvent& termin) {
  return std::ranges::any_of(termin.extensions, [](const auto& jede) {
    return jede.first.ends_with(".terminart") && base::lower(jede.second) == "exception";
  });
}

// The single dates of `danach`, by the days on which it has them now.
std::map<int64_t, const Einzeltermin*> an_ihren_tagen(const Serienwechsel& wechsel,
                                                      const CalendarEvent& danach) {
  const bool neue = danach.id != wechsel.bisher.id,
             gewandert = erster_tag(danach) == erster_tag(wechsel.bisher) + wechsel.weiter;
  const int64_t letzter = std::ranges::max(wechsel.einzelne, {}, &Einzeltermin::tag).tag;
  const auto plaetze = nachfolger(wechsel.bisher, danach, gewandert ? wechsel.weiter : 0, letzter);
  std::map<int64_t, const Einzeltermin*> soll;
  for (const Einzeltermin& jeder : wechsel.einzelne)
    if (const auto platz = plaetze.find(jeder.tag);
        platz != plaetze.end() && (!neue || jeder.tag >= wechsel.ab))
      soll.emplace(platz->second, &jeder);
  return soll;
}

// The dates that go with the former series, or with its rhythm.
std::vector<Einzeltermin> wegfallende(const Serienwechsel& wechsel) {
  std::vector<Einzeltermin> alle = wechsel.einzelne;
  std::set<int64_t> bleiben;
  if (!alle.empty() && !wechsel.teilt)
    for (const auto& [_, einzeln] : an_ihren_tagen(wechsel, wechsel.neu)) bleiben.insert(einzeln->tag);
  std::erase_if(alle, [&](const Einzeltermin& jeder) {
    return wechsel.teilt ? jeder.tag < wechsel.ab : bleiben.contains(jeder.tag);
  });
  return alle;
}

// Whether the date says something else than it did.
bool sagt_neues(const CalendarEvent& vorher, const CalendarEvent& jetzt) {
  return jetzt.titel != vorher.titel || !gleicher_text(jetzt.ort, vorher.ort) ||
         !gleicher_text(jetzt.nachricht, vorher.nachricht) || jetzt.beginn_ms != vorher.beginn_ms ||
         jetzt.ende_ms != vorher.ende_ms;
}

// The single dates of what has become of the series, or of the one that takes its place. Others may change
// that meanwhile, so it goes by what is there until nothing is missing. Each date is written once for the
// place that the series gives it: from then on it belongs to the series, whoever changes that next. Only what
// it says as the series did in any version that this order has seen, it goes on saying as the series does:
// another device that has read both in between takes that for the date's own. Its guests hear of the series
// (`einladung`: that is still to come), and who is invited to one date alone hears of that.
Result<void> einzelne_nachtragen(const Store& store, Backend& anbieter, const Serienwechsel& wechsel,
                                 const ItemId& serie, bool einladung = false) {
  if (wechsel.einzelne.empty()) return {};
  struct Geschrieben {
    int64_t eigentlich, beginn, ende;
  };
  std::map<int64_t, Geschrieben> geschriebene;  // by the days on which the former series has them
  std::vector<CalendarEvent> staende{wechsel.bisher};
  const auto lesen = [&] { return vom_anbieter(mit_geduld([&] { return anbieter.event_by_id(serie); })); };
  auto da = TRY(lesen());
  // One may have to wait until another has left the day to which it goes. What the provider refuses to the
  // end stays on the day of the rule, at its own hour.
  bool verlegbar = true;
  while (da) {
    Result<void> gestoert;
    const CalendarEvent danach = *da;
    const auto soll = an_ihren_tagen(wechsel, danach);
    std::set<int64_t> tage;
    for (const auto& [tag, _] : soll) tage.insert(tag);
    bool getan = false, verweigert = false;
    for (Einzeltermin& dort :
         TRY(vom_anbieter(mit_geduld([&] { return anbieter.einzelne(danach, tage); })))) {
      const auto platz = soll.find(dort.tag);
      if (platz == soll.end() || !dort.termin) continue;
      Einzeltermin einzeln = *platz->second;
      const auto schon = geschriebene.find(einzeln.tag);
      const bool steht = schon != geschriebene.end() && schon->second.eigentlich == dort.eigentlich;
      if (steht && !einzeln.termin) continue;
      // Nobody is invited to a series that may yet go again.
      if (einzeln.termin && wechsel.teilt && !wechsel.gilt)
        einzeln.termin->teilnehmer = wechsel.bisher.teilnehmer;
      Geschrieben dann{dort.eigentlich, 0, 0};
      tamrek_core::Result<void> ergebnis;
      if (!einzeln.termin) {
        if (ist_ausnahme(*dort.termin)) continue;  // somebody has made something of it since
        ergebnis = mit_geduld([&] { return anbieter.event_delete(dort.termin->id, true); });
      } else {
        const CalendarEvent vorher = *dort.termin;
        // It was this very order that has put it there, while others moved the series.
        if (schon != geschriebene.end() && schon->second.beginn == vorher.beginn_ms &&
            schon->second.ende == vorher.ende_ms) {
          dort.termin->beginn_ms = einzeln.termin->beginn_ms;
          dort.termin->ende_ms = einzeln.termin->ende_ms;
        }
        CalendarEvent wie = steht ? vorher : angeglichen(wechsel.bisher, einzeln, danach, dort, verlegbar);
        if (!steht && wechsel.gezogen == einzeln.tag && verlegbar &&
            danach.beginn_ms == wechsel.neu.beginn_ms) {
          wie.beginn_ms = wechsel.dorthin.beginnMs;
          wie.ende_ms = wechsel.dorthin.endeMs;
        }
        for (const CalendarEvent& stand : staende) wortlaut_folgen(stand, danach, wie);
        if (steht && wie == vorher) continue;
        // A meeting that is over follows no more as long as it has what was its own: some providers tell the
        // guests of whatever is written.
        const bool vorbei = wie.ende_ms < dortige_zeit(anbieter, store) && !danach.teilnehmer.empty();
        std::vector<Address> eigene;
        if (ist_eigener(danach) && (danach.id != wechsel.bisher.id || sagt_neues(*einzeln.termin, wie)))
          std::ranges::copy_if(wie.teilnehmer, std::back_inserter(eigene),
                               [&](const Address& gast) { return !eingeladen(wechsel.bisher, gast); });
        if ((wie == vorher && eigene.empty()) || (vorbei && ist_ausnahme(vorher))) continue;
        dann.beginn = wie.beginn_ms;
        dann.ende = wie.ende_ms;
        if (wie != vorher) {
          const bool still = einladung || std::ranges::all_of(vorher.teilnehmer, [&](const Address& gast) {
                               return eingeladen(wie, gast);
                             });
          const auto gesichert = mit_geduld([&] { return anbieter.event_save(wie, vorher, still); });
          if (gesichert)
            wie.teilnehmer = gesichert->teilnehmer;
          else
            ergebnis = std::unexpected(gesichert.error());
        }
        if (ergebnis && !eigene.empty())
          ergebnis = mit_geduld([&] { return anbieter.event_einladen(wie, wechsel.marke, eigene); });
      }
      if (!ergebnis && ist_nur_ungesagt(ergebnis.error())) ergebnis = {};  // the date is as it has to be
      if (!ergebnis && ergebnis.error().unbeantwortet()) return vom_anbieter(ergebnis);
      if (!ergebnis && ergebnis.error().retry()) gestoert = vom_anbieter(ergebnis);
      if (ergebnis) geschriebene.insert_or_assign(einzeln.tag, dann);
      (ergebnis ? getan : verweigert) = true;
    }
    // A server's own trouble says nothing about the date, which is written later.
    if (!gestoert) return gestoert;
    staende.push_back(danach);
    da = TRY(lesen());
    if (getan || !da || da->fassung != danach.fassung) continue;  // others may have moved it under this look
    if (!verweigert || !verlegbar) break;
    verlegbar = false;
  }
  return {};
}

// Tells those who are invited to a date alone that it is off. That makes another version of the series. It
// counts when nothing else was changed there; what others have made of single dates meanwhile counts anyway.
Result<void> ausladen(Store& store, Backend& anbieter, Serienwechsel& wechsel) {
  const std::vector<Einzeltermin> weg = wegfallende(wechsel);
  if (!TRY(eigene_gaeste(store, anbieter, wechsel.bisher, weg, false))) return {};
  const auto dort = TRY(vom_anbieter(mit_geduld([&] { return anbieter.event_by_id(wechsel.bisher.id); })));
  if (!dort || wortlaut(*dort) != wortlaut(wechsel.bisher)) return {};
  auto gelesen = einzelne_lesen(store, dort->account, anbieter, *dort);
  if (!gelesen && gelesen.error().grund() == base::Grund::veraltet) return {};
  auto einzelne = TRY(std::move(gelesen));
  for (Einzeltermin& jeder : einzelne)
    if (const auto vorher = std::ranges::find(weg, jeder.tag, &Einzeltermin::tag);
        vorher != weg.end() && vorher->termin && jeder.termin) {
      jeder.termin->teilnehmer = vorher->termin->teilnehmer;
      jeder.termin->extensions = vorher->termin->extensions;  // who of them needn't come
    }
  wechsel.einzelne = std::move(einzelne);
  wechsel.fassung = dort->fassung;
  return {};
}

}  // namespace

int64_t dortige_zeit(const Backend& anbieter, const Store& store) {
  return anbieter.serverzeit().value_or(store.jetzt());
}

Result<bool> eigene_gaeste(const Store& store, Backend& anbieter, const CalendarEvent& serie,
                           const std::vector<Einzeltermin>& einzelne, bool kommen) {
  bool alle_wie_die_serie = true;
  for (const Einzeltermin& jeder : einzelne) {
    if (!jeder.termin || jeder.termin->ende_ms < dortige_zeit(anbieter, store) || !ist_eigener(serie))
      continue;
    const CalendarEvent& mit = *jeder.termin;
    CalendarEvent ohne = mit;
    if (std::erase_if(ohne.teilnehmer, [&](const Address& gast) { return !eingeladen(serie, gast); }) == 0)
      continue;
    alle_wie_die_serie = false;
    // Where others have changed the rhythm, its id may be another date's by now.
    const auto dort = TRY(vom_anbieter(mit_geduld([&] { return anbieter.event_by_id(mit.id); })));
    if (!dort || dort->beginn_ms != mit.beginn_ms) continue;
    const auto gesagt =
        mit_geduld([&] { return anbieter.event_save(kommen ? mit : ohne, kommen ? ohne : mit); });
    if (!gesagt && (gesagt.error().retry() || gesagt.error().unbeantwortet()))
      return vom_anbieter(tamrek_core::Result<bool>(std::unexpected(gesagt.error())));
  }
  return !alle_wie_die_serie;
}

Result<std::vector<Einzeltermin>> einzelne_lesen(Store& store, const std::string& konto, Backend& anbieter,
                                                 const CalendarEvent& serie) {
  std::optional<Serienwechsel> letzter;
  for (const auto& versuch : TRY(versuche(store, konto, wechselnummer)))
    if (auto wechsel = letzter_stand(versuch); wechsel && wechsel->gilt && wechsel->neu.id == serie.id)
      letzter = std::move(wechsel);
  // Compared with another version of the series, all dates could seem to be called off.
  const auto zu_dieser = [&](std::vector<Einzeltermin> alle) -> Result<std::vector<Einzeltermin>> {
    if (std::ranges::all_of(alle, [](const Einzeltermin& jeder) { return jeder.termin.has_value(); }))
      return alle;
    const auto dort = TRY(vom_anbieter(anbieter.event_by_id(serie.id)));
    if (!dort || dort->fassung != serie.fassung)
      return std::unexpected(ApiError::anbieter(Error::server(412, "Termine einer Serie lesen")));
    return alle;
  };
  // Somebody else may have moved it since.
  if (!letzter || letzter->einzelne.empty() || letzter->neu.beginn_ms != serie.beginn_ms)
    return zu_dieser(TRY(vom_anbieter(anbieter.einzelne(serie))));
  const auto fruehere = an_ihren_tagen(*letzter, serie);
  std::set<int64_t> tage;
  for (const auto& [tag, einzeln] : fruehere)
    if (einzeln->termin) tage.insert(tag);
  auto alle = TRY(vom_anbieter(anbieter.einzelne(serie, tage)));
  for (Einzeltermin& jeder : alle)
    if (const auto frueher = fruehere.find(jeder.tag); frueher != fruehere.end())
      eigenes_merken(letzter->bisher, *frueher->second, jeder);
  return zu_dieser(std::move(alle));
}

Result<std::optional<Serienwechsel>> frueherer_wechsel(Store& store, const std::string& konto,
                                                       const std::string& nummer) {
  const std::string marke = std::string(wechselnummer) + nummer;
  for (const auto& versuch : TRY(versuche(store, konto, marke)))
    if (versuch.anlage.marke == marke) return letzter_stand(versuch);
  return std::nullopt;
}

Result<void> termine_wiedererkennen(tamrek_sync::SyncEngine& zugang, const std::vector<CalendarEvent>& vorher,
                                    const std::vector<CalendarEvent>& jetzt) {
  for (const auto& versuch : TRY(versuche(zugang.store, zugang.account, wechselnummer))) {
    const auto wechsel = letzter_stand(versuch);
    if (!wechsel || !wechsel->teilt || !wechsel->gilt) continue;
    std::map<int64_t, ItemId> neue;  // by their days
    std::set<ItemId> bleiben;
    for (const CalendarEvent& jeder : jetzt) {
      bleiben.insert(jeder.id);
      if (serie_von(jeder) == wechsel->neu.id) neue.emplace(erster_tag(jeder), jeder.id);
    }
    std::map<int64_t, const CalendarEvent*> fruehere;  // by those on which the rule had them
    for (const CalendarEvent& jeder : vorher) {
      if (serie_von(jeder) != wechsel->bisher.id || bleiben.contains(jeder.id)) continue;
      const auto einzeln = std::ranges::find_if(wechsel->einzelne, [&](const Einzeltermin& einer) {
        return einer.termin && einer.termin->id == jeder.id;
      });
      fruehere.emplace(einzeln == wechsel->einzelne.end() ? erster_tag(jeder) : einzeln->tag, &jeder);
    }
    if (fruehere.empty()) continue;
    for (const auto& [alt, neu] : nachfolger(wechsel->bisher, wechsel->neu, 0, fruehere.rbegin()->first)) {
      const auto frueher = fruehere.find(alt);
      if (frueher == fruehere.end()) continue;
      // One that was moved to another day has stayed there, if it could.
      const int64_t tag = erster_tag(*frueher->second);
      const auto heute = neue.find(tag != alt && neue.contains(tag) ? tag : neu);
      if (heute == neue.end()) continue;
      const ItemId& id = frueher->second->id;
      if (const auto recht = zugang.absprache->eingriff({id}))
        TRY(umbenennen(zugang.store, tamrek_store::Eintragsart::termin, zugang.account, id, heute->second));
    }
  }
  return {};
}

// `nummer` names the order as long as it may come once more. Answers the id of the series from then on.
Result<std::string> Postfach::serie_umstellen(const std::shared_ptr<Backend>& anbieter,
                                              const std::string& nummer, Serienwechsel wechsel,
                                              const std::optional<std::string>& formular) {
  const std::string marke = std::string(wechselnummer) + nummer;
  const auto vermerken = [&] { return vormerken(store(), konto(), base::to_json(wechsel), marke); };
  // Of an order that comes once more others may know already: it never begins anew on what they have left.
  const bool nochmals = !wechsel.marke.empty();
  const ApiError ueberholt = ApiError::anbieter(Error::vielleicht_getan());
  const auto aufgeben = [&]() -> Result<void> {
    TRY(eigene_gaeste(store(), *anbieter, wechsel.bisher, wegfallende(wechsel), true));
    return versuch_beenden(store(), marke);
  };
  tamrek_store::Versuch versuch;
  if (wechsel.teilt) {
    versuch = TRY(vormerken(store(), konto(), wortlaut(wechsel.neu),
                            formular ? std::optional("teilung-" + *formular) : std::nullopt));
    wechsel.anlage = versuch.anlage.marke;
  }
  if (!nochmals) {
    wechsel.marke = base::random_uuid();
    TRY(versuch_beenden(store(), marke));
  }
  wechsel.fertig = false;
  TRY(vermerken());
  TRY(ausladen(store(), *anbieter, wechsel));
  wechsel.gesehen.fassung = wechsel.bisher.fassung = wechsel.fassung;
  if (wechsel.teilt) {
    // The new one is complete before the former one ends: after a kill in between no date is missing. Nobody
    // is invited before that.
    wechsel.neu.id = TRY(anlegen(*anbieter, wechsel.neu, versuch)).id;
    wechsel.neu.wiederkennung = versuch.anlage.marke;
    TRY(vermerken());
    auto geendet = einzelne_nachtragen(store(), *anbieter, wechsel, wechsel.neu.id);
    if (geendet && !endet_vor(wechsel.bisher, wechsel.ab))
      if (const auto ende =
              mit_geduld([&] { return anbieter->event_save(verkuerzt(wechsel), wechsel.bisher); });
          !ende)
        geendet = vom_anbieter(tamrek_core::Result<void>(std::unexpected(ende.error())));
    if (!geendet && !TRY(serie_klaeren(*anbieter, wechsel))) {
      const bool veraltet = geendet.error().grund() == base::Grund::veraltet;
      if (!formular || veraltet) nur_vermerken(versuch_beenden(store(), versuch.anlage.marke));
      if (veraltet) TRY(aufgeben());
      return std::unexpected(veraltet && nochmals ? ueberholt : geendet.error());
    }
    if (!formular) nur_vermerken(versuch_beenden(store(), versuch.anlage.marke));
    const auto recht = TRY(eingriff({wechsel.neu.id}));
    nur_vermerken(termin_merken(store(), wechsel.neu));
  } else {
    CalendarEvent neu = wechsel.neu;
    if (!wechsel.einzelne.empty()) neu.extensions[spaeter_sagen] = "ja";
    if (const auto getan = sichern(anbieter, std::move(neu), wechsel.gesehen, std::nullopt); !getan) {
      if (getan.error().grund() == base::Grund::veraltet) {
        // An earlier attempt may have arrived, and others have changed the series again since.
        if (nochmals) TRY(einzelne_nachtragen(store(), *anbieter, wechsel, wechsel.bisher.id));
        TRY(aufgeben());
        if (nochmals) return std::unexpected(ueberholt);
      }
      return std::unexpected(getan.error());
    }
  }
  wechsel.gilt = true;
  TRY(vermerken());
  // The user has what he ordered. What is left of it the next sync does, too.
  wechsel.fertig = serie_vollenden(*anbieter, wechsel).has_value();
  if (wechsel.fertig) TRY(vermerken());
  return wechsel.neu.id;
}

// After a failure: whether the former series has ended all the same. If not, or if somebody has deleted it,
// the new one goes again, which nobody else has heard of.
Result<bool> Postfach::serie_klaeren(Backend& anbieter, const Serienwechsel& wechsel) {
  const auto dort = TRY(vom_anbieter(mit_geduld([&] { return anbieter.event_by_id(wechsel.bisher.id); })));
  if (dort && endet_vor(*dort, wechsel.ab)) return true;
  TRY(weg_ist_weg(vom_anbieter(mit_geduld([&] { return anbieter.event_delete(wechsel.neu.id, true); }))));
  return false;
}

// What is to be done once the series has changed. It may have been done in part.
Result<void> Postfach::serie_vollenden(Backend& anbieter, const Serienwechsel& wechsel) {
  const CalendarEvent& serie = wechsel.neu;
  const bool einladung = wechsel.teilt || (!wechsel.einzelne.empty() && !serie.teilnehmer.empty());
  if (wechsel.teilt) TRY(einzelne_nachtragen(store(), anbieter, wechsel, wechsel.bisher.id));
  TRY(einzelne_nachtragen(store(), anbieter, wechsel, serie.id, einladung));
  if (!einladung) return {};
  // Nobody is invited to what somebody has deleted since.
  if (!TRY(vom_anbieter(mit_geduld([&] { return anbieter.event_by_id(serie.id); })))) return {};
  auto gesagt = mit_geduld([&] { return anbieter.event_einladen(serie, wechsel.marke); });
  if (nur_ungesagt(serie.id, gesagt)) gesagt = {};
  TRY(weg_ist_weg(vom_anbieter(gesagt)));
  // That invites to all dates, also who was left out of some.
  return einzelne_nachtragen(store(), anbieter, wechsel, serie.id);
}

// Brings to an end what was begun and got no further, but for the order that is about to go on.
Result<void> Postfach::serien_beenden(const std::string& serie, std::string_view ausser) {
  Result<void> gestoert;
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
    bool anders = false;  // than before the order, which may never have arrived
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
      anders = dort && wortlaut(*dort) != wortlaut(wechsel->bisher);
      wechsel->gilt = anders && steht_da(*wechsel, *dort);  // else whoever repeats it hears of the others
    }
    if (!wechsel->gilt) TRY(eigene_gaeste(store(), *anbieter, wechsel->bisher, wegfallende(*wechsel), true));
    if (!wechsel->gilt && !anders) {
      TRY(versuch_beenden(store(), marke));
      continue;
    }
    if (const auto vollendet = wechsel->gilt
                                   ? serie_vollenden(*anbieter, *wechsel)
                                   : einzelne_nachtragen(store(), *anbieter, *wechsel, wechsel->bisher.id);
        !vollendet) {
      if (vollendet.error().grund() != base::Grund::gestoert) return vollendet;
      gestoert = vollendet;  // the others can be done all the same
      continue;
    }
    wechsel->fertig = true;
    TRY(vormerken(store(), konto(), base::to_json(*wechsel), marke));
  }
  return gestoert;
}

}  // namespace tamrek_app
