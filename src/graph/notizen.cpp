#include "core/zeit.h"
#include "graph/backend.h"
#include "graph/modell.h"

// Notes exist in the beta version of the service only.
namespace tamrek_graph {

Result<std::vector<Note>> GraphBackend::notes() {
  std::vector<Note> notizen;
  for (const Json& json : TRY(zugang_.alle_seiten(
           "/beta" + zugang_.wurzel() +
           "/notes?$select=id,subject,body,createdDateTime,lastModifiedDateTime&$top=100"))) {
    const std::string* id = json["id"].text();
    if (!id) continue;
    const auto zeitpunkt = [&](const char* key) {
      return zeit::zeit_aus_iso(json[key].text_or()).value_or(0);
    };
    Inhalt inhalt = inhalt_aus_json(json["body"]).value_or(Inhalt{});
    notizen.push_back({.id = *id,
                       .account = konto_,
                       .collection = "",
                       .title = json["subject"].text_or(),
                       .body = std::move(inhalt.text),
                       .html = std::move(inhalt.html),
                       .created_at = zeitpunkt("createdDateTime"),
                       .updated_at = zeitpunkt("lastModifiedDateTime")});
  }
  return notizen;
}

Result<ItemId> GraphBackend::note_save(const Note& note) {
  if (!note.collection.empty())
    return std::unexpected(Error::unsupported("Microsoft Graph speichert Notizen nur im Standardordner."));
  const bool html = !note.html.empty();
  const Json json = Json::object({
      {"subject", note.title},
      {"body",
       Json::object({{"contentType", html ? "html" : "text"}, {"content", html ? note.html : note.body}})},
  });
  const std::string pfad = "/beta" + zugang_.wurzel() + "/notes";
  const Json antwort = TRY(note.id.empty() ? zugang_.schreiben("POST", pfad, json)
                                           : zugang_.schreiben("PATCH", pfad + "/" + segment(note.id), json));
  if (const std::string* id = antwort["id"].text()) return *id;
  return std::unexpected(Error::protocol("Graph hat die gespeicherte Notiz ohne Kennung bestätigt."));
}

Result<void> GraphBackend::note_delete(const ItemId& note) {
  return zugang_.loeschen("/beta" + zugang_.wurzel() + "/notes/" + segment(note));
}

}  // namespace tamrek_graph
