#include <algorithm>
#include <functional>

#include "app/dto/abgleich.h"
#include "app/dto/ablage.h"
#include "app/dto/mail.h"
#include "app/dto/sendung.h"
#include "app/leser.h"
#include "app/leser/ablage.h"
#include "app/leser/aenderungen.h"
#include "app/leser/mail.h"
#include "app/leser/senden.h"
#include "base/bytes.h"
#include "kern_hilfen.h"
#include "store/ablage.h"
#include "store/kennungen.h"
#include "store/termine.h"

// A second device moves, copies, deletes or changes an entry that a form, a window or a job here still names
// as it was called. What is done here reaches that one entry or nothing, never its equal beside it.
namespace tamrek_app {
namespace {

using testing::UnorderedElementsAre;

enum class Tat { nichts, verschoben, kopiert, geloescht, geaendert, umkopiert };

template <class Anbieter>
struct Zweitgeraet : Kern<Anbieter> {
  static constexpr bool exchange = std::is_same_v<Anbieter, postfach::Exchange>;
  static constexpr int64_t stunde = 3'600'000;

  // An entry of each kind, by what its form does.
  struct Art {
    std::string name, ordner, wohin, klasse;
    std::function<std::string(Postfach&, const std::string& titel)> neu;
    std::function<Result<std::string>(Postfach&, const std::string& id, const std::string& alt,
                                      const std::string& titel)>
        speichern;
    std::function<Result<void>(Postfach&, const std::string& id)> loeschen;
    bool verschiebbar = true;  // so that it still shows here
    bool wiedererkannt = true;
  };
  std::vector<Art> arten = {
      {"Kontakt", "contacts", "Kunden", "IPF.Contact",
       [](Postfach& p, const std::string& titel) { return OK(p.kontakt_speichern({.name = titel})); },
       [](Postfach& p, const std::string& id, const std::string& alt, const std::string& titel) {
         return p.kontakt_speichern({.id = id, .name = titel, .vorher = Kontaktblick{.name = alt}});
       },
       [](Postfach& p, const std::string& id) { return p.kontakt_entfernen(id); }},
      {"Aufgabe", "tasks", "Projekt", "IPF.Task",
       [](Postfach& p, const std::string& titel) {
         return OK(p.aufgabe_speichern({.titel = titel, .formular = base::random_uuid()}));
       },
       [](Postfach& p, const std::string& id, const std::string& alt, const std::string& titel) {
         return p.aufgabe_speichern({.id = id, .titel = titel, .vorher = Aufgabenblick{.titel = alt}});
       },
       [](Postfach& p, const std::string& id) -> Result<void> {
         TRY(p.aufgabe_entfernen(id));
         return {};
       },
       true, exchange},  // Microsoft 365 has nothing by which a moved task is known again
      {"Notiz", "notes", "Zugaenge", "IPF.StickyNote",
       [](Postfach& p, const std::string& titel) {
         return OK(p.notiz_speichern({.titel = titel, .text = "x"}, Kern<Anbieter>::jetzt));
       },
       [](Postfach& p, const std::string& id, const std::string&, const std::string& titel) {
         return p.notiz_speichern({.id = id, .titel = titel, .text = "x"}, Kern<Anbieter>::jetzt);
       },
       [](Postfach& p, const std::string& id) -> Result<void> {
         TRY(p.notiz_entfernen(id));
         return {};
       },
       exchange},  // Microsoft 365 shows notes of the standard folder only
      {"Termin", "calendar", "", "",
       [](Postfach& p, const std::string& titel) {
         return OK(p.termin_speichern({.titel = titel,
                                       .beginnMs = Kern<Anbieter>::jetzt + stunde,
                                       .endeMs = Kern<Anbieter>::jetzt + 2 * stunde,
                                       .formular = base::random_uuid()}));
       },
       [](Postfach& p, const std::string& id, const std::string&, const std::string& titel) {
         return p.termin_speichern({.id = id,
                                    .titel = titel,
                                    .beginnMs = Kern<Anbieter>::jetzt + stunde,
                                    .endeMs = Kern<Anbieter>::jetzt + 2 * stunde});
       },
       [](Postfach& p, const std::string& id) { return p.termin_entfernen(id); }, false},
  };

  void abgleichen() { (void)OK(this->postfach().sync_zubehoer(this->jetzt)); }
  std::vector<std::string> titel(const Art& art) {
    std::vector<std::string> alle;
    for (const std::string& ordner : {art.ordner, ziel})
      if (!ordner.empty())
        for (server::Item& eintrag : this->box.items(ordner)) alle.push_back(eintrag.title());
    return alle;
  }
  std::string ziel;
};
TYPED_TEST_SUITE(Zweitgeraet, AlleAnbieter, Namen);

TYPED_TEST(Zweitgeraet, WhatAFormHoldsReachesItsEntryOrNothing) {
  for (const auto& art : this->arten) {
    this->ziel = art.wohin.empty()
                     ? ""
                     : this->box.text('F', this->box.create_folder(art.wohin, art.ordner, art.klasse));
    this->abgleichen();
    // The first listing may come after it was moved.
    for (const auto& [tat, gelistet] :
         {std::pair(Tat::nichts, true), std::pair(Tat::verschoben, true), std::pair(Tat::verschoben, false),
          std::pair(Tat::kopiert, true), std::pair(Tat::geloescht, true), std::pair(Tat::geloescht, false),
          std::pair(Tat::geaendert, true)})
      for (const bool bemerkt : {false, true})
        for (const bool loeschen : {false, true}) {
          if (!art.verschiebbar && (tat == Tat::verschoben || tat == Tat::kopiert)) continue;
          SCOPED_TRACE(art.name + " " + std::to_string(static_cast<int>(tat)) + (gelistet ? "" : " new") +
                       (bemerkt ? " seen" : "") + (loeschen ? " deleted here" : " saved here"));
          auto hier = this->postfach();
          const std::string alt = "Angebot";
          const std::string diese = art.neu(hier, alt), gleiche = art.neu(hier, alt);
          ASSERT_NE(diese, gleiche);
          if (gelistet) this->abgleichen();
          if (tat == Tat::verschoben) this->box.move(diese, this->ziel);
          if (tat == Tat::kopiert) this->box.copy(diese, this->ziel);
          if (tat == Tat::geloescht) this->box.discard(diese);
          if (tat == Tat::geaendert) this->box.rename(diese, "Fremd");
          if (bemerkt) this->abgleichen();

          const bool verloren = tat == Tat::verschoben && !art.wiedererkannt;
          const bool weg = tat == Tat::geloescht || verloren;
          if (loeschen) {
            EXPECT_TRUE(art.loeschen(hier, diese));
            EXPECT_TRUE(art.loeschen(hier, diese)) << "pressed again, since the answer got lost";
            if (tat == Tat::kopiert || verloren)
              EXPECT_THAT(this->titel(art), UnorderedElementsAre(alt, alt));
            else
              EXPECT_THAT(this->titel(art), UnorderedElementsAre(alt));
          } else {
            EXPECT_EQ(art.speichern(hier, diese, alt, "Neu").has_value(), !weg);
            if (verloren)
              EXPECT_THAT(this->titel(art), UnorderedElementsAre(alt, alt));
            else if (weg)
              EXPECT_THAT(this->titel(art), UnorderedElementsAre(alt));
            else if (tat == Tat::kopiert)
              EXPECT_THAT(this->titel(art), UnorderedElementsAre("Neu", alt, alt));
            else
              EXPECT_THAT(this->titel(art), UnorderedElementsAre("Neu", alt));
          }
          for (const std::string& ordner : {art.ordner, this->ziel})
            if (!ordner.empty())
              for (const server::Item& rest : this->box.items(ordner)) this->box.remove(rest.id);
          this->abgleichen();
        }
  }
}

// The first attempt never got through, and nobody here can know that. What others did since is neither undone
// nor does it make the user's order vanish without a word.
TYPED_TEST(Zweitgeraet, AnOrderThatIsRepeatedGivesWayToOthersAndSaysSo) {
  const auto um = [&](int64_t spaeter) {
    this->site.set_time(this->jetzt + spaeter);
    this->anbieter.http.set_time(this->jetzt + spaeter);
  };
  for (const auto& art : this->arten) {
    this->ziel = art.wohin.empty()
                     ? ""
                     : this->box.text('F', this->box.create_folder(art.wohin, art.ordner, art.klasse));
    for (const Tat tat : {Tat::nichts, Tat::verschoben, Tat::geaendert})
      for (const bool loeschen : {false, true}) {
        if (tat == Tat::verschoben && !(art.verschiebbar && art.wiedererkannt)) continue;
        SCOPED_TRACE(art.name + " " + std::to_string(static_cast<int>(tat)) + (loeschen ? " deleted" : ""));
        um(0);
        auto hier = this->postfach();
        const std::string id = art.neu(hier, "Angebot");
        this->abgleichen();
        um(this->stunde);
        const auto tun = [&]() -> Result<void> {
          if (loeschen) return art.loeschen(hier, id);
          TRY(art.speichern(hier, id, "Angebot", "Neu"));
          return {};
        };
        this->anbieter.http.fault({.kind = server::Fault::Kind::hang_up,
                                   .match = this->exchange ? loeschen ? "DeleteItem" : "UpdateItem"
                                            : loeschen     ? "DELETE /"
                                                           : "PATCH /",
                                   .times = -1});
        EXPECT_FALSE(tun());
        this->anbieter.http.clear_faults();
        um(this->stunde + 60'000);
        if (tat == Tat::verschoben) this->box.move(id, this->ziel);
        if (tat == Tat::geaendert) this->box.rename(id, "Fremd");
        const auto danach = tun();
        const bool daneben = art.name == "Notiz" && !loeschen;  // no word that was written is lost
        if (tat == Tat::nichts || daneben)
          EXPECT_TRUE(danach) << danach.error().text();
        else
          EXPECT_EQ(danach ? "" : danach.error().text(), tamrek_core::vielleicht_getan);
        std::vector<std::string> erwartet{tat == Tat::geaendert ? "Fremd" : "Angebot"};
        if (tat == Tat::nichts)
          erwartet = loeschen ? std::vector<std::string>() : std::vector<std::string>{"Neu"};
        else if (daneben)
          erwartet.emplace_back("Neu (andere Fassung)");
        EXPECT_THAT(this->titel(art), testing::UnorderedElementsAreArray(erwartet));
        for (const std::string& ordner : {art.ordner, this->ziel})
          if (!ordner.empty())
            for (const server::Item& rest : this->box.items(ordner)) this->box.remove(rest.id);
        this->abgleichen();
      }
  }
}

// The answer to a move got lost, and another device has moved the entry on before it is tried again.
TYPED_TEST(Zweitgeraet, ALaterMoveStaysWhenOurOwnIsTriedAgain) {
  this->box.create_folder("Neben", "contacts", "IPF.Contact");
  this->box.create_folder("Hier", "contacts", "IPF.Contact");
  this->abgleichen();
  std::string neben, hier;
  for (const auto& jeder : OK(sammelordner_lesen(this->api.store(), tamrek_store::Sammlung::kontakte, anna)))
    if (!jeder.standard) (jeder.name == "Neben" ? neben : hier) = jeder.id;
  for (const bool bemerkt : {false, true}) {
    SCOPED_TRACE(bemerkt ? "seen" : "not seen");
    const std::string id = OK(this->postfach().kontakt_speichern({.name = "Eva"}));
    this->abgleichen();
    this->anbieter.http.fault({.kind = server::Fault::Kind::lose,
                               .match = this->exchange ? "MoveItem" : "POST /me/contactFolders"});
    EXPECT_FALSE(this->postfach().kontakt_verschieben(id, neben));
    this->box.move(this->box.text(this->box.items(neben).at(0)), hier);
    if (bemerkt) this->abgleichen();
    const auto danach = this->postfach().kontakt_verschieben(id, neben);
    EXPECT_TRUE(danach || danach.error().text() == tamrek_core::vielleicht_getan);
    EXPECT_EQ(this->box.count(hier), 1u);
    EXPECT_EQ(this->box.count(neben) + this->box.count("contacts"), 0u);
    for (const std::string& ordner : {neben, hier})
      for (const server::Item& rest : this->box.items(ordner)) this->box.remove(rest.id);
    this->abgleichen();
  }
}

// The same for mail: read, marked, filed, and the mail that a task comes from; before and after another
// start.
TYPED_TEST(Zweitgeraet, AMailThatWasFiledElsewhereIsStillTheOneOnTheScreen) {
  const std::string projekt = this->box.text('F', this->box.create_folder("Projekt"));
  for (const bool bemerkt : {false, true})
    for (const bool neustart : {false, true})
      for (const Tat tat : {Tat::verschoben, Tat::kopiert, Tat::geloescht, Tat::umkopiert}) {
        SCOPED_TRACE(std::to_string(static_cast<int>(tat)) + (bemerkt ? " seen" : "") +
                     (neustart ? " restarted" : ""));
        this->box.deliver("bernd@kunde.example", "Angebot", "Passt Montag?");
        this->box.deliver("bernd@kunde.example", "Angebot", "Passt Montag?");
        OK(sync_now(this->api, this->jetzt));
        std::optional<Leser> leser = OK(Leser::oeffnen(this->daten.pfad));
        const std::string eingang = this->ordner(tamrek_core::FolderRole::inbox);
        const std::string gezeigt = OK(messages(*leser, anna, eingang, 10)).at(0).id;
        const std::string aufgabe =
            OK(this->postfach().aufgabe_speichern({.titel = "Anrufen", .quelle = gezeigt}));
        if (tat == Tat::verschoben) this->box.move(gezeigt, projekt);
        if (tat == Tat::kopiert || tat == Tat::umkopiert) this->box.copy(gezeigt, projekt);
        if (tat == Tat::geloescht || tat == Tat::umkopiert) this->box.discard(gezeigt);
        // The sync of its former folder comes first: for a moment it is nowhere.
        if (bemerkt)
          OK(Api::ordner_abgleichen([&](const auto& tun) { return tun(this->api); }, anna, eingang,
                                    this->jetzt));
        if (neustart) leser.emplace(OK(Leser::oeffnen(this->daten.pfad)));

        const std::string heute = OK(this->postfach().nachricht_suchen(gezeigt));
        const auto nachricht = OK(message(*leser, anna, heute));
        ASSERT_TRUE(nachricht) << "it can be answered";
        EXPECT_EQ(nachricht->subject, "Angebot");
        EXPECT_EQ(OK(aufgaben_zu_nachricht(*leser, anna, gezeigt)).size(), 1u);
        OK(markiert_setzen(*leser, anna, gezeigt, true, this->jetzt));
        for (int i = 0; i < 2; ++i) OK(sync_now(this->api, this->jetzt));
        int markierte = 0, alle = 0;
        for (const std::string& ordner : {std::string("inbox"), projekt, std::string("deleteditems")})
          for (const server::Item& mail : this->box.items(ordner)) {
            ++alle;
            markierte += mail.properties.contains("0x1090");
          }
        EXPECT_EQ(markierte, 1);
        EXPECT_EQ(alle, tat == Tat::kopiert || tat == Tat::umkopiert ? 3 : 2);
        OK(this->postfach().aufgabe_entfernen(aufgabe));
        for (const std::string& ordner : {std::string("inbox"), projekt, std::string("deleteditems")})
          for (const server::Item& mail : this->box.items(ordner)) this->box.remove(mail.id);
        OK(sync_now(this->api, this->jetzt));
      }
}

TYPED_TEST(Zweitgeraet, ALetterIsStillFoundThatWasFiledBeforeAnybodyListedIt) {
  OK(sync_now(this->api, this->jetzt));
  Leser leser = OK(Leser::oeffnen(this->daten.pfad));
  const std::string projekt = this->box.text('F', this->box.create_folder("Projekt")),
                    gezeigt = OK(entwurf_speichern(leser, anna, {.betreff = "Rede"}, this->jetzt));
  OK(this->postfach().postausgang_leeren(this->jetzt));
  this->box.move(this->box.text(this->box.items("drafts").at(0)), projekt);
  for (int i = 0; i < 3; ++i) {
    const auto brief = OK(message(leser, anna, OK(this->postfach().nachricht_suchen(gezeigt))));
    ASSERT_TRUE(brief);
    EXPECT_EQ(brief->subject, "Rede");
    OK(sync_now(this->api, this->jetzt));
  }
}

}  // namespace
}  // namespace tamrek_app
