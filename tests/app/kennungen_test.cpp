// Callers get ids from windows, plugins and models, and mix them up or make them up. To a server much of it
// is the same: it deletes a mail as readily as a contact, and what lies in a colleague's mailbox that the
// user may open.
#include <functional>

#include "app/abgleich.h"
#include "app/dto/ablage.h"
#include "app/entwurf.h"
#include "app/leser/aenderungen.h"
#include "kern_hilfen.h"

namespace tamrek_app {
namespace {

template <class Anbieter>
struct Kennungen : Kern<Anbieter> {
  server::Mailbox& fremdes = this->site.add_mailbox("bernd@firma.example", "Bernd Kolb");
};
TYPED_TEST_SUITE(Kennungen, AlleAnbieter, Namen);

TYPED_TEST(Kennungen, ReachOnlyWhatIsOfTheirKindAndInTheirMailbox) {
  using namespace tamrek_core;
  constexpr int64_t stunde = 3'600'000;
  this->site.grant(anna, this->fremdes.address);
  const auto nachbar = this->anbieter.backend(this->fremdes.address), eigenes = this->anbieter.backend();

  enum Art { mail, termin, kontakt, aufgabe, notiz, ordner, aufgabenordner, notizordner, erfunden };
  std::vector<std::pair<Art, std::string>> alle;
  for (Backend* backend : {eigenes.get(), nachbar.get()}) {
    server::Mailbox& box = backend == nachbar.get() ? this->fremdes : this->box;
    const auto dazu = [&](Art art, const auto& neu) {
      if (!neu) return;  // not every server has all kinds
      if constexpr (requires { neu->id; })
        alle.emplace_back(art, neu->id);
      else
        alle.emplace_back(art, *neu);
    };
    alle.emplace_back(mail, box.deliver("carla@kunde.example", "Angebot", "Text"));
    dazu(termin, backend->event_create({.titel = "Planung",
                                        .beginn_ms = this->jetzt + 9'000 * stunde,  // far from today
                                        .ende_ms = this->jetzt + 9'001 * stunde},
                                       {"t"}));
    dazu(kontakt, backend->contact_create({.display_name = "Carla Kant"}, {"k"}));
    dazu(aufgabe, backend->task_create({.title = "Anrufen"}, {"a"}));
    dazu(notiz, backend->note_create({.title = "Einkauf"}, {"n"}));
    dazu(ordner, backend->folder_create("Ablage", {}, {"o"}));
    dazu(aufgabenordner, backend->collection_create(tamrek_core::Sammlung::aufgaben, "Haus", {"ao"}));
    dazu(notizordner, backend->collection_create(tamrek_core::Sammlung::notizen, "Ideen", {"no"}));
  }
  const size_t eigene = alle.size() / 2;
  for (const char* id : {"", ".", "..", "../..", "%2e%2e", "x' or '1'='1", "\"/><a", "a\nb"})
    alle.emplace_back(erfunden, id);
  alle.emplace_back(erfunden, std::string(100'000, 'x'));

  OK(sync_now(this->api, this->jetzt));
  Postfach postfach = this->postfach(anna);
  OK(postfach.sync_zubehoer(this->jetzt));

  // Edits of mail are refused at once, or carried out later.
  tamrek_store::Store& store = this->api.store();
  const std::string eingang = this->ordner(FolderRole::inbox);
  const auto gesendet = [&](const auto& ergebnis) {
    OK(postfach.postausgang_leeren(this->jetzt));
    return ergebnis.has_value();
  };

  const struct {
    const char* name;
    Art art;
    std::function<bool(const std::string&)> tun;  // whether it gave away something or claims a success
    bool legt_an = false;                         // without an id
  } vorgaenge[] = {
      {"termin_holen", termin,
       [&](auto& id) {
         const auto geholt = postfach.termin_holen(id);
         return geholt && *geholt;
       }},
      {"termin_speichern", termin,
       [&](auto& id) {
         return postfach
             .termin_speichern(
                 {.id = id, .titel = "Neu", .beginnMs = this->jetzt, .endeMs = this->jetzt + stunde})
             .has_value();
       },
       true},
      {"termin_entfernen", termin, [&](auto& id) { return postfach.termin_entfernen(id), false; }},
      {"einladung_beantworten", erfunden,
       [&](auto& id) {
         return postfach.einladung_beantworten(id, Einladungsantwort::absagen, {}, true).has_value();
       }},
      {"kontakt_speichern", kontakt,
       [&](auto& id) { return postfach.kontakt_speichern({.id = id, .name = "Neu"}).has_value(); }, true},
      {"kontakt_verschieben", kontakt,
       [&](auto& id) { return postfach.kontakt_verschieben(id, "x").has_value(); }},
      {"kontakt_entfernen", kontakt, [&](auto& id) { return postfach.kontakt_entfernen(id), false; }},
      {"aufgabe_speichern", aufgabe,
       [&](auto& id) { return postfach.aufgabe_speichern({.id = id, .titel = "Neu"}).has_value(); }, true},
      {"aufgabe_entfernen", aufgabe,
       [&](auto& id) { return postfach.aufgabe_entfernen(id).value_or(false); }},
      {"notiz_speichern", notiz,
       [&](auto& id) {
         return postfach.notiz_speichern({.id = id, .titel = "Neu", .text = "x"}, this->jetzt).has_value();
       },
       true},
      {"notiz_entfernen", notiz, [&](auto& id) { return postfach.notiz_entfernen(id), false; }},
      {"aufgabenordner_entfernen", aufgabenordner,
       [&](auto& id) { return postfach.aufgabenordner_entfernen(id), false; }},
      {"notizordner_entfernen", notizordner,
       [&](auto& id) { return postfach.notizordner_entfernen(id), false; }},
      {"ordner_leeren", ordner, [&](auto& id) { return postfach.ordner_leeren(id).has_value(); }},
      {"gelesen", mail,
       [&](auto& id) { return gesendet(gelesen_setzen(store, anna, id, true, this->jetzt)); }},
      {"verschieben", mail,
       [&](auto& id) { return gesendet(verschieben(store, anna, id, eingang, this->jetzt)); }},
      {"verschieben nach", ordner,
       [&](auto& id) { return gesendet(verschieben(store, anna, alle.front().second, id, this->jetzt)); }},
      {"loeschen", mail, [&](auto& id) { return gesendet(loeschen(store, anna, id, this->jetzt)); }},
      {"entwurf ersetzen", mail,
       [&](auto& id) {
         OK(ersetzen(store, {.konto = anna, .id = id, .fassung = ""}, "", this->jetzt));
         gesendet(Result<void>());
         return false;
       }},
  };
  std::string vorher = this->serverstand();
  for (const auto& [name, art, tun, legt_an] : vorgaenge)
    for (size_t i = 0; i < alle.size(); ++i) {
      const auto& [seine, id] = alle[i];
      if ((i < eigene && seine == art) || (legt_an && id.empty())) continue;
      const std::string wo = std::string(name) + " " + (i < eigene ? "own " : "other ") +
                             std::to_string(seine) + " " + id.substr(0, 20);
      EXPECT_FALSE(tun(id)) << wo;
      EXPECT_EQ(this->serverstand(), vorher) << wo;
      vorher = this->serverstand();
    }
}

}  // namespace
}  // namespace tamrek_app
