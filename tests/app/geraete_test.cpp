#include <cstdlib>
#include <iostream>
#include <list>
#include <map>
#include <random>
#include <set>

#include "app/dto/abgleich.h"
#include "app/dto/ablage.h"
#include "app/leser.h"
#include "app/leser/aenderungen.h"
#include "app/postfach.h"
#include "kern_hilfen.h"
#include "store/aufgaben.h"
#include "store/datenbank.h"
#include "store/kontakte.h"
#include "store/konten.h"
#include "store/notizen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/termine.h"

// Two computers work with one mailbox, in any order, while answers get lost and programs are killed. Each
// does again what failed, as the program does. Afterwards everything is there once, as somebody has ordered
// it. TAMREK_SCHRITTE=5000 TAMREK_ZUFALL=7 goes on for longer, from another beginning.
namespace tamrek_app {
namespace {

using namespace tamrek_core;

constexpr int64_t jetzt = 1'750'000'000'000;  // June 2025
constexpr const char* arten[] = {"Kontakt", "Aufgabe", "Notiz", "Termin", "Brief"};

int aus_umgebung(const char* name, int sonst) {
  const char* wert = std::getenv(name);
  return wert ? std::atoi(wert) : sonst;
}

// "Kontakt 12 b": its number stays, and the letter tells who has named it last.
std::string nummer(std::string_view titel) {
  return std::string(titel.substr(0, titel.rfind(' ')));
}

template <class Anbieter>
struct Geraet {
  Anbieter& anbieter;
  Testordner daten{"/dev/shm"};
  std::optional<Postfach> postfach;
  std::list<std::function<Result<void>()>> bestellt = {};  // what it has yet to do, also after a kill
  int64_t uhr = jetzt;

  explicit Geraet(Anbieter& bei) : anbieter(bei) {
    starten();
    OK(ensure_account(postfach->store(), anna, "Anna Berg"));
    OK(set_mail_folders(postfach->store(), anna, OK(OK(postfach->backend())->folders())));
  }
  void starten() {
    postfach.reset();
    postfach.emplace(Anschluss{anna, anbieter.backend()},
                     OK(tamrek_store::Store::open(daten.pfad / "tamrek.db")));
  }
  tamrek_store::Store& store() { return postfach->store(); }

  // What waits for a server is tried again, everything else was refused and told.
  void nachholen() {
    for (auto jede = bestellt.begin(); jede != bestellt.end();) {
      const auto getan = (*jede)();
      const base::Grund grund = getan ? base::Grund::sonst : getan.error().grund();
      const bool wartet = grund == base::Grund::unerreichbar || grund == base::Grund::gestoert ||
                          grund == base::Grund::ueberlastet || grund == base::Grund::fremd ||
                          grund == base::Grund::unverstanden;
      jede = wartet ? std::next(jede) : bestellt.erase(jede);
    }
    (void)postfach->postausgang_leeren(uhr += 3'600'000);
  }
  void abgleichen() {
    (void)postfach->sync_zubehoer(jetzt);
    for (const Folder& ordner : OK(mail_folders(store(), anna))) {
      tamrek_sync::SyncEngine engine{OK(postfach->backend()),
                                     OK(tamrek_store::Store::open(daten.pfad / "tamrek.db")), anna};
      (void)engine.sync_collection(ordner.id, {}, jetzt, false);
    }
  }

  // By their titles; of mail also whether it is flagged.
  std::map<std::string, std::string> eintraege(int art) {
    std::map<std::string, std::string> alle;
    const auto dazu = [&](const auto& liste, auto titel) {
      for (const auto& jeder : liste) alle[jeder.*titel] = jeder.id;
    };
    if (art == 0) dazu(OK(kontakte_finden(store(), anna, "", std::nullopt, 9999)), &Contact::display_name);
    if (art == 1) dazu(OK(aufgaben_lesen(store(), anna, 9999)), &Task::title);
    if (art == 2) dazu(OK(notizen_lesen(store(), anna, 9999)), &Note::title);
    if (art == 3) dazu(OK(termine_zwischen(store(), anna, 0, 2 * jetzt)), &CalendarEvent::titel);
    if (art == 4)
      for (const Folder& ordner : OK(mail_folders(store(), anna)))
        if (ordner.role != FolderRole::trash)
          dazu(OK(mailliste(store(), anna, ordner.id)), &tamrek_store::MessageRow::subject);
    return alle;
  }

  Result<void> speichern(int art, const std::optional<std::string>& id, const std::string& titel,
                         const std::string& vorher, const std::string& formular) {
    const auto form = id ? std::nullopt : std::optional(formular);
    if (art == 0)
      TRY(postfach->kontakt_speichern(
          {.id = id, .name = titel, .vorher = Kontaktblick{.name = vorher}, .formular = form}));
    if (art == 1)
      TRY(postfach->aufgabe_speichern(
          {.id = id, .titel = titel, .vorher = Aufgabenblick{.titel = vorher}, .formular = form}));
    if (art == 2)
      TRY(postfach->notiz_speichern({.id = id,
                                     .titel = titel,
                                     .text = "Text",
                                     .vorher = Notizblick{.titel = vorher, .text = "Text"},
                                     .formular = form},
                                    jetzt));
    if (art == 3)
      TRY(postfach->termin_speichern(
          {.id = id,
           .titel = titel,
           .beginnMs = jetzt,
           .endeMs = jetzt + 3'600'000,
           .vorher = Terminblick{.titel = vorher, .beginnMs = jetzt, .endeMs = jetzt + 3'600'000},
           .formular = form}));
    return {};
  }
  Result<void> entfernen(int art, const std::string& id) {
    if (art == 0) return postfach->kontakt_entfernen(id);
    if (art == 1) TRY(postfach->aufgabe_entfernen(id));
    if (art == 2) TRY(postfach->notiz_entfernen(id));
    if (art == 3) return postfach->termin_entfernen(id);
    return {};
  }
};

template <class Anbieter>
struct Geraete : testing::Test {};
TYPED_TEST_SUITE(Geraete, AlleAnbieter, Namen);

TYPED_TEST(Geraete, TwoOfThemLoseAndDoubleNothing) {
  server::Site site;
  server::Mailbox& box = site.add_mailbox(anna, "Anna Berg");
  const std::string ablage = box.text('F', box.create_folder("Ablage"));
  TypeParam anbieter{site};
  anbieter.unsichtbar = std::chrono::milliseconds(0);
  anbieter.http.set_time(jetzt);
  site.set_time(jetzt);
  Geraet<TypeParam> geraete[] = {Geraet<TypeParam>{anbieter}, Geraet<TypeParam>{anbieter}};

  const int schritte = aus_umgebung("TAMREK_SCHRITTE", 150), beginn = aus_umgebung("TAMREK_ZUFALL", 1);
  std::mt19937 zufall(static_cast<unsigned>(beginn));
  const auto unter = [&](size_t n) { return static_cast<size_t>(zufall() % n); };
  std::map<std::string, std::set<std::string>> soll;  // by their numbers: each title that somebody gave them
  std::set<std::string> geloescht;
  std::string verlauf;
  for (int schritt = 0; schritt < schritte; ++schritt) {
    const size_t welches = unter(2);
    auto& geraet = geraete[welches];
    const int art = static_cast<int>(unter(std::size(arten)));
    const auto hier = geraet.eintraege(art);
    std::string was;
    if (hier.empty() || unter(4) == 0) {
      was = std::string(arten[art]) + " " + std::to_string(schritt) + " a";
      soll[nummer(was)] = {was};
      if (art == 4)
        box.deliver("bernd@kunde.example", was, "Text");
      else
        geraet.bestellt.push_back([&geraet, art, was] { return geraet.speichern(art, {}, was, "", was); });
    } else {
      const auto& [titel, id] = *std::next(hier.begin(), static_cast<ptrdiff_t>(unter(hier.size())));
      const bool weg = unter(5) == 0;
      if (weg) geloescht.insert(nummer(titel));
      const std::string neu = nummer(titel) + " " + static_cast<char>('b' + unter(20));
      was = titel + (weg ? " weg" : art == 4 ? " bewegt" : " → " + neu);
      if (art == 4) {
        Leser leser = OK(Leser::oeffnen(geraet.daten.pfad));
        if (weg)
          (void)loeschen(leser, anna, id, jetzt);
        else if (unter(2))
          (void)markiert_setzen(leser, anna, id, unter(2) == 0, jetzt);
        else
          (void)verschieben(leser, anna, id, unter(2) ? ablage : box.text(*box.folder("inbox")), jetzt);
      } else if (weg) {
        geraet.bestellt.push_back([&geraet, art, id] { return geraet.entfernen(art, id); });
      } else {
        soll[nummer(titel)].insert(neu);
        geraet.bestellt.push_back(
            [&geraet, art, id, neu, titel] { return geraet.speichern(art, id, neu, titel, ""); });
      }
    }
    using Kind = server::Fault::Kind;
    constexpr Kind unfaelle[] = {Kind::lose, Kind::hang_up, Kind::cut, Kind::refuse};
    const size_t unfall = unter(8);
    if (unfall < std::size(unfaelle))
      anbieter.http.fault({.kind = unfaelle[unfall], .skip = static_cast<int>(unter(4)), .retry_after = 0});
    const bool ende = unter(5) == 0;
    if (ende) anbieter.http.fault({.kind = Kind::hang_up, .skip = static_cast<int>(unter(5)), .times = -1});
    geraet.nachholen();
    anbieter.http.clear_faults();
    if (ende) geraet.starten();
    if (unter(4) == 0) geraete[unter(2)].abgleichen();
    verlauf += std::to_string(schritt) + " device " + std::to_string(welches) + ": " + was +
               (unfall < std::size(unfaelle) ? ", accident " + std::to_string(unfall) : "") +
               (ende ? ", killed" : "") + "\n";
  }
  for (int runde = 0; runde < 3; ++runde)
    for (auto& geraet : geraete) {
      geraet.nachholen();
      geraet.abgleichen();
    }

  std::map<std::string, std::vector<std::string>> ist;
  for (const char* ordner : {"contacts", "tasks", "notes", "calendar", "inbox", ablage.c_str()})
    for (server::Item& eintrag : box.items(ordner)) ist[nummer(eintrag.title())].push_back(eintrag.title());
  for (const auto& [welcher, titel] : soll) {
    const auto da = ist[welcher];
    EXPECT_LE(da.size(), 1u) << welcher;
    EXPECT_TRUE(!da.empty() || geloescht.contains(welcher)) << welcher;
    for (const std::string& jeder : da) EXPECT_TRUE(titel.contains(jeder)) << jeder;
  }
  for (auto& geraet : geraete) {
    EXPECT_TRUE(geraet.bestellt.empty());
    for (int art = 0; art < std::ssize(arten); ++art)
      for (const auto& [titel, _] : geraet.eintraege(art))
        EXPECT_THAT(ist[nummer(titel)], testing::Contains(titel)) << "only here";
  }
  if (this->HasFailure()) std::cerr << "TAMREK_ZUFALL=" << beginn << "\n" << verlauf;
}

}  // namespace
}  // namespace tamrek_app
