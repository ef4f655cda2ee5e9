#include <gtest/gtest.h>

#include "exchange.h"

namespace tamrek_ews {
namespace {

struct Kontakte : testing::Test {
  Exchange ex;
  std::unique_ptr<EwsBackend> postfach = ex.postfach();

  server::Contact auf_dem_server() { return *ex.anna.items("contacts").at(0).as<server::Contact>(); }
  void anlegen(server::Contact kontakt) {
    const auto guard = ex.site.lock();
    server::Item item;
    item.data = std::move(kontakt);
    ex.anna.add(std::move(item), ex.anna.folder("contacts")->id);
  }
};

// The record shows a part of a contact; the rest must survive every change.
TEST_F(Kontakte, WhatTheRecordDoesNotShowStaysAsItIs) {
  server::Contact vorher;
  vorher.fields = {{"GivenName", "Carla"}, {"Surname", "Kant"}, {"JobTitle", "Leitung"}};
  vorher.emails = {{"EmailAddress1", "/O=FIRMA/CN=CARLA"}, {"EmailAddress2", "carla@x.example"}};
  vorher.phones = {{"BusinessPhone", "1"}, {"HomePhone", "2"},      {"BusinessPhone2", "1"},
                   {"HomePhone2", "3"},    {"OtherTelephone", "4"}, {"CarPhone", "5"}};
  vorher.addresses = {{"Home", {{"Street", "Weg 1"}, {"City", "Ulm"}}}, {"Other", {{"City", "Rom"}}}};
  anlegen(vorher);

  Contact kontakt = OK(postfach->contacts()).at(0), gesehen = kontakt;
  EXPECT_EQ(kontakt.display_name, "Carla Kant");
  EXPECT_EQ(kontakt.emails, std::vector<std::string>{"carla@x.example"});
  EXPECT_EQ(kontakt.phones, (std::vector<std::string>{"1", "2", "3"}));
  EXPECT_EQ(kontakt.address->ort, "Ulm");

  ex.http.clear_log();
  EXPECT_EQ(OK(postfach->contact_save(kontakt, gesehen)).id, kontakt.id);
  EXPECT_EQ(ex.http.count("UpdateItem"), 0u);

  kontakt.emails = {"neu@x.example", "carla@x.example"};
  kontakt.phones = {"2", "6", "3"};
  kontakt.address->art = Anschriftsart::geschaeftlich;
  gesehen = OK(postfach->contact_save(kontakt, gesehen));
  const server::Contact nachher = auf_dem_server();
  EXPECT_EQ(nachher.fields, vorher.fields);
  EXPECT_EQ(nachher.emails, (std::map<std::string, std::string>{{"EmailAddress1", "/O=FIRMA/CN=CARLA"},
                                                                {"EmailAddress2", "neu@x.example"},
                                                                {"EmailAddress3", "carla@x.example"}}));
  EXPECT_EQ(nachher.phones, (std::map<std::string, std::string>{{"BusinessPhone", "6"},
                                                                {"HomePhone", "2"},
                                                                {"HomePhone2", "3"},
                                                                {"OtherTelephone", "4"},
                                                                {"CarPhone", "5"}}));
  EXPECT_EQ(nachher.addresses.at("Business").at("City"), "Ulm");
  EXPECT_EQ(nachher.addresses.at("Other").at("City"), "Rom");

  // Now the user moves a number to the front.
  kontakt.phones = {"3", "2", "6"};
  gesehen = OK(postfach->contact_save(kontakt, gesehen));
  EXPECT_EQ(OK(postfach->contacts()).at(0).phones, kontakt.phones);
  EXPECT_EQ(auf_dem_server().phones.at("OtherTelephone"), "4");

  kontakt.emails.push_back("dritte@x.example");
  EXPECT_EQ(postfach->contact_save(kontakt, gesehen).error().text(),
            "Im Kontakt ist kein Platz fuer dritte@x.example frei.");
}

// A mobile number alone is a mobile number, and one that changes its kind moves.
TEST_F(Kontakte, NumbersStandWhereTheyBelong) {
  Contact kontakt{.display_name = "Eva", .phones = {"0171 1", "030 2"}};
  kontakt.set_nummernarten({"mobil", "privat"});
  OK(postfach->contact_create(kontakt, {}));
  using Nummern = std::map<std::string, std::string>;
  EXPECT_EQ(auf_dem_server().phones, (Nummern{{"MobilePhone", "0171 1"}, {"HomePhone", "030 2"}}));

  const Contact gesehen = OK(postfach->contacts()).at(0);
  Contact neu = gesehen;
  EXPECT_EQ(neu.nummernarten(), (std::vector<std::string>{"mobil", "privat"}));
  neu.set_nummernarten({"mobil", "geschaeftlich"});
  neu = OK(postfach->contact_save(neu, gesehen));
  EXPECT_EQ(neu.nummernarten(), (std::vector<std::string>{"mobil", "geschaeftlich"}));
  EXPECT_EQ(auf_dem_server().phones, (Nummern{{"MobilePhone", "0171 1"}, {"BusinessPhone", "030 2"}}));
}

// The caller deletes the contacts that are missing, so a gap must not pass for one.
TEST_F(Kontakte, AnUnreadableContactIsAGapInTheList) {
  for (int i = 0; i < 3; ++i) anlegen({.fields = {{"DisplayName", std::to_string(i)}}});
  const ItemId kaputt = OK(postfach->contacts()).at(1).id;
  ex.anna.change(kaputt, [](server::Item& item) { item.damaged = true; });
  const auto liste = OK(postfach->contacts());
  EXPECT_EQ(liste.size(), 2u);
  EXPECT_TRUE(liste.verschweigt({.id = kaputt}));
  EXPECT_FALSE(liste.verschweigt({.id = "fort"}));
}

TEST_F(Kontakte, ATaskThatWasBegunStaysBegun) {
  Task aufgabe;
  aufgabe.title = "Bericht";
  aufgabe.due_at = 1'893'456'000'000;
  aufgabe.id = OK(postfach->task_create(aufgabe, {"m"}));
  ex.anna.change(aufgabe.id, [](server::Item& item) { item.as<server::Task>()->status = "InProgress"; });
  aufgabe = OK(postfach->tasks()).at(0);
  EXPECT_EQ(aufgabe.due_at, 1'893'456'000'000);
  Task laenger = aufgabe;
  laenger.title = "Langer Bericht";
  OK(postfach->task_save(laenger, aufgabe));
  EXPECT_EQ(ex.anna.items("tasks")[0].as<server::Task>()->status, "InProgress");
  OK(postfach->task_delete(aufgabe));
  EXPECT_EQ(postfach->task_delete(aufgabe).error().grund(), base::Grund::weg);

  // Ticked off by mistake, one that repeats is due on its day again.
  aufgabe.id = OK(postfach->task_create(aufgabe, {"n"}));
  ex.anna.change(aufgabe.id, [](server::Item& item) { item.as<server::Task>()->repeats_after_days = 7; });
  Task erledigt = aufgabe;
  erledigt.completed = true;
  OK(postfach->task_save(erledigt, aufgabe));
  EXPECT_GT(OK(postfach->tasks()).at(0).due_at, aufgabe.due_at);
  OK(postfach->task_save(aufgabe, erledigt));
  EXPECT_EQ(OK(postfach->tasks()).at(0).due_at, aufgabe.due_at);
}

}  // namespace
}  // namespace tamrek_ews
