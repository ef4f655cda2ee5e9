#include "shell/mail/entwuerfe.h"

#include <algorithm>
#include <chrono>

#include "app/entwurf.h"
#include "app/konto.h"
#include "app/leser/mail.h"
#include "app/postfach.h"
#include "app/postfaecher.h"
#include "core/modell.h"
#include "shell/rahmen/angefangenes.h"
#include "shell/rahmen/zustand.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/ordner.h"

namespace tamrek {

namespace {

// As far as anybody knows: a mailbox that was just connected has listed no folders yet.
bool liegt_bei_entwuerfen(tamrek_app::Leser& leser, const std::string& konto, const std::string& ordner) {
  const auto alle = mail_folders(leser.store(), konto);
  return !alle || alle->empty() || std::ranges::any_of(*alle, [&](const tamrek_core::Folder& jeder) {
    return jeder.id == ordner && jeder.role == tamrek_core::FolderRole::drafts;
  });
}

// The draft whose place a window's letter takes, as the pages have it.
std::pair<std::string, std::string> vorgaenger(const base::Json& brief) {
  for (const char* feld : {"gespeichert", "vorbereitet"})
    if (const base::Json& da = brief[feld]; da.is_object())
      return {da["konto"].text_or(), da["id"].text_or()};
  if (brief["modus"].text_or() != "entwurf") return {};
  return {brief["mailKonto"].text_or(brief["konto"].text_or()), brief["mailId"].text_or()};
}

}  // namespace

tamrek_app::Result<tamrek_app::MessageDetailDto> hiesiger_entwurf(tamrek_app::Leser& leser,
                                                                  const std::string& konto,
                                                                  const std::string& genannter) {
  const std::string id = TRY(heutige_kennung(leser.store(), konto, genannter));
  TRY(tamrek_app::noch_gueltig(leser.store(), {konto, id, ""}));
  auto nachricht = TRY(message(leser, konto, id));
  if (nachricht && !TRY(ist_entwurf(leser.store(), konto, nachricht->id)))
    return std::unexpected(
        tamrek_app::ApiError::ungueltig("Diese Nachricht ist kein Entwurf mehr: Sie wurde schon gesendet."));
  if (!nachricht || !liegt_bei_entwuerfen(leser, konto, nachricht->folder))
    return std::unexpected(tamrek_app::ApiError::ungueltig(
        "Dieser Entwurf liegt so nicht mehr bei den Entwürfen: Er wurde woanders geändert, gesendet, "
        "verschoben oder gelöscht."));
  return std::move(*nachricht);
}

tamrek_app::Result<tamrek_app::MessageDetailDto> neuester_entwurf(AppState& state, tamrek_app::Leser& leser,
                                                                  const std::string& konto,
                                                                  const std::string& genannter,
                                                                  bool mit_text) {
  constexpr std::chrono::milliseconds hoechstens(1500);
  const auto bilder_fehlen = [&](const auto& entwurf) {
    return mit_text && entwurf.html && entwurf.html->contains("cid:");
  };
  const std::string id = TRY(heutige_kennung(leser.store(), konto, genannter));
  TRY(tamrek_app::noch_gueltig(leser.store(), {konto, id, ""}));
  auto gefragt = state.pool->run([&state, konto, id]() -> tamrek_app::Result<void> {
    if (TRY(TRY(state.postfaecher->oeffnen(konto)).entwurf_auffrischen(id))) ++*state.sync_stand;
    return {};
  });
  gefragt.wait_for(hoechstens);
  auto entwurf = TRY(hiesiger_entwurf(leser, konto, id));
  if (bilder_fehlen(entwurf)) {
    TRY(gefragt.get());
    entwurf = TRY(hiesiger_entwurf(leser, konto, id));
  }
  if (bilder_fehlen(entwurf))
    return std::unexpected(
        tamrek_app::ApiError::ablage("Die Bilder des Entwurfs sind hier noch nicht angekommen."));
  return entwurf;
}

tamrek_app::Result<tamrek_app::MessageDetailDto> ganzer_entwurf(AppState& state, tamrek_app::Leser& leser,
                                                                const std::string& konto,
                                                                const std::string& genannter) {
  auto entwurf = TRY(neuester_entwurf(state, leser, konto, genannter));
  for (const auto& blatt : state.angefangenes->alle("brief/")) {
    const auto brief = base::Json::parse(blatt.wert);
    if (!brief || (*brief)["beruehrt"] != base::Json(true)) continue;
    const auto [dessen, id] = vorgaenger(*brief);
    if (TRY(tamrek_app::heutiges_konto(leser.store(), dessen)) == konto &&
        TRY(heutige_kennung(leser.store(), konto, id)) == entwurf.id)
      return std::unexpected(
          tamrek_app::ApiError::ungueltig("In diesem Entwurf steht Neues, das noch nicht gespeichert ist. "
                                          "Bitte erst in seinem Fenster speichern "
                                          "oder dort senden."));
  }
  return entwurf;
}

}  // namespace tamrek
