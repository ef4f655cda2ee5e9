#pragma once

#include "app/eingaben.h"
#include "app/fehler.h"
#include "base/grund.h"
#include "core/einzeltermin.h"
#include "store/store.h"
#include "sync/engine.h"

// What becomes of a series: it moves, is called something else, or begins anew from some day on.
namespace tamrek_app {

// Among the extensions of one that is about to be saved: its guests hear of it later
// (Backend::event_einladen).
inline constexpr auto spaeter_sagen = "spaeter_sagen";

// By which it is told what is over: the computer's own clock may be wrong.
int64_t dortige_zeit(const tamrek_core::Backend& anbieter, const tamrek_store::Store& store);

// An order for it. It is on the disk before the provider hears of it, and until all of it is done.
struct Serienwechsel {
  std::string auftrag;                                   // as it was given: the same one may come once more
  tamrek_core::CalendarEvent bisher, neu, gesehen = {};  // the series; what the user made, and of what
  std::string fassung = {};                              // the series' version that all of this is about
  std::vector<tamrek_core::Einzeltermin> einzelne = {};  // what was different about single dates
  int64_t weiter = 0;                                    // by how many days all of them move
  int64_t ab = 0;                       // where `neu` is another series: from this day on the dates go along
  std::optional<int64_t> gezogen = {};  // the day of the date that the others follow, and where it went
  Terminzeiten dorthin = {};
  std::string marke = {};   // by which its guests hear of it once
  std::string anlage = {};  // … and by which a new series is known that was made without an answer
  bool teilt = false;       // `neu` is another series, which takes the place of the dates from then on
  bool gilt = false;        // the series has changed, and the rest follows whatever happens
  bool fertig = false;
  FIELDS(auftrag, bisher, neu, gesehen, fassung, einzelne, weiter, ab, gezogen, dorthin, marke, anlage, teilt,
         gilt, fertig)
  DEFAULTED(fassung)
};

// Where a series has begun anew, its dates to come are called something else. To be called with what a
// listing brings, `jetzt`, and what stood here before: windows, forms and the assistant still hold the former
// ids.
Result<void> termine_wiedererkennen(tamrek_sync::SyncEngine& zugang,
                                    const std::vector<tamrek_core::CalendarEvent>& vorher,
                                    const std::vector<tamrek_core::CalendarEvent>& jetzt);

// Others may change a series, or a single date of it, while an order for it is being carried out. The series
// is only written as it was when the order was made, so it is made anew from what they have left.
template <class F>
auto auf_neuem_stand(const F& bestellen) -> decltype(bestellen()) {
  constexpr int versuche = 5;
  for (int versuch = 1;; ++versuch) {
    auto ergebnis = bestellen();
    if (ergebnis || ergebnis.error().grund() != base::Grund::veraltet || versuch == versuche) return ergebnis;
  }
}

// What is different about single dates of a series. Of a day or an hour to which the series itself has come,
// only the order that took it there still knows whose it was. An error where others have changed the series
// since the version that is given.
Result<std::vector<tamrek_core::Einzeltermin>> einzelne_lesen(tamrek_store::Store& store,
                                                              const std::string& konto,
                                                              tamrek_core::Backend& anbieter,
                                                              const tamrek_core::CalendarEvent& serie);

// Who is invited to single dates alone hears nothing when these go with their series. So he is told before
// that they are off, or (`kommen`) that they take place after all. Answers whether there is anybody.
Result<bool> eigene_gaeste(const tamrek_store::Store& store, tamrek_core::Backend& anbieter,
                           const tamrek_core::CalendarEvent& serie,
                           const std::vector<tamrek_core::Einzeltermin>& einzelne, bool kommen);

// The last order with this number, as far as it got.
Result<std::optional<Serienwechsel>> frueherer_wechsel(tamrek_store::Store& store, const std::string& konto,
                                                       const std::string& nummer);

}  // namespace tamrek_app
