#pragma once

#include <algorithm>
#include <concepts>

#include "app/postfach/arten.h"
#include "app/postfach/versuch.h"
#include "base/bytes.h"
#include "core/ungesagt.h"
#include "core/zusammenfuehren.h"
#include "store/kennungen.h"

// What is the same with contacts, appointments, tasks and notes. A window, a form or the assistant may name
// an entry as it was called before it was moved, and what a form has made by the form's number.
namespace tamrek_app {

// When the provider doesn't know the entry, somebody has moved or deleted it since the last sync, and a
// listing tells which. It also brings one that never stood here, with the folder that its provider wants to
// hear.
template <class F>
auto Postfach::am_eintrag(tamrek_store::Eintragsart art, std::string_view id, const F& tun)
    -> decltype(tun(std::string())) {
  const std::string heute = TRY(heutige_kennung(store(), konto(), base::trim(id)));
  auto ergebnis = tun(heute);
  if (ergebnis || ergebnis.error().grund() != base::Grund::weg || heute.empty() ||
      tamrek_store::noch_ohne_kennung(heute))
    return ergebnis;
  const bool stand_hier = TRY(steht_hier(store(), art, konto(), heute));
  if (!liste_auffrischen(art)) return ergebnis;
  const std::string danach = TRY(heutige_kennung(store(), konto(), heute));
  const bool steht = TRY(steht_hier(store(), art, konto(), danach));
  if (danach != heute || (steht && !stand_hier)) return tun(danach);
  if (steht) return ergebnis;  // its new folder is gone, perhaps
  return std::unexpected(ApiError::weg());
}

template <class F>
auto Postfach::im_anlauf(const std::string& was, const F& tun) -> decltype(tun()) {
  const std::string marke = base::hex(base::sha256(konto() + "\n" + was));
  anlauf_ = anlauf(store(), konto(), marke);
  auto ergebnis = tun();
  if (ergebnis || anlauf_.ueberholt() || !anlauf_.ist_offen(ergebnis.error().grund()))
    nur_vermerken(anlauf_beenden(store(), marke));
  anlauf_ = {};
  return ergebnis;
}

template <class R>
bool Postfach::nur_ungesagt(const std::string& termin, const R& ergebnis) {
  const bool ja = !ergebnis && ist_nur_ungesagt(ergebnis.error());
  if (ergebnis || ja) mitteilung_ = {termin, ja ? std::optional(ergebnis.error().text()) : std::nullopt};
  return ja;
}

// Saves an entry as its form has it, with an id or a new one. `eingabe` tells the entry, and `tun` gets the
// stored one, if there is one. Answers its id.
template <class T, class E, class F>
Result<std::string> Postfach::speichern(const E& eingabe, const F& tun) {
  using A = Ablage<T>;
  const bool genannt = !base::blank(eingabe.id.value_or(""));
  const std::string name = genannt            ? *eingabe.id
                           : eingabe.formular ? tamrek_store::name_des_formulars(*eingabe.formular)
                                              : "";
  const auto speichern = [&](std::string id) -> Result<std::string> {
    if (tamrek_store::noch_ohne_kennung(id)) {
      if (genannt) return std::unexpected(ApiError::weg());
      id.clear();
    }
    return tun(id, id.empty() ? std::nullopt : TRY(A::eintrag(store(), konto(), id)));
  };
  return im_anlauf(base::to_json(eingabe), [&] { return am_eintrag(A::eintragsart, name, speichern); });
}

// What an entry says, without when that was.
template <class T>
std::string wortlaut(T eintrag) {
  if constexpr (std::same_as<T, tamrek_core::Note>) eintrag.created_at = eintrag.updated_at = 0;
  return base::to_json(eintrag);
}

// Whether the folder was there when they were last listed: none is that lies in the bin.
template <class T>
Result<bool> ordner_steht_hier(Store& store, const std::string& konto, const std::string& ordner) {
  if constexpr (requires { Ablage<T>::sammlung; }) {
    const auto alle = TRY(sammelordner_lesen(store, Ablage<T>::sammlung, konto));
    return ordner.empty() || alle.empty() ||
           std::ranges::find(alle, ordner, &tamrek_core::Sammelordner::id) != alle.end();
  }
  return true;
}

// Has the provider make a new entry, once. Its form may be saved again with other words in it before anybody
// knows what became of the first ones.
template <class T>
Result<T> Postfach::anlegen(Backend& backend, T eintrag, const tamrek_store::Versuch& versuch) {
  using A = Ablage<T>;
  if (versuch.woanders)
    return std::unexpected(ApiError::ungueltig("Das erste Speichern kam bei " + *versuch.woanders +
                                               " vielleicht doch an. Fehlt es dort, speichere noch einmal."));
  const std::string jetzt = wortlaut(eintrag);
  std::vector<T> fruehere;
  for (const std::string& inhalt : versuch.inhalte)
    if (auto gelesen = base::from_json<T>(inhalt)) fruehere.push_back(std::move(*gelesen));
  if (!fruehere.empty())
    eintrag.collection = fruehere.front().collection;  // where the first one has put it
  else if (!TRY(ordner_steht_hier<T>(store(), konto(), eintrag.collection)))
    eintrag.collection.clear();
  auto anlage = versuch.anlage;
  auto id = (backend.*A::anlegen)(eintrag, anlage);
  // Somebody has deleted its folder since. What was written for it isn't lost with it.
  if (!id && id.error().kind() == tamrek_core::ErrorKind::NotFound && !eintrag.collection.empty()) {
    eintrag.collection.clear();
    anlage.wiederholt = true;
    id = (backend.*A::anlegen)(eintrag, anlage);
  }
  if (!id && nie_eingelassen(versuch.anlage, id.error()))
    nur_vermerken(versuch_beenden(store(), versuch.anlage.marke));
  else if (!id && fruehere.empty() && id.error().kind() == tamrek_core::ErrorKind::Server &&
           !id.error().retry())
    nur_vermerken(versuch_abgelehnt(store(), versuch.anlage.marke));
  eintrag.id = TRY(vom_anbieter(std::move(id)));
  if (std::ranges::count(versuch.inhalte, jetzt) == std::ssize(versuch.inhalte)) return eintrag;
  // What the user left as it was in one of them was changed in another, so each counts.
  T gemacht = eintrag;
  for (T& davor : fruehere) {
    davor.id = eintrag.id = gemacht.id;
    gemacht = TRY(aendern(backend, eintrag, davor));
  }
  return gemacht;
}

template <class T>
Result<T> Postfach::aendern(Backend& backend, const T& neu, const T& vorher,
                            const tamrek_core::Anlauf& anlauf) {
  return vom_anbieter((backend.*Ablage<T>::aendern)(neu, vorher, anlauf));
}

template <>  // termine.cpp
Result<tamrek_core::CalendarEvent> Postfach::aendern(Backend& backend, const tamrek_core::CalendarEvent& neu,
                                                     const tamrek_core::CalendarEvent& vorher,
                                                     const tamrek_core::Anlauf& anlauf);

// Has the provider keep the entry, or the store alone where there is none. `vorher` is what the user saw.
template <class T>
Result<std::string> Postfach::sichern(const std::shared_ptr<Backend>& backend, T eintrag, const T& vorher,
                                      const std::optional<std::string>& formular, const std::string& ordner) {
  using A = Ablage<T>;
  const bool neu = eintrag.id.empty();
  std::string marke;
  if (neu && nur_nachsehen_) {
    if (!backend) return std::unexpected(ApiError::weg());  // nobody keeps a mark
    const auto versuch = TRY(offener_versuch(store(), konto(), wortlaut(eintrag)));
    if (!versuch) return std::string();
    auto gemacht = anlegen(*backend, std::move(eintrag), *versuch);
    if (!gemacht && gemacht.error().grund() == base::Grund::weg) return std::string();
    eintrag = TRY(std::move(gemacht));
    eintrag.wiederkennung = marke = versuch->anlage.marke;
  } else if (backend && neu) {
    const auto versuch = TRY(vormerken(store(), konto(), wortlaut(eintrag), formular));
    marke = versuch.anlage.marke;
    eintrag = TRY(anlegen(*backend, std::move(eintrag), versuch));
    eintrag.wiederkennung = marke;  // another device may move it before anybody has listed it
  } else if (backend) {
    eintrag = TRY(aendern(*backend, eintrag, vorher, anlauf_));
  } else if constexpr (auch_nur_hier<T>) {
    if (neu) eintrag.id = neue_kennung(A::prefix, store().jetzt());
  }
  const auto recht = TRY(eingriff({eintrag.id}));
  const auto vermerken = [&]() -> tamrek_store::Result<void> {
    if constexpr (auch_nur_hier<T>)
      if (const auto hier = backend ? std::nullopt : TRY(A::eintrag(store(), konto(), eintrag.id))) {
        if constexpr (std::same_as<T, tamrek_core::Note>)
          if (auto andere = andere_fassung(vorher, eintrag, *hier)) {
            andere->id = neue_kennung(A::prefix, store().jetzt());
            TRY(A::merken(store(), *andere));
          }
        eintrag = zusammengefuehrt(vorher, eintrag, *hier);
      }
    TRY(A::merken(store(), eintrag));
    if (neu && formular)
      TRY(weiterleiten(store(), A::eintragsart, konto(), tamrek_store::name_des_formulars(*formular),
                       eintrag.id));
    return versuch_beenden(store(), marke);
  };
  // What exists only here is on the disk before the user hears that it is saved.
  if (backend)
    nur_vermerken(store().gebuendelt(vermerken));
  else
    TRY(store().dauerhaft(vermerken));
  if constexpr (requires { A::verschieben; })
    if (!ordner.empty() && eintrag.collection != ordner)
      if (auto verlegt = verlegen<T>(eintrag.id, ordner);
          verlegt || !neu || verlegt.error().grund() != base::Grund::weg)
        return verlegt;
  return eintrag.id;
}

// Deletes an entry, there and here. One that is gone already needs no more.
template <class T>
Result<Postfach::Entfernt> Postfach::entfernen(std::string_view id) {
  using A = Ablage<T>;
  Entfernt antwort;
  std::string heute;
  const auto loeschen = [&](const std::string& jetzige) -> Result<void> {
    heute = jetzige;
    antwort.unbekannt.reset();
    antwort.weg |= anlauf_.nochmals();  // by an earlier attempt, perhaps
    const auto backend = TRY(anbieter_fuer<T>(*this, heute));
    const auto eintrag = TRY(A::eintrag(store(), konto(), heute));
    antwort.weg |= eintrag.has_value();  // a listing may take it out, too
    if (!backend) return {};
    auto geloescht = A::loeschen(*backend, eintrag.value_or(T{.id = heute, .account = konto()}), anlauf_);
    if (nur_ungesagt(heute, geloescht)) geloescht = {};
    antwort.weg |= geloescht.has_value();
    const auto ergebnis = vom_anbieter(geloescht);
    if (!ergebnis && ergebnis.error().grund() == base::Grund::weg && !anlauf_.nochmals())
      antwort.unbekannt = geloescht.error().text();
    else if (ergebnis)
      TRY(wiederkennung_vergessen(store(), A::eintragsart, konto(), heute));
    return ergebnis;
  };
  TRY(im_anlauf(std::string(A::art) + " weg " + std::string(id),
                [&] { return weg_ist_weg(am_eintrag(A::eintragsart, id, loeschen)); }));
  const auto recht = TRY(eingriff({heute}));
  TRY(austragen(store(), A::eintragsart, konto(), heute));
  return antwort;
}

}  // namespace tamrek_app
