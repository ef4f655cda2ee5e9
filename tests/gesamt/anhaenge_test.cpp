// Attachments of received mail: forwarded, opened, saved and dragged, against the simulated servers.
#include <fstream>

#include "base/bytes.h"
#include "base/datei.h"
#include "gesamt/gesamt.h"
#include "server/mime.h"

using base::Json;
using server::Fault;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testing::StartsWith;
namespace fs = std::filesystem;

namespace {

struct Anhaenge : Gesamt {
  Anhaenge() {
    fs::create_directories(temporaer);
    fs::create_directories(ordner);
    starten();
  }

  void starten() {
    setenv("TMPDIR", temporaer.c_str(), 1);
    Gesamt::starten();
    unsetenv("TMPDIR");
  }
  void mit_exchange() {
    ASSERT_TRUE(exchange());
    rufen("sync_now");
  }
  void mit_microsoft() {
    identitaet->sign_in_as(anna);
    ASSERT_TRUE(microsoft());
    rufen("sync_now");
  }

  // A mail with these files, as name and content.
  void zustellen(const std::vector<std::pair<std::string, std::string>>& dateien) {
    const auto sperre = site.lock();
    server::Item mail = server::letter({"bernd@kunde.example", "Bernd"}, {{anna, ""}}, "Plan", "Anbei.", 1);
    box.set_content(mail, [&](server::Content& inhalt) {
      for (const auto& [name, daten] : dateien)
        inhalt.files.push_back({.name = name,
                                .type = "application/pdf",
                                .content_id = "",
                                .data = std::make_shared<const std::string>(daten)});
    });
    box.deliver(std::move(mail));
  }
  std::string nachricht() { return programm->rufen("messages").at(0)["id"].text_or(); }

  Json stand(const Json& uebernahme) {
    Json stand;
    bald([&] {
      stand = programm->rufen("weiterleitung_stand", Json::object({{"marke", uebernahme["marke"]}}));
      return stand["laeuft"] == Json(false);
    });
    return stand;
  }
  Programm::Antwort senden(const Json& uebernahme) {
    return programm->versuchen("senden", Json::object({{"an", Json::list({"cora@kunde.example"})},
                                                       {"betreff", "WG: Plan"},
                                                       {"html", "<p>Siehe unten</p>"},
                                                       {"uebernahme", uebernahme["marke"]}}));
  }
  std::vector<std::string> gesendete_dateien() {
    std::vector<std::string> dateien;
    for (const server::SentMail& mail : site.sent()) {
      const auto gelesen = server::read_mime(mail.mime);
      if (!gelesen) return {gelesen.error()};
      for (const server::File& datei : box.content(*gelesen)->files)
        dateien.push_back(datei.name + " " + base::fnv1a_hex(*datei.data));
    }
    return dateien;
  }

  const fs::path temporaer = daten / "tmp", ordner = daten / "ordner";
};

TEST_F(Anhaenge, OfARemovedMailboxOnlyWhatWasWrittenSinceStaysOnDisk) {
  zustellen({{"Gehalt.pdf", "eins"}, {"Plan.odt", "zwei"}});
  mit_exchange();
  const Json mail = programm->rufen("message", Json::object({{"id", nachricht()}}));
  const auto bereit = [&](size_t i) {
    return fs::path(
        programm
            ->rufen("anhang_bereitstellen", Json::object({{"id", mail["id"]},
                                                          {"anhang", mail["anhaenge"].at(i)["id"]},
                                                          {"name", mail["anhaenge"].at(i)["name"]}}))
            .text_or());
  };
  const fs::path dateien[] = {bereit(0), bereit(1)};
  ASSERT_TRUE(fs::exists(dateien[0]));
  // Saved beside it an hour ago; since then the attachment was opened once more.
  const fs::path eigene = dateien[1].parent_path() / "Plan mit Notizen.odt";
  std::ofstream(eigene) << "zwei, mit meinen Notizen";
  const auto jetzt = fs::file_time_type::clock::now();
  for (const fs::path& datei : {dateien[1], dateien[1].parent_path() / ".postfach"})
    fs::last_write_time(datei, jetzt - std::chrono::hours(2));
  fs::last_write_time(eigene, jetzt - std::chrono::hours(1));
  EXPECT_EQ(bereit(1), dateien[1]);
  programm->rufen("konto_entfernen", Json::object({{"adresse", anna}}));
  EXPECT_TRUE(bald([&] { return !fs::exists(dateien[0].parent_path()); }));
  EXPECT_TRUE(fs::exists(eigene));
}

TEST_F(Anhaenge, WhatWasWrittenIntoAnOpenedAttachmentOutlivesTheNextClickOnIt) {
  zustellen({{"Vertrag.odt", "vom Absender"}});
  mit_exchange();
  const Json mail = programm->rufen("message", Json::object({{"id", nachricht()}}));
  const Json wahl =
      Json::object({{"id", mail["id"]}, {"anhang", mail["anhaenge"].at(0)["id"]}, {"name", "Vertrag.odt"}});
  const auto bereit = [&] { return fs::path(programm->rufen("anhang_bereitstellen", wahl).text_or()); };
  // Pressing the button begins it, and the click that follows.
  std::vector<std::future<Programm::Antwort>> zugleich;
  for (int i = 0; i < 8; ++i) zugleich.push_back(programm->beginnen("anhang_bereitstellen", wahl));
  const fs::path erste = bereit();
  for (auto& jeder : zugleich) EXPECT_EQ(jeder.get(), Json(erste.string()));
  std::ofstream(erste) << "mit einer Stunde Arbeit";
  fs::last_write_time(erste, fs::file_time_type::clock::now() + std::chrono::seconds(2));

  const fs::path zweite = bereit();
  EXPECT_EQ(base::datei_lesen(erste), "mit einer Stunde Arbeit");
  EXPECT_EQ(zweite.filename(), "Vertrag (2).odt");
  EXPECT_EQ(base::datei_lesen(zweite), "vom Absender");
  EXPECT_EQ(bereit(), zweite);
  programm->rufen("konto_entfernen", Json::object({{"adresse", anna}}));
  EXPECT_EQ(base::datei_lesen(erste), "mit einer Stunde Arbeit");
}

TEST_F(Anhaenge, AMessageIsForwardedWithEverythingOrNotAtAll) {
  zustellen({{"Plan.pdf", "eins"}, {"Übersicht.pdf", std::string(5'000'000, 'x')}, {"Preise.pdf", "drei"}});
  graph.fault({.kind = Fault::Kind::substitute,
               .match = "$batch",
               .status = 200,
               .body = R"({"responses":[{"id":"0","status":200,"body":{"subject":"Plan","hasAttachments":true,
                   "receivedDateTime":"2024-05-01T08:00:00Z","isRead":true,"body":{},"id":")" +
                       box.text(box.items("inbox").front()) + R"("}}]})",
               .skip = 1});  // after the folders
  mit_microsoft();
  const auto zustaende = [](const Json& stand) {
    std::vector<std::string> alle;
    for (size_t i = 0; i < stand["anhaenge"].size(); ++i)
      alle.push_back(stand["anhaenge"].at(i)["zustand"].text_or());
    return alle;
  };

  // The list came without attachments, the server is slow to tell them, and one of them fails.
  graph.fault({.kind = Fault::Kind::delay, .match = "$batch", .duration = std::chrono::seconds(8)});
  graph.fault({.kind = Fault::Kind::cut, .match = "/attachments/{id}", .skip = 1});
  const Json uebernahme = programm->rufen("weiterleitung_vorbereiten", Json::object({{"id", nachricht()}}));
  EXPECT_THAT(uebernahme["klage"].text_or(), StartsWith("Diese Nachricht trägt Anhänge"));
  EXPECT_THAT(senden(uebernahme).error().text_or(), HasSubstr("einen Moment"));
  EXPECT_THAT(zustaende(stand(uebernahme)), ElementsAre("bereit", "fehler", "bereit"));
  EXPECT_THAT(senden(uebernahme).error().text_or(), HasSubstr("„Übersicht.pdf“ liess sich nicht holen"));

  programm->rufen("weiterleitung_erneut", Json::object({{"marke", uebernahme["marke"]}}));
  EXPECT_EQ(stand(uebernahme)["sendbar"], Json(true));
  EXPECT_THAT(site.sent(), IsEmpty());

  // From here on the message must survive anything.
  graph.fault({.match = "/send", .times = -1});
  ASSERT_TRUE(senden(uebernahme));
  EXPECT_THAT(senden(uebernahme).error()["text"].text_or(), HasSubstr("liegen keine übernommenen Anhänge"));
  programm->abbrechen();
  graph.clear_faults();
  starten();
  programm->rufen("sync_now");
  EXPECT_TRUE(bald([&] { return !site.sent().empty(); }));
  EXPECT_THAT(gesendete_dateien(),
              ElementsAre("Plan.pdf " + base::fnv1a_hex("eins"),
                          "Übersicht.pdf " + base::fnv1a_hex(std::string(5'000'000, 'x')),
                          "Preise.pdf " + base::fnv1a_hex("drei")));
}

TEST_F(Anhaenge, AttachedFilesGoOutAsTheyWereAttachedAndNeverWithoutOne) {
  mit_exchange();
  const fs::path original = ordner / "Plan.pdf";
  ASSERT_TRUE(base::datei_ersetzen(original, "erste Fassung"));
  const Json von_platte = rufen("anlage_von_platte", {{"pfad", original.string()}});
  ASSERT_TRUE(base::datei_ersetzen(original, "zweite Fassung"));
  const Json marke = rufen("anlage_anfuegen", {{"marke", ""}, {"daten", base::base64_encode("abge")}});
  rufen("anlage_anfuegen", {{"marke", marke}, {"daten", base::base64_encode("legt")}});
  const Json abgelegt =
      Json::object({{"marke", marke}, {"name", "Bild.png"}, {"art", "image/png"}, {"groesse", 8}});
  programm.reset();
  starten();  // the text is continued another day
  rufen("sync_now");

  Json sendung = Json::object({{"an", Json::list({"cora@kunde.example"})},
                               {"betreff", "Plan"},
                               {"html", "<p>Anbei</p>"},
                               {"anlagen", Json::list({von_platte, abgelegt})}});
  EXPECT_TRUE(programm->versuchen("senden", sendung));
  EXPECT_TRUE(bald([&] { return !site.sent().empty(); }));
  EXPECT_THAT(gesendete_dateien(), ElementsAre("Plan.pdf " + base::fnv1a_hex("erste Fassung"),
                                               "Bild.png " + base::fnv1a_hex("abgelegt")));

  // They belonged to that message. Another one does not go out without them.
  EXPECT_THAT(programm->versuchen("senden", sendung).error().text_or(), HasSubstr("Plan.pdf"));
  // A letter goes out once, also when its window was lost before it heard so and the program ended.
  sendung.set("anlagen", Json::list({}));
  sendung.set("kennung", "fenster-1");
  auto zugleich = programm->beginnen("senden", sendung);
  EXPECT_NE(programm->versuchen("senden", sendung).has_value(), zugleich.get().has_value());
  EXPECT_TRUE(bald([&] { return site.sent().size() == 2; }));
  programm->abbrechen();
  starten();
  EXPECT_THAT(programm->versuchen("senden", sendung).error().text_or(), HasSubstr("schon im Postausgang"));
  EXPECT_THAT(klage("anlage_anfuegen", {{"marke", "../../ordner"}, {"daten", "AAAA"}}),
              HasSubstr("bezeichnet keinen Anhang"));
  EXPECT_TRUE(bald([&] { return site.sent().size() == 2; }));
}

// A page reads and writes the text of a letter with each pause, so it doesn't have the photographs in it.
TEST_F(Anhaenge, PhotographsInAQuotationGoOutAsTheyCame) {
  const auto foto = [](char inhalt) { return "\xFF\xD8\xFF" + std::string(2'000'000, inhalt); };
  {
    const auto sperre = site.lock();
    server::Item mail = server::letter({"bernd@kunde.example", "Bernd"}, {{anna, ""}}, "Fotos", "", 1);
    box.set_content(mail, [&](server::Content& inhalt) {
      for (const char c : {'a', 'b'})
        inhalt.html += "<img width=9 src=\"data:image/jpeg;base64," + base::base64_encode(foto(c)) + "\">";
      inhalt.html += "<img src=\"/briefbild/0123456789abcdef/9\">";  // a stranger's try
    });
    box.deliver(std::move(mail));
  }
  mit_exchange();
  const Json wo = Json::object({{"id", nachricht()}, {"konto", anna}});
  const auto ohne_bilder = [](const Json& html) {
    return html.text_or().size() < 400 && html.text_or().contains("src=\"/briefbild/");
  };
  const Json zitat = programm->rufen("nachricht_zitieren", wo)["html"];
  EXPECT_TRUE(ohne_bilder(zitat)) << zitat.text_or().substr(0, 400);
  EXPECT_FALSE(zitat.text_or().contains("0123456789abcdef"));

  // Nothing of it needs the message any more, nor this run of the program.
  programm->rufen("loeschen", wo);
  programm->abbrechen();
  starten();
  const auto brief = [&](const Json& html, const Json& ersetzt) {
    return Json::object({{"an", Json::list({"cora@kunde.example"})},
                         {"betreff", "AW: Fotos"},
                         {"html", html},
                         {"konto", anna},
                         {"ersetzt", ersetzt}});
  };
  programm->rufen("entwurf_speichern", brief(zitat, {}));
  ASSERT_TRUE(bald([&] { return box.count("drafts") == 1 && rufen("postausgang").size() == 0; }));
  EXPECT_THAT(programm->versuchen("senden", brief(zitat, {})).error().text_or(),
              HasSubstr("Bild im Text ist nicht mehr da"))
      << "they went with the draft";

  rufen("sync_now");
  Json entwurf;
  const Json alle = rufen("folders", {{"konto", anna}});
  for (size_t i = 0; i < alle.size(); ++i)
    if (alle.at(i)["role"] == Json("drafts"))
      entwurf = rufen("messages", {{"konto", anna}, {"folder", alle.at(i)["id"]}}).at(0)["id"];
  const Json offen = rufen("entwurf_oeffnen", {{"id", entwurf}, {"konto", anna}});
  EXPECT_TRUE(ohne_bilder(offen["nachricht"]["html"]));
  programm->rufen("senden",
                  brief(offen["nachricht"]["html"],
                        Json::object({{"konto", anna}, {"id", entwurf}, {"fassung", offen["fassung"]}})));
  ASSERT_TRUE(bald([&] { return !site.sent().empty(); }));
  EXPECT_THAT(gesendete_dateien(), ElementsAre(EndsWith(" " + base::fnv1a_hex(foto('a'))),
                                               EndsWith(" " + base::fnv1a_hex(foto('b')))));
}

TEST_F(Anhaenge, NamesFromStrangersDecideNothing) {
  zustellen({{"../../..\\Rechnung\u202Efdp.pdf", "neu"},
             {"Post.desktop", "[Desktop Entry]"},
             {"Rechnung", std::string("MZ\x90\0\3\0\0\0\4\0\0\0\xff\xff", 14)}});
  mit_exchange();
  const std::string id = nachricht();
  const Json liste = programm->rufen("message", Json::object({{"id", id}}))["anhaenge"];
  const auto rufen = [&](const std::string& befehl, size_t nummer, std::vector<Json::Member> dazu = {}) {
    Json argumente = Json::object({{"id", id},
                                   {"anhang", liste.at(nummer)["id"]},
                                   {"name", liste.at(nummer)["name"]},
                                   {"ordner", ordner.string()},
                                   {"ueberschreiben", false}});
    for (auto& [name, wert] : dazu) argumente.set(name, wert);
    return programm->versuchen(befehl, argumente);
  };
  const std::string name = "_.._.._Rechnungfdp.pdf";

  // Opened: in a folder that nobody else can read.
  ASSERT_TRUE(rufen("anhang_oeffnen", 0));
  const fs::path offen = programm->ereignisse().back()["ziel"].text_or();
  EXPECT_EQ(offen.filename(), name);
  const fs::path ablage = offen.parent_path().parent_path();
  EXPECT_EQ(ablage.parent_path().parent_path(), daten);
  EXPECT_TRUE(fs::is_empty(temporaer)) << "others could have taken the name there";
  EXPECT_EQ(base::datei_lesen(offen), "neu");
  EXPECT_EQ(fs::status(ablage).permissions(), fs::perms(0700));
  EXPECT_THAT(rufen("anhang_oeffnen", 2).error().text_or(),
              HasSubstr("„Rechnung“ ist eine ausführbare Datei"));
  ews.clear_log();
  EXPECT_THAT(rufen("anhang_oeffnen", 1).error().text_or(), HasSubstr("ausführbare Datei (desktop)"));
  EXPECT_EQ(ews.count("GetAttachment"), 0);

  // Dragged: that file, but no other one.
  EXPECT_EQ(rufen("anhang_bereitstellen", 0), Json(offen.string()));
  EXPECT_TRUE(programm->versuchen("anhang_ziehen", Json::object({{"pfad", offen.string()}})));
  EXPECT_EQ(programm->ereignisse().back()["art"], Json("gezogen"));
  fs::create_symlink("/etc/passwd", offen.parent_path() / "verweis");
  for (const fs::path& fremd :
       {fs::path("/etc/passwd"), offen.parent_path() / "verweis", offen.parent_path()})
    EXPECT_FALSE(programm->versuchen("anhang_ziehen", Json::object({{"pfad", fremd.string()}})));

  // Saved: alone, with the rights of any file. So it is where it was dragged to.
  std::ofstream(ordner / "andere") << "x";
  const fs::path ziel = ordner / name;
  EXPECT_EQ(rufen("anhang_ablegen", 0), Json(ziel.string()));
  for (const fs::path& datei : {ziel, offen})
    EXPECT_EQ(fs::status(datei).permissions(), fs::status(ordner / "andere").permissions());
  EXPECT_EQ(std::distance(fs::directory_iterator(ordner), {}), 2);

  // The old file stays until the user agrees, and no link leads outside.
  std::ofstream(ziel) << "alt";
  fs::permissions(ziel, fs::perms(0664));
  EXPECT_EQ(rufen("anhang_ablegen", 0).error()["grund"], Json("schon_da"));
  EXPECT_EQ(base::datei_lesen(ziel), "alt");
  EXPECT_EQ(rufen("anhang_ablegen", 0, {{"ueberschreiben", true}}), Json(ziel.string()));
  EXPECT_EQ(base::datei_lesen(ziel), "neu");
  EXPECT_EQ(fs::status(ziel).permissions(), fs::perms(0664));  // colleagues can still work with it
  fs::permissions(ziel, fs::perms(0444));
  EXPECT_THAT(rufen("anhang_ablegen", 0, {{"ueberschreiben", true}}).error().text_or(),
              HasSubstr("schreibgeschützt"));
  fs::create_symlink(daten / "draussen", ordner / "neu.pdf");
  EXPECT_THAT(
      rufen("anhang_ablegen", 0, {{"wunschname", "neu.pdf"}, {"ueberschreiben", true}}).error().text_or(),
      HasSubstr("zeigt aus"));
  EXPECT_FALSE(fs::exists(daten / "draussen"));
  fs::create_directory(ordner / "Rechnungen");
  EXPECT_THAT(rufen("anhang_ablegen", 0, {{"wunschname", "Rechnungen"}}).error().text_or(),
              HasSubstr("schon als Ordner"));
  EXPECT_THAT(rufen("anhang_ablegen", 0, {{"wunschname", "x.exe ."}}).error().text_or(),
              HasSubstr("traegt die Endung exe"));
}

}  // namespace
