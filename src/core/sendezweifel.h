#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "base/at_end.h"
#include "base/shutdown.h"
#include "base/try.h"
#include "core/fehler.h"
#include "core/neuanlagen.h"

namespace tamrek_core {

// Whether a mail that a search doesn't find is certainly not sent. The servers show a mail only seconds after
// they took it, and an earlier attempt may have got through without an answer: its connection broke, or the
// program ended in the middle of it.
class Sendezweifel {
public:
  // Jobs that were made before `beginn` may have been tried by another run of the program.
  explicit Sendezweifel(std::chrono::milliseconds frist = std::chrono::seconds(10));
  Sendezweifel(std::chrono::milliseconds frist, int64_t beginn);  // by the clock that the jobs' marks tell

  // The result of the request that does it. Without a clear answer nobody knows whether it was done.
  template <class T>
  Result<T> merken(const std::string& client_token, Result<T> ergebnis) {
    if (!ergebnis && ist_unklar(ergebnis.error())) offen(client_token);
    return ergebnis;
  }
  void offen(const std::string& client_token);

  void beenden() { beendet_ = true; }  // nothing is made or sent any more, see Backend::abmelden()
  Result<void> weitermachen() const;   // to be asked between two requests that only together send a mail

  // Searches until something is found, or until finding nothing proves that nothing was sent.
  template <class F>
  auto suchen(const std::string& client_token, F&& suche) const -> decltype(suche()) {
    return suchen(client_token, frist_, suche);
  }
  // The same for what may lie elsewhere by now: `suche` is told when to look everywhere. Of what it finds,
  // only what `genuegt` counts at once, and the rest when the search is over.
  template <class F, class G>
  auto verfolgen(const std::string& client_token, F&& suche, G&& genuegt) const -> decltype(suche(true)) {
    return suchen(client_token, frist_, suche, genuegt);
  }

  // Does something for a mark while nobody else does, so that its search can be trusted.
  template <class F>
  auto allein(const std::string& marke, F&& tun) -> decltype(tun()) {
    anstellen(marke);
    const base::AtEnd fertig([&] { freigeben(marke); });
    try {
      return tun();
    } catch (...) {  // it may have been done all the same
      offen(marke);
      throw;
    }
  }

  // Makes something that carries the mark, or finds what an earlier attempt has made. Both functions answer
  // nothing when there is nothing: for `machen` that means it was made, but nobody said what it is called.
  template <class F, class G>
  auto einmal(const Neuanlage& anlage, F&& frueheres, G&& machen) -> decltype(machen()) {
    return allein(anlage.marke, [&]() -> decltype(machen()) {
      if (anlage.wiederholt)
        if (auto fund = suchen(anlage.marke, bearbeitung * frist_, frueheres); !fund || *fund) return fund;
      TRY(weitermachen());
      if (anlage.nur_beenden) return std::unexpected(Error::not_found("Davon ist nichts da."));
      auto neues = merken(anlage.marke, machen());
      if (neues && !*neues) offen(anlage.marke);
      versucht(anlage.marke);
      return neues;
    });
  }

private:
  // So many times longer may a slow server still be at work on what an earlier run of the program has asked
  // for. The user waits for it, too, when that request never got there.
  static constexpr int bearbeitung = 3;

  template <class F>
  auto suchen(const std::string& client_token, std::chrono::milliseconds frueher, F&& suche) const
      -> decltype(suche()) {
    return suchen(
        client_token, frueher, [&](bool) { return suche(); }, [](const auto&) { return true; });
  }
  template <class F, class G>
  auto suchen(const std::string& client_token, std::chrono::milliseconds frueher, F&& suche,
              G&& genuegt) const -> decltype(suche(true)) {
    while (true) {
      const bool gewiss = ist_gewiss(client_token, frueher);
      auto fund = suche(gewiss && !erster_versuch(client_token));
      if (!fund || (*fund && (gewiss || std::invoke(genuegt, **fund)))) return fund;
      TRY(weitermachen());
      if (gewiss) return fund;
      // Without an answer, so that nobody takes it for certain that nothing was sent.
      if (!base::rest(frist_ / 10)) return std::unexpected(Error::network("Das Programm wird beendet."));
    }
  }

  static bool ist_unklar(const Error& error);
  bool ist_gewiss(const std::string& client_token, std::chrono::milliseconds frueher) const;
  // Whether nobody can have tried this before. Otherwise its mail may be there, and filed since.
  bool erster_versuch(const std::string& client_token) const;
  bool aus_diesem_lauf(const std::string& client_token) const;
  void versucht(const std::string& marke);
  void anstellen(const std::string& marke);
  void freigeben(const std::string& marke);

  using Uhr = std::chrono::steady_clock;  // the wall clock jumps
  std::chrono::milliseconds frist_;
  int64_t beginn_;
  Uhr::time_point seit_ = Uhr::now();
  std::atomic<bool> beendet_ = false;
  mutable std::mutex mutex_;
  std::condition_variable frei_;
  std::set<std::string> laufende_;                // marks of what is being made
  std::map<std::string, Uhr::time_point> offen_;  // when the last attempt ended, and long ago for a clear one
};

}  // namespace tamrek_core
