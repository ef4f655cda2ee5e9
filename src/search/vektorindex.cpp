#include "search/vektorindex.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <thread>
#include <utility>

#include "base/bytes.h"
#include "base/patient_thread.h"
#include "base/pool.h"
#include "base/result.h"
#include "base/shutdown.h"
#include "base/try.h"
#include "search/ablage.h"
#include "search/bestand.h"
#include "search/kurztafel.h"
#include "search/ordnerrecht.h"

namespace tamrek_search {
namespace {

using namespace std::chrono_literals;

constexpr uint64_t sichern_ab = 5000;  // changes
constexpr auto antwort_in = 10s;

template <class T>
Result<T> als_vektorfehler(base::Result<T> ergebnis) {
  if (!ergebnis) return std::unexpected(SearchError::vector(std::move(ergebnis).error()));
  if constexpr (std::is_void_v<T>)
    return {};
  else
    return std::move(*ergebnis);
}

// What only the library's thread touches.
struct Werk {
  Vektorbestand bestand;
  std::unique_ptr<Vektorablage> ablage = nullptr;  // none: in memory

  Result<void> ganz_sichern() { return ablage ? ablage->ganz_sichern(bestand) : Result<void>(); }
};

}  // namespace

struct Vektorindex::Werkstatt {
  using Arbeit = std::move_only_function<Result<void>(Werk&)>;
  struct Auftrag {
    Arbeit arbeit;
    bool frage;  // changes nothing
  };

  mutable std::mutex mutex;  // never held while the library works
  std::condition_variable neues, fertig;
  std::deque<Auftrag> auftraege;
  bool gebraucht = false;  // nobody reads the files before that
  bool ende = false, beendet = false;
  std::optional<SearchError> fehler;

  std::chrono::milliseconds geduld{10'000};  // for those who close it
  uint64_t breite;
  Markenmenge bekannte;      // hashes of the keys: those are long, and many
  uint64_t ungesichert = 0;  // changes
  bool geladen = false;
  std::vector<std::pair<uint64_t, bool>> seither;  // changes while it loads, and whether a vector came
  Vektorstand stand;

  void aendern(std::string_view key, bool da) {
    const uint64_t streuwert = base::fnv1a(key);
    da ? bekannte.insert(streuwert) : bekannte.erase(streuwert);
    if (!geladen) seither.emplace_back(streuwert, da);
    ++ungesichert;
  }
  void beauftragen(Arbeit arbeit, bool frage = false) {
    if (ende) return;
    auftraege.push_back({std::move(arbeit), frage});
    gebraucht = true;
    neues.notify_one();
  }

  // To be called every now and then by what takes long: searches don't wait for it. False: it has to end.
  bool zwischendurch(Werk& werk) {
    std::vector<Arbeit> fragen;
    std::unique_lock lock(mutex);
    for (Auftrag& auftrag : auftraege)
      if (std::exchange(auftrag.frage, false))
        fragen.push_back(std::exchange(auftrag.arbeit, [](Werk&) -> Result<void> { return {}; }));
    const bool weiter = !ende && !base::shutdown_token().stop_requested();
    lock.unlock();
    for (Arbeit& frage : fragen) (void)frage(werk);
    return weiter;
  }

  // What fails is tried again with the next change.
  void schreiben(Arbeit auftrag) {
    beauftragen(
        [this, anzahl = std::exchange(ungesichert, 0), auftrag = std::move(auftrag)](Werk& werk) mutable {
          auto geschrieben = auftrag(werk);
          if (!geschrieben) {
            const std::lock_guard lock(mutex);
            ungesichert += std::max<uint64_t>(anzahl, 1);
          }
          return geschrieben;
        });
  }

  // False: it ends without having been needed.
  bool abwarten_ob_gebraucht() {
    std::unique_lock lock(mutex);
    neues.wait(lock, [&] { return ende || gebraucht; });
    return gebraucht;
  }

  Result<Werk> laden(const std::optional<std::filesystem::path>& ordner, const IndexSettings& settings) {
    Werk werk{TRY(als_vektorfehler(Vektorbestand::neu(settings.dimensions, settings.scalar)))};
    Vektorstand gelesen;
    if (ordner) {
      werk.ablage = std::make_unique<Vektorablage>(*ordner, settings.nachtraege);
      gelesen = werk.ablage->laden(werk.bestand);
      if (gelesen.art == Vektorstand::Art::Verworfen)
        werk.bestand = TRY(als_vektorfehler(werk.bestand.leerer(settings.dimensions)));
    }
    werk.bestand.menge().ruhen();
    const auto paare = werk.bestand.paare();
    const std::lock_guard lock(mutex);
    if (geladen) return werk;  // another width was set meanwhile
    for (const auto& [nummer, key] : paare) bekannte.insert(base::fnv1a(key));
    for (const auto& [streuwert, da] : seither) da ? bekannte.insert(streuwert) : bekannte.erase(streuwert);
    seither = {};
    stand = std::move(gelesen);
    geladen = true;
    return werk;
  }

  void arbeiten(const std::optional<std::filesystem::path>& ordner, const IndexSettings& settings) {
    if (!abwarten_ob_gebraucht()) return;
    std::error_code egal;
    if (ordner) std::filesystem::create_directories(*ordner, egal);
    const Ordnerrecht recht(ordner ? std::optional(*ordner / "vektoren") : std::nullopt);
    auto werk = laden(ordner, settings);
    std::unique_lock lock(mutex);
    if (!werk) fehler = werk.error();
    for (;;) {
      neues.wait(lock, [&] { return ende || !auftraege.empty(); });
      if (auftraege.empty()) return;
      Arbeit auftrag = std::move(auftraege.front().arbeit);
      auftraege.pop_front();
      if (!werk) continue;
      lock.unlock();
      auto ergebnis = auftrag(*werk);
      auftrag = nullptr;
      lock.lock();
      if (!ergebnis && !fehler) fehler = std::move(ergebnis).error();
    }
  }
};

Vektorindex::Vektorindex(const std::optional<std::filesystem::path>& ordner, const IndexSettings& settings)
    : werkstatt_(std::make_shared<Werkstatt>()) {
  werkstatt_->breite = settings.dimensions;
  // Detached, for one that hangs can't be joined; schliessen() waits for the others.
  base::patient_thread([werkstatt = werkstatt_, ordner, settings] {
    base::guarded("Vektoren", [&] { werkstatt->arbeiten(ordner, settings); });
    const std::lock_guard lock(werkstatt->mutex);
    werkstatt->ende = werkstatt->beendet = true;
    werkstatt->auftraege.clear();  // callers that wait for one hear of it
    werkstatt->fertig.notify_all();
  }).detach();
  if (settings.geduld <= 0ms) return;
  laden();
  (void)abwarten(settings.geduld);
}

Vektorindex::~Vektorindex() {
  schliessen();
}

void Vektorindex::laden() {
  const std::lock_guard lock(werkstatt_->mutex);
  werkstatt_->gebraucht = true;
  werkstatt_->neues.notify_one();
}

void Vektorindex::loslassen() {
  const std::lock_guard lock(werkstatt_->mutex);
  werkstatt_->geduld = {};
  werkstatt_->ende = true;
  werkstatt_->neues.notify_one();
}

void Vektorindex::schliessen() {
  std::unique_lock lock(werkstatt_->mutex);
  werkstatt_->ende = true;
  werkstatt_->neues.notify_one();
  werkstatt_->fertig.wait_for(lock, werkstatt_->geduld, [&] { return werkstatt_->beendet; });
}

uint64_t Vektorindex::breite() const {
  const std::lock_guard lock(werkstatt_->mutex);
  return werkstatt_->breite;
}
uint64_t Vektorindex::anzahl() const {
  const std::lock_guard lock(werkstatt_->mutex);
  return werkstatt_->bekannte.size();
}
bool Vektorindex::hat(std::string_view key) const {
  const std::lock_guard lock(werkstatt_->mutex);
  return werkstatt_->bekannte.contains(base::fnv1a(key));
}
bool Vektorindex::geladen() const {
  const std::lock_guard lock(werkstatt_->mutex);
  return werkstatt_->geladen;
}
Vektorstand Vektorindex::stand() const {
  const std::lock_guard lock(werkstatt_->mutex);
  return werkstatt_->stand;
}

Result<void> Vektorindex::ablegen(std::string_view key, std::vector<float> vektor) {
  const std::lock_guard lock(werkstatt_->mutex);
  if (vektor.size() != werkstatt_->breite)
    return std::unexpected(SearchError::dimension(werkstatt_->breite, vektor.size()));
  werkstatt_->aendern(key, true);
  werkstatt_->beauftragen([key = std::string(key), vektor = std::move(vektor)](Werk& werk) {
    if (werk.ablage) werk.ablage->geaendert(key);
    return als_vektorfehler(werk.bestand.ablegen(key, vektor));
  });
  return {};
}

void Vektorindex::entfernen(std::string_view key) {
  const std::lock_guard lock(werkstatt_->mutex);
  if (werkstatt_->geladen && !werkstatt_->bekannte.contains(base::fnv1a(key))) return;
  werkstatt_->aendern(key, false);
  werkstatt_->beauftragen([key = std::string(key)](Werk& werk) -> Result<void> {
    if (werk.bestand.entfernen(key) && werk.ablage) werk.ablage->geaendert(key);
    return {};
  });
}

std::future<Result<void>> Vektorindex::konto_entfernen(std::string_view konto) {
  std::packaged_task<Result<void>(Werk&)> arbeit(
      [werkstatt = werkstatt_.get(), beginn = std::string(konto) + "/"](Werk& werk) -> Result<void> {
        std::vector<uint64_t> streuwerte;
        for (const auto& [nummer, key] : werk.bestand.paare())
          if (key.starts_with(beginn) && werk.bestand.entfernen(key)) streuwerte.push_back(base::fnv1a(key));
        {
          const std::lock_guard wieder(werkstatt->mutex);
          for (const uint64_t streuwert : streuwerte) werkstatt->bekannte.erase(streuwert);
        }
        TRY(als_vektorfehler(werk.bestand.spuren_tilgen([&] { return werkstatt->zwischendurch(werk); })));
        return werk.ganz_sichern();
      });
  auto entfernt = arbeit.get_future();
  const std::lock_guard lock(werkstatt_->mutex);
  werkstatt_->beauftragen([arbeit = std::move(arbeit)](Werk& werk) mutable -> Result<void> {
    arbeit(werk);
    return {};
  });
  return entfernt;
}

bool Vektorindex::sichern(bool force) {
  const std::lock_guard lock(werkstatt_->mutex);
  const uint64_t anzahl = werkstatt_->ungesichert;
  if (anzahl == 0 || (anzahl < sichern_ab && !force)) return false;
  werkstatt_->schreiben([](Werk& werk) {
    auto gesichert = werk.ablage ? werk.ablage->sichern(werk.bestand) : Result<void>();
    werk.bestand.menge().ruhen();
    return gesichert;
  });
  return true;
}

bool Vektorindex::breite_setzen(uint64_t breite, bool auf_jeden_fall) {
  const std::lock_guard lock(werkstatt_->mutex);
  if (breite == 0 || (breite == werkstatt_->breite && !auf_jeden_fall)) return false;
  werkstatt_->breite = breite;
  werkstatt_->bekannte.clear();
  werkstatt_->geladen = true;
  werkstatt_->stand = {Vektorstand::Art::Verworfen,
                       "Vektorbreite auf " + std::to_string(breite) + " umgestellt"};
  werkstatt_->schreiben([breite](Werk& werk) -> Result<void> {
    werk.bestand = TRY(als_vektorfehler(werk.bestand.leerer(breite)));
    return werk.ganz_sichern();
  });
  return true;
}

Result<std::vector<Hit>> Vektorindex::suchen(const std::vector<float>& query, uint64_t k) const {
  std::packaged_task<Result<std::vector<Hit>>(Werk&)> suche(
      [query, k](Werk& werk) { return als_vektorfehler(werk.bestand.suchen(query, k)); });
  auto treffer = suche.get_future();
  {
    const std::lock_guard lock(werkstatt_->mutex);
    if (query.size() != werkstatt_->breite)
      return std::unexpected(SearchError::dimension(werkstatt_->breite, query.size()));
    werkstatt_->beauftragen(
        [suche = std::move(suche)](Werk& werk) mutable -> Result<void> {
          suche(werk);
          return {};
        },
        /*frage=*/true);
  }
  if (treffer.wait_for(antwort_in) != std::future_status::ready)
    return std::unexpected(SearchError::vector("noch beschäftigt"));
  return abgeholt(treffer);
}

Result<void> Vektorindex::abwarten(std::chrono::milliseconds hoechstens) const {
  std::promise<void> durch;
  const auto bald = durch.get_future();
  std::unique_lock lock(werkstatt_->mutex);
  if (!werkstatt_->gebraucht) return {};
  werkstatt_->beauftragen([durch = std::move(durch)](Werk&) mutable -> Result<void> {
    durch.set_value();
    return {};
  });
  lock.unlock();
  // Also ready when the thread that could do it has ended.
  if (bald.wait_for(hoechstens) != std::future_status::ready)
    return std::unexpected(SearchError::vector("noch beschäftigt"));
  lock.lock();
  if (auto fehler = std::exchange(werkstatt_->fehler, std::nullopt))
    return std::unexpected(std::move(*fehler));
  return {};
}

}  // namespace tamrek_search
