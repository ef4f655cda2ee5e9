#include "shell/mitarbeiter/katalog.h"

#include <algorithm>
#include <array>

#include "app/anbindungen/anbindungen.h"
#include "base/unicode.h"
#include "shell/werkzeuge/einlass.h"

namespace tamrek::mitarbeiter {

namespace anbindungen = tamrek_app::anbindungen;
using werkzeuge::Wirkung;

namespace {

Json text_mit(std::string_view beschreibung) {
  return Json::object({{"type", "string"}, {"description", beschreibung}});
}

// The assistant works with all mailboxes, so it can name one in every call.
Json angepasst(const werkzeuge::Werkzeug& werkzeug) {
  Json schema = Json::parse(werkzeug.schema()).value_or(Json::object());
  Json eigenschaften = schema["properties"];
  if (!eigenschaften.is_object()) return schema;
  eigenschaften.set("konto", text_mit("Postfachadresse; bei Ereignissen immer deren Konto verwenden"));
  if (werkzeug.name == "aufgaben.speichern")
    eigenschaften.set("quelle", text_mit("Kennung der Mail, aus der die Aufgabe stammt; bei "
                                         "Hintergrund-Mailereignissen erforderlich"));
  return schema.set("properties", std::move(eigenschaften));
}

Json schema_von(const EigenesWerkzeug& werkzeug) {
  Json schema = Json::parse(werkzeuge::schema_aus(werkzeug.argumente)).value();
  if (werkzeug.streng) schema.set("additionalProperties", false);
  return schema;
}

// All that there is for it.
const Rufer& rufer(bool kennt_fremdes) {
  static const std::array<Rufer, 2> beide = [] {
    Rufer rufer{.art = Ruferart::mitarbeiter};
    for (const auto& [recht, text] : enum_texts(tamrek_app::Recht{}))
      if (ist_postfachrecht(recht)) rufer.rechte.push_back(recht);
    Rufer belesen = rufer;
    belesen.kennt_fremdes = true;
    return std::array{std::move(rufer), std::move(belesen)};
  }();
  return beide[kennt_fremdes];
}

}  // namespace

const EigenesWerkzeug* eigenes(std::string_view name) {
  const auto& alle = eigene_werkzeuge();
  const auto gefunden = std::ranges::find(alle, name, &EigenesWerkzeug::name);
  return gefunden == alle.end() ? nullptr : &*gefunden;
}

Json katalog() {
  Json liste = Json::list();
  const auto eintrag = [&](std::string_view name, std::string_view beschreibung, Json schema) {
    liste.push_back(
        Json::object({{"name", name}, {"beschreibung", beschreibung}, {"schema", std::move(schema)}}));
  };
  for (const auto* jedes : werkzeuge::erreichbar(rufer(false)))
    eintrag(jedes->name, jedes->beschreibung, angepasst(*jedes));
  for (const auto& jedes : eigene_werkzeuge()) eintrag(jedes.name, jedes.beschreibung, schema_von(jedes));
  return liste;
}

bool erlaubt(std::string_view name) {
  return eigenes(name) ||
         std::ranges::count(werkzeuge::erreichbar(rufer(false)), name, &werkzeuge::Werkzeug::name) != 0;
}

bool lesen(std::string_view name) {
  if (const EigenesWerkzeug* werkzeug = eigenes(name)) return werkzeug->wirkung == Wirkung::liest;
  const auto* werkzeug = werkzeuge::finden(name);
  return werkzeug && werkzeug->liest();
}

bool ist_lesend(const AppState& state, std::string_view name) {
  return anbindungen::ist_werkzeugname(name) ? anbindungen::lesend(state.datenverzeichnis, name)
                                             : lesen(name);
}

bool fragt(std::string_view name, const Json& argumente, bool kennt_fremdes) {
  if (const EigenesWerkzeug* werkzeug = eigenes(name))
    return werkzeuge::geht_hinaus(rufer(kennt_fremdes),
                                  werkzeug->je_nach ? werkzeug->je_nach(argumente) : werkzeug->wirkung);
  const auto zugang = werkzeuge::einlassen(rufer(kennt_fremdes), name, argumente);
  return !zugang || zugang->fragt;
}

}  // namespace tamrek::mitarbeiter
