#include "core/zeit.h"
#include "graph/backend.h"
#include "graph/modell.h"

// Notes exist in the beta version of the service only.
namespace tamrek_graph {

namespace {

constexpr const char* notizfelder = "?$select=id,subject,body,createdDateTime,lastModifiedDateTime";

std::optional<Note> notiz_aus_json(const Json& json, const AccountId& account) {
  const std::string* id = json["id"].text();
  if (!id) return std::nullopt;
  const auto zeitpunkt = [&](const char* key) { return zeit::zeit_aus_iso(json[key].text_or()).value_or(0); };
  Inhalt inhalt = inhalt_aus_json(json["body"]).value_or(Inhalt{});
  return Note{.id = *id,
              .account = account,
              .collection = "",
              .title = json["subject"].text_or(),
              .body = std::move(inhalt.text),
              .html = std::move(inhalt.html),
              .created_at = zeitpunkt("createdDateTime"),
              .updated_at = zeitpunkt("lastModifiedDateTime"),
              .fassung = fassung_von(json)};
}

// What a new note says, or what differs from `alt`.
Json notiz_nach_json(const Note& note, const Note* alt) {
  Json json = Json::object();
  if (!alt || note.title != alt->title) json.set("subject", note.title);
  const bool html = !note.html.empty();
  if (!alt || note.body != alt->body || note.html != alt->html)
    json.set("body", Json::object({{"contentType", html ? "html" : "text"},
                                   {"content", html ? note.html : note.body}}));
  return json;
}

}  // namespace

std::string GraphBackend::notizpfad(const ItemId& note) const {
  return "/beta" + zugang_.wurzel() + "/notes" + (note.empty() ? "" : "/" + segment(note));
}

Result<Liste<Note>> GraphBackend::notes() {
  Liste<Note> notizen;
  for (const Json& json : TRY(zugang_.alle_seiten(notizpfad() + notizfelder + "&$top=100")))
    if (auto notiz = notiz_aus_json(json, konto_))
      notizen.push_back(std::move(*notiz));
    else
      TRY(notizen.auslassen("", Error::protocol("Notiz ohne Kennung; der Abruf ist unvollständig")));
  return notizen;
}

Result<std::optional<Note>> GraphBackend::note_by_id(const ItemId& note) {
  const auto json = zugang_.hole(notizpfad(note) + notizfelder);
  if (json) return notiz_aus_json(*json, konto_);
  if (json.error().kind() == ErrorKind::NotFound) return std::nullopt;
  return std::unexpected(json.error());
}

Result<ItemId> GraphBackend::note_create(const Note& note, const Neuanlage& anlage) {
  if (!note.collection.empty())
    return std::unexpected(Error::unsupported("Microsoft Graph speichert Notizen nur im Standardordner."));
  const Stellen wo{[]() -> Result<std::vector<CollectionId>> { return {{""}}; },
                   [this](const CollectionId&) { return notizpfad(); }};
  return TRY(mit_marke_anlegen(anlage, "Graph hat die gespeicherte Notiz ohne Kennung bestätigt.", wo, "",
                               [&]() -> Result<Json> { return notiz_nach_json(note, nullptr); }))
      .id;
}

Result<ItemId> GraphBackend::note_save(const Note& note, const Note& jetzt) {
  const Json json = notiz_nach_json(note, &jetzt);
  if (!json.members().empty()) TRY(zugang_.schreiben("PATCH", notizpfad(note.id), json));
  return note.id;
}

Result<void> GraphBackend::note_delete(const ItemId& note, const Anlauf& anlauf) {
  return loeschen(notizpfad(note), anlauf);
}

}  // namespace tamrek_graph
