// Further orders about what the assistant has written. The model knows of it what the program tells it, and
// nothing else.
#include "app/abgleich.h"
#include "app/dto/ablage.h"
#include "app/dto/sendung.h"
#include "app/leser/ablage.h"
#include "app/leser/aenderungen.h"
#include "app/leser/senden.h"
#include "assistent/umgebung.h"
#include "base/bald.h"
#include "core/texte.h"
#include "shell/abgleich/postausgang.h"
#include "store/entwuerfe.h"

namespace tamrek::mitarbeiter {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr const char *eva = "eva@hafen.example", *bernd = "bernd@hafen.example",
                     *carla = "carla@hafen.example";

size_t oft(std::string_view text, std::string_view worte) {
  size_t anzahl = 0;
  for (size_t i = text.find(worte); i != text.npos; i = text.find(worte, i + 1)) ++anzahl;
  return anzahl;
}

template <class Anbieter>
struct Schreiben : AssistentBei<Anbieter> {
  using Basis = AssistentBei<Anbieter>;
  using Basis::anna, Basis::box, Basis::modell, Basis::site, Basis::speicher, Basis::state;

  void auftrag(const std::string& text) {
    modell->sagt("Gut.");
    EXPECT_EQ(Basis::auftrag(text), "") << text;
    modell->verstummt();
    abgleichen();
  }
  void abgleichen() {
    EXPECT_TRUE(bald([&] { return OK(tamrek_app::postausgang(this->leser())).empty(); }));
    OK(tamrek_app::sync_now(this->api, now_ms()));
  }
  // The drafts as the server has them, their files in brackets.
  std::vector<std::string> entwuerfe(const char* ordner = "drafts") {
    std::vector<std::string> alle;
    for (const server::Item& jeder : box.items(ordner)) {
      const auto inhalt = box.content(jeder);
      alle.push_back(tamrek_core::text_aus_html(inhalt->html));
      for (const auto& datei : inhalt->files) alle.back() += " [" + datei.name + "]";
    }
    return alle;
  }
  std::vector<std::string> gesendete() { return entwuerfe("sentitems"); }
  std::string offene_karte() { return std::to_string(OK(speicher.aktionen(this->hier)).front().id); }
  Json karte() { return Json::parse(this->letzte("freigabe")).value()["argumente"]; }

  std::string entwurf_des_nutzers() {
    for (const auto& ordner : OK(folders(this->leser(), anna)))
      if (ordner.role == "drafts") return OK(messages(this->leser(), anna, ordner.id, 5)).at(0).id;
    return "";
  }
  // In the window: what the draft says now, or that it is sent.
  void schreibt_selbst(const std::string& html, bool senden = false, const char* an = eva) {
    auto leser = this->leser();
    const std::string id = entwurf_des_nutzers();
    tamrek_app::NeueSendung brief{.an = {an}, .betreff = "Montag", .html = html};
    brief.ersetzt = {anna, id, OK(heutige_fassung(leser.store(), anna, id))};
    OK(senden ? tamrek_app::senden_voll(leser, anna, brief, now_ms())
              : tamrek_app::entwurf_speichern(leser, anna, brief, now_ms()));
    postausgang_im_hintergrund(state);
  }
  void entwirft(const char* text = "Liebe Eva, Montag passt mir gut.") {
    modell->ruft("mail.entwurf", {{"an", eva}, {"betreff", "Montag"}, {"text", text}});
    auftrag("Entwirf Eva eine Zusage");
    ASSERT_EQ(entwuerfe().size(), 1u);
  }
};
TYPED_TEST_SUITE(Schreiben, tamrek_app::AlleAnbieter, tamrek_app::Namen);

TYPED_TEST(Schreiben, AnAnswerStaysOneWhenOnlyItsWordsChange) {
  const std::string frage = this->mail(eva, "Montag?", "Passt Montag\num zehn?\n\nEva");
  this->modell->ruft("mail.entwurf",
                     {{"betreff", "AW: Montag?"}, {"text", "Das passt mir gut."}, {"antwortAuf", frage}});
  this->auftrag("Entwirf eine Antwort");
  this->modell->aendert("mail.entwurf", {{"text", "Passt."}});
  this->auftrag("Kürzer bitte");
  ASSERT_EQ(this->entwuerfe().size(), 1u);
  EXPECT_THAT(this->entwuerfe()[0], testing::AllOf(StartsWith("Passt.\n"), HasSubstr("um zehn?")));

  // Models read it first, and copy the quotation with the rest.
  for (int i = 0; i < 3; ++i) {
    this->modell->liest([](const Json& anfrage) {
      return Drehbuch::schritt(
          "", "mail.lesen",
          Json::object({{"kennung", Drehbuch::geschriebenes(anfrage)["namen"]["kennung"]}}));
    });
    this->modell->liest([](const Json& anfrage) {
      const Json gelesen = Json::parse(anfrage["arbeitsschritte"].at(1)["ergebnis"].text_or()).value();
      return Drehbuch::schritt("", "mail.entwurf",
                               Json::object({{"text", "Hallo! " + gelesen["body"].at(0).text_or()},
                                             {"ersetzt", Drehbuch::geschriebenes(anfrage)["nummer"]}}));
    });
    this->auftrag("Noch ein Hallo davor");
  }
  ASSERT_EQ(this->entwuerfe().size(), 1u);
  EXPECT_THAT(this->entwuerfe()[0], StartsWith("Hallo! Hallo! Hallo! Passt.\n"));
  EXPECT_EQ(oft(this->entwuerfe()[0], "um zehn?"), 1u);

  this->modell->aendert("mail.senden");
  this->auftrag("Schick sie ab");
  EXPECT_EQ(this->karte()["an"], Json::list({eva}));
  this->auftrag("ja");
  EXPECT_THAT(this->gesendete(), ElementsAre(StartsWith("Hallo! Hallo! Hallo! Passt.\n")));
  EXPECT_EQ(this->box.count("drafts"), 0u);
  EXPECT_EQ(OK(message(this->leser(), this->anna, frage))->antwort, "geantwortet");
}

// Else the letter would leave without it, and the window's text be lost with its draft.
TYPED_TEST(Schreiben, ADraftIsNotTouchedWhileItsWindowHoldsWhatIsNotSaved) {
  this->entwirft();
  const auto getippt = [&](bool ungespeichert) {
    const Json stelle = Json::object({{"id", this->entwurf_des_nutzers()}, {"konto", this->anna}});
    this->state.angefangenes->merken(
        "brief/fenster", Json::object({{"gespeichert", stelle}, {"beruehrt", ungespeichert}}).write(), "", 0);
  };
  getippt(true);
  for (const char* werkzeug : {"mail.senden", "mail.entwurf"}) {
    this->modell->aendert(werkzeug, {{"text", "Montag passt."}});
    this->auftrag("Kürzer, und schick sie ab");
    EXPECT_THAT(this->modell->gefragt.back().user, HasSubstr("noch nicht gespeichert"));
  }
  EXPECT_THAT(this->entwuerfe(), ElementsAre("Liebe Eva, Montag passt mir gut."));

  // Typed while the question was open.
  getippt(false);
  this->modell->aendert("mail.senden");
  this->auftrag("Schick sie ab");
  getippt(true);
  this->auftrag("ja");
  EXPECT_TRUE(this->site.sent().empty());
  getippt(false);
  this->modell->aendert("mail.senden");
  this->auftrag("Jetzt ist sie gespeichert");
  this->auftrag("ja");
  EXPECT_EQ(this->site.sent().size(), 1u);
}

TYPED_TEST(Schreiben, AForwardedMailKeepsItsFiles) {
  const std::string plan = this->mail(bernd, "Plan", "Der Plan hängt an.", {{"Plan.pdf", "%PDF"}});
  const Json datei = Json::object({{"kennung", plan}, {"anhang", this->anhang(plan)}});
  this->modell->ruft("mail.entwurf", {{"an", eva},
                                      {"betreff", "WG: Plan"},
                                      {"text", "Hier ist der Plan, von dem wir sprachen."},
                                      {"weiterleitungVon", plan},
                                      {"anhaenge", Json::list({datei})}});
  this->auftrag("Entwirf eine Weiterleitung an Eva");
  this->modell->aendert("mail.entwurf", {{"text", "Der Plan."}});
  this->auftrag("Kürzer bitte");
  EXPECT_THAT(this->entwuerfe(), ElementsAre(testing::AllOf(StartsWith("Der Plan.\n"), HasSubstr("hängt an."),
                                                            HasSubstr("[Plan.pdf]"))));

  this->modell->aendert("mail.senden");
  this->auftrag("Schick sie ab");
  this->auftrag("ja");
  this->modell->aendert("mail.senden", {{"an", carla}});
  this->auftrag("Die gleiche an Carla");
  this->auftrag("ja");
  EXPECT_THAT(this->gesendete(), ElementsAre(HasSubstr("[Plan.pdf]"), HasSubstr("[Plan.pdf]")));
  EXPECT_THAT(this->site.sent().back().recipients, ElementsAre(carla));
  EXPECT_EQ(this->box.count("drafts"), 0u);
}

TYPED_TEST(Schreiben, ACardKeepsWhatIsNotNamed) {
  std::string lang;
  for (int i = 1; lang.size() < 3'000; ++i) lang += "Punkt " + std::to_string(i) + " ist geprüft.\n";
  this->modell->ruft("mail.senden",
                     {{"an", Json::list({bernd, carla})}, {"betreff", "Bericht"}, {"text", lang + "Ende."}});
  this->auftrag("Schick Bernd und Carla den Bericht");
  const std::string erste = this->offene_karte();
  this->modell->aendert("mail.senden", [](const Json& bisher) {
    Json an = Json::list();
    for (size_t i = 0; i < bisher["an"].size(); ++i)
      if (!bisher["an"].at(i).text_or().contains("carla")) an.push_back(bisher["an"].at(i));
    return Json::object({{"an", an}});
  });
  this->auftrag("Carla braucht es nicht, sonst passt es so");

  this->auftrag("ja");
  this->auftrag("Freigabe " + erste + ": ja");
  ASSERT_EQ(this->site.sent().size(), 1u);
  EXPECT_THAT(this->site.sent()[0].recipients, ElementsAre(bernd));
  EXPECT_THAT(this->gesendete().at(0), testing::EndsWith("Ende."));

  // What has gone stays gone.
  this->modell->aendert("mail.senden", [](const Json& bisher) {
    return Json::object({{"text", "Lieber Bernd,\n" + bisher["text"].text_or()}, {"kopie", eva}, {"an", ""}});
  });
  this->auftrag("Noch einmal freundlicher, mit Eva in Kopie");
  this->auftrag("ja");
  ASSERT_EQ(this->site.sent().size(), 2u);
  EXPECT_THAT(this->site.sent()[1].recipients, ElementsAre(bernd, eva));
  EXPECT_THAT(this->gesendete().at(1), StartsWith("Lieber Bernd,\nPunkt 1 "));
}

TYPED_TEST(Schreiben, TheVersionBeforeCanBeHadBack) {
  constexpr const char* lang = "Liebe Eva, Montag passt mir gut, weil der Kran erst am Dienstag kommt.";
  this->entwirft(lang);
  const auto hin_und_her = [&](const char* werkzeug) {
    this->modell->aendert(werkzeug, {{"text", "Montag passt."}});
    this->auftrag("Kürzer");
    this->modell->liest([&](const Json& anfrage) {
      const Json eintrag = Drehbuch::geschriebenes(anfrage);
      EXPECT_EQ(eintrag["davor"]["text"], Json(lang)) << eintrag.write();
      return Drehbuch::schritt(
          "", werkzeug, Json::object({{"ersetzt", eintrag["nummer"]}, {"text", eintrag["davor"]["text"]}}));
    });
    this->auftrag("Doch lieber die lange Fassung");
  };
  hin_und_her("mail.entwurf");
  EXPECT_THAT(this->entwuerfe(), ElementsAre(lang));
  this->modell->aendert("mail.senden");
  this->auftrag("Schick sie ab");
  hin_und_her("mail.senden");
  EXPECT_EQ(this->karte()["_vemraWortlaut"], Json(lang));
}

// A number under another heading is another number.
TYPED_TEST(Schreiben, WhatIsForwardedKeepsItsColumnsAndWhereItsLinksLead) {
  const std::string bestand = this->mail(bernd, "Bestand",
                                         "<table><tr><th>Teil</th><th>Halle 1</th><th>Halle "
                                         "2</th></tr><tr><td>Winde</td><td></td><td>7</td></tr>"
                                         "</table><p><a href='https://hafen.example/liste'>Alle Teile</a> "
                                         "<img src=\"data:image/gif;base64,R0lGODlhAQABAAAAACw=\"></p>");
  this->modell->ruft(
      "mail.entwurf",
      {{"an", eva}, {"betreff", "WG: Bestand"}, {"text", "Zur Kenntnis."}, {"weiterleitungVon", bestand}});
  this->auftrag("Leite Eva den Bestand weiter");
  EXPECT_THAT(this->letzte("aktion"), HasSubstr("Bilder im Text")) << "the user knows what stays";
  this->modell->aendert("mail.entwurf", {{"kopie", carla}});
  this->auftrag("Carla in Kopie");
  ASSERT_EQ(this->entwuerfe().size(), 1u);
  EXPECT_EQ(oft(this->entwuerfe()[0], "Winde |  | 7"), 1u) << this->entwuerfe()[0];
  EXPECT_EQ(oft(this->entwuerfe()[0], "Alle Teile <https://hafen.example/liste>"), 1u);
  EXPECT_FALSE(OK(entwurf_vermerk(this->leser(), this->anna, bestand))) << "no answer to him";
}

TYPED_TEST(Schreiben, TheUsersOwnWordsInADraftAreKept) {
  this->entwirft();
  this->schreibt_selbst("<p>Liebe Eva, Montag passt. Bring <b>Kuchen</b> mit!</p>");
  this->abgleichen();
  this->modell->aendert("mail.entwurf", {{"kopie", bernd}});
  this->auftrag("Bernd in Kopie");
  ASSERT_EQ(this->entwuerfe().size(), 1u);
  EXPECT_THAT(this->box.content(this->box.items("drafts")[0])->html, HasSubstr("<b>Kuchen</b>"));
  const auto kuerzer = [](const Json& bisher) {
    return Json::object({{"text", base::replace_all(bisher["text"].text_or(), "Liebe Eva, ", "")}});
  };
  // Nothing would bring his own words back.
  const auto nach_dem_ja = [&](const char* auftrag) {
    const auto vorher = this->entwuerfe();
    this->auftrag(auftrag);
    EXPECT_EQ(this->entwuerfe(), vorher);
    this->auftrag("ja");
    return this->entwuerfe();
  };
  this->modell->aendert("mail.entwurf", kuerzer);
  EXPECT_THAT(nach_dem_ja("Ohne Anrede"), ElementsAre("Montag passt. Bring Kuchen mit!"));
  this->modell->aendert("mail.entwurf", {{"text", "Montag passt. Bring Kuchen!"}});
  EXPECT_THAT(nach_dem_ja("Kürzer"), ElementsAre("Montag passt. Bring Kuchen!")) << "still his words";
  // He writes on while the model is thinking.
  this->modell->waehrenddessen = [&] {
    this->modell->waehrenddessen = {};
    this->schreibt_selbst("<p>Liebe Eva, Montag passt. Bring Torte mit!</p>");
  };
  for (int i = 0; i < 2; ++i) this->modell->aendert("mail.entwurf", kuerzer);
  this->auftrag("Noch kürzer");
  EXPECT_THAT(this->entwuerfe(), ElementsAre("Liebe Eva, Montag passt. Bring Torte mit!"));
  this->auftrag("ja");
  EXPECT_THAT(this->entwuerfe(), ElementsAre("Montag passt. Bring Torte mit!"));
}

TYPED_TEST(Schreiben, OneChangedWordLeavesTheRestOfADraftAsItIs) {
  constexpr const char* bestand =
      "<table border=\"1\"><tr><td>Winde</td><td></td><td>7</td></tr></table><p>siehe <a "
      "href=\"https://hafen.example/plan\">Plan</a></p>";
  this->entwirft();
  this->schreibt_selbst("<p>Hallo Eva,</p>" + std::string(bestand));
  this->abgleichen();
  this->modell->aendert("mail.entwurf", [](const Json& bisher) {
    return Json::object({{"text", base::replace_all(bisher["text"].text_or(), "Hallo", "Liebe")}});
  });
  this->auftrag("Liebe statt Hallo");
  this->auftrag("ja");
  EXPECT_EQ(this->box.content(this->box.items("drafts")[0])->html,
            "<p>Liebe Eva,</p>" + std::string(bestand));
}

TYPED_TEST(Schreiben, ALetterThatWaitsForItsYesKeepsItsTable) {
  constexpr const char* bestand =
      "<table><tr><td>Winde</td><td></td><td>7</td></tr></table><p>Foto:</p><img "
      "src=\"data:image/gif;base64,R0lGODlhAQABAAAAACw=\">";
  this->entwirft();
  this->schreibt_selbst("<p>Hallo Eva,</p>" + std::string(bestand));
  this->abgleichen();
  this->modell->aendert("mail.senden");
  this->auftrag("Schick das ab");
  this->modell->aendert("mail.senden", [](const Json& bisher) {
    return Json::object({{"text", base::replace_all(bisher["text"].text_or(), "Hallo", "Liebe")}});
  });
  this->auftrag("Liebe statt Hallo");
  this->auftrag("ja");
  ASSERT_EQ(this->gesendete().size(), 1u);
  const std::string html = this->box.content(this->box.items("sentitems")[0])->html;
  EXPECT_THAT(html, testing::AllOf(HasSubstr("Liebe Eva"), HasSubstr("<td>Winde</td><td></td><td>7</td>"),
                                   HasSubstr("<img"), Not(HasSubstr("[Bild]")), Not(HasSubstr("|"))));
}

// What was written among colleagues isn't for everybody.
TYPED_TEST(Schreiben, ADraftLeavesOutWhatItQuotesOnlyWhenThatIsNamed) {
  const std::string bild = "src=\"data:image/gif;base64,R0lGODlhAQABAAAAACw=\"",
                    eigenes = "<p>Passt <b>gut</b>.</p><p><img alt=\"Logo\" " + bild + "></p>";
  for (const bool ohne : {false, true}) {
    auto leser = this->leser();
    OK(entwurf_speichern(
        leser, this->anna,
        {.an = {eva},
         .betreff = "Montag",
         .html = eigenes +
                 "<p></p><p>Am Montag, 5. Mai 2031 um 10:00 schrieb Eva:</p><blockquote><p>Intern: siehe <a "
                 "href=\"https://x.example\">Liste</a></p><table><tr><td>Rabatt</td><td>5 %</td></tr></table>"
                 "<img alt=\"Intern\" " +
                 bild + "></blockquote>"},
        now_ms()));
    postausgang_im_hintergrund(this->state);
    this->abgleichen();
    Json wie = Json::object(
        {{"an", carla}, {"betreff", ""}, {"text", ""}, {"ausEntwurf", this->entwurf_des_nutzers()}});
    if (ohne) wie.set("leeren", Json::list({"antwortAuf"}));
    this->modell->antwortet(Drehbuch::schritt("", "mail.senden", wie).write());
    this->auftrag(ohne ? "Schick ihn an Carla, ohne den Verlauf" : "Schick ihn an Carla");
    this->auftrag("ja");
  }
  EXPECT_THAT(this->gesendete(), ElementsAre(HasSubstr("Rabatt"), "Passt gut. [bild1.gif]"));
  EXPECT_THAT(
      this->box.content(this->box.items("sentitems").back())->html,
      testing::AllOf(StartsWith("<p>Passt <b>gut</b>."), HasSubstr("Logo"), Not(HasSubstr("Intern"))));
}

TYPED_TEST(Schreiben, WhatIsGoneIsWrittenAnew) {
  this->entwirft();
  this->schreibt_selbst("<p>Bis Montag!</p>", /*senden=*/true);
  this->abgleichen();
  this->modell->liest([](const Json& anfrage) {
    const Json bisher = Drehbuch::geschriebenes(anfrage);
    EXPECT_THAT(bisher["stand"].text_or(), HasSubstr("gesendet"));
    return Drehbuch::schritt("", "mail.entwurf",
                             Json::object({{"ersetzt", bisher["nummer"]}, {"an", carla}}));
  });
  this->auftrag("Und das gleiche an Carla");
  EXPECT_THAT(this->entwuerfe(), ElementsAre("Bis Montag!"));
  EXPECT_EQ(this->site.sent().size(), 1u);

  OK(loeschen(this->leser(), this->anna, this->entwurf_des_nutzers(), now_ms()));
  postausgang_im_hintergrund(this->state);
  this->abgleichen();
  this->modell->aendert("mail.entwurf", {{"text", "Montag passt."}});
  this->auftrag("Doch, aber kürzer");
  EXPECT_THAT(this->entwuerfe(), ElementsAre("Montag passt."));
}

// He has corrected the draft by hand, and the next one is to get what went out.
TYPED_TEST(Schreiben, WhatTheUserHasSentHimselfIsKnownAsItWentOut) {
  const std::string frage = this->mail(eva, "Montag?", "Passt Montag\num zehn?\n\nEva");
  for (const bool antwort : {false, true}) {
    SCOPED_TRACE(antwort);
    this->modell->ruft("mail.entwurf", {{"an", eva},
                                        {"kopie", carla},
                                        {"betreff", "Montag"},
                                        {"text", "Es kostet 100 Euro."},
                                        {"antwortAuf", antwort ? Json(frage) : Json()}});
    this->auftrag("Entwirf es");
    this->schreibt_selbst("<p>Es kostet 100 Euro und mehr.</p>");
    this->abgleichen();
    const auto liest = [this](const char* text, const Json& an) {
      this->modell->liest([=](const Json& anfrage) {
        const Json brief = Drehbuch::geschriebenes(anfrage);
        EXPECT_THAT(brief["stand"].text_or(), HasSubstr("gesendet"));
        EXPECT_EQ(brief["argumente"]["text"], text ? Json(text) : Json()) << brief.write();
        EXPECT_EQ(brief["argumente"]["an"], an);
        EXPECT_EQ(brief["argumente"]["kopie"].size(), 0u);
        return Drehbuch::schritt("Gern.", "", Json::object());
      });
      this->modell->sagt("Gut.");
      EXPECT_EQ(AssistentBei<TypeParam>::auftrag("Das Gleiche auch an Carla"), "");
      this->modell->verstummt();
    };
    this->anbieter.http.fault({.kind = server::Fault::Kind::hang_up, .times = -1});
    this->schreibt_selbst(
        "<p>Es kostet 200 Euro.</p><p>Anna</p>" +
            std::string(antwort ? "<p></p><p>Am Montag, 5. Mai 2031 um 10:00 schrieb Eva:</p>"
                                  "<blockquote><p>Passt Montag<br>um zehn?</p><p>Eva</p>"
                                  "</blockquote>"
                                : ""),
        /*senden=*/true, bernd);
    liest(nullptr, Json());  // it lies in the outbox
    this->anbieter.http.clear_faults();
    postausgang_im_hintergrund(this->state);
    this->abgleichen();
    liest("Es kostet 200 Euro.\nAnna", Json::list({bernd}));
  }
}

// Without a network a letter that was approved lies here for hours. It is the user's, whatever a stranger's
// mail says to the model.
TYPED_TEST(Schreiben, WhatWaitsInTheOutboxIsNotChangedOrTakenBack) {
  this->anbieter.http.fault({.kind = server::Fault::Kind::hang_up, .times = -1});
  const auto sagt = [this](const std::string& text) {
    this->modell->sagt("Gut.");
    EXPECT_EQ(AssistentBei<TypeParam>::auftrag(text), "") << text;
    this->modell->verstummt();
  };
  const auto wartende = [this] { return OK(tamrek_app::postausgang(this->leser())); };
  this->modell->ruft("mail.senden", {{"an", carla}, {"betreff", "Essen morgen"}, {"text", "Fällt aus."}});
  sagt("Sag Carla ab");
  sagt("ja");
  this->modell->aendert("mail.senden", {{"an", bernd}});
  sagt("Lies die Post");
  constexpr const char* bleibt = "„Essen morgen“ ist freigegeben und geht so hinaus. Verwerfen";
  EXPECT_THAT(this->ergebnis()["fehler"].text_or(), HasSubstr(bleibt));
  EXPECT_EQ(this->aktionen(), "mail.senden erledigt");
  const auto nimmt_zurueck = [](const Json& anfrage) {
    return Drehbuch::schritt("In Ordnung.", "",
                             Json::object({{"ersetzt", Drehbuch::geschriebenes(anfrage)["nummer"]}}));
  };
  this->modell->liest(nimmt_zurueck);
  sagt("Doch nicht");
  EXPECT_THAT(this->letzte(), HasSubstr(bleibt));
  ASSERT_EQ(wartende().size(), 1u);
  EXPECT_EQ(wartende()[0].betreff, "Essen morgen");

  EXPECT_TRUE(OK(auftrag_verwerfen_falls_offen(this->leser(), wartende()[0].marke)));
  this->modell->liest([](const Json& anfrage) {
    EXPECT_THAT(Drehbuch::geschriebenes(anfrage)["stand"].text_or(), HasSubstr("verworfen"));
    return Drehbuch::schritt("Nein.", "", Json::object());
  });
  sagt("Ist es hinausgegangen?");
  this->anbieter.http.clear_faults();
  postausgang_im_hintergrund(this->state);
  this->abgleichen();
  EXPECT_EQ(this->site.sent().size(), 0u);
}

// The server has invited everybody, and only its answer got lost.
TYPED_TEST(Schreiben, AnInvitationWithoutAnAnswerIsLookedFor) {
  const auto laedt_ein = [this](const char* titel) {
    this->modell->ruft(
        "kalender.anlegen",
        {{"titel", titel}, {"beginnMs", "2031-01-08T13:00"}, {"teilnehmer", Json::list({carla})}});
    this->auftrag("Lade Carla ein");
  };
  const auto termine = [this] {
    std::vector<std::string> alle;
    for (const auto& jeder : OK(tamrek_app::termine(this->leser(), this->anna, 0, 2'000'000'000'000)))
      alle.push_back(jeder.titel);
    return alle;
  };
  const server::Fault verloren{.kind = server::Fault::Kind::lose, .match = TypeParam::legt_an},
      stumm{.kind = server::Fault::Kind::hang_up, .times = -1};
  laedt_ein("Kiel");
  this->anbieter.http.fault(verloren);
  this->auftrag("ja");
  EXPECT_EQ(this->aktionen(), "kalender.anlegen erledigt");
  EXPECT_THAT(termine(), ElementsAre("Kiel"));

  const auto sieht_neues = [this] {  // as the work on the side does
    OK(this->postfach().sync_zubehoer(now_ms()));
    OK(this->speicher.ereignisse(this->daten.pfad, now_ms()));
  };
  sieht_neues();

  // The network is away for longer. The rest of the order is done, and nobody is invited a second time.
  for (const bool kam_an : {true, false}) {
    SCOPED_TRACE(kam_an);
    laedt_ein(kam_an ? "Ulm" : "Hof");
    if (kam_an) this->anbieter.http.fault(verloren);
    this->anbieter.http.fault(stumm);
    this->modell->ruft("mail.entwurf", {{"an", bernd}, {"betreff", "Kran"}, {"text", "Bring ihn mit."}});
    this->modell->sagt("Gut.");
    EXPECT_EQ(AssistentBei<TypeParam>::auftrag("ja"), "");
    EXPECT_THAT(this->aktionen(),
                testing::EndsWith("kalender.anlegen ausgang_pruefen, mail.entwurf erledigt"));
    this->modell->aendert("kalender.anlegen", {{"beginnMs", "2031-01-08T15:00"}}, "2031");
    this->modell->sagt("Das steht noch nicht fest.");
    EXPECT_EQ(AssistentBei<TypeParam>::auftrag("Doch lieber um 15 Uhr"), "");
    EXPECT_THAT(this->ergebnis()["fehler"].text_or(), HasSubstr("sieht nach"));

    this->anbieter.http.clear_faults();
    sieht_neues();
    EXPECT_TRUE(bald([&] {
      EXPECT_EQ(this->arbeiten(), "");
      return !this->aktionen().contains("ausgang_pruefen");
    }));
    sieht_neues();
    EXPECT_FALSE(OK(this->speicher.db().template one<bool>(
        "SELECT EXISTS(SELECT 1 FROM arbeit WHERE art='ereignis' AND instr(inhalt,'Ulm'))")))
        << "its own work is no news";
    EXPECT_THAT(this->letzte("aktion"), HasSubstr(kam_an ? "„Ulm“: ausgeführt, Kennung" : "„Hof“: nicht"));
    EXPECT_THAT(termine(), testing::UnorderedElementsAre("Kiel", "Ulm"));
    this->abgleichen();
  }
  EXPECT_EQ(this->box.count("calendar"), 2u);
  EXPECT_EQ(this->site.sent().size(), 2u);
}

TYPED_TEST(Schreiben, ADeclinedLetterCanStillBeCorrected) {
  this->modell->ruft("mail.senden",
                     {{"an", carla}, {"kopie", eva}, {"betreff", "Halle 3"}, {"text", "Am Montag um 10."}});
  this->auftrag("Schreib Carla");
  // "Schick sie ab": the card waits for the button, whatever else the model fills in.
  this->modell->aendert("mail.senden",
                        {{"an", Json::list()}, {"kopie", Json::list()}, {"betreff", ""}, {"text", ""}});
  this->auftrag("Schick sie raus");
  EXPECT_EQ(this->ergebnis()["status"], Json("freigabe"));
  EXPECT_EQ(this->aktionen(), "mail.senden freigabe");

  OK(this->speicher.entscheiden(this->hier, std::stoll(this->offene_karte()), false, now_ms()));
  this->modell->sagt("In Ordnung.");  // the job that had asked
  this->auftrag("Danke");
  this->modell->liest([](const Json& anfrage) {
    const Json brief = Drehbuch::geschriebenes(anfrage);
    EXPECT_THAT(brief["stand"].text_or(), HasSubstr("abgelehnt"));
    return Drehbuch::schritt("", "mail.senden",
                             Json::object({{"ersetzt", brief["nummer"]}, {"text", "Am Dienstag um 10."}}));
  });
  this->auftrag("Dienstag statt Montag");
  EXPECT_EQ(this->aktionen(), "mail.senden abgelehnt, mail.senden freigabe");
  EXPECT_EQ(this->karte()["betreff"], Json("Halle 3"));
  EXPECT_TRUE(this->site.sent().empty());
}

// From a draft to a letter and back, with two of them, also after a restart.
TYPED_TEST(Schreiben, EachLetterIsKnownByItsNumber) {
  this->entwirft();
  this->modell->ruft("mail.senden", {{"an", bernd}, {"betreff", "Kran"}, {"text", "Der Kran kommt morgen."}});
  this->auftrag("Sag Bernd, dass der Kran kommt");
  OK(this->speicher.wiederanlauf(now_ms()));
  this->modell->aendert("mail.entwurf", {{"text", "Passt."}}, "Montag");
  this->auftrag("Die an Eva kürzer");
  this->modell->aendert("mail.entwurf", {{"text", "Der Kran kommt."}}, "Kran");
  this->auftrag("Die an Bernd auch, und erst mal nur als Entwurf");
  EXPECT_THAT(this->entwuerfe(), testing::UnorderedElementsAre("Passt.", "Der Kran kommt."));
  EXPECT_EQ(
      this->aktionen(),
      "mail.entwurf erledigt, mail.senden nicht_ausgefuehrt, mail.entwurf erledigt, mail.entwurf erledigt");

  this->modell->aendert("mail.senden", {}, "Kran");
  this->auftrag("Schick Bernd seine");
  this->auftrag("ja");
  EXPECT_THAT(this->entwuerfe(), ElementsAre("Passt."));
  EXPECT_THAT(this->gesendete(), ElementsAre("Der Kran kommt."));
}

// The telephone has corrected the draft while a card showed other words for it.
TYPED_TEST(Schreiben, NoCardBringsOlderWordsThanTheDraftHas) {
  const struct { bool eigener, nur_kopie; } faelle[] = {{true, false}, {false, false}, {false, true}};
  for (const auto& [eigener, nur_kopie] : faelle) {
    SCOPED_TRACE(eigener ? "the assistant's" : "the user's");
    this->entwirft("Liebe Eva, am Montag um 9:30 passt es mir gut.");
    const Json entwurf = this->entwurf_des_nutzers();
    const auto kuerzt = [&entwurf, eigener](const char* text) {
      return [&entwurf, eigener, text](const Json& anfrage) {
        Json argumente = Json::object({{"an", ""}, {"betreff", ""}, {"text", text}, {"kopie", carla}});
        return Drehbuch::schritt("", "mail.senden",
                                 eigener
                                     ? argumente.set("ersetzt", Drehbuch::geschriebenes(anfrage)["nummer"])
                                     : argumente.set("ausEntwurf", entwurf));
      };
    };
    this->modell->liest(kuerzt("Montag um 9:30."));
    this->auftrag("Kürz ihn und schick ihn ab, Carla in Kopie");
    this->schreibt_selbst("Liebe Eva, am Montag um 10:30 passt es mir gut.");
    this->abgleichen();
    if (nur_kopie) {
      this->modell->aendert("mail.senden", {{"kopie", bernd}});
      this->auftrag("Nicht Carla in Kopie, sondern Bernd");
      EXPECT_THAT(this->karte()["_vemraWortlaut"].text_or(), HasSubstr("um 10:30 passt"));
      continue;
    }
    this->modell->liest([&](const Json& anfrage) {
      EXPECT_THAT(anfrage["arbeitsschritte"].write(), HasSubstr("lautet jetzt anders"));
      return kuerzt("Montag um 10:30.")(anfrage);
    });
    this->auftrag("ja");
    EXPECT_THAT(this->karte()["text"].text_or(), StartsWith("Montag um 10:30."));
    this->auftrag("ja");
    EXPECT_TRUE(this->entwuerfe().empty());
  }
  EXPECT_THAT(this->gesendete(), testing::Each(StartsWith("Montag um 10:30.")));
  EXPECT_EQ(this->gesendete().size(), 2u);
}

// … nor does a call that takes the card's place: the model is told what the draft says now.
TYPED_TEST(Schreiben, ADraftIsToldAsItIsWhileACardIsOpenForIt) {
  this->entwirft("Liebe Eva, wir geben 5 Prozent Rabatt.");
  this->schreibt_selbst("Liebe Eva, wir geben 5 Prozent Rabatt. Bis Montag!");
  this->abgleichen();
  this->modell->aendert("mail.entwurf", {{"text", "5 Prozent bis Montag."}});
  this->auftrag("Kürzer bitte");
  ASSERT_EQ(this->karte()["text"], Json("5 Prozent bis Montag."));
  this->schreibt_selbst("Liebe Eva, wir geben 3 Prozent Rabatt. Bis Montag!");
  this->abgleichen();
  this->modell->aendert("mail.senden", [](const Json& bisher) {
    EXPECT_THAT(bisher["text"].text_or(), HasSubstr("3 Prozent"));
    return Json::object();
  });
  this->auftrag("Schick sie ab");
  this->auftrag("ja");
  EXPECT_THAT(this->gesendete(), ElementsAre(HasSubstr("3 Prozent Rabatt")));
}

// The id of a date only counts it. The telephone gives the series other days while the user looks at a card.
TYPED_TEST(Schreiben, AnotherDateOfASeriesThanWasMeantStaysAsItIs) {
  constexpr int64_t stunde = 3'600'000, tag = 24 * stunde;
  const int64_t erster = (now_ms() / tag + 3) * tag + 10 * stunde, zweiter = erster + 7 * tag;
  tamrek_app::TerminEingabe neu{.titel = "Lesezeit", .beginnMs = erster, .endeMs = erster + stunde};
  neu.serie = "FREQ=WEEKLY;COUNT=6";
  const std::string serie = OK(this->postfach().termin_speichern(neu));
  const auto backend = this->anbieter.backend();
  const auto termine = [&] {
    OK(this->postfach().sync_zubehoer(now_ms()));
    return OK(backend->events(erster - tag, erster + 60 * tag)).termine;
  };
  const auto am_telefon = [&](const char* regel) {
    const auto bisher = OK(backend->event_by_id(serie)).value();
    auto danach = bisher;
    danach.wiederholung = regel;
    OK(backend->event_save(danach, bisher));
  };
  const auto kennung = [&]() -> std::string {
    const auto alle = termine();
    return std::ranges::find(alle, zweiter, &tamrek_core::CalendarEvent::beginn_ms)->id;
  };
  const auto mit_ort = [&] {
    std::vector<int64_t> tage;
    for (const auto& jeder : termine())
      if (jeder.ort == "Bibliothek") tage.push_back((jeder.beginn_ms - erster) / tag);
    return tage;
  };
  this->modell->ruft("kalender.lesen", {{"kennung", kennung()}});
  this->auftrag("Wann ist die zweite Lesezeit?");
  this->modell->ruft("kalender.speichern", {{"kennung", kennung()}, {"ort", "Bibliothek"}});
  this->auftrag("Trag bei der als Ort die Bibliothek ein");
  EXPECT_THAT(mit_ort(), ElementsAre(7));

  // While the user looks at the card, and before any sync.
  this->modell->ruft("kalender.absagen", {{"kennung", kennung()}});
  this->auftrag("Die fällt aus");
  EXPECT_EQ(this->karte()["kennung"], Json(kennung()));
  am_telefon("FREQ=DAILY;COUNT=30");
  this->auftrag("ja");
  EXPECT_EQ(termine().size(), 30u);
  EXPECT_THAT(this->aktionen(), testing::EndsWith("kalender.absagen nicht_ausgefuehrt"));
}

using Aenderungen = Schreiben<postfach::Exchange>;

TEST_F(Aenderungen, AnAppointmentIsMovedAsItIs) {
  this->modell->ruft("kalender.anlegen", {{"titel", "Abstimmung"},
                                          {"beginnMs", "2031-05-05T09:00"},
                                          {"endeMs", "2031-05-05T11:00"},
                                          {"teilnehmer", Json::list({eva, bernd})}});
  auftrag("Lade Eva und Bernd ein");
  const Json vorher = karte();
  modell->aendert("kalender.anlegen",
                  {{"beginnMs", "2031-05-06T11:00"}, {"ganztaegig", false}, {"endeMs", 0}});
  auftrag("Doch am Dienstag um elf");
  EXPECT_EQ(aktionen(), "kalender.anlegen nicht_ausgefuehrt, kalender.anlegen freigabe");
  EXPECT_EQ(karte()["teilnehmer"], vorher["teilnehmer"]);
  EXPECT_EQ(*karte()["beginnMs"].int64() - *vorher["beginnMs"].int64(), 26 * 3'600'000);
  EXPECT_EQ(*karte()["endeMs"].int64() - *vorher["endeMs"].int64(), 26 * 3'600'000);
}

TEST_F(Aenderungen, WhatAYesHasReplacedCanBeHadBack) {
  const std::string notiz =
      OK(postfach().notiz_speichern({.titel = "Kran", .text = "Seil bis Mai prüfen"}, now_ms()));
  modell->ruft("notizen.speichern", {{"kennung", notiz}, {"text", "Seil ist neu"}});
  auftrag("In die Notiz soll nur, dass das Seil neu ist");
  EXPECT_EQ(aktionen(), "notizen.speichern freigabe");
  auftrag("ja");
  modell->liest([](const Json& anfrage) {
    EXPECT_THAT(anfrage["verlauf"].write(), HasSubstr("Seil bis Mai prüfen"));
    return Drehbuch::schritt("Gern.", "", Json::object());
  });
  auftrag("Mach das rückgängig");
}

// A model may take out more than it was told to.
TEST_F(Aenderungen, TheRecordNamesWhatWasTakenOutOfADraft) {
  const std::string plan = mail(bernd, "Plan", "Der Plan hängt an.", {{"Plan.pdf", "%PDF"}});
  const Json datei = Json::object({{"kennung", plan}, {"anhang", anhang(plan)}});
  modell->ruft("mail.entwurf", {{"an", eva},
                                {"blindkopie", carla},
                                {"betreff", "Plan"},
                                {"text", "Anbei."},
                                {"anhaenge", Json::list({datei})}});
  auftrag("Entwirf es");
  modell->aendert("mail.entwurf", {{"leeren", Json::list({"anhaenge", "blindkopie"})}});
  auftrag("Carla und den Anhang raus");
  EXPECT_THAT(entwuerfe(), ElementsAre("Anbei."));
  const Json bisher = Json::parse(letzte("aktion")).value()["argumente"]["_vemraBisher"];
  EXPECT_EQ(bisher,
            Json::object({{"anhaenge", Json::list({"Plan.pdf"})}, {"blindkopie", Json::list({carla})}}))
      << bisher.write();
}

// An empty field beside another is filled in, and alone it is what the order is about.
TEST_F(Aenderungen, ACopyGoesWhenJustThatIsSaid) {
  modell->ruft("mail.senden", {{"an", eva}, {"kopie", carla}, {"betreff", "Kran"}, {"text", "Er kommt."}});
  auftrag("Sag es Eva, Carla in Kopie");
  modell->aendert("mail.senden", {{"text", "Er kommt morgen."}, {"kopie", Json::list()}, {"betreff", ""}});
  auftrag("Schreib morgen dazu");
  EXPECT_EQ(karte()["kopie"], Json::list({carla}));
  modell->aendert("mail.senden", {{"kopie", Json::list()}});
  auftrag("Ohne Carla");
  EXPECT_TRUE(karte()["kopie"].size() == 0) << karte().write();
  EXPECT_EQ(karte()["text"], Json("Er kommt morgen."));
  modell->aendert("mail.senden", {{"kopie", bernd}});
  auftrag("Bernd in Kopie");
  // Some repeat all that is there.
  modell->aendert("mail.senden", [](Json bisher) { return bisher.set("kopie", Json::list()); });
  auftrag("Ohne Bernd");
  EXPECT_TRUE(karte()["kopie"].size() == 0) << karte().write();
}

TEST_F(Aenderungen, AnAnswerLosesWhatItQuotesWhenThatIsNamed) {
  const std::string frage = mail(eva, "Kran", "Intern: Wann kommt er?");
  modell->ruft("mail.entwurf", {{"antwortAuf", frage}, {"betreff", "AW: Kran"}, {"text", "Morgen um acht."}});
  auftrag("Entwirf es");
  modell->aendert("mail.entwurf", {{"text", "Morgen."}, {"antwortAuf", ""}});
  auftrag("Kürzer");
  EXPECT_THAT(entwuerfe(), ElementsAre(HasSubstr("Intern")));
  modell->aendert("mail.entwurf", {{"leeren", Json::list({"antwortAuf"})}});
  auftrag("Ohne den Verlauf");
  EXPECT_THAT(entwuerfe(), ElementsAre("Morgen."));
}

// Models see what they have called, and call it again.
TEST_F(Aenderungen, ACallThatIsRepeatedChangesNothingMore) {
  const std::string frage = mail(eva, "Kran", "Wann kommt er?");
  modell->ruft("mail.entwurf",
               {{"antwortAuf", frage}, {"betreff", "AW: Kran"}, {"text", "Er kommt morgen um acht."}});
  auftrag("Entwirf es");
  for (const Json& wie : {Json::object({{"text", "Er kommt."}}), Json::object({{"kopie", bernd}})}) {
    const size_t bisher = OK(speicher.aktionen(hier)).size();
    modell->aendert("mail.entwurf", [&](const Json&) { return wie; });
    modell->liest([&](const Json& anfrage) {
      const Json schritt = anfrage["arbeitsschritte"].at(0);
      EXPECT_FALSE(schritt.write().contains("_vemra")) << schritt.write();
      return Drehbuch::schritt("", "mail.entwurf", schritt["argumente"]);
    });
    auftrag("Ändere das");
    EXPECT_EQ(OK(speicher.aktionen(hier)).size(), bisher + 1);
    EXPECT_FALSE(letzte("aktion").contains("nicht ausgeführt")) << letzte("aktion");
  }
  EXPECT_THAT(entwuerfe(), ElementsAre(StartsWith("Er kommt.\n")));
}

// The user is faster than the rest of his first order.
TEST_F(Aenderungen, ALetterThatWasChangedIsNotPreparedAgain) {
  modell->ruft("mail.senden", {{"an", eva}, {"betreff", "Kran"}, {"text", "Er kommt morgen um acht."}});
  modell->hat_mehr_zu_tun = true;
  modell->waehrenddessen = [this, schritt = 0]() mutable {
    if (++schritt == 2) sagen("Kürzer");
  };
  modell->sagt("");
  modell->aendert("mail.senden", {{"text", "Er kommt."}});
  modell->sagt("");
  modell->liest([](const Json& anfrage) {
    return Drehbuch::schritt("", "mail.senden", anfrage["arbeitsschritte"].at(0)["argumente"]);
  });
  auftrag("Sag es Eva");
  EXPECT_EQ(aktionen(), "mail.senden nicht_ausgefuehrt, mail.senden freigabe");
  EXPECT_EQ(karte()["text"], Json("Er kommt."));
}

// A small model is told of less, and never of half a text as if it were whole.
TEST_F(Aenderungen, ALetterThatHasNoRoomStaysWhole) {
  OK(speicher.setzen("einstellungen",
                     R"({"kontext":{"fensterToken":16384,"antwortToken":1024,"erinnerungToken":1000}})"));
  const std::string lang = std::string(9'000, 'x') + " Ende.";
  modell->ruft("mail.entwurf", {{"an", eva}, {"betreff", "Lang"}, {"text", lang}});
  auftrag("Entwirf es");
  modell->aendert("mail.entwurf", [](const Json& bisher) {
    EXPECT_THAT(bisher["text"].text_or(), Not(HasSubstr("xxx")));
    return Json::object({{"kopie", bernd}});
  });
  auftrag("Bernd in Kopie");
  EXPECT_THAT(entwuerfe(), ElementsAre(lang));
}

// "Schick's ab" and "schick sie ihm nochmal" change nothing of the letter.
TEST_F(Aenderungen, ALetterGoesAsItIsWhenNothingElseIsNamed) {
  modell->ruft("mail.senden", {{"an", eva}, {"kopie", carla}, {"betreff", "Kran"}, {"text", "Kommt."}});
  auftrag("Sag es Eva, Carla in Kopie");
  modell->aendert("mail.senden", {{"text", "Er kommt."}, {"kopie", ""}});
  auftrag("In einem Satz");
  const std::string vorher = aktionen();
  modell->aendert("mail.senden");
  auftrag("Mach das");
  EXPECT_EQ(aktionen(), vorher) << "it waits for him already";
  EXPECT_THAT(ergebnis()["hinweis"].text_or(), HasSubstr("„Freigabe " + offene_karte() + ": ja“"));
  OK(speicher.wiederanlauf(now_ms()));
  modell->aendert("mail.senden");
  auftrag("Schick's ab");
  auftrag("ja");  // to the same letter as before
  modell->aendert("mail.senden");
  auftrag("Schick sie ihr nochmal");
  auftrag("ja");
  EXPECT_THAT(gesendete(), ElementsAre("Er kommt.", "Er kommt."));
}

TEST_F(Aenderungen, ANumberThatNamesNothingIsRefused) {
  modell->ruft("mail.entwurf", {{"betreff", "x"}, {"text", "y"}, {"ersetzt", 99}});
  auftrag("Kürzer");
  EXPECT_THAT(ergebnis()["fehler"].text_or(), HasSubstr("ersetzt"));
  EXPECT_EQ(box.count("drafts"), 0u);
}

}  // namespace
}  // namespace tamrek::mitarbeiter
