#include "shell/werkzeuge/derselbe_brief.h"

#include <algorithm>
#include <set>

#include "agent/belege.h"
#include "app/entwurf.h"
#include "app/texte.h"
#include "base/unicode.h"
#include "shell/werkzeuge/argumente.h"
#include "store/kennungen.h"

namespace tamrek::werkzeuge {

using base::Json;

namespace {

std::set<std::string> leute(const Json& argumente) {
  std::set<std::string> alle;
  for (const std::string& jeder : Argumente(argumente).liste("an"))
    alle.insert(base::lower(tamrek_app::blanke_adresse(jeder)));
  return alle;
}

std::string wort(const Json& wo, std::string_view feld) {
  return base::lower(base::collapse_space(wo[feld].text_or()));
}

Result<std::optional<tamrek_app::Vorgaenger>> eigener_entwurf(const mitarbeiter::Gang& gang,
                                                              tamrek_store::Store& store, auto ist_gemeint) {
  for (const mitarbeiter::Aktion& jede : TRY(gang.speicher.aktionen(gang.gespraech))) {
    tamrek_app::Vorgaenger entwurf{jede.argumente["konto"].text_or(), jede.ergebnis["entwurf"].text_or(), ""};
    if (jede.werkzeug == "mail.entwurf" && !entwurf.id.empty() && ist_gemeint(jede) &&
        noch_gueltig(store, entwurf))
      return entwurf;
  }
  return std::nullopt;
}

}  // namespace

bool vielleicht_derselbe_brief(const Json& frueher, const Json& jetzt) {
  for (const std::string_view bezug : {"antwortAuf", "weiterleitungVon"})
    if (wort(frueher, bezug) != wort(jetzt, bezug)) return false;
  const auto bisherige = leute(frueher), heutige = leute(jetzt);
  if (!wort(jetzt, "antwortAuf").empty())
    return bisherige == heutige ||
           std::ranges::any_of(heutige, [&](const auto& jeder) { return bisherige.contains(jeder); });
  const std::string damals = frueher["text"].text_or(), nun = jetzt["text"].text_or();
  return bisherige == heutige &&
         (tamrek_agent::unbelegt(damals, "", nun).empty() || tamrek_agent::unbelegt(nun, "", damals).empty());
}

bool derselbe_brief(const Json& frueher, const Json& jetzt) {
  return vielleicht_derselbe_brief(frueher, jetzt) &&
         (!wort(jetzt, "antwortAuf").empty() || wort(frueher, "betreff") == wort(jetzt, "betreff"));
}

Result<std::optional<tamrek_app::Vorgaenger>> genannter_entwurf(const mitarbeiter::Gang& gang,
                                                                tamrek_store::Store& store,
                                                                const Json& argumente) {
  const std::string genannt = argumente[ersetzter_entwurf].text_or();
  if (genannt.empty()) return std::nullopt;
  return eigener_entwurf(gang, store, [&](const mitarbeiter::Aktion& jede) {
    const std::string marke = jede.ergebnis["entwurf"].text_or(), konto = jede.argumente["konto"].text_or();
    // The one before is in the conversation, too, and models may name that, or what the mailbox calls it.
    return marke == genannt || jede.argumente[ersetzter_entwurf] == Json(genannt) ||
           heutige_kennung(store, konto, marke).value_or("") == genannt;
  });
}

Result<std::optional<tamrek_app::Vorgaenger>> aehnlicher_entwurf(const mitarbeiter::Gang& gang,
                                                                 tamrek_store::Store& store,
                                                                 const Json& argumente) {
  return eigener_entwurf(gang, store, [&](const mitarbeiter::Aktion& jede) {
    return vielleicht_derselbe_brief(jede.argumente, argumente);
  });
}

Result<bool> schon_gesendet(const mitarbeiter::Gang& gang, const Json& argumente) {
  const auto voriger = TRY(gang.speicher.letzte_tat(gang.gespraech, "mail.senden", gang.id));
  return voriger && derselbe_brief(voriger->argumente, argumente);
}

}  // namespace tamrek::werkzeuge
