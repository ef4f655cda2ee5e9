// What a call is about: found the same way for every tool, shown in words, and compared before it happens.
#include "app/abgleich.h"
#include "app/dto/ablage.h"
#include "app/leser.h"
#include "app/leser/ablage.h"
#include "core/zeitzone.h"
#include "store/aufgaben.h"
#include "store/kennungen.h"
#include "store/kontakte.h"
#include "store/konten.h"
#include "store/notizen.h"
#include "store/termine.h"
#include "werkzeuge/pruefstand.h"

namespace tamrek::werkzeuge {
namespace {

using testing::HasSubstr;

// As a model writes the mailbox's name, and as lists write it.
TEST_F(Werkzeuge, KnowAMailboxByItsAddressOrName) {
  rufen("notizen.speichern", {{"konto", "ANNA@Firma.Example"}, {"titel", "Kran"}, {"text", "prüfen"}});
  EXPECT_EQ(box.count("notes"), 1u);
  EXPECT_EQ(rufen("notizen.suchen", {{"konto", " anna@firma.example "}})["notizen"].size(), 1u);
  for (const char* name : {"kalender.termine", "notizen.suchen", "mail.liste"})
    EXPECT_THAT(klage(name, {{"konto", "Berta"}, {"vonMs", 1}, {"bisMs", 2}}),
                HasSubstr("nicht in QXV Vemra vorhanden: Berta. Es gibt: anna@firma.example"))
        << name;
}

TEST_F(Werkzeuge, TakeNoYesForWhatWasNotShown) {
  const int64_t beginn = (now_ms() / stunde + 24) * stunde;
  box.deliver("bernd@kunde.example", "Angebot", "Zu teuer.");
  OK(sync_now(api, now_ms()));
  const Json mail = rufen("mail.liste")["nachrichten"].at(0)["kennung"],
             notiz = rufen("notizen.speichern", {{"titel", "Bank"}, {"text", "DE12"}})["kennung"],
             aufgabe = rufen("aufgaben.speichern", {{"titel", "Frist"}})["kennung"],
             kontakt =
                 rufen("kontakte.speichern", {{"name", "Bernd"}, {"adressen", "b@x.example"}})["kennung"],
             termin =
                 rufen("kalender.anlegen",
                       {{"titel", "Abnahme"}, {"beginnMs", beginn}, {"endeMs", beginn + stunde}})["kennung"];
  const struct {
    const char* name;
    Json kennung;
    const char* aendert;
    Json::Member wie;
    const char* titel;
  } faelle[] = {
      {"notizen.entfernen", notiz, "notizen.speichern", {"text", "DE99"}, "Bank"},
      {"aufgaben.entfernen",
       aufgabe,
       "aufgaben.speichern",
       {"faelligMs", int64_t{1'900'000'000'000}},
       "Frist"},
      {"kontakte.entfernen", kontakt, "kontakte.speichern", {"adressen", "bernd@y.example"}, "Bernd"},
      {"kalender.absagen", termin, "kalender.speichern", {"ort", "Halle 3"}, "Abnahme ("},
      {"mail.entfernen", mail, "mail.kategorien", {"kategorien", "Wichtig"}, "Angebot (bernd@kunde.example)"},
  };
  for (const auto& [name, kennung, aendert, wie, titel] : faelle) {
    Json gefragt = Json::object({{"kennung", kennung}, {"_vemraEintrag", "untergeschoben"}});
    ASSERT_TRUE(vorbereiten({state}, *finden(name), gefragt)) << name;
    ASSERT_TRUE(benennen({state}, *finden(name), gefragt)) << name;
    EXPECT_THAT(frage_text(*finden(name), gefragt), HasSubstr(titel));
    EXPECT_TRUE(noch_wie_gefragt({state}, *finden(name), gefragt)) << name;
    Json aenderung = Json::object({{"kennung", kennung}, wie});
    for (const char* feld : {"titel", "name"})
      if (!aenderung.find(feld))
        aenderung.set(feld, std::string(titel).substr(0, std::string(titel).find(" (")));
    if (!aenderung.find("text") && std::string_view(aendert).starts_with("notizen"))
      aenderung.set("text", "x");
    ASSERT_TRUE(versuchen(aendert, aenderung)) << aendert;
    const auto noch = noch_wie_gefragt({state}, *finden(name), gefragt);
    ASSERT_FALSE(noch) << name;
    EXPECT_THAT(noch.error(), HasSubstr("seit der Rückfrage geändert"));
  }
}

TEST_F(Werkzeuge, ShowWhatAChangeTakesAwayAndWhoHearsOfIt) {
  site.add_mailbox("bernd@firma.example", "Bernd Huber");
  const int64_t beginn = (now_ms() / stunde + 24) * stunde;
  const auto termin = [&](const char* teilnehmer) {
    return rufen("kalender.anlegen", {{"titel", "Abnahme"},
                                      {"beginnMs", beginn},
                                      {"endeMs", beginn + stunde},
                                      {"text", "Plan mitbringen"},
                                      {"teilnehmer", teilnehmer}})["kennung"];
  };
  const Json besprechung = termin("Bernd <bernd@firma.example>, bernd@firma.example"), eigener = termin("");
  const Json notiz = rufen("notizen.speichern", {{"titel", "Einkauf"}, {"text", "Brot"}})["kennung"],
             kontakt = rufen("kontakte.speichern", {{"name", "Eva"}, {"telefone", "0151 1"}})["kennung"];
  const Json bernd = Json::list({"bernd@firma.example"});
  const struct {
    const char* name;
    Json kennung;
    std::initializer_list<Json::Member> aendert;
    Json bisher, hoert;
  } faelle[] = {
      {"notizen.speichern",
       notiz,
       {{"titel", "Einkauf"}, {"text", "Milch"}},
       Json::object({{"text", "Brot"}}),
       {}},
      {"notizen.speichern",
       notiz,
       {{"titel", "Einkauf"}, {"text", "Milch"}, {"ergaenzen", true}},
       Json::object(),
       {}},
      {"kontakte.speichern",
       kontakt,
       {{"name", "Eva"}, {"telefone", Json::list({"030 2"})}},
       Json::object({{"telefone", Json::list({"0151 1"})}}),
       {}},
      {"kalender.speichern",
       besprechung,
       {{"text", "Helm"}},
       Json::object({{"text", "Plan mitbringen"}}),
       bernd},
      {"kalender.speichern", eigener, {{"titel", "Abnahme"}}, Json::object(), Json::list()},
      {"kalender.absagen", besprechung, {}, Json::object(), bernd},
  };
  for (const auto& [name, kennung, aendert, bisher, hoert] : faelle) {
    Json gefragt = Json::object(aendert);
    gefragt.set("kennung", kennung);
    ASSERT_TRUE(vorbereiten({state}, *finden(name), gefragt)) << name;
    ASSERT_TRUE(benennen({state}, *finden(name), gefragt)) << name;
    EXPECT_EQ(gefragt["_vemraBisher"].write(), bisher.write()) << name;
    EXPECT_EQ(gefragt["_vemraEmpfaenger"].write(), hoert.write()) << name;
    EXPECT_EQ(frage_text(*finden(name), gefragt).contains("bernd@firma.example"), hoert == bernd);
  }
}

TEST_F(Werkzeuge, AddToWhatIsThere) {
  const int64_t beginn = (now_ms() / stunde + 24) * stunde;
  const Json notiz = rufen("notizen.speichern", {{"titel", "Einkauf"}, {"text", "Brot\nKäse"}})["kennung"];
  rufen("notizen.speichern",
        {{"kennung", notiz}, {"titel", "Einkauf"}, {"text", "Milch"}, {"ergaenzen", true}});
  EXPECT_EQ(rufen("notizen.suchen")["notizen"].at(0)["text"], Json("Brot\nKäse\nMilch"));

  const Json kontakt = rufen("kontakte.speichern", {{"name", "Eva"}, {"telefone", "0151 1"}})["kennung"];
  rufen("kontakte.speichern",
        {{"kennung", kontakt}, {"name", "Eva"}, {"telefone", "030 2, 0151 1"}, {"ergaenzen", true}});
  EXPECT_EQ(rufen("kontakte.liste")["kontakte"].at(0)["telefone"], Json::list({"0151 1", "030 2"}));

  const Json termin = rufen(
      "kalender.anlegen",
      {{"titel", "Abnahme"}, {"beginnMs", beginn}, {"endeMs", beginn + stunde}, {"text", "Plan"}})["kennung"];
  rufen("kalender.speichern", {{"kennung", termin}, {"text", "Helm"}, {"ergaenzen", true}});
  EXPECT_EQ(rufen("kalender.lesen", {{"kennung", termin}})["termin"]["nachricht"], Json("Plan\nHelm"));

  box.deliver("bernd@kunde.example", "Angebot", "Zu teuer.");
  OK(sync_now(api, now_ms()));
  const Json mail = rufen("mail.liste")["nachrichten"].at(0)["kennung"];
  rufen("mail.kategorien", {{"kennung", mail}, {"kategorien", "Wichtig"}});
  rufen("mail.kategorien", {{"kennung", mail}, {"kategorien", "Kunde"}, {"ergaenzen", true}});
  EXPECT_EQ(rufen("mail.lesen", {{"kennung", mail}})["kategorien"], Json::list({"Wichtig", "Kunde"}));
}

// Providers keep some things in a form of their own: a due time as a day, guests with their names.
TEST_F(Werkzeuge, TakeAYesForWhatWasMadeAMomentAgo) {
  site.add_mailbox("bernd@firma.example", "Bernd Huber");
  const int64_t beginn = (now_ms() / stunde + 24) * stunde;
  const struct {
    const char* name;
    std::initializer_list<Json::Member> neu;
    Json::Member dann;
  } faelle[] = {
      {"aufgaben.speichern", {{"titel", "Frist"}, {"faelligMs", beginn + 1'234}}, {"titel", "Steuer"}},
      {"notizen.speichern", {{"titel", "Kran"}, {"text", "blau  \n\n gelb\n"}}, {"text", "rot"}},
      {"kontakte.speichern",
       {{"name", "Bernd Huber"}, {"telefone", "0151 1, 030 2"}, {"firma", " Huber  Bau "}},
       {"firma", "Huber"}},
      {"kalender.anlegen",
       {{"titel", "Abnahme"},
        {"beginnMs", beginn},
        {"endeMs", beginn + stunde},
        {"ort", " Halle  3"},
        {"teilnehmer", "bernd@firma.example"}},
       {"ort", "Halle 4"}},
  };
  for (const auto& [name, neu, dann] : faelle) {
    const std::string wie = std::string_view(name) == "kalender.anlegen" ? "kalender.speichern" : name;
    Json gefragt = Json::object(neu);
    if (wie != name) gefragt = Json::object();
    gefragt.set("kennung", rufen(name, neu)["kennung"]).set(dann.first, dann.second);
    ASSERT_TRUE(vorbereiten({state}, *finden(wie), gefragt)) << name;
    ASSERT_TRUE(benennen({state}, *finden(wie), gefragt)) << name;
    const auto noch = noch_wie_gefragt({state}, *finden(wie), gefragt);
    EXPECT_TRUE(noch) << name << ": " << (noch ? "" : noch.error().text());
  }
}

// The copy here may be minutes old. Then the yes would destroy what came since from another device.
TEST_F(Werkzeuge, AskTheProviderBeforeAYesCounts) {
  const int64_t beginn = (now_ms() / stunde + 24) * stunde;
  const auto kennung = [&](const char* name, std::initializer_list<Json::Member> werte) {
    return rufen(name, werte)["kennung"].text_or();
  };
  const std::string notiz = kennung("notizen.speichern", {{"titel", "Bank"}, {"text", "DE12"}}),
                    aufgabe = kennung("aufgaben.speichern", {{"titel", "Frist"}}),
                    kontakt = kennung("kontakte.speichern", {{"name", "Bernd"}, {"adressen", "b@x.example"}}),
                    termin =
                        kennung("kalender.anlegen",
                                {{"titel", "Abnahme"}, {"beginnMs", beginn}, {"endeMs", beginn + stunde}});
  auto& store = api.store();
  tamrek_core::Backend& woanders = **state.postfaecher->oeffnen(postfach::anna)->backend();
  const struct {
    const char* name;
    std::string kennung;
    std::function<bool()> aendern;
  } faelle[] = {
      {"notizen.entfernen", notiz,
       [&] {
         auto neu = **notiz_lesen(store, postfach::anna, notiz), alt = neu;
         neu.body = "DE99";
         neu.html.clear();
         return woanders.note_save(neu, alt).has_value();
       }},
      {"aufgaben.entfernen", aufgabe,
       [&] {
         auto neu = **aufgabe_lesen(store, postfach::anna, aufgabe), alt = neu;
         neu.title = "Frist bis Freitag";
         return woanders.task_save(neu, alt).has_value();
       }},
      {"kontakte.entfernen", kontakt,
       [&] {
         auto neu = **kontakt_lesen(store, postfach::anna, kontakt), alt = neu;
         neu.emails = {"bernd@y.example"};
         return woanders.contact_save(neu, alt).has_value();
       }},
      {"kalender.absagen", termin,
       [&] {
         auto neu = **termin_lesen(store, postfach::anna, termin), alt = neu;
         neu.ort = "Halle 3";
         return woanders.event_save(neu, alt).has_value();
       }},
  };
  for (const auto& [name, id, aendern] : faelle) {
    Json gefragt = Json::object({{"kennung", id}});
    ASSERT_TRUE(vorbereiten({state}, *finden(name), gefragt)) << name;
    ASSERT_TRUE(benennen({state}, *finden(name), gefragt)) << name;
    EXPECT_TRUE(noch_wie_gefragt({state}, *finden(name), gefragt)) << name;
    ASSERT_TRUE(aendern()) << name;
    EXPECT_FALSE(noch_wie_gefragt({state}, *finden(name), gefragt)) << name;
  }
}

TEST_F(Werkzeuge, AskTheProviderWhatBecameOfAMail) {
  const struct {
    const char* was;
    std::function<void(const std::string&)> woanders;
  } faelle[] = {
      {"flagged",
       [&](auto& id) { box.change(id, [](server::Item& mail) { mail.properties["0x1090"] = "2"; }); }},
      {"categorised",
       [&](auto& id) { box.change(id, [](server::Item& mail) { mail.categories = {"Behalten"}; }); }},
      {"written on",
       [&](auto& id) {
         box.change(id, [&](server::Item& mail) {
           box.set_content(mail, [](auto& inhalt) { inhalt.text = "Doch!"; });
         });
       }},
      {"moved", [&](auto& id) { box.move(box.item(id)->id, box.folder("deleteditems")->id); }},
  };
  const Werkzeug& werkzeug = *finden("mail.entfernen");
  for (const auto& [was, woanders] : faelle) {
    const std::string dort = box.deliver("bernd@kunde.example", was, "Zu teuer.");
    OK(sync_now(api, now_ms()));
    Json gefragt = Json::object({{"kennung", rufen("mail.liste")["nachrichten"].at(0)["kennung"]}});
    ASSERT_TRUE(vorbereiten({state}, werkzeug, gefragt)) << was;
    ASSERT_TRUE(benennen({state}, werkzeug, gefragt)) << was;
    EXPECT_TRUE(noch_wie_gefragt({state}, werkzeug, gefragt)) << was;
    woanders(dort);
    EXPECT_FALSE(noch_wie_gefragt({state}, werkzeug, gefragt)) << was;
  }
}

// Only weeks around today are here; of a series its single days.
TEST_F(Werkzeuge, ReachWhatOnlyTheProviderHas) {
  const int64_t beginn = 1'900'000'800'000;
  const Json serie = rufen("kalender.anlegen", {{"titel", "Runde"},
                                                {"beginnMs", beginn},
                                                {"endeMs", beginn + stunde},
                                                {"serie", "FREQ=WEEKLY;COUNT=4"}})["kennung"];
  OK(austragen(api.store(), tamrek_store::Eintragsart::termin, postfach::anna, serie.text_or()));
  Json absage = Json::object({{"kennung", serie}});
  ASSERT_TRUE(vorbereiten({state}, *finden("kalender.absagen"), absage));
  ASSERT_TRUE(benennen({state}, *finden("kalender.absagen"), absage));
  EXPECT_EQ(absage["konto"], Json(postfach::anna));
  EXPECT_THAT(frage_text(*finden("kalender.absagen"), absage), HasSubstr("„Runde (Serie ab 17.03.2030"));
  rufen("kalender.absagen", {{"kennung", serie}});
  EXPECT_EQ(box.count("calendar"), 0u);
}

TEST_F(Werkzeuge, RefuseBeforeAnybodyIsAsked) {
  box.deliver("bernd@kunde.example", "Angebot", "Zu teuer.");
  OK(sync_now(api, now_ms()));
  const Json mail = rufen("mail.liste")["nachrichten"].at(0)["kennung"];
  const auto abgelehnt = [&](const char* name, std::initializer_list<Json::Member> werte) {
    Json argumente = Json::object(werte);
    const auto bereit = vorbereiten({state}, *finden(name), argumente);
    return bereit ? argumente.write() : bereit.error().text();
  };
  EXPECT_THAT(abgelehnt("mail.senden", {{"an", Json::list({" "})}, {"betreff", "x"}, {"text", "y"}}),
              HasSubstr("Ohne Empfänger geht das nicht"));
  EXPECT_THAT(abgelehnt("mail.markieren", {{"kennung", mail}}), HasSubstr("Weder"));
  EXPECT_THAT(abgelehnt("kalender.anlegen", {{"titel", "x"}, {"beginnMs", 2}, {"endeMs", 1}}),
              HasSubstr("vor dem Beginn"));
  EXPECT_THAT(abgelehnt("kontakte.speichern", {{"name", "x"}, {"anschrift", 5}}), HasSubstr("Anschrift"));
  for (const std::string keine : {"bernd at x", "Bernd <>"})
    EXPECT_THAT(abgelehnt("kontakte.speichern", {{"name", "x"}, {"adressen", keine}}),
                HasSubstr("„" + keine + "“ ist keine"));
  EXPECT_THAT(abgelehnt("kontakte.speichern", {{"name", "x"}, {"telefone", "1,2,3,4"}}),
              HasSubstr("dieser hat 4"));
  EXPECT_THAT(abgelehnt("notizen.speichern", {{"titel", "x"}, {"text", "y"}, {"ergaenzen", true}}),
              HasSubstr("fehlt die Kennung"));
  EXPECT_THAT(abgelehnt("kalender.einladung_beantworten", {{"kennung", mail}, {"antwort", "zusagen"}}),
              HasSubstr("keine Einladung"));
  const int64_t beginn = (now_ms() / stunde + 24) * stunde;
  for (const auto& [feld, wert] : {Json::Member{"serie", "jeden Montag"}, {"teilnehmer", "Bernd"}})
    EXPECT_THAT(abgelehnt("kalender.anlegen",
                          {{"titel", "x"}, {"beginnMs", beginn}, {"endeMs", beginn + stunde}, {feld, wert}}),
                HasSubstr("„" + wert.text_or() + "“ ist keine"));
  // "Every Monday", and a Tuesday to begin with.
  const auto tag = [](int64_t ms) { return tamrek_core::Zeitzone("").datum(ms); };
  const char* tage[] = {"SU", "MO", "TU", "WE", "TH", "FR", "SA"};
  const int64_t danach = beginn + 24 * stunde;
  EXPECT_THAT(abgelehnt("kalender.anlegen",
                        {{"titel", "x"},
                         {"beginnMs", beginn},
                         {"endeMs", beginn + stunde},
                         {"serie", std::string("FREQ=WEEKLY;BYDAY=") + tage[tag(danach).wochentag]}}),
              HasSubstr("wäre am " + tag(danach).lesbar()));
  // Whoever calls: an answer has its recipient, and a forwarded message its text.
  EXPECT_THAT(abgelehnt("mail.senden", {{"an", ""}, {"betreff", "AW"}, {"text", "y"}, {"antwortAuf", mail}}),
              HasSubstr(R"("an":["bernd@kunde.example"])"));
  EXPECT_THAT(abgelehnt("mail.senden",
                        {{"an", "a@b.example"}, {"betreff", "WG"}, {"text", ""}, {"weiterleitungVon", mail}}),
              HasSubstr("Zu teuer."));
}

TEST_F(Werkzeuge, TellModelsWhatTheyLeaveOut) {
  plan_zustellen();
  const Ruf modell{.state = state, .agent = "Claudia"};
  const auto bereit = [&](const char* name, Json& argumente) -> Result<void> {
    TRY(wie_gemeint(modell, *finden(name), argumente));
    return vorbereiten(modell, *finden(name), argumente);
  };
  Json brief = Json::object({{"an", "eva@firma.example"},
                             {"betreff", "WG: Plan"},
                             {"text", ""},
                             {"weiterleitungVon", rufen("mail.liste")["nachrichten"].at(0)["kennung"]}});
  const Json ohne_angabe = brief;
  brief.set("anhaenge", Json::list());  // they fill in what there is
  const auto abgelehnt = bereit("mail.senden", brief);
  ASSERT_FALSE(abgelehnt);
  EXPECT_THAT(abgelehnt.error().text(), HasSubstr("Plan.pdf"));
  brief = ohne_angabe;
  brief.set("leeren", Json::list({"anhaenge"}));
  ASSERT_TRUE(bereit("mail.senden", brief));
  EXPECT_THAT(frage_text(*finden("mail.senden"), brief), HasSubstr("ohne Plan.pdf"));

  // The card would promise it.
  Json termin = Json::object({{"kennung", "x"}, {"teilnehmer", Json::list({"eva@firma.example"})}});
  const auto unbekannt = bereit("kalender.speichern", termin);
  ASSERT_FALSE(unbekannt);
  EXPECT_THAT(unbekannt.error().text(), HasSubstr("„teilnehmer“ gibt es bei kalender.speichern nicht"));
}

// Models fill in every field that there is. What they leave empty nobody wants to lose, and what is to be
// emptied has one name for all tools.
TEST_F(Werkzeuge, EmptyOnlyWhatIsNamedForIt) {
  const int64_t beginn = (now_ms() / stunde + 24) * stunde;
  const Ruf modell{.state = state, .agent = "Claudia"};
  const struct {
    const char *neu, *aendert, *liest;
    std::initializer_list<Json::Member> werte;
    std::initializer_list<std::pair<const char*, const char*>> felder;  // as they are named here, and stored
    std::initializer_list<Json::Member> bleibt;                         // what is no field to be emptied
    Json::Member daneben;                                               // what is meant to change
  } faelle[] = {
      {"kalender.anlegen",
       "kalender.speichern",
       "termin",
       {{"titel", "Werkstatt"}, {"beginnMs", beginn}, {"ort", "Hafenstraße 3"}, {"text", "Papiere"}},
       {{"ort", "ort"}, {"text", "nachricht"}},
       {{"titel", ""}, {"endeMs", ""}, {"ganztaegig", nullptr}},
       {"titel", "Reifenwechsel"}},
      {"aufgaben.speichern",
       "aufgaben.speichern",
       "eintrag",
       {{"titel", "Steuer"}, {"faelligMs", beginn}},
       {{"faelligMs", "due_at"}},
       {{"titel", nullptr}, {"erledigt", ""}, {"quelle", ""}, {"ordner", ""}},
       {"erledigt", true}},
      {"kontakte.speichern",
       "kontakte.speichern",
       "eintrag",
       {{"name", "Eva"},
        {"telefone", "0151 1"},
        {"adressen", "eva@x.example"},
        {"firma", "Lang"},
        {"anschrift", Json::object({{"strasse", "Am Kai 1"}, {"ort", "Kiel"}})}},
       {{"telefone", "phones"}, {"adressen", "emails"}, {"firma", "organization"}, {"anschrift", "address"}},
       {{"name", ""}, {"anschrift", Json::object({{"strasse", ""}, {"ort", nullptr}})}},
       {"name", "Eva Lang"}},
  };
  for (const auto& [neu, aendert, liest, werte, felder, bleibt, daneben] : faelle) {
    const Json kennung = rufen(neu, werte)["kennung"];
    const auto stand = [&] {
      const std::string bereich(aendert, std::string_view(aendert).find('.'));
      return rufen(bereich + ".lesen", {{"kennung", kennung}})[liest];
    };
    const auto aendern = [&](Json argumente) {
      argumente.set("kennung", kennung);
      const auto gemeint = wie_gemeint(modell, *finden(aendert), argumente);
      ASSERT_TRUE(gemeint) << gemeint.error().text();
      ASSERT_TRUE(passend(finden(aendert)->argumente, argumente)) << argumente.write();
      ASSERT_TRUE(vorbereiten(modell, *finden(aendert), argumente)) << argumente.write();
      const auto ausgang = ausfuehren(modell, *finden(aendert), argumente);
      ASSERT_TRUE(ausgang) << ausgang.error().text;
    };
    const Json vorher = stand();
    Json leere = Json::object(), leeren = Json::list();
    for (const auto& [feld, dort] : felder) {
      EXPECT_FALSE(vorher[dort].is_null()) << dort;
      leere.set(feld, "");
      leeren.push_back(feld);
    }
    for (const auto& [feld, wert] : bleibt) leere.set(feld, wert);
    Json nichts = leere;
    EXPECT_FALSE(wie_gemeint(modell, *finden(aendert), nichts.set("kennung", kennung))) << aendert;
    aendern(leere.set(daneben.first, daneben.second));
    for (const auto& [feld, dort] : felder) EXPECT_EQ(stand()[dort], vorher[dort]) << aendert << " " << feld;
    aendern(leere.set("leeren", leeren));
    for (const auto& [feld, dort] : felder) {
      const Json danach = stand()[dort];
      EXPECT_TRUE(danach.is_null() || danach == Json("") || danach == Json::list()) << aendert << " " << feld;
    }
  }
  Json ohne_titel = Json::object({{"leeren", "titel"}});
  EXPECT_FALSE(wie_gemeint(modell, *finden("aufgaben.speichern"), ohne_titel));
}

// The rule of vorbereiten.h, with a task that is done and due. Models fill in what there is.
TEST_F(Werkzeuge, ChangeTheFieldsThatAreMeant) {
  const Json tag = int64_t{1'935'619'200'000}, anderer = int64_t{1'935'705'600'000};
  const struct {
    std::initializer_list<Json::Member> nennt;
    const char* wird;         // its title, whether it is open, whether it is due; "" when the call is refused
    const char* bleibt = "";  // what the model hears of
  } faelle[] = {
      {{{"titel", "Bericht"}}, "Bericht"},
      {{{"titel", "steuer"}}, "steuer"},
      {{{"titel", "Bericht"}, {"erledigt", false}, {"faelligMs", 0}}, "Bericht", "erledigt\", „faelligMs"},
      {{{"titel", "Bericht"}, {"ordner", ""}, {"quelle", nullptr}}, "Bericht"},
      {{{"titel", "Bericht"}, {"leeren", Json::list({"faelligMs"})}}, "Bericht, nie"},
      {{{"erledigt", false}}, "Steuer 2030, offen"},
      {{{"erledigt", false}, {"titel", nullptr}, {"faelligMs", nullptr}}, "Steuer 2030, offen"},
      {{{"faelligMs", nullptr}}, "Steuer 2030, nie"},
      {{{"faelligMs", ""}}, "Steuer 2030, nie"},
      {{{"titel", "Steuer 2030"}, {"erledigt", false}}, "", "erledigt"},
      {{{"titel", "Steuer 2030"}, {"faelligMs", tag}, {"erledigt", false}}, "", "erledigt"},
      {{{"erledigt", false}, {"faelligMs", ""}}, "", "erledigt\", „faelligMs"},
      {{{"titel", ""}}, ""},
      {{{"titel", "Steuer 2030"}, {"erledigt", true}}, "Steuer 2030"},
      {{{"titel", "Steuer 2030"}, {"faelligMs", anderer}, {"erledigt", false}}, "Steuer 2030", "erledigt"},
  };
  const Ruf modell{.state = state, .agent = "Claudia"};
  const Werkzeug& werkzeug = *finden("aufgaben.speichern");
  for (const auto& [nennt, wird, bleibt] : faelle) {
    const Json kennung = rufen("aufgaben.speichern",
                               {{"titel", "Steuer 2030"}, {"faelligMs", tag}, {"erledigt", true}})["kennung"];
    Json argumente = Json::object(nennt).set("kennung", kennung);
    const std::string aufruf = argumente.write();
    const Ausgang ausgang = [&]() -> Ausgang {
      TRY(wie_gemeint(modell, werkzeug, argumente));
      TRY(vorbereiten(modell, werkzeug, argumente));
      return ausfuehren(modell, werkzeug, argumente);
    }();
    const std::string gehoert = ausgang ? (*ausgang)["unveraendert"].text_or() : ausgang.error().text;
    EXPECT_THAT(gehoert, HasSubstr(*bleibt ? "Nicht geändert: „" + std::string(bleibt) + "\"." : ""))
        << aufruf;
    const Json danach = rufen("aufgaben.lesen", {{"kennung", kennung}})["eintrag"];
    const std::string stand = danach["title"].text_or() +
                              (danach["completed"] == Json(false) ? ", offen" : "") +
                              (danach["due_at"].is_null() ? ", nie" : "");
    EXPECT_EQ(stand, ausgang ? wird : "Steuer 2030") << aufruf << gehoert;
    EXPECT_EQ(ausgang.has_value(), *wird != '\0') << aufruf << gehoert;
    rufen("aufgaben.entfernen", {{"kennung", kennung}});
  }
}

// Others read the mail, too. What the user wants of it is his own, and leads back to the very mail.
TEST_F(Werkzeuge, WhatComesOfAMailInASharedMailboxIsTheUsersOwn) {
  server::Mailbox& team = site.add_mailbox("team@firma.example", "Team");
  OK(api.geteilt_anbinden(team.address, anbieter.backend(team.address)));
  OK(set_konto_wert(api.store(), team.address, "eas_haupt", postfach::anna));
  OK(set_konto_wert(api.store(), team.address, "protokoll", "ews-geteilt"));
  for (const char* wer : {"eva@kunde.example", "frank@kunde.example"})
    team.deliver(wer, "Rückruf bitte", "Danke.");
  abgleichen();
  const Json mails = rufen("mail.liste", {{"konto", team.address}})["nachrichten"];
  ASSERT_EQ(mails.size(), 2u);
  for (size_t i = 0; i < 2; ++i) {
    const Json quelle = mails.at(i)["kennung"], genannt = i ? Json(postfach::anna) : Json();
    rufen("aufgaben.speichern", {{"titel", "Zurückrufen"}, {"quelle", quelle}, {"konto", genannt}});
    const auto dazu = OK(tamrek_app::aufgaben_zu_nachricht(api.store(), team.address, quelle.text_or()));
    ASSERT_EQ(dazu.size(), 1u);
    EXPECT_EQ(dazu.at(0).konto, postfach::anna);
    EXPECT_EQ(dazu.at(0).quelleKonto, team.address);
  }
  rufen("notizen.speichern", {{"titel", "Eva"}, {"text", "Ruft an."}, {"quelle", mails.at(0)["kennung"]}});
  EXPECT_THAT(rufen("notizen.suchen", {{"konto", postfach::anna}}).write(), HasSubstr("Quelle: „Rückruf"));
  EXPECT_EQ(box.count("tasks"), 2u);
  EXPECT_EQ(team.count("tasks") + team.count("notes"), 0u);
}

TEST_F(Werkzeuge, FindNothingWhereAnEntryIsGone) {
  for (const char* name : {"kontakte.lesen", "aufgaben.lesen", "notizen.lesen"})
    for (const Json& konto : {Json(), Json(postfach::anna)})
      EXPECT_EQ(rufen(name, {{"kennung", "fort"}, {"konto", konto}}), Json::object({{"eintrag", nullptr}}))
          << name;
  EXPECT_NE(klage("aufgaben.speichern", {{"kennung", "fort"}, {"titel", "x"}}), "");
}

// A refusal is an answer to the caller. Only what may have happened is unclear.
TEST_F(Werkzeuge, TellWhatMayHaveHappened) {
  const auto speichern = [&] {
    const auto ausgang = versuchen("kontakte.speichern", Json::object({{"name", "Bernd"}}));
    return ausgang ? Fehlschlag("") : ausgang.error();
  };
  anbieter.http.fault({.kind = server::Fault::Kind::lose, .match = "CreateItem"});
  EXPECT_TRUE(speichern().unklar);
  EXPECT_FALSE(versuchen("kalender.absagen", Json::object({{"kennung", "fehlt"}})).error().unklar);
}

}  // namespace
}  // namespace tamrek::werkzeuge
