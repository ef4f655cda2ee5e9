#include "shell/mitarbeiter/katalog.h"

#include <algorithm>

#include "app/anbindungen/anbindungen.h"
#include "base/unicode.h"
#include "shell/werkzeuge/werkzeuge.h"

namespace tamrek::mitarbeiter {

namespace anbindungen = tamrek_app::anbindungen;

namespace {

Json text_mit(std::string_view beschreibung) {
  return Json::object({{"type", "string"}, {"description", beschreibung}});
}

// The assistant works with all mailboxes, so it can name one in every call.
Json angepasst(const werkzeuge::Werkzeug& werkzeug) {
  Json schema = Json::parse(werkzeug.schema).value_or(Json::object());
  Json eigenschaften = schema["properties"];
  if (!eigenschaften.is_object()) return schema;
  eigenschaften.set("konto", text_mit("Postfachadresse; bei Ereignissen immer deren Konto verwenden"));
  if (werkzeug.name == "aufgaben.speichern")
    eigenschaften.set("quelle", text_mit("Kennung der Mail, aus der die Aufgabe stammt; bei "
                                         "Hintergrund-Mailereignissen erforderlich"));
  return schema.set("properties", std::move(eigenschaften));
}

Json schema_von(const EigenesWerkzeug& werkzeug) {
  Json schema =
      Json::object({{"type", "object"}, {"properties", Json::parse(werkzeug.eigenschaften).value()}});
  if (!werkzeug.muss.empty()) schema.set("required", Json::parse(werkzeug.muss).value());
  // The older ones take whatever comes.
  static constexpr std::string_view streng[] = {"mitarbeiter.einstellen", "gedaechtnis.suchen",
                                                "gedaechtnis.lesen"};
  if (std::ranges::count(streng, werkzeug.name) != 0) schema.set("additionalProperties", false);
  return schema;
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
  for (const auto& jedes : werkzeuge::katalog())
    if (ist_postfachrecht(jedes.recht)) eintrag(jedes.name, jedes.beschreibung, angepasst(jedes));
  for (const auto& jedes : eigene_werkzeuge()) eintrag(jedes.name, jedes.beschreibung, schema_von(jedes));
  return liste;
}

bool erlaubt(std::string_view name) {
  if (const auto* werkzeug = werkzeuge::finden(name)) return ist_postfachrecht(werkzeug->recht);
  return eigenes(name);
}

bool lesen(std::string_view name) {
  if (const auto* werkzeug = werkzeuge::finden(name)) return tamrek_app::ist_lesend(werkzeug->recht);
  const EigenesWerkzeug* werkzeug = eigenes(name);
  return werkzeug && werkzeug->liest;
}

bool ist_lesend(const AppState& state, std::string_view name) {
  return anbindungen::ist_werkzeugname(name) ? anbindungen::lesend(state.datenverzeichnis, name)
                                             : lesen(name);
}

bool extern_aktion(std::string_view name, const Json& argumente) {
  static constexpr std::string_view immer[] = {"mail.senden", "kalender.absagen", "kalender.speichern",
                                               "kalender.einladung_beantworten"};
  if (std::ranges::count(immer, name) != 0) return true;
  if (name == "kalender.anlegen") {  // an appointment of one's own tells nobody
    const Json& teilnehmer = argumente["teilnehmer"];
    if (const std::string* text = teilnehmer.text()) return !base::blank(*text);
    return teilnehmer.is_list() ? teilnehmer.size() > 0 : !teilnehmer.is_null();
  }
  const auto* werkzeug = werkzeuge::finden(name);
  return (werkzeug && werkzeug->folgenreich()) || !erlaubt(name);
}

bool wird_vertraut(std::string_view name, const Json& argumente) {
  if (name == "mitarbeiter.einstellen")  // less may always be had
    return argumente.find("persoenlichkeit") || argumente.find("tageslimit") ||
           argumente["aktiv"] == Json(true);
  if (name == "kontakte.speichern") return !argumente["kennung"].text_or().empty();
  return name == "gedaechtnis.aendern" || name == "gedaechtnis.vergessen";
}

}  // namespace tamrek::mitarbeiter
