#include "app/leser/antwortempfaenger.h"

#include <algorithm>
#include <set>
#include <string>

#include "app/konto.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "base/try.h"
#include "base/unicode.h"
#include "store/adressen.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"

namespace tamrek_app {

Result<EmpfaengerDto> antwort_empfaenger(Leser& leser, const Kontowahl& konto, std::string_view id,
                                         bool allen) {
  const std::string hier = TRY(gemeintes_konto(leser, konto));
  const auto nachricht = TRY(message(leser, konto, id));
  if (!nachricht) return std::unexpected(ApiError::not_found(std::string(id)));
  auto& store = leser.store();
  // Who gets no copy. Another mailbox of the user's is somebody else: its mail is read there.
  std::set<std::string> vergeben;
  for (const std::string& eigene : TRY(vermerkte_adressen(store))) vergeben.insert(base::lower(eigene));
  for (const std::string& jedes : TRY(accounts(store))) vergeben.erase(base::lower(jedes));
  vergeben.insert(base::lower(hier));

  const AdresseDto absender{nachricht->fromLabel, nachricht->fromEmail};
  // In the folder for sent mail a message is the user's whatever address it was sent from.
  const auto ordner = TRY(mail_folders(store, hier));
  const auto darin = std::ranges::find(ordner, nachricht->folder, &tamrek_core::Folder::id);
  const bool von_mir = base::lower(absender.email) == base::lower(hier) ||
                       (darin != ordner.end() && darin->role == tamrek_core::FolderRole::sent);
  const auto dazu = [&](std::vector<AdresseDto>& liste, const std::vector<AdresseDto>& weitere) {
    for (const AdresseDto& jeder : weitere)
      if (!jeder.email.empty() && vergeben.insert(base::lower(jeder.email)).second) liste.push_back(jeder);
  };
  EmpfaengerDto antwort{.verweise = TRY(tamrek_store::verweise(store, hier, id))};
  if (!von_mir) {
    antwort.an = {absender};
    vergeben.insert(base::lower(absender.email));
  }
  if (allen || von_mir) dazu(antwort.an, nachricht->anListe);
  if (allen) dazu(antwort.cc, nachricht->ccListe);
  if (antwort.an.empty()) antwort.an = {absender};
  return antwort;
}

}  // namespace tamrek_app
