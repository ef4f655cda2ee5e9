#include "store/nachrichten.h"
#include "hilfen.h"
#include "store/adressen.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/textindex.h"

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
    ok(upsert_message(store, message));
    const MessageRow row = ok(message_row(store, "konto", "m1")).value();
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
  const Empfaenger empfaenger = ok(empfaenger_von(store, "konto", "m1"));
  EXPECT_EQ(empfaenger.to, message.to);
  EXPECT_EQ(empfaenger.cc, message.cc);
  EXPECT_EQ(ok(message_count(store, "konto")), 1u);
  EXPECT_FALSE(ok(message_row(store, "", "m1")));
}

TEST_F(Nachrichten, RefreshingKeepsTheAnsweredMarkAndAnswerChangesTakeEffect) {
  Message message = nachricht("m1");
  message.anlass = AnlassTermin{1, 2, std::nullopt, Einladungsart::anfrage, Zusage::offen};
  ok(upsert_message(store, message));
  ok(set_antwort(store, "konto", "m1", Antwort::weitergeleitet));
  ok(set_zusage(store, "konto", "m1", Zusage::vorbehalt));
  ok(upsert_message(store, message));
  EXPECT_EQ(ok(message_row(store, "konto", "m1"))->antwort, Antwort::weitergeleitet);
  ok(set_read(store, "konto", "m1", true));
  ok(set_flagged(store, "konto", "m1", true));
  ok(set_kategorien(store, "konto", "m1", {" Neu ", ""}));
  const MessageRow row = ok(message_row(store, "konto", "m1")).value();
  EXPECT_TRUE(row.is_read && row.is_flagged);
  EXPECT_THAT(row.kategorien, ElementsAre(" Neu ", ""));
  EXPECT_EQ(std::get<AnlassTermin>(*row.anlass).zusage, Zusage::vorbehalt);
  EXPECT_THAT(ok(kategorien_in_gebrauch(store)), ElementsAre("Neu"));
}

TEST_F(Nachrichten, TextThatIsNotUtf8IsRefusedBeforeAnythingIsWritten) {
  Message message = nachricht("m1");
  message.to = {{"a@b.de", "\xff"}};
  const auto fehler = upsert_message(store, message).error();
  EXPECT_EQ(fehler.art(), StoreError::Art::datensatz);
  EXPECT_THAT(fehler.text(), testing::StartsWith("Beschädigter Datensatz: Empfängerliste unspeicherbar: "));
  EXPECT_EQ(ok(message_count(store, "konto")), 0u);
}

TEST_F(Nachrichten, ListsAreNewestFirstAndHoldOnlyTheBeginningOfTheText) {
  Message lang = nachricht("lang", 5000);
  lang.body_text = " \n\n Hallo\r\n\tWelt " + std::string(100'000, 'x');
  lang.body_html = "<p>";
  ok(upsert_message(store, lang));
  for (const char* id : {"b", "c", "a"}) ok(upsert_message(store, nachricht(id, 1000)));
  ok(upsert_message(store, nachricht("anderswo", 3000, "archiv")));
  ok(set_read(store, "konto", "c", true));

  const auto liste = ok(mailliste(store, "konto", "eingang"));
  EXPECT_THAT(ids(liste), ElementsAre("lang", "a", "c", "b"));  // reading "c" does not move it
  EXPECT_THAT(*liste[0].body_text, testing::StartsWith("Hallo Welt xxx"));
  EXPECT_LT(liste[0].body_text->size(), 1000u);
  EXPECT_FALSE(liste[0].body_html);
  EXPECT_THAT(ids(ok(mailliste(store, "konto", {}, 3))), ElementsAre("lang", "anderswo", "a"));
  EXPECT_THAT(ok(mailliste(store, "konto", {}, 0)), IsEmpty());

  const auto zaehler = ok(ordner_zaehler(store, "konto"));
  EXPECT_EQ(zaehler.at("eingang").gesamt, 4u);
  EXPECT_EQ(zaehler.at("eingang").ungelesen, 3u);
}

TEST_F(Nachrichten, ConversationsAreTheNewestMessagesOldestFirst) {
  for (int i = 1; i <= 4; ++i) {
    Message message = nachricht("f" + std::to_string(i), i);
    message.thread = "faden";
    message.body_text = std::string(5000, 'x');
    ok(upsert_message(store, message));
  }
  ok(upsert_message(store, nachricht("einzeln")));  // without a conversation: one of its own
  EXPECT_THAT(ids(ok(faden(store, "konto", "faden", 3))), ElementsAre("f2", "f3", "f4"));
  EXPECT_EQ(ok(faden(store, "konto", "faden", 1))[0].body_text->size(), 5000u);
  EXPECT_LT(ok(faden_leicht(store, "konto", "faden", 1))[0].body_text->size(), 1000u);
  EXPECT_THAT(ids(ok(faden(store, "konto", "einzeln", 9))), ElementsAre("einzeln"));
  EXPECT_THAT(ok(faden(store, "konto", "", 9)), IsEmpty());
}

TEST_F(Nachrichten, IndexRowsPlaceholdersAndDeletion) {
  Message leer = nachricht("leer", 0);
  leer.subject = leer.from.email = "";
  leer.from.name = leer.body_text = std::nullopt;
  ok(upsert_message(store, leer));
  Message ohne_namen = nachricht("m1");
  ohne_namen.from.name = "";
  ok(upsert_message(store, ohne_namen));
  EXPECT_THAT(ok(unvollstaendige_nachrichten(store, "konto", "eingang", 9)), ElementsAre("leer"));
  const auto zeilen = ok(textindex_offen(store, 0, 9));
  ASSERT_EQ(zeilen.size(), 2u);
  EXPECT_EQ(zeilen[1].nachricht->sender, "Eva@Firma.de");
  EXPECT_EQ(zeilen[1].nachricht->body_text, "Text von m1");
  EXPECT_THAT(ok(delete_messages_older_than(store, "konto", 1000)), ElementsAre("leer"));
  ok(austragen(store, tamrek_store::Eintragsart::mail, "konto", "m1"));
  EXPECT_EQ(ok(message_count(store, "konto")), 0u);
}

// More than one step of a removal: every id is answered once, and the full text goes along.
TEST_F(Nachrichten, AnAppointmentLeadsToItsNewestInvitation) {
  ok(set_mail_folders(store, "konto",
                      {{.id = "eingang", .account = "konto", .role = FolderRole::inbox},
                       {.id = "papierkorb", .account = "konto", .role = FolderRole::trash},
                       {.id = "ablage", .account = "konto", .role = FolderRole::other}}));
  const auto einladung = [&](const char* id, const char* ordner, int64_t wann, int64_t beginn,
                             Einladungsart art) {
    Message mail = nachricht(id, wann, ordner);
    mail.subject = "Einladung: Runde";
    mail.anlass = AnlassTermin{beginn, beginn + 10, std::nullopt, art, Zusage::offen};
    ok(upsert_message(store, mail));
  };
  einladung("frueher", "eingang", 1, 500, Einladungsart::anfrage);
  einladung("beantwortet", "papierkorb", 2, 500, Einladungsart::aktualisierung);
  einladung("abgesagt", "eingang", 3, 500, Einladungsart::absage);
  einladung("abgelegt", "ablage", 4, 500, Einladungsart::anfrage);
  einladung("andere", "eingang", 5, 600, Einladungsart::anfrage);
  EXPECT_EQ(ok(einladung_zu(store, "konto", "Runde", 500, 510)), "beantwortet");
  EXPECT_EQ(ok(einladung_zu(store, "konto", "Rede", 500, 510)), std::nullopt);
}

TEST(Loeschen, LargeMailboxesGoInSteps) {
  Ordner ordner;
  Store store = ok(Store::open(ordner.datei()));
  ok(ensure_account(store, "konto", "Ich"));
  ok(set_konto_wert(store, "konto", "protokoll", "ews"));
  const auto fuellen = [&] {
    for (int i = 0; i < 4100; ++i) ok(upsert_message(store, nachricht("m" + std::to_string(i), i)));
    ok(upsert_message(store, nachricht("andere", 1, "archiv")));
    Folder folder;
    folder.id = "eingang";
    ok(set_mail_folders(store, "konto", {folder}));
    ok(set_sync_state(store, "konto", "eingang", "marke", 1));
  };
  const auto verschieden = [](std::vector<std::string> ids) {
    return std::set<std::string>(ids.begin(), ids.end()).size() == ids.size() ? ids.size() : 0;
  };
  fuellen();
  EXPECT_EQ(verschieden(ok(ordner_leeren(store, "konto", {"eingang"}, {"eingang"}))), 4100u);
  EXPECT_THAT(ok(mail_folders(store, "konto")), IsEmpty());
  EXPECT_FALSE(ok(sync_state(store, "konto", "eingang")));
  EXPECT_EQ(ok(message_count(store, "konto")), 1u);
  fuellen();
  EXPECT_EQ(verschieden(ok(konto_leeren(store, "konto"))), 4101u);
  EXPECT_EQ(ok(konto_wert(store, "konto", "protokoll")), "ews");
  fuellen();
  EXPECT_EQ(verschieden(ok(delete_account(store, "konto"))), 4101u);
  EXPECT_THAT(ok(accounts(store)), IsEmpty());
  EXPECT_FALSE(ok(konto_wert(store, "konto", "protokoll")));
  EXPECT_EQ(befund(ordner.datei()), "ok");
}

}  // namespace
}  // namespace tamrek_store
