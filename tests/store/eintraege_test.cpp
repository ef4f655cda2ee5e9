#include "hilfen.h"
#include "store/ablage.h"
#include "store/assistent.h"
#include "store/aufgaben.h"
#include "store/datenbank.h"
#include "store/einbettung.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/kontakte.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/notizen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/termine.h"
#include "store/umzug.h"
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
  EXPECT_FALSE(ok(meta(store, "a")));
  ok(set_meta(store, "a", "1"));
  ok(set_meta(store, "a", std::string("x\0y", 3)));
  EXPECT_EQ(ok(meta(store, "a")), std::string("x\0y", 3));
  ok(set_konto_wert(store, "", "k", ""));  // the empty account holds settings like any other
  EXPECT_EQ(ok(konto_wert(store, "", "k")), "");
  ok(ensure_account(store, "b", "Büro"));
  ok(ensure_account(store, "b", "Anders"));
  ok(ensure_account(store, "a", "Privat"));
  ok(set_konto_wert(store, "b", "protokoll", "ews"));
  ok(upsert_message(store, nachricht("m")));
  EXPECT_THAT(ok(accounts(store)), ElementsAre("a", "b"));
  const auto konten = ok(account_uebersicht(store));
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
  ok(set_folder_favorit(store, "konto", "z", true));
  ok(set_folder_rang(store, "konto", "z", -4));
  ok(set_folder_rang(store, "konto", "a", std::nullopt));
  ok(set_mail_folders(store, "konto", {folders[0], folders[1], folders[0]}));  // a provider names one twice
  EXPECT_EQ(ok(mail_folders(store, "konto")), folders);
  const auto einstellungen = ok(folder_settings(store, "konto"));
  EXPECT_TRUE(einstellungen.at("z").favorit);
  EXPECT_EQ(einstellungen.at("z").rang, -4);
  EXPECT_FALSE(einstellungen.at("a").rang);
}

TEST_F(Eintraege, InventoryFindsWhatTheServerNoLongerNames) {
  ok(set_sync_state(store, "konto", "eingang", "t1", 1));
  ok(set_sync_state(store, "konto", "eingang", "t2", 2));
  EXPECT_EQ(ok(sync_state(store, "konto", "eingang")), "t2");
  for (const char* id : {"a", "b", "c"}) ok(upsert_message(store, nachricht(id)));
  EXPECT_FALSE(ok(baseline_offen(store, "konto", "eingang")));
  ok(baseline_merken(store, "konto", "eingang", {"von früher"}));
  ok(baseline_beginnen(store, "konto", "eingang"));
  EXPECT_TRUE(ok(baseline_offen(store, "konto", "eingang")));
  ok(baseline_merken(store, "konto", "eingang", {"b", "b", "neu"}));
  const auto genannt = ok(baseline_stand(store, "konto", "eingang"));
  EXPECT_THAT(genannt, ElementsAre("b", "neu"));
  EXPECT_THAT(ok(nicht_genannte(store, "konto", "eingang", genannt)), ElementsAre("a", "c"));
  ok(baseline_abschliessen(store, "konto", "eingang"));
  EXPECT_FALSE(ok(baseline_offen(store, "konto", "eingang")));
}

TEST_F(Eintraege, TheOutboxOffersOpenJobsInTheirOrder) {
  EXPECT_TRUE(ok(enqueue(store, brief("a"))));
  EXPECT_FALSE(ok(enqueue(store, brief("a", 2))));
  for (const char* marke : {"z", "b"}) ok(enqueue(store, brief(marke, 5)));
  for (uint32_t i = 1; i <= 4; ++i) EXPECT_EQ(ok(mark_failed(store, "a", "Netz")), i);
  const auto reihe = [&] {
    std::string marken;
    for (const Auftrag& auftrag : ok(pending(store, "konto", 9, {}))) marken += auftrag.client_token;
    return marken;
  };
  EXPECT_EQ(reihe(), "azb");
  EXPECT_EQ(ok(mark_failed(store, "a", "Netz")), 5u);
  EXPECT_EQ(reihe(), "zb") << "a is given up";
  EXPECT_EQ(ok(outbox_stand(store, 5)).haengend, 1u);
  EXPECT_EQ(ok(outbox_offen(store, "konto"))[0].last_error, "Netz");
  ok(outbox_zuruecksetzen(store, "a"));
  EXPECT_EQ(reihe(), "azb");
  ok(mark_dead(store, "z", "nie", 7));
  EXPECT_EQ(reihe(), "ab");

  ok(mark_done_mit_kennung(store, "a", 9, "neue-id"));
  EXPECT_EQ(reihe(), "b");
  EXPECT_EQ(ok(outbox_stand_von(store, "a"))->new_id, "neue-id");
  EXPECT_TRUE(ok(outbox_stand_von(store, "a"))->erledigt);
  EXPECT_FALSE(ok(outbox_verwerfen_falls_offen(store, "a")));
  EXPECT_FALSE(ok(enqueue(store, brief("a"))));  // never sent twice
  {
    const auto unterwegs = ok(outbox_beginnen(store, "b"));
    EXPECT_TRUE(unterwegs);
    EXPECT_FALSE(ok(outbox_beginnen(store, "b")));  // by one at a time
    EXPECT_TRUE(ok(outbox_verwerfen_falls_offen(store, "b")));
    ok(mark_dead(store, "b", "nie", 5));
  }
  EXPECT_TRUE(ok(outbox_stand_von(store, "b"))->verworfen) << "the provider may have got something of it";
  EXPECT_EQ(reihe(), "b") << "so it is asked";
  ok(zurueckgenommen(store, "b", "konto", std::nullopt, ""));
  EXPECT_EQ(ok(mark_failed(store, "b", "weg")), 0u);
  ok(outbox_verwerfen(store, "z"));
  EXPECT_EQ(ok(outbox_stand(store, 0)).offen, 0u);
}

// A letter never waits for filing, nor one message for another.
TEST_F(Eintraege, TheOutboxOffersOnlyWhatCanBeCarriedOutNow) {
  using namespace tamrek_core;
  const auto auftrag = [&](std::string marke, const Mutation& was, std::string nach = "") {
    auto neuer = NeuerAuftrag::aus(std::move(marke), "konto", was, 1);
    neuer.nach = std::move(nach);
    ok(enqueue(store, neuer));
  };
  auftrag("a", Move{"1", "korb"});
  auftrag("b", Flag{"1", true});
  auftrag("c", Move{"2", "ablage"});
  auftrag("d", MarkRead{"2", true});
  auftrag("e", MarkAnswered{"3", Antwort::geantwortet}, "qd-1");
  auftrag("f", Flag{"3", true});
  auftrag("g", Flag{"qd-entwurf-1", true});
  auftrag("qd-1", Send{"qd-1", "Brief"});
  auftrag("qd-entwurf-1", SaveDraft{"qd-entwurf-1", "Entwurf"});
  const auto reihe = [&](const Reihe& wie) {
    std::string marken;
    for (const Auftrag& jeder : ok(pending(store, "konto", 9, wie))) marken += jeder.client_token + " ";
    return marken;
  };
  EXPECT_EQ(reihe({}), "qd-1 qd-entwurf-1 a c f ");
  EXPECT_EQ(reihe({.geschlossen = {"korb"}, .zuletzt = "qd-1"}), "qd-entwurf-1 c f qd-1 ");
  ok(mark_done_mit_kennung(store, "qd-1", 2, std::nullopt));
  ok(mark_done_mit_kennung(store, "qd-entwurf-1", 2, "neu"));
  ok(mark_dead(store, "c", "nein", haengt_ab));
  ok(mark_done_mit_kennung(store, "f", 2, std::nullopt));
  EXPECT_EQ(reihe({}), "a d e g ");

  constexpr int64_t dann = 1'750'000'000'000;
  ok(ruhen_lassen(store, "a", dann));
  EXPECT_EQ(reihe({.now = dann - 4000}), "d e g ");
  EXPECT_EQ(ok(naechster_versuch(store, "konto", dann - 4000)), 4000);
  EXPECT_EQ(reihe({.now = dann}), "a d e g ");
  EXPECT_EQ(reihe({.now = dann - laengste_ruhe_ms - 1}), "a d e g ") << "the clock was set back";
}

TEST_F(Eintraege, WhatWasSentStaysKnownHoweverMuchFollows) {
  ok(enqueue(store, {.client_token = "qd-1", .account = "konto", .created_at = 1, .brief = "fenster"}));
  ok(entwurf_ersetzen(store, "konto", "entwurf", "v1", "qd-1", 1));
  for (const char* marke : {"qd-1", "ersetzt-qd-1"}) ok(mark_done_mit_kennung(store, marke, 1, std::nullopt));
  for (int i = 0; i < 1100; ++i) {
    const std::string marke = "lese-" + std::to_string(i);
    ok(enqueue(store, NeuerAuftrag::aus(marke, "konto", tamrek_core::MarkRead{"1", true}, 1)));
    ok(mark_done_mit_kennung(store, marke, 2, std::nullopt));
  }
  EXPECT_EQ(ok(briefmarke(store, "fenster", tamrek_core::Auftragsart::Send)), "qd-1");
  EXPECT_EQ(ok(ersetzt_durch(store, "konto", "entwurf")), "qd-1");
  EXPECT_FALSE(ok(outbox_stand_von(store, "lese-0")));
}

TEST_F(Eintraege, EmbeddingQueueGivesUpAndStartsOver) {
  for (const char* id : {"1", "2"}) {
    auto mail = nachricht(id);
    mail.account = "k";
    ok(upsert_message(store, mail));
    ok(enqueue_embedding(store, "k/" + mail.id, "k", 1));
  }
  for (uint32_t i = 1; i <= 5; ++i) EXPECT_EQ(ok(embed_failed(store, "k/1", "Aus")), i);
  EXPECT_FALSE(ok(embed_queued(store, "k/1")));
  EXPECT_EQ(ok(embed_backlog(store)), 2u);
  const auto offen = ok(embed_pending(store, 9));
  ASSERT_EQ(offen.size(), 1u);
  EXPECT_EQ(offen[0].key, "k/2");
  ok(enqueue_embedding(store, "k/1", "k", 3));
  EXPECT_TRUE(ok(embed_queued(store, "k/1")));
  ok(embed_done(store, "k/1"));
  EXPECT_EQ(embed_failed(store, "k/1", "Aus").error().text(),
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
  ok(termin_merken(store, event));
  EXPECT_EQ(ok(termin_lesen(store, "konto", "voll")), event);
  event.id = "punkt";  // without duration it still fills its moment
  event.ende_ms = 100;
  ok(termin_merken(store, event));
  const auto zwischen = [&](int64_t von, int64_t bis) {
    return ids(ok(termine_zwischen(store, "konto", von, bis)));
  };
  EXPECT_THAT(zwischen(100, 101), ElementsAre("punkt", "voll"));
  EXPECT_THAT(zwischen(0, 100), IsEmpty());
  EXPECT_THAT(zwischen(199, 500), ElementsAre("voll"));
  EXPECT_THAT(zwischen(200, 500), IsEmpty());
  ok(austragen(store, tamrek_store::Eintragsart::termin, "konto", "voll"));
  EXPECT_FALSE(ok(termin_lesen(store, "konto", "voll")));
}

TEST_F(Eintraege, TasksKeepTheirSourceMessage) {
  Task task{"t1", "konto", "Anrufen", 50, false, "m1", "liste", {{"x", "y"}}};
  ok(aufgabe_merken(store, task));
  EXPECT_EQ(ok(aufgabe_lesen(store, "konto", "t1")), task);
  task.source_message = std::nullopt;  // as the sync delivers it
  task.title = "Geändert";
  ok(aufgabe_merken(store, task));
  // As former versions have stored it.
  ok(store.db().run("UPDATE aufgaben SET quelle_konto = ''"));
  EXPECT_THAT(ids(ok(aufgaben_der_nachricht(store, "konto", "m1"))), ElementsAre("t1"));
  ok(aufgabe_merken(store, {"t2", "konto", "ohne Datum", std::nullopt, false, std::nullopt, "", {}}));
  ok(aufgabe_merken(store, {"t3", "konto", "erledigt", 1, true, std::nullopt, "", {}}));
  ok(aufgabe_merken(store, {"t4", "konto", "früher", 10, false, std::nullopt, "", {}}));
  EXPECT_THAT(ids(ok(aufgaben_lesen(store, "konto", 9))), ElementsAre("t4", "t1", "t2", "t3"));
  EXPECT_THAT(ids(ok(offene_aufgaben(store, "konto", 9))), ElementsAre("t4", "t1", "t2"));
  EXPECT_THAT(ok(aufgaben_der_nachricht(store, "konto", "")), IsEmpty());
  ok(aufgabe_ablegen(store, "konto", "t2", "liste"));
  EXPECT_EQ(ok(eintraege_je_ordner(store, Sammlung::aufgaben, "konto")).begin()->second, 2u);
  const Bestand bestand = ok(kontobestand(store, "konto", 50));
  EXPECT_EQ(bestand.aufgaben_offen, 3u);
  EXPECT_EQ(bestand.aufgaben_ueberfaellig, 1u);
  EXPECT_TRUE(ok(austragen(store, tamrek_store::Eintragsart::aufgabe, "konto", "t2")));
  EXPECT_FALSE(ok(austragen(store, tamrek_store::Eintragsart::aufgabe, "konto", "t2")));
}

TEST_F(Eintraege, ATaskFollowsItsMessageInAnotherMailbox) {
  Task task{.id = "t", .account = "konto", .title = "Anrufen", .source_message = "m1"};
  task.source_account = "team";
  ok(aufgabe_merken(store, task));
  EXPECT_THAT(ok(aufgaben_der_nachricht(store, "konto", "m1")), IsEmpty());
  ok(ensure_account(store, "team", ""));
  ok(umbenennen(store, tamrek_store::Eintragsart::mail, "team", "m1", "m2"));
  EXPECT_THAT(ids(ok(aufgaben_der_nachricht(store, "team", "m2"))), ElementsAre("t"));
}

// Everybody who names it as it was called before finds it, also after another start.
TEST(Kennungen, AMovedMessageIsFoundUnderEachFormerId) {
  const Ordner ordner;
  const auto art = Eintragsart::mail;
  const auto mit_anhaengen = [](const char* id, std::vector<std::string> anhaenge) {
    auto mail = nachricht(id);
    mail.wiederkennung = "k";
    for (std::string& anhang : anhaenge) mail.attachments.push_back({std::move(anhang), "Plan.pdf", "", 0});
    return mail;
  };
  {
    Store store = ok(Store::open(ordner.datei()));
    ok(ensure_account(store, "konto", ""));
    ok(upsert_message(store, mit_anhaengen("eins", {"a1", "b1"})));
    ok(aufgabe_merken(store, {.id = "t", .account = "konto", .title = "Anrufen", .source_message = "eins"}));
    ok(umbenennen(store, art, "konto", "eins", "zwei"));
    ok(upsert_message(store, mit_anhaengen("zwei", {"a2", "b2"})));
    // Another device files it, and the sync of its former folder comes first.
    ok(austragen(store, art, "konto", "zwei"));
    EXPECT_EQ(ok(heutige_kennung(store, "konto", "eins")), "zwei") << "nobody knows more yet";
  }
  Store store = ok(Store::open(ordner.datei()));
  const auto fruehere = ok(verwandte(store, art, "konto", "k"));
  ASSERT_EQ(fruehere.size(), 1u);
  ok(umbenennen(store, art, "konto", fruehere[0].id, "drei"));
  ok(upsert_message(store, mit_anhaengen("drei", {"a3", "b3"})));
  for (const char* id : {"eins", "zwei", "drei"}) {
    EXPECT_EQ(ok(heutige_kennung(store, "konto", id)), "drei");
    EXPECT_TRUE(ok(war_nachricht(store, "konto", id)));
  }
  EXPECT_FALSE(ok(war_nachricht(store, "konto", "t")));
  EXPECT_TRUE(ok(war_schon_hier(store, "konto", "drei"))) << "it is no news";
  EXPECT_EQ(ok(aufgabe_lesen(store, "konto", "t"))->source_message, "drei");
  for (const char* anhang : {"b1", "b2", "b3"}) {
    const auto ort = ok(heutiger_anhang(store, "konto", "zwei", anhang));
    EXPECT_EQ(ort.nachricht, "drei");
    EXPECT_EQ(ort.anhang, "b3");
  }
}

TEST_F(Eintraege, NotesKeepTheirTimeOfCreation) {
  Note note{"n1", "", "ordner", "Über uns", "Text", "<p>Text</p>", 10, 20};
  ok(notiz_merken(store, note));
  note.created_at = 99;
  note.updated_at = 30;
  ok(notiz_merken(store, note));
  note.created_at = 10;
  EXPECT_EQ(ok(notiz_lesen(store, "", "n1")), note);
  ok(notiz_merken(store, {"n2", "", "", "B", "ganz ANDERER Text", "", 1, 40}));
  EXPECT_THAT(ids(ok(notizen_lesen(store, "", 9))), ElementsAre("n2", "n1"));
  EXPECT_THAT(ids(ok(notizen_finden(store, "", "ÜBER ", 9))), ElementsAre("n1"));
  EXPECT_THAT(ids(ok(notizen_finden(store, "", "text", 1))), ElementsAre("n2"));
  EXPECT_THAT(ids(ok(notizen_im_ordner(store, "", "ordner", 1))), ElementsAre("n1"))
      << "newer ones lie elsewhere";
  ok(notiz_ablegen(store, "", "n2", "ordner"));
  EXPECT_EQ(ok(eintraege_je_ordner(store, Sammlung::notizen, "")).begin()->second, 2u);
  EXPECT_EQ(ok(notizen_und_aufgaben(store, "")).notizen, 2u);
  EXPECT_TRUE(ok(austragen(store, tamrek_store::Eintragsart::notiz, "", "n1")));
  EXPECT_EQ(notiz_merken(store, {}).error().meldung(), "Notiz ohne Kennung — ein Titel ist keine Kennung");
}

// Before there was an account, or under a name that was written otherwise: then they stood in no list.
TEST(Verirrtes, ComesBackIntoView) {
  const Ordner ordner;
  Store store = ok(Store::open(ordner.datei()));
  const char *anna = "anna.berg@firma.example", *info = "info@firma.example";
  for (const char* konto : {"", "ANNA.BERG@firma.example", "Anna Berg", info})
    ok(notiz_merken(store, {std::string("n") + konto, konto, "", "Kran"}));
  ok(aufgabe_merken(store, {"a1", "Info@Firma.example", "Frist"}));
  ok(verirrtes_heimholen(store, ""));
  EXPECT_EQ(ok(notizen_lesen(store, "", 9)).size(), 1u) << "there is no account yet";
  ok(ensure_account(store, anna, "Anna Berg"));
  ok(ensure_account(store, info, "Info"));
  ok(verirrtes_heimholen(store, anna));
  EXPECT_EQ(ok(notizen_lesen(store, anna, 9)).size(), 3u);
  EXPECT_EQ(ok(notizen_lesen(store, info, 9)).size(), 1u);
  EXPECT_EQ(ok(aufgaben_lesen(store, info, 9)).size(), 1u);
}

TEST_F(Eintraege, AssistantResultsHoldForOneStateOfTheText) {
  EXPECT_EQ(text_abdruck(""), "cbf29ce484222325");
  EXPECT_EQ(text_abdruck("a"), "af63dc4c8601ec8c");
  for (const char* id : {"m1", "m2", "m3"}) ok(upsert_message(store, nachricht(id, id[1])));
  ok(set_read(store, "konto", "m3", true));
  ok(assist_ablegen(store, "konto", "m1", "s1", {"entwurf", "alt", "modell", 1}));
  ok(assist_ablegen(store, "konto", "m1", "s2", {"entwurf", "neu", "modell", 2}));
  ok(assist_ablegen(store, "konto", "weg", "s", {"entwurf", "x", "vorpruefung", 2}));
  EXPECT_FALSE(ok(assist_lesen(store, "konto", "m1", "entwurf", "s1")));
  EXPECT_EQ(ok(assist_lesen(store, "konto", "m1", "entwurf", "s2"))->inhalt, "neu");
  EXPECT_EQ(ok(assist_alles(store, "konto", "m1")).size(), 1u);
  EXPECT_THAT(ok(assist_nachrichten(store, "konto", "eingang", "entwurf")), ElementsAre("m1"));
  EXPECT_THAT(ok(assist_offen(store, "konto", "eingang", "entwurf", 9)), ElementsAre("m2", "m3"));
  EXPECT_EQ(ok(assist_verwaiste_ausmisten(store)), 1u);

  ok(verbrauch_eintragen(store, {"", "chat", "m", 4'000'000'000, 1, false, 10}));
  ok(verbrauch_eintragen(store, {"", "chat", "m", 4'000'000'000, 1, false, 20}));
  EXPECT_EQ(ok(verbrauch_summe(store, 10)).eingabe, 8'000'000'000u);
  EXPECT_EQ(ok(verbrauch_summe(store, 21)).anfragen, 0u);
  EXPECT_EQ(ok(verbrauch_seit(store, 20)).at(0).eingabe, 4'000'000'000u);
}

TEST_F(Eintraege, FileEncryptionIsRefusedWhereTheSystemHasNone) {
  EXPECT_EQ(verschluesselung::verschluesseln("/").error().text,
            "EFS benötigt Windows und ein unterstütztes NTFS-Laufwerk");
}

TEST(Beschaedigt, AnUnreadableEntryCostsItself) {
  Ordner ordner;
  Store store = ok(Store::open(ordner.datei()));
  for (const char* id : {"t", "u"}) ok(aufgabe_merken(store, {id, "konto", "A", 1, false, "m", "", {}}));
  for (const char* id : {"k", "l"}) ok(kontakt_merken(store, {.id = id, .account = "konto"}));
  ok(upsert_message(store, nachricht("m")));
  sql(ordner.datei(),
      "UPDATE aufgaben SET extensions = '{' WHERE id = 't'; UPDATE kontakte SET telefone = '{' WHERE id = "
      "'k';"
      "UPDATE messages SET kategorien = '{', anhaenge = 'x'");
  EXPECT_THAT(ok(aufgaben_lesen(store, "konto", 9)), ElementsAre(testing::Field(&Task::id, "u")));
  EXPECT_THAT(ok(kontakte_in(store, "konto", std::nullopt)), ElementsAre(testing::Field(&Contact::id, "l")));
  EXPECT_THAT(ok(message_row(store, "konto", "m"))->kategorien, IsEmpty());  // mail stays readable
}

}  // namespace
}  // namespace tamrek_store
