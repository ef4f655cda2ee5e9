#include <algorithm>
#include <utility>

#include "app/ablage.h"
#include "app/erinnerungen.h"
#include "app/konto.h"
#include "app/texte.h"
#include "base/result.h"
#include "base/shutdown.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/zeit.h"
#include "store/konten.h"
#include "store/termine.h"

// Looks for due reminders in all accounts, and has them shown.
namespace tamrek_app::erinnerungen {

using tamrek_store::Store;

namespace {

constexpr int64_t zwei_tage =
    2 * tamrek_core::zeit::tag_ms;  // whatever is due now lies within two days of now

Result<std::vector<std::string>> konten(Store& store) {
  return TRY(accounts(store));
}

base::Result<std::vector<Erinnerung>> eines_kontos(Store& store, const std::string& konto, bool hauptkonto,
                                                   int64_t jetzt, const Melden& melden) {
  const auto termine = termine_zwischen(store, konto, jetzt - zwei_tage, jetzt + zwei_tage);
  if (!termine) return std::unexpected(termine.error().text());
  std::vector<Erinnerung> faellige;
  TRY(Speicher::aendern(store, konto, hauptkonto, [&](Speicher& speicher) -> base::Result<void> {
    faellige = speicher.faellig(*termine, jetzt);
    return {};
  }));
  if (!melden) return faellige;

  // The desktop may take its time, so nobody is kept from writing meanwhile.
  std::vector<std::string> gezeigt;
  for (const Erinnerung& jede : faellige)
    if (!jede.gemeldet && melden("Kalendererinnerung", preview(jede.titel, 150) + " · " + jede.konto))
      gezeigt.push_back(jede.schluessel);
  if (gezeigt.empty()) return faellige;
  TRY(Speicher::aendern(store, konto, hauptkonto, [&](Speicher& speicher) -> base::Result<void> {
    for (const std::string& jede : gezeigt) speicher.gemeldet(jede);
    return {};
  }));
  return faellige;
}

}  // namespace

base::Result<std::vector<Erinnerung>> abfragen(Store& store, const base::Clock& uhr, const Melden& melden,
                                               const std::function<void(std::string)>& klagen) {
  const auto haupt = TRY(hauptkonto(store));
  std::vector<Erinnerung> alle;
  for (const std::string& konto : TRY(konten(store))) {
    auto seine = eines_kontos(store, konto, konto == haupt, uhr(), melden);
    if (seine)
      std::ranges::move(*seine, std::back_inserter(alle));
    else if (klagen)
      klagen(std::move(seine.error()));
  }
  std::ranges::stable_sort(alle, {}, &Erinnerung::beginnMs);
  return alle;
}

base::Result<std::string> konto_fuer(Store& store, const Kontowahl& konto) {
  const auto gemeint = konto ? konto : TRY(hauptkonto(store));
  if (!gemeint) return std::unexpected("Kein Postfach verbunden.");
  if (!std::ranges::count(TRY(konten(store)), *gemeint)) return std::unexpected("Postfach nicht verbunden.");
  return *gemeint;
}

void bewachen(const std::filesystem::path& datenverzeichnis, const Zuhoerer& zuhoerer,
              const std::stop_token& stop, const base::Clock& uhr, std::chrono::milliseconds abstand) {
  std::optional<Store> store;
  std::vector<std::string> bisher;
  const auto durchgang = [&]() -> base::Result<void> {
    if (!store) store = TRY(store_oeffnen(datenverzeichnis));
    base::Result<void> ergebnis;
    const auto klagen = [&](std::string klage) { ergebnis = std::unexpected(std::move(klage)); };
    std::vector<std::string> faellige;
    for (Erinnerung& jede : TRY(abfragen(*store, uhr, zuhoerer.melden, klagen)))
      faellige.push_back(std::move(jede.schluessel));
    if (std::exchange(bisher, faellige) != faellige) zuhoerer.neue();
    return ergebnis;
  };
  do {
    const auto gelungen = durchgang();
    zuhoerer.klagen(gelungen ? std::nullopt : std::optional("Kalendererinnerungen: " + gelungen.error()));
  } while (base::rest(abstand, stop));
}

}  // namespace tamrek_app::erinnerungen
