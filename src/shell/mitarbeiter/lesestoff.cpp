#include "shell/mitarbeiter/lesestoff.h"

#include <algorithm>

#include "base/unicode.h"
#include "core/texte.h"
#include "mitarbeiter/kontext.h"
#include "mitarbeiter/ortszeit.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

// Of a busy fortnight all appointments have to be seen. What says nothing about one is left out.
bool sagt_nichts(const Json& termin, std::string_view name, const Json& wert) {
  return termin.find("ganztaegig") && (wert == Json(false) || wert == Json::list() ||
                                       (name == "organisator" && termin["zusage"] == Json(name)));
}

// A page in HTML takes the room of many texts, and tells a model less. What else only the list of mail needs
// says nothing that a letter doesn't say.
Json ohne_seiten(const Json& wert) {
  static constexpr std::string_view fuer_listen[] = {"html", "an", "preview", "initials"};
  if (wert.is_list()) {
    Json liste = Json::list();
    for (size_t i = 0; i < wert.size(); ++i) liste.push_back(ohne_seiten(wert.at(i)));
    return liste;
  }
  if (!wert.is_object()) return wert;
  const bool brief = wert.find("html") && wert.find("body");
  Json neu = Json::object();
  for (const auto& [name, teil] : wert.members())
    if (!sagt_nichts(wert, name, teil) && (!brief || std::ranges::count(fuer_listen, name) == 0))
      neu.set(name, ohne_seiten(teil));
  if (const std::string seite = wert["html"].text_or(); brief && !seite.empty()) {
    Json text(tamrek_core::text_mit_tabellen(seite));
    neu.set("body", wert["body"].is_list() ? Json::list({std::move(text)}) : std::move(text));
  }
  return neu;
}

// Cut off anywhere a text looks as if it were whole.
Json mit_kuerzerem_text(Json ergebnis, size_t zeichen) {
  const std::string text = ergebnis["text"].text_or();
  if (text.size() < zeichen / 2) return ergebnis;  // something else makes it long
  for (size_t platz = zeichen; platz > 1'000 && ergebnis.write().size() > zeichen; platz = platz * 3 / 4)
    ergebnis.set("text", std::string(base::first_chars(text, platz)))
        .set("gekuerzt", "Der Text ist länger, und sein Ende fehlt hier. Sag das dem Nutzer.");
  return ergebnis;
}

}  // namespace

std::string lesestoff(Json gelesen, bool seiten, size_t zeichen, std::string_view auftrag) {
  if (seiten) gelesen = ohne_seiten(gelesen);
  gelesen = mit_kuerzerem_text(mit_ortszeiten(gelesen), zeichen);
  if (Json kuerzer = mit_kuerzeren_listen(gelesen, zeichen, auftrag); kuerzer.is_object())
    gelesen = std::move(kuerzer);
  return std::string(base::first_chars(gelesen.write(), zeichen));
}

}  // namespace tamrek::mitarbeiter
