#include "shell/mitarbeiter/katalog.h"

#include "shell/werkzeuge/einlass.h"

namespace tamrek::mitarbeiter {

using werkzeuge::Kreis;

namespace {

Json text_mit(std::string_view beschreibung) {
  return Json::object({{"type", "string"}, {"description", beschreibung}});
}

// The assistant works with all mailboxes, so it can name one in every call.
Json schema_von(const werkzeuge::Werkzeug& werkzeug) {
  Json schema = Json::parse(werkzeug.schema()).value();
  if (werkzeug.kreis == Kreis::mitarbeiter) return schema;
  Json eigenschaften = schema["properties"];
  eigenschaften.set("konto", text_mit("Postfachadresse; bei Ereignissen immer deren Konto verwenden"));
  if (werkzeug.mit_quelle && eigenschaften.find("quelle"))
    eigenschaften.set("quelle",
                      text_mit("Kennung des Eintrags, aus dem das entsteht; bei Ereignissen erforderlich"));
  return schema.set("properties", std::move(eigenschaften));
}

}  // namespace

const Rufer& rufer() {
  static const Rufer alles = [] {
    Rufer rufer{.art = Ruferart::mitarbeiter};
    for (const auto& [recht, text] : enum_texts(tamrek_app::Recht{}))
      if (ist_postfachrecht(recht)) rufer.rechte.push_back(recht);
    return rufer;
  }();
  return alles;
}

Json katalog() {
  Json liste = Json::list();
  for (const auto* jedes : werkzeuge::erreichbar(rufer()))
    liste.push_back(Json::object(
        {{"name", jedes->name}, {"beschreibung", jedes->beschreibung}, {"schema", schema_von(*jedes)}}));
  return liste;
}

}  // namespace tamrek::mitarbeiter
