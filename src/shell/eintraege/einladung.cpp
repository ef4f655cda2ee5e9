#include "shell/eintraege/einladung.h"
#include "app/leser/aenderungen.h"

#include <algorithm>

#include "app/anbieter.h"
#include "shell/abgleich/postausgang.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"

namespace tamrek {

namespace {

// Exchange has done so itself when the answer came, Microsoft 365 leaves it to its programs. For the outbox
// it is the same.
tamrek_app::Result<void> wegwerfen(Leser& leser, const std::string& konto, const std::string& nachricht) {
  tamrek_store::Store& store = leser.store();
  const auto zeile = TRY(message_row(store, konto, TRY(heutige_kennung(store, konto, nachricht))));
  if (!zeile) return {};  // on its way there
  const auto ordner = TRY(mail_folders(store, konto));
  const auto hier = std::ranges::find(ordner, zeile->folder, &tamrek_core::Folder::id);
  if (hier != ordner.end() && hier->role == tamrek_core::FolderRole::trash) return {};
  TRY(loeschen(leser, konto, zeile->id, now_ms()));
  return {};
}

}  // namespace

Result<void> einladung_beantworten(AppState& state, const Kontowahl& konto, const std::string& nachricht,
                                   tamrek_core::Einladungsantwort antwort,
                                   const std::optional<std::string>& kommentar, bool senden) {
  auto postfach = TRY(state.postfaecher->oeffnen(konto));
  TRY(postfach.einladung_beantworten(nachricht, antwort, kommentar, senden));
  // Whatever fails from here on, the answer is out.
  if (auto leser = Leser::oeffnen(state.datenverzeichnis))
    tamrek_app::nur_vermerken(wegwerfen(*leser, postfach.konto(), nachricht));
  ++*state.sync_stand;
  postausgang_im_hintergrund(state, /*zaehlen=*/true);
  return {};
}

}  // namespace tamrek
