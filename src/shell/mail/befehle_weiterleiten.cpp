// Forwarding: the attachments of the forwarded message are fetched while the user writes.

#include "app/bearbeitungen.h"
#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "app/postfaecher.h"
#include "app/uebernahme.h"
#include "base/leistung.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"
#include "shell/rahmen/hintergrund.h"

namespace tamrek {
namespace {

using namespace std::chrono_literals;
using tamrek_app::Kontowahl;
using tamrek_app::Uebernahmen;
using tamrek_app::UebernahmeStandDto;
using Anhaenge = std::vector<tamrek_app::AnhangDto>;

// Among the attachments: no provider lists the appointment that an invitation is about.
constexpr const char* einladung = "einladung";

Anhaenge mit_einladung(const std::optional<tamrek_app::AnlassDto>& anlass, Anhaenge anhaenge) {
  if (anlass && (anlass->einladung == "anfrage" || anlass->einladung == "aktualisierung"))
    anhaenge.insert(anhaenge.begin(), {.id = einladung, .name = "Termin.ics", .art = "text/calendar"});
  return anhaenge;
}

// Links to files elsewhere stand in the text that is forwarded; there is nothing to take over.
Anhaenge ohne_verweise(Anhaenge anhaenge) {
  std::erase_if(anhaenge, [](const auto& anhang) { return anhang.art == tamrek_core::verweis_art; });
  return anhaenge;
}

// The message came without the list of its attachments, so it is fetched once more.
Result<Anhaenge> liste_nachschlagen(AppState& state, const Kontowahl& konto, const std::string& id) {
  if (!TRY(TRY(state.postfaecher->oeffnen(konto)).nachricht_auffrischen(id)))
    return std::unexpected("Die Nachricht " + id +
                           " liess sich beim Anbieter nicht nachschlagen — ist das Postfach verbunden?");
  auto nachricht = TRY(message(*TRY(sperren(*state.leser)), konto, id));
  if (!nachricht)
    return std::unexpected("Die Nachricht " + id + " liegt nach dem Abruf immer noch nicht ab.");
  if (nachricht->anhaenge.empty())
    return std::unexpected("Der Anbieter nennt zu dieser Nachricht keine Anhänge, obwohl sie welche trägt.");
  return ohne_verweise(std::move(nachricht->anhaenge));
}

// An attachment may be too large for the memory. The compose window must hear of that, too, or it would wait
// for ever.
template <class F>
auto bis_zum_abriss(F tun) -> decltype(tun()) {
  try {
    return tun();
  } catch (const std::exception& ursache) {
    leistung::fehler(std::string("Weiterleitung: ") + ursache.what());
    return std::unexpected("Das Holen des Anhangs ist abgerissen.");
  }
}

// Ends when there is nothing left to fetch, or when the compose window has given up the takeover.
tamrek_app::Result<void> uebernahme_holen(AppState& state, const std::string& marke) {
  Uebernahmen& uebernahmen = *state.uebernahmen;
  const auto [nachricht, konto, liste_fehlt] = TRY(uebernahmen.auftrag(marke));
  if (liste_fehlt) {
    const auto liste = bis_zum_abriss([&] { return liste_nachschlagen(state, konto, nachricht); });
    TRY(liste ? uebernahmen.liste_nachtragen(marke, *liste)
              : uebernahmen.liste_gescheitert(marke, base::Klage::von(liste.error())));
  }
  while (const auto offen = TRY(uebernahmen.naechster_offener(marke))) {
    auto anhang = bis_zum_abriss([&]() -> Result<tamrek_core::AnhangInhalt> {
      auto postfach = TRY(state.postfaecher->oeffnen(konto));
      return TRY(offen->id == einladung ? postfach.einladung_holen(nachricht)
                                        : postfach.anhang_holen(nachricht, offen->id));
    });
    TRY(anhang ? uebernahmen.eingetroffen(marke, offen->id, std::move(anhang->content_type),
                                          std::move(anhang->bytes))
               : uebernahmen.gescheitert(marke, offen->id, base::Klage::von(anhang.error())));
  }
  return {};
}

void uebernahme_starten(AppState& state, const std::string& marke) {
  state.pool->post([&state, marke] { (void)uebernahme_holen(state, marke); });
}

Result<UebernahmeStandDto> weiterleitung_vorbereiten(AppState& state, std::string id, Kontowahl konto) {
  const auto jetzt = now_ms();
  id = nachricht_suchen(state, konto, id);
  auto leser = TRY(sperren(*state.leser, "leser"));
  const auto nachricht = TRY(message(*leser, konto, id));
  leser.loslassen();
  if (!nachricht)
    return std::unexpected("Die Nachricht " + id +
                           " liegt hier nicht ab — ihre Anhänge lassen sich nicht übernehmen.");
  const bool liste_fehlt = nachricht->anhaenge.empty() && nachricht->hasAttachments;
  const std::string marke = TRY(state.uebernahmen->anlegen(
      konto, nachricht->id, mit_einladung(nachricht->anlass, ohne_verweise(nachricht->anhaenge)), liste_fehlt,
      jetzt));
  uebernahme_starten(state, marke);
  return TRY(state.uebernahmen->stand(marke));
}

tamrek_app::Result<UebernahmeStandDto> weiterleitung_stand(AppState& state, std::string marke) {
  return state.uebernahmen->stand(marke);
}

tamrek_app::Result<UebernahmeStandDto> weiterleitung_erneut(AppState& state, std::string marke) {
  if (TRY(state.uebernahmen->erneut(marke))) uebernahme_starten(state, marke);
  return state.uebernahmen->stand(marke);
}

tamrek_app::Result<UebernahmeStandDto> weiterleitung_verwerfen(AppState& state, std::string marke,
                                                               std::string anhang) {
  TRY(state.uebernahmen->verwerfen(marke, anhang));
  state.bearbeitungen->zurueckgeben(marke);
  return state.uebernahmen->stand(marke);
}

void weiterleitung_freigeben(AppState& state, std::string marke) {
  state.uebernahmen->freigeben(marke);
  state.bearbeitungen->zurueckgeben(marke);
}

}  // namespace

BEFEHLE(weiterleiten) {
  return {
      befehl("weiterleitung_erneut", weiterleitung_erneut, "marke"),
      befehl("weiterleitung_freigeben", weiterleitung_freigeben, "marke").nebenher(),
      befehl("weiterleitung_stand", weiterleitung_stand, "marke"),
      befehl("weiterleitung_verwerfen", weiterleitung_verwerfen, "marke", "anhang").nebenher(),
      befehl("weiterleitung_vorbereiten", weiterleitung_vorbereiten, "id", "konto").nebenher(),
  };
}

}  // namespace tamrek
