#include "shell/werkzeuge/derselbe_brief.h"

#include <set>

#include "agent/belege.h"
#include "app/entwurf.h"
#include "app/texte.h"
#include "base/unicode.h"
#include "shell/werkzeuge/argumente.h"

namespace tamrek::werkzeuge {

using base::Json;

namespace {

std::set<std::string> leute(const Json& argumente) {
  std::set<std::string> alle;
  for (const std::string& jeder : Argumente(argumente).liste("an"))
    alle.insert(base::lower(tamrek_app::blanke_adresse(jeder)));
  return alle;
}

}  // namespace

bool derselbe_brief(const Json& frueher, const Json& jetzt) {
  const auto wort = [](const Json& wo, std::string_view feld) {
    return base::lower(base::collapse_space(wo[feld].text_or()));
  };
  for (const std::string_view bezug : {"antwortAuf", "weiterleitungVon"})
    if (wort(frueher, bezug) != wort(jetzt, bezug)) return false;
  if (!wort(jetzt, "antwortAuf").empty()) return true;
  if (leute(frueher) != leute(jetzt)) return false;
  const std::string damals = frueher["text"].text_or(), nun = jetzt["text"].text_or();
  return wort(frueher, "betreff") == wort(jetzt, "betreff") &&
         (tamrek_agent::unbelegt(damals, "", nun).empty() || tamrek_agent::unbelegt(nun, "", damals).empty());
}

Result<std::optional<tamrek_app::Vorgaenger>> voriger_entwurf(const mitarbeiter::Gang& gang,
                                                              tamrek_store::Store& store,
                                                              const Json& argumente) {
  const auto voriger = TRY(gang.speicher.letzte_tat(gang.gespraech, "mail.entwurf", gang.id));
  if (!voriger || !derselbe_brief(voriger->argumente, argumente)) return std::nullopt;
  tamrek_app::Vorgaenger entwurf{voriger->argumente["konto"].text_or(),
                                 voriger->ergebnis["entwurf"].text_or(), ""};
  // It may be a letter by now.
  if (entwurf.id.empty() || !noch_gueltig(store, entwurf)) return std::nullopt;
  return entwurf;
}

Result<bool> schon_gesendet(const mitarbeiter::Gang& gang, const Json& argumente) {
  const auto voriger = TRY(gang.speicher.letzte_tat(gang.gespraech, "mail.senden", gang.id));
  return voriger && derselbe_brief(voriger->argumente, argumente);
}

}  // namespace tamrek::werkzeuge
