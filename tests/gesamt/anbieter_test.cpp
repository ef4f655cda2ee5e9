// What users do, with a mailbox of each kind: whoever builds something for one kind of server sees here that
// the other lacks it.
#include "gesamt/gesamt.h"

using base::Json;
using server::Fault;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

struct Kind {
  const char *name, *makes;  // "makes" is the operation that creates an entry
};

struct Anbieter : Gesamt, testing::WithParamInterface<Kind> {
  Anbieter() { starten(); }

  bool exchange_ist_es() const { return GetParam().name == std::string_view("Exchange"); }
  server::HttpServer& dienst() { return exchange_ist_es() ? ews : graph; }
  void verbinden() {
    identitaet->sign_in_as(anna);
    ASSERT_TRUE(exchange_ist_es() ? exchange() : microsoft());
    rufen("sync_now");
    rufen("sync_zubehoer");
  }
  Json holen(const char* befehl) { return rufen(befehl, {{"nurOffene", false}, {"ordner", nullptr}}); }
};

struct Eintrag {
  const char *ordner, *befehl, *argumente;
} const eintraege[] = {
    {"calendar", "termin_speichern",
     R"({"titel":"Planung","beginnMs":1893456000000,"endeMs":1893459600000,"ganztaegig":false,
         "teilnehmer":["bernd@kunde.example"]})"},
    {"contacts", "kontakt_speichern",
     R"({"name":"Bernd","adressen":["bernd@kunde.example"],"telefone":["1"]})"},
    {"tasks", "aufgabe_merken", R"({"titel":"Anrufen","erledigt":false,"faelligMs":1893456000000})"},
    {"notes", "notiz_merken", R"({"titel":"Liste","text":"eins","html":"<p>eins</p>"})"},
};

TEST_P(Anbieter, nothing_is_made_twice_when_an_answer_is_lost_or_the_program_killed) {
  verbinden();
  size_t da = 0;
  for (const bool killed : {false, true}) {
    ++da;
    for (const auto& [ordner, befehl, argumente] : eintraege) {
      SCOPED_TRACE(std::string(befehl) + (killed ? ", killed" : ", no answer"));
      Json eingabe = Json::parse(argumente).value();
      if (killed) eingabe.set(eingabe.find("name") ? "name" : "titel", "Zweites");
      dienst().fault({.kind = killed ? Fault::Kind::dribble : Fault::Kind::lose, .match = GetParam().makes});
      auto antwort = programm->beginnen(befehl, eingabe);
      if (killed) {
        ASSERT_TRUE(bald([&] { return box.count(ordner) == da; }));
        programm->abbrechen();
        starten();
      }
      EXPECT_FALSE(killed ? false : antwort.get().has_value());
      const Json id = programm->rufen(befehl, eingabe);
      EXPECT_EQ(box.count(ordner), da);
      EXPECT_TRUE(box.item(std::string_view(id.text_or())));
    }
    EXPECT_EQ(site.sent().size(), da) << "invitations";
  }
  EXPECT_EQ(rufen("sync_zubehoer")["klagen"].size(), 0u);
}

TEST_P(Anbieter, saving_changes_only_what_the_user_changed) {
  verbinden();
  const std::string
      kontakt = programm->rufen("kontakt_speichern", Json::parse(eintraege[1].argumente).value()).text_or(),
      aufgabe = programm->rufen("aufgabe_merken", Json::parse(eintraege[2].argumente).value()).text_or(),
      notiz = programm->rufen("notiz_merken", Json::parse(eintraege[3].argumente).value()).text_or();
  // On the telephone.
  box.change(kontakt, [](server::Item& dort) {
    dort.as<server::Contact>()->emails["EmailAddress2"] = "b@privat.example";
  });
  box.change(aufgabe, [](server::Item& dort) { dort.subject = "Bernd anrufen"; });
  box.change(notiz, [&](server::Item& dort) {
    box.set_content(dort, [](server::Content& inhalt) { inhalt.html = "<p>eins</p><p>von dort</p>"; });
  });

  rufen("aufgabe_merken",
        {{"id", aufgabe}, {"titel", "Anrufen"}, {"erledigt", true}, {"faelligMs", 1893456000000}});
  EXPECT_EQ(box.items("tasks")[0].subject, "Bernd anrufen");
  EXPECT_EQ(box.items("tasks")[0].as<server::Task>()->status, "Completed");
  EXPECT_EQ(holen("aufgaben").at(0)["titel"], Json("Bernd anrufen")) << "and it is seen at once";
  // Both have written into the note: nothing of it is lost.
  rufen("notiz_merken", {{"id", notiz},
                         {"titel", "Liste"},
                         {"text", "eins\nvon hier"},
                         {"html", "<p>eins</p><p>von hier</p>"}});
  std::vector<std::string> texte;
  const Json notizen = rufen("notizen");
  for (size_t i = 0; i < notizen.size(); ++i) texte.push_back(notizen.at(i)["text"].text_or());
  EXPECT_THAT(texte,
              testing::UnorderedElementsAre(testing::HasSubstr("von hier"), testing::HasSubstr("von dort")));
  EXPECT_EQ(box.count("notes"), 2u);
  // Writing on is no further quarrel.
  rufen("notiz_merken", {{"id", notiz}, {"titel", "Liste"}, {"text", "zwei"}, {"html", "<p>zwei</p>"}});
  EXPECT_EQ(box.count("notes"), 2u);

  // A sync has brought the title since the user saw the task.
  rufen("sync_zubehoer");
  rufen("aufgabe_merken", {{"id", aufgabe},
                           {"titel", "Anrufen"},
                           {"erledigt", false},
                           {"vorher", Json::object({{"titel", "Anrufen"}, {"erledigt", true}})}});
  EXPECT_EQ(box.items("tasks")[0].subject, "Bernd anrufen");

  const Json adressen = Json::list({"bernd@kunde.example"});
  rufen("kontakt_speichern",
        {{"id", kontakt},
         {"name", "Bernd"},
         {"adressen", adressen},
         {"telefone", Json::list({"1", "2"})},
         {"vorher",
          Json::object({{"name", "Bernd"}, {"adressen", adressen}, {"telefone", Json::list({"1"})}})}});
  const server::Item danach = box.items("contacts")[0];
  EXPECT_EQ(danach.as<server::Contact>()->emails.size(), 2u);
  EXPECT_EQ(danach.as<server::Contact>()->phones.size(), 2u);
}

INSTANTIATE_TEST_SUITE_P(Alle, Anbieter,
                         testing::Values(Kind{"Exchange", "CreateItem"}, Kind{"Microsoft365", "POST /me"}),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
