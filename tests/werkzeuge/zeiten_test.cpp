// Times in every form in which models and agents write them, in winter and in summer.
#include "shell/werkzeuge/zeiten.h"

#include "app/abgleich.h"
#include "core/zeit.h"
#include "store/termine.h"
#include "werkzeuge/pruefstand.h"

namespace tamrek::werkzeuge {
namespace {

using tamrek_core::zeit::tag_ms;
using tamrek_core::zeit::zeit_aus_iso;
using testing::ElementsAre;
using testing::HasSubstr;

int64_t ms(const char* iso) {
  return zeit_aus_iso(iso).value();
}

TEST(Zeitangaben, MeanTheDayThatWasNamed) {
  const struct {
    Json genannt;
    const char *tag, *danach;  // that day, and where whole days end that last until then
  } faelle[] = {
      {"2031-01-15", "2031-01-15", "2031-01-16"},
      {"2031-07-15", "2031-07-15", "2031-07-16"},
      {"2031-01-15T00:00", "2031-01-15", "2031-01-15"},
      {"2031-07-15 09:30", "2031-07-15", "2031-07-16"},
      {"2031-01-15T23:30:00", "2031-01-15", "2031-01-16"},
      {"2031-01-15T00:00:00+01:00", "2031-01-15", "2031-01-15"},
      {"2031-01-15T00:00+02:00", "2031-01-15", "2031-01-15"},  // summer's offset in winter
      {"2031-07-14T22:00:00.000Z", "2031-07-15", "2031-07-15"},
      {"2031-01-15T00:00:00Z", "2031-01-15", "2031-01-15"},
      {"2031-07-15T23:59:59Z", "2031-07-15", "2031-07-16"},
      {ms("2031-01-14T23:00:00Z"), "2031-01-15", "2031-01-15"},  // midnight in Berlin
      {ms("2031-07-14T22:00:00Z"), "2031-07-15", "2031-07-15"},
      {ms("2031-07-15T00:00:00Z"), "2031-07-15", "2031-07-15"},
      {ms("2031-01-15T22:59:59Z"), "2031-01-15", "2031-01-16"},
  };
  for (const auto& [genannt, tag, danach] : faelle) {
    const auto zeit = zeit_lesen("beginnMs", genannt);
    ASSERT_TRUE(zeit) << genannt.write() << zeit.error().text();
    EXPECT_EQ(tamrek_core::zeit::iso_aus_zeit(zeit->tag), std::string(tag) + "T00:00:00Z") << genannt.write();
    EXPECT_EQ(tamrek_core::zeit::iso_aus_zeit(zeit->tag_danach()), std::string(danach) + "T00:00:00Z")
        << genannt.write();
  }
  EXPECT_EQ(zeit_lesen("x", "2031-07-15T09:30")->ms, ms("2031-07-15T07:30:00Z"));
  EXPECT_EQ(zeit_lesen("x", "2031-01-15")->als_ende(), ms("2031-01-15T23:00:00Z"));
}

struct Zeiten : Werkzeuge {
  std::vector<std::string> titel(const Json& liste) {
    std::vector<std::string> alle;
    for (size_t i = 0; i < liste.size(); ++i) alle.push_back(liste.at(i)["titel"].text_or());
    return alle;
  }
};

// Mistakes that look like an answer: an appointment of 1970, or a free week.
TEST_F(Zeiten, ThatCannotBeMeantAreRefused) {
  const int64_t morgen = now_ms() + tag_ms, vor_einem_jahr = morgen - 365 * tag_ms;
  const struct {
    const char* name;
    Json von, bis;
    const char* klage;
  } faelle[] = {
      {"kalender.termine", morgen / 1'000, morgen / 1'000 + 86'400, "Sekunden"},
      {"kalender.konflikte", morgen / 1'000, morgen / 1'000 + 86'400, "Sekunden"},
      {"kalender.termine", morgen * 1'000, (morgen + 1) * 1'000, "ungültig"},
      {"kalender.termine", "morgen", "übermorgen", "JJJJ-MM-TT"},
      {"kalender.anlegen", morgen / 1'000, morgen / 1'000 + 3'600, "Sekunden"},
      {"kalender.anlegen", vor_einem_jahr, vor_einem_jahr + stunde, "das Jahr prüfen"},
      {"kalender.anlegen", "2031-03-30T02:30", "2031-03-30T04:00", "Zeitumstellung"},
      {"kalender.anlegen", "2031-03-03", "2031-03-03T10:00", "fehlt die Uhrzeit"},
      {"kalender.anlegen", "2031-03-03T10:00", "2031-03-03", "fehlt die Uhrzeit"},
  };
  for (const auto& [name, von, bis, erwartet] : faelle)
    EXPECT_THAT(
        klage(name, {{"titel", "x"}, {"vonMs", von}, {"bisMs", bis}, {"beginnMs", von}, {"endeMs", bis}}),
        HasSubstr(erwartet))
        << name << von.write();
  EXPECT_THAT(klage("aufgaben.speichern", {{"titel", "x"}, {"faelligMs", morgen / 1'000}}),
              HasSubstr("Sekunden"));
  EXPECT_THAT(klage("aufgaben.speichern", {{"titel", "x"}, {"faelligMs", vor_einem_jahr}}),
              HasSubstr("das Jahr prüfen"));
  EXPECT_EQ(box.count("calendar") + box.count("tasks"), 0u);
}

TEST_F(Zeiten, OfWholeDaysAreTheSameInEveryForm) {
  const int64_t mitternacht_hier = ms("2031-07-14T22:00:00Z"), tag = ms("2031-07-15T00:00:00Z");
  const Json formen[][2] = {{"2031-07-15", "2031-07-16"},
                            {mitternacht_hier, mitternacht_hier + 2 * tag_ms},
                            {tag, tag + 2 * tag_ms},
                            {"2031-07-15T00:00", "2031-07-16T23:59"}};
  for (const auto& [beginn, ende] : formen) {
    const Json kennung =
        rufen("kalender.anlegen",
              {{"titel", "Messe"}, {"beginnMs", beginn}, {"endeMs", ende}, {"ganztaegig", true}})["kennung"];
    const Json termin = rufen("kalender.lesen", {{"kennung", kennung}})["termin"];
    EXPECT_EQ(termin["beginnMs"], Json(tag)) << beginn.write();
    EXPECT_EQ(termin["endeMs"], Json(tag + 2 * tag_ms)) << beginn.write();
    // Moved by its beginning alone, it lasts as long as before.
    rufen("kalender.speichern", {{"kennung", kennung}, {"beginnMs", beginn}, {"titel", "Messe"}});
    EXPECT_EQ(rufen("kalender.lesen", {{"kennung", kennung}})["termin"]["endeMs"], Json(tag + 2 * tag_ms));
    EXPECT_THAT(klage("kalender.speichern", {{"kennung", kennung}, {"beginnMs", "2031-07-15T15:00"}}),
                HasSubstr("„ganztaegig\" als false"));
    rufen("kalender.absagen", {{"kennung", kennung}});

    const Json aufgabe = rufen("aufgaben.speichern", {{"titel", "Plan"}, {"faelligMs", beginn}})["kennung"];
    EXPECT_EQ(rufen("aufgaben.lesen", {{"kennung", aufgabe}})["eintrag"]["due_at"], Json(tag))
        << beginn.write();
  }
}

// As long as the calendar's form makes it. What takes no time is a reminder, and has to be called so.
TEST_F(Zeiten, OfAnAppointmentWithoutAnEndAreAnHour) {
  const int64_t beginn = ms("2031-07-15T09:00:00Z");
  for (const auto& [ende, dauer] :
       std::initializer_list<std::pair<Json, int64_t>>{{{}, stunde}, {beginn, 0}}) {
    const Json kennung =
        rufen("kalender.anlegen", {{"titel", "Arzt"}, {"beginnMs", beginn}, {"endeMs", ende}})["kennung"];
    const auto steht_um = [&](int64_t um) {
      const Json termin = rufen("kalender.lesen", {{"kennung", kennung}})["termin"];
      EXPECT_EQ(termin["beginnMs"], Json(um));
      EXPECT_EQ(termin["endeMs"], Json(um + dauer));
    };
    steht_um(beginn);
    rufen("kalender.speichern", {{"kennung", kennung}, {"beginnMs", beginn + stunde}});
    steht_um(beginn + stunde);
  }
}

TEST_F(Zeiten, OfAWindowHoldTheDaysThatItNames) {
  const auto anlegen = [&](const char* titel, const char* beginn, const char* ende) {
    return rufen("kalender.anlegen", {{"titel", titel}, {"beginnMs", beginn}, {"endeMs", ende}})["kennung"];
  };
  anlegen("Montag", "2031-07-14", "2031-07-14");
  anlegen("Dienstag", "2031-07-15", "2031-07-15");
  anlegen("Spät", "2031-07-15T23:00", "2031-07-15T23:30");
  const Json abgesagt = anlegen("Abgesagt", "2031-07-15T10:00", "2031-07-15T11:00");
  anlegen("Mittwoch", "2031-07-16", "2031-07-16");
  auto termin = OK(termin_lesen(api.store(), postfach::anna, abgesagt.text_or())).value();
  termin.extensions[tamrek_core::termin_zusage] = "abgesagt";
  termin.teilnehmer = {{"bernd@kunde.example", "Bernd"}};
  OK(termin_merken(api.store(), termin));

  const int64_t hier = ms("2031-07-14T22:00:00Z"), utc = ms("2031-07-15T00:00:00Z");
  for (const auto& [von, bis] : std::initializer_list<std::pair<Json, Json>>{
           {"2031-07-15", "2031-07-15"}, {hier, hier + tag_ms}, {utc, utc + tag_ms}}) {
    const Json tag = rufen("kalender.termine", {{"vonMs", von}, {"bisMs", bis}});
    EXPECT_THAT(titel(tag["termine"]), testing::UnorderedElementsAre("Dienstag", "Spät")) << von.write();
    EXPECT_THAT(titel(tag["abgesagte"]), ElementsAre("Abgesagt"));
    EXPECT_EQ(tag["abgesagte"].at(0)["teilnehmer"].write(), R"(["Bernd <bernd@kunde.example>"])");
  }
}

}  // namespace
}  // namespace tamrek::werkzeuge
