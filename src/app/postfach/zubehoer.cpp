#include <algorithm>
#include <map>
#include <set>

#include "app/dto/abgleich.h"
#include "app/konto.h"
#include "app/postfach.h"
#include "app/postfach/arten.h"
#include "app/postfach/serien.h"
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
  bool speichern(const Abruf& abruf, std::string_view id, const std::string& was, auto tun) {
    const auto recht = abruf.fuer(std::string(id));
    return !recht || gelungen(tun(), was);
  }
  // By the day: else each pass would look as if it had brought something.
  void geladen(const Abruf& abruf, tamrek_store::Eintragsart art, int64_t bis) {
    speichern(abruf, base::text_of(art), "Stand merken",
              [&] { return set_geladen_bis(store, konto, art, bis / tag_ms * tag_ms); });
  }
  static std::string mit(const char* art, const std::string& name) {
    return std::string(art) + " „" + name + "“";
  }

  // The folders of contacts, tasks or notes.
  template <class T>
  void ordner_holen() {
    using A = Ablage<T>;
    const Abruf abruf(absprache);
    const auto ordner = fragen([&] { return backend.collections(A::sammlung); });
    if (!gelungen(ordner, A::ordnerart)) return;
    speichern(abruf, Absprache::ordnerliste, std::string(A::ordnerart) + " aufraeumen",
              [&]() -> tamrek_store::Result<uint64_t> {
                std::vector<std::string> behalten;
                for (const Sammelordner& jeder : *ordner) {
                  gelungen(sammelordner_merken(store, A::sammlung, jeder), mit(A::ordnerart, jeder.name));
                  behalten.push_back(jeder.id);  // it is there, stored or not
                }
                // One that can't be read may be any of those that are stored.
                if (std::ranges::count(behalten, "") != 0) return 0;
                // Some providers leave out the default folder.
                if (std::ranges::none_of(*ordner, &Sammelordner::standard))
                  for (const Sammelordner& jeder : TRY(sammelordner_lesen(store, A::sammlung, konto)))
                    if (jeder.standard) behalten.push_back(jeder.id);
                return sammelordner_ausser(store, A::sammlung, konto, behalten);
              });
  }

  tamrek_store::Result<void> merken(const Contact& kontakt) {
    const uint64_t adressen = TRY(kontakt_merken(store, kontakt));
    ergebnis.adressenVerworfen += kontakt.emails.size() - adressen;
    return {};
  }
  tamrek_store::Result<void> merken(const auto& eintrag) {
    return Ablage<std::remove_cvref_t<decltype(eintrag)>>::merken(store, eintrag);
  }

  // Stores what a listing names. Once all of that is here, takes out what stood here before it was asked for,
  // `kaeme_vor` in it, and does no more: that was deleted elsewhere. False: nobody can tell what was moved,
  // so the listing waits.
  template <class T>
  bool uebernehmen(const Abruf& abruf, const std::string& was,
                   const tamrek_store::Result<std::vector<T>>& vorher, const std::vector<T>& liste,
                   const auto& kaeme_vor) {
    using A = Ablage<T>;
    std::vector<tamrek_sync::Ankunft> ankuenfte;
    for (const T& eintrag : liste) ankuenfte.push_back({eintrag.id, eintrag.wiederkennung});
    if (!gelungen(tamrek_sync::wiedererkennen(zugang, A::eintragsart, ankuenfte), was)) return false;
    std::map<std::string_view, const T*> uebrige;
    if (gelungen(vorher, was + " lesen"))
      for (const T& eintrag : *vorher) uebrige.emplace(eintrag.id, &eintrag);
    bool alle = true;
    for (const T& eintrag : liste) {
      // Most are as they were, and to look that up one by one takes longer.
      const auto bisher = uebrige.extract(eintrag.id);
      if ((bisher && *bisher.mapped() == eintrag) ||
          speichern(abruf, eintrag.id, mit(A::art, eintrag.*A::titel), [&] { return merken(eintrag); }))
        ++(ergebnis.*A::anzahl);
      else
        alle = false;
    }
    for (const auto& [id, eintrag] : uebrige)
      if (alle && kaeme_vor(*eintrag))
        speichern(abruf, id, was + " aufräumen", [&] { return austragen(store, A::eintragsart, konto, id); });
    return true;
  }

  // Names what couldn't be read. A server in trouble says the same about each of a thousand entries.
  void beklagen(const char* art, const std::string& klage) {
    base::Klage neue{std::string(art) + ": " + klage};
    if (std::ranges::count(ergebnis.klagen, neue.text, &base::Klage::text) == 0)
      ergebnis.klagen.push_back(std::move(neue));
  }
  template <class T>
  void beklagen(const Liste<T>& liste) {
    for (const auto& luecke : liste.luecken) beklagen(Ablage<T>::art, luecke.klage);
  }

  void adressbuch_holen(const Sammelordner& ordner) {
    const Abruf abruf(absprache);
    const std::string was = mit("Adressbuch", ordner.name);
    const auto vorher = kontakte_in(store, konto, ordner.id);
    const auto geholt = fragen([&] { return backend.contacts(ordner.id); });
    if (!gelungen(geholt, was)) return;
    if (std::ranges::any_of(*geholt, [&](const Contact& k) { return k.account != konto || k.id.empty(); }))
      ergebnis.klagen.push_back({was + ": unvollständige oder fremde Kontakte"});
    else
      uebernehmen(abruf, was, vorher, *geholt,
                  [&](const Contact& kontakt) { return !geholt->verschweigt(kontakt); });
    beklagen(*geholt);
  }

  void kontakte() {
    ordner_holen<Contact>();
    auto ordner = sammelordner_lesen(store, tamrek_store::Sammlung::kontakte, konto);
    if (!gelungen(ordner, "Adressbuecher lesen")) ordner.emplace();
    if (ordner->empty()) ordner->push_back({.id = "", .name = "Standardadressbuch"});
    for (const Sammelordner& jeder : *ordner) adressbuch_holen(jeder);
  }

  // Whether they are here, all but those that can't be read.
  bool termine(int64_t now) {
    const int64_t von = now - tamrek_store::termine_zurueck * tag_ms,
                  bis = now + tamrek_store::termine_voraus * tag_ms;
    const Abruf abruf(absprache);
    const auto vorher = termine_zwischen(store, konto, von, bis);
    const auto geholt = fragen([&] { return backend.events(von, bis); });
    if (!gelungen(geholt, "Termine")) return false;
    if (vorher) gelungen(termine_wiedererkennen(zugang, *vorher, geholt->termine), "Termine");
    // What is missing was cancelled, or was the first date of a series under the id of the series. An all-day
    // event may lie beside the window in the provider's time zone: hence the day's margin.
    const auto kaeme_vor = [&](const CalendarEvent& termin) {
      const bool unlesbar = std::ranges::any_of(
          geholt->unlesbare, [&](const ItemId& jeder) { return jeder.empty() || jeder == termin.id; });
      return !unlesbar && termin.beginn_ms >= von + tag_ms && termin.beginn_ms < bis - tag_ms;
    };
    const bool da = uebernehmen(abruf, "Termine", vorher, geholt->termine, kaeme_vor);
    if (da) geladen(abruf, tamrek_store::Eintragsart::termin, bis);
    for (const std::string& klage : geholt->klagen) beklagen("Termin", klage);
    return da;
  }

  // Tasks or notes with their folders.
  template <class T>
  void ablage() {
    using A = Ablage<T>;
    ordner_holen<T>();
    const Abruf abruf(absprache);
    const auto vorher = A::eintraege(store, konto, UINT32_MAX);
    const auto geholt = fragen([&] { return (backend.*A::holen)(); });
    // What exists only here has its own kind of id.
    const auto kaeme_vor = [&](const T& eintrag) {
      return !ist_eigene_kennung(A::prefix, eintrag.id) && !geholt->verschweigt(eintrag);
    };
    if (!gelungen(geholt, A::mehrzahl)) return;
    if (uebernehmen(abruf, A::mehrzahl, vorher, *geholt, kaeme_vor)) geladen(abruf, A::eintragsart, 0);
    beklagen(*geholt);
  }
};

}  // namespace

Result<ZubehoerDto> Postfach::sync_zubehoer(int64_t now) {
  const auto anbieter = TRY(backend());
  const std::lock_guard allein(zugang_.absprache->zubehoer);
  const Capabilities kann = anbieter->capabilities();
  Zubehoerlauf lauf{zugang_};
  const int64_t vorher = TRY(geschriebene_zeilen(store()));
  lauf.gelungen(serien_beenden(), "Serien");
  const auto kontakte = umzuege_beenden<Contact>();
  if (const auto beendet = kontakte ? umzuege_beenden<Task>() : kontakte;
      !lauf.gelungen(beendet, "Verschieben") && tamrek_sync::verstummt(*anbieter, beendet.error().grund()))
    lauf.stumm = Error::network("Der Server antwortet nicht.", beendet.error().grund());
  if (kann.contacts) lauf.kontakte();
  lauf.ergebnis.kalenderDa = !kann.calendar || lauf.termine(now);
  // What the provider doesn't keep is only here, and all of it.
  if (kann.tasks)
    lauf.ablage<Task>();
  else
    lauf.geladen(Abruf(*zugang_.absprache), tamrek_store::Eintragsart::aufgabe, 0);
  if (kann.notes)
    lauf.ablage<Note>();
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
  if (art == kontakt) lauf.kontakte();
  if (art == aufgabe) lauf.ablage<Task>();
  if (art == notiz) lauf.ablage<Note>();
  if (art == termin) lauf.termine(dortige_zeit(*anbieter, store()));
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
    lauf.adressbuch_holen({.id = bisher->collection, .name = bisher->display_name});
    if (!TRY(steht_hier(store(), art, konto(), id))) lauf.kontakte();  // it has gone to another one
  }
  return {};
}

}  // namespace tamrek_app
