#include "hilfen.h"

namespace tamrek_store {
namespace {

using namespace tamrek_core;

struct Nachrichten : testing::Test {
  Store store = ok(Store::open_in_memory([] { return int64_t{77}; }));
};

TEST_F(Nachrichten, ComeBackAsTheyWereStored) {
  Message message = nachricht("m1");
  message.thread = "faden";
  message.is_flagged = message.has_attachments = true;
  message.antwort = Antwort::allen_geantwortet;
  message.kategorien = {"Wichtig", "Änderung \"x\""};
  message.to = {{"ich@firma.de", " "}, {"max@firma.de", "Max"}};
  message.cc = {{"cc@firma.de", std::nullopt}};
  message.attachments = {{"a1", "Plan.pdf", "application/pdf", 5'000'000'000}};
  message.extensions = {{"graph.x", "y"}};
  message.body_html = "";
  for (int i = 0; i < 100; ++i) *message.body_html += "<p>Text " + std::to_string(i) + "</p>";  // gets packed
  const std::optional<Anlass> anlaesse[] = {
      std::nullopt,
      AnlassAufgabe{},
      AnlassAufgabe{5},
      AnlassTermin{1, std::nullopt, std::nullopt, std::nullopt, Zusage::offen},
      AnlassTermin{1, 2, "Raum 1", Einladungsart::absage, Zusage::organisator},
  };
  for (const auto& anlass : anlaesse) {
    message.anlass = anlass;
    ok(store.upsert_message(message));
    const MessageRow row = ok(store.message_row("konto", "m1")).value();
    EXPECT_EQ(row.anlass, anlass);
    EXPECT_EQ(row, (MessageRow{{"faden", message.kategorien},
                               "m1",
                               "eingang",
                               1000,
                               false,
                               true,
                               true,
                               Antwort::allen_geantwortet,
                               "Eva@Firma.de",
                               "Eva Muster",
                               "Betreff m1",
                               "ich@firma.de, Max <max@firma.de>",
                               anlass,
                               message.attachments,
                               "Text von m1",
                               message.body_html}));
  }
  const Empfaenger empfaenger = ok(store.empfaenger_von("konto", "m1"));
  EXPECT_EQ(empfaenger.to, message.to);
  EXPECT_EQ(empfaenger.cc, message.cc);
  EXPECT_EQ(ok(store.message_count("konto")), 1u);
  EXPECT_FALSE(ok(store.message_row("", "m1")));
}

TEST_F(Nachrichten, RefreshingKeepsTheAnsweredMarkAndAnswerChangesTakeEffect) {
  Message message = nachricht("m1");
  message.anlass = AnlassTermin{1, 2, std::nullopt, Einladungsart::anfrage, Zusage::offen};
  ok(store.upsert_message(message));
  ok(store.set_antwort("konto", "m1", Antwort::weitergeleitet));
  ok(store.set_zusage("konto", "m1", Zusage::vorbehalt));
  ok(store.upsert_message(message));
  EXPECT_EQ(ok(store.message_row("konto", "m1"))->antwort, Antwort::weitergeleitet);
  ok(store.set_read("konto", "m1", true));
  ok(store.set_flagged("konto", "m1", true));
  ok(store.set_kategorien("konto", "m1", {" Neu ", ""}));
  const MessageRow row = ok(store.message_row("konto", "m1")).value();
  EXPECT_TRUE(row.is_read && row.is_flagged);
  EXPECT_THAT(row.kategorien, ElementsAre(" Neu ", ""));
  EXPECT_EQ(std::get<AnlassTermin>(*row.anlass).zusage, Zusage::vorbehalt);
  EXPECT_THAT(ok(store.kategorien_in_gebrauch()), ElementsAre("Neu"));
}

TEST_F(Nachrichten, TextThatIsNotUtf8IsRefusedBeforeAnythingIsWritten) {
  Message message = nachricht("m1");
  message.to = {{"a@b.de", "\xff"}};
  const auto fehler = store.upsert_message(message).error();
  EXPECT_EQ(fehler.art(), StoreError::Art::datensatz);
  EXPECT_THAT(fehler.text(), testing::StartsWith("Beschädigter Datensatz: Empfängerliste unspeicherbar: "));
  EXPECT_EQ(ok(store.message_count("konto")), 0u);
}

TEST_F(Nachrichten, ListsAreNewestFirstAndHoldOnlyTheBeginningOfTheText) {
  Message lang = nachricht("lang", 5000);
  lang.body_text = " \n\n Hallo\r\n\tWelt " + std::string(100'000, 'x');
  lang.body_html = "<p>";
  ok(store.upsert_message(lang));
  for (const char* id : {"b", "c", "a"}) ok(store.upsert_message(nachricht(id, 1000)));
  ok(store.upsert_message(nachricht("anderswo", 3000, "archiv")));
  ok(store.set_read("konto", "c", true));

  const auto liste = ok(mailliste(store, "konto", "eingang"));
  EXPECT_THAT(ids(liste), ElementsAre("lang", "a", "c", "b"));  // reading "c" does not move it
  EXPECT_THAT(*liste[0].body_text, testing::StartsWith("Hallo Welt xxx"));
  EXPECT_LT(liste[0].body_text->size(), 1000u);
  EXPECT_FALSE(liste[0].body_html);
  EXPECT_THAT(ids(ok(mailliste(store, "konto", {}, 3))), ElementsAre("lang", "anderswo", "a"));
  EXPECT_THAT(ok(mailliste(store, "konto", {}, 0)), IsEmpty());

  const auto zaehler = ok(store.ordner_zaehler("konto"));
  EXPECT_EQ(zaehler.at("eingang").gesamt, 4u);
  EXPECT_EQ(zaehler.at("eingang").ungelesen, 3u);
}

TEST_F(Nachrichten, ConversationsAreTheNewestMessagesOldestFirst) {
  for (int i = 1; i <= 4; ++i) {
    Message message = nachricht("f" + std::to_string(i), i);
    message.thread = "faden";
    message.body_text = std::string(5000, 'x');
    ok(store.upsert_message(message));
  }
  ok(store.upsert_message(nachricht("einzeln")));  // without a conversation: one of its own
  EXPECT_THAT(ids(ok(store.faden("konto", "faden", 3))), ElementsAre("f2", "f3", "f4"));
  EXPECT_EQ(ok(store.faden("konto", "faden", 1))[0].body_text->size(), 5000u);
  EXPECT_LT(ok(store.faden_leicht("konto", "faden", 1))[0].body_text->size(), 1000u);
  EXPECT_THAT(ids(ok(store.faden("konto", "einzeln", 9))), ElementsAre("einzeln"));
  EXPECT_THAT(ok(store.faden("konto", "", 9)), IsEmpty());
}

TEST_F(Nachrichten, IndexRowsPlaceholdersAndDeletion) {
  Message leer = nachricht("leer", 0);
  leer.subject = leer.from.email = "";
  leer.from.name = leer.body_text = std::nullopt;
  ok(store.upsert_message(leer));
  Message ohne_namen = nachricht("m1");
  ohne_namen.from.name = "";
  ok(store.upsert_message(ohne_namen));
  EXPECT_THAT(ok(store.unvollstaendige_nachrichten("konto", "eingang", 9)), ElementsAre("leer"));
  const auto zeilen = ok(store.indexzeilen("konto", {"m1", "fehlt"}));
  ASSERT_EQ(zeilen.size(), 1u);
  EXPECT_EQ(zeilen[0].sender, "Eva@Firma.de");
  EXPECT_EQ(zeilen[0].body_text, "Text von m1");
  EXPECT_THAT(ok(store.delete_messages_older_than("konto", 1000)), ElementsAre("leer"));
  ok(store.delete_message("konto", "m1"));
  EXPECT_EQ(ok(store.message_count("konto")), 0u);
}

// More than one step of a removal: every id is answered once, and the full text goes along.
TEST(Loeschen, LargeMailboxesGoInSteps) {
  Ordner ordner;
  Store store = ok(Store::open(ordner.datei()));
  ok(store.ensure_account("konto", "Ich", "ich@firma.de", "graph"));
  ok(store.set_konto_wert("konto", "protokoll", "ews"));
  const auto fuellen = [&] {
    for (int i = 0; i < 4100; ++i) ok(store.upsert_message(nachricht("m" + std::to_string(i), i)));
    ok(store.upsert_message(nachricht("andere", 1, "archiv")));
    Folder folder;
    folder.id = "eingang";
    ok(store.set_folders("konto", {folder}));
    ok(store.set_sync_state("konto", "eingang", "marke", 1));
  };
  const auto verschieden = [](std::vector<std::string> ids) {
    return std::set<std::string>(ids.begin(), ids.end()).size() == ids.size() ? ids.size() : 0;
  };
  fuellen();
  EXPECT_EQ(verschieden(ok(store.ordner_leeren("konto", {"eingang"}, {"eingang"}))), 4100u);
  EXPECT_THAT(ok(store.folders("konto")), IsEmpty());
  EXPECT_FALSE(ok(store.sync_state("konto", "eingang")));
  EXPECT_EQ(ok(store.message_count("konto")), 1u);
  fuellen();
  EXPECT_EQ(verschieden(ok(store.konto_leeren("konto"))), 4101u);
  EXPECT_EQ(ok(store.konto_wert("konto", "protokoll")), "ews");
  fuellen();
  EXPECT_EQ(verschieden(ok(store.delete_account("konto"))), 4101u);
  EXPECT_THAT(ok(store.accounts()), IsEmpty());
  EXPECT_FALSE(ok(store.konto_wert("konto", "protokoll")));
  EXPECT_EQ(befund(ordner.datei()), "ok");
}

// Earlier only the preview of an HTML mail was kept as its text.
TEST_F(Nachrichten, APreviewIsReplacedByTheWholeText) {
  Message mail = nachricht("m1");
  mail.body_text = "Anfang";
  mail.body_html = "<p>Anfang</p>";
  for (int i = 0; i < 100; ++i) *mail.body_html += "<p>Zeile " + std::to_string(i) + "</p>";
  ok(store.upsert_message(mail));
  ok(store.set_meta("kurztexte", "1000"));
  while (ok(store.kurztexte_ergaenzen(1, 5)))
    ;
  EXPECT_TRUE(ok(store.message_row("konto", "m1"))->body_text->contains("Zeile 99"));
  EXPECT_EQ(ok(store.volltext_suchen("\"zeile\"", "", "", {}, 9, false)).gesamt, 1u);
  EXPECT_TRUE(ok(store.embed_queued("konto/m1")));
}

}  // namespace
}  // namespace tamrek_store
