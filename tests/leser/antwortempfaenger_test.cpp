#include "app/leser/antwortempfaenger.h"
#include "app/leser/adressen.h"

#include "leser/hilfen.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/ordner.h"

using namespace tamrek_app;

TEST_F(LeserTest, WhoGetsAnAnswer) {
  constexpr const char *team = "team@firma.de", *zweites = "zweites@firma.de";
  ok(ensure_account(store, team, "Team"));
  ok(set_konto_wert(store, team, "protokoll", "graph-geteilt"));
  ok(ensure_account(store, zweites, "Ich"));
  ok(bin_ich_setzen(leser, {"ich2@firma.de", "privat@firma.de", zweites}, true, 1));
  ok(set_mail_folders(store, ich, {ordner("raus", "Gesendet", tamrek_core::FolderRole::sent)}));
  const auto wer = [](const char* name) {
    return tamrek_core::Address{std::string(name) + "@firma.de", name};
  };

  const auto empfaenger = [&](const std::string& konto, const char* von, std::vector<tamrek_core::Address> an,
                              bool allen, const char* darin = "eingang") {
    auto post = nachricht("m-" + konto + darin, 1, darin);
    post.account = konto;
    post.from = wer(von);
    post.to = std::move(an);
    post.cc = {wer("Tom"), wer("lea"), wer("ICH2")};
    ok(upsert_message(store, post));
    const auto antwort = ok(antwort_empfaenger(leser, konto, post.id, allen));
    std::string text;
    for (const auto& jeder : antwort.an) text += jeder.name.value_or("") + " ";
    for (const auto& jeder : antwort.cc) text += "cc:" + jeder.name.value_or("") + " ";
    return text;
  };
  const std::vector an = {wer("ich"), wer("tom"), wer("eva")};
  EXPECT_EQ(empfaenger(ich, "eva", an, false), "eva ");
  EXPECT_EQ(empfaenger(ich, "eva", an, true), "eva tom cc:lea ");
  // One's own goes to those who got it; where there is nobody else, to oneself.
  EXPECT_EQ(empfaenger(ich, "ich", an, false), "tom eva ");
  EXPECT_EQ(empfaenger(ich, "ich", {}, false), "ich ");
  EXPECT_EQ(empfaenger(ich, "ich2", an, false, "raus"), "tom eva ");
  // Whoever sent it gets the answer, also when that is the user in another mailbox.
  EXPECT_EQ(empfaenger(ich, "zweites", an, false), "zweites ");
  EXPECT_EQ(empfaenger(ich, "privat", an, true), "privat tom eva cc:lea ");
  EXPECT_EQ(empfaenger(zweites, "ich", {wer("zweites"), wer("tom")}, false), "ich ");
  EXPECT_EQ(empfaenger(zweites, "zweites", an, false), "ich tom eva ");
  // A shared mailbox is somebody else, except in its own mail.
  EXPECT_EQ(empfaenger(ich, "team", {wer("kunde")}, false), "team ");
  EXPECT_EQ(empfaenger(team, "team", {wer("kunde")}, false), "kunde ");
}
