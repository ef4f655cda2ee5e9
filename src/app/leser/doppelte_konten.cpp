#include "app/leser/doppelte_konten.h"

#include <algorithm>
#include <tuple>

#include "app/dto/assistent.h"
#include "app/dto/signatur.h"
#include "app/erinnerungen.h"
#include "app/konto.h"
#include "app/leser/einstellungen.h"
#include "app/leser/ki.h"
#include "app/leser/signaturen.h"
#include "base/try.h"
#include "core/postfachart.h"
#include "store/konten.h"
#include "store/ordner.h"

namespace tamrek_app {

using tamrek_core::Postfachart;
using tamrek_store::Store;

namespace {

Result<void> umfang_uebernehmen(Store& store, const Doppeltes& konto) {
  const auto dort = TRY(ki_umfang_wirksam(store, konto.geht)),
             hier = TRY(ki_umfang_wirksam(store, konto.bleibt));
  return dort < hier ? ki_umfang_setzen(store, konto.bleibt, dort) : Result<void>();
}

// Mail that only the other one was to keep has to be fetched.
Result<void> aufbewahrung_uebernehmen(Store& store, const Doppeltes& konto) {
  const uint32_t dort = TRY(aufbewahrung(store, konto.geht)), hier = TRY(aufbewahrung(store, konto.bleibt));
  if (hier == 0 || (dort != 0 && dort <= hier)) return {};
  TRY(aufbewahrung_setzen(store, konto.bleibt, dort));
  TRY(alles_neu_lesen(store, konto.bleibt));
  return {};
}

// A lead time other than the one that comes by itself was chosen.
Result<void> erinnerungen_uebernehmen(Store& store, const Doppeltes& konto) {
  using erinnerungen::Speicher;
  const auto ergebnis = [&]() -> base::Result<void> {
    const Speicher vorgabe = TRY(Speicher::lesen(store, "", true)),
                   dort = TRY(Speicher::lesen(store, konto.geht, false));
    return Speicher::aendern(store, konto.bleibt, true, [&](Speicher& hier) -> base::Result<void> {
      if (dort.minuten < 0 || hier.minuten != vorgabe.minuten) return {};
      return hier.einstellen(dort.minuten);
    });
  }();
  if (!ergebnis) return std::unexpected(ApiError::ablage(ergebnis.error()));
  return {};
}

Result<void> aussehen_uebernehmen(Store& store, const Doppeltes& konto) {
  std::vector<SignaturDto> liste = TRY(signaturen(store));
  for (SignaturDto& jede : liste)
    if (jede.konto == konto.geht) jede.konto = konto.bleibt;
  TRY(signaturen_setzen(store, liste));
  const auto farben = TRY(kalender_farben(store));
  const auto dort = farben.find(konto.geht);
  if (dort == farben.end()) return {};
  if (!farben.contains(konto.bleibt)) TRY(kalender_farbe_setzen(store, konto.bleibt, dort->second));
  return kalender_farbe_setzen(store, konto.geht, std::nullopt);
}

Result<void> alles_uebernehmen(Store& store, const Doppeltes& konto) {
  TRY(umfang_uebernehmen(store, konto));
  TRY(aufbewahrung_uebernehmen(store, konto));
  TRY(erinnerungen_uebernehmen(store, konto));
  TRY(aussehen_uebernehmen(store, konto));
  TRY(vom_anbieter_vergessen(store, konto.geht));
  const auto dort = TRY(postfachart(store, konto.geht)), hier = TRY(postfachart(store, konto.bleibt));
  const bool gleicher_weg = dort.value_or(Postfachart()).weg == hier.value_or(Postfachart()).weg;
  TRY(konto_uebernehmen(store, konto.geht, konto.bleibt, gleicher_weg));
  TRY(tamrek_store::konten_abmelden(store, {konto.geht}, konto.bleibt));
  return {};
}

}  // namespace

Result<std::vector<Doppeltes>> doppelte_konten(Store& store) {
  const auto haupt = TRY(hauptkonto(store));
  std::vector<Doppeltes> alle;
  for (std::vector<std::string>& konten : TRY(tamrek_store::doppelte_konten(store))) {
    // The one that works best: the password of the newest was the last to be tried.
    std::vector<std::tuple<bool, bool, size_t>> rang;
    for (size_t i = 0; i < konten.size(); ++i)
      rang.emplace_back(konten[i] != haupt,
                        TRY(postfachart(store, konten[i])).value_or(Postfachart()).geteilt, i);
    const std::string& bleibt = konten[std::get<size_t>(std::ranges::min(rang))];
    for (const std::string& jedes : konten)
      if (jedes != bleibt) alle.push_back({bleibt, jedes});
  }
  return alle;
}

Result<void> vereinen(Store& store, const Doppeltes& konto) {
  TRY(store.dauerhaft([&]() -> tamrek_store::Result<void> {
    const auto ergebnis = alles_uebernehmen(store, konto);
    if (!ergebnis) return std::unexpected(tamrek_store::StoreError::datenbank(ergebnis.error().text()));
    return {};
  }));
  return {};
}

}  // namespace tamrek_app
