#include "app/dto/mail.h"

#include <future>
#include <thread>

#include "app/dto/konto.h"
#include "app/konto.h"
#include "app/leser/ablage.h"
#include "app/leser/aenderungen.h"
#include "app/leser/dto.h"
#include "app/leser/mail.h"
#include "app/leser/suche.h"
#include "app/texte.h"
#include "leser/hilfen.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/protokoll.h"
#include "store/umzug.h"

using namespace tamrek_app;
using tamrek_core::FolderRole;

TEST(Texte, APreviewIsCutAtTheEndOfAWord) {
  const std::string lang(200, 'x');
  EXPECT_EQ(preview("  ein \n\n  Wort\t", 90), "ein Wort");
  EXPECT_EQ(preview(lang.substr(0, 90), 90), lang.substr(0, 90));
  EXPECT_EQ(preview(lang, 90), lang.substr(0, 90) + " …");
  EXPECT_EQ(preview(lang.substr(0, 60) + " " + lang, 90), lang.substr(0, 60) + " …");
  EXPECT_EQ(preview(lang.substr(0, 30) + " " + lang, 90),
            lang.substr(0, 30) + " " + lang.substr(0, 59) + " …");
  std::string umlaute;
  for (int i = 0; i < 91; ++i) umlaute += "ä";
  EXPECT_EQ(preview(umlaute, 90), umlaute.substr(0, 180) + " …");
}

TEST(Texte, Initials) {
  for (auto [label, erwartet] :
       std::initializer_list<std::pair<const char*, const char*>>{{"Nord Ost Sued", "NO"},
                                                                  {" \u00a0 ", "?"},
                                                                  {"", "?"},
                                                                  {"eva@firma.de", "E"},
                                                                  {"(Örtel) ßtraße", "ÖSS"},
                                                                  {"-- Eva", "E"},
                                                                  {"-- ** Eva", "?"}})
    EXPECT_EQ(initials(label), erwartet) << label;
}

TEST(Texte, NameAndAddress) {
  struct {
    const char *text, *adresse;
    std::optional<std::string> name;
  } faelle[] = {{" \"Muster, Eva\" < eva@firma.de > ", "eva@firma.de", "Muster, Eva"},
                {" eva@firma.de ", "eva@firma.de", std::nullopt},
                {"\" \" <eva@firma.de>", "eva@firma.de", std::nullopt},
                {"a> eva <b", "a> eva <b", std::nullopt},
                // Nobody may be left out: two are no address.
                {"Eva <eva@x.de>; Paul <p@x.de>", "Eva <eva@x.de>; Paul <p@x.de>", std::nullopt},
                {"Eva <eva@x.de>, p@x.de", "Eva <eva@x.de>, p@x.de", std::nullopt}};
  for (const auto& fall : faelle) {
    EXPECT_EQ(blanke_adresse(fall.text), fall.adresse);
    EXPECT_EQ(name_vor_adresse(fall.text), fall.name) << fall.text;
  }
}

TEST_F(LeserTest, FoldersInTheUsersOrderWithBothCounts) {
  ok(set_mail_folders(store, ich,
                      {ordner("a", "A", FolderRole::inbox, 70), ordner("b", "B", FolderRole::other),
                       ordner("c", "C", FolderRole::sent), ordner("d", "D", FolderRole::other)}));
  auto gelesen = nachricht("1", 1, "a");
  gelesen.is_read = true;
  ok(upsert_message(store, gelesen));
  ok(upsert_message(store, nachricht("2", 2, "a")));
  ok(folder_reihenfolge(leser, {"c", "a"}));
  ok(folder_favorit(leser, {}, "c", true));

  const auto folders = ok(tamrek_app::folders(leser, {}));
  EXPECT_THAT(tamrek_store::ids(folders), ElementsAre("c", "a", "b", "d"));
  EXPECT_TRUE(folders[0].favorit);
  EXPECT_EQ(folders[0].role, "sent");
  EXPECT_EQ(folders[1].total, 2u);
  EXPECT_EQ(folders[1].unread, 1u);
  EXPECT_EQ(folders[1].onlineTotal, 70u);
}

TEST_F(LeserTest, AMessageWithAllThatThePagesShow) {
  auto message = nachricht("1", 5);
  message.body_text = "Hallo\r\n\r\n\n\nzwei  \tWorte\r\nweiter";
  message.body_html = "<p>Hallo</p>";
  message.cc = {{"cc@firma.de", "Cc"}};
  message.attachments = {{"x", "plan\u202E.pdf", "application/pdf", 12}};
  message.from.name = "";
  message.antwort = tamrek_core::Antwort::allen_geantwortet;
  message.anlass = tamrek_core::AnlassTermin{.start = 7,
                                             .einladung = tamrek_core::Einladungsart::aktualisierung,
                                             .zusage = tamrek_core::Zusage::organisator};
  ok(upsert_message(store, message));

  const std::string kopf =
      R"({"id":"1","folder":"eingang","thread":"1",)"
      R"("fromLabel":"Eva@Firma.de","fromEmail":"Eva@Firma.de","initials":"E",)"
      R"("an":"ich@firma.de","subject":"Betreff 1","preview":"Hallo zwei Worte weiter","receivedAt":5,)"
      R"("isRead":false,"isFlagged":false,"hasAttachments":false,"antwort":"allen","anlass":{"art":"termin",)"
      R"("start":7,"ende":null,"ort":null,"einladung":"aktualisierung","zusage":"organisator",)"
      R"("beantwortbar":false},"kategorien":[])";
  EXPECT_EQ(base::to_json(ok(messages(leser, {}, std::nullopt, 10))), "[" + kopf + "}]");
  EXPECT_EQ(base::to_json(ok(messages(leser, {}, "eingang", 10))), "[" + kopf + "}]");
  EXPECT_EQ(base::to_json(ok(messages(leser, {}, "eingang", 10, 1))), "[]");
  EXPECT_EQ(base::to_json(ok(messages(leser, {}, "leer", 10))), "[]");
  EXPECT_EQ(base::to_json(ok(tamrek_app::message(leser, {}, "1"))),
            kopf + R"(,"body":["Hallo","zwei  \tWorte\nweiter"],"html":"<p>Hallo</p>",)"
                   R"("anListe":[{"name":null,"email":"ich@firma.de"}],)"
                   R"("ccListe":[{"name":"Cc","email":"cc@firma.de"}],)"
                   R"("anhaenge":[{"id":"x","name":"plan.pdf","groesse":12,"art":"application/pdf"}],)"
                   R"("bccListe":[]})");
  EXPECT_EQ(ok(tamrek_app::message(leser, {}, "2")), std::nullopt);
  EXPECT_EQ(ok(tamrek_app::message(leser, "", "1")), std::nullopt);  // an empty account is one of its own
}

TEST_F(LeserTest, WhoHasAListGetsOnlyWhatIsDifferent) {
  for (int i = 1; i <= 4; ++i) ok(upsert_message(store, nachricht(std::to_string(i), i)));
  const auto lesen = [&](const std::vector<uint64_t>& kennt) {
    return ok(base::from_json<ListenneuesDto>(ok(listenneues_json(leser, {}, "eingang", 10, 0, kennt)).text));
  };
  const ListenneuesDto erste = lesen({});
  EXPECT_THAT(erste.reihe, ElementsAre(-1, -1, -1, -1));
  ASSERT_THAT(erste.staende, testing::SizeIs(4));
  EXPECT_THAT(lesen(erste.staende).reihe, ElementsAre(0, 1, 2, 3));

  // One arrives, one goes, and one is read.
  ok(upsert_message(store, nachricht("5", 5)));
  ok(austragen(store, tamrek_store::Eintragsart::mail, "ich@firma.de", "3"));
  auto gelesen = nachricht("1", 1);
  gelesen.is_read = !gelesen.is_read;
  ok(upsert_message(store, gelesen));
  const ListenneuesDto zweite = lesen(erste.staende);
  EXPECT_THAT(zweite.reihe, ElementsAre(-1, 0, 2, -1));
  ASSERT_THAT(zweite.neue, testing::SizeIs(2));
  EXPECT_EQ(zweite.neue[0].id, "5");
  EXPECT_EQ(zweite.neue[1].id, "1");
  EXPECT_NE(zweite.staende[1], erste.staende[3]);
}

TEST_F(LeserTest, WithoutAMainAccountAllIsEmptyButNothingWrong) {
  ok(upsert_message(store, nachricht("1", 5)));
  ok(set_meta(store, "ms_konto", " "));
  EXPECT_EQ(ok(hauptkonto(leser)), std::nullopt);
  EXPECT_THAT(ok(messages(leser, {}, std::nullopt, 10)), IsEmpty());
  EXPECT_FALSE(ok(konten_uebersicht(leser)).at(0).verbunden);
  ok(set_eingeklappt(leser, true));
  EXPECT_TRUE(ok(eingeklappt(leser)));
}

TEST_F(LeserTest, KindsOfMailboxes) {
  EXPECT_EQ(ok(postfacharten(leser)), "1× Microsoft 365");
  for (const char* konto : {"a", "b", "c"}) ok(ensure_account(store, konto, konto));
  ok(set_konto_wert(store, "a", "protokoll", "ews"));
  ok(set_konto_wert(store, "b", "protokoll", "eas"));
  ok(set_konto_wert(store, "c", "protokoll", "graph-geteilt"));
  EXPECT_EQ(ok(postfacharten(leser)), "2× Exchange, 1× Microsoft 365, 1× anderes");
  EXPECT_EQ(ok(postfacharten(ok(Leser::fluechtig()))), "keins verbunden");
}

TEST_F(LeserTest, PlacesToSearch) {
  ok(ensure_account(store, "andere", "Andere"));
  ok(set_mail_folders(
      store, ich,
      {ordner("eingang", "Eingang", FolderRole::inbox), ordner("weg", "Papierkorb", FolderRole::trash)}));
  ok(upsert_message(store, nachricht("1", 1)));
  ok(upsert_message(store, nachricht("2", 2, "projekt")));
  ok(upsert_message(store, nachricht("3", 3, "weg")));
  auto fremd = nachricht("4", 4);
  fremd.account = "andere";
  ok(upsert_message(store, fremd));

  auto suche = [&](std::string weite, Kontowahl konto = {}, std::optional<std::string> ordner = {}) {
    return tamrek_app::suche(
        leser, {.anfrage = "betreff", .weite = weite, .konto = konto, .ordner = ordner, .grenze = 1});
  };
  const auto hier = ok(suche(""));
  EXPECT_EQ(hier.gesamt, 2u);
  EXPECT_EQ(hier.treffer.size(), 1u);
  EXPECT_EQ(hier.bereich, "postfach");
  EXPECT_EQ(ok(suche(" ORDNER ", " ", "eingang")).gesamt, 1u);
  EXPECT_EQ(ok(suche("Alles")).gesamt, 3u);
  EXPECT_EQ(ok(suche("konto", "andere")).gesamt, 1u);
  EXPECT_EQ(klage(suche("ordner")), "Ablage: Für die Suche im Ordner muss einer gewählt sein.");
  ok(set_meta(store, "ms_konto", ""));
  EXPECT_THAT(klage(suche("")), testing::HasSubstr("Es ist kein Postfach verbunden"));
  EXPECT_EQ(ok(suche("alles")).gesamt, 3u);
}

TEST_F(LeserTest, FindingTheAnswer) {
  auto im_faden = [&](std::string id, int64_t wann, std::string folder, std::string von) {
    auto message = nachricht(std::move(id), wann, std::move(folder));
    message.thread = "f";
    message.from = {std::move(von), std::nullopt};
    ok(upsert_message(store, message));
  };
  auto hinweis = [&] { return ok(antwort_suchen(leser, {}, "frage")).hinweis; };
  im_faden("frage", 10, "eingang", "eva@firma.de");
  EXPECT_THAT(hinweis(), testing::HasSubstr("Ein Ordner „Gesendet“ ist in diesem Postfach nicht bekannt"));

  ok(set_mail_folders(store, ich,
                      {ordner("raus", "Gesendet", FolderRole::sent, 120),
                       ordner("entwurf", "Entwürfe", FolderRole::drafts)}));
  EXPECT_EQ(
      hinweis(),
      "Die Antwort liegt nicht im lokalen Bestand; der Ordner „Gesendet“ ist nicht abgeglichen (0 von 120 "
      "Nachrichten).");
  im_faden("frueher", 9, "raus", ich);
  im_faden("entwurf", 11, "entwurf", ich);
  im_faden("fremd", 12, "eingang", "eva@firma.de");
  EXPECT_EQ(
      hinweis(),
      "Im lokalen Bestand steht keine Antwort in diesem Gesprächsfaden. Der Ordner „Gesendet“ hat 1 von "
      "120 Nachrichten hier — wurde von einem anderen Gerät geantwortet, fehlt sie noch.");
  im_faden("alias", 13, "raus", "alias@firma.de");
  im_faden("abgelegt", 14, "projekt", "ICH@firma.de");
  const auto antworten = ok(antwort_suchen(leser, {}, "frage"));
  EXPECT_THAT(tamrek_store::ids(antworten.treffer), ElementsAre("abgelegt", "alias"));
  EXPECT_EQ(antworten.treffer[0].woher, "eigen");
  EXPECT_EQ(antworten.treffer[1].woher, "gesendet");
  EXPECT_THAT(antworten.hinweis, testing::HasSubstr("nur zum Teil abgeglichen (2 von 120 Nachrichten)"));
  EXPECT_EQ(klage(antwort_suchen(leser, {}, "x")), "Nachricht x nicht gefunden");
}

TEST_F(LeserTest, AConversationIsNoLongerThanAskedFor) {
  for (int i = 0; i < 4; ++i) {
    auto message = nachricht(std::to_string(i), i);
    message.thread = "f";
    ok(upsert_message(store, message));
  }
  EXPECT_THAT(tamrek_store::ids(ok(buero_gespraech(leser, {}, "0", 2))), ElementsAre("2", "3"));
  EXPECT_THAT(tamrek_store::ids(ok(buero_gespraech(leser, {}, "0", 0))), ElementsAre("3"));
}

TEST(Aenderungen, FindAMessageThatIsJustGettingAnotherId) {
  const Ordner ordner;
  const auto oeffnen = [&] { return ok(tamrek_store::Store::open(ordner.datei())); };
  auto fenster = oeffnen(), postausgang = oeffnen();
  ok(ensure_account(fenster, "konto", "Anna"));
  ok(upsert_message(fenster, tamrek_store::nachricht("damals")));
  ok(set_mail_folders(fenster, "konto", {{.id = "archiv"}}));
  const std::string umzug = ok(verschieben(fenster, "konto", "damals", "archiv", 1));
  std::future<Result<void>> klick;
  ok(postausgang.gebuendelt([&]() -> tamrek_store::Result<void> {
    klick =
        std::async(std::launch::async, [&] { return markiert_setzen(fenster, "konto", "damals", true, 2); });
    while (postausgang.db().protokoll().wartende == 0) std::this_thread::yield();
    TRY(mark_done_mit_kennung(postausgang, umzug, 2, "heute"));
    return umbenennen(postausgang, tamrek_store::Eintragsart::mail, "konto", "damals", "heute");
  }));
  ok(klick.get());
  EXPECT_TRUE(ok(message_row(fenster, "konto", "heute"))->is_flagged);
}
