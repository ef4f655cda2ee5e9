#include <atomic>
#include <future>
#include <iostream>
#include <map>
#include <random>
#include <set>
#include "sync/ordnerwechsel.h"

#include "app/dto/abgleich.h"
#include "app/dto/ablage.h"
#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/dto/sendung.h"
#include "app/dto/signatur.h"
#include "app/entwurf.h"
#include "app/leser.h"
#include "app/leser/ablage.h"
#include "app/leser/aenderungen.h"
#include "app/leser/senden.h"
#include "app/postfach.h"
#include "core/signaturkontakt.h"
#include "core/zeit.h"
#include "kern_hilfen.h"
#include "store/ablage.h"
#include "store/aufgaben.h"
#include "store/datenbank.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/kontakte.h"
#include "store/konten.h"
#include "store/notizen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/termine.h"
#include "sync/ordnerwechsel.h"

// Every way to make, move, change and delete something at a provider, with every accident at each of its
// requests. Then the user does it again, or nobody does and the next sync ends it. Nothing may be lost or be
// there twice.
namespace tamrek_app {
namespace {

using namespace tamrek_core;

constexpr int64_t jetzt = 1'750'000'000'000;  // June 2025

// One mailbox of a simulated organisation, and the program that works with it.
template <class Anbieter>
struct Lage {
  server::Site site;
  server::Mailbox& box = site.add_mailbox(anna, "Anna Berg");
  Anbieter anbieter{site};
  Testordner daten{"/dev/shm"};  // hundreds of databases, and nobody cuts the power
  std::optional<Postfach> postfach;
  std::shared_ptr<Backend> backend;
  bool um_mail = false;     // it is about mail, which a sync fetches then
  bool eingereiht = false;  // the user's edit is in the outbox, or was
  std::string gezeigt;      // the id of what the user has before them

  Lage() {
    anbieter.unsichtbar = std::chrono::milliseconds(0);
    anbieter.http.set_time(jetzt);
    site.set_time(jetzt);
    site.add_mailbox("bernd@firma.example", "Bernd");
    box.create_folder("Haus", "tasks", "IPF.Task");
    box.create_folder("Haus", "notes", "IPF.StickyNote");
    box.create_folder("Kunden", "contacts", "IPF.Contact");
    box.create_folder("Ablage");
    starten();
    OK(ensure_account(store(), anna, "Anna Berg"));
    for (Folder& jeder : OK(backend->folders())) ordner_.push_back(std::move(jeder));
    OK(set_mail_folders(store(), anna, ordner_));
    abgleichen();
  }
  void starten() {
    postfach.reset();
    backend = anbieter.backend();
    postfach.emplace(Anschluss{anna, backend}, OK(tamrek_store::Store::open(daten.pfad / "tamrek.db")));
  }
  void abgleichen() {
    OK(postfach->sync_zubehoer(jetzt));
    OK(leeren());
    if (!um_mail) return;
    for (const Folder& jeder : ordner_) OK(mail_holen(jeder.id));
  }
  // Nobody waits here until what failed is tried again.
  auto leeren() { return postfach->postausgang_leeren(uhr_ += 3'600'000); }
  auto mail_holen(const FolderId& aus) {
    tamrek_sync::SyncEngine engine{backend, OK(tamrek_store::Store::open(daten.pfad / "tamrek.db")), anna};
    return engine.sync_collection(aus, {}, jetzt, false);
  }
  tamrek_store::Store& store() { return postfach->store(); }
  Leser leser() { return OK(Leser::oeffnen(daten.pfad)); }
  std::string ordner(FolderRole rolle) {  // as it is called by now
    const auto heute = OK(mail_folders(store(), anna));
    const auto dieser = std::ranges::find(heute, rolle, &Folder::role);
    return dieser == heute.end() ? "" : dieser->id;
  }
  std::string ordner(std::string_view name) { return std::ranges::find(ordner_, name, &Folder::name)->id; }
  std::string sammelordner(const std::vector<Sammelordner>& alle, std::string_view name) {
    return std::ranges::find(alle, name, &Sammelordner::name)->id;
  }

  // All that is at the provider, but for what was thrown away.
  std::multiset<std::string> dort() {
    const auto guard = site.lock();
    std::multiset<std::string> alles;
    const server::Id korb = box.folder("deleteditems")->id;
    for (const server::Folder* jeder : box.folders_below(box.folder("msgfolderroot")->id, true)) {
      if (jeder->id == korb || box.is_below(jeder->id, korb)) continue;
      const std::string name = jeder->folder_class + " " + jeder->name + "/";
      alles.insert(name);
      for (const auto& [stelle, id] : jeder->items) alles.insert(name + beschreibung(*box.item(id)));
    }
    for (const server::Rule& regel : box.rules) alles.insert("Regel " + regel.name);
    for (const server::SentMail& mail : site.sent()) alles.insert("gesendet " + mail.subject);
    alles.insert("abwesend " + box.out_of_office.state + box.out_of_office.internal);
    return alles;
  }
  std::string beschreibung(const server::Item& item) {
    std::string text = item.subject + "|" + box.content(item)->text;
    if (const auto* kontakt = item.template as<server::Contact>())
      text += kontakt->fields.at("DisplayName") + std::to_string(kontakt->phones.size());
    if (const auto* aufgabe = item.template as<server::Task>()) text += aufgabe->status;
    if (const auto* mail = item.template as<server::Mail>()) text += mail->read ? "gelesen" : "neu";
    if (const auto* termin = item.template as<server::Event>()) {
      text += std::to_string((termin->end - termin->start) / 60'000) + "min" + termin->location;
      for (const uint32_t fehlt : termin->deleted) text += " ohne " + std::to_string(fehlt);
      for (const auto& [nummer, andere] : termin->exceptions)
        text += " statt " + std::to_string(nummer) + " " + beschreibung(*andere);
    }
    for (const std::string& kategorie : item.categories) text += "#" + kategorie;
    for (const auto& [name, wert] : item.properties)
      if (name == "0x1090") text += " markiert " + wert;
    if (const auto schritte = item.members.find("/checklistItems"); schritte != item.members.end())
      for (size_t i = 0; (i = schritte->second.find("displayName", i)) != std::string::npos; ++i) text += "+";
    return text;
  }
  // The same of what the program shows.
  std::multiset<std::string> hier() {
    std::multiset<std::string> alles;
    const auto ablage = [&](const char* art, const std::vector<Sammelordner>& ordner, const auto& eintraege,
                            auto name) {
      std::map<std::string, std::string> namen;
      for (const Sammelordner& jeder : ordner) {
        namen[jeder.id] = jeder.name;
        if (jeder.standard) namen[""] = jeder.name;  // until a sync tells where it lies
        alles.insert(std::string(art) + " " + jeder.name);
      }
      for (const auto& jeder : eintraege)
        alles.insert(std::string(art) + " " + namen[jeder.collection] + "/" + name(jeder));
    };
    ablage("Aufgabe", OK(sammelordner_lesen(store(), tamrek_store::Sammlung::aufgaben, anna)),
           OK(aufgaben_lesen(store(), anna, 99)),
           [](const Task& aufgabe) { return aufgabe.title + (aufgabe.completed ? " erledigt" : ""); });
    ablage("Notiz", OK(sammelordner_lesen(store(), tamrek_store::Sammlung::notizen, anna)),
           OK(notizen_lesen(store(), anna, 99)),
           [](const Note& notiz) { return notiz.title + "|" + notiz.body; });
    ablage("Kontakt", OK(sammelordner_lesen(store(), tamrek_store::Sammlung::kontakte, anna)),
           OK(kontakte_finden(store(), anna, "", std::nullopt, 99)), [](const Contact& kontakt) {
             return kontakt.display_name + std::to_string(kontakt.phones.size());
           });
    for (const CalendarEvent& termin : OK(termine_zwischen(store(), anna, 0, 2 * jetzt)))
      alles.insert("Termin " + termin.titel + " " + std::to_string(termin.beginn_ms - jetzt) + "-" +
                   std::to_string(termin.ende_ms - jetzt));
    if (!eingereiht) return alles;  // what the provider does with mail by itself is seen after a sync
    for (const Folder& jeder : ordner_)
      if (jeder.role != FolderRole::sent)
        for (const auto& mail : OK(mailliste(store(), anna, jeder.id)))
          alles.insert("Mail " + jeder.name + "/" + mail.subject + (mail.is_read ? " gelesen" : "") +
                       (mail.is_flagged ? " markiert" : "") + std::to_string(mail.kategorien.size()));
    return alles;
  }

private:
  int64_t uhr_ = jetzt;
  std::vector<Folder> ordner_;
};

template <class L>
struct Handgriff {
  const char* name;
  std::function<void(L&)> vorher;
  // What the user does, and does again for as long as it fails.
  std::function<bool(L&)> tun;
  bool erst_nach_abgleich = false;  // the program learns from the provider what came of it
};

template <class T>
const T* benannt(const std::vector<T>& alle, std::string T::*name, std::string_view gesucht) {
  const auto fund = std::ranges::find(alle, gesucht, name);
  return fund == alle.end() ? nullptr : &*fund;
}

template <class L>
std::vector<Handgriff<L>> handgriffe() {
  const auto nichts = [](L&) {};
  const auto aufgabe = [](L& l) {
    const TaskId id = OK(l.backend->task_create({.title = "Anrufen"}, {"vorher"}));
    l.box.change(id, [](server::Item& dort) {
      dort.members["/checklistItems"] = R"([{"id":"1","displayName":"a"},{"id":"2","displayName":"b"}])";
    });
    l.abgleichen();
  };
  const auto notiz = [](L& l) {
    OK(l.backend->note_create({.title = "Liste", .body = "Brot"}, {"vorher"}));
    l.abgleichen();
  };
  const auto kontakt = [](L& l) {
    OK(l.backend->contact_create({.display_name = "Carla", .phones = {"1"}}, {"vorher"}));
    l.abgleichen();
  };
  const auto termin = [](L& l) {
    CalendarEvent neu{.titel = "Planung", .beginn_ms = jetzt, .ende_ms = jetzt + 3'600'000};
    neu.teilnehmer = {{"bernd@firma.example", {}}};
    OK(l.backend->event_create(neu, {"vorher"}));
    l.abgleichen();
  };
  const auto serie = [](L& l) {
    OK(l.backend->event_create({.titel = "Runde",
                                .beginn_ms = jetzt,
                                .ende_ms = jetzt + 3'600'000,
                                .wiederholung = "FREQ=DAILY;COUNT=3"},
                               {"vorher"}));
    l.abgleichen();
  };
  // Single appointments of the series, and the series itself.
  const auto einzelne = [](L& l) { return OK(termine(l.leser(), anna, 0, 2 * jetzt)); };
  const auto reihe = [](L& l, auto&& tun) {
    const auto alle = OK(termine(l.leser(), anna, 0, 2 * jetzt));
    return alle.empty() || tun(alle.at(0).serienMaster.value());
  };
  const auto mail = [](L& l) {
    l.box.deliver("bernd@kunde.example", "Angebot", "Text");
    l.um_mail = true;
    l.abgleichen();
  };
  const auto erste_mail = [](L& l, FolderRole wo) {
    return OK(mailliste(l.store(), anna, l.ordner(wo))).at(0).id;
  };
  // An edit waits in the outbox, which is tried again by itself.
  const auto auftrag = [](L& l, auto&& einreihen) {
    if (!l.eingereiht) {
      Leser leser = l.leser();
      einreihen(leser);
      l.um_mail = l.eingereiht = true;
    }
    for (const FolderId& jeder : OK(l.leeren()).nachzulesen) (void)l.mail_holen(jeder);
    return OK(outbox_offen(l.store(), anna)).empty();
  };
  const auto mit_mail = [=](auto&& einreihen) {
    return [=](L& l) {
      return auftrag(l, [&](Leser& leser) { einreihen(l, leser, erste_mail(l, FolderRole::inbox)); });
    };
  };
  const auto entwurf = [](L& l) {
    OK(entwurf_speichern(l.leser(), anna,
                         {.an = {"bernd@kunde.example"}, .betreff = "Anfang", .html = "<p>Lieber</p>"},
                         jetzt));
    l.um_mail = true;
    l.abgleichen();
  };
  const auto weiter = [=](L& l) {
    const std::string id = erste_mail(l, FolderRole::drafts);
    return NeueSendung{.an = {"bernd@kunde.example"},
                       .betreff = "Ende",
                       .html = "<p>Lieber Bernd</p>",
                       .ersetzt = Vorgaenger{anna, id, OK(heutige_fassung(l.store(), anna, id))}};
  };
  const NeueSendung brief{.an = {"bernd@kunde.example"}, .betreff = "Hallo", .html = "<p>Text</p>"};

  return {
      {"make a task", nichts,
       [](L& l) { return l.postfach->aufgabe_speichern({.titel = "Neu", .formular = "f"}).has_value(); }},
      {"change a task", aufgabe,
       [](L& l) {
         const auto alle = OK(aufgaben_lesen(l.store(), anna, 9));
         const Task* da = benannt(alle, &Task::title, "Anrufen");
         return !da || l.postfach->aufgabe_speichern({.id = da->id, .titel = "Absagen"}).has_value();
       }},
      {"tick off a task", aufgabe,
       [](L& l) {
         const Task da = OK(aufgaben_lesen(l.store(), anna, 9)).at(0);
         return l.postfach->aufgabe_speichern({.id = da.id, .titel = da.title, .erledigt = true}).has_value();
       }},
      {"move a task", aufgabe,
       [](L& l) {
         const std::string id = OK(aufgaben_lesen(l.store(), anna, 9)).at(0).id;
         return l.postfach
             ->aufgabe_ablegen(
                 id, l.sammelordner(OK(sammelordner_lesen(l.store(), tamrek_store::Sammlung::aufgaben, anna)),
                                    "Haus"))
             .has_value();
       }},
      {"delete a task", aufgabe,
       [](L& l) {
         const auto alle = OK(aufgaben_lesen(l.store(), anna, 9));
         return alle.empty() || l.postfach->aufgabe_entfernen(alle[0].id).has_value();
       }},
      {"make a note", nichts,
       [](L& l) { return l.postfach->notiz_speichern({.titel = "Neu", .text = "Text"}, jetzt).has_value(); }},
      {"change a note", notiz,
       [](L& l) {
         const Note da = OK(notizen_lesen(l.store(), anna, 9)).at(0);
         return l.postfach->notiz_speichern({.id = da.id, .titel = "Liste", .text = "Milch"}, jetzt)
             .has_value();
       }},
      {"move a note", notiz,
       [](L& l) {
         const auto ordner = OK(sammelordner_lesen(l.store(), tamrek_store::Sammlung::notizen, anna));
         if (ordner.empty()) return true;
         return l.postfach
             ->notiz_ablegen(OK(notizen_lesen(l.store(), anna, 9)).at(0).id, l.sammelordner(ordner, "Haus"))
             .has_value();
       }},
      {"delete a note", notiz,
       [](L& l) {
         const auto alle = OK(notizen_lesen(l.store(), anna, 9));
         return alle.empty() || l.postfach->notiz_entfernen(alle[0].id).has_value();
       }},
      {"make a contact", kontakt,
       [](L& l) {
         return l.postfach->kontakt_speichern({.name = "Neu", .telefone = {"1"}, .formular = "f"})
             .has_value();
       }},
      {"change a contact", kontakt,
       [](L& l) {
         const std::string id = OK(kontakte_finden(l.store(), anna, "", std::nullopt, 9)).at(0).id;
         return l.postfach
             ->kontakt_speichern({.id = id,
                                  .name = "Carla Kant",
                                  .telefone = {"1", "2"},
                                  .telefonarten = {"geschaeftlich", "mobil"}})
             .has_value();
       }},
      {"move a contact", kontakt,
       [](L& l) {
         const std::string id = OK(kontakte_finden(l.store(), anna, "", std::nullopt, 9)).at(0).id;
         return l.postfach
             ->kontakt_verschieben(
                 id, l.sammelordner(OK(sammelordner_lesen(l.store(), tamrek_store::Sammlung::kontakte, anna)),
                                    "Kunden"))
             .has_value();
       }},
      {"delete a contact", kontakt,
       [](L& l) {
         const auto alle = OK(kontakte_finden(l.store(), anna, "", std::nullopt, 9));
         return alle.empty() || l.postfach->kontakt_entfernen(alle[0].id).has_value();
       }},
      {"make an appointment", nichts,
       [](L& l) {
         return l.postfach
             ->termin_speichern({.titel = "Neu",
                                 .beginnMs = jetzt,
                                 .endeMs = jetzt + 3'600'000,
                                 .teilnehmer = {"bernd@firma.example"},
                                 .formular = "f"})
             .has_value();
       }},
      {"change an appointment", termin,
       [](L& l) {
         const auto alle = OK(termine_zwischen(l.store(), anna, 0, 2 * jetzt));
         return l.postfach
             ->termin_speichern(
                 {.id = alle.at(0).id, .titel = "Später", .beginnMs = jetzt, .endeMs = jetzt + 7'200'000})
             .has_value();
       }},
      {"delete an appointment", termin,
       [](L& l) {
         const auto alle = OK(termine_zwischen(l.store(), anna, 0, 2 * jetzt));
         return alle.empty() || l.postfach->termin_entfernen(alle[0].id).has_value();
       }},
      {"change a series", serie,
       [=](L& l) {
         return reihe(l, [&](const std::string& id) {
           const auto da = l.postfach->termin_holen(id);
           return da && *da &&
                  l.postfach
                      ->termin_speichern({.id = id,
                                          .titel = "Kreis",
                                          .beginnMs = (*da)->beginnMs,
                                          .endeMs = (*da)->endeMs,
                                          .serie = "FREQ=WEEKLY;BYDAY=FR,SU;COUNT=3"})
                      .has_value();
         });
       },
       true},
      {"delete a series", serie,
       [=](L& l) {
         return reihe(l, [&](const std::string& id) { return l.postfach->termin_entfernen(id).has_value(); });
       },
       true},
      {"change one of a series", serie,
       [=](L& l) {
         const auto der = einzelne(l).at(1);
         return l.postfach
             ->termin_speichern(
                 {.id = der.id, .titel = "Ausnahme", .beginnMs = der.beginnMs, .endeMs = der.endeMs})
             .has_value();
       }},
      {"delete one of a series", serie,
       [=](L& l) {
         const auto alle = einzelne(l);
         return alle.size() < 3 || l.postfach->termin_entfernen(alle.at(1).id).has_value();
       }},
      {"answer an invitation",
       [](L& l) {
         const auto bernd = l.anbieter.backend("bernd@firma.example");
         CalendarEvent neu{.titel = "Planung", .beginn_ms = jetzt, .ende_ms = jetzt + 3'600'000};
         neu.teilnehmer = {{anna, {}}};
         OK(bernd->event_create(neu, {"vorher"}));
         l.abgleichen();
         l.gezeigt = l.box.text(l.box.items("inbox").at(0));
       },
       [](L& l) {
         return l.postfach->einladung_beantworten(l.gezeigt, Einladungsantwort::zusagen, "Gern", true)
             .has_value();
       }},
      {"make a folder", nichts,
       [](L& l) { return l.postfach->ordner_anlegen("Neu", l.ordner("Ablage")).has_value(); }},
      {"make a list of tasks", nichts,
       [](L& l) { return l.postfach->aufgabenordner_anlegen("Neu").has_value(); }},
      {"make a folder of notes", nichts,
       [](L& l) {
         return OK(sammelordner_lesen(l.store(), tamrek_store::Sammlung::notizen, anna)).empty() ||
                l.postfach->notizordner_anlegen("Neu").has_value();
       }},
      {"delete a list of tasks", nichts,
       [](L& l) {
         const auto alle = OK(sammelordner_lesen(l.store(), tamrek_store::Sammlung::aufgaben, anna));
         const Sammelordner* haus = benannt(alle, &Sammelordner::name, "Haus");
         return !haus || l.postfach->aufgabenordner_entfernen(haus->id).has_value();
       }},
      {"make a rule", nichts,
       [](L& l) {
         return l.postfach->regel_anlegen({"Neu", "bernd@kunde.example", l.ordner("Ablage")}).has_value();
       }},
      {"delete a rule",
       [](L& l) {
         OK(l.postfach->regel_anlegen({"Alt", "b@kunde.example", l.ordner("Ablage")}));
         l.gezeigt = OK(l.postfach->regeln()).at(0).id;
       },
       [](L& l) { return l.postfach->regel_loeschen(l.gezeigt).has_value(); }},
      {"set the absence reply", nichts,
       [](L& l) {
         return l.postfach
             ->abwesenheit_setzen({.stand = "an", .innen = "Weg", .aussen = "Weg", .aussenkreis = "alle"})
             .has_value();
       }},
      {"empty the junk folder",
       [](L& l) {
         l.box.deliver("bernd@kunde.example", "Gewinn", "Text");
         l.box.move(l.box.items("inbox").at(0).id, l.box.folder("junkemail")->id);
         l.abgleichen();
       },
       [](L& l) { return l.postfach->ordner_leeren(l.ordner(FolderRole::junk)).has_value(); }},
      {"take over a contact from a signature",
       [=](L& l) {
         kontakt(l);
         mail(l);
       },
       [=](L& l) {
         return l.postfach
             ->signaturkontakt_uebernehmen(erste_mail(l, FolderRole::inbox),
                                           {.name = "Bernd Kunde", .telefon = "123"}, {})
             .has_value();
       }},
      {"mark a mail", mail, mit_mail([](L&, Leser& leser, const std::string& id) {
         OK(gelesen_setzen(leser, anna, id, true, jetzt));
       })},
      {"flag a mail", mail, mit_mail([](L&, Leser& leser, const std::string& id) {
         OK(markiert_setzen(leser, anna, id, true, jetzt));
       })},
      {"put a mail into a category", mail, mit_mail([](L&, Leser& leser, const std::string& id) {
         OK(kategorien_setzen(leser, anna, id, {"Haus"}, jetzt));
       })},
      {"read, flag and move a mail", mail, mit_mail([](L& l, Leser& leser, const std::string& id) {
         OK(gelesen_setzen(leser, anna, id, true, jetzt));
         OK(markiert_setzen(leser, anna, id, true, jetzt));
         OK(verschieben(leser, anna, id, l.ordner("Ablage"), jetzt));
         OK(kategorien_setzen(leser, anna, id, {"Haus"}, jetzt));
       })},
      {"move a mail", mail, mit_mail([](L& l, Leser& leser, const std::string& id) {
         OK(verschieben(leser, anna, id, l.ordner("Ablage"), jetzt));
       })},
      {"delete a mail", mail,
       mit_mail([](L&, Leser& leser, const std::string& id) { OK(loeschen(leser, anna, id, jetzt)); })},
      {"send a mail", nichts,
       [=](L& l) { return auftrag(l, [&](Leser& leser) { OK(senden_voll(leser, anna, brief, jetzt)); }); }},
      {"save a draft", nichts,
       [=](L& l) {
         return auftrag(l, [&](Leser& leser) { OK(entwurf_speichern(leser, anna, brief, jetzt)); });
       }},
      {"write on in a draft", entwurf,
       [=](L& l) {
         return auftrag(l, [&](Leser& leser) { OK(entwurf_speichern(leser, anna, weiter(l), jetzt)); });
       }},
      {"write on in a draft that was just saved", nichts,
       [=](L& l) {
         return auftrag(l, [&](Leser& leser) {
           const std::string id = OK(entwurf_speichern(leser, anna, brief, jetzt));
           (void)OK(l.leeren());
           NeueSendung neu = brief;
           neu.html = "<p>Text und mehr</p>";
           neu.ersetzt = Vorgaenger{anna, id, OK(heutige_fassung(l.store(), anna, id))};
           OK(entwurf_speichern(leser, anna, neu, jetzt));
         });
       }},
      {"send a draft", entwurf,
       [=](L& l) {
         return auftrag(l, [&](Leser& leser) { OK(senden_voll(leser, anna, weiter(l), jetzt)); });
       }},
      {"throw a draft away", entwurf,
       [=](L& l) {
         return auftrag(
             l, [&](Leser& leser) { OK(loeschen(leser, anna, erste_mail(l, FolderRole::drafts), jetzt)); });
       }},
  };
}

using Kind = server::Fault::Kind;
struct Unfall {
  const char* name;
  server::Fault stoerung;
};
const Unfall unfaelle[] = {
    {"refused for now", {.kind = Kind::refuse, .status = 503, .retry_after = 0}},
    {"refused", {.kind = Kind::refuse, .status = 403}},
    {"done, but answered with an error", {.kind = Kind::fail, .status = 500}},
    {"done, but answered with a refusal", {.kind = Kind::fail, .status = 400}},
    {"answer lost", {.kind = Kind::lose}},
    {"half an answer", {.kind = Kind::cut}},
    {"nobody there", {.kind = Kind::hang_up}},
};

template <class Anbieter>
struct Unfaelle : testing::Test {
  using L = Lage<Anbieter>;
  static constexpr int64_t minute = 60'000;
  std::atomic<size_t> laeufe = 0;

  static std::unique_ptr<L> vorbereitet(const Handgriff<L>& handgriff) {
    auto lage = std::make_unique<L>();
    handgriff.vorher(*lage);
    lage->site.set_time(jetzt + 2 * minute);
    lage->anbieter.http.set_time(jetzt + 2 * minute);
    lage->anbieter.http.clear_log();
    return lage;
  }
  // Does it again until it succeeds, as the program does with an order.
  static bool wiederholen(const Handgriff<L>& handgriff, L& lage) {
    for (int i = 0; i < 4; ++i)
      if (handgriff.tun(lage)) return true;
    return false;
  }
  static std::multiset<std::string> stand(L& lage, const Handgriff<L>& handgriff) {
    if (handgriff.erst_nach_abgleich) lage.abgleichen();
    auto alles = lage.dort();
    alles.merge(lage.hier());
    return alles;
  }
  static std::string unterschied(const std::multiset<std::string>& ist,
                                 const std::multiset<std::string>& soll) {
    std::vector<std::string> zu_viel, fehlt;
    std::ranges::set_difference(ist, soll, std::back_inserter(zu_viel));
    std::ranges::set_difference(soll, ist, std::back_inserter(fehlt));
    std::string text;
    for (const std::string& jedes : zu_viel) text += "+ " + jedes + "\n";
    for (const std::string& jedes : fehlt) text += "- " + jedes + "\n";
    return text;
  }

  // A new letter, and one that goes on with a draft.
  template <class Tun>
  void bei_jeder_anfrage_eines_briefs(const Tun& tun) {
    for (const Handgriff<L>& senden : handgriffe<L>()) {
      const std::string name = senden.name;
      if (name != "send a mail" && name != "send a draft") continue;
      const auto glatt = vorbereitet(senden);
      ASSERT_TRUE(senden.tun(*glatt));
      const auto anfragen = glatt->anbieter.http.log();
      for (int i = 0; i < std::ssize(anfragen); ++i) {
        SCOPED_TRACE(name + ", " + anfragen[i].operation);
        tun(senden, name, i);
      }
    }
  }

  void pruefen(const Handgriff<L>& handgriff) {
    auto glatt = vorbereitet(handgriff);
    const auto vorher = glatt->dort();
    ASSERT_TRUE(handgriff.tun(*glatt));
    const int anfragen = static_cast<int>(glatt->anbieter.http.log().size());
    const auto danach = stand(*glatt, handgriff);
    glatt->abgleichen();
    EXPECT_EQ(unterschied(stand(*glatt, handgriff), danach), "") << "shows something else after a sync";

    for (int i = 0; i < anfragen; ++i) {
      SCOPED_TRACE("request " + std::to_string(i + 1) + " " + glatt->anbieter.http.log()[i].operation);
      for (const Unfall& unfall : unfaelle) {
        SCOPED_TRACE(unfall.name);
        auto lage = vorbereitet(handgriff);
        server::Fault stoerung = unfall.stoerung;
        stoerung.skip = i;
        lage->anbieter.http.fault(stoerung);
        EXPECT_TRUE(wiederholen(handgriff, *lage));
        EXPECT_EQ(unterschied(stand(*lage, handgriff), danach), "");
        lage->abgleichen();
        EXPECT_EQ(unterschied(stand(*lage, handgriff), danach), "") << "after a sync";
        ++laeufe;
      }
      for (const bool nochmal : {true, false}) {
        SCOPED_TRACE(nochmal ? "killed, and done again" : "killed, and left to the next sync");
        auto lage = vorbereitet(handgriff);
        lage->anbieter.http.fault({.kind = Kind::lose, .skip = i});
        lage->anbieter.http.fault({.kind = Kind::hang_up, .skip = i, .times = -1});
        (void)handgriff.tun(*lage);
        lage->anbieter.http.clear_faults();
        lage->starten();
        if (nochmal) {
          EXPECT_TRUE(wiederholen(handgriff, *lage));
          EXPECT_EQ(unterschied(stand(*lage, handgriff), danach), "");
        }
        lage->abgleichen();
        if (nochmal || lage->dort() != vorher) {
          EXPECT_EQ(unterschied(stand(*lage, handgriff), danach), "") << "after a sync";
        }
        ++laeufe;
      }
      if (testing::Test::HasFailure()) return;  // the first one tells enough
    }
  }
};

TYPED_TEST_SUITE(Unfaelle, AlleAnbieter, Namen);

TYPED_TEST(Unfaelle, NothingIsLostAndNothingIsThereTwice) {
  // They wait more than they work, but each has servers and databases of its own, and files are few.
  constexpr int hoechstens = 16;
  const auto alle = handgriffe<typename TestFixture::L>();
  std::atomic<size_t> naechster = 0;
  std::vector<std::future<void>> nebeneinander;
  for (int i = 0; i < hoechstens; ++i)
    nebeneinander.push_back(std::async(std::launch::async, [&] {
      for (size_t n; (n = naechster++) < alle.size();) {
        SCOPED_TRACE(alle[n].name);
        this->pruefen(alle[n]);
      }
    }));
  for (auto& jeder : nebeneinander) jeder.get();
  this->RecordProperty("accidents", static_cast<int>(this->laeufe));
}

// A change goes out, and nobody hears what became of it. One that never arrived is made, one that has arrived
// isn't made again, and whoever has put back the very same thing since is right: the user is told.
TYPED_TEST(Unfaelle, AChangeWithoutAnAnswerIsMadeOnceAndNeverAgainstOthers) {
  using L = typename TestFixture::L;
  constexpr bool exchange = std::is_same_v<TypeParam, postfach::Exchange>;
  const auto mail = [](L& l, const char* ordner, const std::function<void(server::Item&)>& tun) {
    l.box.change(l.box.text(l.box.items(ordner).at(0)), tun);
  };
  const struct {
    const char *name, *anfrage;
    std::function<void(L&)> zurueck;
    bool gesagt = true;  // nobody wants to hear that a mail is unread again
  } faelle[] = {
      {"mark a mail", exchange ? "UpdateItem" : "PATCH",
       [&](L& l) { mail(l, "inbox", [](auto& dort) { dort.template as<server::Mail>()->read = false; }); },
       false},
      {"flag a mail", exchange ? "UpdateItem" : "PATCH",
       [&](L& l) { mail(l, "inbox", [](auto& dort) { dort.properties.erase("0x1090"); }); }},
      {"move a mail", exchange ? "MoveItem" : "/move",
       [&](L& l) { l.box.move(l.box.called("Angebot"), "inbox"); }},
      {"change an appointment", exchange ? "UpdateItem" : "PATCH",
       [&](L& l) {
         l.box.change(l.box.called("Später"), [](server::Item& dort) {
           dort.subject = "Planung";
           dort.as<server::Event>()->end -= 3'600'000;
         });
       }},
  };
  const auto eintraege = [](L& l) {
    auto alle = l.dort();
    std::erase_if(alle, [](const std::string& jeder) { return jeder.starts_with("gesendet"); });
    return alle;
  };
  const auto alle = handgriffe<L>();
  for (const auto& [name, anfrage, zurueck, gesagt] : faelle) {
    const Handgriff<L>& handgriff = *std::ranges::find(alle, std::string_view(name), &Handgriff<L>::name);
    const auto glatt = this->vorbereitet(handgriff);
    const auto vorher = eintraege(*glatt);
    ASSERT_TRUE(handgriff.tun(*glatt));
    const auto danach = eintraege(*glatt);
    for (const bool angekommen : {false, true})
      for (const bool beendet : {false, true})
        for (const bool zurueckgenommen : {false, true}) {
          if (zurueckgenommen && !angekommen) continue;
          SCOPED_TRACE(std::string(name) + (angekommen ? ", arrived" : ", never sent") +
                       (beendet ? ", killed" : "") + (zurueckgenommen ? ", put back" : ""));
          const auto l = this->vorbereitet(handgriff);
          l->anbieter.http.fault({.kind = angekommen ? Kind::lose : Kind::hang_up, .match = anfrage});
          EXPECT_FALSE(handgriff.tun(*l));
          EXPECT_EQ(eintraege(*l), angekommen ? danach : vorher);
          if (zurueckgenommen) zurueck(*l);
          if (beendet) l->starten();
          const uint64_t stand = l->box.clock;
          EXPECT_EQ(handgriff.tun(*l), !zurueckgenommen || !gesagt);
          EXPECT_EQ(eintraege(*l), zurueckgenommen ? vorher : danach);
          EXPECT_EQ(l->box.clock == stand, angekommen);
        }
  }
}

// Whether a folder lies in the bin is known here, however deep it lies. Only what is moved into one could be
// lost there.
TYPED_TEST(Unfaelle, NoQuestionsAreAskedThatTheProgramCanAnswerItself) {
  using L = typename TestFixture::L;
  constexpr bool exchange = std::is_same_v<TypeParam, postfach::Exchange>;
  const auto alle = handgriffe<L>();
  const struct {
    const char* name;
    size_t anfragen;
  } faelle[] = {{"make a contact", 1},              // it
                {"make a task", exchange ? 1 : 2},  // … after a look at which list is the usual one
                // Where the folder lies, the mail's version where it keeps its id, it, and how it is then.
                {"move a mail", exchange ? 3 : 4}};
  for (const auto& [name, anfragen] : faelle) {
    const Handgriff<L>& handgriff = *std::ranges::find(alle, std::string_view(name), &Handgriff<L>::name);
    const auto l = this->vorbereitet(handgriff);
    ASSERT_TRUE(handgriff.tun(*l));
    std::string gefragt;
    for (const auto& jede : l->anbieter.http.log()) gefragt += jede.operation + "\n";
    EXPECT_EQ(std::ranges::count(gefragt, '\n'), anfragen) << name << ":\n" << gefragt;
  }
}

// ---- what gets in the way of a letter, at each of its requests

// The telephone does something with the draft that the program works with. Answers whether it was there.
template <class L>
bool am_telefon(L& l, const std::function<void(server::Item&)>& schreiben) {
  for (const server::Item& entwurf : l.box.items("drafts"))
    if (entwurf.subject == "Anfang") {
      l.box.change(l.box.text(entwurf), schreiben);
      return true;
    }
  return false;
}
template <class L>
bool telefon_schreibt(L& l) {
  return am_telefon(l, [](server::Item& entwurf) { entwurf.subject = "Vom Telefon"; });
}
template <class L>
bool telefon_loescht(L& l) {
  if (!am_telefon(l, [](server::Item& entwurf) { entwurf.subject = "Weg"; })) return false;
  for (const server::Item& entwurf : l.box.items("drafts"))
    if (entwurf.subject == "Weg") l.box.remove(entwurf.id);
  return true;
}
template <class L>
bool telefon_legt_ab(L& l) {
  for (const server::Item& entwurf : l.box.items("drafts"))
    if (entwurf.subject == "Anfang")
      return !l.box.move(l.box.text(entwurf), l.box.text('F', l.box.create_folder("Vorlagen"))).empty();
  return false;
}
template <class L>
bool telefon_sendet(L& l) {
  for (const server::Item& entwurf : l.box.items("drafts")) {
    if (entwurf.subject != "Anfang") continue;
    const auto telefon = l.anbieter.backend();
    const ItemId id = l.box.text(entwurf);
    const auto da = std::get<Message>(OK(telefon->fetch({id})).at(0));
    return OK(telefon->apply({Send{"telefon", "", id, da.fassung}})).at(0).ok;
  }
  return false;
}
// The disk is full, or somebody else writes into the database: nothing can be noted until the next attempt.
template <class L>
bool nichts_vermerkbar(L& l) {
  return OK(tamrek_store::Store::open(l.daten.pfad / "tamrek.db"))
      .db()
      .script("CREATE TRIGGER voll BEFORE UPDATE ON outbox BEGIN SELECT RAISE(ABORT, 'voll'); END")
      .has_value();
}

template <class L>
std::multiset<std::string> betreffe(L& l, const char* ordner) {
  std::multiset<std::string> alle;
  for (const server::Item& jede : l.box.items(ordner)) alle.insert(jede.subject);
  return alle;
}
template <class L>
std::multiset<std::string> betreffe(L& l, FolderRole ordner) {
  std::multiset<std::string> alle;
  for (const auto& jede : OK(mailliste(l.store(), anna, l.ordner(ordner)))) alle.insert(jede.subject);
  return alle;
}

// Whatever somebody else does with the draft, and whenever: what the user was told, what the program shows
// and what the recipients got say the same, and nobody's words are lost.
TYPED_TEST(Unfaelle, ADraftIsSentReplacedAndThrownAwayWhileSomethingElseHappensToIt) {
  using L = typename TestFixture::L;
  const std::pair<const char*, bool (*)(L&)> stoerer[] = {{"the telephone writes in it", telefon_schreibt<L>},
                                                          {"the telephone deletes it", telefon_loescht<L>},
                                                          {"the telephone files it", telefon_legt_ab<L>},
                                                          {"the telephone sends it", telefon_sendet<L>},
                                                          {"nothing can be noted", nichts_vermerkbar<L>}};
  for (const Handgriff<L>& handgriff : handgriffe<L>()) {
    const std::string name = handgriff.name;
    if (name != "write on in a draft" && name != "send a draft" && name != "throw a draft away") continue;
    const auto glatt = this->vorbereitet(handgriff);
    ASSERT_TRUE(handgriff.tun(*glatt));
    const auto anfragen = glatt->anbieter.http.log();
    for (int i = 0; i < std::ssize(anfragen); ++i)
      for (const auto& [was, tun] : stoerer) {
        const std::string& anfrage = anfragen[i].operation;
        SCOPED_TRACE(name + ", request " + std::to_string(i + 1) + " " + anfrage + ": " + was);
        // Between the last question and the deed there is a moment that no server closes.
        if (anfrage.contains("Delete") || anfrage.contains("/move") || anfrage == "MoveItem") continue;
        const auto l = this->vorbereitet(handgriff);
        bool getroffen = false;
        l->anbieter.http.fault({.kind = Kind::delay, .skip = i, .before = [&] { getroffen = tun(*l); }});
        (void)handgriff.tun(*l);
        (void)l->store().db().script("DROP TRIGGER IF EXISTS voll");
        // Another device has sent it while this letter waited, perhaps: the user says whether it goes out as
        // well.
        const auto offene = OK(outbox_offen(l->store(), anna));
        if (name == "send a draft" && i == 0 && (tun == telefon_sendet<L> || tun == telefon_loescht<L>)) {
          ASSERT_EQ(offene.size(), 1u);
          EXPECT_THAT(offene.at(0).last_error.value_or(""), testing::HasSubstr("ein anderes Gerät gesendet"));
          EXPECT_FALSE(offene.at(0).abgelegt);
          OK(outbox_zuruecksetzen(l->store(), offene.at(0).client_token, /*auch_angehalten=*/true));
        }
        EXPECT_TRUE(this->wiederholen(handgriff, *l));
        l->abgleichen();
        l->abgleichen();

        EXPECT_TRUE(OK(outbox_offen(l->store(), anna)).empty()) << "the user believes that it is done";
        std::multiset<std::string> versandt;
        for (const server::SentMail& mail : l->site.sent()) versandt.insert(mail.subject);
        EXPECT_EQ(versandt.count("Ende"), name == "send a draft");
        EXPECT_EQ(versandt.count("Anfang"), getroffen && tun == telefon_sendet<L>);
        EXPECT_EQ(betreffe(*l, "sentitems"), versandt) << "a letter that was sent is nowhere else";
        const auto entwuerfe = betreffe(*l, "drafts");
        EXPECT_EQ(entwuerfe.count("Ende"), name == "write on in a draft");
        EXPECT_EQ(entwuerfe.count("Anfang"), 0u);
        EXPECT_EQ(entwuerfe.count("Vom Telefon") + betreffe(*l, "deleteditems").count("Vom Telefon"),
                  getroffen && tun == telefon_schreibt<L>);
        if (getroffen && tun == telefon_legt_ab<L>) {
          EXPECT_EQ(betreffe(*l, "deleteditems").count("Anfang"), name == "throw a draft away");
        }
        EXPECT_EQ(betreffe(*l, FolderRole::drafts), entwuerfe);
        EXPECT_EQ(betreffe(*l, FolderRole::sent), versandt);
        EXPECT_EQ(betreffe(*l, FolderRole::trash), betreffe(*l, "deleteditems"));
        for (const FolderRole ordner : {FolderRole::drafts, FolderRole::sent})
          for (const auto& jede : OK(mailliste(l->store(), anna, l->ordner(ordner))))
            EXPECT_EQ(OK(heutige_kennung(l->store(), anna, jede.id)), jede.id) << "another one would open";
        if (this->HasFailure()) return;
      }
  }
}

// The connection breaks somewhere on the way, and then the user thinks better of it. Nothing of the letter is
// left then, and the draft that it went on with is there again, unless the letter has gone.
TYPED_TEST(Unfaelle, ALetterThatIsDiscardedWentOutOnlyWhereTheUserWasTold) {
  using L = typename TestFixture::L;
  this->bei_jeder_anfrage_eines_briefs([&](const Handgriff<L>& senden, const std::string& name, int i) {
    for (const Kind wie : {Kind::lose, Kind::hang_up}) {
      SCOPED_TRACE(wie == Kind::lose ? "answer lost" : "nobody there");
      const auto l = this->vorbereitet(senden);
      l->anbieter.http.fault({.kind = wie, .skip = i});
      l->anbieter.http.fault({.kind = Kind::hang_up, .skip = i, .times = -1});
      (void)senden.tun(*l);
      l->anbieter.http.clear_faults();
      Leser leser = l->leser();
      const auto offene = OK(postausgang(leser));
      if (offene.empty()) continue;  // it was sent, and only its folder couldn't be read
      // The user may have been asked before the letter was on its way.
      const bool vielleicht = offene.at(0).vielleichtGesendet;
      EXPECT_EQ(OK(auftrag_verwerfen_falls_offen(leser, offene.at(0).marke, false)), !vielleicht);
      EXPECT_TRUE(OK(auftrag_verwerfen_falls_offen(leser, offene.at(0).marke)));
      l->abgleichen();
      l->abgleichen();
      EXPECT_TRUE(OK(outbox_offen(l->store(), anna)).empty());
      const size_t gesendet = l->site.sent().size();
      EXPECT_LE(gesendet, offene.at(0).vielleichtGesendet);
      EXPECT_EQ(betreffe(*l, "sentitems").size(), gesendet);
      const auto entwuerfe = betreffe(*l, "drafts");
      EXPECT_EQ(entwuerfe.size(), name == "send a draft" && !gesendet);
      EXPECT_EQ(entwuerfe.count("Ende"), 0u);
      EXPECT_EQ(betreffe(*l, FolderRole::drafts), entwuerfe);
    }
  });
}

// Its files may take minutes to get there, and until they have the user can think better of it.
TYPED_TEST(Unfaelle, ALetterCanBeDiscardedUntilItIsSent) {
  using L = typename TestFixture::L;
  this->bei_jeder_anfrage_eines_briefs([&](const Handgriff<L>& senden, const std::string& name, int i) {
    const auto l = this->vorbereitet(senden);
    bool verworfen = false;
    l->anbieter.http.fault({.kind = Kind::delay, .skip = i, .before = [&] {
                              Leser leser = l->leser();
                              for (const auto& offener : OK(postausgang(leser)))
                                verworfen |= OK(auftrag_verwerfen_falls_offen(leser, offener.marke, false));
                            }});
    (void)senden.tun(*l);
    l->abgleichen();
    l->abgleichen();
    EXPECT_TRUE(verworfen || i > 0);
    EXPECT_TRUE(OK(outbox_offen(l->store(), anna)).empty());
    EXPECT_EQ(l->site.sent().size(), !verworfen);
    const auto entwuerfe = betreffe(*l, "drafts");
    EXPECT_EQ(entwuerfe.size(), name == "send a draft" && verworfen);
    EXPECT_EQ(betreffe(*l, FolderRole::drafts), entwuerfe);
  });
}

// It is taken back at the very moment when the server is asked, and nobody may be there any more to hear the
// answer. What the server has done then counts, and the user hears of a letter that has gone.
TYPED_TEST(Unfaelle, ALetterThatIsTakenBackWhileItIsTriedIsSentOrGone) {
  using L = typename TestFixture::L;
  const struct {
    const char* name;
    server::Fault unfall;
    bool beendet;
  } faelle[] = {{"all goes well", {.kind = Kind::delay}, false},
                {"refused", {.kind = Kind::refuse, .status = 403}, false},
                {"refused for now", {.kind = Kind::refuse, .status = 503, .retry_after = 0}, false},
                {"the answer is lost", {.kind = Kind::lose}, false},
                {"killed before the server has it", {.kind = Kind::hang_up}, true},
                {"killed when the server has it", {.kind = Kind::lose}, true}};
  this->bei_jeder_anfrage_eines_briefs([&](const Handgriff<L>& senden, const std::string& name, int i) {
    for (const auto& fall : faelle) {
      SCOPED_TRACE(fall.name);
      const auto l = this->vorbereitet(senden);
      bool genommen = false;
      server::Fault unfall = fall.unfall;
      unfall.skip = i;
      unfall.before = [&] {
        Leser leser = l->leser();
        for (const auto& offener : OK(postausgang(leser)))
          genommen |= OK(auftrag_verwerfen_falls_offen(leser, offener.marke));
      };
      l->anbieter.http.fault(unfall);
      (void)senden.tun(*l);
      if (fall.beendet) l->starten();
      l->abgleichen();
      l->abgleichen();
      EXPECT_TRUE(OK(outbox_offen(l->store(), anna)).empty());
      EXPECT_EQ(OK(ungesendet(l->store(), anna)), 0u);
      const size_t gesendet = l->site.sent().size();
      EXPECT_TRUE(genommen || gesendet == 1);
      EXPECT_EQ(OK(doch_gesendete(l->store())).size(), genommen ? gesendet : 0);
      EXPECT_EQ(betreffe(*l, "sentitems").size(), gesendet);
      const auto entwuerfe = betreffe(*l, "drafts");
      EXPECT_EQ(entwuerfe.size(), name == "send a draft" && !gesendet);
      EXPECT_EQ(betreffe(*l, FolderRole::drafts), entwuerfe);
    }
  });
}

// On its way a letter is a draft that other devices see.
TYPED_TEST(Unfaelle, ALetterGoesOutOnceWhereverItsDraftWasMovedMeanwhile) {
  using L = typename TestFixture::L;
  const std::pair<const char*, void (*)(L&)> stoerer[] = {
      {"the telephone files it",
       [](L& l) {
         for (const server::Item& entwurf : l.box.items("drafts"))
           l.box.move(l.box.text(entwurf), l.ordner("Ablage"));
       }},
      {"the mailbox moves to another server", [](L& l) { l.box.move_away(); }}};
  const auto alle = handgriffe<L>();
  const Handgriff<L>& senden = *std::ranges::find(alle, std::string_view("send a mail"), &Handgriff<L>::name);
  const auto glatt = this->vorbereitet(senden);
  ASSERT_TRUE(senden.tun(*glatt));
  for (int i = 0; i < std::ssize(glatt->anbieter.http.log()); ++i)
    for (const auto& [was, tun] : stoerer) {
      SCOPED_TRACE("request " + std::to_string(i + 1) + ": " + was);
      const auto l = this->vorbereitet(senden);
      l->anbieter.http.fault({.kind = Kind::delay, .skip = i, .before = [&] { tun(*l); }});
      EXPECT_TRUE(this->wiederholen(senden, *l));
      EXPECT_EQ(l->site.sent().size(), 1u);
      EXPECT_EQ(l->dort().count("IPF.Note Entwürfe/Hallo|Text"), 0u);
    }
}

template <class Fall, class F>
void nebeneinander(const std::vector<Fall>& faelle, const F& pruefen) {
  std::atomic<size_t> naechster = 0;
  std::vector<std::future<void>> alle;
  for (int i = 0; i < 16; ++i)
    alle.push_back(std::async(std::launch::async, [&] {
      for (size_t n; (n = naechster++) < faelle.size();) pruefen(faelle[n]);
    }));
  for (auto& jeder : alle) jeder.get();
}

// An accident, a move of the mailbox to another server and the end of the program may come at any request,
// and together. Also while no copy of what was sent shows: then the user is told, and nothing is sent on a
// guess.
TYPED_TEST(Unfaelle, ALetterGoesOutOnceThroughAccidentsMovesAndRestartsTogether) {
  using L = typename TestFixture::L;
  constexpr int anfragen = 6;  // of two attempts
  struct Fall {
    const char* name;
    server::Fault unfall;
    bool kopie_sichtbar;  // otherwise nobody finds out from the server that the letter has gone
    int unfall_bei;
  };
  std::vector<Fall> faelle;
  for (const bool sichtbar : {true, false})
    for (const Unfall& unfall : {unfaelle[1], unfaelle[2], unfaelle[3]})
      for (int i = 0; i < anfragen; ++i) faelle.push_back({unfall.name, unfall.stoerung, sichtbar, i});

  const auto pruefen = [&](const Fall& fall) {
    L l;
    l.site.show_sent_after(fall.kopie_sichtbar ? std::chrono::hours(0) : std::chrono::hours(1));
    for (int umzug = 0; umzug <= anfragen; ++umzug)
      for (int ende = 0; ende <= anfragen; ++ende) {
        const std::string betreff = std::string(fall.name) + " at " + std::to_string(fall.unfall_bei) +
                                    ", moved at " + std::to_string(umzug) + ", killed at " +
                                    std::to_string(ende) + (fall.kopie_sichtbar ? "" : ", copy hidden");
        bool beendet = false;
        server::Fault unfall = fall.unfall;
        unfall.skip = fall.unfall_bei;
        l.anbieter.http.clear_faults();
        l.anbieter.http.fault(unfall);
        if (umzug < anfragen)
          l.anbieter.http.fault({.kind = Kind::delay, .skip = umzug, .before = [&] { l.box.move_away(); }});
        if (ende < anfragen)
          l.anbieter.http.fault({.kind = Kind::lose, .skip = ende, .before = [&] { beendet = true; }});
        Leser leser = l.leser();
        OK(senden_voll(leser, anna,
                       {.an = {"bernd@kunde.example"}, .betreff = betreff, .html = "<p>Text</p>"}, jetzt));
        std::vector<PostausgangDto> offene;
        for (int versuch = 0; versuch < 8; ++versuch) {
          (void)l.leeren();
          if (std::exchange(beendet, false)) l.starten();
          offene = OK(postausgang(leser));
          if (offene.empty() || offene.at(0).haengt) break;
        }
        l.anbieter.http.clear_faults();
        const auto versandt = std::ranges::count(l.site.sent(), betreff, &server::SentMail::subject);
        EXPECT_LE(versandt, 1) << betreff;
        if (offene.empty() || fall.kopie_sichtbar) {
          EXPECT_EQ(versandt, 1) << betreff;
          EXPECT_TRUE(offene.empty()) << betreff << ": " << offene.at(0).fehler.value_or("");
        } else {
          EXPECT_TRUE(offene.at(0).haengt && offene.at(0).vielleichtGesendet) << betreff;
        }
        for (const server::Item& jede : l.box.items("drafts")) {
          ADD_FAILURE() << betreff << ": a draft stays";
          l.box.remove(jede.id);
        }
        for (const auto& jeder : offene) OK(auftrag_verwerfen_falls_offen(leser, jeder.marke));
        (void)l.leeren();
        ++this->laeufe;
      }
  };
  nebeneinander(faelle, pruefen);
}

// An old version among the drafts looks as if the letter had yet to be sent. One that counts again is there.
TYPED_TEST(Unfaelle, OnlyTheNewestVersionOfADraftStandsThereThoughItsMailboxWasMoved) {
  constexpr int anfragen = 16;  // that save the drafts, send the letter and take the drafts away
  enum Ende { gesendet, gespeichert, verworfen };
  struct Fall {
    Ende ende;
    int gelistet;  // so many of its versions were at the provider and seen there before
    int umzug;
  };
  std::vector<Fall> faelle;
  for (const Ende ende : {gesendet, gespeichert, verworfen})
    for (const int gelistet : {0, 1, 3})
      for (int umzug = 0; umzug < anfragen; ++umzug) faelle.push_back({ende, gelistet, umzug});

  nebeneinander(faelle, [](const Fall& fall) {
    SCOPED_TRACE(std::string(fall.ende == gesendet      ? "sent"
                             : fall.ende == gespeichert ? "saved"
                                                        : "discarded") +
                 ", " + std::to_string(fall.gelistet) + " versions listed, moved at request " +
                 std::to_string(fall.umzug + 1));
    typename TestFixture::L l;
    Leser leser = l.leser();
    const auto ordner_lesen = [&] {
      const auto bisher = OK(mail_folders(l.store(), anna)), heute = OK(l.backend->folders());
      if (tamrek_sync::auf_anderem_server(bisher, heute))
        OK(tamrek_sync::mitziehen(l.store(), anna, bisher, heute));
      OK(set_mail_folders(l.store(), anna, heute));
    };
    const auto mail_lesen = [&] {
      for (const Folder& jeder : OK(mail_folders(l.store(), anna))) (void)l.mail_holen(jeder.id);
    };
    const auto abgleichen = [&] {
      (void)l.leeren();
      ordner_lesen();
      mail_lesen();
    };
    NeueSendung brief{.an = {"bernd@kunde.example"}, .betreff = "Hallo", .html = "<p>Text</p>"};
    for (int fassung = 1; fassung <= 3; ++fassung) {
      brief.ersetzt = Vorgaenger{anna, OK(entwurf_speichern(leser, anna, brief, jetzt)), ""};
      if (fassung <= fall.gelistet) abgleichen();
    }
    l.anbieter.http.fault({.kind = Kind::delay, .skip = fall.umzug, .before = [&] { l.box.move_away(); }});
    if (fall.ende == verworfen) ordner_lesen();
    if (fall.ende != gespeichert) {
      const std::string marke = OK(senden_voll(leser, anna, brief, jetzt));
      if (fall.ende == verworfen) {
        mail_lesen();  // the mailbox may have its new ids by now
        EXPECT_TRUE(OK(auftrag_verwerfen_falls_offen(leser, marke)));
        l.starten();  // nobody but the file knows that the draft has to be read again
      }
    }
    const size_t bleiben = fall.ende != gesendet;
    for (int versuch = 0; versuch < 4; ++versuch) {
      abgleichen();
      EXPECT_LE(betreffe(l, FolderRole::drafts).size(), bleiben);
    }
    EXPECT_EQ(l.site.sent().size(), fall.ende == gesendet);
    EXPECT_EQ(l.box.count("drafts"), bleiben);
    EXPECT_EQ(betreffe(l, FolderRole::drafts).size(), bleiben);
    if (fall.ende != gesendet) OK(senden_voll(leser, anna, brief, jetzt));  // by the window that saved it
    for (int versuch = 0; versuch < 2; ++versuch) abgleichen();
    EXPECT_EQ(l.site.sent().size(), 1u);
    EXPECT_EQ(l.box.count("drafts"), 0u);
    EXPECT_TRUE(OK(outbox_offen(l.store(), anna)).empty());
  });
}

}  // namespace
}  // namespace tamrek_app
