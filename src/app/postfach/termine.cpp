#include "app/leser/dto.h"
#include "app/postfach/eintrag.h"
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

bool eingeladen(const CalendarEvent& termin, const Address& gast) {
  return std::ranges::any_of(
      termin.teilnehmer, [&](const Address& a) { return base::lower(a.email) == base::lower(gast.email); });
}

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

// The rule of a series all of whose dates have moved, the last one as well.
std::optional<std::string> ganz_mitgewandert(const CalendarEvent& bisher, const CalendarEvent& neu) {
  const auto serie = mitgewanderte_serie(bisher, neu);
  auto regel = Wiederholung::aus_rrule(serie.value_or(""));
  auto* bis = regel ? std::get_if<BisMs>(&regel->ende) : nullptr;
  const auto mitternacht = [](const CalendarEvent& termin) {
    return *zeit::zeit_aus_iso(tag(zeiten(termin)) + "T00:00:00Z");
  };
  const int64_t weiter = mitternacht(neu) - mitternacht(bisher);
  if (!bis || weiter == 0) return serie;
  bis->ms += weiter;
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

// Whether the series ends before this day.
bool endet_vor(const CalendarEvent& serie, const Datum& tag) {
  const auto regel = Wiederholung::aus_rrule(serie.wiederholung.value_or(""));
  if (!regel) return false;
  if (const auto* bis = std::get_if<BisMs>(&regel->ende))
    return Zeitzone("Etc/UTC").datum(bis->ms).iso() < tag.iso();
  const auto* anzahl = std::get_if<uint32_t>(&regel->ende);
  return anzahl && regel->termine_vor(uhr_fuer(serie.ganztaegig).datum(serie.beginn_ms), tag) >= *anzahl;
}

// Whether its rule has a date on this day, which may have been called off.
bool hat_termin_am(const CalendarEvent& serie, const Datum& tag) {
  const auto regel = Wiederholung::aus_rrule(serie.wiederholung.value_or(""));
  return regel && !endet_vor(serie, tag) &&
         regel->hat_termin_am(uhr_fuer(serie.ganztaegig).datum(serie.beginn_ms), tag);
}

// What an order makes of a series. It stays on the disk when it is done: the same order may come once more.
struct Serienziel {
  Serienverschiebung auftrag;
  CalendarEvent vorher, neu;
  FIELDS(auftrag, vorher, neu)
};
struct Serienteilung {
  CalendarEvent vorher, neu;
  FIELDS(vorher, neu)
};
std::string teilung(const std::string& formular) {
  return "teilung-" + formular;
}

// What was noted last under this number.
template <class T>
Result<std::optional<T>> vermerkt(Store& store, const std::string& konto, const std::string& nummer) {
  for (const auto& versuch : TRY(versuche(store, konto, nummer)))
    if (versuch.anlage.marke == nummer && !versuch.inhalte.empty())
      if (auto gelesen = base::from_json<T>(versuch.inhalte.back())) return std::move(*gelesen);
  return std::nullopt;
}

// One date of a series that was changed by itself.
bool ist_ausnahme(const CalendarEvent& termin) {
  return std::ranges::any_of(termin.extensions, [](const auto& jede) {
    return jede.first.ends_with(".terminart") && base::lower(jede.second) == "exception";
  });
}

// What a provider refuses for a single date stays as the rule has it. Without an answer it is tried again.
template <class T>
Result<void> soweit_es_geht(const tamrek_core::Result<T>& getan) {
  if (!getan && getan.error().unbeantwortet()) return std::unexpected(vom_anbieter(getan).error());
  return {};
}

// A date that was changed by itself, `einzeln`, is so in the series that takes the place of `alt`, too.
Result<void> ausnahme_uebertragen(Backend& anbieter, const CalendarEvent& alt, const ItemId& einzeln,
                                  const ItemId& danach) {
  const auto bisher = TRY(vom_anbieter(anbieter.event_by_id(einzeln))),
             jetzt = TRY(vom_anbieter(anbieter.event_by_id(danach)));
  if (!bisher || !jetzt) return {};
  const Zeitzone uhr = uhr_fuer(alt.ganztaegig);
  const auto uhrzeit = [&](int64_t ms) { return uhr.wanduhr(ms).substr(11); };
  CalendarEvent regelhaft = alt;
  regelhaft.wiederholung = bisher->wiederholung;
  if (tag(zeiten(*bisher)) == tag(zeiten(*jetzt)) && uhrzeit(bisher->beginn_ms) == uhrzeit(alt.beginn_ms) &&
      uhrzeit(bisher->ende_ms) == uhrzeit(alt.ende_ms)) {
    regelhaft.beginn_ms = bisher->beginn_ms;
    regelhaft.ende_ms = bisher->ende_ms;
  }
  const CalendarEvent neu = zusammengefuehrt(regelhaft, *bisher, *jetzt);
  return neu == *jetzt ? Result<void>() : soweit_es_geht(anbieter.event_save(neu, *jetzt));
}

// What was changed of single dates, or called off, is so in `neu`, too: the series that takes the place of
// `alt`. Only its first date is as the user has just said. Looks ahead a year, as the calendar here does.
Result<void> einzelne_mitnehmen(Backend& anbieter, const CalendarEvent& alt, const CalendarEvent& neu) {
  constexpr int64_t jahr = 366 * zeit::tag_ms;
  const auto liste =
      TRY(vom_anbieter(anbieter.events(neu.beginn_ms - zeit::tag_ms, neu.beginn_ms + jahr + zeit::tag_ms)));
  const std::string erster = tag(zeiten(neu)),
                    letzter = uhr_fuer(neu.ganztaegig).datum(neu.beginn_ms + jahr).iso();
  std::vector<CalendarEvent> bisherige, verlegt;  // … to a day on which the series has none
  std::map<std::string, CalendarEvent> offen;  // dates of the new one that the former one had, by their day
  for (const CalendarEvent& termin : liste.termine) {
    const auto serie = termin_dto(termin).serienMaster;
    const std::string wann = tag(zeiten(termin));
    if (wann < erster || wann >= letzter) continue;
    const Datum datum = uhr_fuer(termin.ganztaegig).datum(termin.beginn_ms);
    if (serie == neu.id && hat_termin_am(alt, datum)) offen.emplace(wann, termin);
    if (serie == alt.id && !endet_vor(neu, datum)) bisherige.push_back(termin);
  }
  // An earlier attempt has ended the former series already, or some of its dates can't be read.
  if (bisherige.empty() || !liste.klagen.empty()) return {};

  std::vector<std::pair<ItemId, CalendarEvent>> ausnahmen;
  for (const CalendarEvent& einzeln : bisherige) {
    const auto danach = offen.find(tag(zeiten(einzeln)));
    if (danach != offen.end()) {
      if (ist_ausnahme(einzeln)) ausnahmen.emplace_back(einzeln.id, danach->second);
      offen.erase(danach);
    } else if (ist_ausnahme(einzeln)) {
      verlegt.push_back(einzeln);
    } else {
      return {};  // another rhythm, in which no date stands for a former one
    }
  }
  // None can pass its neighbours: it came from the nearest day that is left.
  for (const CalendarEvent& einzeln : verlegt) {
    const auto woher = std::ranges::min_element(offen, {}, [&](const auto& tag_und_termin) {
      return std::abs(tag_und_termin.second.beginn_ms - einzeln.beginn_ms);
    });
    if (woher == offen.end()) break;
    ausnahmen.emplace_back(einzeln.id, woher->second);
    offen.erase(woher);
  }
  for (const auto& [einzeln, danach] : ausnahmen)
    if (tag(zeiten(danach)) != erster) TRY(ausnahme_uebertragen(anbieter, alt, einzeln, danach.id));
  for (const auto& [wann, abgesagt] : offen)
    if (wann != erster) TRY(soweit_es_geht(anbieter.event_delete(abgesagt.id)));
  return {};
}

std::unexpected<ApiError> fester_rhythmus() {
  return std::unexpected(
      ApiError::ungueltig("Der Rhythmus dieser Serie lässt sich hier nicht ändern. Verschieben lässt "
                          "sich nur ihre Uhrzeit."));
}

}  // namespace

Result<std::optional<TerminDto>> Postfach::termin_holen(const std::string& id) {
  const std::string heute = TRY(heutige_kennung(store(), konto(), id));
  auto termin = TRY(vom_anbieter(TRY(backend())->event_by_id(heute)));
  if (!termin) return std::nullopt;
  return termin_dto(std::move(*termin));
}

// Whoever is invited stays invited, and a second appointment for the others would invite the first ones
// twice.
template <>
Result<CalendarEvent> Postfach::aendern(Backend& anbieter, const CalendarEvent& neu,
                                        const CalendarEvent& vorher) {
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
  auto termin = TRY(vom_anbieter(anbieter.event_save(neu, vorher)));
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
  return speichern<CalendarEvent>(eingabe, [&](const std::string& id, auto bisher) -> Result<std::string> {
    const auto anbieter = TRY(backend());
    // Far from today an appointment is only there. Saving it must not take away what nobody named.
    if (!id.empty() && (!bisher || ist_serie(*bisher))) bisher = TRY(vom_anbieter(anbieter->event_by_id(id)));
    // … nor count from where this very form has ended a series. The rest of it others may have changed since.
    if (bisher && ist_serie(*bisher) && eingabe.formular)
      if (auto frueher = TRY(vermerkt<Serienteilung>(store(), konto(), teilung(*eingabe.formular)))) {
        if (bisher->id == frueher->vorher.id)
          bisher->wiederholung = std::move(frueher->vorher.wiederholung);
        else
          bisher = std::move(frueher->vorher);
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
    const bool ab_dann =
        andere_tage && (eingabe.abDann || teilt_serie(zeiten(vorher), zeiten(termin), store().jetzt()));
    if (auto serie = gefuellt(eingabe.serie); serie || !bisher) {
      if (serie && bisher && eingabe.vorher && eingabe.vorher->serie)
        serie = mit_heutigem_ende(*serie, *eingabe.vorher->serie, bisher->wiederholung);
      termin.wiederholung = serie;
    } else if (andere_tage && !(ab_dann && faellt_in(bisher->wiederholung.value_or(""), termin)))
      termin.wiederholung = mitgewanderte_serie(*bisher, termin);
    if (andere_tage && !termin.wiederholung) return fester_rhythmus();
    if (id.empty() && eingabe.puenktlich) termin.extensions[termin_puenktlich] = "ja";
    if (eingabe.nachricht) termin.nachricht = eingabe.nachricht;
    if (ab_dann) return serie_teilen(*anbieter, *bisher, termin, vorher, eingabe.formular);
    return sichern(anbieter, termin, vorher, eingabe.formular);
  });
}

// From the beginning of `neu` on the series is another one, and until then it is as before. The new one is
// made first: after a kill in between no date is missing.
Result<std::string> Postfach::serie_teilen(Backend& anbieter, const CalendarEvent& bisher,
                                           const CalendarEvent& neu, const CalendarEvent& vorher,
                                           const std::optional<std::string>& formular) {
  if (const auto zusage = bisher.extensions.find(termin_zusage);
      zusage != bisher.extensions.end() && zusage->second != base::text_of(Zusage::organisator))
    return std::unexpected(ApiError::ungueltig(std::string(fremde_serie)));
  CalendarEvent ab_dann = zusammengefuehrt(vorher, neu, bisher);
  auto regel = Wiederholung::aus_rrule(bisher.wiederholung.value_or("")),
       danach = Wiederholung::aus_rrule(neu.wiederholung.value_or(""));
  if (!regel || !danach) return fester_rhythmus();
  const Datum erster = uhr_fuer(neu.ganztaegig).datum(neu.beginn_ms);
  if (const auto* anzahl = std::get_if<uint32_t>(&danach->ende); anzahl && danach->ende == regel->ende) {
    const Datum beginn = uhr_fuer(bisher.ganztaegig).datum(bisher.beginn_ms);
    danach->ende = *anzahl - std::min(*anzahl - 1, regel->termine_vor(beginn, erster));
  }
  ab_dann.wiederholung = danach->rrule();
  ab_dann.id = ab_dann.wiederkennung = "";
  std::erase_if(ab_dann.extensions, [](const auto& jede) {  // what the provider says of the former one alone
    return jede.first.contains('.') && !jede.first.ends_with(".beiwerk");
  });
  ab_dann.extensions[termin_vorlage] = bisher.id;

  const auto nummer = formular ? std::optional(teilung(*formular)) : std::nullopt;
  auto versuch = TRY(vormerken(store(), konto(), base::to_json(Serienteilung{bisher, ab_dann}), nummer));
  for (std::string& inhalt : versuch.inhalte)
    if (const auto frueher = base::from_json<Serienteilung>(inhalt)) inhalt = base::to_json(frueher->neu);
  CalendarEvent kuerzer = bisher;
  regel->ende = BisMs{*zeit::zeit_aus_iso(erster.iso() + "T00:00:00Z") - 1000};
  kuerzer.wiederholung = regel->rrule();
  // An earlier attempt has come to its end: who took a file from the new series since wants it gone.
  if (versuch.anlage.wiederholt)
    if (const auto dort = TRY(vom_anbieter(anbieter.event_by_id(bisher.id)));
        dort && dort->wiederholung == kuerzer.wiederholung)
      ab_dann.extensions.erase(termin_vorlage);
  ab_dann = TRY(anlegen(anbieter, std::move(ab_dann), versuch));
  ab_dann.wiederkennung = versuch.anlage.marke;
  TRY(einzelne_mitnehmen(anbieter, bisher, ab_dann));
  if (const auto geendet = anbieter.event_save(kuerzer, bisher); !geendet) {
    // Whatever the answer says, the provider may have done it.
    const auto dort = anbieter.event_by_id(bisher.id);
    const bool da = dort && *dort;
    if (!da || (*dort)->wiederholung != kuerzer.wiederholung) {
      // Plainly refused: each date would be there twice.
      if (da && geendet.error().kind() == ErrorKind::Server && !geendet.error().retry())
        (void)anbieter.event_delete(ab_dann.id);
      return std::unexpected(vom_anbieter(geendet).error());
    }
  }
  const auto recht = TRY(eingriff({ab_dann.id}));
  nur_vermerken(termin_merken(store(), ab_dann));
  if (!nummer) nur_vermerken(versuch_beenden(store(), versuch.anlage.marke));
  return ab_dann.id;
}

// An order says where one of the dates goes. What that means for the series is on the disk before the
// provider hears of it, so that the same order never moves it any further.
Result<std::string> Postfach::serie_verschieben(const Serienverschiebung& eingabe) {
  return am_eintrag(Eintragsart::termin, eingabe.id, [&](const std::string& id) -> Result<std::string> {
    const auto anbieter = TRY(backend());
    const std::string nummer = "serie-" + id;
    auto ziel = TRY(vermerkt<Serienziel>(store(), konto(), nummer));
    if (!ziel || ziel->auftrag != eingabe) {
      const auto serie = TRY(vom_anbieter(anbieter->event_by_id(id)));
      if (!serie) return std::unexpected(ApiError::weg());
      // Another device may have moved them all since the user saw that date. Who only goes on from the last
      // order may still name it by an id that is another date's by now.
      const bool geht_weiter =
          ziel && ziel->auftrag.nach == eingabe.von && zeiten(ziel->neu) == zeiten(*serie);
      Terminzeiten von = eingabe.von;
      if (eingabe.termin && !geht_weiter)
        if (const auto jetzt = TRY(termin_holen(*eingabe.termin));
            jetzt && jetzt->ganztaegig == von.ganztaegig)
          von = {jetzt->beginnMs, jetzt->endeMs, jetzt->ganztaegig};
      const Zeitzone uhr = uhr_fuer(von.ganztaegig);
      ziel = Serienziel{eingabe, *serie, *serie};
      ziel->neu.beginn_ms = uhr.mitgewandert(serie->beginn_ms, von.beginnMs, eingabe.nach.beginnMs);
      ziel->neu.ende_ms = uhr.mitgewandert(serie->ende_ms, von.endeMs, eingabe.nach.endeMs);
      ziel->neu.wiederholung = ganz_mitgewandert(*serie, ziel->neu);
      if (!serie->wiederholung && tag(zeiten(*serie)) != tag(zeiten(ziel->neu))) return fester_rhythmus();
      TRY(versuch_beenden(store(), nummer));
      TRY(vormerken(store(), konto(), base::to_json(*ziel), nummer));
    }
    return sichern(anbieter, ziel->neu, ziel->vorher, std::nullopt);
  });
}

Result<void> Postfach::termin_entfernen(const std::string& id) {
  if (base::blank(id)) return std::unexpected(ApiError::ungueltig("Kein Termin genannt."));
  TRY(entfernen<CalendarEvent>(id));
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
  const auto vermerken = [&](const ItemId& id, const Neuanlage& anlage) -> tamrek_store::Result<void> {
    static constexpr Zusage zusagen[] = {Zusage::zugesagt, Zusage::vorbehalt, Zusage::abgesagt};
    TRY(set_zusage(store(), konto(), id, zusagen[static_cast<size_t>(antwort)]));
    if (const auto abgelegt = ablegen ? ablegen(store(), id) : Result<void>(); !abgelegt)
      return std::unexpected(tamrek_store::StoreError::datensatz(abgelegt.error().text()));
    return versuch_beenden(store(), anlage.marke);
  };
  // Who changes their mind still has the invitation before them, which the first answer has put into the bin.
  ItemId zuletzt;
  const auto beantwortet = am_eintrag(Eintragsart::mail, nachricht, [&](const ItemId& id) -> Result<void> {
    zuletzt = id;
    // An attempt that got through may have put the invitation into the bin, where it has another id.
    std::string einladung = TRY(wiederkennung_von(store(), Eintragsart::mail, konto(), id));
    if (einladung.empty()) einladung = id;
    const auto anlage = TRY(vormerken(store(), konto(),
                                      base::to_json(Antwort{std::move(einladung), kommentar.value_or(""),
                                                            static_cast<int>(antwort), senden})))
                            .anlage;
    const auto danach = anbieter->einladung_beantworten(id, antwort, kommentar, senden, anlage);
    if (!danach && nie_eingelassen(anlage, danach.error()))
      nur_vermerken(versuch_beenden(store(), anlage.marke));
    const ItemId heute = TRY(vom_anbieter(danach));
    nur_vermerken(store().gebuendelt([&]() -> tamrek_store::Result<void> {
      TRY(umbenennen(store(), Eintragsart::mail, konto(), id, heute));  // the server may have thrown it away
      return vermerken(heute, anlage);
    }));
    return {};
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
