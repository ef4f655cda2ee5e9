#include "shell/abgleich/postfachlagen.h"

#include <algorithm>

#include "base/zeit.h"
#include "shell/abgleich/abgleichstand.h"

namespace tamrek {

namespace {

using Gruende = std::initializer_list<base::Grund>;

bool ohne(std::vector<base::Klage>& klagen, Gruende gruende) {
  return std::erase_if(klagen, [&](const base::Klage& jede) {
           return std::ranges::count(gruende, jede.grund) > 0;
         }) > 0;
}

// Answers whether there were such complaints.
bool verwerfen(Postfachlagen& lagen, const std::string& konto, Gruende gruende) {
  const uint64_t bisher = lagen.letzte;
  for (Postfachlage& jede : lagen.alle)
    if (jede.konto == konto && ohne(jede.klagen, gruende)) jede.nummer = ++lagen.letzte;
  std::ranges::sort(lagen.alle, {}, &Postfachlage::nummer);
  return lagen.letzte != bisher;
}

}  // namespace

void lage_melden(AppState& state, const std::string& konto, Bereich bereich, std::vector<base::Klage> klagen,
                 int64_t seit) {
  {
    const auto lagen = state.abgleich->lagen.lock_trotzdem();
    const auto angemeldet = lagen->angemeldet.find(konto);
    if (angemeldet != lagen->angemeldet.end() && seit < angemeldet->second &&
        ohne(klagen, {base::Grund::anmeldung}))
      return;
    // That all is well matters only after a complaint, about either: the page has one notice for both.
    const bool gutes = klagen.empty() && std::ranges::none_of(lagen->alle, [&](const Postfachlage& jede) {
                         return jede.konto == konto && !jede.klagen.empty();
                       });
    std::erase_if(lagen->alle,
                  [&](const Postfachlage& jede) { return jede.konto == konto && jede.bereich == bereich; });
    lagen->alle.push_back({++lagen->letzte, konto, bereich, std::move(klagen)});
    if (gutes) return;
  }
  state.neuigkeiten->melden(Neuigkeit::hinweise);
}

void neue_anmeldung_melden(AppState& state, const std::string& konto) {
  {
    const auto lagen = state.abgleich->lagen.lock_trotzdem();
    lagen->angemeldet[konto] = laufzeit_ms();
    verwerfen(*lagen, konto, {base::Grund::anmeldung});
  }
  state.neuigkeiten->melden(Neuigkeit::hinweise);
}

void zutritt_melden(AppState& state, const std::string& konto) {
  if (verwerfen(*state.abgleich->lagen.lock_trotzdem(), konto, {base::Grund::verboten, base::Grund::weg}))
    state.neuigkeiten->melden(Neuigkeit::hinweise);
}

bool schluesselbund_fehlt(AppState& state) {
  return std::ranges::any_of(state.abgleich->lagen.lock_trotzdem()->alle, [](const Postfachlage& jede) {
    return std::ranges::count(jede.klagen, base::Grund::schluessel_gesperrt, &base::Klage::grund) > 0;
  });
}

}  // namespace tamrek
