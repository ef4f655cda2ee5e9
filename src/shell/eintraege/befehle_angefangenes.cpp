// What is being typed in the windows, until it is saved, sent or given up.
#include "shell/rahmen/angefangenes.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/bestellungen.h"

namespace tamrek {
namespace {

struct Angefangen {
  std::string name, wert;
  bool bestellt = false;  // the user has saved it, and the program sees to that
  std::optional<base::Klage> klage;
  uint64_t fassung = 0;
  FIELDS(name, wert, bestellt, klage, fassung)
};

std::vector<Angefangen> angefangenes(AppState& state, std::string anfang) {
  const auto bestelltes = Bestellungen::getipptes(*state.angefangenes);
  std::vector<Angefangen> alle;
  for (const auto& blatt : state.angefangenes->alle(anfang))
    alle.push_back({blatt.name, blatt.wert, bestelltes.contains(Angefangenes::abdruck(blatt)), blatt.klage,
                    blatt.fassung});
  return alle;
}

struct Getipptes {
  std::string name, wert, seite;
  uint64_t nummer = 0;
  FIELDS(name, wert, seite, nummer)
};

void angefangenes_merken(AppState& state, Getipptes neu) {
  state.angefangenes->merken(std::move(neu.name), std::move(neu.wert), std::move(neu.seite), neu.nummer);
}

Angefangenes::Stand angefangenes_merken_auf(AppState& state, std::string name,
                                            std::optional<std::string> wert, uint64_t auf) {
  return state.angefangenes->merken_auf(std::move(name), std::move(wert), auf);
}

std::optional<std::string> ungesichert(AppState& state) {
  return state.angefangenes->ungesichert();
}

}  // namespace

BEFEHLE(angefangenes) {
  return {
      befehl("angefangenes", angefangenes, "anfang"),
      befehl("angefangenes_merken", angefangenes_merken),
      befehl("angefangenes_merken_auf", angefangenes_merken_auf, "name", "wert", "auf"),
      befehl("angefangenes_ungesichert", ungesichert),
  };
}

}  // namespace tamrek
