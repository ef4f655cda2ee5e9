#include "core/briefweg.h"

namespace tamrek_core {

namespace {

// The server has looked at it and doesn't want it.
bool ist_abgelehnt(const Error& error) {
  return !error.retry() && !error.unbeantwortet() && !error.ausgeschoepft();
}

}  // namespace

template <class G>
Result<std::optional<Brief>> Briefweg::finden(G&& genuegt) {
  return zweifel_.verfolgen(
      marke_, [&](bool ueberall) { return suchen(ueberall); }, genuegt);
}

Result<Brief> Briefweg::ablegen() {
  return zweifel_.allein(marke_, [&]() -> Result<Brief> {
    Brief entwurf = TRY(gefunden_oder_neu());
    if (entwurf.gesendet) return entwurf;
    if (auto ganz = ergaenzen(entwurf); !ganz) {
      if (ist_abgelehnt(ganz.error())) (void)entfernen(entwurf);
      return std::unexpected(std::move(ganz).error());
    }
    return entwurf;
  });
}

Result<Brief> Briefweg::gefunden_oder_neu() {
  const auto irgendeiner = [](const Brief&) { return true; };
  auto da = TRY(finden(irgendeiner));
  if (!da) {
    Brief neu = TRY(zweifel_.merken(marke_, anlegen()));
    if (!neu.id.empty()) return neu;
    zweifel_.offen(marke_);
    da = TRY(finden(irgendeiner));
  }
  if (!da)
    return std::unexpected(Error::protocol("Der Server hat den neuen Entwurf ohne Kennung bestätigt."));
  da->fassung.clear();
  return std::move(*da);
}

Result<Brief> Briefweg::senden(const Brief& entwurf) {
  return zweifel_.allein(marke_, [&] { return verschicken(entwurf); });
}

Result<Brief> Briefweg::verbleib() {
  return zweifel_.allein(marke_, [&]() -> Result<Brief> {
    auto da = TRY(finden(&Brief::gesendet));
    if (!da) return std::unexpected(Error::not_found("Von der Nachricht ist nichts da."));
    return std::move(*da);
  });
}

// Here alone it is decided whether a letter has gone.
Result<Brief> Briefweg::verschicken(const Brief& entwurf) {
  TRY(zweifel_.weitermachen());
  auto neue = abschicken(entwurf);
  if (neue) return Brief{.id = std::move(*neue), .gesendet = true};
  Error error = std::move(neue).error();
  zweifel_.offen(marke_);
  // The next attempt sends this very draft.
  if (!ist_abgelehnt(error)) return std::unexpected(std::move(error));

  // A sent copy tells that it has gone, as soon as it shows, and the draft under its id that it hasn't. A
  // draft under another id tells so only when a copy would have shown by now: another device has moved it, or
  // the whole mailbox was moved.
  auto heute = finden([&](const Brief& fund) { return fund.gesendet || fund.id == entwurf.id; });
  if (!heute && heute.error().retry()) return std::unexpected(std::move(heute).error());
  if (!heute) return std::unexpected(Error::server(500, heute.error().text()));
  if (!*heute)
    return std::unexpected(Error::not_found("Weder der Entwurf noch eine gesendete Nachricht ist da."));
  if ((*heute)->gesendet) return std::move(**heute);
  if ((*heute)->id != entwurf.id) return verschicken(**heute);
  if (error.kind() != ErrorKind::Server) return std::unexpected(Error::server(500, error.text()));
  (void)entfernen(entwurf);  // the next attempt finds it if that fails
  return std::unexpected(std::move(error));
}

}  // namespace tamrek_core
