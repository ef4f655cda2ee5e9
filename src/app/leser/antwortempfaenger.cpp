#include "app/leser/antwortempfaenger.h"

#include <set>
#include <string>

#include "app/dto/konto.h"
#include "app/konto.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_app {

Result<EmpfaengerDto> antwort_empfaenger(Leser& leser, const Kontowahl& konto, std::string_view id,
                                         bool allen) {
  const std::string hier = TRY(gemeintes_konto(leser, konto));
  const auto nachricht = TRY(message(leser, konto, id));
  if (!nachricht) return std::unexpected(ApiError::not_found(std::string(id)));
  std::set<std::string> vergeben;  // who gets nothing (more)
  for (std::string& eigene : TRY(eigene_adressen(leser))) vergeben.insert(std::move(eigene));
  // A shared mailbox is read by others, too. Only in its own mail does it stand for the user.
  for (const KontoDto& jedes : TRY(konten_uebersicht(leser)))
    if (jedes.geteilt && jedes.adresse != hier) vergeben.erase(base::lower(jedes.adresse));

  const AdresseDto absender{nachricht->fromLabel, nachricht->fromEmail};
  const bool von_mir = vergeben.contains(base::lower(absender.email));
  const auto dazu = [&](std::vector<AdresseDto>& liste, const std::vector<AdresseDto>& weitere) {
    for (const AdresseDto& jeder : weitere)
      if (!jeder.email.empty() && vergeben.insert(base::lower(jeder.email)).second) liste.push_back(jeder);
  };
  EmpfaengerDto antwort;
  dazu(antwort.an, {absender});
  if (allen || von_mir) dazu(antwort.an, nachricht->anListe);
  if (allen) dazu(antwort.cc, nachricht->ccListe);
  if (antwort.an.empty()) antwort.an = {absender};
  return antwort;
}

}  // namespace tamrek_app
