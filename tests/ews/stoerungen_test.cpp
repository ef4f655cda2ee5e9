#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "base/bald.h"
#include "base/grund.h"
#include "exchange.h"

// What goes wrong between us and a server, and what must hold all the same.
namespace tamrek_ews {
namespace {

using Stoerung = server::Fault::Kind;
using std::chrono::milliseconds;

constexpr const char* anna = "anna@firma.example";

const char* name(Stoerung art) {
  switch (art) {
    case Stoerung::lose:
      return "lose";
    case Stoerung::cut:
      return "cut";
    case Stoerung::hang_up:
      return "hang_up";
    case Stoerung::dribble:
      return "dribble";
    case Stoerung::refuse:
      return "refuse";
    default:
      return "?";
  }
}

// Whatever fails at whichever step, also when the program was restarted in between: the mail goes out once,
// and nothing is left behind.
TEST(Stoerungen, AMessageGoesOutExactlyOnce) {
  const auto geht_hinaus = [](Stoerung art, const char* schritt) {
    SCOPED_TRACE(std::string(name(art)) + " " + schritt);
    const milliseconds unsichtbar(3000);  // as far from the server's 100 as a busy machine needs it
    Exchange ex;
    ex.site.show_sent_after(milliseconds(100));
    ex.http.fault({.kind = art, .match = schritt, .duration = milliseconds(200)});
    const Send auftrag{"qd-17",
                       "From: anna@firma.example\r\nTo: bernd@kunde.example\r\nSubject: Angebot\r\n"
                       "Bcc: \"Chef, der\" <chef@firma.example>, x@y.example\r\n\r\nAnbei."};
    const auto erster = OK(EwsBackend::neu(ex.uebergang({.stille = milliseconds(2000)}), "anna@firma.example",
                                           {.unsichtbar = unsichtbar})
                               ->apply({auftrag}));
    EXPECT_FALSE(erster[0].ok);
    EXPECT_TRUE(erster[0].retry) << erster[0].text;
    for (int i = 0; i < 2; ++i) {
      const auto naechster = OK(ex.postfach(anna, unsichtbar)->apply({auftrag}));
      EXPECT_TRUE(naechster[0].ok) << naechster[0].text;
    }
    ASSERT_EQ(ex.site.sent().size(), 1u);
    std::this_thread::sleep_for(milliseconds(100));
    ex.site.settle();
    EXPECT_EQ(ex.site.sent()[0].recipients,
              (std::vector<std::string>{"bernd@kunde.example", "chef@firma.example", "x@y.example"}));
    EXPECT_EQ(ex.site.sent()[0].mime.find("chef@"), std::string::npos);
    EXPECT_EQ(ex.anna.count("drafts"), 0u);
    EXPECT_EQ(ex.anna.count("sentitems"), 1u);
  };
  std::vector<std::jthread> alle;
  for (const Stoerung art :
       {Stoerung::lose, Stoerung::cut, Stoerung::hang_up, Stoerung::refuse, Stoerung::dribble})
    for (const char* schritt : {"FindItem", "CreateItem", "SendItem"})
      alle.emplace_back(geht_hinaus, art, schritt);
}

TEST(Stoerungen, ADraftIsMadeExactlyOnce) {
  Exchange ex;
  const SaveDraft auftrag{"qd-1", "Subject: Entwurf\r\n\r\nText"};
  ex.http.fault({.kind = Stoerung::lose, .match = "CreateItem"});
  EXPECT_TRUE(OK(ex.postfach()->apply({auftrag}))[0].retry);
  const auto zweiter = OK(ex.postfach()->apply({auftrag}));
  const auto guard = ex.site.lock();
  EXPECT_TRUE(ex.anna.item(zweiter[0].new_id.value_or("")));
  EXPECT_EQ(ex.anna.count("drafts"), 1u);
}

// Refused for good: reported as such, and no stray draft stays.
TEST(Stoerungen, RefusedSendingLeavesNothingBehind) {
  Exchange ex;
  ex.http.fault({.kind = Stoerung::substitute,
                 .match = "SendItem",
                 .status = 200,
                 .body = "<E><Body><R ResponseClass='Error'><MessageText>Nein.</MessageText>"
                         "<ResponseCode>ErrorSendAsDenied</ResponseCode></R></Body></E>"});
  const auto ergebnis = OK(ex.postfach()->apply({Send{"qd-1", "To: a@b.example\r\n\r\nText"}}));
  EXPECT_FALSE(ergebnis[0].ok);
  EXPECT_FALSE(ergebnis[0].retry);
  EXPECT_EQ(ergebnis[0].text,
            "Der Server meldet einen Fehler (400): Nachricht senden: ErrorSendAsDenied: Nein.");
  EXPECT_EQ(ex.anna.count("drafts"), 0u);
  EXPECT_EQ(ex.site.sent().size(), 0u);
}

// As some folders of a shared mailbox may be.
TEST(Stoerungen, FoldersThatAreClosedToTheUserHoldUpNoLetter) {
  Exchange ex;
  const std::string eigener = ex.anna.text('F', ex.anna.create_folder("Personal"));
  std::string antwort;
  for (size_t i = 0; i < OK(ex.postfach()->folders()).size(); ++i)
    antwort +=
        "<R ResponseClass='Error'><MessageText>Nein.</MessageText>"
        "<ResponseCode>ErrorAccessDenied</ResponseCode></R>";
  ex.http.fault({.kind = Stoerung::substitute,
                 .match = "FindItem",
                 .about = eigener,
                 .status = 200,
                 .body = "<E><Body>" + antwort + "</Body></E>",
                 .times = -1});
  const auto ergebnis = OK(ex.postfach()->apply({Send{"qd-1", "To: a@b.example\r\n\r\nText"}}));
  EXPECT_TRUE(ergebnis[0].ok) << ergebnis[0].text;
}

// The outbox takes a job for done when its mail is gone.
TEST(Stoerungen, AnUnreadableMessageHasNotDisappeared) {
  Exchange ex;
  const ItemId schaden = ex.anna.deliver("bernd@kunde.example", "Kaputt", "Text");
  const ItemId heil = ex.anna.deliver("bernd@kunde.example", "Heil", "Text");
  ex.anna.change(schaden, [](server::Item& item) { item.damaged = true; });
  const auto postfach = ex.postfach();
  EXPECT_FALSE(postfach->fetch({schaden}));
  EXPECT_FALSE(postfach->fetch({schaden, heil}));
}

// Callers decide by these errors: three NotFound in a row cost a shared mailbox its local copy.
TEST(Stoerungen, EachHasItsError) {
  const auto meldung = [](std::string code, std::string mehr = "") {
    return "<E><Body><R ResponseClass='Error'><MessageText>Text</MessageText><ResponseCode>" + code +
           "</ResponseCode>" + mehr + "</R></Body></E>";
  };
  const struct {
    server::Fault stoerung;
    Error erwartet;
  } faelle[] = {
      {{.status = 401}, Error::auth("Der Server hat Benutzer oder Kennwort nicht angenommen.")},
      {{.status = 429, .retry_after = 7}, Error::rate_limited(7)},
      {{.status = 404}, Error::server(404, "Ordner abgleichen: HTTP 404")},
      {{.status = 503, .retry_after = 7}, Error::rate_limited(7)},
      {{.kind = Stoerung::substitute, .status = 503}, Error::server(503, "Ordner abgleichen: HTTP 503")},
      {{.kind = Stoerung::substitute, .status = 500, .body = "<html>"},
       Error::fremd("Ordner abgleichen: Statt des Servers antwortet eine Webseite (HTTP 500).")},
      {{.kind = Stoerung::substitute, .status = 302},
       Error::fremd("Ordner abgleichen: Statt des Servers antwortet eine Webseite (HTTP 302).")},
      {{.kind = Stoerung::substitute, .status = 200, .body = "<a><br></a>"},
       Error::fremd("Ordner abgleichen: Der Server hat nicht mit EWS geantwortet.")},
      {{.kind = Stoerung::substitute, .status = 200, .body = "<E><Body/></E>"},
       Error::protocol("Ordner abgleichen: Die Antwort ist unvollständig.")},
      {{.kind = Stoerung::substitute, .status = 200, .body = meldung("ErrorFolderNotFound")},
       Error::not_found("Ordner abgleichen: ErrorFolderNotFound: Text")},
      {{.kind = Stoerung::substitute, .status = 200, .body = meldung("ErrorAccessDenied")},
       Error::server(403,
                     "Ordner abgleichen: Der Server verweigert den Zugriff auf anna@firma.example. Fehlt der "
                     "Vollzugriff?")},
      {{.kind = Stoerung::substitute, .status = 200, .body = meldung("ErrorNonExistentMailbox")},
       Error::server(404, "Ordner abgleichen: Unter anna@firma.example kennt der Server kein Postfach.")},
      {{.kind = Stoerung::substitute,
        .status = 200,
        .body = meldung("ErrorServerBusy",
                        "<MessageXml><Value Name='BackOffMilliseconds'>4001</Value></MessageXml>")},
       Error::rate_limited(5)},
      {{.kind = Stoerung::substitute,
        .status = 500,
        .body = "<E><Body><Fault><faultcode>a:ErrorPasswordExpired</faultcode><faultstring>Ende</"
                "faultstring></Fault>"
                "</Body></E>"},
       Error::auth("Ordner abgleichen: ErrorPasswordExpired: Ende")},
      {{.kind = Stoerung::dribble, .duration = milliseconds(50)},
       Error::network("Der Server hat innerhalb von 1 Sekunden nicht geantwortet.",
                      base::Grund::unerreichbar)},
  };
  Exchange ex;
  const auto postfach = ex.postfach(),
             ungeduldig = EwsBackend::neu(ex.uebergang({.stille = milliseconds(300)}), anna);
  for (auto fall : faelle) {
    fall.stoerung.match = "SyncFolderItems";
    ex.http.fault(fall.stoerung);
    const auto& fragt = fall.stoerung.kind == Stoerung::dribble ? ungeduldig : postfach;
    const auto ergebnis = fragt->sync(ex.ordner("inbox"), {});
    ASSERT_FALSE(ergebnis);
    EXPECT_EQ(ergebnis.error(), fall.erwartet) << ergebnis.error().text();
  }
}

// Reads the whole feed as the engine does, repeating what failed, and gives the ids that remain.
std::set<ItemId> abgleichen(EwsBackend& postfach, const std::string& ordner,
                            std::optional<std::string>& stand, int* neubeginne = nullptr) {
  std::set<ItemId> ids;
  for (int versuch = 0; versuch < 50; ++versuch) {
    const auto seite = postfach.sync(ordner, {.since = {}, .state = stand});
    if (!seite) continue;
    if (seite->reset) ids.clear();
    if (seite->reset && neubeginne) ++*neubeginne;
    for (const Change& aenderung : seite->changes)
      if (aenderung.art == Change::Art::upsert)
        ids.insert(aenderung.id);
      else
        ids.erase(aenderung.id);
    stand = seite->state;
    if (!seite->more) return ids;
  }
  throw std::runtime_error("the feed does not end");
}

TEST(Stoerungen, ASyncLosesNothing) {
  const server::Fault faelle[] = {
      {.status = 401, .skip = 1},
      {.kind = Stoerung::lose, .skip = 1},
      {.kind = Stoerung::cut, .skip = 1, .times = 2},
      {.status = 503, .times = 3},
  };
  for (server::Fault fall : faelle) {
    Exchange ex;
    for (int i = 0; i < 250; ++i) ex.anna.deliver("b@x.example", "Nr. " + std::to_string(i), "Text");
    fall.match = "SyncFolderItems";
    ex.http.fault(fall);
    const auto postfach = ex.postfach();
    std::optional<std::string> stand;
    EXPECT_EQ(abgleichen(*postfach, ex.ordner("inbox"), stand).size(), 250u);
  }
}

TEST(Stoerungen, AnExpiredStateBeginsAfresh) {
  Exchange ex;
  ex.anna.deliver("b@x.example", "Eins", "Text");
  const auto postfach = ex.postfach();
  std::optional<std::string> stand;
  int neubeginne = 0;
  abgleichen(*postfach, ex.ordner("inbox"), stand, &neubeginne);
  ++ex.anna.epoch;
  ex.anna.deliver("b@x.example", "Zwei", "Text");
  EXPECT_EQ(abgleichen(*postfach, ex.ordner("inbox"), stand, &neubeginne).size(), 2u);
  EXPECT_EQ(neubeginne, 2);
}

// Whoever asks can find out which one it is, and nobody takes it for gone.
TEST(Stoerungen, OneDamagedMessageFailsTheRequest) {
  Exchange ex;
  std::vector<ItemId> ids;
  for (int i = 0; i < 100; ++i)
    ids.push_back(ex.anna.deliver("b@x.example", "Nr. " + std::to_string(i), "Text"));
  ex.anna.change(ids[42], [](server::Item& item) { item.damaged = true; });
  const auto postfach = ex.postfach();
  std::optional<std::string> stand;
  std::set<ItemId> gelistet = abgleichen(*postfach, ex.ordner("inbox"), stand);
  EXPECT_EQ(gelistet.size(), 100u);
  EXPECT_FALSE(postfach->fetch({gelistet.begin(), gelistet.end()}));
  EXPECT_EQ(std::erase_if(gelistet, [&](const ItemId& id) { return !postfach->fetch({id}); }), 1u);
  EXPECT_EQ(OK(postfach->fetch({gelistet.begin(), gelistet.end()})).size(), 99u);
}

// Watcher, sync and user work on one object at the same time, and the outbox may be flushed twice.
TEST(Stoerungen, ManyAtOnceOnOneMailbox) {
  Exchange ex;
  const auto postfach = ex.postfach();
  const ItemId id = ex.anna.deliver("b@x.example", "Hallo", "Text");
  const std::string eingang = ex.ordner("inbox");
  std::stop_source ende;
  std::jthread waechter([&] {
    while (!ende.stop_requested()) (void)postfach->watch(eingang, ende.get_token());
  });
  {
    std::vector<std::jthread> alle;
    for (int i = 0; i < 6; ++i)
      alle.emplace_back([&] {
        for (int j = 0; j < 5; ++j) {
          const auto ergebnis = postfach->apply(
              {Send{"qd-" + std::to_string(j), "To: bernd@kunde.example\r\n\r\nText"}, MarkRead{id, true}});
          EXPECT_TRUE(ergebnis && ergebnis->at(0).ok && ergebnis->at(1).ok);
          EXPECT_TRUE(postfach->sync(eingang, {}) && postfach->fetch({id}) && postfach->folders());
        }
      });
  }
  ende.request_stop();
  EXPECT_EQ(ex.site.sent().size(), 5u);
}

TEST(Stoerungen, ACancelledListOfFoldersEndsAtOnce) {
  Exchange ex;
  ex.http.fault(
      {.kind = Stoerung::delay, .match = "FindFolder", .duration = std::chrono::minutes(1), .times = -1});
  const auto dauer = kuerzeste(std::chrono::seconds(1), [&] {
    std::stop_source ende;
    const std::jthread wecker([&] {
      std::this_thread::sleep_for(milliseconds(50));
      ende.request_stop();
    });
    const auto beginn = std::chrono::steady_clock::now();
    EXPECT_EQ(ex.postfach()->folders(ende.get_token()).error(), Error::abgebrochen());
    return std::chrono::steady_clock::now() - beginn;
  });
  EXPECT_LT(dauer, std::chrono::seconds(1));
}

// Many servers offer the Windows sign-in only. Whether the password is right, only they can tell.
TEST(Stoerungen, TheServerDecidesHowToSignIn) {
  Exchange ex;
  ex.dienst->set_sign_in("NTLM");
  const auto postfach = ex.postfach();
  EXPECT_TRUE(postfach->folders()) << postfach->folders().error().text();
  const Send auftrag{"qd-1", "To: a@b.example\r\n\r\n" + std::string(100'000, 'x')};
  EXPECT_TRUE(OK(postfach->apply({auftrag}))[0].ok);
  EXPECT_EQ(ex.site.sent().size(), 1u);

  const std::string falsch =
      "Anmeldung erforderlich: Der Server hat Benutzer oder Kennwort nicht angenommen.";
  const auto fehler = [&] {
    return EwsBackend::neu(ex.uebergang({}, "falsch"), "anna@firma.example")->folders().error().text();
  };
  EXPECT_EQ(fehler(), falsch);
  for (const char* art : {"Negotiate", "Bearer"}) {
    ex.dienst->set_sign_in(art);
    EXPECT_EQ(fehler(),
              "Anmeldung erforderlich: Der Server nimmt hier keine Anmeldung mit Benutzer und Kennwort "
              "an; er verlangt „" +
                  std::string(art) + "“. Über das Kennwort sagt das nichts.");
  }
}

TEST(Stoerungen, WithoutASafeSignInNothingGoesOut) {
  const auto versuch = [](std::string url, std::string kennwort) {
    return HttpUebergang::neu(std::move(url), "anna", std::move(kennwort))->rufen("<x/>").error().text();
  };
  EXPECT_EQ(
      versuch("http://mail.firma.example/EWS/Exchange.asmx", "geheim"),
      "Der Server ist nicht erreichbar: Keine https-Adresse: http://mail.firma.example/EWS/Exchange.asmx");
  EXPECT_EQ(versuch("https://mail.firma.example/", ""),
            "Keine gueltige Anmeldung: Windows-Anmeldung ist hier nicht verfügbar.");

  // The password only goes to a server that the system trusts.
  server::Site site;
  site.add_mailbox("anna@firma.example", "Anna Berg");
  const server::HttpServer https(std::make_shared<server::EwsService>(site), /*tls=*/true);
  const std::string url = https.url() + "/EWS/Exchange.asmx";
  EXPECT_NE(versuch(url, "geheim").find("nicht vertrauenswürdig"), std::string::npos);
  EXPECT_TRUE(https.log().empty());
  auto vertraut =
      HttpUebergang::neu(url, "anna@firma.example", "geheim", {.netz = {.ca_files = {server::ca_file()}}});
  EXPECT_TRUE(EwsBackend::neu(std::move(vertraut), "anna@firma.example")->folders());
}

}  // namespace
}  // namespace tamrek_ews
