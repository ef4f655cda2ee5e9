#include <date/tz.h>

#include <algorithm>
#include <chrono>
#include <sstream>

#include "app/dto/ablage.h"
#include "app/dto/mail.h"
#include "app/leser/ablage.h"
#include "app/leser/mail.h"
#include "base/unicode.h"
#include "core/wiederholung.h"
#include "core/zeitzone.h"
#include "shell/eintraege/einladung.h"
#include "shell/werkzeuge/katalog.h"

namespace tamrek::werkzeuge {
namespace {

using std::string;
using tamrek_app::TerminDto;
using tamrek_app::TerminEingabe;

// ---- what is known here

Ausgang kalender_termine(Leser& leser, const Argumente& argumente) {
  const int64_t von = TRY(argumente.zahl("vonMs")), bis = TRY(argumente.zahl("bisMs"));
  if (von >= bis) return std::unexpected("„bisMs\" liegt vor „vonMs\".");
  Json termine = Json::list();
  for (const TerminDto& jeder : TRY(tamrek_app::termine(leser, argumente.konto(), von, bis)))
    termine.push_back(Json::object({{"kennung", jeder.id},
                                    {"titel", jeder.titel},
                                    {"beginnMs", jeder.beginnMs},
                                    {"endeMs", jeder.endeMs},
                                    {"ganztaegig", jeder.ganztaegig},
                                    {"ort", jeder.ort}}));
  return Json::object({{"termine", termine}});
}

Ausgang kalender_konflikte(Leser& leser, const Argumente& argumente) {
  const int64_t von = TRY(argumente.zahl("vonMs")), bis = TRY(argumente.zahl("bisMs"));
  if (von >= bis) return std::unexpected("Das Zeitfenster ist ungültig.");
  const string ausser = argumente.text("ausser");
  auto konflikte = TRY(tamrek_app::termine(leser, argumente.konto(), von, bis));
  std::erase_if(konflikte, [&](const TerminDto& jeder) {
    return jeder.beginnMs >= bis || jeder.endeMs <= von || jeder.id == ausser;
  });
  return Json::object({{"hinweis",
                        "Nur bekannte, synchronisierte Termine dieses Postfachs. Verfügbarkeit anderer "
                        "Personen oder nicht abgeglichener Kalender ist unbekannt."},
                       {"konflikte", as_json(konflikte)}});
}

// ---- at the provider

Ausgang kalender_lesen(Postfach& postfach, const Argumente& argumente) {
  return Json::object({{"termin", as_json(TRY(postfach.termin_holen(TRY(argumente.pflicht("kennung")))))}});
}

Ausgang kalender_anlegen(Postfach& postfach, const Argumente& argumente) {
  TerminEingabe neu{.titel = TRY(argumente.pflicht("titel"))};
  neu.beginnMs = TRY(argumente.zahl("beginnMs"));
  neu.endeMs = TRY(argumente.zahl("endeMs"));
  if (neu.endeMs <= neu.beginnMs) return std::unexpected("Das Ende liegt vor dem Beginn.");
  neu.ganztaegig = argumente.ja_nein("ganztaegig").value_or(false);
  neu.ort = argumente.gefuellt("ort");
  neu.nachricht = argumente.gefuellt("text");
  neu.teilnehmer = argumente.liste("teilnehmer");
  neu.serie = argumente.wortlaut("serie");
  const string kennung = TRY(postfach.termin_speichern(neu));
  return Json::object({{"kennung", kennung}, {"eingeladen", static_cast<uint64_t>(neu.teilnehmer.size())}});
}

// When it will be, as the user has to see it. Who names a new beginning alone moves the appointment as it is.
Result<void> termin_vorbereiten(const Ruf& ruf, Json& argumente) {
  const Argumente genannt(argumente);
  auto beginn = genannt.ganzzahl("beginnMs"), ende = genannt.ganzzahl("endeMs");
  if (!beginn && !ende) return {};
  if (const string kennung = genannt.text("kennung"); !kennung.empty() && !(beginn && ende)) {
    const auto bisher = TRY(TRY(ruf.state.postfaecher->oeffnen(genannt.konto())).termin_holen(kennung));
    if (!bisher) return std::unexpected("Dieser Termin ist nicht mehr vorhanden.");
    if (!beginn) beginn = bisher->beginnMs;
    if (!ende) ende = *beginn + bisher->endeMs - bisher->beginnMs;
    argumente.set("beginnMs", *beginn);
    argumente.set("endeMs", *ende);
  }
  if (beginn < ende) return {};
  return std::unexpected("Das Ende muss nach dem Beginn liegen.");
}

Result<void> termin_anlegbar(const Ruf& ruf, Json& argumente) {
  const Argumente genannt(argumente);
  if (const string serie = genannt.text("serie");
      !serie.empty() && !tamrek_core::Wiederholung::aus_rrule(serie))
    return std::unexpected("„" + serie +
                           "“ ist keine Wiederholungsregel. Erwartet wird eine wie FREQ=WEEKLY;BYDAY=MO oder "
                           "FREQ=MONTHLY;COUNT=6, ohne Tag im Monat: Der folgt aus dem Beginn.");
  const auto teilnehmer = TRY(mailadressen(genannt.liste("teilnehmer")));
  if (!teilnehmer.empty()) argumente.set("teilnehmer", teilnehmer);
  return termin_vorbereiten(ruf, argumente);
}

// The rule of a series that is to begin on another day. Providers keep its weekdays apart from the beginning:
// one on Wednesdays that begins on a Thursday would go on on Wednesdays.
Result<std::optional<string>> mitgewanderte_serie(const TerminDto& bisher, int64_t beginn) {
  const tamrek_core::Zeitzone zone(bisher.ganztaegig ? "UTC" : "");
  const auto von = zone.datum(bisher.beginnMs), nach = zone.datum(beginn);
  if (!bisher.wiederholung || von.iso() == nach.iso()) return std::nullopt;
  auto serie = tamrek_core::Wiederholung::aus_rrule(*bisher.wiederholung);
  if (!serie)
    return std::unexpected(
        "Der Rhythmus dieser Serie lässt sich hier nicht ändern. Verschieben lässt sich nur ihre Uhrzeit.");
  for (tamrek_core::Wochentag& tag : serie->tage)
    tag =
        static_cast<tamrek_core::Wochentag>((static_cast<int>(tag) + nach.wochentag - von.wochentag + 7) % 7);
  return serie->rrule();
}

// What isn't named stays as the provider has it.
Ausgang kalender_speichern(Postfach& postfach, const Argumente& argumente) {
  const string kennung = TRY(argumente.pflicht("kennung"));
  const auto bisher = TRY(postfach.termin_holen(kennung));
  if (!bisher) return std::unexpected("Dieser Termin ist nicht mehr vorhanden.");
  const int64_t beginn = argumente.ganzzahl("beginnMs").value_or(bisher->beginnMs);
  const TerminEingabe neu{.id = kennung,
                          .titel = argumente.wortlaut("titel").value_or(bisher->titel),
                          .beginnMs = beginn,
                          .endeMs = argumente.ganzzahl("endeMs").value_or(bisher->endeMs),
                          .ganztaegig = argumente.ja_nein("ganztaegig").value_or(bisher->ganztaegig),
                          .ort = argumente.wortlaut("ort") ? argumente.wortlaut("ort") : bisher->ort,
                          .nachricht = argumente.kommt_dazu("text")
                                           ? angefuegt(bisher->nachricht.value_or(""), argumente.text("text"))
                                           : argumente.wortlaut("text"),
                          .serie = TRY(mitgewanderte_serie(*bisher, beginn))};
  return Json::object({{"geaendert", true}, {"kennung", TRY(postfach.termin_speichern(neu))}});
}

Ausgang kalender_absagen(Postfach& postfach, const Argumente& argumente) {
  TRY(postfach.termin_entfernen(TRY(argumente.pflicht("kennung"))));
  return Json::object({{"abgesagt", true}});
}

// With the time that it is about, as the user has to see it.
Result<void> einladung_beantwortbar(const Ruf& ruf, Json& argumente) {
  const Argumente genannt(argumente);
  auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
  const auto nachricht = TRY(message(leser, genannt.konto(), TRY(genannt.pflicht("kennung"))));
  if (!nachricht) return {};  // it was moved meanwhile, or isn't here yet
  if (!nachricht->anlass || !nachricht->anlass->beantwortbar)
    return std::unexpected("„" + nachricht->subject + "“ ist keine Einladung, die sich beantworten lässt.");
  argumente.set("_vemraTermin",
                Json::object({{"start", nachricht->anlass->start}, {"ende", nachricht->anlass->ende}}));
  return {};
}

Ausgang kalender_einladung_beantworten(AppState& state, const Argumente& argumente) {
  static constexpr std::string_view worte[] = {"zusagen", "vorlaeufig", "absagen"};
  const auto wort = std::ranges::find(worte, TRY(argumente.pflicht("antwort")));
  if (wort == std::end(worte)) return std::unexpected("Unbekannte Einladungsantwort.");
  const auto antwort = static_cast<tamrek_core::Einladungsantwort>(wort - std::begin(worte));
  TRY(einladung_beantworten(state, argumente.konto(), TRY(argumente.pflicht("kennung")), antwort,
                            argumente.wortlaut("kommentar"), argumente.ja_nein("senden").value_or(true)));
  return Json::object({{"beantwortet", true}});
}

// ---- time zones

using Zeitpunkt = date::sys_time<std::chrono::milliseconds>;

std::optional<date::local_seconds> ortszeit_lesen(const string& text) {
  for (const auto& [muster, laenge] :
       {std::pair{"%Y-%m-%dT%H:%M:%S", 19}, {"%Y-%m-%dT%H:%M", 16}, {"%Y-%m-%d", 10}}) {
    date::local_seconds zeit;
    std::istringstream eingabe(text);
    if (text.size() == static_cast<size_t>(laenge) && (eingabe >> date::parse(muster, zeit)) &&
        eingabe.peek() == std::char_traits<char>::eof())
      return zeit;
  }
  return std::nullopt;
}

Result<Zeitpunkt> zeitpunkt(const Argumente& argumente, const date::time_zone& zone) {
  if (const auto ms = argumente.ganzzahl("zeitMs")) {
    // Beyond these the year has no four digits.
    constexpr int64_t fruehestens = -62'167'132'800'000, spaetestens = 253'402'214'400'000;
    if (*ms < fruehestens || *ms > spaetestens) return std::unexpected("Dieser Zeitpunkt ist ungültig.");
    return Zeitpunkt(std::chrono::milliseconds(*ms));
  }
  const auto ortszeit = ortszeit_lesen(TRY(argumente.pflicht("ortszeit")));
  if (!ortszeit) return std::unexpected("Ortszeit bitte als JJJJ-MM-TTTHH:MM angeben.");
  const date::local_info info = zone.get_info(*ortszeit);
  if (info.result == date::local_info::nonexistent)
    return std::unexpected("Diese Ortszeit existiert wegen der Zeitumstellung nicht.");
  if (info.result == date::local_info::ambiguous)
    return std::unexpected(
        "Diese Ortszeit tritt bei der Zeitumstellung zweimal auf. Bitte den gewünschten Zeitpunkt mit "
        "eindeutigem UTC-Bezug klären.");
  return Zeitpunkt(ortszeit->time_since_epoch() - info.first.offset);
}

const date::time_zone* zone_namens(const string& name) {
  try {
    return date::locate_zone(name);
  } catch (const std::runtime_error&) {
    return nullptr;
  }
}

string rfc3339(Zeitpunkt zeit, const date::time_zone& zone) {
  const bool ganze_sekunde = zeit.time_since_epoch().count() % 1000 == 0;
  const auto dort = date::make_zoned(&zone, zeit);
  return ganze_sekunde
             ? date::format("%FT%T%Ez", date::make_zoned(&zone, date::floor<std::chrono::seconds>(zeit)))
             : date::format("%FT%T%Ez", dort);
}

Ausgang zeit_umrechnen(AppState&, const Argumente& argumente) {
  const string name = argumente.wortlaut("zeitzone").value_or("Europe/Berlin");
  const date::time_zone* zone = zone_namens(name);
  if (!zone) return std::unexpected("Unbekannte IANA-Zeitzone.");
  if (argumente.hat("ortszeit") && argumente.hat("zeitMs"))
    return std::unexpected("Bitte entweder Ortszeit oder zeitMs angeben.");
  const Zeitpunkt zeit = TRY(zeitpunkt(argumente, *zone));
  return Json::object({{"zeitMs", int64_t{zeit.time_since_epoch().count()}},
                       {"zeitzone", name},
                       {"ortszeit", rfc3339(zeit, *zone)},
                       {"utc", rfc3339(zeit, *date::locate_zone("Etc/UTC"))}});
}

// One's own appointment tells nobody.
Wirkung nur_eingeladen_folgenreich(const Json& argumente) {
  const Json& teilnehmer = argumente["teilnehmer"];
  const std::string* text = teilnehmer.text();
  const bool laedt_ein = text                   ? !base::blank(*text)
                         : teilnehmer.is_list() ? teilnehmer.size() > 0
                                                : !teilnehmer.is_null();
  return laedt_ein ? Wirkung::folgenreich : Wirkung::aendert;
}

}  // namespace

std::vector<Werkzeug> kalenderwerkzeuge() {
  using R = Recht;
  using W = Wirkung;
  using namespace haeufig;
  constexpr Argument einladungsantwort = {"antwort",
                                          R"("type":"string","enum":["zusagen","vorlaeufig","absagen"])"};
  return {
      {.name = "zeit.umrechnen",
       .recht = R::mail_lesen,
       .wirkung = W::liest,
       .rumpf = zeit_umrechnen,
       .argumente = {text("ortszeit"), zahl("zeitMs"), text("zeitzone")},
       .beschreibung = "Rechnet eine Ortszeit (JJJJ-MM-TTTHH:MM) oder zeitMs korrekt mit einer IANA-Zeitzone "
                       "um. Standard Europe/Berlin. Mehrdeutige Sommerzeitwechsel werden nicht geraten. Vor "
                       "Kalenderänderungen für Zeitangaben nutzen."},
      {.name = "kalender.lesen",
       .recht = R::kalender_lesen,
       .wirkung = W::liest,
       .rumpf = kalender_lesen,
       .argumente = {konto, kennung},
       .beschreibung =
           "Liest einen Termin einschließlich Text, Teilnehmenden und Serienangaben beim Anbieter.",
       .ziel = Ziel::termin},
      {.name = "kalender.speichern",
       .recht = R::kalender_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = kalender_speichern,
       .argumente = {konto, kennung, text("titel"), zahl("beginnMs"), zahl("endeMs"), ja_nein("ganztaegig"),
                     text("ort"), text("text"), ergaenzen},
       .beschreibung =
           "Ändert einen bestehenden Termin. Nicht genannte Felder bleiben bestehen; Teilnehmer können hier "
           "nicht geändert werden. Änderungen können Benachrichtigungen auslösen und benötigen Freigabe.",
       .vorbereiten = termin_vorbereiten,
       .frage = "Den Termin „{kennung}“ ändern[. Davon benachrichtigt: {empfaenger}].",
       .ziel = Ziel::termin,
       .meldet = true},
      {.name = "kalender.konflikte",
       .recht = R::kalender_lesen,
       .wirkung = W::liest,
       .rumpf = kalender_konflikte,
       .argumente = {konto, muss(zahl("vonMs")), muss(zahl("bisMs")), text("ausser")},
       .beschreibung = "Prüft bekannte lokale Kalenderkonflikte im Zeitraum. Keine Aussage über die "
                       "Verfügbarkeit externer Teilnehmer oder nicht synchronisierter Kalender."},
      {.name = "kalender.einladung_beantworten",
       .recht = R::kalender_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = kalender_einladung_beantworten,
       .argumente = {konto, kennung, muss(einladungsantwort), text("kommentar"), ja_nein("senden")},
       .beschreibung = "Beantwortet eine Besprechungsanfrage anhand ihrer Mailkennung: zusagen, vorlaeufig "
                       "oder absagen. Kann eine Antwort versenden; Freigabe erforderlich.",
       .vorbereiten = einladung_beantwortbar,
       .frage = "Die Einladung „{kennung}“ beantworten: {antwort}[. Die Antwort geht an {empfaenger}].",
       .ziel = Ziel::mail,
       .meldet = true},
      {.name = "kalender.termine",
       .recht = R::kalender_lesen,
       .wirkung = W::liest,
       .rumpf = kalender_termine,
       .argumente = {hauptkonto, muss(zahl("vonMs", "Beginn in Millisekunden seit 1970")),
                     muss(zahl("bisMs"))},
       .beschreibung = "Nennt die Termine in einem Zeitraum, mit Zeit, Ort und Teilnehmenden."},
      {.name = "kalender.anlegen",
       .recht = R::kalender_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = kalender_anlegen,
       .argumente = {hauptkonto, muss(text("titel")), muss(zahl("beginnMs")), muss(zahl("endeMs")),
                     text("ort"), texte("teilnehmer", "Mailadressen"), text("text"), ja_nein("ganztaegig"),
                     text("serie", "Wiederholungsregel, zum Beispiel FREQ=WEEKLY;BYDAY=MO")},
       .beschreibung = "Legt einen Termin an. Mit Teilnehmenden geht eine Einladung hinaus.",
       .vorbereiten = termin_anlegbar,
       .frage = "Den Termin „{titel}“ anlegen[ und {teilnehmer} einladen. Die Einladung geht hinaus].",
       .ziel = Ziel::termin,
       .legt_an = true,
       .je_nach = nur_eingeladen_folgenreich},
      {.name = "kalender.absagen",
       .recht = R::kalender_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = kalender_absagen,
       .argumente = {hauptkonto, kennung},
       .beschreibung = "Sagt einen Termin ab und benachrichtigt die Teilnehmenden.",
       .frage = "Den Termin „{kennung}“ absagen[. Eine Absage bekommen: {empfaenger}].",
       .ziel = Ziel::termin,
       .meldet = true},
  };
}

}  // namespace tamrek::werkzeuge
