#pragma once

#include <future>
#include <map>
#include <optional>
#include <ranges>
#include <string>
#include <vector>

#include "app/fehler.h"
#include "base/try.h"
#include "store/konten.h"

namespace tamrek_app {

// Does something with each of these mailboxes, and answers the results in their order. No server may keep the
// mailboxes of another one waiting, so they go side by side. Those of one sign-in lie on one server and take
// turns: once `verstummt` says that it has stopped answering, the rest get the same result without waiting
// for it, too. Both functions get the mailbox's place in the list and are called from several threads.
template <class F, class G>
auto je_server(tamrek_store::Store& store, const std::vector<std::string>& konten, const F& tun,
               const G& verstummt) -> Result<std::vector<decltype(tun(size_t{}))>> {
  std::map<std::string, std::vector<size_t>> server;
  for (size_t i = 0; i < konten.size(); ++i)
    server[TRY(konto_wert(store, konten[i], "eas_haupt")).value_or(konten[i])].push_back(i);

  std::vector<std::optional<decltype(tun(size_t{}))>> ergebnisse(konten.size());
  std::vector<std::future<void>> laeufe;
  for (const auto& seine : std::views::values(server))
    laeufe.push_back(std::async(server.size() == 1 ? std::launch::deferred : std::launch::async, [&] {
      bool stumm = false;
      for (size_t n = 0; n < seine.size(); ++n) {
        auto& dieses = ergebnisse[seine[n]];
        if (stumm)
          dieses = ergebnisse[seine[n - 1]];
        else
          dieses.emplace(tun(seine[n]));
        stumm = stumm || (n + 1 < seine.size() && verstummt(seine[n], *dieses));
      }
    }));
  for (auto& lauf : laeufe) lauf.get();

  std::vector<decltype(tun(size_t{}))> alle;
  for (auto& jedes : ergebnisse) alle.push_back(std::move(*jedes));
  return alle;
}

}  // namespace tamrek_app
