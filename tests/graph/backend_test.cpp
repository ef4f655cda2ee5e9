#include "graph/backend.h"

#include <gmock/gmock.h>

#include "skript.h"

namespace {

using namespace tamrek_graph;
using probe::json;
using probe::Skript;
using server::Fault;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

constexpr const char* mail =
    R"("subject":"S","body":{"contentType":"text","content":"T"},"isRead":false,"receivedDateTime":"2024-05-01T08:00:00Z")";

TEST(Transport, JudgesAnswersAndFailures) {
  Skript dienst([](const server::Request&) { return json("  \r\n"); });
  const auto fehler = [&](Fault fault) {
    fault.match = "notes";
    dienst.http.fault(fault);
    return dienst.backend.note_create({.title = "T"}, {"m"}).error();
  };
  const std::string body = R"({"error":{"code":"x","message":"Nein"}})";
  EXPECT_EQ(fehler({.kind = Fault::Kind::substitute, .status = 429, .body = body}), Error::rate_limited(30));
  EXPECT_EQ(fehler({.kind = Fault::Kind::refuse, .status = 503, .retry_after = 7}), Error::rate_limited(7));
  EXPECT_EQ(fehler({.kind = Fault::Kind::substitute, .status = 403, .body = body}),
            Error::server(403, "/beta/me/notes: Nein"));
  EXPECT_EQ(fehler({.kind = Fault::Kind::substitute, .status = 404}),
            Error::not_found("/beta/me/notes: HTTP 404"));
  EXPECT_EQ(fehler({.kind = Fault::Kind::substitute, .status = 401}),
            Error::auth("/beta/me/notes: HTTP 401"));
  const Error seite = fehler({.kind = Fault::Kind::substitute, .status = 403, .body = std::string(300, 'x')});
  EXPECT_TRUE(seite.unbeantwortet()) << "a proxy said so, not the service";
  EXPECT_THAT(seite.message(), EndsWith(": " + std::string(200, 'x') + " …"));
  EXPECT_EQ(fehler({.kind = Fault::Kind::hang_up}).kind(), ErrorKind::Network);

  dienst.http.clear_log();
  dienst.token->fehler = "Bitte neu anmelden.";
  EXPECT_EQ(dienst.backend.notes().error(), Error::auth("Bitte neu anmelden."));
  EXPECT_TRUE(dienst.http.log().empty());
}

// The address of "the message .." is that of the whole mailbox.
TEST(Transport, AsksNothingAboutIdsThatAreNoNames) {
  Skript dienst([](const server::Request&) { return json(R"({"value":[],"id":"x"})"); });
  for (const char* id : {"", ".", ".."}) {
    EXPECT_EQ(dienst.backend.event_delete(id).error().kind(), ErrorKind::NotFound);
    for (const Mutation& jede :
         {Mutation(Move{id, "ziel"}), Mutation(Delete{id}), Mutation(MarkRead{id, true})})
      EXPECT_FALSE(dienst.backend.apply({jede})->front().ok);
    EXPECT_THAT(*dienst.backend.fetch({id}), testing::IsEmpty());
  }
  EXPECT_THAT(dienst.anfragen(), testing::IsEmpty());
  (void)dienst.backend.note_delete("a/../b?c");
  EXPECT_THAT(dienst.anfragen().back(), EndsWith("/notes/a%2F..%2Fb%3Fc"));
}

// A password was changed, or an administrator has ended all sessions.
TEST(Transport, ARefusedTokenIsRenewedOnceAndTheRequestRepeated) {
  Skript dienst([](const server::Request& anfrage) {
    return anfrage.header("Authorization") == "Bearer zeichen2" ? json(anfrage.body)
                                                                : json(R"({"error":{}})", 401);
  });
  dienst.token->letzte = 2;
  EXPECT_TRUE(dienst.backend.folder_create("Neu", std::nullopt, {"m"}) ||
              dienst.http.log().back().status == 200);
  EXPECT_EQ(dienst.http.log().size(), 2);
  EXPECT_EQ(dienst.http.log()[0].body, dienst.http.log()[1].body);
  dienst.token->nummer = dienst.token->letzte = 3;
  EXPECT_EQ(dienst.backend.folder_create("Neu", std::nullopt, {"m"}).error().kind(), ErrorKind::Auth);
  EXPECT_EQ(dienst.http.log().size(), 3);
}

// Whoever reads must not take half an answer for an empty one; whoever has changed something must not repeat
// it because the confirmation broke off.
TEST(Transport, BrokenOffAnswersFailReadingButNotChanging) {
  Skript dienst([](const server::Request& anfrage) {
    return json(R"({"value":[],"status":"disabled"})", anfrage.method == "GET" ? 200 : 202);
  });
  dienst.http.fault({.kind = Fault::Kind::cut, .match = "", .times = -1});
  EXPECT_EQ(dienst.backend.abwesenheit().error().kind(), ErrorKind::Network);
  EXPECT_EQ(dienst.backend.folder_empty("f").error().kind(), ErrorKind::Network);
  const auto markiert = dienst.backend.apply({tamrek_core::Flag{"a", true}});
  EXPECT_TRUE(markiert->front().ok) << markiert->front().text;
}

TEST(Listen, EndWhenTheServiceRefersInCircles) {
  Skript dienst([](const server::Request& request) {
    return json(R"({"value":[],"@odata.nextLink":")" + request.target.substr(5) + "\"}");
  });
  EXPECT_EQ(dienst.backend.notes().error().message(),
            "/me/notes?$select=id,subject,body,createdDateTime,lastModifiedDateTime&$top=100: mehr als 500 "
            "Seiten — der Anbieter verweist im Kreis");
  EXPECT_EQ(dienst.http.log().size(), 500);
}

TEST(Ordner, WhatIsThrownAwayWhileTheTrashIsEmptiedStaysInIt) {
  std::vector<std::string> da{"alt"};
  Skript dienst([&](const server::Request& anfrage) {
    if (anfrage.method == "DELETE") {
      std::erase(da, anfrage.path.substr(anfrage.path.rfind('/') + 1));
      if (!std::ranges::count(da, "neu")) da.push_back("neu");
      return json("", 204);
    }
    const bool mail = anfrage.path.ends_with("/messages") && !da.empty();
    return json(mail ? R"({"value":[{"id":")" + da.front() + R"("}]})" : R"({"value":[]})");
  });
  ASSERT_TRUE(dienst.backend.folder_empty("korb"));
  EXPECT_THAT(da, testing::ElementsAre("neu"));
}

TEST(Ordner, ParentsComeFirstAndCyclesEnd) {
  Skript dienst([](const server::Request& request) {
    if (request.path.ends_with("/$batch"))
      return json(R"({"responses":[{"id":"0","status":200,"body":{"id":"c"}},{"id":"1","status":404},
        {"id":"2","status":404},{"id":"3","status":404},{"id":"4","status":404},{"id":"5","status":404}]})");
    if (request.path.ends_with("/mailFolders"))
      return json(R"({"value":[{"id":"a=","displayName":"Inbox"},{"displayName":"ohne"},{"id":"b"}]})");
    if (request.path.ends_with("/a=/childFolders"))
      return json(R"({"value":[{"id":"c","parentFolderId":"anderswo"},{"id":"b"}]})");
    return json(R"({"value":[{"id":"a="}]})");
  });
  std::vector<std::string> gefunden;
  const auto alle = dienst.backend.folders();
  for (const Folder& ordner : *alle) gefunden.push_back(ordner.parent.value_or("") + "/" + ordner.id);
  EXPECT_THAT(gefunden, ElementsAre("/a=", "/b", "a=/c"));
  EXPECT_EQ(alle->back().role, FolderRole::inbox);
  EXPECT_EQ(alle->front().role, FolderRole::other);  // whatever it is called
  EXPECT_EQ(dienst.anfragen()[2], "GET /me/mailFolders/a%3D/childFolders?$top=100");

  std::stop_source stop;
  stop.request_stop();
  EXPECT_EQ(dienst.backend.folders(stop.get_token()).error(), Error::abgebrochen());
}

TEST(Sync, ReportsChangesOfEverythingThatIsShown) {
  Skript dienst([](const server::Request&) {
    return json(R"({"value":[{"id":"weg","@removed":{"reason":"deleted"}},{"id":"gelesen","isRead":true},
        {"id":"neu","receivedDateTime":"2024-05-01T08:00:00Z"},{"isRead":true}],
        "@odata.nextLink":"/n","@odata.deltaLink":"/d"})");
  });
  const int64_t eingang = 1714550400000;
  const auto seite = *dienst.backend.sync("f/1", {.since = eingang, .state = {}});
  EXPECT_TRUE(seite.reset && seite.more);
  ASSERT_EQ(seite.changes.size(), 3);
  EXPECT_EQ(seite.changes[0].art, Change::Art::remove);
  const auto weiter = *dienst.backend.sync("f/1", {.since = eingang + 1, .state = seite.state});
  EXPECT_FALSE(weiter.reset);
  EXPECT_EQ(weiter.changes.size(), 2);  // what is older stays away
  // A state from before the read mark was asked for would never report it.
  EXPECT_TRUE(dienst.backend.sync("f/1", {.since = {}, .state = "/alt"})->reset);
  const std::string anfang =
      "GET /me/mailFolders/f%2F1/messages/"
      "delta?$select=id,receivedDateTime,isRead,flag,categories,lastModifiedDateTime";
  EXPECT_THAT(dienst.anfragen(), ElementsAre(anfang, "GET /n", anfang));
}

TEST(Sync, StartsAfreshWhenTheServiceForgotTheState) {
  Skript dienst([](const server::Request& request) {
    if (request.target == "/v1.0/alt") return json(R"({"error":{"message":"SyncStateNotFound"}})", 410);
    return json(R"({"value":[],"@odata.deltaLink":"/alt"})");
  });
  const std::string alt = dienst.backend.sync("f", {})->state;
  dienst.http.clear_log();
  const auto seite = dienst.backend.sync("f", {.since = {}, .state = alt});
  ASSERT_TRUE(seite) << seite.error().text();
  EXPECT_TRUE(seite->reset);
  EXPECT_EQ(dienst.http.log().size(), 2);
}

// Answers name the addresses of what comes next.
TEST(Sync, ShowsItsTokenToNoOtherServer) {
  const Skript fremder([](const server::Request&) { return json(R"({"value":[]})"); });
  const std::string ziel = fremder.http.url();
  Skript dienst([&](const server::Request& request) {
    return json(R"({"value":[],")" +
                std::string(request.path.ends_with("/delta") ? "@odata.deltaLink" : "@odata.nextLink") +
                "\":\"" + ziel + "/v1.0/weiter\"}");
  });
  const auto erste = dienst.backend.sync("f", {});
  ASSERT_TRUE(erste) << erste.error().text();
  const auto seite = dienst.backend.sync("f", {.since = {}, .state = erste->state});
  ASSERT_TRUE(seite) << seite.error().text();
  EXPECT_TRUE(seite->reset) << "it begins anew with the service itself";
  EXPECT_FALSE(dienst.backend.notes());
  EXPECT_THAT(fremder.anfragen(), ElementsAre());
}

TEST(Fetch, RefusesBatchesThatDoNotAnswerExactlyWhatWasAsked) {
  std::string antwort;
  Skript dienst([&](const server::Request& request) {
    if (request.path.ends_with("/$batch")) return json(R"({"responses":[)" + antwort + "]}");
    if (request.path.ends_with("/a")) return json(std::string(R"({"id":"a",)") + mail + "}");
    return json(R"({"id":"b","subject":null,"body":{}})");
  });
  const auto teil = [](std::string id, std::string rest) { return R"({"id":")" + id + "\"," + rest + "}"; };
  const std::string a = teil("0", std::string(R"("status":200,"body":{"id":"a",)") + mail + "}");
  const std::string b_weg = teil("1", R"("status":404)");
  const std::pair<std::string, std::string> falsch[] = {
      {a, "Graph-Stapel hat nicht alle Teilanfragen beantwortet"},
      {a + "," + a, "Graph-Stapel mit doppelter Teilantwort"},
      {teil("2", R"("status":200)"), "Graph-Stapel mit unbekannter Teilantwort"},
      {teil("0", R"("status":"200")"), "Graph-Teilantwort ohne HTTP-Status"},
      {a + "," + teil("1", R"("status":200,"body":{"id":"b"})"),
       "Graph-Nachricht unvollständig; fehlende Felder: receivedDateTime, subject, isRead. Eingangszeit oder "
       "Lesestatus gegebenenfalls ungültig."},
  };
  for (const auto& [text, fehler] : falsch) {
    antwort = text;
    EXPECT_EQ(dienst.backend.fetch({"a", "b"}).error(), Error::protocol(fehler));
  }
  antwort = teil("1", R"("status":429,"headers":{"retry-after":"600"})") + "," + a;
  EXPECT_EQ(dienst.backend.fetch({"a", "b"}).error(), Error::rate_limited(600));

  // In any order; one is gone, and the other arrives incomplete and is asked for on its own.
  antwort = b_weg + "," + teil("0", R"("status":200,"body":{"id":"a"})");
  const auto geladen = *dienst.backend.fetch({"a", "b"});
  ASSERT_EQ(geladen.size(), 1);
  EXPECT_EQ(item_id(geladen[0]), "a");
}

// The outbox repeats a job until it is done.
TEST(Senden, HappensExactlyOnceWhateverGetsLost) {
  const std::chrono::seconds unsichtbar(3);
  bool entwurf = false;
  int gesendet = 0, gesucht = 0;  // a sent mail is not found at once
  Skript dienst(
      [&](const server::Request& request) {
        if (request.path.ends_with("/send")) return ++gesendet, json("", 202);
        if (request.method == "POST") return entwurf = true, json(R"({"id":"x"})", 201);
        EXPECT_EQ(request.parameter("$filter"), "internetMessageId eq '<qd-1@tamrek>'");
        if (gesendet ? ++gesucht <= 2 : !entwurf) return json(R"({"value":[]})");
        return json(R"({"value":[{"id":"x","internetMessageId":"<qd-1@tamrek>","isDraft":)" +
                    std::string(gesendet ? "false" : "true") + "}]}");
      },
      unsichtbar);
  const auto senden = [&](GraphBackend& backend) {
    return backend.apply({Send{"qd-1", "From: a\r\nMessage-ID: <qd-1@tamrek>\r\n\r\nText"}})->front();
  };
  using Kind = Fault::Kind;
  dienst.http.fault({.kind = Kind::refuse, .match = "/send", .status = 503});
  EXPECT_TRUE(senden(dienst.backend).retry);
  dienst.http.fault({.kind = Kind::hang_up, .match = "/send"});
  EXPECT_TRUE(senden(dienst.backend).retry);
  EXPECT_EQ(gesendet, 0);
  dienst.http.fault({.kind = Kind::lose, .match = "/send"});
  EXPECT_TRUE(senden(dienst.backend).retry);
  // After a restart nobody knows of the first try, so without an answer to the question nothing may go out.
  GraphBackend danach(std::make_shared<Transport>(dienst.token, dienst.http.url() + "/v1.0"), "konto", {},
                      {.unsichtbar = unsichtbar});
  dienst.http.fault({.kind = Kind::refuse, .match = "internetMessageId", .status = 503});
  EXPECT_TRUE(senden(danach).retry);
  EXPECT_TRUE(senden(danach).ok);
  EXPECT_TRUE(senden(dienst.backend).ok);
  EXPECT_TRUE(senden(dienst.backend).ok);
  EXPECT_EQ(gesendet, 1);
}

// A wireless network that wants a sign-in first answers in the place of everybody.
TEST(Senden, NothingIsSentUntilTheServiceItselfSaysSo) {
  std::string seite;
  bool angemeldet = false;
  Skript dienst([&](const server::Request& request) {
    if (request.method == "GET") return json(R"({"value":[]})");
    return angemeldet ? json(R"({"id":"x"})", 202) : json(seite);
  });
  const auto senden = [&] { return dienst.backend.apply({Send{"qd-1", "From: a\r\n\r\nText"}})->front(); };
  for (const char* jede : {"", "<html>Willkommen im Hotel</html>"})
    for (const bool halb : {false, true}) {
      seite = jede;
      if (halb) dienst.http.fault({.kind = Fault::Kind::cut, .match = "POST"});
      const auto ergebnis = senden();
      EXPECT_TRUE(!ergebnis.ok && ergebnis.error->unbeantwortet()) << seite << halb;
      dienst.http.clear_faults();
    }
  angemeldet = true;
  EXPECT_TRUE(senden().ok);
}

TEST(Aufgaben, MovingTakesAlongWhatTheProgramDoesNotKnow) {
  std::string kopie;
  Skript dienst([&](const server::Request& request) {
    if (request.method == "POST") return kopie += request.body, json(R"({"id":"neu"})", 201);
    if (request.path.ends_with("/alt/checklistItems"))
      return json(R"({"value":[{"id":"1","displayName":"Anfangen","isChecked":true}]})");
    if (request.path.ends_with("/checklistItems")) return json(R"({"value":[]})");
    if (request.path.ends_with("/linkedResources")) return json(R"({"value":[]})");
    if (request.method == "DELETE") return json("", 204);
    return json(R"({"@odata.etag":"W/1","id":"alt","title":"Alt","status":"inProgress","importance":"high",
                    "createdDateTime":"x","lastModifiedDateTime":"x","body":{"content":"Notiz"}})");
  });
  Task aufgabe{.id = "alt", .account = "konto", .title = "Neu"};
  aufgabe.collection = "l1";
  EXPECT_EQ(dienst.backend.task_move(aufgabe, "l1", {"m"}), (Fundort{"alt", "l1"}));
  EXPECT_TRUE(dienst.http.log().empty());
  EXPECT_EQ(dienst.backend.task_move(aufgabe, "l2", {"m"}), (Fundort{"neu", "l2"}));
  EXPECT_THAT(kopie, StartsWith(R"({"body":{"content":"Notiz"},"extensions":[)"));
  EXPECT_THAT(kopie, HasSubstr(R"(],"importance":"high","status":"inProgress","title":"Alt"})"));
  EXPECT_THAT(kopie, EndsWith(R"({"displayName":"Anfangen","isChecked":true})"));
  EXPECT_THAT(
      dienst.anfragen(),
      ElementsAre(
          "GET /me/todo/lists/l1/tasks/alt", "GET /me/todo/lists/l1/tasks/alt/extensions/tamrek.neuanlage",
          "POST /me/todo/lists/l2/tasks", "GET /me/todo/lists/l1/tasks/alt/checklistItems",
          "GET /me/todo/lists/l2/tasks/neu/checklistItems", "POST /me/todo/lists/l2/tasks/neu/checklistItems",
          "GET /me/todo/lists/l1/tasks/alt/linkedResources", "DELETE /me/todo/lists/l1/tasks/alt"));
}

TEST(Kontakte, MovingRefusesToLoseAPhoto) {
  Skript dienst([&](const server::Request& anfrage) {
    if (anfrage.path.ends_with("/$batch"))
      return json(R"({"responses":[{"id":"0","status":200,"body":{"id":"k","displayName":"Eva"}},
                                   {"id":"1","status":403}]})");
    return json(R"({"id":"k"})");
  });
  EXPECT_THAT(dienst.backend.contact_move({.id = "k"}, "o", {"m"}).error().text(),
              StartsWith("Nicht unterstützt: Der Kontakt „Eva“ hat ein Bild"));
  EXPECT_THAT(dienst.anfragen(), ElementsAre(StartsWith("GET /me/contacts/k/photo"), "POST /$batch"));
}

}  // namespace
