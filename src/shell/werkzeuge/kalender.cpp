#include <date/tz.h>

#include <algorithm>
#include <chrono>

#include "app/dto/abgleich.h"
#include "app/dto/ablage.h"
#include "app/dto/mail.h"
#include "app/erinnerungen.h"
#include "app/konto.h"
#include "app/leser/ablage.h"
#include "app/leser/dto.h"
#include "app/leser/mail.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "core/wiederholung.h"
#include "core/zeit.h"
#include "core/zeitzone.h"
#include "mitarbeiter/ortszeit.h"
#include "shell/eintraege/einladung.h"
#include "shell/werkzeuge/eintrag.h"
#include "shell/werkzeuge/katalog.h"
#include "shell/werkzeuge/vorbereiten.h"
#include "shell/werkzeuge/zeiten.h"
#include "store/einblick.h"
#include "store/kennungen.h"
#include "store/nachrichten_lesen.h"
#include "store/termine.h"

namespace tamrek::werkzeuge {
namespace {

using std::string;
using tamrek_app::TerminDto;
using tamrek_app::TerminEingabe;

// ---- what is known here

// What a call asks about. Whole days lie between midnights in UTC, so that the days of the window tell which
// of them are in it: at midnight here yesterday isn't over there.
struct Fenster {
  int64_t von = 0, bis = 0, erster_tag = 0, tag_danach = 0;

  bool enthaelt(const TerminDto& termin) const {
    if (termin.ganztaegig) return termin.beginnMs < tag_danach && termin.endeMs > erster_tag;
    return termin.beginnMs < bis && std::max(termin.endeMs, termin.beginnMs + 1) > von;
  }
};

Result<Fenster> fenster(const Argumente& argumente, const char* verkehrt) {
  const Zeitangabe von = TRY(zeit_lesen("vonMs", argumente["vonMs"])),
                   bis = TRY(zeit_lesen("bisMs", argumente["bisMs"]));
  if (von.ms >= bis.als_ende()) return std::unexpected(verkehrt);
  return Fenster{von.ms, bis.als_ende(), von.tag, bis.tag_danach()};
}

TerminDto mit_adressen(tamrek_core::CalendarEvent termin) {
  TerminDto dto = tamrek_app::termin_dto(termin);
  dto.organisator = termin.organisator.transform(mit_adresse);
  dto.teilnehmer = tamrek_app::je(std::move(termin.teilnehmer), mit_adresse);
  return dto;
}

Result<std::vector<TerminDto>> termine_in(Leser& leser, const Argumente& argumente, const Fenster& fenster) {
  auto termine =
      tamrek_app::je(TRY(termine_zwischen(leser.store(), TRY(gemeintes_konto(leser, argumente.konto())),
                                          std::min(fenster.von, fenster.erster_tag),
                                          std::max(fenster.bis, fenster.tag_danach))),
                     mit_adressen);
  std::erase_if(termine, [&](const TerminDto& jeder) { return !fenster.enthaelt(jeder); });
  return termine;
}

// That nothing is known of days which were never fetched doesn't mean that they were free.
std::optional<string> nie_geholt(const Fenster& gefragt) {
  using tamrek_core::zeit::tag_ms;
  const tamrek_core::Zeitzone hier("");
  const int64_t von = now_ms() - tamrek_store::termine_zurueck * tag_ms,
                bis = now_ms() + tamrek_store::termine_voraus * tag_ms;
  if (gefragt.von >= von && gefragt.bis <= bis) return std::nullopt;
  return "Abgeglichen sind nur Termine von " + hier.datum(von).lesbar() + " bis " + hier.datum(bis).lesbar() +
         ". Davor und danach kann es weitere geben, die hier niemand kennt.";
}

bool von_anderen(const TerminDto& termin) {
  return termin.zusage && termin.zusage != base::text_of(tamrek_core::Zusage::organisator);
}

// What the user has declined or its organiser has called off stands apart: it isn't part of the day. Who
// thinks better of an answer needs the invitation, which nobody finds any more.
Ausgang kalender_termine(Leser& leser, const Argumente& argumente) {
  const Fenster gefragt = TRY(fenster(argumente, "„bisMs\" liegt vor „vonMs\"."));
  Json termine = Json::list(), entfallen = Json::list();
  for (const TerminDto& jeder : TRY(termine_in(leser, argumente, gefragt))) {
    Json termin = Json::object({{"kennung", jeder.id},
                                {"titel", jeder.titel},
                                {"beginnMs", jeder.beginnMs},
                                {"endeMs", jeder.endeMs},
                                {"ganztaegig", jeder.ganztaegig},
                                {"ort", jeder.ort},
                                {"organisator", jeder.organisator},
                                {"teilnehmer", Json(jeder.teilnehmer)},
                                {"zusage", jeder.zusage}});
    const bool abgesagt = jeder.zusage == base::text_of(tamrek_core::Zusage::abgesagt);
    if (jeder.entfaellt) termin.set("entfaellt", true);
    if (von_anderen(jeder))
      if (auto einladung =
              einladung_zu(leser.store(), jeder.konto, jeder.titel, jeder.beginnMs, jeder.endeMs);
          einladung && *einladung)
        termin.set("einladung", **einladung);
    (jeder.entfaellt || abgesagt ? entfallen : termine).push_back(std::move(termin));
  }
  Json ergebnis = Json::object({{"termine", std::move(termine)}});
  if (entfallen.size()) ergebnis.set("abgesagte", std::move(entfallen));
  if (auto hinweis = nie_geholt(gefragt)) ergebnis.set("hinweis", std::move(*hinweis));
  return ergebnis;
}

Ausgang kalender_konflikte(Leser& leser, const Argumente& argumente) {
  const Fenster gefragt = TRY(fenster(argumente, "Das Zeitfenster ist ungültig."));
  const string ausser = argumente.text("ausser");
  auto konflikte = TRY(termine_in(leser, argumente, gefragt));
  std::erase_if(konflikte, [&](const TerminDto& jeder) {
    return (!jeder.ganztaegig && jeder.endeMs <= gefragt.von) || jeder.id == ausser;
  });
  return Json::object({{"hinweis",
                        "Nur bekannte, synchronisierte Termine dieses Postfachs. Verfügbarkeit anderer "
                        "Personen oder nicht abgeglichener Kalender ist unbekannt."},
                       {"konflikte", as_json(konflikte)}});
}

// ---- at the provider

Ausgang kalender_lesen(Postfach& postfach, const Argumente& argumente) {
  auto termin = TRY(postfach.termin_beim_anbieter(TRY(argumente.pflicht("kennung"))));
  return Json::object({{"termin", as_json(std::move(termin).transform(mit_adressen))}});
}

constexpr std::string_view ohne_erinnerungen = "Für dieses Postfach sind Erinnerungen ausgeschaltet.";

// Who wants to be reminded has to know whether he will be.
Result<string> erinnerung(Postfach& postfach, const TerminEingabe& termin) {
  const bool haupt = TRY(tamrek_app::hauptkonto(postfach.store())) == postfach.konto();
  const auto speicher =
      TRY(tamrek_app::erinnerungen::Speicher::lesen(postfach.store(), postfach.konto(), haupt));
  if (speicher.minuten < 0) return "keine: " + string(ohne_erinnerungen);
  if (termin.ganztaegig)
    return mitarbeiter::ortszeit(tamrek_app::erinnerungen::beginnt(termin.beginnMs, true) -
                                 speicher.minuten * int64_t{60'000});
  return speicher.minuten == 0 || termin.puenktlich ? "zum Beginn"
                                                    : std::to_string(speicher.minuten) + " Minuten vorher";
}

// The dates of a series, and what became of an invitation, only the provider knows. Whoever looks into the
// calendar next finds them as they are; when it doesn't answer any more, the next sync brings them.
void termine_nachholen(Postfach& postfach) {
  (void)postfach.sync_kalender(now_ms());
}

// When it begins by now, as people say it. A caller who had another zone in mind can tell only by this.
string beginnt(const TerminEingabe& termin) {
  return termin.ganztaegig ? tamrek_core::Zeitzone("UTC").datum(termin.beginnMs).lesbar()
                           : mitarbeiter::ortszeit(termin.beginnMs);
}

// Nobody can be invited to what is there already. So it is made once more, with guests, and the model has to
// know of the one before.
string derselbe_ohne_gaeste(Postfach& postfach, const TerminEingabe& neu) {
  const auto dann = termine_zwischen(postfach.store(), postfach.konto(), neu.beginnMs, neu.beginnMs + 1);
  if (!dann) return "";
  for (const auto& jeder : *dann)
    if (jeder.titel == neu.titel && jeder.beginn_ms == neu.beginnMs && jeder.teilnehmer.empty())
      return jeder.id;
  return "";
}

Ausgang termin_anlegen(Postfach& postfach, const Argumente& argumente, bool puenktlich) {
  TerminEingabe neu{.titel = TRY(argumente.pflicht("titel"))};
  neu.beginnMs = TRY(argumente.zahl("beginnMs"));
  neu.endeMs = argumente.ganzzahl("endeMs").value_or(neu.beginnMs);
  neu.ganztaegig = argumente.ja_nein("ganztaegig").value_or(false);
  neu.ort = argumente.gefuellt("ort");
  neu.nachricht = argumente.gefuellt("text");
  neu.teilnehmer = argumente.liste("teilnehmer");
  neu.serie = argumente.wortlaut("serie");
  neu.puenktlich = puenktlich;
  const string kennung = TRY(postfach.termin_speichern(neu));
  if (neu.serie) termine_nachholen(postfach);
  const string erinnert = erinnerung(postfach, neu).value_or("unbekannt");
  Json ergebnis = Json::object({{"kennung", kennung},
                                {"beginn", beginnt(neu)},
                                {"eingeladen", static_cast<uint64_t>(neu.teilnehmer.size())},
                                {"erinnerung", erinnert}});
  if (erinnert.ends_with(ohne_erinnerungen)) ergebnis.set("hinweis", ohne_erinnerungen);
  if (const string voriger = neu.teilnehmer.empty() ? "" : derselbe_ohne_gaeste(postfach, neu);
      !voriger.empty())
    ergebnis.set("sonst", "Derselbe Termin steht auch ohne Teilnehmende im Kalender, Kennung " + voriger +
                              ". Ist er damit überholt, entferne ihn mit kalender.absagen.");
  return ergebnis;
}

Ausgang kalender_anlegen(Postfach& postfach, const Argumente& argumente) {
  return termin_anlegen(postfach, argumente, false);
}
Ausgang kalender_erinnern(Postfach& postfach, const Argumente& argumente) {
  return termin_anlegen(postfach, argumente, true);
}

Terminzeit zeit_von(const TerminDto& termin) {
  return {termin.beginnMs, termin.endeMs, termin.ganztaegig};
}
void setzen(Json& argumente, const Terminzeit& zeit) {
  argumente.set("beginnMs", zeit.beginn);
  argumente.set("endeMs", zeit.ende);
  if (zeit.ganztaegig) argumente.set("ganztaegig", true);
  if (ist_vorbei(zeit)) argumente.set(vorbei, true);
}

// Of an appointment that nobody else takes part in.
constexpr std::string_view nur_seiner = "_vemraNurSeiner";

// Who has invited him hears nothing of what he does with it here. The user has to see that before he agrees.
void organisator_nennen(const TerminDto& termin, Json& argumente) {
  if (von_anderen(termin) && termin.organisator && !termin.entfaellt)
    argumente.set("_vemraOrganisator", *termin.organisator);
}

// … and so has who asked for it, afterwards.
void nur_hier(const TerminDto& termin, std::string_view was, Json& ergebnis) {
  if (von_anderen(termin) && termin.organisator)
    ergebnis.set("hinweis", string(was) + " " + *termin.organisator +
                                " hat den Termin angesetzt und erfährt davon nichts.");
}

// Which dates of a series a change or a deletion is about.
constexpr std::string_view umfang = "_vemraUmfang";
void umfang_nennen(const TerminDto& termin, Json& argumente) {
  if (termin.serienMaster)
    argumente.set(umfang, "nur diesen einen Termin der Serie");
  else if (termin.serie)
    argumente.set(umfang, "alle Termine der Serie");
}

// Whether dates before the new beginning stay as they are. A series that hasn't begun yet may be meant to
// begin later: then nothing but one of its days is named. On another day it goes as a whole only when that is
// beside its first one.
bool gilt_ab_dann(const TerminDto& bisher, const Argumente& genannt, const Terminzeit& neu) {
  if (!bisher.serie || bisher.serienMaster) return false;
  if (tamrek_app::teilt_serie({bisher.beginnMs, bisher.endeMs, bisher.ganztaegig},
                              {neu.beginn, neu.ende, neu.ganztaegig}, now_ms()))
    return true;
  const auto regel = tamrek_core::Wiederholung::aus_rrule(bisher.wiederholung.value_or(""));
  const tamrek_core::Zeitzone uhr(neu.ganztaegig ? "UTC" : "");
  const auto tageszeit = [&](int64_t ms) { return uhr.wanduhr(ms).substr(10); };
  const bool nur_spaeter = tageszeit(neu.beginn) == tageszeit(bisher.beginnMs) &&
                           tageszeit(neu.ende) == tageszeit(bisher.endeMs) && !genannt.hat("ort") &&
                           !genannt.hat("text");
  if (!regel) return false;
  const tamrek_core::Datum erster = uhr.datum(bisher.beginnMs), tag = uhr.datum(neu.beginn);
  const auto davor = regel->termine_vor(erster, tag);
  return regel->hat_termin_am(erster, tag) ? davor > 0 && !nur_spaeter : davor > 1;
}

// Of a series only the single dates are stored here.
Result<std::optional<TerminDto>> gemeinter_termin(Postfach& postfach, const string& kennung) {
  const string heute = TRY(heutige_kennung(postfach.store(), postfach.konto(), kennung));
  if (auto hier = TRY(termin_lesen(postfach.store(), postfach.konto(), heute)))
    return tamrek_app::termin_dto(std::move(*hier));
  return TRY(postfach.termin_holen(heute));
}

// The id of a series' date may be another's by now. Whoever looks next finds them as they are.
Result<void> termin_festhalten(Postfach& postfach, const string& kennung, Json& argumente) {
  const auto termin = TRY(gemeinter_termin(postfach, kennung));
  if (!termin || !termin->serienMaster) return {};
  const int64_t beginn = argumente[gemeint].int64().value_or(termin->beginnMs);
  argumente.set(gemeint, beginn);
  const auto noch = postfach.noch_derselbe(kennung, beginn);
  if (!noch) termine_nachholen(postfach);
  return noch;
}

// The user has to see when it will be.
Result<void> termin_aenderbar(const Ruf& ruf, Json& argumente) {
  const Argumente genannt(argumente);
  auto postfach = TRY(ruf.state.postfaecher->oeffnen(genannt.konto()));
  const auto bisher = TRY(postfach.termin_holen(genannt.text("kennung")));
  if (!bisher) return std::unexpected("Dieser Termin ist nicht mehr vorhanden.");
  TRY(termin_festhalten(postfach, bisher->id, argumente));
  if (!von_anderen(*bisher) && bisher->teilnehmer.empty()) argumente.set(nur_seiner, true);
  organisator_nennen(*bisher, argumente);
  if (genannt.verdraengt_text(bisher->nachricht.value_or(""))) argumente.set(text_geht, true);
  umfang_nennen(*bisher, argumente);
  if (genannt["beginnMs"].is_null() && genannt["endeMs"].is_null() && !genannt.ja_nein("ganztaegig"))
    return {};
  const Terminzeit neu = TRY(terminzeit(argumente, zeit_von(*bisher)));
  setzen(argumente, neu);
  const bool ab_dann = gilt_ab_dann(*bisher, genannt, neu);
  if (ab_dann && von_anderen(*bisher)) return std::unexpected(string(tamrek_app::fremde_serie));
  if (ab_dann)
    argumente.set(umfang, "die Termine der Serie ab " +
                              tamrek_core::Zeitzone(neu.ganztaegig ? "UTC" : "").datum(neu.beginn).lesbar() +
                              ", frühere bleiben");
  return {};
}

Result<void> termin_anlegbar(const Ruf&, Json& argumente) {
  const Argumente genannt(argumente);
  const string regel = genannt.text("serie");
  const auto serie = tamrek_core::Wiederholung::aus_rrule(regel);
  if (!regel.empty() && !serie)
    return std::unexpected(
        "„" + regel +
        "“ ist keine Wiederholungsregel. „serie\" erwartet eine wie FREQ=WEEKLY;BYDAY=MO oder "
        "FREQ=MONTHLY;COUNT=6, ohne Tag im Monat: Der folgt aus dem Beginn. Eine Serie wie „jeden ersten "
        "Montag im Monat“ gibt es hier nicht; sag das dem Nutzer, statt eine andere anzulegen.");
  const auto teilnehmer = TRY(mailadressen(genannt.liste("teilnehmer")));
  if (!teilnehmer.empty()) argumente.set("teilnehmer", teilnehmer);
  const Terminzeit neu = TRY(terminzeit(argumente, std::nullopt));
  if (neu.beginn == neu.ende && !teilnehmer.empty())
    return std::unexpected("Eine Besprechung endet nicht mit ihrem Beginn. So wäre es eine Erinnerung.");
  setzen(argumente, neu);
  return serie ? beginnt_im_rhythmus(*serie, neu) : Result<void>();
}

// Who wants to be reminded names the time of that, and no length. An appointment would be told of before it.
Result<void> erinnerung_anlegbar(const Ruf& ruf, Json& argumente) {
  Json termin = argumente;
  termin.set("endeMs", argumente["beginnMs"]);
  termin.set("ganztaegig", false);  // a day alone isn't enough
  TRY(termin_anlegbar(ruf, termin));
  for (const std::string_view feld : {std::string_view("beginnMs"), std::string_view("endeMs"), vorbei})
    if (const Json* wert = termin.find(feld)) argumente.set(feld, *wert);
  return {};
}

// What isn't named stays as the provider has it.
Ausgang kalender_speichern(Postfach& postfach, const Argumente& argumente) {
  const string kennung = TRY(argumente.pflicht("kennung"));
  const auto bisher = TRY(postfach.termin_holen(kennung));
  if (!bisher) return std::unexpected("Dieser Termin ist nicht mehr vorhanden.");
  const Terminzeit zeit = TRY(terminzeit(argumente.alle(), zeit_von(*bisher)));
  const TerminEingabe neu{
      .id = kennung,
      .titel = argumente.gefuellt("titel").value_or(bisher->titel),
      .beginnMs = zeit.beginn,
      .endeMs = zeit.ende,
      .ganztaegig = zeit.ganztaegig,
      .ort = argumente.wortlaut("ort") ? argumente.wortlaut("ort") : bisher->ort,
      .nachricht = argumente.kommt_dazu("text")
                       ? angefuegt(bisher->nachricht.value_or(""), argumente.text("text"))
                       : argumente.wortlaut("text"),
      .vorher = tamrek_app::Terminblick{bisher->titel, bisher->beginnMs, bisher->endeMs, bisher->ganztaegig,
                                        bisher->ort, bisher->nachricht},
      .abDann = gilt_ab_dann(*bisher, argumente, zeit)};
  const string danach = TRY(postfach.termin_speichern(neu));
  if (bisher->wiederholung) termine_nachholen(postfach);
  Json ergebnis = Json::object({{"geaendert", true}, {"beginn", beginnt(neu)}, {"kennung", danach}});
  if (neu.abDann)
    ergebnis.set("sonst", "Die Termine davor sind jetzt eine eigene Serie, Kennung " + bisher->id + ".");
  nur_hier(*bisher, "Das gilt nur in diesem Kalender.", ergebnis);
  return ergebnis;
}

Result<void> termin_absagbar(const Ruf& ruf, Json& argumente) {
  const Argumente genannt(argumente);
  auto postfach = TRY(ruf.state.postfaecher->oeffnen(genannt.konto()));
  const string kennung = TRY(genannt.pflicht("kennung"));
  TRY(termin_festhalten(postfach, kennung, argumente));
  if (const auto termin = TRY(gemeinter_termin(postfach, kennung))) {
    organisator_nennen(*termin, argumente);
    umfang_nennen(*termin, argumente);
  }
  return {};
}

Ausgang kalender_absagen(Postfach& postfach, const Argumente& argumente) {
  const string kennung = TRY(argumente.pflicht("kennung"));
  const auto termin = gemeinter_termin(postfach, kennung).value_or(std::nullopt);
  TRY(postfach.termin_entfernen(kennung));
  if (!termin || termin->wiederholung) termine_nachholen(postfach);
  // Only the organiser's word reaches the others.
  const bool fremder = termin && von_anderen(*termin),
             ungesagt = postfach.mitteilung() && postfach.mitteilung()->klage;
  Json ergebnis = Json::object({{"abgesagt", !fremder && !ungesagt}, {"entfernt", true}});
  if (fremder) nur_hier(*termin, "Der Termin steht nur in diesem Kalender nicht mehr.", ergebnis);
  return ergebnis;
}

// With the time that it is about, as the user has to see it.
Result<void> einladung_beantwortbar(const Ruf& ruf, Json& argumente) {
  const Argumente genannt(argumente);
  // Models fill in false. Whoever is told something gets it.
  if (ruf.von_modell() && genannt.gefuellt("kommentar")) argumente.set("senden", true);
  auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
  const auto nachricht = TRY(message(leser, genannt.konto(), TRY(genannt.pflicht("kennung"))));
  if (!nachricht) return {};  // it was moved meanwhile, or isn't here yet
  if (!nachricht->anlass || !nachricht->anlass->beantwortbar)
    return std::unexpected("„" + nachricht->subject + "“ ist keine Einladung, die sich beantworten lässt.");
  argumente.set("_vemraTermin",
                Json::object({{"start", nachricht->anlass->start}, {"ende", nachricht->anlass->ende}}));
  // A yes that the organiser never hears of is hardly what was meant.
  if (genannt.ja_nein("senden") == false) argumente.set("_vemraOrganisator", nachricht->fromLabel);
  return {};
}

Ausgang kalender_einladung_beantworten(AppState& state, const Argumente& argumente) {
  static constexpr std::string_view worte[] = {"zusagen", "vorlaeufig", "absagen"};
  const auto wort = std::ranges::find(worte, TRY(argumente.pflicht("antwort")));
  if (wort == std::end(worte)) return std::unexpected("Unbekannte Einladungsantwort.");
  const auto antwort = static_cast<tamrek_core::Einladungsantwort>(wort - std::begin(worte));
  TRY(einladung_beantworten(state, argumente.konto(), TRY(argumente.pflicht("kennung")), antwort,
                            argumente.wortlaut("kommentar"), argumente.ja_nein("senden").value_or(true)));
  if (auto postfach = state.postfaecher->oeffnen(argumente.konto())) {
    termine_nachholen(*postfach);
    ++*state.sync_stand;
  }
  Json ergebnis = Json::object({{"beantwortet", true}});
  if (argumente.ja_nein("senden") == false)
    ergebnis.set("hinweis", "Das steht nur im eigenen Kalender. Wer eingeladen hat, erfährt davon nichts.");
  return ergebnis;
}

// ---- time zones

using Zeitpunkt = date::sys_time<std::chrono::milliseconds>;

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
  const int64_t ms = argumente.ganzzahl("zeitMs")
                         ? TRY(zeit_lesen("zeitMs", argumente["zeitMs"])).ms
                         : TRY(ortszeit_lesen(TRY(argumente.pflicht("ortszeit")), *zone));
  const Zeitpunkt zeit{std::chrono::milliseconds(ms)};
  return Json::object({{"zeitMs", ms},
                       {"zeitzone", name},
                       {"ortszeit", rfc3339(zeit, *zone)},
                       {"utc", rfc3339(zeit, *date::locate_zone("Etc/UTC"))}});
}

// One's own appointment tells nobody.
Wirkung nur_gemeinsam_folgenreich(const Json& argumente) {
  return argumente.find(nur_seiner) ? Wirkung::aendert : Wirkung::folgenreich;
}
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
                                          R"("type":"string","enum":["zusagen","vorlaeufig","absagen"])"},
                     von = muss(zeit("vonMs",
                                     "JJJJ-MM-TTTHH:MM in Ortszeit, JJJJ-MM-TT oder Millisekunden "
                                     "seit 1970")),
                     bis = muss(zeit("bisMs", "ebenso; ein Tag zählt ganz")),
                     beginn = zeit("beginnMs",
                                   "JJJJ-MM-TTTHH:MM in Ortszeit oder Millisekunden seit 1970; "
                                   "ganztägig JJJJ-MM-TT"),
                     serie = text("serie", "Wiederholungsregel, zum Beispiel FREQ=WEEKLY;BYDAY=MO"),
                     ende =
                         zeit("endeMs",
                              "ebenso; ganztägig der letzte Tag als JJJJ-MM-TT oder die Mitternacht danach");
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
       .argumente = {konto, kennung, text("titel"), beginn, ende, ja_nein("ganztaegig"),
                     auch_leer(text("ort")), auch_leer(text("text")), ergaenzen},
       .beschreibung = "Ändert einen bestehenden Termin. Nicht genannte Felder bleiben bestehen; Teilnehmer "
                       "können hier nicht geändert werden. Mit der Kennung einer Serie (serienMaster) und "
                       "einem späteren beginnMs gilt es von da an, und frühere Termine bleiben. Wer "
                       "teilnimmt, wird benachrichtigt; das benötigt eine Freigabe.",
       .vorbereiten = termin_aenderbar,
       .frage = "Den Termin „{kennung}“ ändern[: {umfang}][. Eine Nachricht darüber bekommen: "
                "{empfaenger}][. Eingeladen hat "
                "{organisator} und erfährt davon nichts].",
       .ziel = Ziel::termin,
       .meldet = true,
       .je_nach = nur_gemeinsam_folgenreich},
      {.name = "kalender.konflikte",
       .recht = R::kalender_lesen,
       .wirkung = W::liest,
       .rumpf = kalender_konflikte,
       .argumente = {konto, von, bis, text("ausser")},
       .beschreibung = "Prüft bekannte lokale Kalenderkonflikte im Zeitraum. Keine Aussage über die "
                       "Verfügbarkeit externer Teilnehmer oder nicht synchronisierter Kalender.",
       .aus_allen = true},
      {.name = "kalender.einladung_beantworten",
       .recht = R::kalender_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = kalender_einladung_beantworten,
       .argumente = {konto, kennung, muss(einladungsantwort), text("kommentar"),
                     ja_nein("senden", "false nur, wenn der Organisator nichts davon erfahren soll")},
       .beschreibung = "Beantwortet eine Besprechungsanfrage anhand ihrer Mailkennung: zusagen, vorlaeufig "
                       "oder absagen. Kann eine Antwort versenden; Freigabe erforderlich. Bei Terminen steht "
                       "die Mailkennung unter einladung.",
       .vorbereiten = einladung_beantwortbar,
       .frage = "Die Einladung „{kennung}“ beantworten: {antwort}[. Die Antwort geht an {empfaenger}][. "
                "Eingeladen hat {organisator} und erfährt davon nichts].",
       .ziel = Ziel::mail,
       .meldet = true},
      {.name = "kalender.termine",
       .recht = R::kalender_lesen,
       .wirkung = W::liest,
       .rumpf = kalender_termine,
       .argumente = {hauptkonto, von, bis},
       .beschreibung =
           "Nennt die Termine in einem Zeitraum, mit Zeit, Ort und Teilnehmenden. Die eigene Zusage steht "
           "dabei. Was der Nutzer oder der Organisator abgesagt hat, steht unter abgesagte. Ganze Tage "
           "liegen zwischen Mitternachten in UTC.",
       .aus_allen = true},
      {.name = "kalender.anlegen",
       .recht = R::kalender_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = kalender_anlegen,
       .argumente = {hauptkonto, muss(text("titel")), muss(beginn), ende, text("ort"),
                     texte("teilnehmer", "Mailadressen"), text("text"), ja_nein("ganztaegig"), serie},
       .beschreibung =
           "Legt einen Termin an. Mit Teilnehmenden geht eine Einladung hinaus. Ohne endeMs dauert er eine "
           "Stunde. Erinnert wird schon vor dem Beginn; zu einer bestimmten Uhrzeit tut es "
           "kalender.erinnern.",
       .vorbereiten = termin_anlegbar,
       .frage = "Den Termin „{titel}“ anlegen[ und {teilnehmer} einladen. Die Einladung geht hinaus].",
       .ziel = Ziel::termin,
       .legt_an = true,
       .je_nach = nur_eingeladen_folgenreich},
      {.name = "kalender.erinnern",
       .recht = R::kalender_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = kalender_erinnern,
       .argumente = {hauptkonto, muss(text("titel", "Woran")),
                     muss(zeit("beginnMs", "Wann: JJJJ-MM-TTTHH:MM in Ortszeit")), text("text"), serie},
       .beschreibung = "Erinnert den Nutzer genau zu dieser Uhrzeit, mit einem Eintrag in seinem Kalender.",
       .vorbereiten = erinnerung_anlegbar,
       .frage = "An „{titel}“ erinnern.",
       .ziel = Ziel::termin,
       .legt_an = true,
       .je_nach = nur_eingeladen_folgenreich},
      {.name = "kalender.absagen",
       .recht = R::kalender_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = kalender_absagen,
       .argumente = {hauptkonto, kennung},
       .beschreibung = "Sagt einen Termin ab und benachrichtigt die Teilnehmenden. Die Kennung einer Serie "
                       "(serienMaster) entfernt alle ihre Termine, auch die vergangenen. Einen, den jemand "
                       "anders angesetzt hat, entfernt es nur aus dem Kalender; absagen kann man ihn mit "
                       "kalender.einladung_beantworten.",
       .vorbereiten = termin_absagbar,
       .frage = "Den Termin „{kennung}“ löschen[: {umfang}][. Eine Absage bekommen: {empfaenger}][. "
                "Eingeladen hat {organisator} und bekommt keine Absage].",
       .ziel = Ziel::termin,
       .meldet = true},
  };
}

}  // namespace tamrek::werkzeuge
