#include <gmock/gmock.h>

#include <cstdlib>
#include <random>

#include "app/dto/ablage.h"
#include "app/postfach.h"
#include "core/texte.h"
#include "core/zeit.h"
#include "core/zeitzone.h"
#include "kern_hilfen.h"
#include "server/kalender.h"

// Series whose single dates are different, while everything happens to them: with a list of what must be
// there. SERIEN_SCHRITTE and SERIEN_SAAT run it longer, and from another beginning.
namespace tamrek_app {
namespace {

using namespace tamrek_core;
using postfach::anna;

constexpr int64_t stunde = 3'600'000, tag = 24 * stunde;

int64_t umgebung(const char* name, int64_t sonst) {
  const char* wert = std::getenv(name);
  return wert ? std::atoll(wert) : sonst;
}

// One date as it must be: what isn't its own comes from the series.
struct Datumssoll {
  int64_t regeltag;
  bool abgesagt = false;
  std::optional<int64_t> tag = {};
  std::optional<int> stunde = {}, dauer = {};
  std::optional<std::string> titel = {}, ort = {}, text = {};
  bool mit_otto = false;  // who is invited to it alone
};
struct Seriensoll {
  std::string id, titel, ort, text;
  int stunde, dauer;
  std::vector<Datumssoll> termine;
  bool mit_gast = false;
};

template <class Anbieter>
struct Serien : Kern<Anbieter> {
  static constexpr int64_t jetzt = 1'798'887'600'000;  // January 2, 2027, at noon

  server::Mailbox& eva = this->site.add_mailbox("eva@firma.example", "Eva");
  server::Mailbox& otto = this->site.add_mailbox("otto@firma.example", "Otto");
  std::mt19937 zufall{static_cast<unsigned>(umgebung("SERIEN_SAAT", 1))};
  std::vector<Seriensoll> alle;
  Testordner zweite_daten;
  std::shared_ptr<Postfaecher> zweites = std::make_shared<Postfaecher>(zweite_daten.pfad);
  Api zweiter_kern = anderer_kern();
  int nummer = 0, abstuerze = 0;

  Serien() {
    setenv("TZ", "Europe/Berlin", 1);
    this->anbieter.http.set_time(jetzt);
    this->site.set_time(jetzt);
  }
  Api anderer_kern() { return OK(Api::mit_backend(zweite_daten.pfad, this->anbieter.backend(), anna, anna)); }
  int eins_von(size_t wie_vielen) { return static_cast<int>(zufall() % wie_vielen); }

  Postfach geraet(int welches) {
    if (welches == 0) return this->postfach();
    zweiter_kern.postfaecher_setzen(zweites);
    zweiter_kern.bekanntgeben();
    return OK(zweites->oeffnen({}));
  }

  static int64_t um(int64_t am, int uhr) {
    const Zeitzone hier("Europe/Berlin");
    return hier.mitgewandert(hier.tagesbeginn(am * tag), 0, uhr * stunde);
  }
  static std::string zeile(int64_t beginn, int64_t ende, const std::string& titel, const std::string& ort) {
    return Zeitzone("Europe/Berlin").wanduhr(beginn).substr(0, 16) + " " +
           std::to_string((ende - beginn) / stunde) + "h " + titel + " | " + ort;
  }

  // A server that keeps single dates also keeps the former hour of meetings that are over.
  bool steht_fest(bool mit_gast, int64_t beginn) const {
    return mit_gast && this->site.keeps_single_dates && beginn < um(jetzt / tag + 1, 0);
  }

  std::vector<std::string> soll() const {
    std::vector<std::string> zeilen;
    for (const Seriensoll& serie : alle)
      for (const Datumssoll& jeder : serie.termine) {
        if (jeder.abgesagt) continue;
        const int64_t beginn = um(jeder.tag.value_or(jeder.regeltag), jeder.stunde.value_or(serie.stunde));
        if (steht_fest(serie.mit_gast, beginn)) continue;
        zeilen.push_back(zeile(beginn, beginn + jeder.dauer.value_or(serie.dauer) * stunde,
                               jeder.titel.value_or(serie.titel), jeder.ort.value_or(serie.ort)) +
                         " | " + jeder.text.value_or(serie.text) + (jeder.mit_otto ? " | Otto" : ""));
      }
    std::ranges::sort(zeilen);
    return zeilen;
  }
  // At the server.
  std::vector<std::string> ist() {
    std::vector<std::string> zeilen;
    const auto sperre = this->site.lock();
    const int64_t von = *zeit::zeit_aus_iso("2026-10-01T00:00:00Z");
    for (const server::Item& serie : this->box.items("calendar")) {
      if (serie.damaged) continue;
      const auto& termin = *serie.as<server::Event>();
      for (const server::Occurrence& jeder : server::occurrences(termin, von, von + 500 * tag)) {
        if (steht_fest(!termin.attendees.empty(), jeder.start)) continue;
        const auto eigener = termin.exceptions.find(jeder.number);
        const server::Item& dort = eigener == termin.exceptions.end() ? serie : *eigener->second;
        const auto inhalt = this->box.content(dort);
        zeilen.push_back(
            zeile(jeder.start, jeder.end, dort.subject, dort.as<server::Event>()->location) + " | " +
            std::string(base::trim(inhalt->html.empty() ? inhalt->text : text_aus_html(inhalt->html))) +
            (invited(*dort.as<server::Event>(), {{"otto@firma.example"}}) ? " | Otto" : ""));
      }
    }
    std::ranges::sort(zeilen);
    return zeilen;
  }

  // Carries out an order as the program does: again after a lost answer, a kill or a busy server.
  void bestellen(int welches, const std::function<Result<std::string>(Postfach&)>& tun, std::string* id) {
    if (eins_von(2)) {
      using enum server::Fault::Kind;
      const server::Fault::Kind arten[] = {lose, hang_up, refuse, cut};
      const bool exchange = std::is_same_v<Anbieter, postfach::Exchange>;
      const char* schreibend[] = {exchange ? "UpdateItem" : "PATCH",
                                  exchange ? "CreateItem" : "POST /me/events",
                                  exchange ? "DeleteItem" : "DELETE", ""};
      server::Fault stoerung{.kind = arten[eins_von(4)], .match = schreibend[eins_von(4)], .status = 503};
      stoerung.skip = eins_von(4);
      stoerung.times = 1 + eins_von(2);
      stoerung.retry_after = 0;
      if (eins_von(3) == 0) {  // killed, between any two requests
        stoerung = {.kind = hang_up, .skip = eins_von(16), .times = -1};
      }
      this->anbieter.http.fault(stoerung);
    } else if (eins_von(2)) {
      this->anbieter.http.fault(
          {.kind = server::Fault::Kind::delay, .skip = eins_von(24), .before = [this] { anderes_geraet(); }});
    }
    for (int versuch = 0; versuch < 8; ++versuch) {
      Postfach postfach = geraet(welches);
      const auto ergebnis = tun(postfach);
      if (ergebnis) {
        if (id) *id = *ergebnis;
        this->anbieter.http.clear_faults();
        OK(geraet(welches).sync_zubehoer(jetzt));  // does what is left
        return;
      }
      ++abstuerze;
      if (eins_von(2) || versuch > 4) this->anbieter.http.clear_faults();
      letzter_fehler = ergebnis.error().text();
      if (eins_von(2)) (void)geraet(welches).sync_zubehoer(jetzt);
    }
    throw std::runtime_error("never done: " + letzter_fehler);
  }
  std::string letzter_fehler;

  // Somebody changes a single date of the series for which an order is just being carried out.
  Seriensoll* in_arbeit = nullptr;
  const Datumssoll* ihr_termin = nullptr;
  void anderes_geraet() {
    Datumssoll& einer = in_arbeit->termine[static_cast<size_t>(eins_von(in_arbeit->termine.size()))];
    const auto backend = this->anbieter.backend();
    const auto serie = OK(backend->event_by_id(in_arbeit->id));
    if (!serie || einer.abgesagt || &einer == ihr_termin) return;
    for (const Einzeltermin& dort : OK(backend->einzelne(*serie, {einer.regeltag}))) {
      if (dort.tag != einer.regeltag || !dort.termin) continue;
      const bool unveraendert = !einer.titel && !einer.ort && !einer.text && !einer.stunde && !einer.tag &&
                                !einer.dauer && !einer.mit_otto;
      if (unveraendert && eins_von(2)) {
        CalendarEvent neu = *dort.termin;
        neu.titel = *(einer.titel = "Unterwegs" + std::to_string(++nummer));
        OK(backend->event_save(neu, *dort.termin));
      } else {
        einer.abgesagt = true;
        OK(backend->event_delete(dort.termin->id));
      }
      ++zugleich;
    }
  }
  int zugleich = 0;

  void neue_serie(bool mit_gast) {
    const std::string name = "Serie" + std::to_string(++nummer);
    Seriensoll serie{"", name, "Raum " + std::to_string(nummer), "Text " + std::to_string(nummer), 9, 1, {}};
    const int64_t erster = *zeit::zeit_aus_iso("2026-11-03T00:00:00Z") / tag + nummer % 4;
    TerminEingabe neu{.titel = serie.titel, .beginnMs = um(erster, 9), .endeMs = um(erster, 10)};
    neu.ort = serie.ort;
    neu.nachricht = serie.text;
    neu.serie = "FREQ=WEEKLY;COUNT=24";
    neu.formular = name;
    if (mit_gast) neu.teilnehmer = {"eva@firma.example"};
    serie.mit_gast = mit_gast;
    for (int i = 0; i < 24; ++i) serie.termine.push_back({erster + 7 * i});
    Postfach postfach = geraet(0);
    serie.id = OK(postfach.termin_speichern(neu));
    alle.push_back(std::move(serie));
  }

  // The date as the user sees it.
  CalendarEvent termin(const Seriensoll& serie, const Datumssoll& wo) {
    const int64_t beginn = um(wo.tag.value_or(wo.regeltag), wo.stunde.value_or(serie.stunde));
    for (const CalendarEvent& jeder : OK(this->anbieter.backend()->events(beginn, beginn + 1000)).termine)
      if (jeder.beginn_ms == beginn && termin_dto_serie(jeder) == serie.id) return jeder;
    throw std::runtime_error("missing: " + serie.titel + " " + zeit::iso_aus_zeit(beginn));
  }
  static std::string termin_dto_serie(const CalendarEvent& jeder) {
    for (const auto& [name, wert] : jeder.extensions)
      if (name.ends_with(".serientermin")) return wert;
    return "";
  }
  static Terminblick blick(const CalendarEvent& t) {
    return {t.titel, t.beginn_ms, t.ende_ms, t.ganztaegig, t.ort, t.nachricht, t.wiederholung};
  }
  static TerminEingabe form(const CalendarEvent& t) {
    TerminEingabe eingabe{.id = t.id, .titel = t.titel, .beginnMs = t.beginn_ms, .endeMs = t.ende_ms};
    eingabe.ort = t.ort;
    eingabe.vorher = blick(t);
    return eingabe;
  }
  std::string neues_formular() { return "f" + std::to_string(++nummer); }

  // Never that of a single date: only the device that takes the series there knows afterwards whose it was.
  int serienstunde() { return 7 + 2 * eins_von(6); }

  std::string schritt() {
    Seriensoll& serie = alle[static_cast<size_t>(eins_von(alle.size()))];
    const int welches = eins_von(2), was = eins_von(11);
    const auto stelle = static_cast<size_t>(eins_von(serie.termine.size()));
    Datumssoll& einer = serie.termine[stelle];
    in_arbeit = &serie;
    ihr_termin = &einer;
    const std::string wo = serie.titel + "[" + std::to_string(stelle) + "] ";
    if ((was < 7 || was == 10) && steht_fest(serie.mit_gast, um(einer.tag.value_or(einer.regeltag), 0)))
      return "";
    if (was == 10) {  // somebody is invited to a single date, as other programs can
      if (einer.abgesagt || einer.mit_otto || !serie.mit_gast) return "";
      const CalendarEvent jetzt = termin(serie, einer);
      CalendarEvent neu = jetzt;
      neu.teilnehmer.push_back({.email = "otto@firma.example"});
      OK(this->anbieter.backend()->event_save(neu, jetzt));
      einer.mit_otto = true;
      return wo + "with Otto";
    }
    if (was < 5) {  // a single date
      if (einer.abgesagt) return "";
      const CalendarEvent jetzt = termin(serie, einer);
      TerminEingabe eingabe = form(jetzt);
      eingabe.formular = neues_formular();
      if (was == 0) {
        einer.abgesagt = true;
        bestellen(
            welches,
            [&](Postfach& p) -> Result<std::string> {
              TRY(p.termin_entfernen(jetzt.id));
              return std::string();
            },
            nullptr);
        return wo + "called off";
      }
      if (was == 1) eingabe.titel = *(einer.titel = "Eigen" + std::to_string(nummer));
      if (was == 2) eingabe.ort = *(einer.ort = "Saal " + std::to_string(nummer));
      if (was == 3) {
        eingabe.nachricht = *(einer.text = "Agenda " + std::to_string(nummer));
        eingabe.vorher->nachricht = OK(geraet(welches).termin_holen(jetzt.id)).value().nachricht;
      }
      if (was == 4) {
        const int uhr = eins_von(6) ? 8 + 2 * eins_von(6) : serie.stunde, weiter = eins_von(3) ? 0 : 1;
        const int dauer = eins_von(2) ? 1 : 2;
        eingabe.beginnMs = um(einer.regeltag + weiter, uhr);
        eingabe.endeMs = eingabe.beginnMs + dauer * stunde;
        einer.tag = weiter ? std::optional(einer.regeltag + weiter) : std::nullopt;
        einer.stunde = uhr == serie.stunde ? std::nullopt : std::optional(uhr);
        einer.dauer = dauer == serie.dauer ? std::nullopt : std::optional(dauer);
      }
      bestellen(
          welches, [&](Postfach& p) { return p.termin_speichern(eingabe); }, nullptr);
      return wo + "changed (" + std::to_string(was) + ")";
    }
    if (was < 7) {  // dragged, with all the others
      if (einer.abgesagt || einer.tag || einer.stunde || einer.dauer) return "";
      const CalendarEvent jetzt = termin(serie, einer);
      const int uhr = serienstunde();
      const int64_t am = einer.regeltag;
      const int64_t beginn = um(am, uhr);
      const Serienverschiebung zug{serie.id,
                                   {jetzt.beginn_ms, jetzt.ende_ms, false},
                                   {beginn, beginn + serie.dauer * stunde, false},
                                   jetzt.id,
                                   neues_formular()};
      serie.stunde = uhr;
      bestellen(
          welches, [&](Postfach& p) { return p.serie_verschieben(zug); }, nullptr);
      return wo + "all dragged to " + std::to_string(uhr);
    }
    const CalendarEvent ganze = OK(this->anbieter.backend()->event_by_id(serie.id)).value();
    TerminEingabe eingabe = form(ganze);
    eingabe.formular = neues_formular();
    if (was < 9) {  // the series in its form
      eingabe.titel = serie.titel = "Serie" + std::to_string(nummer);
      if (eins_von(2)) eingabe.ort = serie.ort = "Raum " + std::to_string(nummer);
      if (eins_von(2)) eingabe.nachricht = serie.text = "Text " + std::to_string(nummer);
      if (eins_von(2)) {
        serie.stunde = serienstunde();
        eingabe.beginnMs = um(serie.termine.front().regeltag, serie.stunde);
        eingabe.endeMs = eingabe.beginnMs + serie.dauer * stunde;
      }
      bestellen(
          welches, [&](Postfach& p) { return p.termin_speichern(eingabe); }, nullptr);
      return wo + "form";
    }
    // From this date on, perhaps on the day before.
    if (stelle < 2 || stelle + 3 > serie.termine.size() || ganze.beginn_ms > jetzt) return "";
    const int frueher = serie.termine[stelle - 1].tag ? 0 : eins_von(2);
    Seriensoll neue = serie;
    neue.termine.assign(serie.termine.begin() + static_cast<ptrdiff_t>(stelle), serie.termine.end());
    neue.stunde = serienstunde();
    for (Datumssoll& jeder : neue.termine) {
      jeder.regeltag -= frueher;
      if (jeder.tag == jeder.regeltag) jeder.tag.reset();
    }
    eingabe.beginnMs = um(neue.termine.front().regeltag, neue.stunde);
    eingabe.endeMs = eingabe.beginnMs + serie.dauer * stunde;
    serie.termine.resize(stelle);
    bestellen(
        welches, [&](Postfach& p) { return p.termin_speichern(eingabe); }, &neue.id);
    alle.push_back(std::move(neue));
    return wo + "begins anew, " + std::to_string(frueher) + " day(s) earlier";
  }

  std::vector<server::Meeting> post() {  // that the guest has got
    std::vector<server::Meeting> alles;
    for (const server::Item& jede : eva.items("inbox")) alles.push_back(jede.as<server::Mail>()->meeting);
    return alles;
  }
  void aendern(const std::function<void(TerminEingabe&)>& wie, const CalendarEvent& termin, int welches = 0) {
    TerminEingabe eingabe = form(termin);
    eingabe.formular = neues_formular();
    wie(eingabe);
    OK(geraet(welches).termin_speichern(eingabe));
  }

  // With all the others, as the user sees it.
  Result<std::string> ziehen(const std::string& serie, const CalendarEvent& gesehen, int64_t weiter,
                             int welches = 0) {
    return geraet(welches).serie_verschieben({serie,
                                              {gesehen.beginn_ms, gesehen.ende_ms, false},
                                              {gesehen.beginn_ms + weiter, gesehen.ende_ms + weiter, false},
                                              gesehen.id,
                                              neues_formular()});
  }

  void pruefen(int schritte) {
    neue_serie(true);
    neue_serie(false);
    // Nobody can read this one, which has nothing to do with them.
    server::Item schaden;
    schaden.data = server::Event{.start = um(alle[0].termine[5].regeltag, 8), .uid = "schaden"};
    std::get<server::Event>(schaden.data).end = std::get<server::Event>(schaden.data).start + stunde;
    schaden.damaged = true;
    this->box.add(std::move(schaden), this->box.folder("calendar")->id);
    std::vector<std::string> bisher;
    for (int i = 0; i < schritte; ++i) {
      std::string getan;
      try {
        getan = schritt();
      } catch (const std::exception& e) {
        FAIL() << e.what() << " after\n" << testing::PrintToString(bisher);
      }
      if (getan.empty()) continue;
      bisher.push_back(getan);
      const auto hier = ist(), erwartet = soll();
      std::vector<std::string> zuviel, fehlt;
      std::ranges::set_difference(hier, erwartet, std::back_inserter(zuviel));
      std::ranges::set_difference(erwartet, hier, std::back_inserter(fehlt));
      ASSERT_TRUE(zuviel.empty() && fehlt.empty())
          << "too much: " << testing::PrintToString(zuviel) << "\nmissing: " << testing::PrintToString(fehlt)
          << "\nstep " << i << ": " << testing::PrintToString(bisher);
    }
    EXPECT_GT(abstuerze, 0) << "nothing went wrong";
    EXPECT_GT(zugleich, 0) << "nobody else did anything";
    std::set<int64_t> ottos;
    for (const server::Item& jeder : otto.items("calendar"))
      if (!jeder.as<server::Event>()->cancelled) ottos.insert(jeder.as<server::Event>()->start);
    for (const Seriensoll& serie : alle)
      for (const Datumssoll& jeder : serie.termine) {
        const int64_t beginn = um(jeder.tag.value_or(jeder.regeltag), jeder.stunde.value_or(serie.stunde));
        const bool hoert_davon = jeder.mit_otto && !jeder.abgesagt && !steht_fest(true, beginn);
        EXPECT_TRUE(!hoert_davon || ottos.contains(beginn))
            << "Otto doesn't know of " << serie.titel << " " << zeit::iso_aus_zeit(beginn);
      }
    size_t mit_gast = 0;
    for (const server::Item& serie : this->box.items("calendar"))
      if (!serie.damaged) mit_gast += !serie.template as<server::Event>()->attendees.empty();
    EXPECT_EQ(std::ranges::count_if(eva.items("inbox"),
                                    [](const server::Item& jede) {
                                      return jede.as<server::Mail>()->meeting == server::Meeting::request;
                                    }),
              mit_gast)
        << "each series invites once";
  }
};
TYPED_TEST_SUITE(Serien, AlleAnbieter, Namen);

TYPED_TEST(Serien, KeepTheirSingleDatesWhateverHappens) {
  this->pruefen(static_cast<int>(umgebung("SERIEN_SCHRITTE", 25)));
}

TYPED_TEST(Serien, KeepThemAlsoWhereTheServerDoesSoItself) {
  this->site.keeps_single_dates = true;
  this->pruefen(static_cast<int>(umgebung("SERIEN_SCHRITTE", 25)));
}

// Six dates of the series are different. From the third one on it is an hour later.
TYPED_TEST(Serien, GuestsHearOfTheNewOneOnceAndOfTheFormerOnesEndOnce) {
  this->neue_serie(true);
  Seriensoll& serie = this->alle[0];
  for (const size_t wo : {0, 2, 4, 5, 6, 7}) {
    const CalendarEvent jetzt = this->termin(serie, serie.termine[wo]);
    this->aendern([&](TerminEingabe& e) { e.ort = *(serie.termine[wo].ort = "Saal " + std::to_string(wo)); },
                  jetzt);
  }
  const size_t bisher = this->post().size();
  const auto ganze = OK(this->anbieter.backend()->event_by_id(serie.id)).value();
  this->aendern(
      [&](TerminEingabe& e) {
        e.beginnMs = this->um(serie.termine[2].regeltag, 10);
        e.endeMs = e.beginnMs + stunde;
      },
      ganze);
  auto danach = this->post();
  danach.erase(danach.begin(), danach.begin() + static_cast<ptrdiff_t>(bisher));
  EXPECT_THAT(danach, testing::ElementsAre(server::Meeting::update, server::Meeting::request));
  Seriensoll neue = serie;
  neue.stunde = 10;
  neue.termine.erase(neue.termine.begin(), neue.termine.begin() + 2);
  serie.termine.resize(2);
  this->alle.push_back(neue);
  EXPECT_EQ(this->ist(), this->soll());
}

// Days are counted from this week's Monday on. One date was moved to the next day at three o'clock, one
// called off. Nothing else moves than what the form says.
TYPED_TEST(Serien, GoOnFromALaterDayWithTheDatesThatTheFormNames) {
  const int64_t heute = erster_tag({.beginn_ms = this->jetzt}), montag = heute - (heute + 3) % 7;
  const struct {
    const char* was;
    int64_t erster;
    const char* regel;
    int64_t verlegt, weg;  // or none
    int64_t ab;
    const char *neue, *danach;
  } faelle[] = {
      {"a later weekday", -27, "WEEKLY;BYDAY=TU;COUNT=8", 0, 15, 10, "WEEKLY;BYDAY=TH;COUNT=3",
       "1@9 10@11 24@11 "},
      {"an earlier weekday", -27, "WEEKLY;BYDAY=TU;COUNT=8", 0, 15, 7, "WEEKLY;BYDAY=MO;COUNT=3",
       "1@9 7@11 21@11 "},
      {"another rhythm", -27, "WEEKLY;BYDAY=TU;COUNT=8", 0, 0, 8, "DAILY;COUNT=4",
       "1@9 8@11 9@11 10@11 11@11 "},
      {"one that is over", -27, "WEEKLY;BYDAY=TU;COUNT=2", 0, 0, 8, "WEEKLY;BYDAY=TU;COUNT=2", "8@11 15@11 "},
      {"where one has gone already", -27, "WEEKLY;BYDAY=TU;COUNT=7", 8, 0, 9, "WEEKLY;BYDAY=WE;COUNT=2",
       "1@9 9@15 16@11 "},
      {"working days", -28, "WEEKLY;BYDAY=MO,TU,WE,TH,FR;COUNT=30", 0, 10, 9,
       "WEEKLY;BYDAY=MO,TU,WE,TH,FR;COUNT=3", "0@9 1@9 2@9 3@9 4@9 7@9 8@9 9@11 11@11 "},
      {"before it has begun", 8, "WEEKLY;BYDAY=TU;COUNT=5", 0, 29, 15, "WEEKLY;BYDAY=TU;COUNT=4",
       "15@11 22@11 36@11 "},
      {"… each day", 8, "DAILY;COUNT=5", 0, 11, 10, "DAILY;COUNT=3", "10@11 12@11 "},
      {"… and earlier", 15, "WEEKLY;BYDAY=TU;COUNT=3", 0, 22, 8, "WEEKLY;BYDAY=TU;COUNT=4",
       "8@11 15@11 29@11 "},
  };
  const auto backend = this->anbieter.backend();
  for (const auto& fall : faelle) {
    SCOPED_TRACE(fall.was);
    const auto um = [&](int64_t tag, int uhr) { return this->um(montag + tag, uhr); };
    const auto termine = [&] { return OK(backend->events(um(0, 0), um(90, 0))).termine; };
    TerminEingabe neu{.titel = "Runde", .beginnMs = um(fall.erster, 9), .endeMs = um(fall.erster, 10)};
    neu.serie = std::string("FREQ=") + fall.regel;
    const std::string id = OK(this->postfach().termin_speichern(neu));
    for (const CalendarEvent& jeder : termine()) {
      const int64_t tag = erster_tag(jeder) - montag;
      if (fall.weg && tag == fall.weg) OK(backend->event_delete(jeder.id));
      if (!fall.verlegt || tag != fall.verlegt) continue;
      CalendarEvent eigener = jeder;
      eigener.beginn_ms = um(tag + 1, 15);
      eigener.ende_ms = um(tag + 1, 16);
      OK(backend->event_save(eigener, jeder));
    }
    this->aendern(
        [&](TerminEingabe& e) {
          e.beginnMs = um(fall.ab, 11);
          e.endeMs = um(fall.ab, 12);
          e.serie = std::string("FREQ=") + fall.neue;
        },
        OK(backend->event_by_id(id)).value());
    std::string alle;
    for (const CalendarEvent& jeder : termine())
      alle += std::to_string(erster_tag(jeder) - montag) + "@" +
              std::to_string(std::stoi(Zeitzone("").wanduhr(jeder.beginn_ms).substr(11, 2))) + " ";
    EXPECT_EQ(alle, fall.danach);
    for (const server::Item& serie : this->box.items("calendar")) this->box.remove(serie.id);
  }
}

// The form lets it begin two weeks later, at eleven. Whether that leaves anything before it doesn't go by
// this computer's clock.
TYPED_TEST(Serien, HaveBegunWhenTheServerSaysSo) {
  for (const bool begonnen : {false, true}) {
    this->neue_serie(false);
    const Seriensoll serie = this->alle.back();
    const int64_t erster = serie.termine[0].regeltag, neuer = serie.termine[2].regeltag;
    this->anbieter.http.set_time(this->um(erster + (begonnen ? 1 : -1), 9));
    this->aendern(
        [&](TerminEingabe& e) {
          e.beginnMs = this->um(neuer, 11);
          e.endeMs = this->um(neuer, 12);
        },
        OK(this->anbieter.backend()->event_by_id(serie.id)).value());
    const int64_t jetzt = begonnen ? this->um(erster, serie.stunde) : this->um(neuer, 11);
    EXPECT_EQ(this->ist().front().substr(0, 16), Zeitzone("Europe/Berlin").wanduhr(jetzt).substr(0, 16));
    this->box.discard(serie.id);
  }
}

// Weeks begin on Monday here, and elsewhere on Sunday: others have made such a series.
TYPED_TEST(Serien, EveryOtherWeekendIsOneWeekend) {
  const int64_t samstag = *zeit::zeit_aus_iso("2027-01-09T00:00:00Z") / tag;
  TerminEingabe neu{
      .titel = "Bereitschaft", .beginnMs = this->um(samstag, 9), .endeMs = this->um(samstag, 10)};
  neu.serie = "FREQ=WEEKLY;INTERVAL=2;BYDAY=SU,SA;COUNT=4";
  const std::string id = OK(this->postfach().termin_speichern(neu));
  const auto backend = this->anbieter.backend();
  const auto tage = [&] {
    std::vector<int64_t> alle;
    for (const CalendarEvent& jeder :
         OK(backend->events(this->um(samstag, 0), this->um(samstag + 60, 0))).termine)
      alle.push_back(erster_tag(jeder) - samstag);
    return alle;
  };
  EXPECT_THAT(tage(), testing::ElementsAre(0, 1, 14, 15));
  this->box.change(id, [](server::Item& dort) { dort.as<server::Event>()->recurrence->first_weekday = 0; });
  EXPECT_THAT(tage(), testing::ElementsAre(0, 8, 14, 22));
  const CalendarEvent fremde = OK(backend->event_by_id(id)).value();
  EXPECT_EQ(serientage(fremde, samstag + 60),
            (std::vector{samstag, samstag + 8, samstag + 14, samstag + 22}));
  this->aendern([](TerminEingabe& e) { e.serie = "FREQ=WEEKLY;INTERVAL=2;BYDAY=SU,SA;WKST=SU;COUNT=3"; },
                fremde);
  EXPECT_THAT(tage(), testing::ElementsAre(0, 8, 14));
}

// The user saw it on its day at nine, and drags it to the next day at ten, with all the others. The telephone
// has put it elsewhere meanwhile.
TYPED_TEST(Serien, GoWhereTheUserHasDraggedThem) {
  this->neue_serie(false);
  Seriensoll& serie = this->alle[0];
  const CalendarEvent gesehen = this->termin(serie, serie.termine[10]);
  CalendarEvent verlegt = gesehen;
  verlegt.beginn_ms += 2 * tag + 3 * stunde;
  verlegt.ende_ms += 2 * tag + 3 * stunde;
  OK(this->anbieter.backend()->event_save(verlegt, gesehen));
  serie.termine[10].tag = serie.termine[10].regeltag + 2;
  serie.termine[10].stunde = 12;
  OK(this->ziehen(serie.id, gesehen, tag + stunde));
  for (Datumssoll& jeder : serie.termine) ++jeder.regeltag;
  serie.stunde = 10;
  EXPECT_EQ(this->ist(), this->soll());
}

// One date has an hour of its own, one a day of its own. The series comes to the same, and goes again.
TYPED_TEST(Serien, GiveBackWhatWasThereWhenAMoveIsTakenBack) {
  this->neue_serie(true);
  Seriensoll& serie = this->alle[0];
  for (const size_t wo : {12, 14}) {
    const CalendarEvent jetzt = this->termin(serie, serie.termine[wo]);
    const int64_t weiter = wo == 12 ? 5 * stunde : tag;
    this->aendern([&](TerminEingabe& e) { e.beginnMs += weiter, e.endeMs += weiter; }, jetzt);
  }
  serie.termine[12].stunde = 14;
  serie.termine[14].tag = serie.termine[14].regeltag + 1;
  const auto verschieben = [&](int tage, int stunden) {
    OK(this->ziehen(serie.id, this->termin(serie, serie.termine[16]), tage * tag + stunden * stunde));
    for (Datumssoll& jeder : serie.termine) jeder.regeltag += tage;
    serie.stunde += stunden;
    EXPECT_EQ(this->ist(), this->soll());
  };
  verschieben(1, 5);
  verschieben(-1, -5);
  verschieben(1, 5);
  verschieben(1, 1);
}

// Monthly on the 31st. February's date is dragged from the 28th to the 27th, and back again.
TYPED_TEST(Serien, InAShortMonthADateGoesWhereItIsDragged) {
  const int64_t januar = *zeit::zeit_aus_iso("2027-01-31T00:00:00Z") / tag;
  TerminEingabe neu{.titel = "Abschluss", .beginnMs = this->um(januar, 9), .endeMs = this->um(januar, 10)};
  neu.serie = "FREQ=MONTHLY;COUNT=4";
  const std::string id = OK(this->postfach().termin_speichern(neu));
  const auto tage = [&] {
    std::string alle;
    for (const std::string& jeder : this->ist()) alle += jeder.substr(5, 5) + " ";
    return alle;
  };
  ASSERT_EQ(tage(), "01-31 02-28 03-31 04-30 ");
  const auto februar = [&](int64_t am) {
    return OK(this->anbieter.backend()->events(this->um(am, 0), this->um(am + 1, 0))).termine.at(0);
  };
  OK(this->ziehen(id, februar(januar + 28), -tag));
  EXPECT_EQ(tage(), "01-30 02-27 03-30 04-30 ");
  OK(this->ziehen(id, februar(januar + 27), tag));
  EXPECT_EQ(tage(), "01-31 02-28 03-31 04-30 ");
}

TYPED_TEST(Serien, KeepForTheNextSyncWhatAServerInTroubleHasRefused) {
  this->neue_serie(true);
  Seriensoll& serie = this->alle[0];
  const CalendarEvent jetzt = this->termin(serie, serie.termine[12]);
  this->aendern(
      [&](TerminEingabe& e) { e.titel = *(serie.termine[12].titel = "Mit Eva"), e.endeMs += stunde; }, jetzt);
  serie.termine[12].dauer = 2;
  const CalendarEvent gezogen = this->termin(serie, serie.termine[14]);
  this->anbieter.http.fault({.kind = server::Fault::Kind::refuse,
                             .match = std::is_same_v<TypeParam, postfach::Exchange> ? "UpdateItem" : "PATCH",
                             .status = 500,
                             .skip = 1,
                             .times = 8});
  OK(this->ziehen(serie.id, gezogen, stunde));
  this->anbieter.http.clear_faults();
  OK(this->postfach().sync_zubehoer(this->jetzt));
  serie.stunde = 10;
  EXPECT_EQ(this->ist(), this->soll());
}

// Nobody here knows whether the server has done it. The telephone changes the series, perhaps the next sync
// looks after it, and the order comes again.
TYPED_TEST(Serien, AnOrderGivesWayToWhoeverHasChangedThemSince) {
  const char* schreibend = std::is_same_v<TypeParam, postfach::Exchange> ? "UpdateItem" : "PATCH";
  for (const auto& [formular, getan] :
       {std::pair(false, false), {false, true}, {true, false}, {true, true}}) {
    SCOPED_TRACE(testing::PrintToString(std::pair(formular, getan)));
    this->neue_serie(false);
    Seriensoll& serie = this->alle.back();
    this->aendern([&](TerminEingabe& e) { e.titel = *(serie.termine[12].titel = "Mit Eva"); },
                  this->termin(serie, serie.termine[12]));
    const CalendarEvent gezogen = this->termin(serie, serie.termine[14]);
    const auto backend = this->anbieter.backend();
    TerminEingabe eingabe = this->form(OK(backend->event_by_id(serie.id)).value());
    eingabe.titel = "Von hier";
    eingabe.formular = this->neues_formular();
    const Serienverschiebung zug{serie.id,
                                 {gezogen.beginn_ms, gezogen.ende_ms, false},
                                 {gezogen.beginn_ms + stunde, gezogen.ende_ms + stunde, false},
                                 gezogen.id,
                                 this->neues_formular()};
    const auto bestellen = [&] {
      Postfach postfach = this->postfach();
      return formular ? postfach.termin_speichern(eingabe) : postfach.serie_verschieben(zug);
    };
    if (getan) this->anbieter.http.fault({.kind = server::Fault::Kind::lose, .match = schreibend});
    this->anbieter.http.fault({.kind = server::Fault::Kind::hang_up, .match = schreibend, .times = -1});
    EXPECT_FALSE(bestellen());
    this->anbieter.http.clear_faults();
    const CalendarEvent dort = OK(backend->event_by_id(serie.id)).value();
    EXPECT_EQ(dort.titel == "Von hier" || dort.beginn_ms != this->um(serie.termine[0].regeltag, 9), getan);
    CalendarEvent telefon = dort;
    telefon.titel = serie.titel = "Vom Telefon";
    telefon.beginn_ms = this->um(serie.termine[0].regeltag, serie.stunde = 17);
    telefon.ende_ms = telefon.beginn_ms + stunde;
    OK(backend->event_save(telefon, dort));
    if (!getan) OK(this->postfach().sync_zubehoer(this->jetzt));
    EXPECT_FALSE(bestellen());
    EXPECT_EQ(this->ist(), this->soll());
  }
}

// Both have seen it on its day at nine. The second one moves all while the first one writes the single dates.
TYPED_TEST(Serien, TwoDevicesThatMoveThemAtTheSameTimeLoseNothing) {
  const char* schreibend = std::is_same_v<TypeParam, postfach::Exchange> ? "UpdateItem" : "PATCH";
  for (const bool behaelt : {false, true})
    for (const int tage : {0, -1})
      for (const int nach : {1, 2}) {
        SCOPED_TRACE(testing::PrintToString(std::tuple(behaelt, tage, nach)));
        this->site.keeps_single_dates = behaelt;
        this->neue_serie(false);
        Seriensoll& serie = this->alle.back();
        const auto wo = [&](size_t welcher) { return this->termin(serie, serie.termine[welcher]); };
        this->aendern([&](TerminEingabe& e) { e.endeMs += stunde; }, wo(11));
        this->aendern([&](TerminEingabe& e) { e.titel = "Mit Eva", e.endeMs += stunde; }, wo(12));
        this->aendern([&](TerminEingabe& e) { e.ort = "Saal", e.beginnMs -= stunde; }, wo(13));
        OK(this->postfach().termin_entfernen(wo(14).id));
        serie.termine[11].dauer = serie.termine[12].dauer = 2;
        serie.termine[12].titel = "Mit Eva";
        serie.termine[13].ort = "Saal";
        serie.termine[13].stunde = 8;
        serie.termine[13].dauer = 2;
        serie.termine[14].abgesagt = true;
        const CalendarEvent gesehen = wo(16);
        this->anbieter.http.fault(
            {.kind = server::Fault::Kind::delay, .match = schreibend, .skip = nach, .before = [&] {
               OK(this->ziehen(serie.id, gesehen, 3 * stunde, 1));
             }});
        OK(this->ziehen(serie.id, gesehen, tage * tag + 2 * stunde));
        this->anbieter.http.clear_faults();
        serie.stunde = 12;
        EXPECT_EQ(this->ist(), this->soll());
        this->box.discard(serie.id);
        this->alle.clear();
      }
}

// Both have seen it in its former room. The second one gives it another, or moves all by an hour, before
// anything that the first one writes. Three dates have a title of their own, one of them a room.
TYPED_TEST(Serien, ADateGoesToTheRoomOfItsSeriesWhoeverChangesThatMeanwhile) {
  const char* schreibend = std::is_same_v<TypeParam, postfach::Exchange> ? "UpdateItem" : "PATCH";
  for (const bool behaelt : {false, true})
    for (const bool zieht : {false, true}) {
      this->site.keeps_single_dates = behaelt;
      bool beide = true;
      for (int vor = 0; beide; ++vor) {
        SCOPED_TRACE(testing::PrintToString(std::tuple(behaelt, zieht, vor)));
        this->neue_serie(false);
        Seriensoll& serie = this->alle.back();
        for (const size_t wo : {12, 13, 15}) {
          const auto eigenes = [&](TerminEingabe& e) {
            e.titel = *(serie.termine[wo].titel = "Mit Eva");
            if (wo == 13) e.ort = *(serie.termine[wo].ort = "Saal");
          };
          this->aendern(eigenes, this->termin(serie, serie.termine[wo]));
        }
        const CalendarEvent gesehen = OK(this->anbieter.backend()->event_by_id(serie.id)).value(),
                            einer = this->termin(serie, serie.termine[16]);
        beide = false;
        this->anbieter.http.fault(
            {.kind = server::Fault::Kind::delay, .match = schreibend, .skip = vor, .before = [&] {
               beide = true;
               if (zieht)
                 OK(this->ziehen(serie.id, einer, stunde, 1));
               else
                 this->aendern([](TerminEingabe& e) { e.ort = "Raum 2"; }, gesehen, 1);
             }});
        this->aendern([](TerminEingabe& e) { e.ort = "Raum 1"; }, gesehen);
        this->anbieter.http.clear_faults();
        const CalendarEvent danach = OK(this->anbieter.backend()->event_by_id(serie.id)).value();
        if (zieht && beide) ++serie.stunde;
        serie.ort = zieht ? "Raum 1" : danach.ort.value_or("");
        EXPECT_EQ(this->ist(), this->soll());
        this->box.discard(serie.id);
        this->alle.clear();
      }
    }
}

// Before any request of the first one. One date has become longer since it was seen.
TYPED_TEST(Serien, TwoDevicesThatDragThemToTheSameDayKeepThemAll) {
  bool beide = true;
  for (int vor = 0; beide; ++vor) {
    SCOPED_TRACE(vor);
    this->neue_serie(false);
    Seriensoll& serie = this->alle.back();
    const CalendarEvent gesehen = this->termin(serie, serie.termine[16]);
    this->aendern([&](TerminEingabe& e) { e.endeMs += stunde; }, gesehen);
    serie.termine[16].dauer = 2;
    OK(this->postfach().termin_entfernen(this->termin(serie, serie.termine[14]).id));
    serie.termine[14].abgesagt = true;
    beide = false;
    this->anbieter.http.fault({.kind = server::Fault::Kind::delay, .skip = vor, .before = [&] {
                                 beide = true;
                                 OK(this->ziehen(serie.id, gesehen, -tag, 1));
                               }});
    OK(this->ziehen(serie.id, gesehen, -tag));
    this->anbieter.http.clear_faults();
    for (Datumssoll& jeder : serie.termine) --jeder.regeltag;
    EXPECT_EQ(this->ist(), this->soll());
    this->box.discard(serie.id);
    this->alle.clear();
  }
}

// While the new one is being made.
TYPED_TEST(Serien, DontBeginAnewWhenSomebodyHasDeletedThem) {
  this->neue_serie(true);
  const CalendarEvent ganze = OK(this->anbieter.backend()->event_by_id(this->alle[0].id)).value();
  this->anbieter.http.fault(
      {.kind = server::Fault::Kind::delay,
       .match = std::is_same_v<TypeParam, postfach::Exchange> ? "CreateItem" : "POST /me/events",
       .before = [&] { OK(this->anbieter.backend()->event_delete(ganze.id)); }});
  TerminEingabe eingabe = this->form(ganze);
  eingabe.formular = this->neues_formular();
  eingabe.beginnMs = this->um(this->alle[0].termine[12].regeltag, 11);
  eingabe.endeMs = eingabe.beginnMs + stunde;
  EXPECT_FALSE(this->postfach().termin_speichern(eingabe));
  EXPECT_THAT(this->ist(), testing::IsEmpty());
  EXPECT_EQ(std::ranges::count(this->post(), server::Meeting::request), 1);
}

// One date is private, reminds earlier, and Otto was left out of it, as other programs can. Its file is named
// before it gets lost.
TYPED_TEST(Serien, ADateStaysPrivateAndWithoutWhoWasLeftOut) {
  for (const bool behaelt : {false, true})
    for (const bool anew : {false, true}) {
      SCOPED_TRACE(testing::PrintToString(std::pair(behaelt, anew)));
      this->site.keeps_single_dates = behaelt;
      this->neue_serie(false);
      Seriensoll& serie = this->alle.back();
      TerminEingabe neu{.titel = "Team",
                        .beginnMs = this->um(serie.termine[0].regeltag, 9),
                        .endeMs = this->um(serie.termine[0].regeltag, 10)};
      neu.serie = "FREQ=WEEKLY;COUNT=24";
      neu.teilnehmer = {"eva@firma.example", "otto@firma.example"};
      serie.id = OK(this->postfach().termin_speichern(neu));
      const CalendarEvent jetzt = this->termin(serie, serie.termine[14]);
      CalendarEvent eigener = jetzt;
      eigener.titel = "Kündigung";
      std::erase_if(eigener.teilnehmer, [](const Address& gast) { return gast.email.starts_with("otto"); });
      OK(this->anbieter.backend()->event_save(eigener, jetzt));
      this->box.change(serie.id, [&](server::Item& dort) {
        server::Item& einer = *dort.as<server::Event>()->exceptions.at(14);
        einer.members["sensitivity"] = "\"private\"";
        einer.members["reminderMinutesBeforeStart"] = "45";
        this->box.set_content(
            einer, [](server::Content& inhalt) { inhalt.files.push_back({.name = "Vertrag.txt"}); });
      });
      TerminEingabe zug = this->form(this->termin(serie, serie.termine[16]));
      zug.beginnMs += stunde;
      zug.endeMs += stunde;
      const SerienverlusteDto verluste = OK(this->postfach().serie_verluste(zug));
      EXPECT_THAT(verluste.termine, testing::IsEmpty());
      ASSERT_EQ(verluste.dateien.size(), 1u);
      EXPECT_EQ(verluste.dateien[0].titel, "Kündigung");
      std::string danach = serie.id;
      if (anew) {
        TerminEingabe e = this->form(OK(this->anbieter.backend()->event_by_id(serie.id)).value());
        e.beginnMs = this->um(serie.termine[12].regeltag, 11);
        e.endeMs = e.beginnMs + stunde;
        danach = OK(this->postfach().termin_speichern(e));
      } else {
        OK(this->ziehen(serie.id, this->termin(serie, serie.termine[16]), stunde));
      }
      const auto& ausnahmen = this->box.item(danach)->template as<server::Event>()->exceptions;
      const auto einer = ausnahmen.find(anew ? 2 : 14);
      ASSERT_NE(einer, ausnahmen.end());
      EXPECT_EQ(einer->second->subject, "Kündigung");
      EXPECT_EQ(einer->second->members["sensitivity"], "\"private\"");
      EXPECT_EQ(einer->second->members["reminderMinutesBeforeStart"], "45");
      EXPECT_EQ(einer->second->template as<server::Event>()->attendees.size(), 1u);
    }
}

// The dates from the twelfth on go on as a series of their own. Then the telephone lets the former one go on
// as well, and its dates get the ids that they had.
TYPED_TEST(Serien, AnIdThatStandsThereAgainIsThatOfItsOwnDate) {
  this->neue_serie(false);
  Seriensoll& serie = this->alle.back();
  OK(this->postfach().sync_zubehoer(this->jetzt));
  const auto telefon = this->anbieter.backend();
  const CalendarEvent ganze = OK(telefon->event_by_id(serie.id)).value();
  TerminEingabe e = this->form(ganze);
  e.beginnMs = this->um(serie.termine[12].regeltag, 11);
  e.endeMs = e.beginnMs + stunde;
  const std::string neue = OK(this->postfach().termin_speichern(e));
  OK(this->postfach().sync_zubehoer(this->jetzt));
  const CalendarEvent geendet = OK(telefon->event_by_id(serie.id)).value();
  CalendarEvent laenger = geendet;
  laenger.wiederholung = ganze.wiederholung;
  OK(telefon->event_save(laenger, geendet));
  OK(this->postfach().sync_zubehoer(this->jetzt));
  const CalendarEvent gemeint = this->termin(serie, serie.termine[14]);
  OK(this->postfach().termin_entfernen(gemeint.id));
  EXPECT_THROW(this->termin(serie, serie.termine[14]), std::runtime_error);
  serie.id = neue;
  serie.stunde = 11;
  EXPECT_NO_THROW(this->termin(serie, serie.termine[14]));
}

// The telephone changes single dates at the very moment when the whole series moves, or begins anew.
TYPED_TEST(Serien, WhatAnotherDeviceDoesAtTheSameMomentStays) {
  const char* schreibend = std::is_same_v<TypeParam, postfach::Exchange> ? "UpdateItem" : "PATCH";
  for (const bool anew : {false, true}) {
    this->neue_serie(false);
    Seriensoll& serie = this->alle.back();
    const CalendarEvent gezogen = this->termin(serie, serie.termine[anew ? 3 : 0]);
    const CalendarEvent weg = this->termin(serie, serie.termine[5]);
    const CalendarEvent umbenannt = this->termin(serie, serie.termine[7]);
    const auto ganze = OK(this->anbieter.backend()->event_by_id(serie.id)).value();
    this->anbieter.http.fault({.kind = server::Fault::Kind::delay, .match = schreibend, .before = [&] {
                                 const auto telefon = this->anbieter.backend();
                                 OK(telefon->event_delete(weg.id));
                                 CalendarEvent neu = umbenannt;
                                 neu.titel = "Vom Telefon";
                                 OK(telefon->event_save(neu, umbenannt));
                               }});
    serie.termine[5].abgesagt = true;
    serie.termine[7].titel = "Vom Telefon";
    if (anew) {
      Seriensoll neue = serie;
      neue.stunde = 11;
      neue.termine.erase(neue.termine.begin(), neue.termine.begin() + 3);
      serie.termine.resize(3);
      this->aendern(
          [&](TerminEingabe& e) {
            e.beginnMs = gezogen.beginn_ms + 2 * stunde;
            e.endeMs = gezogen.ende_ms + 2 * stunde;
          },
          ganze);
      this->alle.push_back(neue);
    } else {
      serie.stunde = 10;
      OK(this->postfach().serie_verschieben({serie.id,
                                             {gezogen.beginn_ms, gezogen.ende_ms, false},
                                             {gezogen.beginn_ms + stunde, gezogen.ende_ms + stunde, false},
                                             gezogen.id,
                                             "n"}));
    }
    EXPECT_EQ(this->ist(), this->soll());
  }
}

// Otto comes to one date only, and needn't. It stays so, and he hears when that is.
TYPED_TEST(Serien, WhoIsInvitedToOneDateStaysSo) {
  this->neue_serie(true);
  Seriensoll& serie = this->alle[0];
  server::Mailbox& otto = this->otto;
  CalendarEvent jetzt = this->termin(serie, serie.termine[5]);
  CalendarEvent mit_otto = jetzt;
  mit_otto.teilnehmer.push_back({.email = "otto@firma.example"});
  OK(this->anbieter.backend()->event_save(mit_otto, jetzt));
  const std::string id = OK(this->anbieter.backend()->event_by_id(serie.id)).value().id;
  this->box.change(id, [](server::Item& dort) {
    for (auto& [nummer, einer] : dort.as<server::Event>()->exceptions)
      einer->template as<server::Event>()->attendees.back().kind = "optional";
  });
  const auto ottos = [&] {
    std::string alles;
    for (const server::Item& jeder : otto.items("calendar"))
      alles += Zeitzone("Europe/Berlin").wanduhr(jeder.as<server::Event>()->start).substr(0, 16) + " ";
    return alles;
  };
  const auto gaeste = [&](const std::string& bei) {
    std::string alle;
    for (const auto& [nummer, einer] : this->box.item(bei)->template as<server::Event>()->exceptions)
      for (const auto& gast : einer->template as<server::Event>()->attendees)
        alle += std::to_string(nummer) + " " + gast.address.email + " " + gast.kind + ", ";
    return alle;
  };
  EXPECT_EQ(ottos(), "2026-12-09T09:00 ");
  const size_t bisher = otto.items("inbox").size(), evas = this->post().size();
  OK(this->postfach().serie_verschieben({serie.id,
                                         {jetzt.beginn_ms, jetzt.ende_ms, false},
                                         {jetzt.beginn_ms + stunde, jetzt.ende_ms + stunde, false},
                                         std::nullopt,
                                         "n"}));
  EXPECT_EQ(gaeste(id), "5 eva@firma.example required, 5 otto@firma.example optional, ");
  EXPECT_EQ(ottos(), "2026-12-09T10:00 ");
  EXPECT_EQ(otto.items("inbox").size(), bisher + 1);
  EXPECT_EQ(this->post().size(), evas + (std::is_same_v<TypeParam, postfach::Graph> ? 2 : 1));
}

// A date has gone to Saturday afternoon. When the series, from Monday to Friday, goes on by a day, Saturday
// belongs to another one.
TYPED_TEST(Serien, ADateKeepsItsHourWhereAnotherTakesItsDay) {
  const int64_t montag = *zeit::zeit_aus_iso("2027-02-01T00:00:00Z") / tag;
  TerminEingabe neu{.titel = "Runde", .beginnMs = this->um(montag, 9), .endeMs = this->um(montag, 10)};
  neu.serie = "FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;COUNT=10";
  const std::string id = OK(this->postfach().termin_speichern(neu));
  const auto backend = this->anbieter.backend();
  const auto termine = [&] {
    return OK(backend->events(this->um(montag, 0), this->um(montag + 20, 0))).termine;
  };
  CalendarEvent eigener = termine()[4];
  eigener.beginn_ms = this->um(montag + 5, 15);
  eigener.ende_ms = eigener.beginn_ms + 2 * stunde;
  OK(backend->event_save(eigener, termine()[4]));
  const CalendarEvent ganze = OK(backend->event_by_id(id)).value();
  this->aendern(
      [&](TerminEingabe& e) {
        e.beginnMs = this->um(montag, 8);
        e.endeMs = this->um(montag, 9);
        e.serie = "FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR,SA;COUNT=12";
      },
      ganze);
  std::string alle;
  for (const CalendarEvent& jeder : termine())
    if (jeder.beginn_ms != this->um(erster_tag(jeder), 8))
      alle += this->zeile(jeder.beginn_ms, jeder.ende_ms, jeder.titel, "") + "\n";
  EXPECT_EQ(alle, "2027-02-05T15:00 2h Runde | \n");
}

// Otto comes to one date, with Eva or in her place. The series goes to another room, or to another hour.
TYPED_TEST(Serien, WhoIsInvitedToOneDateHearsOfItsNewPlaceAndTimeOnce) {
  if (std::is_same_v<TypeParam, postfach::Graph>) return;  // the service tells them by itself
  for (const bool behaelt : {false, true})
    for (const bool mit_eva : {true, false})
      for (const bool zeit : {false, true}) {
        SCOPED_TRACE(testing::PrintToString(std::tuple(behaelt, mit_eva, zeit)));
        this->site.keeps_single_dates = behaelt;
        this->neue_serie(true);
        Seriensoll& serie = this->alle.back();
        const CalendarEvent jetzt = this->termin(serie, serie.termine[13]);
        CalendarEvent neu = jetzt;
        if (!mit_eva) neu.teilnehmer.clear();
        neu.teilnehmer.push_back({.email = "otto@firma.example"});
        OK(this->anbieter.backend()->event_save(neu, jetzt));
        const size_t evas = this->post().size(), ottos = this->otto.items("inbox").size();
        if (zeit)
          OK(this->ziehen(serie.id, this->termin(serie, serie.termine[16]), 5 * stunde));
        else
          this->aendern([](TerminEingabe& e) { e.ort = "Raum 47"; },
                        OK(this->anbieter.backend()->event_by_id(serie.id)).value());
        EXPECT_EQ(this->otto.items("inbox").size(), ottos + 1);
        const server::Item seiner = this->otto.items("calendar").back();
        EXPECT_EQ(seiner.as<server::Event>()->start, jetzt.beginn_ms + (zeit ? 5 * stunde : 0));
        EXPECT_EQ(seiner.as<server::Event>()->location, zeit ? *jetzt.ort : "Raum 47");
        auto danach = this->post();
        danach.erase(danach.begin(), danach.begin() + static_cast<ptrdiff_t>(evas));
        EXPECT_EQ(std::ranges::count(danach, server::Meeting::update), 1);
        EXPECT_EQ(std::ranges::count(danach, server::Meeting::cancellation), mit_eva ? 0 : 1);
        const auto& dort = *this->box.item(serie.id)->template as<server::Event>()->exceptions.at(13);
        EXPECT_EQ(dort.template as<server::Event>()->attendees.size(), mit_eva ? 2u : 1u);
      }
}

// Of the past dates one has a place of its own, one is longer, and one was called off; so it is with those to
// come. Microsoft 365 tells them of each date that has to be written again.
TYPED_TEST(Serien, GuestsHearOfAMovedSeriesOnce) {
  for (const bool behaelt : {false, true}) {
    this->site.keeps_single_dates = behaelt;
    this->neue_serie(true);
    Seriensoll& serie = this->alle.back();
    const auto backend = this->anbieter.backend();
    for (const size_t wo : {1, 2, 3, 13, 14, 15}) {
      const CalendarEvent jetzt = this->termin(serie, serie.termine[wo]);
      CalendarEvent neu = jetzt;
      if (wo % 4 == 1) neu.ort = serie.termine[wo].ort = "Saal";
      if (wo % 4 == 2) neu.ende_ms += stunde, serie.termine[wo].dauer = 2;
      if (wo % 4 != 3) OK(backend->event_save(neu, jetzt));
      if (wo % 4 == 3) OK(backend->event_delete(jetzt.id)), serie.termine[wo].abgesagt = true;
    }
    const CalendarEvent einer = this->termin(serie, serie.termine[0]);
    const size_t bisher = this->post().size();
    serie.stunde = 10;
    OK(this->postfach().serie_verschieben({serie.id,
                                           {einer.beginn_ms, einer.ende_ms, false},
                                           {einer.beginn_ms + stunde, einer.ende_ms + stunde, false},
                                           std::nullopt,
                                           "n"}));
    EXPECT_EQ(this->ist(), this->soll());
    const size_t geschriebene = std::is_same_v<TypeParam, postfach::Exchange> ? 0 : behaelt ? 2 : 6;
    EXPECT_EQ(this->post().size() - bisher, 1 + geschriebene);
  }
}

// Windows and the assistant still hold the ids that the dates had before.
TYPED_TEST(Serien, AFormerIdOfADateLeadsToThePresentOne) {
  this->neue_serie(false);
  Seriensoll& serie = this->alle[0];
  const int64_t jetzt = this->um(serie.termine[5].regeltag, 0);
  this->anbieter.http.set_time(jetzt);
  OK(this->postfach().sync_zubehoer(jetzt));
  OK(this->geraet(1).sync_zubehoer(jetzt));
  const CalendarEvent weg = this->termin(serie, serie.termine[6]),
                      anderer = this->termin(serie, serie.termine[8]);
  Seriensoll neue = serie;
  this->aendern(
      [&](TerminEingabe& e) {
        e.beginnMs = this->um(serie.termine[3].regeltag - 1, 11);  // from then on a day earlier
        e.endeMs = e.beginnMs + stunde;
      },
      OK(this->anbieter.backend()->event_by_id(serie.id)).value());
  neue.stunde = 11;
  for (Datumssoll& jeder : neue.termine) --jeder.regeltag;
  neue.termine.erase(neue.termine.begin(), neue.termine.begin() + 3);
  neue.termine[3].abgesagt = true;
  serie.termine.resize(3);
  this->alle.push_back(neue);
  OK(this->postfach().termin_entfernen(weg.id));
  EXPECT_EQ(this->ist(), this->soll());
  EXPECT_FALSE(this->geraet(1).termin_entfernen(anderer.id)) << "another device doesn't know, and says so";
  EXPECT_FALSE(this->ziehen(this->alle[0].id, anderer, stunde, 1)) << "nor does it move those that are over";
  EXPECT_EQ(this->ist(), this->soll());
  OK(this->ziehen(this->alle[0].id, anderer, 2 * stunde));  // to eleven on the day on which it was
  for (Datumssoll& jeder : this->alle[1].termine) ++jeder.regeltag;
  EXPECT_EQ(this->ist(), this->soll());
}

// The id of a date only counts it. The telephone has given the series other days meanwhile, and a sync may
// have brought them while the user was asked.
TYPED_TEST(Serien, NothingHappensToAnotherDateThanTheUserSaw) {
  const int64_t erster = erster_tag({.beginn_ms = this->jetzt}) + 7;
  const struct {
    const char *bisher, *danach;
    int spaeter;
  } faelle[] = {{"DAILY;COUNT=20", "DAILY;COUNT=20", 2},
                {"WEEKLY;COUNT=10", "WEEKLY;COUNT=10", 7},
                {"WEEKLY;COUNT=10", "WEEKLY;INTERVAL=2;COUNT=5", 0},
                {"WEEKLY;COUNT=10", "DAILY;COUNT=30", 0}};
  for (const bool abgeglichen : {false, true})
    for (const auto& fall : faelle) {
      SCOPED_TRACE(std::string(fall.danach) + " " + std::to_string(fall.spaeter) +
                   (abgeglichen ? " synced" : ""));
      TerminEingabe neu{.titel = "Runde", .beginnMs = this->um(erster, 9), .endeMs = this->um(erster, 10)};
      neu.serie = std::string("FREQ=") + fall.bisher;
      const std::string id = OK(this->postfach().termin_speichern(neu));
      OK(this->postfach().sync_zubehoer(this->jetzt));
      const auto backend = this->anbieter.backend();
      const auto termine = [&] {
        return OK(backend->events(this->um(erster, 0), this->um(erster + 90, 0))).termine;
      };
      const CalendarEvent gesehen = termine()[4], ganze = OK(backend->event_by_id(id)).value();
      CalendarEvent telefon = ganze;
      telefon.beginn_ms = this->um(erster + fall.spaeter, 9);
      telefon.ende_ms = telefon.beginn_ms + stunde;
      telefon.wiederholung = std::string("FREQ=") + fall.danach;
      OK(backend->event_save(telefon, ganze));
      std::vector<int64_t> bleiben, danach;
      for (const CalendarEvent& jeder : termine())
        if (jeder.beginn_ms != gesehen.beginn_ms) bleiben.push_back(jeder.beginn_ms);
      if (abgeglichen) OK(this->postfach().sync_zubehoer(this->jetzt));
      TerminEingabe umbenannt = this->form(gesehen);
      umbenannt.titel = "Anders";
      (void)this->postfach().termin_speichern(umbenannt);
      (void)this->postfach().termin_entfernen(gesehen.id, gesehen.beginn_ms);
      for (const CalendarEvent& jeder : termine())
        if (jeder.beginn_ms != gesehen.beginn_ms && jeder.titel == "Runde") danach.push_back(jeder.beginn_ms);
      EXPECT_EQ(danach, bleiben);
      this->box.discard(id);
    }
}

// The form was opened at its sixteenth date. On the telephone the series goes on at eleven from the eleventh
// on, or is only called something else.
TYPED_TEST(Serien, AFormIsAboutTheDateAtWhichItWasOpened) {
  for (const bool anew : {true, false}) {
    this->neue_serie(false);
    const Seriensoll serie = this->alle.back();
    const CalendarEvent ganze = OK(this->anbieter.backend()->event_by_id(serie.id)).value();
    TerminEingabe von_hier = this->form(ganze), telefon = this->form(ganze);
    telefon.titel = "Vom Telefon";
    if (anew) telefon.beginnMs = this->um(serie.termine[10].regeltag, 11);
    telefon.endeMs = telefon.beginnMs + stunde;
    OK(this->geraet(1).termin_speichern(telefon));
    const auto vorher = this->ist();
    von_hier.ort = "Saal";
    von_hier.terminMs = this->um(serie.termine[15].regeltag, 9);
    von_hier.formular = this->neues_formular();
    EXPECT_NE(this->postfach().termin_speichern(von_hier).has_value(), anew);
    EXPECT_EQ(this->ist() == vorher, anew);
    if (!anew) continue;
    von_hier.terminMs = this->um(serie.termine[5].regeltag, 9);
    OK(this->postfach().termin_speichern(von_hier));
  }
}

// The form says "from the sixth week on, 19 dates". On the telephone it is every other week by now.
TYPED_TEST(Serien, AFormGivesWayToAnotherRhythm) {
  this->neue_serie(false);
  const Seriensoll& serie = this->alle[0];
  const CalendarEvent ganze = OK(this->anbieter.backend()->event_by_id(serie.id)).value();
  TerminEingabe telefon = this->form(ganze), von_hier = telefon;
  telefon.serie = "FREQ=WEEKLY;INTERVAL=2;COUNT=24";
  OK(this->geraet(1).termin_speichern(telefon));
  const auto vorher = this->ist();
  von_hier.beginnMs = this->um(serie.termine[5].regeltag, 17);
  von_hier.endeMs = von_hier.beginnMs + stunde;
  von_hier.serie = "FREQ=WEEKLY;COUNT=19";
  EXPECT_FALSE(this->postfach().termin_speichern(von_hier));
  EXPECT_EQ(this->ist(), vorher);
}

// With a link in it, which no plain text can hold.
TYPED_TEST(Serien, TheFirstDateKeepsItsAgendaWhenItsSeriesBeginsAnew) {
  constexpr const char* agenda = R"(<p>1. <a href="https://plan.example/47">Plan</a></p>)";
  this->neue_serie(true);
  Seriensoll& serie = this->alle[0];
  const auto backend = this->anbieter.backend();
  const CalendarEvent vorher = OK(backend->event_by_id(this->termin(serie, serie.termine[4]).id)).value();
  CalendarEvent eigener = vorher;
  eigener.html = agenda;
  eigener.nachricht = "1. Plan";
  OK(backend->event_save(eigener, vorher));
  this->aendern(
      [&](TerminEingabe& e) {
        e.beginnMs = this->um(serie.termine[4].regeltag - 1, 11);  // from then on a day earlier
        e.endeMs = e.beginnMs + stunde;
      },
      OK(backend->event_by_id(serie.id)).value());
  const int64_t dann = this->um(serie.termine[4].regeltag - 1, 11);
  const auto dort = OK(backend->events(dann, dann + stunde)).termine;
  ASSERT_EQ(dort.size(), 1u);
  EXPECT_TRUE(OK(backend->event_by_id(dort[0].id)).value().html.contains("https://plan.example/47"));
}

// One date was called off, one renamed, and one moved to the next day. All go to the day before.
TYPED_TEST(Serien, WholeDaysKeepWhatIsDifferentToo) {
  const int64_t erster = *zeit::zeit_aus_iso("2027-02-02T00:00:00Z");
  TerminEingabe neu{.titel = "Putztag", .beginnMs = erster, .endeMs = erster + tag, .ganztaegig = true};
  neu.serie = "FREQ=WEEKLY;COUNT=8";
  const std::string id = OK(this->postfach().termin_speichern(neu));
  const auto backend = this->anbieter.backend();
  const auto termine = [&] { return OK(backend->events(erster - 10 * tag, erster + 90 * tag)).termine; };
  const auto vorher = termine();
  ASSERT_EQ(vorher.size(), 8u);
  OK(backend->event_delete(vorher[2].id));
  this->aendern([](TerminEingabe& e) { e.titel = "Mit Eva", e.ganztaegig = true; }, vorher[5]);
  this->aendern(
      [](TerminEingabe& e) {
        e.ganztaegig = true;
        e.beginnMs += tag;
        e.endeMs += tag;
      },
      vorher[6]);
  OK(this->postfach().serie_verschieben(
      {id, {erster, erster + tag, true}, {erster - tag, erster, true}, std::nullopt, "n"}));
  std::string alle;
  for (const CalendarEvent& jeder : termine())
    alle += zeit::iso_aus_zeit(jeder.beginn_ms).substr(5, 5) + " " + jeder.titel + ", ";
  EXPECT_EQ(alle,
            "02-01 Putztag, 02-08 Putztag, 02-22 Putztag, 03-01 Putztag, 03-08 Mit Eva, 03-17 Putztag, "
            "03-22 Putztag, ");
}

// Half past six in the evening there is half past midnight here, but for two weeks in March.
TYPED_TEST(Serien, ThoseOfAnotherTimeZoneDoSoWhenTheClocksChange) {
  this->anbieter.zeitzone = "America/New_York";
  CalendarEvent runde{.titel = "Sync", .beginn_ms = *zeit::zeit_aus_iso("2027-02-02T23:30:00Z")};
  runde.ende_ms = runde.beginn_ms + stunde;
  runde.wiederholung = "FREQ=WEEKLY;COUNT=10";
  const std::string id = OK(this->anbieter.backend()->event_create(runde, {"m"}));
  this->anbieter.zeitzone = "Europe/Berlin";
  this->api = this->kern();
  const auto backend = this->anbieter.backend();
  const auto vorher = OK(backend->events(runde.beginn_ms, runde.beginn_ms + 90 * tag)).termine;
  ASSERT_EQ(vorher.size(), 10u);
  OK(backend->event_delete(vorher[5].id));
  CalendarEvent eigener = vorher[6];
  eigener.titel = "Mit Eva";
  OK(backend->event_save(eigener, vorher[6]));
  OK(this->postfach().serie_verschieben({id,
                                         {runde.beginn_ms, runde.ende_ms, false},
                                         {runde.beginn_ms + stunde, runde.ende_ms + stunde, false},
                                         std::nullopt,
                                         "n"}));
  const auto& dort = *this->box.item(id)->template as<server::Event>();
  EXPECT_THAT(dort.deleted, testing::ElementsAre(5));
  ASSERT_EQ(dort.exceptions.size(), 1u);
  EXPECT_EQ(dort.exceptions.at(6)->subject, "Mit Eva");
  EXPECT_EQ(dort.exceptions.at(6)->template as<server::Event>()->start, vorher[6].beginn_ms + stunde);
}

// Each first Monday: a rule that can't be told here.
TYPED_TEST(Serien, ADateOfAnyRhythmStaysCalledOffWhenItsSeriesMoves) {
  this->neue_serie(false);
  const std::string id = this->alle[0].id;
  this->box.change(id, [&](server::Item& serie) {
    auto& regel = *serie.as<server::Event>()->recurrence;
    regel = {.pattern = server::Recurrence::Pattern::relative_monthly,
             .weekdays = 2,
             .first_day = regel.first_day};
    regel.count = 8;
    serie.as<server::Event>()->deleted = {2, 7};
  });
  const auto tage = [&] {
    std::string alle;
    for (const std::string& jeder : this->ist()) alle += jeder.substr(5, 8) + " ";
    return alle;
  };
  EXPECT_EQ(tage(), "12-07T09 01-04T09 03-01T09 04-05T09 05-03T09 06-07T09 ");
  const int64_t januar = *zeit::zeit_aus_iso("2027-01-04T08:00:00Z");
  OK(this->postfach().serie_verschieben({id,
                                         {januar, januar + stunde, false},
                                         {januar + stunde, januar + 2 * stunde, false},
                                         std::nullopt,
                                         "n"}));
  EXPECT_EQ(tage(), "12-07T10 01-04T10 03-01T10 04-05T10 05-03T10 06-07T10 ");
}

// Weekly, then monthly: a date without a counterpart is named before it is lost.
TYPED_TEST(Serien, WhatAnotherRhythmHasNoPlaceForIsToldBefore) {
  this->neue_serie(false);
  Seriensoll& serie = this->alle[0];
  for (const size_t wo : {3, 5}) {
    const CalendarEvent jetzt = this->termin(serie, serie.termine[wo]);
    this->aendern([&](TerminEingabe& e) { e.titel = "Mit Eva " + std::to_string(wo); }, jetzt);
  }
  TerminEingabe eingabe = this->form(OK(this->anbieter.backend()->event_by_id(serie.id)).value());
  const auto verloren = [&](const char* regel, size_t ab) {
    eingabe.serie = regel;
    eingabe.beginnMs = this->um(serie.termine[ab].regeltag, 9);
    eingabe.endeMs = eingabe.beginnMs + stunde;
    std::string alle;
    for (const TerminDto& jeder : OK(this->postfach().serie_verluste(eingabe)).termine)
      alle += jeder.titel + ", ";
    return alle;
  };
  EXPECT_EQ(verloren("FREQ=MONTHLY", 0), "Mit Eva 3, Mit Eva 5, ");
  EXPECT_EQ(verloren("FREQ=MONTHLY", 5), "");
  EXPECT_EQ(verloren("FREQ=WEEKLY;INTERVAL=2", 0), "Mit Eva 3, Mit Eva 5, ");
  EXPECT_EQ(verloren("FREQ=WEEKLY;INTERVAL=2", 5), "");
  EXPECT_EQ(verloren("FREQ=DAILY", 0), "");
  EXPECT_EQ(verloren("FREQ=WEEKLY;BYDAY=FR", 0), "");

  // The third one was put off to the day before the fourth.
  const CalendarEvent dritter = this->termin(serie, serie.termine[3]),
                      anderer = this->termin(serie, serie.termine[8]);
  this->aendern([&](TerminEingabe& e) { e.beginnMs += 6 * tag, e.endeMs += 6 * tag; }, dritter);
  for (const auto& [weiter, weg] : {std::pair(-1, "Mit Eva 3, "), {-2, "Mit Eva 3, "}, {1, ""}}) {
    TerminEingabe zug = this->form(anderer);
    zug.beginnMs += weiter * tag;
    zug.endeMs += weiter * tag;
    std::string alle;
    for (const TerminDto& jeder : OK(this->postfach().serie_verluste(zug)).termine)
      alle += jeder.titel + ", ";
    EXPECT_EQ(alle, weg) << weiter;
  }
}

// Every three weeks, then every two: the auditor comes on the day that was agreed with him, or the user is
// asked.
TYPED_TEST(Serien, ADateStaysInItsWeekWhenThereAreMoreOrFewerOfThem) {
  const int64_t erster = *zeit::zeit_aus_iso("2027-01-13T00:00:00Z") / tag;
  const struct {
    int bisher, danach, woche;
    const char* verloren;
  } faelle[] = {{3, 2, 9, "Mit Prüfer"}, {4, 3, 8, "Mit Prüfer"}, {2, 3, 4, "Mit Prüfer"},
                {3, 2, 6, ""},           {2, 1, 4, ""},           {1, 2, 3, "Mit Prüfer"}};
  for (const auto& fall : faelle) {
    SCOPED_TRACE(testing::PrintToString(std::tuple(fall.bisher, fall.danach, fall.woche)));
    TerminEingabe neu{.titel = "Runde", .beginnMs = this->um(erster, 9), .endeMs = this->um(erster, 10)};
    neu.serie = "FREQ=WEEKLY;COUNT=12;INTERVAL=" + std::to_string(fall.bisher);
    const std::string id = OK(this->postfach().termin_speichern(neu));
    const auto backend = this->anbieter.backend();
    const auto pruefer = [&] {
      std::string wochen;
      for (const auto& jeder : OK(backend->events(this->um(erster, 0), this->um(erster + 90, 0))).termine)
        if (jeder.titel == "Mit Prüfer") wochen += std::to_string((erster_tag(jeder) - erster) / 7) + " ";
      return wochen;
    };
    const int64_t dann = this->um(erster + 7 * fall.woche, 9);
    this->aendern([](TerminEingabe& e) { e.titel = "Mit Prüfer"; },
                  OK(backend->events(dann, dann + stunde)).termine.at(0));
    TerminEingabe eingabe = this->form(OK(backend->event_by_id(id)).value());
    eingabe.serie = "FREQ=WEEKLY;COUNT=12;INTERVAL=" + std::to_string(fall.danach);
    std::string verloren;
    for (const TerminDto& jeder : OK(this->postfach().serie_verluste(eingabe)).termine)
      verloren += jeder.titel;
    EXPECT_EQ(verloren, fall.verloren);
    OK(this->postfach().termin_speichern(eingabe));
    EXPECT_EQ(pruefer(), *fall.verloren ? "" : std::to_string(fall.woche) + " ");
    this->box.discard(id);
  }
}

// Otto is invited to one date alone. He hears that it is off, and Eva hears of nothing but her series, where
// the server can tell the one without the other.
TYPED_TEST(Serien, WhoIsInvitedToOneDateAloneHearsOfItsEnd) {
  enum Was { geht_weiter, anderer_takt, geloescht, abgelehnt };
  for (const Was was : {geht_weiter, anderer_takt, geloescht, abgelehnt}) {
    SCOPED_TRACE(was);
    this->neue_serie(true);
    Seriensoll& serie = this->alle.back();
    const CalendarEvent jetzt = this->termin(serie, serie.termine[13]);
    CalendarEvent neu = jetzt;
    neu.teilnehmer.push_back({.email = "otto@firma.example"});
    OK(this->anbieter.backend()->event_save(neu, jetzt));
    OK(this->postfach().sync_zubehoer(this->jetzt));
    const size_t evas = this->post().size();
    TerminEingabe eingabe = this->form(OK(this->anbieter.backend()->event_by_id(serie.id)).value());
    eingabe.formular = this->neues_formular();
    if (was == anderer_takt) {
      eingabe.serie = "FREQ=WEEKLY;INTERVAL=2;COUNT=12";
    } else {
      eingabe.beginnMs = this->um(serie.termine[11].regeltag, 11);
      eingabe.endeMs = eingabe.beginnMs + stunde;
    }
    if (was == abgelehnt)
      this->anbieter.http.fault(
          {.kind = server::Fault::Kind::refuse,
           .match = std::is_same_v<TypeParam, postfach::Exchange> ? "CreateItem" : "POST /me/events",
           .status = 400,
           .times = -1});
    if (was == geloescht)
      OK(this->postfach().termin_entfernen(serie.id));
    else
      EXPECT_EQ(this->postfach().termin_speichern(eingabe).has_value(), was != abgelehnt);
    this->anbieter.http.clear_faults();
    OK(this->postfach().sync_zubehoer(this->jetzt));
    std::vector<int64_t> ottos;
    for (const server::Item& jeder : this->otto.items("calendar"))
      if (!jeder.as<server::Event>()->cancelled) ottos.push_back(jeder.as<server::Event>()->start);
    if (was == geht_weiter)
      EXPECT_THAT(ottos, testing::ElementsAre(jetzt.beginn_ms + 2 * stunde));
    else if (was == abgelehnt)
      EXPECT_THAT(ottos, testing::ElementsAre(jetzt.beginn_ms));
    else
      EXPECT_THAT(ottos, testing::IsEmpty());
    if (std::is_same_v<TypeParam, postfach::Exchange>) {
      EXPECT_EQ(this->post().size() - evas, was == geht_weiter ? 2u : was == abgelehnt ? 0u : 1u);
    }
    for (const server::Item& jeder : this->otto.items("calendar")) this->otto.remove(jeder.id);
    this->alle.clear();
  }
}

}  // namespace
}  // namespace tamrek_app
