#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "core/bilder.h"
#include "core/zeit.h"
#include "exchange.h"

namespace tamrek_ews {
namespace {

std::shared_ptr<const std::string> bytes(std::string text) {
  return std::make_shared<const std::string>(std::move(text));
}

Message holen(EwsBackend& postfach, const ItemId& id) {
  return std::get<Message>(OK(postfach.fetch({id})).at(0));
}

TEST(Nachrichten, PicturesInTheTextComeWithTheOpenedMessage) {
  Exchange ex;
  const std::string png = "\x89PNG\r\n\x1A\nRest";
  server::Item brief =
      server::letter({"b@x.example", "Bernd"}, {{"anna@firma.example", "Anna"}}, "Bilder", "", 1000);
  server::Content inhalt;
  inhalt.html =
      "<p>Zur cid:Frage</p><img src=\"cid:Logo%401\"><img src=CID:foto.png ><img src='cid:falsch@1'>"
      "<img src='cid:fehlt@1'><p style=\"background:url(&quot;cid:logo@1&quot;)\">";
  inhalt.files = {{"logo.png", "image/png", "<logo@1>", bytes(png), true},
                  {"foto.png", "application/octet-stream", "", bytes("GIF89a"), true},
                  {"falsch.jpg", "image/jpeg", "falsch@1", bytes("MZ kein Bild"), true},
                  {"Angebot.pdf", "application/pdf", "", bytes("%PDF"), false},
                  {"Weitergeleitet", "", "", bytes("Subject: Innen\r\n\r\nText"), false, true}};
  brief.content = std::make_shared<const server::Content>(inhalt);
  const ItemId id = ex.anna.deliver(brief);

  const auto postfach = ex.postfach();
  const Message offen = holen(*postfach, id);
  EXPECT_EQ(offen.body_html, "<p>Zur cid&#58;Frage</p><img src=\"data:image/png;base64," +
                                 base::base64_encode(png) +
                                 "\"><img src=data:image/gif;base64,R0lGODlh ><img "
                                 "src='cid&#58;falsch@1'><img src='cid&#58;fehlt@1'><p "
                                 "style=\"background:url(&quot;data:image/png;base64," +
                                 base::base64_encode(png) + "&quot;)\">");
  std::vector<std::string> namen;
  for (const Attachment& anhang : offen.attachments) namen.push_back(anhang.filename);
  std::ranges::sort(namen);
  EXPECT_EQ(namen, (std::vector<std::string>{"Angebot.pdf", "Weitergeleitet.eml", "falsch.jpg"}));
  for (const Attachment& anhang : offen.attachments) {
    const AnhangInhalt geholt = OK(postfach->attachment(id, anhang.id));
    if (anhang.filename == "Angebot.pdf") {
      EXPECT_EQ(geholt.bytes, "%PDF");
    }
    if (anhang.filename == "Weitergeleitet.eml") {
      EXPECT_EQ(geholt.content_type, "message/rfc822");
      EXPECT_NE(geholt.bytes.find("Subject: Innen"), std::string::npos);
    }
  }

  // A first sync does not download every signature's logo.
  std::vector<ItemId> viele(1, id);
  while (viele.size() < 6) viele.push_back(ex.anna.deliver("b@x.example", "Andere", "Text"));
  ex.http.clear_log();
  EXPECT_EQ(std::get<Message>(OK(postfach->fetch(viele)).at(0)).body_html, inhalt.html);
  EXPECT_EQ(ex.http.count("GetAttachment"), 0u);
}

// A mail that shows one large picture a thousand times must not fill the memory.
TEST(Nachrichten, APictureIsNotPutInAsOftenAsSomebodyLikes) {
  std::string html;
  for (int i = 0; i < 1000; ++i) html += "<img src='cid:x'>";
  EXPECT_LT(bilder_einsetzen(html, {{"x", std::string(1 << 20, 'A')}}).size(), 70u << 20);
}

TEST(Nachrichten, MarksStandOnTheServerAndComeBack) {
  Exchange ex;
  const ItemId id = ex.anna.deliver("b@x.example", "Hallo", "Text");
  const auto postfach = ex.postfach();
  for (const MutationResult& ergebnis : OK(postfach->apply(
           {MarkRead{id, true}, Flag{id, true}, MarkAnswered{id, tamrek_core::Antwort::weitergeleitet},
            SetCategories{id, {"Rot & Blau", "Grün"}}})))
    EXPECT_TRUE(ergebnis.ok) << ergebnis.text;
  Message m = holen(*postfach, id);
  EXPECT_TRUE(m.is_read && m.is_flagged);
  EXPECT_EQ(m.antwort, tamrek_core::Antwort::weitergeleitet);
  EXPECT_EQ(m.kategorien, (std::vector<std::string>{"Rot & Blau", "Grün"}));
  OK(postfach->apply({Flag{id, false}, SetCategories{id, {}}}));
  m = holen(*postfach, id);
  EXPECT_TRUE(!m.is_flagged && m.kategorien.empty());
}

TEST(Nachrichten, AnOlderServerMarksMailAsReadToo) {
  Exchange ex;
  const ItemId id = ex.anna.deliver("b@x.example", "Hallo", "Text");
  const auto postfach = ex.postfach();
  ex.http.fault({.kind = server::Fault::Kind::substitute,
                 .match = "UpdateItem",
                 .about = "Exchange2013",
                 .status = 500,
                 .body =
                     R"(<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/"><s:Body><s:Fault>)"
                     R"(<faultcode>a:ErrorInvalidServerVersion</faultcode><faultstring>x</faultstring>)"
                     R"(</s:Fault></s:Body></s:Envelope>)"});
  EXPECT_TRUE(OK(postfach->apply({MarkRead{id, true}})).at(0).ok);
  EXPECT_TRUE(holen(*postfach, id).is_read);
}

// The user's answer lies on the calendar entry, not on the request.
TEST(Nachrichten, AnInvitationShowsItsAppointmentAndTheAnswer) {
  Exchange ex;
  server::Mailbox& bernd = ex.site.add_mailbox("bernd@firma.example", "Bernd");
  const auto bei_bernd = EwsBackend::neu(
      HttpUebergang::neu(ex.http.url() + "/EWS/Exchange.asmx", "bernd@firma.example", "geheim"),
      "bernd@firma.example");
  CalendarEvent termin;
  termin.titel = "Planung";
  termin.beginn_ms = *zeit::zeit_aus_iso("2030-05-02T08:00:00Z");
  termin.ende_ms = termin.beginn_ms + 3'600'000;
  termin.ort = "Raum 1";
  termin.teilnehmer = {{"anna@firma.example", "Anna"}};
  termin.id = OK(bei_bernd->event_create(termin, {"m"}));

  const auto postfach = ex.postfach();
  const auto einladung = [&](size_t nummer) {
    const ChangeBatch seite = OK(postfach->sync(ex.ordner("inbox"), {}));
    return holen(*postfach, seite.changes.at(nummer).id);
  };
  const Message anfrage = einladung(0);
  ASSERT_TRUE(anfrage.anlass);
  EXPECT_EQ(*anfrage.anlass, Anlass(AnlassTermin{.start = termin.beginn_ms,
                                                 .ende = termin.ende_ms,
                                                 .ort = "Raum 1",
                                                 .einladung = Einladungsart::anfrage,
                                                 .zusage = Zusage::offen}));
  CalendarEvent verlegt = termin;
  verlegt.ort = "Raum 2";
  OK(bei_bernd->event_save(verlegt, termin));
  const Message neuer_ort = einladung(1);
  EXPECT_EQ(std::get<AnlassTermin>(*neuer_ort.anlass).einladung, Einladungsart::aktualisierung);

  OK(postfach->einladung_beantworten(neuer_ort.id, Einladungsantwort::vorlaeufig, "Mal sehen", true));
  EXPECT_EQ(std::get<AnlassTermin>(*einladung(0).anlass).zusage, Zusage::vorbehalt);
  EXPECT_EQ(bernd.count("inbox"), 1u);

  CalendarEvent messe = termin;
  messe.titel = "Messe";
  messe.ganztaegig = true;
  messe.beginn_ms = *zeit::zeit_aus_iso("2030-05-02T00:00:00Z");
  messe.ende_ms = messe.beginn_ms + 2 * zeit::tag_ms;
  OK(bei_bernd->event_create(messe, {"n"}));
  const ChangeBatch posteingang = OK(postfach->sync(ex.ordner("inbox"), {}));
  const Message zwei_tage = holen(*postfach, posteingang.changes.back().id);
  EXPECT_EQ(std::get<AnlassTermin>(*zwei_tage.anlass).start, messe.beginn_ms) << zwei_tage.subject;
  EXPECT_EQ(std::get<AnlassTermin>(*zwei_tage.anlass).ende, messe.ende_ms);

  const ItemId brief = ex.anna.deliver("b@x.example", "Keine Einladung", "Text");
  EXPECT_EQ(postfach->einladung_beantworten(brief, Einladungsantwort::zusagen, {}, true).error().text(),
            "Diese Nachricht ist keine beantwortbare Besprechungsanfrage.");
}

TEST(Nachrichten, AnothersMailboxOnlyWithFullAccess) {
  Exchange ex;
  ex.site.add_mailbox("buero@firma.example", "Büro").deliver("b@x.example", "Fürs Büro", "Text");
  EXPECT_EQ(
      ex.postfach("buero@firma.example")->folders().error(),
      Error::server(403,
                    "Ordner lesen: Der Server verweigert den Zugriff auf buero@firma.example. Fehlt der "
                    "Vollzugriff?"));
  EXPECT_EQ(ex.postfach("niemand@firma.example")->folders().error(),
            Error::server(404, "Ordner lesen: Unter niemand@firma.example kennt der Server kein Postfach."));
  ex.site.grant("anna@firma.example", "buero@firma.example");
  const auto ordner = OK(ex.postfach("buero@firma.example")->folders());
  EXPECT_EQ(ordner.at(0).role, FolderRole::inbox);
  EXPECT_EQ(ordner.at(0).total, 1u);
}

TEST(Nachrichten, TheTreeOfFoldersHasParentsFirst) {
  Exchange ex;
  {
    const auto guard = ex.site.lock();
    const server::Id kunden = ex.anna.create_folder("Kunden");
    ex.anna.add_folder("Archiv", kunden, "IPF.Note");  // not the archive: it is below another folder
    ex.anna.create_folder("ARCHIVE");
    ex.anna.add_folder("Verborgen", ex.anna.folder("msgfolderroot")->id, "IPF.Note").hidden = true;
    ex.anna.add_folder("Suche", ex.anna.folder("msgfolderroot")->id, "IPF.Note").search = true;
    for (int i = 0; i < 600; ++i) ex.anna.create_folder("Nr. " + std::to_string(i));
    ex.anna.add_folder("Alte Kontakte", ex.anna.folder("deleteditems")->id, "IPF.Contact");
    ex.anna.create_folder("Firmen", "contacts", "IPF.Contact");
  }
  const auto postfach = ex.postfach();
  std::set<FolderId> bisher;
  std::string archive;
  for (const Folder& ordner : OK(postfach->folders())) {
    EXPECT_TRUE(!ordner.parent || bisher.contains(*ordner.parent)) << ordner.name;
    EXPECT_TRUE(bisher.insert(ordner.id).second);
    EXPECT_TRUE(ordner.name != "Verborgen" && ordner.name != "Suche" && ordner.name != "Firmen");
    if (ordner.role == FolderRole::archive) archive += ordner.name;
  }
  EXPECT_GT(bisher.size(), 600u);
  EXPECT_EQ(archive, "ARCHIVE");
  const auto kontakte = OK(postfach->collections(Sammlung::kontakte));
  ASSERT_EQ(kontakte.size(), 2u);
  EXPECT_TRUE(kontakte[0].standard);
  EXPECT_EQ(kontakte[1].name, "Firmen");
}

TEST(Ordner, AListOfTasksThatOthersHaveARightToIsShared) {
  Exchange ex;
  {
    const auto guard = ex.site.lock();
    ex.anna.add_folder("Umzug", ex.anna.folder("tasks")->id, "IPF.Task").shared = true;
  }
  const auto listen = OK(ex.postfach()->collections(Sammlung::aufgaben));
  ASSERT_EQ(listen.size(), 2u);
  EXPECT_FALSE(listen[0].geteilt);
  EXPECT_TRUE(listen[1].geteilt);
}

}  // namespace
}  // namespace tamrek_ews
