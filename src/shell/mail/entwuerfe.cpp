#include "shell/mail/entwuerfe.h"

#include <algorithm>
#include <chrono>

#include "app/entwurf.h"
#include "app/leser/mail.h"
#include "app/postfach.h"
#include "app/postfaecher.h"
#include "core/modell.h"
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

}  // namespace tamrek
