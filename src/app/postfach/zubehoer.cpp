#include <algorithm>
#include <map>
#include <set>

#include "app/dto/abgleich.h"
#include "app/konto.h"
#include "app/postfach.h"
#include "app/postfach/arten.h"
#include "base/try.h"
#include "core/zeit.h"
#include "store/ablage.h"
#include "store/einblick.h"
#include "store/kontakte.h"
#include "store/konten.h"
#include "store/notizen.h"
#include "store/termine.h"
#include "sync/geduld.h"
#include "sync/wiederkehr.h"

// Everything of an account that is not mail. The pass goes on when something fails and says so in a sentence.
namespace tamrek_app {

using namespace tamrek_core;
using tamrek_store::Store;
using tamrek_sync::Absprache;
using tamrek_sync::mit_geduld;
using Abruf = Absprache::Abruf;
using tamrek_core::zeit::tag_ms;

namespace {

std::vector<std::string> kennungen(const std::vector<Sammelordner>& ordner) {
  std::vector<std::string> ids;
  for (const Sammelordner& jeder : ordner)
    if (!jeder.id.empty()) ids.push_back(jeder.id);
  return ids;
}

struct Zubehoerlauf {
  tamrek_sync::SyncEngine& zugang;
  Backend& backend = *zugang.backend;
  Store& store = zugang.store;
  const std::string& konto = zugang.account;
  tamrek_sync::Absprache& absprache = *zugang.absprache;
  ZubehoerDto ergebnis{};
  std::optional<Error> stumm{};  // why nothing more is asked

  // Notes a failure; answers whether it went well.
  bool gelungen(const auto& versuch, const std::string& was) {
    if (!versuch) ergebnis.klagen.push_back(base::Klage::von(versuch.error(), was + ": "));
    return versuch.has_value();
  }
  // Asks the provider, unless it has stopped answering: the rest would only cost as much time again.
  template <class F>
  auto fragen(const F& frage) -> decltype(frage()) {
    if (stumm) return std::unexpected(*stumm);
    auto antwort = mit_geduld(frage);
    if (!antwort && tamrek_sync::verstummt(backend, antwort.error().grund())) stumm = antwort.error();
    return antwort;
  }
  // Stores an entry of a listing, or leaves it when it was edited since the listing was asked for.
  bool speichern(const Abruf& abruf, const std::string& id, const std::string& was, auto tun) {
    const auto recht = abruf.fuer(id);
    return !recht || gelungen(tun(), was);
  }
  // By the day: else each pass would look as if it had brought something.
  void geladen(const Abruf& abruf, tamrek_store::Eintragsart art, int64_t bis) {
    speichern(abruf, std::string(base::text_of(art)), "Stand merken",
              [&] { return set_geladen_bis(store, konto, art, bis / tag_ms * tag_ms); });
  }
  static std::string mit(const char* art, const std::string& name) {
    return std::string(art) + " „" + name + "“";
  }

  // Before a listing is stored: what somebody has moved keeps its row. False: nobody can tell, so the listing
  // waits.
  template <class T>
  bool wiedererkannt(tamrek_store::Eintragsart art, const std::vector<T>& liste, const std::string& was) {
    std::vector<tamrek_sync::Ankunft> ankuenfte;
    for (const T& eintrag : liste) ankuenfte.push_back({eintrag.id, eintrag.wiederkennung});
    return gelungen(tamrek_sync::wiedererkennen(zugang, art, ankuenfte), was);
  }

  void kontaktordner_holen() {
    const auto geholt = fragen([&] { return backend.contact_folders(); });
    if (!gelungen(geholt, "Kontaktordner")) return;
    for (const Sammelordner& jeder : *geholt)
      gelungen(sammelordner_merken(store, tamrek_store::Sammlung::kontakte, jeder),
               mit("Kontaktordner", jeder.name));
    std::vector<std::string> behalten = kennungen(*geholt);
    const auto gespeichert = sammelordner_lesen(store, tamrek_store::Sammlung::kontakte, konto);
    if (!gelungen(gespeichert, "Adressbuecher lesen")) return;
    // Some providers leave out the default folder.
    const bool mit_standard = std::ranges::any_of(*geholt, &Sammelordner::standard);
    for (const Sammelordner& jeder : *gespeichert)
      if (jeder.standard && !mit_standard) behalten.push_back(jeder.id);
    gelungen(sammelordner_ausser(store, tamrek_store::Sammlung::kontakte, konto, behalten),
             "Kontaktordner aufraeumen");
  }

  Result<void> adressbuch_holen(const Sammelordner& ordner) {
    const Abruf abruf(absprache);
    const auto vorher = TRY(kontaktbestand(store, konto, ordner.id));
    const std::string was = mit("Adressbuch", ordner.name);
    const auto geholt = fragen([&] { return backend.contacts_in(ordner.id); });
    if (!gelungen(geholt, was)) return {};
    if (std::ranges::any_of(*geholt, [&](const Contact& k) { return k.account != konto || k.id.empty(); })) {
      ergebnis.klagen.push_back({was + ": unvollständige oder fremde Kontakte"});
      return {};
    }
    if (!wiedererkannt(tamrek_store::Eintragsart::kontakt, *geholt, was)) return {};
    bool alle = true;
    std::vector<std::string> jetzt;
    for (const Contact& kontakt : *geholt) {
      jetzt.push_back(kontakt.id);
      const auto merken = [&]() -> tamrek_store::Result<void> {
        const uint64_t adressen = TRY(kontakt_merken(store, kontakt));
        if (kontakt.emails.size() > adressen) ergebnis.adressenVerworfen += kontakt.emails.size() - adressen;
        return {};
      };
      if (speichern(abruf, kontakt.id, mit("Kontakt", kontakt.display_name), merken))
        ++ergebnis.kontakte;
      else
        alle = false;
    }
    if (!alle) return {};
    gelungen(kontaktbestand_abgleichen(store, konto, ordner.id, vorher, jetzt), was + " aufräumen");
    return {};
  }

  Result<void> kontakte() {
    kontaktordner_holen();
    auto ordner = sammelordner_lesen(store, tamrek_store::Sammlung::kontakte, konto);
    if (!gelungen(ordner, "Adressbuecher lesen")) ordner.emplace();
    if (ordner->empty()) ordner->push_back({.id = "", .name = "Standardadressbuch"});
    for (const Sammelordner& jeder : *ordner) TRY(adressbuch_holen(jeder));
    return {};
  }

  void termine(int64_t now) {
    const int64_t von = now - tamrek_store::termine_zurueck * tag_ms,
                  bis = now + tamrek_store::termine_voraus * tag_ms;
    const Abruf abruf(absprache);
    const auto vorher = termine_zwischen(store, konto, von, bis);
    const auto geholt = fragen([&] { return backend.events(von, bis); });
    if (!gelungen(geholt, "Termine") ||
        !wiedererkannt(tamrek_store::Eintragsart::termin, geholt->termine, "Termine"))
      return;
    bool alle = geholt->klagen.empty();
    // Most are as they were, and to look that up one by one takes longer.
    std::map<std::string_view, const CalendarEvent*> bekannte;
    if (vorher)
      for (const CalendarEvent& termin : *vorher) bekannte.emplace(termin.id, &termin);
    std::set<std::string> jetzt;
    for (const CalendarEvent& termin : geholt->termine) {
      jetzt.insert(termin.id);
      const auto bekannter = bekannte.find(termin.id);
      if ((bekannter != bekannte.end() && *bekannter->second == termin) ||
          speichern(abruf, termin.id, mit("Termin", termin.titel),
                    [&] { return termin_merken(store, termin); }))
        ++ergebnis.termine;
      else
        alle = false;
    }
    for (const std::string& klage : geholt->klagen) ergebnis.klagen.push_back({"Termin: " + klage});
    geladen(abruf, tamrek_store::Eintragsart::termin, bis);
    if (!alle || !gelungen(vorher, "Termine aufräumen")) return;
    // What the provider no longer names was cancelled, or was the first date of a series under the id of the
    // series. An all-day event may lie beside the window in the provider's time zone: hence the day's margin.
    for (const CalendarEvent& termin : *vorher)
      if (termin.beginn_ms >= von + tag_ms && termin.beginn_ms < bis - tag_ms && !jetzt.contains(termin.id))
        speichern(abruf, termin.id, mit("Termin", termin.titel),
                  [&] { return austragen(store, tamrek_store::Eintragsart::termin, konto, termin.id); });
  }

  // Tasks or notes with their folders; answers how many are stored.
  template <class T>
  uint64_t ablage() {
    using A = Ablage<T>;
    const Abruf abruf(absprache);
    if (const auto ordner = fragen([&] { return (backend.*A::ordner_holen)(); });
        gelungen(ordner, A::ordnerart))
      speichern(abruf, Absprache::ordnerliste, std::string(A::ordnerart) + " aufraeumen", [&] {
        for (const Sammelordner& jeder : *ordner)
          gelungen(sammelordner_merken(store, A::sammlung, jeder), mit(A::ordnerart, jeder.name));
        return sammelordner_ausser(store, A::sammlung, konto, kennungen(*ordner));
      });
    const auto vorher = A::eintraege(store, konto, UINT32_MAX);
    const auto geholt = fragen([&] { return (backend.*A::holen)(); });
    if (!gelungen(geholt, A::mehrzahl) || !wiedererkannt(A::eintragsart, *geholt, A::mehrzahl)) return 0;
    uint64_t gespeichert = 0;
    for (const T& eintrag : *geholt)
      gespeichert +=
          speichern(abruf, eintrag.id, mit(A::art, eintrag.title), [&] { return A::merken(store, eintrag); });
    aufraeumen<T>(abruf, vorher, *geholt);
    geladen(abruf, A::eintragsart, 0);
    return gespeichert;
  }

  // Listings leave out notes that the provider cannot read. Then ours is the only copy.
  bool nur_unlesbar(const Note& notiz) {
    return !fragen([&] { return backend.fetch({notiz.id}); });
  }
  bool nur_unlesbar(const Task&) { return false; }

  // What was stored before and is missing in a complete listing was deleted elsewhere. What exists only here
  // has its own kind of id.
  template <class T>
  void aufraeumen(const Abruf& abruf, const tamrek_store::Result<std::vector<T>>& vorher,
                  const std::vector<T>& geholt) {
    using A = Ablage<T>;
    if (!gelungen(vorher, std::string(A::art) + " aufräumen")) return;
    std::set<std::string_view> da;
    for (const T& eintrag : geholt) da.insert(eintrag.id);
    for (const T& eintrag : *vorher)
      if (!da.contains(eintrag.id) && !ist_eigene_kennung(A::prefix, eintrag.id) && !nur_unlesbar(eintrag))
        speichern(abruf, eintrag.id, mit(A::art, eintrag.title),
                  [&] { return austragen(store, A::eintragsart, konto, eintrag.id); });
  }
};

}  // namespace

Result<ZubehoerDto> Postfach::sync_zubehoer(int64_t now) {
  const auto anbieter = TRY(backend());
  const std::lock_guard allein(zugang_.absprache->zubehoer);
  const Capabilities kann = anbieter->capabilities();
  Zubehoerlauf lauf{zugang_};
  const int64_t vorher = TRY(geschriebene_zeilen(store()));
  const auto kontakte = umzuege_beenden<Contact>();
  if (const auto beendet = kontakte ? umzuege_beenden<Task>() : kontakte;
      !lauf.gelungen(beendet, "Verschieben") && tamrek_sync::verstummt(*anbieter, beendet.error().grund()))
    lauf.stumm = Error::network("Der Server antwortet nicht.", beendet.error().grund());
  if (kann.contacts) TRY(lauf.kontakte());
  const size_t klagen = lauf.ergebnis.klagen.size();
  if (kann.calendar) lauf.termine(now);
  lauf.ergebnis.kalenderDa = lauf.ergebnis.klagen.size() == klagen;
  // What the provider doesn't keep is only here, and all of it.
  if (kann.tasks)
    lauf.ergebnis.aufgaben = lauf.ablage<Task>();
  else
    lauf.geladen(Abruf(*zugang_.absprache), tamrek_store::Eintragsart::aufgabe, 0);
  if (kann.notes)
    lauf.ergebnis.notizen = lauf.ablage<Note>();
  else
    lauf.geladen(Abruf(*zugang_.absprache), tamrek_store::Eintragsart::notiz, 0);
  lauf.ergebnis.verstummt = lauf.stumm.has_value();
  lauf.ergebnis.neues = TRY(geschriebene_zeilen(store())) != vorher;
  return std::move(lauf.ergebnis);
}

Result<bool> Postfach::sync_kalender(int64_t now) {
  const auto anbieter = TRY(backend());
  if (!anbieter->capabilities().calendar) return false;
  const std::lock_guard allein(zugang_.absprache->zubehoer);
  const int64_t vorher = TRY(geschriebene_zeilen(store()));
  Zubehoerlauf lauf{zugang_};
  lauf.termine(now);
  return TRY(geschriebene_zeilen(store())) != vorher;
}

Result<void> Postfach::liste_auffrischen(tamrek_store::Eintragsart art) {
  using enum tamrek_store::Eintragsart;
  const auto anbieter = TRY(backend());
  Zubehoerlauf lauf{zugang_};
  if (art == mail)
    const std::lock_guard angekommen(zugang_.absprache->versand);  // the outbox may be moving it
  if (art == kontakt) TRY(lauf.kontakte());
  if (art == aufgabe) lauf.ablage<Task>();
  if (art == notiz) lauf.ablage<Note>();
  if (art == termin) lauf.termine(anbieter->serverzeit().value_or(store().jetzt()));
  return {};
}

Result<void> Postfach::eintrag_auffrischen(tamrek_store::Eintragsart art, const std::string& genannte) {
  using enum tamrek_store::Eintragsart;
  const auto anbieter = TRY(backend());
  const std::string id = TRY(heutige_kennung(store(), konto(), genannte));
  if (art == mail) {
    TRY(entwurf_auffrischen(id));  // which does as much for any message
  } else if (art == termin) {
    const auto bisher = TRY(termin_lesen(store(), konto(), id));
    if (!bisher) return {};
    auto jetzt = TRY(vom_anbieter(anbieter->event_by_id(id)));
    const auto recht = TRY(eingriff({id}));
    if (!jetzt) {
      TRY(austragen(store(), art, konto(), id));
      return {};
    }
    jetzt->extensions.insert(bisher->extensions.begin(),
                             bisher->extensions.end());  // the series that it belongs to
    TRY(termin_merken(store(), *jetzt));
  } else if (art == notiz && TRY(anbieter_fuer<Note>(*this, id)) && TRY(notiz_lesen(store(), konto(), id))) {
    const auto jetzt = TRY(vom_anbieter(anbieter->note_by_id(id)));
    if (!jetzt) return liste_auffrischen(art);
    const auto recht = TRY(eingriff({id}));
    TRY(notiz_merken(store(), *jetzt));
  } else if (art == aufgabe && TRY(anbieter_fuer<Task>(*this, id))) {
    return liste_auffrischen(art);
  } else if (art == kontakt) {
    const auto bisher = TRY(kontakt_lesen(store(), konto(), id));
    if (!bisher) return {};
    Zubehoerlauf lauf{zugang_};
    TRY(lauf.adressbuch_holen({.id = bisher->collection, .name = bisher->display_name}));
    if (!TRY(steht_hier(store(), art, konto(), id))) TRY(lauf.kontakte());  // it has gone to another one
  }
  return {};
}

}  // namespace tamrek_app
