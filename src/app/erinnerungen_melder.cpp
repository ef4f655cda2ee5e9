#include <algorithm>
#include <utility>

#include "app/api.h"
#include "app/erinnerungen.h"
#include "app/konto.h"

// Looks for due reminders in all accounts, and has them shown.
namespace tamrek_app::erinnerungen {

using tamrek_store::Store;

namespace {

constexpr int64_t zwei_tage = 2 * 86'400'000;  // whatever is due now lies within two days of now

ApiResult<std::vector<std::string>> konten(Store& store) {
  return TRY(store.accounts());
}

Ergebnis<std::vector<Erinnerung>> eines_kontos(Store& store, const std::string& konto, bool hauptkonto,
                                               int64_t jetzt, const Melden& melden) {
  Speicher speicher = TRY(Speicher::lesen(store, konto, hauptkonto));
  const auto termine = store.termine_zwischen(konto, jetzt - zwei_tage, jetzt + zwei_tage);
  if (!termine) return std::unexpected(termine.error().text());
  auto faellige = speicher.faellig(*termine, jetzt);
  if (melden)
    for (const Erinnerung& jede : faellige)
      if (!jede.gemeldet && melden("Kalendererinnerung", jede.titel + " · " + jede.konto))
        speicher.gemeldet(jede.schluessel);
  TRY(speicher.speichern(store, konto));
  return faellige;
}

}  // namespace

Ergebnis<std::vector<Erinnerung>> abfragen(Store& store, const base::Clock& uhr, const Melden& melden) {
  const auto haupt = TRY(hauptkonto(store));
  std::vector<Erinnerung> alle;
  for (const std::string& konto : TRY(konten(store)))
    std::ranges::move(TRY(eines_kontos(store, konto, konto == haupt, uhr(), melden)),
                      std::back_inserter(alle));
  std::ranges::stable_sort(alle, {}, &Erinnerung::beginnMs);
  return alle;
}

Ergebnis<std::string> konto_fuer(Store& store, const std::optional<std::string>& konto) {
  const auto gemeint = konto ? konto : TRY(hauptkonto(store));
  if (!gemeint) return std::unexpected("Kein Postfach verbunden.");
  if (!std::ranges::count(TRY(konten(store)), *gemeint)) return std::unexpected("Postfach nicht verbunden.");
  return *gemeint;
}

Melder::Melder(std::shared_ptr<base::Sperre<Api>> kern,
               std::shared_ptr<base::Sperre<std::optional<std::string>>> hinweis, Melden melden,
               base::Clock uhr, std::chrono::milliseconds abstand)
    : faden_([this, kern = std::move(kern), hinweis = std::move(hinweis), melden = std::move(melden),
              uhr = std::move(uhr), abstand](std::stop_token ende) {
        while (!ende.stop_requested()) {
          if (auto api = kern->try_lock()) {
            if (auto faellige = abfragen((*api)->store(), uhr, melden); !faellige)
              if (auto text = hinweis->lock()) **text = "Kalendererinnerungen: " + faellige.error();
          }
          std::unique_lock lock(mutex_);
          ende_.wait_for(lock, ende, abstand, [] { return false; });
        }
      }) {}

}  // namespace tamrek_app::erinnerungen
