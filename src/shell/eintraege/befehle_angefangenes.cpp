// What is being typed in the windows, until it is saved, sent or given up.
#include "shell/eintraege/angefangenes.h"

#include "shell/rahmen/befehl.h"

namespace tamrek {
namespace {

std::vector<Angefangenes::Blatt> angefangenes(AppState& state, std::string anfang) {
  return state.angefangenes->alle(anfang);
}

struct Getipptes {
  std::string name, wert, seite;
  uint64_t nummer = 0;
  FIELDS(name, wert, seite, nummer)
};

void angefangenes_merken(AppState& state, Getipptes neu) {
  state.angefangenes->merken(std::move(neu.name), std::move(neu.wert), std::move(neu.seite), neu.nummer);
}

std::optional<std::string> ungesichert(AppState& state) {
  return state.angefangenes->ungesichert();
}

}  // namespace

BEFEHLE(angefangenes) {
  return {
      befehl("angefangenes", angefangenes, "anfang"),
      befehl("angefangenes_merken", angefangenes_merken),
      befehl("angefangenes_ungesichert", ungesichert),
  };
}

}  // namespace tamrek
