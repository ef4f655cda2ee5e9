// Mail at Microsoft 365 through the whole program, with a service as strict as the real one.
#include "base/bytes.h"
#include "core/zeit.h"
#include "gesamt/gesamt.h"
#include "server/kalender.h"
#include "server/mime.h"

using base::Json;
using server::Fault;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;
using namespace std::chrono_literals;

namespace {

struct Microsoft : Gesamt {
  Microsoft() { starten(); }

  void starten() {
    setenv("TZ", "Europe/Berlin", 1);
    Gesamt::starten();
  }
  void verbinden() {
    identitaet->sign_in_as(anna);
    ASSERT_TRUE(microsoft());
    rufen("sync_now");
  }
  void senden(const std::string& betreff, size_t anhang = 0) {
    Json anhaenge = Json::list();
    if (anhang)
      anhaenge.push_back(Json::object({{"name", "Plan Süd.pdf"},
                                       {"art", "application/pdf"},
                                       {"daten", base::base64_encode(std::string(anhang, 'x'))}}));
    rufen("senden", {{"an", Json::list({"bernd@kunde.example"})},
                     {"betreff", betreff},
                     {"html", "<p>Grüße</p>"},
                     {"anhaenge", std::move(anhaenge)}});
  }
};

TEST_F(Microsoft, AFirstSyncGoesForwardUnderLoadAndMarksFromElsewhereArrive) {
  for (int i = 0; i < 30; ++i) box.deliver("bernd@kunde.example", "Nachricht " + std::to_string(i), "Text");
  graphdienst->throttle_batches(3, 4);
  verbinden();
  EXPECT_EQ(rufen("messages").size(), 30u);

  // On the telephone one is read and another one flagged.
  const Json gelesen = nachricht("Nachricht 3")["id"], markiert = nachricht("Nachricht 4")["id"];
  {
    const auto sperre = site.lock();
    server::Item& eine = *box.item(gelesen.text_or());
    eine.as<server::Mail>()->read = true;
    box.touched(eine, true);
  }
  box.change(markiert.text_or(), [](server::Item& mail) { mail.properties["0x1090"] = "2"; });
  rufen("sync_now");
  EXPECT_EQ(nachricht("Nachricht 3")["isRead"], Json(true));
  EXPECT_EQ(nachricht("Nachricht 4")["isFlagged"], Json(true));
}

TEST_F(Microsoft, EveryFileOfAMailIsSeenAndOpens) {
  const std::string bild = "\x89PNG\r\n\x1A\n....";
  const auto inhalt = [](std::string text) { return std::make_shared<const std::string>(std::move(text)); };
  server::Item mail = server::letter({"bernd@kunde.example", "Bernd"}, {{anna, ""}}, "Plan", "", 1);
  box.set_content(mail, [&](server::Content& neu) {
    neu.html = "<p>Hallo <img src=\"cid:logo@x\"></p>";
    // Some programs call all files inline.
    neu.files = {{.name = "logo.png",
                  .type = "image/png",
                  .content_id = "logo@x",
                  .data = inhalt(bild),
                  .is_inline = true},
                 {.name = "Foto.png",
                  .type = "image/png",
                  .content_id = "foto@x",
                  .data = inhalt(bild),
                  .is_inline = true},
                 {.name = "Plan.pdf", .type = "application/pdf", .data = inhalt("%PDF"), .is_inline = true},
                 {.name = "Frühere Post",
                  .type = "message/rfc822",
                  .data = inhalt("Subject: x\r\n\r\ny"),
                  .is_message = true},
                 {.name = "Zahlen.xlsx", .data = inhalt(""), .is_link = true}};
  });
  box.deliver(std::move(mail));
  verbinden();

  EXPECT_EQ(nachricht("Plan")["hasAttachments"], Json(true));
  const Json id = nachricht("Plan")["id"];
  const Json offen = rufen("message", {{"id", id}});
  EXPECT_THAT(offen["html"].text_or(), HasSubstr("data:image/png;base64,"));
  std::vector<std::string> namen;
  for (size_t i = 0; i < offen["anhaenge"].size(); ++i)
    namen.push_back(offen["anhaenge"].at(i)["name"].text_or());
  EXPECT_THAT(namen, UnorderedElementsAre("Foto.png", "Plan.pdf", "Frühere Post.eml", "Zahlen.xlsx"));
}

// What opens the mailbox lasts for an hour. On a train there may be no new one, which is nothing that the
// user has to see to.
TEST_F(Microsoft, MailGoesOutByItselfOnceTheSignInServiceCanBeReached) {
  identitaet->set_lifetime(30);  // too short for a second request
  verbinden();
  login.fault({.kind = Fault::Kind::hang_up, .match = "token", .times = -1});
  senden("Im Zug");
  for (int i = 0; i < 3; ++i) rufen("postausgang_anstossen");
  EXPECT_THAT(versandt(), ElementsAre());
  login.clear_faults();
  EXPECT_TRUE(bald([&] { return !versandt().empty(); }));
}

TEST_F(Microsoft, MailOfAnySizeGoesOutOnceWhateverHappens) {
  verbinden();
  site.show_sent_after(2s);  // searches find it only then
  graph.fault({.kind = Fault::Kind::lose, .match = "/send"});
  senden("Klein");
  EXPECT_TRUE(bald([&] {
    rufen("postausgang_anstossen");
    return rufen("postausgang").size() == 0;
  }));

  // The third range breaks off, and later the confirmation that it was sent.
  graph.fault({.kind = Fault::Kind::hang_up, .match = "/upload/", .skip = 2});
  graph.fault({.kind = Fault::Kind::lose, .match = "/send"});
  senden("Groß", 10'000'000);
  EXPECT_TRUE(bald([&] {
    rufen("postausgang_anstossen");
    return rufen("postausgang").size() == 0;
  }));

  // The program ends in the middle of it.
  graph.fault({.kind = Fault::Kind::delay, .match = "/send", .duration = 3s});
  const size_t vorher = graph.log().size();
  senden("Mittel", 2'500'000);
  EXPECT_TRUE(bald([&] {
    const auto log = graph.log();
    return std::any_of(log.begin() + vorher, log.end(),
                       [](const auto& zeile) { return zeile.target.ends_with("/send"); });
  }));
  programm->abbrechen();
  starten();
  EXPECT_TRUE(bald([&] {
    rufen("postausgang_anstossen");
    return rufen("postausgang").size() == 0;
  }));

  EXPECT_THAT(versandt(), ElementsAre("Klein", "Groß", "Mittel"));
  const auto gelesen = server::read_mime(site.sent()[1].mime);
  ASSERT_TRUE(gelesen);
  ASSERT_EQ(box.content(*gelesen)->files.size(), 1u);
  EXPECT_EQ(box.content(*gelesen)->files[0].name, "Plan Süd.pdf");
  EXPECT_EQ(*box.content(*gelesen)->files[0].data, std::string(10'000'000, 'x'));
  EXPECT_EQ(box.count("drafts"), 0u);
}

TEST_F(Microsoft, ASeriesKeepsItsHourAndANewTitleMovesNobody) {
  verbinden();
  // Monday, 9 o'clock in Berlin; the clocks change before the next one.
  const auto zeitpunkt = [](const char* iso) { return *tamrek_core::zeit::zeit_aus_iso(iso); };
  const int64_t beginn = zeitpunkt("2030-03-25T08:00:00Z"), stunde = 3'600'000;
  const auto speichern = [&](const Json& id, const char* titel, int64_t von) {
    return rufen("termin_speichern", {{"id", id},
                                      {"titel", titel},
                                      {"beginnMs", von},
                                      {"endeMs", von + stunde},
                                      {"ganztaegig", false},
                                      {"serie", "FREQ=WEEKLY;BYDAY=MO"}});
  };
  speichern({}, "Runde", beginn);
  const server::Item eigene = box.items("calendar").front();
  EXPECT_EQ(eigene.as<server::Event>()->zone, "Europe/Berlin");
  EXPECT_EQ(server::occurrence_start(*eigene.as<server::Event>(), 1), zeitpunkt("2030-04-01T07:00:00Z"));

  // The same appointment, made by somebody in New York, where the clocks have changed long ago.
  server::Item fremde = eigene;
  fremde.first_id = 0;
  fremde.as<server::Event>()->zone = "America/New_York";
  {
    const auto sperre = site.lock();
    box.add(fremde, box.folder("calendar")->id);
  }
  const Json id = box.text(box.items("calendar").back());
  const Json termin = rufen("termin_holen", {{"id", id}});
  speichern(id, "Neuer Titel", termin["beginnMs"].int64().value());
  const server::Item danach = box.items("calendar").back();
  EXPECT_EQ(danach.subject, "Neuer Titel");
  EXPECT_EQ(danach.as<server::Event>()->zone, "America/New_York");
  EXPECT_EQ(danach.as<server::Event>()->recurrence, fremde.as<server::Event>()->recurrence);
  EXPECT_EQ(danach.as<server::Event>()->start, beginn);
}

// The page that would open in the browser shows an error, and nothing ever comes back from there.
TEST_F(Microsoft, AProgramThatNobodyRegisteredSaysSoAtOnce) {
  setenv("TAMREK_MS_CLIENT_ID", "00000000-0000-0000-0000-000000000000", 1);
  starten();
  unsetenv("TAMREK_MS_CLIENT_ID");
  const auto antwort =
      programm->versuchen("konto_verbinden", Json::object({{"adresse", {}}, {"aufbewahrungTage", 0}}));
  ASSERT_FALSE(antwort);
  EXPECT_THAT(antwort.error()["text"].text_or(), HasSubstr("noch nicht eingerichtet"));
  // … and before anybody tries.
  EXPECT_EQ(rufen("microsoft_hindernis"), antwort.error()["text"]);
  EXPECT_FALSE(std::filesystem::exists(daten / "browser"));
}

}  // namespace
