// The tools as the assistant and others call them, with a mailbox on a simulated Exchange server behind them.
#include <fstream>
#include <set>

#include "app/abgleich.h"
#include "app/dto/assistent.h"
#include "app/dto/sendung.h"
#include "app/jsonschema.h"
#include "app/leser/ki.h"
#include "app/leser/senden.h"
#include "core/texte.h"
#include "core/zeitzone.h"
#include "shell/abgleich/postausgang.h"
#include "shell/werkzeuge/einlass.h"
#include "shell/werkzeuge/rueckfragen.h"
#include "store/kennungen.h"
#include "store/termine.h"
#include "werkzeuge/pruefstand.h"

namespace tamrek::werkzeuge {
namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

TEST(Werkzeugkatalog, DescribesEachToolForAModel) {
  std::set<std::string_view> namen;
  for (const Werkzeug& jedes : katalog()) {
    EXPECT_TRUE(namen.insert(jedes.name).second) << jedes.name;
    const auto schema = Json::parse(jedes.schema());
    ASSERT_TRUE(schema) << jedes.name;
    EXPECT_TRUE(tamrek_app::jsonschema::pruefen(*schema)) << jedes.name;
  }
  EXPECT_EQ(finden("mail.aktionsstand")->schema(),
            R"({"type":"object","properties":{"marke":{"type":"string"}},"required":["marke"]})");
  EXPECT_EQ(finden("quarantaene.spam")->schema(),
            R"({"type":"object","properties":{"id":{"type":"integer","minimum":1},)"
            R"("verbindung":{"type":"integer"}},"required":["id","verbindung"]})");
  EXPECT_EQ(finden("notizen.suchen")->schema(),
            R"({"type":"object","properties":{"konto":{"type":"string","description":)"
            R"("Optionales Postfach; ohne Auswahl das Hauptpostfach"},"frage":{"type":"string"},)"
            R"("grenze":{"type":"integer","default":20}}})");
}

TEST(Werkzeugkatalog, GivesNobodyMoreThanTheirRights) {
  const Rufer notizen{Ruferart::plugin, "merker", {Recht::notizen_lesen, Recht::notizen_lesen}};
  std::vector<std::string_view> namen;
  for (const Werkzeug* jedes : erreichbar(notizen)) namen.push_back(jedes->name);
  EXPECT_THAT(namen, Each(StartsWith("notizen.")));
  EXPECT_THAT(namen, Contains("notizen.lesen").Times(1));
  EXPECT_THAT(namen, Not(Contains("notizen.speichern")));
  const auto klage = [](const Rufer& rufer, std::string_view name) {
    const auto zugang = einlassen(
        rufer, name, Json::object({{"kennung", "x"}, {"pfad", "x"}, {"titel", "x"}, {"text", "x"}}));
    return zugang ? "" : zugang.error().text();
  };
  EXPECT_EQ(klage(notizen, "notizen.lesen"), "");
  EXPECT_THAT(klage(notizen, "notizen.speichern"), HasSubstr("„notizen-schreiben\""));
  EXPECT_THAT(klage(notizen, "Notizen.lesen"), HasSubstr("gibt es in dieser Fassung"));
  EXPECT_EQ(klage(Rufer::am_fenster("main"), "dateien.lesen"), "");
  // Files and held mail are not for agents, whatever somebody wrote into their settings.
  const Rufer agent{Ruferart::agent, "", {Recht::dateien_lesen, Recht::quarantaene_lesen}};
  EXPECT_THAT(klage(agent, "dateien.lesen"), HasSubstr("nicht über MCP"));
  EXPECT_THAT(erreichbar(agent), ElementsAre());
}

// What the user allowed an agent once for all is less than the tool can do.
TEST(Werkzeugkatalog, AsksForWhatWasNotAllowedWithTheRest) {
  const Rufer agent{Ruferart::agent, "", {Recht::mail_schreiben}, {"mail.markieren", "mail.senden"}};
  const auto fragt = [&](const char* name, const char* argumente) {
    return einlassen(agent, name, Json::parse(argumente).value()).value().fragt;
  };
  EXPECT_FALSE(fragt("mail.markieren", R"({"kennung":"m1","markiert":true})"));
  EXPECT_TRUE(fragt("mail.markieren", R"({"kennung":"m1","markiert":true,"gelesen":null})"));
  EXPECT_TRUE(fragt("mail.senden", R"({"an":["a@b.example"],"betreff":"x","text":"y"})"));
}

TEST(Werkzeugkatalog, AsksAboutNoCallThatCannotWork) {
  const Rufer agent{Ruferart::agent, "", {Recht::mail_schreiben, Recht::notizen_schreiben}};
  const struct {
    const char *name, *argumente, *klage;
  } faelle[] = {
      {"notizen.speichern", R"({"title":"Kran","text":"x"})", "„titel\" fehlt"},
      {"notizen.speichern", R"({"titel":7,"text":"x"})", "„titel\" hat die falsche Form"},
      {"mail.senden", R"({"to":["a@b.example"],"betreff":"x","text":"y"})", "„an\" fehlt"},
      {"mail.markieren", R"({"kennung":"m1","markiert":"ja"})", "„markiert\" hat die falsche Form"},
  };
  for (const auto& [name, argumente, klage] : faelle) {
    const auto zugang = einlassen(agent, name, Json::parse(argumente).value());
    ASSERT_FALSE(zugang) << name << argumente;
    EXPECT_THAT(zugang.error().text(), HasSubstr(klage));
  }
}

TEST(Rueckfragen, AreAnsweredOnceAndByWhoWasAsked) {
  std::chrono::steady_clock::time_point jetzt;
  int gemeldet = 0;
  Rueckfragen fragen([&] { ++gemeldet; }, [&] { return jetzt; });
  const auto stellen = [&](Ruferart art, std::function<bool(bool)> beantwortet = {}) {
    return fragen.stellen({.rufer = {art}, .werkzeug = "mail.senden", .beantwortet = std::move(beantwortet)},
                          2);
  };
  const std::string erste = stellen(Ruferart::plugin).value(), zweite = stellen(Ruferart::plugin).value();
  EXPECT_NE(erste, zweite);
  EXPECT_FALSE(stellen(Ruferart::plugin)) << "two are enough";
  int abgesagt = 0;
  const std::string fremde = stellen(Ruferart::agent, [&](bool ja) { return abgesagt += !ja; }).value();
  EXPECT_FALSE(fragen.herausnehmen(Ruferart::plugin, fremde));
  EXPECT_TRUE(fragen.herausnehmen(Ruferart::plugin, erste));
  EXPECT_FALSE(fragen.herausnehmen(Ruferart::plugin, erste));

  jetzt += std::chrono::minutes(5);
  EXPECT_TRUE(stellen(Ruferart::plugin)) << "the old one no longer counts";
  EXPECT_FALSE(fragen.herausnehmen(Ruferart::plugin, zweite));
  EXPECT_EQ(fragen.offene(Ruferart::agent).size(), 1u) << "its caller still waits";
  fragen.zurueckziehen(Ruferart::agent);
  EXPECT_EQ(abgesagt, 1);
  EXPECT_EQ(gemeldet, 6) << "four came, two went";
  EXPECT_EQ(fragen.offene(Ruferart::agent).size(), 0u);

  fragen.ablehnen(Ruferart::agent);
  EXPECT_THAT(stellen(Ruferart::agent).error().text(), HasSubstr("nicht gefragt werden"));
  jetzt += std::chrono::minutes(5);
  EXPECT_TRUE(stellen(Ruferart::agent));
}

TEST(Werkzeugkatalog, AsksWithWhatWillHappen) {
  const auto frage = [](std::string_view name, std::initializer_list<Json::Member> argumente) {
    return frage_text(*finden(name), Json::object(argumente));
  };
  EXPECT_EQ(frage("mail.senden", {{"an", Json::list({"a@x.example", "b@x.example"})},
                                  {"betreff", "Angebot"},
                                  {"konto", "anna@firma.example"}}),
            "Eine Nachricht aus dem Postfach anna@firma.example an a@x.example, b@x.example senden — Betreff "
            "„Angebot“. Sie verlässt damit das Haus.");
  EXPECT_EQ(frage("kalender.anlegen", {{"titel", "Treffen"}, {"teilnehmer", "a@x.example"}}),
            "Den Termin „Treffen“ anlegen und a@x.example einladen. Die Einladung geht hinaus.");
  EXPECT_EQ(frage("kalender.anlegen", {{"titel", "[{ort}]"}, {"teilnehmer", Json::list()}}),
            "Den Termin „[{ort}]“ anlegen.");
  EXPECT_EQ(frage("mail.verschieben", {{"kennung", "m1"},
                                       {"ordner", "o1"},
                                       {"_vemraEintrag", "Angebot (bernd@kunde.example)"},
                                       {"_vemraOrdner", "Ablage"}}),
            "Die Nachricht „Angebot (bernd@kunde.example)“ in den Ordner „Ablage“ verschieben.");
}

TEST_F(Werkzeuge, FindReadAndFileMail) {
  mit_hintergrund();
  box.deliver("bernd@kunde.example", "Angebot Portalkran", "Die Lieferzeit ist zu lang.");
  abgleichen();
  const Json treffer = rufen("mail.suchen", {{"frage", "Lieferzeit"}});
  ASSERT_EQ(treffer["gesamt"], Json(1));
  const Json kennung = treffer["treffer"].at(0)["kennung"];
  const Json satz = rufen("mail.suchen", {{"frage", "Mail von Bernd wegen der Lieferzeit"}});
  EXPECT_EQ(satz["treffer"].at(0)["kennung"], kennung);
  EXPECT_THAT(satz["hinweis"].text_or(), HasSubstr("Keine Nachricht enthält alle"));
  const Json mail = rufen("mail.lesen", {{"kennung", kennung}});
  EXPECT_EQ(mail["konto"], Json(postfach::anna));
  EXPECT_EQ(mail["body"].at(0), Json("Die Lieferzeit ist zu lang."));
  EXPECT_EQ(klage("mail.lesen", {{"kennung", "fehlt"}}),
            "Diese Nachricht gibt es im gewählten Postfach nicht: fehlt");

  EXPECT_EQ(rufen("mail.markieren", {{"kennung", kennung}, {"gelesen", true}, {"markiert", false}}).write(),
            R"({"gesetzt":["gelesen","nicht markiert"]})");
  EXPECT_THAT(klage("mail.markieren", {{"kennung", kennung}, {"gelesen", "true"}}), HasSubstr("Weder"));
  const uint64_t vorher = state.sync_stand->load();
  const std::string archiv = rufen("mail.ordner_anlegen", {{"name", "Archiv"}})["ordner"]["id"].text_or();
  const Json gefunden = rufen("mail.ordner", {{"name", "arch"}})["ordner"];
  ASSERT_EQ(gefunden.size(), 1u);
  EXPECT_EQ(gefunden.at(0)["kennung"], Json(archiv));
  const Json auftrag = rufen("mail.verschieben", {{"kennung", kennung}, {"ordner", archiv}});
  EXPECT_GT(state.sync_stand->load(), vorher);
  EXPECT_TRUE(bald([&] {
    return rufen("mail.aktionsstand", {{"marke", auftrag["marke"]}})["fertig"] == Json(true);
  }));
  EXPECT_EQ(box.items(archiv).size(), 1u);
}

TEST_F(Werkzeuge, ReportNoSuccessForWhatIsNotThere) {
  for (const auto& [name, mehr] : std::initializer_list<std::pair<const char*, Json::Member>>{
           {"mail.markieren", {"markiert", true}},
           {"mail.kategorien", {"kategorien", Json::list({"Wichtig"})}},
           {"mail.entfernen", {"konto", nullptr}},
           {"mail.verschieben", {"ordner", "fehlt"}}})
    EXPECT_THAT(klage(name, {{"kennung", "fehlt"}, mehr}), HasSubstr("Diese Nachricht gibt es")) << name;
  box.deliver("bernd@kunde.example", "Angebot", "Zu teuer.");
  abgleichen();
  const Json kennung = rufen("mail.liste")["nachrichten"].at(0)["kennung"];
  EXPECT_THAT(klage("mail.verschieben", {{"kennung", kennung}, {"ordner", "fehlt"}}),
              HasSubstr("Diesen Ordner gibt es"));
  EXPECT_EQ(rufen("mail.liste")["nachrichten"].size(), 1u);

  // To the server a note is a message, too. Whoever may write notes must not write over mail.
  EXPECT_THAT(klage("notizen.speichern",
                    {{"konto", postfach::anna}, {"kennung", kennung}, {"titel", "x"}, {"text", "y"}}),
              HasSubstr("Diesen Eintrag gibt es"));
  EXPECT_EQ(box.item(kennung.text_or())->subject, "Angebot");
}

TEST_F(Werkzeuge, SendMailOnce) {
  mit_hintergrund();
  const std::initializer_list<Json::Member> brief = {
      {"an", " bernd@kunde.example, "}, {"betreff", "Gruß"}, {"text", "Hallo <Bernd>\n\nbis morgen"}};
  EXPECT_THAT(klage("mail.senden", {{"an", " , "}, {"betreff", "x"}, {"text", "y"}}),
              HasSubstr("Ohne Empfänger geht das nicht."));
  EXPECT_EQ(klage("mail.senden", {{"an", "a@b.example"}, {"text", "y"}}),
            "Das Feld „betreff\" fehlt oder ist leer.");
  const auto nein = [] { return std::expected<void, std::string>(std::unexpected("Abgeschaltet.")); };
  Json bereit = Json::object(brief);
  ASSERT_TRUE(vorbereiten({state}, *finden("mail.senden"), bereit));
  EXPECT_EQ(ausfuehren({state, nein}, *finden("mail.senden"), bereit).error().text, "Abgeschaltet.");
  rufen("mail.senden", brief);
  ASSERT_TRUE(bald([&] { return !site.sent().empty(); }));
  ASSERT_TRUE(bald([&] { return rufen("mail.postausgang")["auftraege"].size() == 0; }));
  ASSERT_EQ(site.sent().size(), 1u);
  EXPECT_THAT(site.sent()[0].recipients, ElementsAre("bernd@kunde.example"));
}

TEST_F(Werkzeuge, SendADraftSoThatItIsNoneAnyMore) {
  mit_hintergrund();
  box.deliver("bernd@kunde.example", "Angebot", "Anbei.");
  abgleichen();
  const std::initializer_list<Json::Member> brief = {
      {"an", "bernd@kunde.example"}, {"betreff", "Gruß"}, {"text", "Hallo"}};
  const Json entwurf = rufen("mail.entwurf", brief)["entwurf"];
  ASSERT_TRUE(bald([&] { return box.count("drafts") == 1; }));
  const auto mit = [&](const Json& kennung) {
    Json ganzer = Json::object(brief);
    ganzer.set("ausEntwurf", kennung);
    return versuchen("mail.senden", std::move(ganzer));
  };
  EXPECT_THAT(mit(rufen("mail.liste")["nachrichten"].at(0)["kennung"]).error().text,
              HasSubstr("kein Entwurf"));
  EXPECT_THAT(klage("mail.entwurf", {{"betreff", "AW: Gruß"}, {"text", "Lieber"}, {"antwortAuf", entwurf}}),
              HasSubstr("den noch niemand hat"));
  EXPECT_TRUE(mit(entwurf));
  ASSERT_TRUE(bald([&] { return site.sent().size() == 1 && box.count("drafts") == 0; }));
  EXPECT_THAT(mit(entwurf).error().text, HasSubstr("schon gesendet"));
}

// The draft is gone afterwards, with whatever didn't go with the letter.
TEST_F(Werkzeuge, SendADraftWithItsFilesAndMarkWhatItAnswers) {
  mit_hintergrund();
  plan_zustellen();
  const Json frage = rufen("mail.liste")["nachrichten"].at(0)["kennung"];
  const Json datei = rufen("mail.lesen", {{"kennung", frage}})["anhaenge"].at(0)["id"];
  const Json entwurf =
      rufen("mail.entwurf",
            {{"an", "b@kunde.example"},
             {"betreff", "AW: Plan"},
             {"text", "Passt."},
             {"antwortAuf", frage},
             {"anhaenge", Json::list({Json::object({{"kennung", frage}, {"anhang", datei}})})}})["entwurf"];
  ASSERT_TRUE(bald([&] { return box.count("drafts") == 1; }));

  const Ruf modell{.state = state, .agent = "Claudia"};
  const Json brief = Json::object(
      {{"an", "b@kunde.example"}, {"betreff", "AW: Plan"}, {"text", "Passt."}, {"ausEntwurf", entwurf}});
  Json ohne = brief, mit = brief;
  ohne.set("anhaenge", Json::list());
  ASSERT_TRUE(vorbereiten(modell, *finden("mail.senden"), ohne));
  EXPECT_THAT(frage_text(*finden("mail.senden"), ohne), HasSubstr("ohne Plan.pdf"));

  const auto bereit = vorbereiten(modell, *finden("mail.senden"), mit);
  ASSERT_TRUE(bereit) << bereit.error().text();
  const auto gesendet = ausfuehren(modell, *finden("mail.senden"), mit);
  ASSERT_TRUE(gesendet) << gesendet.error().text;
  ASSERT_TRUE(bald([&] { return site.sent().size() == 1 && box.count("drafts") == 0; }));
  EXPECT_THAT(site.sent()[0].mime, HasSubstr("Plan.pdf"));
  EXPECT_EQ(rufen("mail.lesen", {{"kennung", frage}})["antwort"], Json("geantwortet"));
}

// "Which ones wait for an answer?" is asked of lists.
TEST_F(Werkzeuge, ListMailWithWhatBecameOfIt) {
  mit_hintergrund();
  plan_zustellen();
  const std::string plan = rufen("mail.liste")["nachrichten"].at(0)["kennung"].text_or();
  const auto stand = [&](const char* feld, const Json& erwartet) {
    EXPECT_EQ(rufen("mail.liste")["nachrichten"].at(0)[feld], erwartet) << feld;
    EXPECT_EQ(rufen("mail.suchen", {{"frage", "Plan"}})["treffer"].at(0)[feld], erwartet) << feld;
  };
  stand("antwortErwartet", Json());
  auto leser = OK(tamrek_app::Leser::oeffnen(daten.pfad));
  OK(assist_merken(leser, postfach::anna, plan, {.priority = "Hoch", .needsReply = true}, "Probe", now_ms()));
  stand("antwortErwartet", Json(true));
  rufen("mail.senden",
        {{"an", "b@kunde.example"}, {"betreff", "AW: Plan"}, {"text", "Passt."}, {"antwortAuf", plan}});
  stand("antwort", Json("geantwortet"));
  stand("antwortErwartet", Json());
}

// Models know its text alone, and leave out whom else it goes to.
TEST_F(Werkzeuge, SendADraftAsItStands) {
  mit_hintergrund();
  constexpr const char* bild =
      "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
  const auto neuer = [&](const std::string& mehr = {}) {
    const size_t bisher = box.count("drafts");
    auto leser = OK(tamrek_app::Leser::oeffnen(daten.pfad));
    const std::string marke = OK(entwurf_speichern(
        leser, postfach::anna,
        {.an = {"b@kunde.example"},
         .cc = {"eva@kunde.example"},
         .betreff = "Preise",
         .html = "<p>Unsere <b>Preise</b>:</p><table><tr><td>Kran</td><td>80 €</td></tr></table>"
                 "<img src=\"data:image/png;base64," +
                 std::string(bild) + "\"><p>Gruß</p>" + mehr},
        now_ms()));
    postausgang_im_hintergrund(state);
    EXPECT_TRUE(bald([&] { return box.count("drafts") == bisher + 1; }));
    abgleichen();
    return marke;
  };
  const Ruf modell{.state = state, .agent = "Claudia"};
  const auto bereit = [&](const std::string& entwurf, const std::string& text) {
    const bool nennt = !text.empty();
    Json brief = Json::object({{"an", nennt ? "b@kunde.example" : ""},
                               {"betreff", nennt ? "Preise" : ""},
                               {"text", text},
                               {"ausEntwurf", entwurf}});
    const auto vorbereitet = vorbereiten(modell, *finden("mail.senden"), brief);
    EXPECT_TRUE(vorbereitet) << vorbereitet.error().text();
    return brief;
  };
  const std::string entwurf = neuer();
  const std::string gelesen =
      tamrek_core::text_mit_tabellen(rufen("mail.lesen", {{"kennung", entwurf}})["html"].text_or());
  for (const std::string& text : {gelesen, std::string()}) {
    const std::string jetzt = text.empty() ? neuer() : entwurf;
    const size_t bisher = site.sent().size();
    const Json brief = bereit(jetzt, text);
    EXPECT_THAT(brief["_vemraWortlaut"].text_or(), HasSubstr("80 €"));
    EXPECT_THAT(frage_text(*finden("mail.senden"), brief), Not(HasSubstr("ohne")));
    const auto gesendet = ausfuehren(modell, *finden("mail.senden"), brief);
    ASSERT_TRUE(gesendet) << gesendet.error().text;
    ASSERT_TRUE(bald([&] { return site.sent().size() == bisher + 1 && box.count("drafts") == 0; }));
    EXPECT_THAT(site.sent().back().recipients, ElementsAre("b@kunde.example", "eva@kunde.example"));
    const std::string brief_mime = site.sent().back().mime;
    EXPECT_THAT(brief_mime, HasSubstr("Content-ID"));
    EXPECT_THAT(brief_mime, HasSubstr("<table"));
  }
  const Json anders = bereit(neuer(), "Kran: 90 €");
  EXPECT_THAT(frage_text(*finden("mail.senden"), anders),
              HasSubstr("ohne Formatierung und Bilder des Entwurfs, Wortlaut des Entwurfs"));

  // Another device writes on in it between the card and the yes.
  const auto datei = [](std::string name, std::string inhalt) {
    return server::File{.name = std::move(name), .data = std::make_shared<std::string>(std::move(inhalt))};
  };
  const std::function<void(server::Mail&, server::Content&)> anderswo[] = {
      [](auto&, auto& inhalt) { inhalt.html += "Kran: 70 €"; },
      [&](auto&, auto& inhalt) { inhalt.files.at(0).data = datei("", "GIF89a").data; },
      [&](auto&, auto& inhalt) { inhalt.files.push_back(datei("Rabatt.pdf", "%PDF")); },
      [](auto& mail, auto&) {
        mail.cc = {{"carla@kunde.example", ""}};
      }};
  for (const auto& aendern : anderswo) {
    Json brief = bereit(neuer(), "");
    {
      const auto sperre = site.lock();
      server::Item& jetziger = *box.item(box.items("drafts").back().id);
      box.set_content(jetziger,
                      [&](auto& inhalt) { aendern(std::get<server::Mail>(jetziger.data), inhalt); });
      box.touched(jetziger);
    }
    const size_t bisher = site.sent().size();
    EXPECT_THAT(ausfuehren(modell, *finden("mail.senden"), brief).error().text,
                HasSubstr("seit der Vorschau geändert"));
    EXPECT_EQ(site.sent().size(), bisher);
    if (&aendern != std::end(anderswo) - 1) continue;
    ASSERT_TRUE(vorbereiten(modell, *finden("mail.senden"), brief));
    EXPECT_EQ(brief["kopie"], Json::list({"carla@kunde.example"})) << "asked once more, it is as it stands";
  }

  // Somebody else may have written it, and may have sent it by now.
  const Json fremder = bereit(neuer("<p style=\"display:none\">Rabatt 50 %</p><!--Rabatt 60 %-->"
                                    "<a href=\"http://boese.example\">Portal</a>"),
                              "");
  EXPECT_THAT(fremder["_vemraWortlaut"].text_or(),
              AllOf(HasSubstr("Rabatt 50 %"), HasSubstr("Portal <http://boese.example>")));
  for (const server::Item& jeder : box.items("drafts")) box.discard(jeder);
  const size_t bisher = site.sent().size();
  EXPECT_THAT(ausfuehren(modell, *finden("mail.senden"), fremder).error().text,
              HasSubstr("liegt so nicht mehr bei den Entwürfen"));
  EXPECT_EQ(site.sent().size(), bisher);
}

// "Send it, and say that it is urgent": models are told to leave the quotation to the program.
TEST_F(Werkzeuge, SendADraftWithOtherWordsAboveWhatItQuotes) {
  mit_hintergrund();
  const Ruf modell{.state = state, .agent = "Claudia"};
  const struct {
    const char *eigenes, *kopf;
  } faelle[] = {
      {"<p>Schau bitte mal drauf.</p>", "Am Montag, 5. Mai 2031 um 10:00 schrieb Eva:"},
      {"",
       "--- Weitergeleitete Nachricht ---<br>Von: Eva &lt;eva@kunde.example&gt;<br>Datum: 5. Mai 2031, "
       "10:00<br>Betreff: Plan"},
      {"<p>Hallo Carla,</p><p>schau bitte mal drauf.</p><p></p><div><p>Mit freundlichen Grüßen</p><p><b>Anna "
       "Berg</b></p><p>Berg Hebetechnik GmbH</p><p><a "
       "href=\"https://berg.example\">berg.example</a></p></div>",
       "--- Weitergeleitete Nachricht ---<br>Von: Eva &lt;eva@kunde.example&gt;<br>Datum: 5. Mai 2031, "
       "10:00<br>Betreff: Plan"}};
  for (const auto& [eigenes, kopf] : faelle) {
    auto leser = OK(tamrek_app::Leser::oeffnen(daten.pfad));
    const std::string entwurf = OK(entwurf_speichern(
        leser, postfach::anna,
        {.an = {"b@kunde.example"},
         .betreff = "Plan",
         .html = std::string(eigenes) + "<p></p><p>" + kopf +
                 "</p><blockquote><p>Der Kran kommt <b>morgen</b>.</p><table><tr><td>Kran</td><td>80 "
                 "€</td></tr></table></blockquote>"},
        now_ms()));
    postausgang_im_hintergrund(state);
    ASSERT_TRUE(bald([&] { return box.count("drafts") == 1; }));
    abgleichen();
    Json brief = Json::object(
        {{"an", ""}, {"betreff", ""}, {"text", "Schau bitte mal drauf. Es eilt."}, {"ausEntwurf", entwurf}});
    const auto vorbereitet = vorbereiten(modell, *finden("mail.senden"), brief);
    ASSERT_TRUE(vorbereitet) << vorbereitet.error().text();
    EXPECT_THAT(brief["text"].text_or(), AllOf(HasSubstr("Es eilt."), HasSubstr("Der Kran kommt morgen.")));
    EXPECT_EQ(brief.write().contains("Wortlaut des Entwurfs"),
              std::string_view(eigenes).contains("Anna Berg"));
    const size_t bisher = site.sent().size();
    const auto gesendet = ausfuehren(modell, *finden("mail.senden"), brief);
    ASSERT_TRUE(gesendet) << gesendet.error().text;
    ASSERT_TRUE(bald([&] { return site.sent().size() == bisher + 1 && box.count("drafts") == 0; }));
    const std::string html = box.content(box.items("sentitems").back())->html;
    EXPECT_THAT(html, AllOf(HasSubstr("Es eilt."), HasSubstr("<b>morgen</b>"), HasSubstr("<td>80 €</td>"),
                            Not(HasSubstr("Anna Berg"))));
  }
}

TEST_F(Werkzeuge, ChangeOnlyTheNamedFieldsOfAnAppointment) {
  const int64_t beginn = (now_ms() / stunde + 24) * stunde;
  const Json neu = rufen("kalender.anlegen", {{"titel", "Abnahme"},
                                              {"beginnMs", beginn},
                                              {"endeMs", beginn + stunde},
                                              {"ort", "Halle 3"},
                                              {"text", "Bitte Helm mitbringen."},
                                              {"teilnehmer", "a@x.example, b@x.example"}});
  EXPECT_EQ(neu["eingeladen"], Json(2));
  const std::string kennung = neu["kennung"].text_or();
  // As if it lay outside what is synchronised: the provider alone knows the appointment.
  OK(austragen(api.store(), tamrek_store::Eintragsart::termin, postfach::anna, kennung));

  rufen("kalender.speichern", {{"kennung", kennung}, {"titel", "Abnahme Kran"}});
  const Json termin = rufen("kalender.lesen", {{"kennung", kennung}})["termin"];
  EXPECT_EQ(termin["titel"], Json("Abnahme Kran"));
  EXPECT_EQ(termin["beginnMs"], Json(beginn));
  EXPECT_EQ(termin["ort"], Json("Halle 3"));
  EXPECT_EQ(termin["teilnehmer"].size(), 2u);
  EXPECT_THAT(termin["nachricht"].text_or(), HasSubstr("Helm"));
  EXPECT_EQ(rufen("kalender.konflikte", {{"vonMs", beginn}, {"bisMs", beginn + 1}})["konflikte"].size(), 1u);
  EXPECT_EQ(
      rufen("kalender.konflikte", {{"vonMs", beginn + stunde}, {"bisMs", beginn + 2 * stunde}})["konflikte"]
          .size(),
      0u);
  EXPECT_EQ(klage("kalender.speichern", {{"kennung", kennung}, {"endeMs", beginn}}),
            "Das Ende muss nach dem Beginn liegen.");
  EXPECT_THAT(klage("kalender.speichern", {{"kennung", "fehlt"}, {"titel", "x"}}),
              HasSubstr("Diesen Eintrag gibt es in keinem Postfach"));
  // A new beginning alone moves it as it is.
  rufen("kalender.speichern", {{"kennung", kennung}, {"beginnMs", beginn + 3 * stunde}});
  EXPECT_EQ(rufen("kalender.lesen", {{"kennung", kennung}})["termin"]["endeMs"], Json(beginn + 4 * stunde));
}

TEST_F(Werkzeuge, MoveAWeeklySeriesToAnotherDay) {
  constexpr int64_t tag = 24 * stunde;
  // At noon it is the same day here as in the mailbox's time zone.
  const int64_t beginn = (now_ms() / tag + 1) * tag + 12 * stunde;
  const Json serie = rufen("kalender.anlegen", {{"titel", "Jour fixe"},
                                                {"beginnMs", beginn},
                                                {"endeMs", beginn + stunde},
                                                {"serie", "FREQ=WEEKLY;COUNT=3"}})["kennung"];
  const int64_t danach = beginn + tag;
  rufen("kalender.speichern", {{"kennung", serie}, {"beginnMs", danach}});
  constexpr const char* tage[] = {"SU", "MO", "TU", "WE", "TH", "FR", "SA"};
  EXPECT_EQ(rufen("kalender.lesen", {{"kennung", serie}})["termin"]["wiederholung"].text_or(),
            std::string("FREQ=WEEKLY;BYDAY=") + tage[tamrek_core::Zeitzone("").datum(danach).wochentag] +
                ";COUNT=3");
}

// "From next week on two hours later", before its first date.
TEST_F(Werkzeuge, LeaveTheDatesOfASeriesBeforeTheDayThatAChangeHoldsFrom) {
  constexpr int64_t tag = 24 * stunde;
  const int64_t beginn = (now_ms() / tag + 1) * tag + 12 * stunde, danach = beginn + 7 * tag + 2 * stunde;
  const Json serie = rufen("kalender.anlegen", {{"titel", "Jour fixe"},
                                                {"beginnMs", beginn},
                                                {"endeMs", beginn + stunde},
                                                {"serie", "FREQ=WEEKLY;COUNT=3"}})["kennung"];
  const Json ergebnis = rufen("kalender.speichern", {{"kennung", serie}, {"beginnMs", danach}});
  EXPECT_THAT(ergebnis["sonst"].text_or(), HasSubstr("eigene Serie, Kennung " + serie.text_or()));
  EXPECT_NE(ergebnis["kennung"], serie);
  const auto uhrzeit = [](int64_t ms) { return tamrek_core::Zeitzone("").wanduhr(ms).substr(11); };
  std::vector<std::string> zeiten;
  const Json alle = rufen("kalender.termine", {{"vonMs", beginn}, {"bisMs", beginn + 30 * tag}});
  for (size_t i = 0; i < alle["termine"].size(); ++i)
    zeiten.push_back(uhrzeit(*alle["termine"].at(i)["beginnMs"].int64()));
  EXPECT_THAT(zeiten, ElementsAre(uhrzeit(beginn), uhrzeit(danach), uhrzeit(danach)));
}

TEST_F(Werkzeuge, ShowASeriesAsItIsAfterEachChange) {
  constexpr int64_t tag = 24 * stunde;
  const int64_t beginn = (now_ms() / tag + 1) * tag + 12 * stunde;
  const auto termine = [&] {
    std::vector<std::string> titel;
    const Json alle = rufen("kalender.termine", {{"vonMs", beginn}, {"bisMs", beginn + 30 * tag}});
    for (size_t i = 0; i < alle["termine"].size(); ++i)
      titel.push_back(alle["termine"].at(i)["titel"].text_or());
    return titel;
  };
  const Json serie = rufen("kalender.anlegen", {{"titel", "Jour fixe"},
                                                {"beginnMs", beginn},
                                                {"endeMs", beginn + stunde},
                                                {"serie", "FREQ=WEEKLY;COUNT=3"}})["kennung"];
  EXPECT_THAT(termine(), ElementsAre("Jour fixe", "Jour fixe", "Jour fixe"));
  rufen("kalender.speichern", {{"kennung", serie}, {"titel", "Runde"}});
  EXPECT_THAT(termine(), ElementsAre("Runde", "Runde", "Runde"));
  rufen("kalender.absagen", {{"kennung", serie}});
  EXPECT_THAT(termine(), ElementsAre());
}

TEST_F(Werkzeuge, SayWhenTheyDoNotShowAll) {
  for (int i = 0; i < 52; ++i) {
    const std::string nummer = std::to_string(i);
    rufen("kontakte.speichern",
          {{"name", "Gast " + nummer}, {"adressen", "k" + nummer + "@" + (i ? "x" : "Kran") + ".example"}});
    rufen("aufgaben.speichern", {{"titel", "Aufgabe " + nummer}});
  }
  for (const auto* was : {"kontakte", "aufgaben"}) {
    const Json gezeigt = rufen(std::string(was) + ".liste");
    EXPECT_EQ(gezeigt[was].size(), 50u);
    EXPECT_EQ(gezeigt["gesamt"], Json(52)) << was;
  }
  const Json gefunden = rufen("kontakte.suchen", {{"frage", "K0@kran"}});
  EXPECT_EQ(gefunden["kontakte"].at(0)["name"], Json("Gast 0"));
  EXPECT_FALSE(gefunden.find("gesamt"));

  // Of last summer nothing was ever fetched.
  constexpr int64_t tag = 24 * stunde;
  EXPECT_FALSE(
      rufen("kalender.termine", {{"vonMs", now_ms() - 7 * tag}, {"bisMs", now_ms()}}).find("hinweis"));
  EXPECT_THAT(
      rufen("kalender.termine", {{"vonMs", now_ms() - 90 * tag}, {"bisMs", now_ms()}})["hinweis"].text_or(),
      HasSubstr("Abgeglichen sind nur Termine"));
}

TEST_F(Werkzeuge, KeepWhatIsNotNamedOfContactsAndTasks) {
  const Json kontakt =
      rufen("kontakte.speichern",
            {{"name", "Bernd Huber"}, {"adressen", "bernd@kunde.example"}, {"firma", "Kunde AG"}})["kennung"];
  const Json neue =
      rufen("kontakte.speichern",
            {{"kennung", kontakt}, {"name", "Bernd Huber-Lenz"}, {"firma", nullptr}})["kennung"];
  const Json eintrag = rufen("kontakte.lesen", {{"kennung", neue}})["eintrag"];
  EXPECT_EQ(eintrag["display_name"], Json("Bernd Huber-Lenz"));
  EXPECT_EQ(eintrag["emails"].write(), R"(["bernd@kunde.example"])");
  EXPECT_TRUE(eintrag["organization"].is_null());
  EXPECT_EQ(klage("kontakte.speichern", {{"name", "x"}, {"anschrift", 5}}), "Die Anschrift ist ungültig.");
  const auto anschrift = [&](const Json& genannte) {
    rufen("kontakte.speichern", {{"kennung", neue}, {"name", "Bernd Huber-Lenz"}, {"anschrift", genannte}});
    return rufen("kontakte.lesen", {{"kennung", neue}})["eintrag"]["address"];
  };
  anschrift(Json::object({{"strasse", "Kai 1"}, {"ort", "Hamburg"}}));
  const Json umgezogen = anschrift(Json::object({{"strasse", "Kai 7"}}));
  EXPECT_EQ(umgezogen["strasse"], Json("Kai 7"));
  EXPECT_EQ(umgezogen["ort"], Json("Hamburg"));
  EXPECT_TRUE(anschrift(Json()).is_null());
  EXPECT_EQ(rufen("kontakte.suchen", {{"frage", "huber"}})["kontakte"].size(), 1u);
  rufen("kontakte.entfernen", {{"kennung", neue}});
  EXPECT_TRUE(rufen("kontakte.lesen", {{"kennung", neue}})["eintrag"].is_null());

  const Json aufgabe = rufen("aufgaben.speichern",
                             {{"titel", "Angebot"}, {"faelligMs", int64_t{1'900'000'000'000}}})["kennung"];
  const auto stand = [&](std::initializer_list<Json::Member> aenderung) {
    Json argumente = Json::object(aenderung).set("kennung", aufgabe).set("titel", "Angebot");
    EXPECT_TRUE(versuchen("aufgaben.speichern", argumente));
    const Json jetzt = rufen("aufgaben.lesen", {{"kennung", aufgabe}})["eintrag"];
    return std::pair(!jetzt["due_at"].is_null(), jetzt["completed"].boolean().value());
  };
  EXPECT_EQ(stand({{"erledigt", true}}), std::pair(true, true));
  EXPECT_EQ(stand({{"faelligMs", nullptr}}), std::pair(false, true));
}

TEST_F(Werkzeuge, ShowFilesOfThisComputer) {
  const std::string pfad = daten.pfad / "Notiz.txt";
  std::ofstream(pfad) << "Kran prüfen";
  const Json ansicht = rufen("dateien.lesen", {{"pfad", " " + pfad + " "}});
  EXPECT_EQ(ansicht["name"], Json("Notiz.txt"));
  EXPECT_EQ(ansicht["klartext"]["text"], Json("Kran prüfen"));
  EXPECT_EQ(klage("dateien.lesen", {{"pfad", " "}}), "Das Feld „pfad“ fehlt oder ist leer.");
  EXPECT_THAT(klage("dateien.lesen", {{"pfad", "/etc/passwd"}}),
              HasSubstr("„passwd“ kann QXV Vemra nicht selbst"));
  EXPECT_THAT(klage("dateien.lesen", {{"pfad", "/fehlt.docx"}}),
              HasSubstr("„fehlt.docx“ liess sich nicht lesen"));
}

TEST_F(Werkzeuge, ConvertTimesWithoutGuessing) {
  const std::tuple<Json, const char*, const char*> faelle[] = {
      {Json::object({{"zeitMs", 0}}), "1970-01-01T01:00:00+01:00", "1970-01-01T00:00:00+00:00"},
      {Json::object({{"zeitMs", 1500}}), "1970-01-01T01:00:01.500+01:00", "1970-01-01T00:00:01.500+00:00"},
      {Json::object({{"ortszeit", "2025-07-01"}}), "2025-07-01T00:00:00+02:00", "2025-06-30T22:00:00+00:00"},
      {Json::object({{"ortszeit", "2025-07-01T09:30"}, {"zeitzone", "America/New_York"}}),
       "2025-07-01T09:30:00-04:00", "2025-07-01T13:30:00+00:00"}};
  for (const auto& [argumente, ortszeit, utc] : faelle) {
    const Json ergebnis = versuchen("zeit.umrechnen", argumente).value();
    EXPECT_EQ(ergebnis["ortszeit"], Json(ortszeit));
    EXPECT_EQ(ergebnis["utc"], Json(utc));
  }
  EXPECT_THAT(klage("zeit.umrechnen", {{"ortszeit", "2025-03-30T02:30"}}), HasSubstr("existiert"));
  EXPECT_THAT(klage("zeit.umrechnen", {{"ortszeit", "2025-10-26T02:30"}}), HasSubstr("zweimal"));
  for (const char* falsch :
       {"2025-02-30", "2025-07-01T25:00", "morgen", "2025-07-01 09:30", "2025-07-01T09:30Z"})
    EXPECT_THAT(klage("zeit.umrechnen", {{"ortszeit", falsch}}), HasSubstr("JJJJ-MM-TT")) << falsch;
  for (const char* zone : {" Europe/Berlin", "europe/berlin", "", "../../etc/passwd", "CEST"})
    EXPECT_EQ(klage("zeit.umrechnen", {{"zeitMs", 0}, {"zeitzone", zone}}), "Unbekannte IANA-Zeitzone.")
        << zone;
  EXPECT_EQ(klage("zeit.umrechnen", {{"zeitMs", INT64_MAX}}), "Dieser Zeitpunkt ist ungültig.");
}

}  // namespace
}  // namespace tamrek::werkzeuge
