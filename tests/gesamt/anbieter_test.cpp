// What users do, with a mailbox of each kind: whoever builds something for one kind of server sees here that
// the other lacks it.
#include <atomic>

#include "auth/speicher.h"
#include "base/datei.h"
#include "core/mimeteil.h"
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
  // From Bernd, who has a mailbox here.
  void einladen(const std::string& titel, server::Meeting art, int64_t stunden_spaeter = 0) {
    const int64_t beginn = 1893456000000 + stunden_spaeter * 3'600'000;
    server::Item termin;
    termin.subject = titel;
    termin.data = server::Event{.start = beginn,
                                .end = beginn + 3'600'000,
                                .uid = titel,
                                .organizer = {"bernd@firma.example", "Bernd"},
                                .attendees = {{{anna, "Anna"}}}};
    {
      const auto sperre = site.lock();
      site.invite(*site.mailbox("bernd@firma.example"), termin, art);
    }
    rufen("sync_now");
  }
  void schreiben_anderswo(const std::string& html) {
    const auto sperre = site.lock();
    server::Item& entwurf = *box.item(box.items("drafts").at(0).id);
    box.set_content(entwurf, [&](server::Content& inhalt) { inhalt.html = html; });
    box.touched(entwurf);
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

TEST_P(Anbieter, NothingIsMadeTwiceWhenAnAnswerIsLostOrTheProgramKilled) {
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
      if (killed)  // the program goes on with it by itself
        EXPECT_TRUE(bald([&] { return rufen("angefangenes", {{"anfang", "bestellung/"}}).size() == 0; }));
      else  // it asks the server again
        EXPECT_TRUE(box.item(std::string_view(antwort.get().value().text_or())));
      EXPECT_EQ(box.count(ordner), da);
    }
    EXPECT_EQ(site.sent().size(), da) << "invitations";
  }
  EXPECT_EQ(rufen("sync_zubehoer")["klagen"].size(), 0u);
}

TEST_P(Anbieter, AFolderWhoseAnswerIsLostIsNotSaidToHaveFailed) {
  verbinden();
  const size_t vorher = rufen("aufgabenordner").size();
  dienst().fault({.kind = Fault::Kind::lose, .match = exchange_ist_es() ? "CreateFolder" : "POST"});
  rufen("aufgabenordner_anlegen", {{"name", "Werft"}});
  rufen("sync_zubehoer");
  EXPECT_EQ(rufen("aufgabenordner").size(), vorher + 1);
}

// Another device has deleted it, and no listing has told so yet.
TEST_P(Anbieter, WhatIsWrittenForAFolderThatIsGoneIsSavedAllTheSame) {
  verbinden();
  const char* klassen[] = {"IPF.Appointment", "IPF.Contact", "IPF.Task", "IPF.StickyNote"};
  for (size_t i = 1; i < (exchange_ist_es() ? 4 : 3); ++i) {  // Microsoft 365 has no folders for notes
    const auto& [ordner, befehl, argumente] = eintraege[i];
    SCOPED_TRACE(befehl);
    const server::Id weg = box.create_folder("Baustelle", ordner, klassen[i]);
    Json eingabe = Json::parse(argumente).value();
    eingabe.set("ordner", box.text('F', weg));
    eingabe.set("formular", befehl);
    {
      const auto sperre = site.lock();
      box.remove_folder(weg);
    }
    EXPECT_TRUE(programm->versuchen(befehl, eingabe));
    EXPECT_EQ(box.count(ordner), 1u);
  }
}

// The refusal has taken it off the lists here, so that no later sync finds anything new.
TEST_P(Anbieter, WindowsHearOfItWhenAnEntryTurnsOutToBeGone) {
  verbinden();
  for (const auto& [ordner, befehl, argumente] : {eintraege[0], eintraege[1], eintraege[2]}) {
    SCOPED_TRACE(befehl);
    Json eingabe = Json::parse(argumente).value();
    const std::string id = programm->rufen(befehl, eingabe).text_or();
    rufen("sync_zubehoer");
    box.discard(id);
    eingabe.set("id", id);
    eingabe.set(eingabe.find("name") ? "name" : "titel", "Anders");
    const Json stand = rufen("sync_stand");
    EXPECT_FALSE(programm->versuchen(befehl, eingabe));
    EXPECT_TRUE(bald([&] { return rufen("sync_stand") != stand; }));
  }
}

// On its way it is a draft at the provider, which would come back among those that the user writes on. One
// that is refused is a draft once more, to be corrected.
TEST_P(Anbieter, ALetterThatWasTakenBackIsGoneUnlessItWasRefused) {
  verbinden();
  for (const auto& [status, entwuerfe] : {std::pair{500, 0u}, {403, 1u}}) {
    SCOPED_TRACE(status);
    dienst().fault({.kind = Fault::Kind::refuse,
                    .match = exchange_ist_es() ? "SendItem" : "/send",
                    .status = status,
                    .times = -1});
    rufen("senden", {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", "Zorn"}, {"html", "x"}});
    ASSERT_TRUE(bald([&] { return rufen("postausgang").at(0)["versuche"] != Json(0); }));
    const Json marke = rufen("postausgang").at(0)["marke"];
    ASSERT_TRUE(bald([&] { return rufen("auftrag_verwerfen", {{"marke", marke}}) == Json(true); }));
    dienst().clear_faults();
    EXPECT_TRUE(bald([&] { return rufen("postausgang").size() == 0; }));
    EXPECT_TRUE(bald([&] { return box.count("drafts") == entwuerfe; }));
    rufen("sync_now");
    EXPECT_EQ(nachricht("Zorn").is_null(), entwuerfe == 0);
  }
  EXPECT_TRUE(versandt().empty());
}

// By a clock that is years off, no server's certificate counts.
TEST_P(Anbieter, AWrongClockIsNamedOnceAndCostsNothing) {
  verbinden();
  dienst().expire(true);
  starten();  // without the connections that are open
  rufen("senden",
        {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", "Eilig"}, {"html", "<p>Hallo</p>"}});
  const auto hinweis = [&] { return rufen("hinweis").text_or(); };
  ASSERT_TRUE(bald([&] { return hinweis().contains("Bitte Datum und Uhrzeit prüfen."); }));
  (void)klage("sync_now");
  EXPECT_EQ(hinweis().find("Datum"), hinweis().rfind("Datum"));
  EXPECT_TRUE(versandt().empty());
  dienst().expire(false);
  EXPECT_TRUE(bald([&] {
    (void)klage("sync_now");
    return versandt().size() == 1 && !hinweis().contains("Datum");
  }));
  EXPECT_THAT(versandt(), ElementsAre("Eilig"));
}

TEST_P(Anbieter, AFormThatIsChangedAfterALostAnswerMakesNoSecondEntry) {
  verbinden();
  for (const auto& [ordner, befehl, argumente] : {eintraege[0], eintraege[1]}) {
    SCOPED_TRACE(befehl);
    Json eingabe = Json::parse(argumente).value();
    const char* name = eingabe.find("name") ? "name" : "titel";
    eingabe.set("formular", "eins " + std::string(befehl));
    unbeantwortet(dienst(), GetParam().makes, befehl, eingabe);
    eingabe.set(name, "Berichtigt");
    const std::string id = programm->rufen(befehl, eingabe).text_or();
    EXPECT_EQ(box.count(ordner), 1u);
    ASSERT_TRUE(box.item(id));
    server::Contact* kontakt = box.item(id)->as<server::Contact>();
    EXPECT_EQ(kontakt ? kontakt->fields["DisplayName"] : box.item(id)->subject, "Berichtigt");
    eingabe.set("formular", "zwei " + std::string(befehl));
    programm->rufen(befehl, eingabe);
    EXPECT_EQ(box.count(ordner), 2u);
  }
}

TEST_P(Anbieter, AFormStaysTheSameWhenTheProgramIsKilledWhileItIsSaved) {
  verbinden();
  const auto name_von = [&](const std::string& id) {
    server::Item* da = box.item(id);
    if (!da) return "not there: " + id;
    server::Contact* kontakt = da->as<server::Contact>();
    return kontakt ? kontakt->fields["DisplayName"] : da->subject;
  };
  for (const auto& [ordner, befehl, argumente] : {eintraege[0], eintraege[1], eintraege[2]}) {
    SCOPED_TRACE(befehl);
    Json eingabe = Json::parse(argumente).value();
    const char* name = eingabe.find("name") ? "name" : "titel";
    eingabe.set("formular", std::string(befehl));
    dienst().fault({.kind = Fault::Kind::dribble, .match = GetParam().makes});
    auto antwort = programm->beginnen(befehl, eingabe);
    ASSERT_TRUE(bald([&] { return box.count(ordner) == 1; }));
    programm->abbrechen();
    starten();
    // Another entry comes between, and then the form, which says something else by now.
    Json anderer = eingabe;
    anderer.set(name, "Dazwischen");
    anderer.set("formular", "anderes " + std::string(befehl));
    programm->rufen(befehl, anderer);
    eingabe.set(name, "Berichtigt");
    const std::string id = programm->rufen(befehl, eingabe).text_or();
    EXPECT_EQ(name_von(id), "Berichtigt");
    EXPECT_EQ(box.count(ordner), 2u);
    // Killed once more, before the page could forget the form.
    programm->abbrechen();
    starten();
    EXPECT_EQ(programm->rufen(befehl, eingabe).text_or(), id);
    EXPECT_EQ(box.count(ordner), 2u);
  }
  EXPECT_EQ(site.sent().size(), 3u) << "two invitations and the new title";
}

// People don't wait for a server between two keys, and may close the program right after the last one.
TEST_P(Anbieter, WhatWasOrderedForAnEntryIsDoneInItsOrderAlsoAfterAKill) {
  verbinden();
  constexpr int64_t viertelstunde = 900'000;
  Json termin = Json::parse(eintraege[0].argumente).value();
  const int64_t beginn = termin["beginnMs"].int64().value();
  const auto um = [&](const Json& id, int viertel) {
    Json verschoben = termin;
    verschoben.set("id", id);
    verschoben.set("formular", nullptr);
    verschoben.set("teilnehmer", Json::list({}));
    verschoben.set("beginnMs", beginn + viertel * viertelstunde);
    verschoben.set("endeMs", beginn + (viertel + 4) * viertelstunde);
    return verschoben;
  };
  // On the disk, where an order that waits for another one is a moment after it was given.
  const auto bestellt = [&](size_t anzahl) {
    return bald([&] {
      size_t da = 0;
      for (const auto& datei : std::filesystem::directory_iterator(daten / "TAMREK" / "angefangen"))
        da += datei.path().extension() == ".json" &&
              base::datei_lesen(datei.path()).value_or("").contains("bestellung/");
      return da == anzahl;
    });
  };
  const auto weiter = [&] {
    programm->abbrechen();
    dienst().clear_faults();
    starten();
    EXPECT_TRUE(bestellt(0));
  };
  termin.set("formular", "eins");
  dienst().fault({.kind = Fault::Kind::dribble, .match = GetParam().makes});
  auto neu = programm->beginnen("termin_speichern", termin);
  auto einmal = programm->beginnen("termin_speichern", um("neu:eins", 1));
  auto nochmal = programm->beginnen("termin_speichern", um("neu:eins", 2));
  ASSERT_TRUE(bald([&] { return box.count("calendar") == 1; }) && bestellt(3));
  weiter();
  ASSERT_EQ(box.count("calendar"), 1u);
  const auto dort = box.items("calendar").at(0);
  EXPECT_EQ(dort.as<server::Event>()->start, beginn + 2 * viertelstunde);
  EXPECT_EQ(site.sent().size(), 1u + 2u) << "an invitation and its two changes";

  rufen("sync_zubehoer");
  const std::string id =
      rufen("termine", {{"vonMs", beginn}, {"bisMs", beginn + 86'400'000}}).at(0)["id"].text_or();
  dienst().fault({.kind = Fault::Kind::dribble, .match = exchange_ist_es() ? "UpdateItem" : "PATCH /me"});
  auto zuletzt = programm->beginnen("termin_speichern", um(id, 3));
  auto weg = programm->beginnen("termin_entfernen", Json::object({{"id", id}}));
  ASSERT_TRUE(bald(
      [&] { return box.items("calendar").at(0).as<server::Event>()->start == beginn + 3 * viertelstunde; }));
  ASSERT_TRUE(bestellt(2));
  weiter();
  EXPECT_EQ(box.count("calendar"), 0u);
}

// Between a kill and the next start people go on with their telephones.
TEST_P(Anbieter, AnOrderThatIsRepeatedAfterAKillTakesNothingBackThatOthersDidSince) {
  verbinden();
  const auto erledigt = [&] {
    dienst().clear_faults();
    starten();
    return bald([&] { return rufen("angefangenes", {{"anfang", "bestellung/"}}).size() == 0; });
  };
  // The user is told to look at this entry.
  const auto gefragt_nach = [&](const std::string& name) {
    return bald([&] {
      for (const Json& jedes : programm->ereignisse())
        if (jedes["art"] == Json("meldung")) {
          EXPECT_EQ(jedes["titel"].text_or(), "„" + name + "“ ist nicht gespeichert");
          return jedes["text"].text_or().starts_with("Vielleicht ist das schon geschehen");
        }
      return false;
    });
  };
  // The telephone isn't as fast as this test.
  const auto spaeter = [&](const std::string& id) {
    const auto sperre = site.lock();
    box.item(id)->modified_at += 60'000;
  };
  const char* aendert = exchange_ist_es() ? "UpdateItem" : "PATCH /me";
  for (const auto& [ordner, befehl, argumente] : eintraege) {
    const Json vorher = Json::parse(argumente).value();
    const std::string id = programm->rufen(befehl, vorher).text_or();
    rufen("sync_zubehoer");
    Json eingabe = vorher;
    eingabe.set("id", id);
    eingabe.set("vorher", vorher);
    if (vorher.find("text")) eingabe.set("text", "eins, zwei").set("html", "<p>eins, zwei</p>");
    const char* feld = vorher.find("name") ? "name" : "titel";
    const struct {
      bool angekommen;
      std::string neu, danach;  // what was ordered, and what has to stand there in the end
    } faelle[] = {{false, "Hier", "Hier"},
                  {true, "Am Rechner", "Am Telefon"},
                  {true, "Doch so", "Am Telefon"},
                  {false, "Nie angekommen", "Unterwegs"}};
    for (const auto& [angekommen, neu, danach] : faelle) {
      SCOPED_TRACE(std::string(befehl) + ": " + neu);
      eingabe.set(feld, neu);
      std::atomic<bool> gefragt = false;
      dienst().fault({.kind = angekommen ? Fault::Kind::dribble : Fault::Kind::hang_up,
                      .match = aendert,
                      .silent = true,
                      .before = [&] { gefragt = true; }});
      auto antwort = programm->beginnen(befehl, eingabe);
      ASSERT_TRUE(bald([&] { return gefragt && (!angekommen || !box.called(neu).empty()); }));
      programm->abbrechen();
      if (danach != neu) {
        box.rename(id, danach);
        if (vorher.find("text"))
          box.change(id, [&](server::Item& dort) {
            box.set_content(dort, [](auto& inhalt) { inhalt.html = "<p>eins, zwei und drei</p>"; });
          });
        spaeter(id);
      }
      EXPECT_TRUE(erledigt());
      if (const std::string eigene = box.called(neu + " (andere Fassung)"); vorher.find("text")) {
        EXPECT_EQ(eigene.empty(), danach == neu);
        if (!eigene.empty()) box.discard(eigene);
      } else {
        EXPECT_TRUE(danach == neu || gefragt_nach(neu));
      }
      EXPECT_FALSE(box.called(danach).empty());
      EXPECT_EQ(box.count(ordner), 1u);
      eingabe.set(feld, danach);
      if (danach != neu && vorher.find("text"))
        eingabe.set("text", "eins, zwei und drei").set("html", "<p>eins, zwei und drei</p>");
      eingabe.set("vorher", eingabe);
    }
    // One of the services has no bin for tasks, and its notes leave it under another id.
    if (!exchange_ist_es() &&
        (befehl == std::string_view("aufgabe_merken") || befehl == std::string_view("notiz_merken")))
      continue;
    // An answer without a body can't come late in pieces.
    dienst().fault({.kind = Fault::Kind::lose,
                    .match = exchange_ist_es() ? "DeleteItem" : "DELETE /me",
                    .silent = true});
    const std::string loeschen = befehl == std::string_view("termin_speichern")    ? "termin_entfernen"
                                 : befehl == std::string_view("kontakt_speichern") ? "kontakt_entfernen"
                                 : befehl == std::string_view("aufgabe_merken")    ? "aufgabe_loeschen"
                                                                                   : "notiz_loeschen";
    auto antwort = programm->beginnen(loeschen, Json::object({{"id", id}}));
    ASSERT_TRUE(bald([&] { return box.count(ordner) == 0; }));
    programm->abbrechen();
    box.move(id, ordner);
    spaeter(id);
    EXPECT_TRUE(erledigt());
    EXPECT_EQ(box.count(ordner), 1u) << "it was taken out of the bin";
  }
}

TEST_P(Anbieter, AFormThatIsSavedTwiceAtOnceMakesOneEntry) {
  verbinden();
  for (const auto& [ordner, befehl, argumente] : {eintraege[0], eintraege[1], eintraege[2]}) {
    SCOPED_TRACE(befehl);
    Json eingabe = Json::parse(argumente).value();
    eingabe.set("formular", befehl);
    auto eins = programm->beginnen(befehl, eingabe), zwei = programm->beginnen(befehl, eingabe);
    eingabe.set(eingabe.find("name") ? "name" : "titel", "Berichtigt");
    auto drei = programm->beginnen(befehl, eingabe);
    const Json id = eins.get().value();
    EXPECT_EQ(zwei.get().value(), id);
    EXPECT_EQ(drei.get().value(), id);
    EXPECT_EQ(box.count(ordner), 1u);
  }
}

TEST_P(Anbieter, AFormThatGotNoAnswerTwiceSaysAtLastWhatTheUserWroteLast) {
  verbinden();
  for (const auto& [ordner, befehl, argumente] : {eintraege[0], eintraege[1], eintraege[2]}) {
    SCOPED_TRACE(befehl);
    Json eingabe = Json::parse(argumente).value();
    const char* name = eingabe.find("name") ? "name" : "titel";
    eingabe.set("formular", befehl);
    eingabe.set(name, "Eins");
    unbeantwortet(dienst(), GetParam().makes, befehl, eingabe);
    eingabe.set(name, "Zwei");
    unbeantwortet(dienst(), exchange_ist_es() ? "UpdateItem" : "PATCH /me", befehl, eingabe);
    eingabe.set(name, "Eins");
    const std::string id = programm->rufen(befehl, eingabe).text_or();
    EXPECT_EQ(box.count(ordner), 1u);
    ASSERT_TRUE(box.item(id));
    server::Contact* kontakt = box.item(id)->as<server::Contact>();
    EXPECT_EQ(kontakt ? kontakt->fields["DisplayName"] : box.item(id)->subject, "Eins");
  }
}

// As after a power cut, when the desktop hasn't opened the keychain yet.
TEST_P(Anbieter, ATaskThatWasBeingSavedWaitsForItsMailbox) {
  verbinden();
  Json eingabe = Json::parse(eintraege[2].argumente).value();
  eingabe.set("formular", "eins");
  dienst().fault({.kind = Fault::Kind::dribble, .match = GetParam().makes});
  auto antwort = programm->beginnen("aufgabe_merken", eingabe);
  ASSERT_TRUE(bald([&] { return box.count("tasks") == 1; }));
  programm->abbrechen();
  ASSERT_TRUE(tamrek_auth::Anmeldespeicher().loeschen(anna));
  starten();
  EXPECT_FALSE(programm->versuchen("aufgabe_merken", eingabe));
  verbinden();
  programm->rufen("aufgabe_merken", eingabe);
  rufen("sync_zubehoer");
  EXPECT_EQ(box.count("tasks"), 1u);
  EXPECT_EQ(holen("aufgaben").size(), 1u);
}

TEST_P(Anbieter, OtherGuestsAfterALostAnswerInviteNobodyTwice) {
  verbinden();
  Json eingabe = Json::parse(eintraege[0].argumente).value();
  const Json bernd = eingabe["teilnehmer"],
             beide = Json::list({"bernd@kunde.example", "carla@kunde.example"});
  eingabe.set("formular", "eins");
  unbeantwortet(dienst(), GetParam().makes, "termin_speichern", eingabe);
  eingabe.set("teilnehmer", beide);
  const auto abgelehnt = programm->versuchen("termin_speichern", eingabe);
  ASSERT_FALSE(abgelehnt);
  EXPECT_THAT(abgelehnt.error().write(), testing::HasSubstr("schon hinausgegangen"));
  eingabe.set("teilnehmer", bernd);
  programm->rufen("termin_speichern", eingabe);
  EXPECT_EQ(box.count("calendar"), 1u);
  EXPECT_EQ(site.sent().size(), 1u);

  // Nothing has arrived of this one: everybody is invited now.
  eingabe.set("formular", "zwei");
  unbeantwortet(dienst(), GetParam().makes, "termin_speichern", eingabe, Fault::Kind::hang_up);
  eingabe.set("teilnehmer", beide);
  programm->rufen("termin_speichern", eingabe);
  EXPECT_EQ(box.count("calendar"), 2u);
}

TEST_P(Anbieter, SavingChangesOnlyWhatTheUserChanged) {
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

  // A sync has brought other words since the user began to write, and the title since they saw the task.
  box.change(notiz, [&](server::Item& dort) {
    dort.subject = "Liste für Montag";
    box.set_content(dort, [](server::Content& inhalt) { inhalt.html = "<p>drei</p>"; });
  });
  rufen("sync_zubehoer");
  for (const char* text : {"vier", "fünf"})  // the second one has grown from the first
    rufen("notiz_merken",
          {{"id", notiz},
           {"titel", "Liste"},
           {"text", text},
           {"vorher",
            Json::object({{"titel", "Liste"},
                          {"html", text == std::string("vier") ? "<div>zwei</div>" : "<div>vier</div>"}})}});
  EXPECT_EQ(rufen("notizen", {{"suche", "drei"}}).size(), 1u);
  EXPECT_EQ(rufen("notizen", {{"suche", "fünf"}}).at(0)["titel"], Json("Liste für Montag"));
  EXPECT_EQ(box.count("notes"), 3u);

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

TEST_P(Anbieter, AllOfAMailIsKnown) {
  server::Item lang =
      server::letter({"bernd@kunde.example", "Bernd"}, {{anna, ""}}, "Bericht", "", 1893456000000);
  std::string html = "<p>Anfang</p>";
  for (int i = 0; i < 100; ++i) html += "<p>Zeile " + std::to_string(i) + "</p>";
  box.set_content(lang, [&](server::Content& inhalt) { inhalt.html = html + "<p>Schlussakkord</p>"; });
  const std::string id = box.deliver(std::move(lang));
  verbinden();
  EXPECT_EQ(rufen("suche", {{"query", "Schlussakkord"}, {"bereich", "konto"}})["treffer"].size(), 1u);

  // On another computer she has answered everybody.
  box.change(id, [](server::Item& mail) { mail.properties["0x1081"] = "103"; });
  rufen("sync_now");
  EXPECT_EQ(nachricht("Bericht")["antwort"], Json("allen"));
}

TEST_P(Anbieter, ADraftComesBackWithItsBlindCopies) {
  verbinden();
  rufen("entwurf_speichern", {{"an", Json::list({"bernd@kunde.example"})},
                              {"cc", Json::list({"carla@kunde.example"})},
                              {"bcc", Json::list({"still@kunde.example", "leise@kunde.example"})},
                              {"betreff", "Später"},
                              {"html", "<p>…</p>"}});
  ASSERT_TRUE(bald([&] {
    rufen("postausgang_anstossen");
    return !nachricht("Später").is_null();
  }));
  const Json entwurf = rufen("message", {{"id", nachricht("Später")["id"]}});
  EXPECT_EQ(entwurf["anListe"].size(), 1u);
  ASSERT_EQ(entwurf["bccListe"].size(), 2u) << entwurf.write();
  EXPECT_EQ(entwurf["bccListe"].at(0)["email"], Json("still@kunde.example"));
}

// Whoever still has the old one before their eyes gets the newest, and nothing goes out twice.
TEST_P(Anbieter, ADraftHasOneVersionAndIsGoneOnceItWasSent) {
  verbinden();
  const auto brief = [](const char* kennung, const std::string& text, const Json& ersetzt) {
    return Json::object({{"an", Json::list({"bernd@kunde.example"})},
                         {"betreff", "Angebot"},
                         {"html", "<p>" + text + "</p>"},
                         {"kennung", kennung},
                         {"konto", anna},
                         {"ersetzt", ersetzt}});
  };
  const auto oeffnen = [&](const std::string& id) {
    return programm->versuchen("entwurf_oeffnen", Json::object({{"id", id}, {"konto", anna}}));
  };
  const auto als_vorgaenger = [](const Json& entwurf) {
    return Json::object(
        {{"konto", anna}, {"id", entwurf["nachricht"]["id"]}, {"fassung", entwurf["fassung"]}});
  };
  const auto leeren = [&] {
    return bald([&] {
      rufen("postausgang_anstossen");
      return rufen("postausgang").size() == 0 && box.count("drafts") <= 1;
    });
  };

  // In a train: it stands among the drafts at once, and the newest version is what opens.
  dienst().fault({.kind = Fault::Kind::hang_up, .times = -1});
  Json mit_anhang = brief("a", "eins", {});
  mit_anhang.set(
      "anhaenge",
      Json::list({Json::object({{"name", "Köln.txt"}, {"art", "text/plain"}, {"daten", "UGxhbg=="}})}));
  programm->rufen("entwurf_speichern", mit_anhang);
  const std::string erste(nachricht("Angebot")["id"].text_or());
  const Json uebernahme = rufen("weiterleitung_vorbereiten", {{"id", erste}, {"konto", anna}});
  EXPECT_TRUE(bald([&] {
    const Json stand = rufen("weiterleitung_stand", {{"marke", uebernahme["marke"]}});
    return stand["sendbar"] == Json(true) && stand["anhaenge"].size() == 1;
  })) << "its file is here, too";
  const Json offen = oeffnen(erste).value();
  EXPECT_EQ(offen["nachricht"]["html"], Json("<p>eins</p>"));
  programm->rufen("entwurf_speichern", brief("b", "zwei", als_vorgaenger(offen)));
  EXPECT_EQ(rufen("messages").size(), 1u);
  EXPECT_EQ(oeffnen(erste).value()["nachricht"]["html"], Json("<p>zwei</p>"));
  EXPECT_THAT(programm->versuchen("senden", brief("a2", "eins", als_vorgaenger(offen))).error().text_or(),
              testing::HasSubstr("neuere Fassung"));

  dienst().clear_faults();
  ASSERT_TRUE(leeren());
  ASSERT_EQ(box.count("drafts"), 1u);
  EXPECT_TRUE(box.content(box.items("drafts")[0])->html.contains("zwei"));
  EXPECT_EQ(rufen("messages").size(), 1u);

  // On her telephone she writes on.
  schreiben_anderswo("<p>drei</p>");
  const Json neueste = oeffnen(erste).value();
  EXPECT_THAT(std::string(neueste["nachricht"]["html"].text_or()), testing::HasSubstr("drei"));

  programm->rufen("senden", brief("c", "vier", als_vorgaenger(neueste)));
  EXPECT_THAT(programm->versuchen("senden", brief("d", "vier", als_vorgaenger(neueste))).error().text_or(),
              testing::HasSubstr("schon gesendet"));
  EXPECT_FALSE(oeffnen(erste));
  ASSERT_TRUE(leeren());
  EXPECT_THAT(versandt(), ElementsAre("Angebot"));
  EXPECT_EQ(box.count("drafts"), 0u);
  EXPECT_EQ(box.count("deleteditems"), 0u);
}

// Whoever saves one without them has lost them for good.
TEST_P(Anbieter, ADraftOpensWithItsPicturesOrNotAtAll) {
  for (const char* betreff : {"A", "B", "C", "D", "E", "F"}) {  // a sync brings no pictures for so many
    server::Item entwurf = server::letter({anna, ""}, {{"bernd@kunde.example", ""}}, betreff, "", 1);
    std::get<server::Mail>(entwurf.data).draft = true;
    box.set_content(entwurf, [](server::Content& inhalt) {
      inhalt.html = "<p>Plan <img src=\"cid:plan@x\"></p>";
      inhalt.files = {{.name = "Plan.png",
                       .type = "image/png",
                       .content_id = "plan@x",
                       .data = std::make_shared<std::string>("\x89PNG\r\n\x1A\n...."),
                       .is_inline = true}};
    });
    const auto sperre = site.lock();
    box.add(std::move(entwurf), box.folder("drafts")->id);
  }
  verbinden();
  const auto oeffnen = [&](const char* betreff) {
    return programm->versuchen("entwurf_oeffnen",
                               Json::object({{"id", nachricht(betreff)["id"]}, {"konto", anna}}));
  };
  dienst().fault({.kind = Fault::Kind::delay, .match = "", .duration = std::chrono::seconds(2)});
  EXPECT_THAT(oeffnen("A").value()["nachricht"]["html"].text_or(), testing::HasSubstr("data:image/png"));
  dienst().fault({.kind = Fault::Kind::hang_up, .times = -1});
  EXPECT_FALSE(oeffnen("B"));
}

TEST_P(Anbieter, ADraftThatIsSavedBeforeTheFirstSyncIsOne) {
  identitaet->sign_in_as(anna);
  ASSERT_TRUE(exchange_ist_es() ? exchange() : microsoft());
  const Json gespeichert = rufen("entwurf_speichern", {{"an", Json::list({"bernd@kunde.example"})},
                                                       {"betreff", "Erster"},
                                                       {"html", "<p>…</p>"},
                                                       {"konto", anna},
                                                       {"bleibt", true}});
  ASSERT_TRUE(bald([&] { return box.count("drafts") == 1 && rufen("postausgang").size() == 0; }));
  const Json offen = rufen("entwurf_oeffnen", {{"id", gespeichert["id"]}, {"konto", anna}});
  EXPECT_EQ(offen["nachricht"]["subject"], Json("Erster"));
}

// With the file that yesterday's draft had, whose place the first version takes.
TEST_P(Anbieter, AnOpenLetterIsOneDraftHoweverOftenItIsSaved) {
  verbinden();
  Json brief = Json::object(
      {{"an", Json::list({"bernd@kunde.example"})},
       {"betreff", "Angebot"},
       {"html", "<p>gestern</p>"},
       {"konto", anna},
       {"anhaenge",
        Json::list({Json::object({{"name", "Plan.txt"}, {"art", "text/plain"}, {"daten", "UGxhbg=="}})})}});
  const auto ruhig = [&] {
    return bald([&] {
      rufen("postausgang_anstossen");
      return rufen("postausgang").size() == 0;
    });
  };
  const auto ersetzt = [&](const Json& id, const Json& fassung) {
    brief.set("ersetzt", Json::object({{"konto", anna}, {"id", id}, {"fassung", fassung}}));
  };
  programm->rufen("entwurf_speichern", brief);
  ASSERT_TRUE(ruhig());
  const Json offen = rufen("entwurf_oeffnen", {{"id", nachricht("Angebot")["id"]}, {"konto", anna}});
  ersetzt(offen["nachricht"]["id"], offen["fassung"]);
  const Json marke =
      rufen("weiterleitung_vorbereiten", {{"id", offen["nachricht"]["id"]}, {"konto", anna}})["marke"];
  ASSERT_TRUE(bald([&] {
    return rufen("weiterleitung_stand", {{"marke", marke}})["sendbar"] == Json(true);
  }));

  brief.set("anhaenge", Json::list({}));
  brief.set("uebernahme", marke);
  brief.set("bleibt", true);
  for (const char* text : {"eins", "zwei", "drei"}) {
    brief.set("html", "<p>" + std::string(text) + "</p>");
    brief.set("kennung", text);
    const Json da = programm->rufen("entwurf_speichern", brief);
    EXPECT_EQ(rufen("auftrag_stand", {{"marke", text}})["kennung"], da["id"]);
    if (brief["uebernahme"] == marke) brief.set("anlagen", da["uebernommen"]);
    brief.set("uebernahme", "");
    ersetzt(da["id"], "");
    EXPECT_EQ(rufen("messages").size(), 1u);
    if (text == std::string_view("zwei")) {  // the others are replaced before they arrive
      ASSERT_TRUE(ruhig());
    }
  }
  ASSERT_TRUE(ruhig());
  ASSERT_EQ(box.count("drafts"), 1u);
  EXPECT_TRUE(box.content(box.items("drafts")[0])->html.contains("drei"));

  programm->rufen("senden", brief);
  ASSERT_TRUE(ruhig());
  ASSERT_THAT(versandt(), ElementsAre("Angebot"));
  EXPECT_THAT(site.sent()[0].mime, testing::HasSubstr("UGxhbg=="));
  EXPECT_EQ(box.count("drafts"), 0u);
  EXPECT_EQ(box.count("deleteditems"), 0u);
}

// Nobody's words are thrown away: who changed the draft elsewhere finds both versions.
TEST_P(Anbieter, ADraftThatWasChangedElsewhereStaysBesideTheNewOne) {
  verbinden();
  programm->rufen("entwurf_speichern",
                  Json::object({{"an", Json::list({})}, {"betreff", "Rede"}, {"html", "<p>eins</p>"}}));
  ASSERT_TRUE(bald([&] { return box.count("drafts") == 1 && rufen("postausgang").size() == 0; }));
  const Json offen = rufen("entwurf_oeffnen", {{"id", nachricht("Rede")["id"]}, {"konto", anna}});
  schreiben_anderswo("<p>vom Telefon</p>");
  programm->rufen("entwurf_speichern",
                  Json::object({{"an", Json::list({})},
                                {"betreff", "Rede"},
                                {"html", "<p>vom Rechner</p>"},
                                {"ersetzt", Json::object({{"konto", anna},
                                                          {"id", offen["nachricht"]["id"]},
                                                          {"fassung", offen["fassung"]}})}}));
  ASSERT_TRUE(bald([&] {
    rufen("postausgang_anstossen");
    return rufen("messages").size() == 2;
  }));
  EXPECT_EQ(box.count("drafts"), 2u);
}

// The server was so slow that the program had it make another one, and sent that.
TEST_P(Anbieter, ALetterThatHasGoneIsNotSentAgainFromADraftThatAppearsLate) {
  verbinden();
  Json brief = Json::object(
      {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", "Angebot"}, {"html", "<p>Anbei.</p>"}});
  programm->rufen("senden", brief);
  ASSERT_TRUE(bald([&] { return box.count("sentitems") == 1 && rufen("postausgang").size() == 0; }));
  {
    const auto sperre = site.lock();
    server::Item spaet = box.items("sentitems").at(0);
    spaet.search_key = 0;
    spaet.as<server::Mail>()->draft = true;
    box.add(std::move(spaet), box.folder("drafts")->id);
  }
  rufen("sync_now");
  Json entwurf;
  const Json alle = rufen("folders");
  for (size_t i = 0; i < alle.size(); ++i)
    if (alle.at(i)["role"] == Json("drafts"))
      entwurf = rufen("messages", {{"folder", alle.at(i)["id"]}}).at(0)["id"];
  EXPECT_THAT(klage("entwurf_oeffnen", {{"id", entwurf}, {"konto", anna}}),
              testing::HasSubstr("Dieser Entwurf ist schon gesendet"));
  brief.set("ersetzt", Json::object({{"konto", anna}, {"id", entwurf}, {"fassung", ""}}));
  EXPECT_FALSE(programm->versuchen("senden", brief));
  EXPECT_THAT(versandt(), ElementsAre("Angebot"));
}

TEST_P(Anbieter, AChangedInvitationIsCalledOne) {
  site.add_mailbox("bernd@firma.example", "Bernd");
  verbinden();
  einladen("Planung", server::Meeting::request);
  einladen("Planung", server::Meeting::update);
  std::vector<std::string> arten;
  const Json mails = rufen("messages");
  for (size_t i = 0; i < mails.size(); ++i) arten.push_back(mails.at(i)["anlass"]["einladung"].text_or());
  EXPECT_THAT(arten, UnorderedElementsAre("anfrage", "aktualisierung"));
}

// Nobody accepts another time than the one that stands there.
TEST_P(Anbieter, AnInvitationThatALaterOneHasMovedCantBeAnswered) {
  site.add_mailbox("bernd@firma.example", "Bernd");
  verbinden();
  einladen("Planung", server::Meeting::request);
  einladen("Planung", server::Meeting::update, 2);
  const auto zusagen = [&](const char* betreff) {
    return klage("einladung_beantworten",
                 {{"id", nachricht(betreff)["id"]}, {"antwort", "zusagen"}, {"senden", true}});
  };
  const size_t vorher = site.sent().size();
  EXPECT_THAT(zusagen("Planung"), testing::HasSubstr("überholt"));
  EXPECT_EQ(site.sent().size(), vorher);
  EXPECT_EQ(zusagen("Aktualisiert: Planung"), "gelungen: null");
}

TEST_P(Anbieter, AForwardedInvitationBringsItsAppointment) {
  site.add_mailbox("bernd@firma.example", "Bernd");
  verbinden();
  einladen("Planung", server::Meeting::request);
  const Json marke = rufen("weiterleitung_vorbereiten", {{"id", nachricht("Planung")["id"]}})["marke"];
  Json stand;
  ASSERT_TRUE(bald([&] {
    stand = rufen("weiterleitung_stand", {{"marke", marke}});
    return stand["sendbar"] == Json(true);
  })) << stand.write();
  rufen("senden", {{"an", Json::list({"cora@kunde.example"})},
                   {"betreff", "WG: Planung"},
                   {"html", "<p>Kommst du mit?</p>"},
                   {"uebernahme", marke}});
  ASSERT_TRUE(bald([&] { return !site.sent().empty(); }));
  const std::string& brief = site.sent().back().mime;
  const auto termin = tamrek_core::mimeteil(brief, "text/calendar");
  ASSERT_TRUE(termin) << brief;
  EXPECT_THAT(termin->art, testing::HasSubstr("method=REQUEST"));
  EXPECT_THAT(termin->inhalt, testing::AllOf(testing::StartsWith("BEGIN:VCALENDAR\r\nMETHOD:REQUEST"),
                                             testing::HasSubstr("ORGANIZER:mailto:bernd@firma.example")));
}

TEST_P(Anbieter, NewMailComesByItself) {
  verbinden();
  box.deliver("bernd@kunde.example", "Eilig", "Jetzt.");
  EXPECT_TRUE(bald([&] { return !nachricht("Eilig").is_null(); }));
}

TEST_P(Anbieter, WhatArrivesWhileAMailboxIsReadForTheFirstTimeIsNews) {
  box.deliver(server::letter({"bernd@kunde.example", ""}, {{anna, ""}}, "Von gestern", "Alt.",
                             server::now_ms() - 86'400'000));
  identitaet->sign_in_as(anna);
  ASSERT_TRUE(exchange_ist_es() ? exchange() : microsoft());
  box.deliver("bernd@kunde.example", "Eilig", "Jetzt.");
  rufen("sync_now");
  EXPECT_TRUE(bald([&] {
    return std::ranges::any_of(programm->ereignisse(), [](const Json& jedes) {
      return jedes["art"] == Json("meldung") && jedes["text"] == Json("Eilig");
    });
  }));
}

// Another device puts it into a folder and takes it out again.
TEST_P(Anbieter, AMessageThatComesBackIsNoNewOne) {
  verbinden();
  const server::Id ordner = box.create_folder("Projekt");
  rufen("sync_now");
  std::vector<std::string> gemeldete;
  const auto kommt = [&](const char* betreff) {
    box.deliver("bernd@kunde.example", betreff, "Jetzt.");
    return bald([&] {
      for (const Json& jedes : programm->ereignisse())
        if (jedes["art"] == Json("meldung")) gemeldete.push_back(jedes["text"].text_or());
      return !gemeldete.empty() && gemeldete.back() == betreff;
    });
  };
  ASSERT_TRUE(kommt("Eilig"));
  for (const server::Id& ziel : {ordner, box.folder("inbox")->id}) {
    const Json vorher = nachricht("Eilig")["folder"];
    {
      const auto sperre = site.lock();
      box.move(box.folder(ziel == ordner ? box.folder("inbox")->id : ordner)->items.begin()->second, ziel);
    }
    ASSERT_TRUE(bald([&] {
      if (ziel == ordner) rufen("sync_now");
      const Json heute = nachricht("Eilig")["folder"];
      return !heute.is_null() && heute != vorher;
    }));
  }
  ASSERT_TRUE(kommt("Danach"));
  EXPECT_THAT(gemeldete, ElementsAre("Eilig", "Danach"));
}

// Over night the phone has filed what a letter answers that was begun here.
TEST_P(Anbieter, AnAnswerFromYesterdayLeavesNothingForTheUserToDo) {
  box.deliver("bernd@kunde.example", "Frage", "Passt Montag?");
  verbinden();
  const Json id = nachricht("Frage")["id"];
  const server::Id ordner = box.create_folder("Projekt");
  programm.reset();
  {
    const auto sperre = site.lock();
    box.move(box.folder("inbox")->items.begin()->second, ordner);
  }
  starten();
  rufen("sync_now");
  starten();  // from now on nobody knows the old id
  rufen("beantwortet", {{"id", id}, {"art", "geantwortet"}});
  EXPECT_TRUE(bald([&] {
    rufen("postausgang_anstossen");
    return rufen("postausgang").size() == 0;
  }));
}

TEST_P(Anbieter, AnExpiredSignInIsOneGermanSentenceAndCanBeRenewed) {
  verbinden();
  box.deliver("bernd@kunde.example", "Danach", "Text");
  if (exchange_ist_es())
    site.set_password(anna, "neues");
  else
    identitaet->revoke(anna);
  std::vector<std::string> klagen = {klage("sync_now")};
  const Json zubehoer = rufen("sync_zubehoer")["klagen"];
  for (size_t i = 0; i < zubehoer.size(); ++i) klagen.push_back(zubehoer.at(i)["text"].text_or());
  EXPECT_GT(klagen.size(), 2u);
  EXPECT_THAT(klagen, testing::Each(testing::AllOf(testing::HasSubstr("Anmeldung erforderlich"),
                                                   testing::Not(testing::HasSubstr("AADSTS")))));

  auto anmeldung = programm->beginnen(
      "neu_anmelden", Json::object({{"adresse", anna}, {"kennwort", exchange_ist_es() ? "neues" : ""}}));
  if (!exchange_ist_es()) im_browser();
  const auto ergebnis = anmeldung.get();
  ASSERT_TRUE(ergebnis) << ergebnis.error().write();
  rufen("sync_now");
  EXPECT_FALSE(nachricht("Danach").is_null());
  EXPECT_EQ(rufen("sync_zubehoer")["klagen"].size(), 0u);
  EXPECT_EQ(rufen("konten").size(), 1u);
}

// An answered invitation lies in the bin, where it has another id than the page knows.
TEST_P(Anbieter, AnAnswerToAnInvitationCanBeChangedAtOnce) {
  site.add_mailbox("bernd@firma.example", "Bernd");
  verbinden();
  std::string papierkorb;
  const Json ordner = rufen("folders");
  for (size_t i = 0; i < ordner.size(); ++i)
    if (ordner.at(i)["role"] == Json("trash")) papierkorb = ordner.at(i)["id"].text_or();

  const struct {
    const char* titel;
    bool senden, neustart;
  } faelle[] = {{"Planung", true, false}, {"Nur vermerkt", false, false}, {"Am Morgen danach", true, true}};
  for (const auto& [titel, senden, neustart] : faelle) {
    SCOPED_TRACE(titel);
    einladen(titel, server::Meeting::request);
    const Json id = nachricht(titel)["id"];
    const size_t vorher = site.sent().size();
    const auto antworten = [&](const char* antwort) {
      return klage("einladung_beantworten", {{"id", id}, {"antwort", antwort}, {"senden", senden}});
    };
    const auto liegt_im_papierkorb = [&] {
      return bald([&] {
        return box.count("inbox") == 0 && rufen("message", {{"id", id}})["folder"] == Json(papierkorb);
      });
    };
    EXPECT_EQ(antworten("zusagen"), "gelungen: null");
    EXPECT_EQ(antworten("zusagen"), "gelungen: null");  // clicked twice
    EXPECT_EQ(box.count("calendar"), 1u);
    if (neustart) {
      EXPECT_TRUE(liegt_im_papierkorb());
      starten();
      rufen("sync_now");
    }
    EXPECT_EQ(antworten("absagen"), "gelungen: null");
    EXPECT_EQ(box.count("calendar"), 0u);
    EXPECT_TRUE(liegt_im_papierkorb());
    EXPECT_TRUE(nachricht(titel)["folder"] == Json(papierkorb)) << nachricht(titel).write();

    // Microsoft 365 has forgotten the appointment by now.
    EXPECT_THAT(
        antworten("vorbehalt"),
        testing::HasSubstr(exchange_ist_es() ? "gelungen" : "Der Organisator kann dich neu einladen"));
    const auto kalender = box.items("calendar");
    ASSERT_EQ(kalender.size(), exchange_ist_es() ? 1u : 0u);
    for (const server::Item& termin : kalender) box.remove(termin.id);
    EXPECT_EQ(site.sent().size() - vorher, !senden ? 0u : exchange_ist_es() ? 3u : 2u);
  }
}

// The phone, or another window here, has filed what a window still shows. On Exchange that gives it another
// id, and its attachments, too.
TEST_P(Anbieter, AMessageThatWasFiledMeanwhileIsWholeInTheWindowThatShowsIt) {
  server::Id ordner = 0;
  {
    const auto sperre = site.lock();
    server::Item mail =
        server::letter({"bernd@kunde.example", "Bernd"}, {{anna, "Anna"}}, "Plan", "Anbei.", 1);
    box.set_content(mail, [&](server::Content& inhalt) {
      for (const char* seite : {"eins", "zwei"})
        inhalt.files.push_back({.name = "Scan.pdf",
                                .type = "application/pdf",
                                .content_id = "",
                                .data = std::make_shared<const std::string>(seite)});
    });
    box.deliver(std::move(mail));
  }
  ordner = box.create_folder("Projekt");
  verbinden();
  rufen("aufgabe_merken",
        {{"titel", "Prüfen"}, {"faelligMs", {}}, {"erledigt", false}, {"quelle", nachricht("Plan")["id"]}});

  for (const bool am_telefon : {true, false}) {
    SCOPED_TRACE(am_telefon ? "the phone" : "another window");
    const Json gezeigt = rufen("message", {{"id", nachricht("Plan")["id"]}});
    const Json id = gezeigt["id"], vorher = nachricht("Plan")["folder"];
    if (am_telefon) {
      const auto sperre = site.lock();
      box.move(box.items("inbox").at(0).id, ordner);
    } else {
      const Json alle = rufen("folders");
      for (size_t i = 0; i < alle.size(); ++i)
        if (alle.at(i)["role"] == Json("inbox"))
          rufen("verschieben", {{"id", id}, {"ziel", alle.at(i)["id"]}});
    }
    ASSERT_TRUE(bald([&] {
      rufen("sync_now");
      const Json heute = nachricht("Plan")["folder"];
      return !heute.is_null() && heute != vorher;
    }));
    const Json heute = nachricht("Plan")["id"];

    EXPECT_EQ(rufen("message", {{"id", id}})["id"], heute);
    EXPECT_EQ(rufen("antwort_empfaenger", {{"id", id}, {"allen", false}})["an"].size(), 1u);
    const Json datei = rufen("anhang_bereitstellen",
                             {{"id", id}, {"anhang", gezeigt["anhaenge"].at(1)["id"]}, {"name", "Scan.pdf"}});
    EXPECT_EQ(base::datei_lesen(datei.text_or()).value_or("none"), "zwei");
    const Json marke = rufen("weiterleitung_vorbereiten", {{"id", id}})["marke"];
    EXPECT_TRUE(bald([&] {
      return rufen("weiterleitung_stand", {{"marke", marke}})["sendbar"] == Json(true);
    }));

    EXPECT_EQ(rufen("aufgaben_zu_nachricht", {{"nachricht", heute}}).size(), am_telefon ? 1u : 2u);
    rufen("aufgabe_merken",
          {{"titel", "Noch etwas"}, {"faelligMs", {}}, {"erledigt", false}, {"quelle", id}});
    EXPECT_EQ(rufen("aufgaben_zu_nachricht", {{"nachricht", id}}).size(), am_telefon ? 2u : 3u);
    EXPECT_EQ(rufen("aufgaben_zu_nachricht", {{"nachricht", heute}}).size(), am_telefon ? 2u : 3u);
  }
}

TEST_P(Anbieter, AMessageIsForwardedWithItsFilesThoughThePhoneHasJustFiledIt) {
  server::Item mail = server::letter({"bernd@kunde.example", "Bernd"}, {{anna, "Anna"}}, "Plan", "Anbei.", 1);
  box.set_content(mail, [&](server::Content& inhalt) {
    inhalt.files.push_back({.name = "Scan.pdf",
                            .type = "application/pdf",
                            .content_id = "",
                            .data = std::make_shared<const std::string>("eins")});
  });
  const std::string id = box.deliver(std::move(mail));
  verbinden();
  const Json hier = nachricht("Plan")["id"];
  // No sync tells of it meanwhile.
  dienst().fault({.kind = Fault::Kind::refuse,
                  .match = exchange_ist_es() ? "SyncFolderItems" : "/delta",
                  .status = 500,
                  .times = -1});
  box.move(id, "junkemail");
  const Json marke = rufen("weiterleitung_vorbereiten", {{"id", hier}})["marke"];
  EXPECT_TRUE(bald([&] {
    return rufen("weiterleitung_stand", {{"marke", marke}})["laeuft"] == Json(false);
  }));
  EXPECT_EQ(rufen("weiterleitung_stand", {{"marke", marke}})["sendbar"], Json(true));
}

// A sync reads one folder after the other, and hears at once of some only. Until it has read the folder where
// the phone has filed the message, that is nowhere here.
TEST_P(Anbieter, AMessageCanBeAnsweredBeforeTheSyncHasSeenWhereItWasFiled) {
  box.deliver("bernd@kunde.example", "Frage", "Passt Montag?");
  const server::Id projekt = box.create_folder("Projekt");
  verbinden();
  const Json id = nachricht("Frage")["id"];
  std::string ziel;
  const Json ordner = rufen("folders");
  for (size_t i = 0; i < ordner.size(); ++i)
    if (ordner.at(i)["name"] == Json("Projekt")) ziel = ordner.at(i)["id"].text_or();
  dienst().fault({.kind = Fault::Kind::refuse,
                  .match = exchange_ist_es() ? "SyncFolderItems" : "/delta",
                  .about = ziel,
                  .status = 500,
                  .times = -1});
  {
    const auto sperre = site.lock();
    box.move(box.items("inbox").at(0).id, projekt);
  }
  ASSERT_TRUE(bald([&] {
    (void)klage("sync_now");
    return rufen("message", {{"id", id}}).is_null();
  }));
  EXPECT_EQ(rufen("antwort_empfaenger", {{"id", id}, {"allen", true}})["an"].at(0)["email"],
            Json("bernd@kunde.example"));
}

INSTANTIATE_TEST_SUITE_P(Alle, Anbieter,
                         testing::Values(Kind{"Exchange", "CreateItem"}, Kind{"Microsoft365", "POST /me"}),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
