#include <algorithm>
#include <set>

#include "app/api.h"
#include "app/dto/abgleich.h"
#include "app/konto.h"
#include "base/try.h"

// Everything of an account that is not mail. The pass goes on when something fails and says so in a sentence.
namespace tamrek_app {

using namespace tamrek_core;
using tamrek_store::Store;

namespace {

constexpr int64_t tag_ms = 86'400'000;

std::vector<std::string> kennungen(const std::vector<Sammelordner>& ordner) {
  std::vector<std::string> ids;
  for (const Sammelordner& jeder : ordner)
    if (!jeder.id.empty()) ids.push_back(jeder.id);
  return ids;
}

struct Zubehoerlauf {
  Backend& backend;
  Store& store;
  const std::string& konto;
  ZubehoerDto ergebnis{};

  // Notes a failure; answers whether it went well.
  bool gelungen(const auto& versuch, const std::string& was) {
    if (!versuch) ergebnis.klagen.push_back(was + ": " + versuch.error().text());
    return versuch.has_value();
  }
  static std::string mit(const char* art, const std::string& name) {
    return std::string(art) + " „" + name + "“";
  }

  void kontaktordner_holen() {
    const auto geholt = backend.contact_folders();
    if (!gelungen(geholt, "Kontaktordner")) return;
    for (const Sammelordner& jeder : *geholt)
      gelungen(store.kontaktordner_merken(jeder), mit("Kontaktordner", jeder.name));
    std::vector<std::string> behalten = kennungen(*geholt);
    // Some providers leave out the default folder.
    if (std::ranges::none_of(*geholt, &Sammelordner::standard)) {
      const auto gespeichert = store.kontaktordner(konto);
      if (gelungen(gespeichert, "Adressbuecher lesen"))
        for (const Sammelordner& jeder : *gespeichert)
          if (jeder.standard) behalten.push_back(jeder.id);
    }
    gelungen(store.kontaktordner_ausser(konto, behalten), "Kontaktordner aufraeumen");
  }

  ApiResult<void> adressbuch_holen(const Sammelordner& ordner) {
    const auto vorher = TRY(store.kontaktbestand(konto, ordner.id));
    const std::string was = mit("Adressbuch", ordner.name);
    const auto geholt = backend.contacts_in(ordner.id);
    if (!gelungen(geholt, was)) return {};
    if (std::ranges::any_of(*geholt, [&](const Contact& k) { return k.account != konto || k.id.empty(); })) {
      ergebnis.klagen.push_back(was + ": unvollständige oder fremde Kontakte");
      return {};
    }
    bool alle = true;
    std::vector<std::string> jetzt;
    for (const Contact& kontakt : *geholt) {
      jetzt.push_back(kontakt.id);
      const auto adressen = store.kontakt_merken(kontakt);
      if (!gelungen(adressen, mit("Kontakt", kontakt.display_name))) {
        alle = false;
        continue;
      }
      ++ergebnis.kontakte;
      if (kontakt.emails.size() > *adressen) ergebnis.adressenVerworfen += kontakt.emails.size() - *adressen;
    }
    if (alle) gelungen(store.kontaktbestand_abgleichen(konto, ordner.id, vorher, jetzt), was + " aufräumen");
    return {};
  }

  ApiResult<void> kontakte() {
    kontaktordner_holen();
    auto ordner = store.kontaktordner(konto);
    if (!gelungen(ordner, "Adressbuecher lesen")) ordner.emplace();
    if (ordner->empty()) ordner->push_back({.id = "", .name = "Standardadressbuch"});
    for (const Sammelordner& jeder : *ordner) TRY(adressbuch_holen(jeder));
    return {};
  }

  void termine(int64_t now) {
    const int64_t von = now - 31 * tag_ms, bis = now + 366 * tag_ms;
    const auto vorher = store.termine_zwischen(konto, von, bis);
    const auto geholt = backend.events(von, bis);
    if (!gelungen(geholt, "Termine")) return;
    bool alle = geholt->klagen.empty();
    std::set<std::string> jetzt;
    for (const CalendarEvent& termin : geholt->termine) {
      jetzt.insert(termin.id);
      if (gelungen(store.termin_merken(termin), mit("Termin", termin.titel)))
        ++ergebnis.termine;
      else
        alle = false;
    }
    for (const std::string& klage : geholt->klagen) ergebnis.klagen.push_back("Termin: " + klage);
    if (!alle || !gelungen(vorher, "Termine aufräumen")) return;
    // What the provider no longer names was cancelled, or was the first date of a series under the id of the
    // series. An all-day event may lie beside the window in the provider's time zone: hence the day's margin.
    for (const CalendarEvent& termin : *vorher)
      if (termin.beginn_ms >= von + tag_ms && termin.beginn_ms < bis - tag_ms && !jetzt.contains(termin.id))
        gelungen(store.termin_loeschen(konto, termin.id), mit("Termin", termin.titel));
  }

  void aufgaben() {
    if (const auto ordner = backend.task_folders(); gelungen(ordner, "Aufgabenordner")) {
      for (const Sammelordner& jeder : *ordner)
        gelungen(store.aufgabenordner_merken(jeder), mit("Aufgabenordner", jeder.name));
      gelungen(store.aufgabenordner_ausser(konto, kennungen(*ordner)), "Aufgabenordner aufraeumen");
    }
    const auto geholt = backend.tasks();
    if (!gelungen(geholt, "Aufgaben")) return;
    for (const Task& aufgabe : *geholt)
      ergebnis.aufgaben += gelungen(store.aufgabe_merken(aufgabe), mit("Aufgabe", aufgabe.title));
  }

  void notizen() {
    if (const auto ordner = backend.note_folders(); gelungen(ordner, "Notizordner")) {
      for (const Sammelordner& jeder : *ordner)
        gelungen(store.notizordner_merken(jeder), mit("Notizordner", jeder.name));
      gelungen(store.notizordner_ausser(konto, kennungen(*ordner)), "Notizordner aufraeumen");
    }
    const auto geholt = backend.notes();
    if (!gelungen(geholt, "Notizen")) return;
    for (const Note& notiz : *geholt)
      ergebnis.notizen += gelungen(store.notiz_merken(notiz), mit("Notiz", notiz.title));
  }
};

}  // namespace

ApiResult<ZubehoerDto> Api::sync_zubehoer(const Konto& gewaehlt, int64_t now) {
  Backend& backend = *TRY(backend_von(gewaehlt));
  const std::string konto = konto_oder_verbundenes(gewaehlt, konto_id());
  const Capabilities kann = backend.capabilities();
  Zubehoerlauf lauf{backend, store(), konto};
  if (kann.contacts) TRY(lauf.kontakte());
  if (kann.calendar) lauf.termine(now);
  if (kann.tasks) lauf.aufgaben();
  if (kann.notes) lauf.notizen();
  return std::move(lauf.ergebnis);
}

}  // namespace tamrek_app
