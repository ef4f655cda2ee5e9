#include "hilfen.h"
#include "store/verirrtes.h"
#include "store/verschluesselung.h"

// Settings, folders, outbox, embedding queue, appointments, tasks, notes and assistant results.
namespace tamrek_store {
namespace {

using namespace tamrek_core;

struct Eintraege : testing::Test {
  Store store = ok(Store::open_in_memory());
};

TEST_F(Eintraege, SettingsAndAccounts) {
  EXPECT_FALSE(ok(store.meta("a")));
  ok(store.set_meta("a", "1"));
  ok(store.set_meta("a", std::string("x\0y", 3)));
  EXPECT_EQ(ok(store.meta("a")), std::string("x\0y", 3));
  ok(store.set_konto_wert("", "k", ""));  // the empty account holds settings like any other
  EXPECT_EQ(ok(store.konto_wert("", "k")), "");
  ok(store.ensure_account("b", "Büro", "b@x.de", "ews"));
  ok(store.ensure_account("b", "Anders", "", ""));
  ok(store.ensure_account("a", "Privat", "", ""));
  ok(store.set_konto_wert("b", "protokoll", "ews"));
  ok(store.upsert_message(nachricht("m")));
  EXPECT_THAT(ok(store.accounts()), ElementsAre("a", "b"));
  const auto konten = ok(store.account_uebersicht());
  EXPECT_EQ(konten.at(1).display_name + konten[1].protokoll + konten[0].protokoll, "Büroewsgraph");
}

TEST_F(Eintraege, FoldersKeepTheirOrderAndTheUsersSettings) {
  const auto folder = [](std::string id, FolderRole role, std::optional<std::string> parent) {
    Folder folder;
    folder.id = folder.name = std::move(id);
    folder.account = "konto";
    folder.role = role;
    folder.parent = std::move(parent);
    folder.total = 3;
    return folder;
  };
  const std::vector<Folder> folders = {folder("z", FolderRole::inbox, std::nullopt),
                                       folder("a", FolderRole::other, "z")};
  ok(store.set_folder_favorit("konto", "z", true));
  ok(store.set_folder_rang("konto", "z", -4));
  ok(store.set_folder_rang("konto", "a", std::nullopt));
  ok(store.set_folders("konto", {folders[0], folders[1], folders[0]}));  // a provider names one twice
  EXPECT_EQ(ok(store.folders("konto")), folders);
  const auto einstellungen = ok(store.folder_settings("konto"));
  EXPECT_TRUE(einstellungen.at("z").favorit);
  EXPECT_EQ(einstellungen.at("z").rang, -4);
  EXPECT_FALSE(einstellungen.at("a").rang);
}

TEST_F(Eintraege, InventoryFindsWhatTheServerNoLongerNames) {
  ok(store.set_sync_state("konto", "eingang", "t1", 1));
  ok(store.set_sync_state("konto", "eingang", "t2", 2));
  EXPECT_EQ(ok(store.sync_state("konto", "eingang")), "t2");
  for (const char* id : {"a", "b", "c"}) ok(store.upsert_message(nachricht(id)));
  EXPECT_FALSE(ok(store.baseline_offen("konto", "eingang")));
  ok(store.baseline_merken("konto", "eingang", {"von früher"}));
  ok(store.baseline_beginnen("konto", "eingang"));
  EXPECT_TRUE(ok(store.baseline_offen("konto", "eingang")));
  ok(store.baseline_merken("konto", "eingang", {"b", "b", "neu"}));
  const auto genannt = ok(store.baseline_stand("konto", "eingang"));
  EXPECT_THAT(genannt, ElementsAre("b", "neu"));
  EXPECT_THAT(ok(store.nicht_genannte("konto", "eingang", genannt)), ElementsAre("a", "c"));
  ok(store.baseline_abschliessen("konto", "eingang"));
  EXPECT_FALSE(ok(store.baseline_offen("konto", "eingang")));
}

TEST_F(Eintraege, OutboxOffersNewJobsBeforeStuckOnes) {
  EXPECT_TRUE(ok(store.enqueue(brief("a"))));
  EXPECT_FALSE(ok(store.enqueue(brief("a", 2))));
  for (const char* marke : {"z", "b"}) ok(store.enqueue(brief(marke, 5)));
  for (uint32_t i = 1; i <= 4; ++i) EXPECT_EQ(ok(store.mark_failed("a", "Netz")), i);
  const auto reihe = [&] {
    std::string marken;
    for (const Auftrag& auftrag : ok(store.pending("konto", 9))) marken += auftrag.client_token;
    return marken;
  };
  EXPECT_EQ(reihe(), "azb");
  EXPECT_EQ(ok(store.mark_failed("a", "Netz")), 5u);
  EXPECT_EQ(reihe(), "zba");
  EXPECT_EQ(ok(store.outbox_stand(5)).haengend, 1u);
  EXPECT_EQ(ok(store.outbox_offen("konto"))[0].last_error, "Netz");
  ok(store.outbox_zuruecksetzen("a"));
  EXPECT_EQ(reihe(), "azb");
  ok(store.mark_dead("z", "nie", 7));
  EXPECT_EQ(reihe(), "abz");

  ok(store.mark_done_mit_kennung("a", 9, "neue-id"));
  EXPECT_EQ(reihe(), "bz");
  EXPECT_EQ(ok(store.outbox_stand_von("a"))->new_id, "neue-id");
  EXPECT_TRUE(ok(store.outbox_stand_von("a"))->erledigt);
  EXPECT_FALSE(ok(store.outbox_verwerfen_falls_offen("a")));
  EXPECT_FALSE(ok(store.enqueue(brief("a"))));  // never sent twice
  {
    const auto unterwegs = ok(store.outbox_beginnen("b"));
    EXPECT_TRUE(unterwegs);
    EXPECT_FALSE(ok(store.outbox_beginnen("b")));  // by one at a time
    EXPECT_FALSE(ok(store.outbox_verwerfen_falls_offen("b")));
  }
  EXPECT_TRUE(ok(store.outbox_verwerfen_falls_offen("b")));
  EXPECT_EQ(ok(store.mark_failed("b", "weg")), 0u);
  ok(store.outbox_verwerfen("z"));
  EXPECT_EQ(ok(store.outbox_stand(0)).offen, 0u);
}

TEST_F(Eintraege, EmbeddingQueueGivesUpAndStartsOver) {
  ok(store.enqueue_embedding("k/1", "k", "Betreff\nText", 1));
  ok(store.enqueue_embedding("k/2", "k", "nur eine Zeile", 2));
  for (uint32_t i = 1; i <= 5; ++i) EXPECT_EQ(ok(store.embed_failed("k/1", "Modell")), i);
  EXPECT_FALSE(ok(store.embed_queued("k/1")));
  EXPECT_EQ(ok(store.embed_backlog()), 2u);
  const auto offen = ok(store.embed_pending(9, 5));
  ASSERT_EQ(offen.size(), 1u);
  EXPECT_EQ(offen[0].key, "k/2");
  const auto koepfe = ok(store.embed_koepfe("", 9));
  EXPECT_EQ(koepfe.at(0).erste_zeile + "|" + koepfe.at(1).erste_zeile, "Betreff|nur eine Zeile");
  ok(store.enqueue_embedding("k/1", "k", "neu", 3));
  EXPECT_TRUE(ok(store.embed_queued("k/1")));
  ok(store.embed_done("k/1"));
  ok(store.embed_cancel("k/2"));
  EXPECT_EQ(store.embed_failed("k/1", "").error().text(),
            "Beschädigter Datensatz: Einbettung nicht eingereiht: k/1");
}

TEST_F(Eintraege, AppointmentsOverlappingAWindow) {
  CalendarEvent event;
  event.account = "konto";
  event.id = "voll";
  event.collection = "kalender";
  event.titel = "Besprechung";
  event.beginn_ms = 100;
  event.ende_ms = 200;
  event.ort = "Raum";
  event.organisator = Address{"eva@b.de", "Eva"};
  event.teilnehmer = {{"a@b.de", std::nullopt}};
  event.wiederholung = "FREQ=DAILY";
  event.extensions = {{"x", "y"}};
  event.nachricht = "Text";
  ok(store.termin_merken(event));
  EXPECT_EQ(ok(store.termin("konto", "voll")), event);
  event.id = "punkt";  // without duration it still fills its moment
  event.ende_ms = 100;
  ok(store.termin_merken(event));
  const auto zwischen = [&](int64_t von, int64_t bis) {
    return ids(ok(store.termine_zwischen("konto", von, bis)));
  };
  EXPECT_THAT(zwischen(100, 101), ElementsAre("punkt", "voll"));
  EXPECT_THAT(zwischen(0, 100), IsEmpty());
  EXPECT_THAT(zwischen(199, 500), ElementsAre("voll"));
  EXPECT_THAT(zwischen(200, 500), IsEmpty());
  ok(store.termin_loeschen("konto", "voll"));
  EXPECT_FALSE(ok(store.termin("konto", "voll")));
}

TEST_F(Eintraege, TasksKeepTheirSourceMessage) {
  Task task{"t1", "konto", "Anrufen", 50, false, "m1", "liste", {{"x", "y"}}};
  ok(store.aufgabe_merken(task));
  EXPECT_EQ(ok(store.aufgabe("konto", "t1")), task);
  task.source_message = std::nullopt;  // as the sync delivers it
  task.title = "Geändert";
  ok(store.aufgabe_merken(task));
  EXPECT_THAT(ids(ok(store.aufgaben_zu_nachricht("konto", "m1"))), ElementsAre("t1"));
  ok(store.aufgabe_merken({"t2", "konto", "ohne Datum", std::nullopt, false, std::nullopt, "", {}}));
  ok(store.aufgabe_merken({"t3", "konto", "erledigt", 1, true, std::nullopt, "", {}}));
  ok(store.aufgabe_merken({"t4", "konto", "früher", 10, false, std::nullopt, "", {}}));
  EXPECT_THAT(ids(ok(store.aufgaben("konto", 9))), ElementsAre("t4", "t1", "t2", "t3"));
  EXPECT_THAT(ids(ok(store.aufgaben_offen("konto", 9))), ElementsAre("t4", "t1", "t2"));
  EXPECT_THAT(ok(store.aufgaben_zu_nachricht("konto", "")), IsEmpty());
  ok(store.aufgabe_ablegen("konto", "t2", "liste"));
  EXPECT_EQ(ok(store.aufgaben_je_ordner("konto")).at(0).anzahl, 2u);
  const Bestand bestand = ok(store.bestand("konto", 50));
  EXPECT_EQ(bestand.aufgaben_offen, 3u);
  EXPECT_EQ(bestand.aufgaben_ueberfaellig, 1u);
  EXPECT_TRUE(ok(store.aufgabe_loeschen("konto", "t2")));
  EXPECT_FALSE(ok(store.aufgabe_loeschen("konto", "t2")));
}

TEST_F(Eintraege, NotesKeepTheirTimeOfCreation) {
  Note note{"n1", "", "ordner", "Über uns", "Text", "<p>Text</p>", 10, 20};
  ok(store.notiz_merken(note));
  note.created_at = 99;
  note.updated_at = 30;
  ok(store.notiz_merken(note));
  note.created_at = 10;
  EXPECT_EQ(ok(store.notiz("", "n1")), note);
  ok(store.notiz_merken({"n2", "", "", "B", "ganz ANDERER Text", "", 1, 40}));
  EXPECT_THAT(ids(ok(store.notizen("", 9))), ElementsAre("n2", "n1"));
  EXPECT_THAT(ids(ok(store.notizen_suchen("", "ÜBER ", 9))), ElementsAre("n1"));
  EXPECT_THAT(ids(ok(store.notizen_suchen("", "text", 1))), ElementsAre("n2"));
  EXPECT_THAT(ids(ok(store.notizen_im_ordner("", "ordner", 1))), ElementsAre("n1"))
      << "newer ones lie elsewhere";
  ok(store.notiz_ablegen("", "n2", "ordner"));
  EXPECT_EQ(ok(store.notizen_je_ordner("")).at(0).anzahl, 2u);
  EXPECT_EQ(ok(store.notizen_und_aufgaben("")).notizen, 2u);
  EXPECT_TRUE(ok(store.notiz_loeschen("", "n1")));
  EXPECT_EQ(store.notiz_merken({}).error().meldung(), "Notiz ohne Kennung — ein Titel ist keine Kennung");
}

// Before there was an account, or under a name that was written otherwise: then they stood in no list.
TEST(Verirrtes, ComesBackIntoView) {
  const Ordner ordner;
  Store store = ok(Store::open(ordner.datei()));
  const char *anna = "anna.berg@firma.example", *info = "info@firma.example";
  for (const char* konto : {"", "ANNA.BERG@firma.example", "Anna Berg", info})
    ok(store.notiz_merken({std::string("n") + konto, konto, "", "Kran"}));
  ok(store.aufgabe_merken({"a1", "Info@Firma.example", "Frist"}));
  ok(verirrtes_heimholen(store, ""));
  EXPECT_EQ(ok(store.notizen("", 9)).size(), 1u) << "there is no account yet";
  ok(store.ensure_account(anna, "Anna Berg", anna, "ews"));
  ok(store.ensure_account(info, "Info", info, "ews"));
  ok(verirrtes_heimholen(store, anna));
  EXPECT_EQ(ok(store.notizen(anna, 9)).size(), 3u);
  EXPECT_EQ(ok(store.notizen(info, 9)).size(), 1u);
  EXPECT_EQ(ok(store.aufgaben(info, 9)).size(), 1u);
}

TEST_F(Eintraege, AssistantResultsHoldForOneStateOfTheText) {
  EXPECT_EQ(Store::text_stand(""), "cbf29ce484222325");
  EXPECT_EQ(Store::text_stand("a"), "af63dc4c8601ec8c");
  for (const char* id : {"m1", "m2", "m3"}) ok(store.upsert_message(nachricht(id, id[1])));
  ok(store.set_read("konto", "m3", true));
  ok(store.assist_merken("konto", "m1", "entwurf", "s1", "alt", "modell", 1));
  ok(store.assist_merken("konto", "m1", "entwurf", "s2", "neu", "modell", 2));
  ok(store.assist_merken("konto", "weg", "entwurf", "s", "x", "vorpruefung", 2));
  EXPECT_FALSE(ok(store.assist_lesen("konto", "m1", "entwurf", "s1")));
  EXPECT_EQ(ok(store.assist_lesen("konto", "m1", "entwurf", "s2"))->inhalt, "neu");
  EXPECT_EQ(ok(store.assist_alles("konto", "m1")).size(), 1u);
  EXPECT_THAT(ok(store.assist_vorhanden("konto", "eingang", "entwurf")), ElementsAre("m1"));
  EXPECT_THAT(ok(store.assist_offen("konto", "eingang", "entwurf", 9)), ElementsAre("m2", "m3"));
  EXPECT_EQ(ok(store.assist_verwaiste_ausmisten()), 1u);

  ok(store.verbrauch_buchen("", "chat", "m", 4'000'000'000, 1, 10));
  ok(store.verbrauch_buchen("", "chat", "m", 4'000'000'000, 1, 20));
  EXPECT_EQ(ok(store.verbrauch_summe(10)).eingabe, 8'000'000'000u);
  EXPECT_EQ(ok(store.verbrauch_summe(21)).anfragen, 0u);
  EXPECT_EQ(ok(store.verbrauch_seit(20)).at(0).eingabe, 4'000'000'000u);
}

TEST_F(Eintraege, FileEncryptionIsRefusedWhereTheSystemHasNone) {
  EXPECT_EQ(verschluesselung::verschluesseln("/").error().text,
            "EFS benötigt Windows und ein unterstütztes NTFS-Laufwerk");
}

TEST(Beschaedigt, UnreadableColumnsOfARecord) {
  Ordner ordner;
  Store store = ok(Store::open(ordner.datei()));
  ok(store.aufgabe_merken({"t", "konto", "A", 1, false, "m", "", {}}));
  ok(store.upsert_message(nachricht("m")));
  sql(ordner.datei(),
      "UPDATE aufgaben SET extensions = '{'; UPDATE messages SET kategorien = '{', anhaenge = 'x'");
  EXPECT_EQ(store.aufgaben("konto", 9).error().art(), StoreError::Art::datensatz);
  EXPECT_THAT(ok(store.message_row("konto", "m"))->kategorien, IsEmpty());  // mail stays readable
}

}  // namespace
}  // namespace tamrek_store
