#include <algorithm>
#include <array>

#include "base/unicode.h"
#include "core/zeit.h"
#include "core/zusammenfuehren.h"
#include "graph/backend.h"
#include "graph/modell.h"

// Tasks and their lists. The service keeps flagged mails in a list of its own, which is none of ours.
namespace tamrek_graph {

namespace {

constexpr const char* liste_extra = "graph.aufgabenliste";
// Tasks take no properties of Exchange, but open extensions. As with other entries, the copy that takes the
// place of a moved one has both marks.
constexpr const char *markenfeld = "tamrek.neuanlage", *umzugsfeld = "tamrek.umzug";

Json zusatz(const char* feld, const std::string& marke) {
  return Json::object(
      {{"@odata.type", "microsoft.graph.openTypeExtension"}, {"extensionName", feld}, {"marke", marke}});
}

std::optional<Sammelordner> aufgabenliste_aus_json(const Json& json, const AccountId& account) {
  const std::string art = json["wellknownListName"].text_or();
  if (art == "flaggedEmails") return std::nullopt;
  return Sammelordner{.id = json["id"].text_or(),
                      .account = account,
                      .name = json["displayName"].text_or(),
                      .standard = art == "defaultList",
                      .geteilt = json["isShared"] == Json(true)};
}

Result<Task> aufgabe_aus_json(const Json& json, const AccountId& account, const CollectionId& liste) {
  const std::string* id = json["id"].text();
  if (!id) return std::unexpected(Error::protocol("Aufgabenabruf: Aufgabe ohne id"));
  Task aufgabe;
  aufgabe.id = *id;
  aufgabe.account = account;
  aufgabe.title = json["title"].text_or();
  if (const Json& faellig = json["dueDateTime"]; !faellig.is_null()) {
    const auto tag = tag_aus_graph(faellig);
    if (!tag)
      return std::unexpected(
          Error::protocol("Aufgabenabruf: Aufgabe „" + aufgabe.title + "“: " + tag.error()));
    aufgabe.due_at = *tag;
  }
  aufgabe.completed = json["status"].text_or() == "completed";
  aufgabe.collection = liste;
  aufgabe.extensions[liste_extra] = liste;
  return aufgabe;
}

// What a new task says, or what differs from `alt`: the service knows more states than done and not done.
Json aufgabe_nach_json(const Task& aufgabe, const Task* alt) {
  Json json = Json::object();
  if (!alt || aufgabe.title != alt->title) json.set("title", aufgabe.title);
  if (!alt || aufgabe.completed != alt->completed)
    json.set("status", aufgabe.completed ? "completed" : "notStarted");
  if (alt && aufgabe.due_at == alt->due_at) return json;
  json.set("dueDateTime", nullptr);
  if (aufgabe.due_at)
    json.set(
        "dueDateTime",
        Json::object({{"dateTime", zeit::iso_aus_zeit(*aufgabe.due_at).substr(0, 10) + "T00:00:00.0000000"},
                      {"timeZone", "UTC"}}));
  return json;
}

// What a task consists of besides its own members, and what of that can be written.
constexpr std::pair<const char*, std::array<const char*, 4>> aufgabenteile[] = {
    {"/checklistItems", {"displayName", "isChecked", "checkedDateTime", "createdDateTime"}},
    {"/linkedResources", {"displayName", "webUrl", "applicationName", "externalId"}}};

// All members but those that the service sets by itself and takes from nobody.
Json aufgabenrumpf(const Json& aufgabe) {
  const auto ist_vom_dienst = [](std::string_view key) {
    return key == "id" || key == "hasAttachments" || key == "createdDateTime" || key.contains('@') ||
           base::lower_ascii(key).ends_with("lastmodifieddatetime");
  };
  Json rumpf = Json::object();
  for (const auto& [key, wert] : aufgabe.members())
    if (!ist_vom_dienst(key)) rumpf.set(key, wert);
  return rumpf;
}

}  // namespace

std::string GraphBackend::aufgabenpfad(const CollectionId& liste, const TaskId& id) const {
  return zugang_.wurzel() + "/todo/lists/" + segment(liste) + "/tasks" +
         (id.empty() ? "" : "/" + segment(id));
}

Result<Liste<Task>> GraphBackend::aufgaben(const CollectionId& liste) const {
  Liste<Task> alle;
  for (const Json& json : TRY(zugang_.alle_seiten(aufgabenpfad(liste) + "?$top=100")))
    if (auto aufgabe = aufgabe_aus_json(json, konto_, liste))
      alle.push_back(std::move(*aufgabe));
    else
      TRY(alle.auslassen(json["id"].text_or(), aufgabe.error()));
  return alle;
}

Result<Liste<Task>> GraphBackend::tasks() {
  Liste<Task> alle;
  for (const Sammelordner& liste : TRY(aufgabenlisten())) {
    Result<Liste<Task>> darin = std::unexpected(Error::protocol("Aufgabenabruf: Liste ohne id"));
    if (!liste.id.empty()) darin = aufgaben(liste.id);
    if (!darin) {
      TRY(alle.auslassen(liste.id, darin.error()));
      continue;
    }
    std::ranges::move(*darin, std::back_inserter(alle));
    std::ranges::move(darin->luecken, std::back_inserter(alle.luecken));
  }
  return alle;
}

Result<std::vector<Sammelordner>> GraphBackend::collections(Sammlung art) {
  if (art == Sammlung::kontakte) return kontaktordner();
  if (art == Sammlung::aufgaben) return aufgabenlisten();
  return Backend::collections(art);
}

Result<std::vector<Sammelordner>> GraphBackend::aufgabenlisten() {
  std::vector<Sammelordner> listen;
  for (const Json& json : TRY(zugang_.alle_seiten(zugang_.wurzel() + "/todo/lists?$top=100")))
    if (auto liste = aufgabenliste_aus_json(json, konto_)) listen.push_back(std::move(*liste));
  return listen;
}

Result<Sammelordner> GraphBackend::collection_create(Sammlung art, const std::string& name,
                                                     const Neuanlage& anlage) {
  if (art != Sammlung::aufgaben) return Backend::collection_create(art, name, anlage);
  if (base::blank(name)) return std::unexpected(Error::other("Ein Ordner braucht einen Namen."));
  auto liste = TRY(zweifel_.einmal(
      anlage, [&] { return sammelordner_wie(name, art); },
      [&]() -> Result<std::optional<Sammelordner>> {
        auto neue =
            aufgabenliste_aus_json(TRY(zugang_.schreiben("POST", zugang_.wurzel() + "/todo/lists",
                                                         Json::object({{"displayName", base::trim(name)}}))),
                                   konto_);
        if (neue && neue->id.empty()) neue.reset();
        return neue;
      }));
  if (!liste)
    return std::unexpected(Error::protocol("Graph hat die neue Aufgabenliste ohne Kennung bestaetigt."));
  return std::move(*liste);
}

Result<void> GraphBackend::collection_delete(Sammlung art, const CollectionId& folder) {
  if (art != Sammlung::aufgaben) return Backend::collection_delete(art, folder);
  const auto darin = TRY(aufgaben(folder));
  if (const size_t anzahl = darin.size() + darin.luecken.size(); anzahl > 0)
    return std::unexpected(Error::other(
        "Der Ordner ist nicht leer — es " + std::string(anzahl == 1 ? "liegt" : "liegen") + " noch " +
        std::to_string(anzahl) + (anzahl == 1 ? " Aufgabe" : " Aufgaben") + " darin. Raeume ihn erst leer."));
  return zugang_.loeschen(zugang_.wurzel() + "/todo/lists/" + segment(folder));
}

Result<CollectionId> GraphBackend::liste_von(const Task& task) {
  if (!task.collection.empty()) return task.collection;
  if (const auto extra = task.extensions.find(liste_extra);
      extra != task.extensions.end() && !extra->second.empty())
    return extra->second;
  auto listen = TRY(aufgabenlisten());
  std::erase_if(listen, [](const Sammelordner& jede) { return jede.id.empty(); });
  if (listen.empty()) return std::unexpected(Error::protocol("Dieses Postfach hat keine Aufgabenliste."));
  const auto standard = std::ranges::find(listen, true, &Sammelordner::standard);
  return standard == listen.end() ? listen.front().id : standard->id;
}

Result<TaskId> GraphBackend::task_create(const Task& task, const Neuanlage& anlage) {
  return TRY(anlegen(anlage, "Graph hat die neue Aufgabe ohne Kennung bestaetigt.",
                     markierte_aufgabe(markenfeld, anlage.marke),
                     [&]() -> Result<std::optional<Fundort>> {
                       Json json = aufgabe_nach_json(task, nullptr);
                       json.set("extensions", Json::list({zusatz(markenfeld, anlage.marke)}));
                       return aufgabe_anlegen(TRY(liste_von(task)), json);
                     }))
      .id;
}

Result<std::optional<Fundort>> GraphBackend::aufgabe_anlegen(const CollectionId& liste,
                                                             const Json& json) const {
  auto id = kennung(TRY(zugang_.schreiben("POST", aufgabenpfad(liste), json)));
  return id ? std::optional(Fundort{std::move(*id), liste}) : std::nullopt;
}

// Lists don't show the marks. So the newest tasks are asked for theirs, each once: another device may have
// renamed or moved the one that is looked for.
GraphBackend::Suche GraphBackend::markierte_aufgabe(const char* feld, const std::string& marke) {
  return [this, feld, marke, andere = std::set<TaskId>()]() mutable -> Result<std::optional<Fundort>> {
    constexpr size_t hoechstens = 100;
    std::vector<std::pair<std::string, Fundort>> alle;
    for (const Sammelordner& liste : TRY(aufgabenlisten())) {
      if (liste.id.empty()) continue;
      for (const Json& json : TRY(zugang_.alle_seiten(aufgabenpfad(liste.id) + "?$top=100")))
        if (const auto id = kennung(json); id && !andere.contains(*id))
          alle.push_back({json["createdDateTime"].text_or(), {*id, liste.id}});
    }
    std::ranges::sort(alle, std::greater(), &decltype(alle)::value_type::first);
    alle.resize(std::min(alle.size(), hoechstens));
    std::vector<std::string> pfade;
    for (const auto& [_, ort] : alle)
      pfade.push_back(aufgabenpfad(ort.folder, ort.id) + "/extensions/" + feld);
    auto antworten = TRY(zugang_.stapel(pfade));
    for (size_t i = 0; i < alle.size(); ++i) {
      const auto zusatz = pruefen(std::move(antworten[i]), pfade[i]);
      if (!zusatz && zusatz.error().kind() != ErrorKind::NotFound) return std::unexpected(zusatz.error());
      if (zusatz && (*zusatz)["marke"].text_or() == marke) return alle[i].second;
      andere.insert(alle[i].second.id);
    }
    return std::nullopt;
  };
}

Result<Task> GraphBackend::task_save(const Task& task, const Task& vorher, const Anlauf& anlauf) {
  const CollectionId liste = TRY(liste_von(task));
  const std::string pfad = aufgabenpfad(liste, task.id);
  const Json dort = TRY(zugang_.hole(pfad));
  const Task alt = TRY(aufgabe_aus_json(dort, konto_, liste));
  Task neu = zusammengefuehrt(vorher, task, alt);
  const Json json = aufgabe_nach_json(neu, &alt);
  if (!json.members().empty()) {
    TRY(anlauf.los(fassung_von(dort)));
    TRY(zugang_.schreiben("PATCH", pfad, json));
  }
  neu.source_message = task.source_message;
  neu.source_account = task.source_account;
  return neu;
}

Result<void> GraphBackend::task_delete(const Task& task, const Anlauf& anlauf) {
  return loeschen(aufgabenpfad(TRY(liste_von(task)), task.id), anlauf);
}

// All that a new task takes over from another one, also what this program does not know: text, importance,
// reminder and recurrence.
Result<Json> GraphBackend::aufgabenkopie(const std::string& pfad) const {
  const Json original = TRY(zugang_.hole(pfad));
  if (original["hasAttachments"].boolean().value_or(false))
    return std::unexpected(Error::unsupported(
        "Die Aufgabe „" + original["title"].text_or() +
        "“ hat Anhänge, die Microsoft 365 nicht in eine andere Liste mitnimmt. Sie bleibt, "
        "wo sie ist."));
  Json kopie = aufgabenrumpf(original);
  const auto marke = zugang_.hole(pfad + "/extensions/" + markenfeld);
  if (!marke && marke.error().kind() != ErrorKind::NotFound) return std::unexpected(marke.error());
  const auto gemacht_mit = marke ? kennung(*marke, "marke") : std::nullopt;
  kopie.set("extensions", gemacht_mit ? Json::list({zusatz(markenfeld, *gemacht_mit)}) : Json::list());
  return kopie;
}

// Steps and links, which no task brings along. An earlier attempt may have copied some of them.
Result<void> GraphBackend::aufgabenteile_kopieren(const std::string& von, const std::string& nach) const {
  for (const auto& [sammlung, felder] : aufgabenteile) {
    const auto hier = zugang_.alle_seiten(von + sammlung);
    // The original goes last: then an earlier attempt has copied all of it.
    if (!hier && hier.error().kind() == ErrorKind::NotFound) return {};
    if (!hier) return std::unexpected(hier.error());
    if (hier->empty()) continue;
    std::vector<Json> dort = TRY(zugang_.alle_seiten(nach + sammlung));
    for (const Json& json : *hier) {
      const auto da = std::ranges::find_if(
          dort, [&](const Json& teil) { return teil["displayName"] == json["displayName"]; });
      if (da != dort.end()) {
        // Somebody has ticked it since.
        if (json["isChecked"].boolean() == true && (*da)["isChecked"].boolean() == false)
          TRY(zugang_.schreiben("PATCH", nach + sammlung + "/" + segment((*da)["id"].text_or()),
                                Json::object({{"isChecked", true}})));
        dort.erase(da);
        continue;
      }
      Json teil = Json::object();
      for (const char* feld : felder)
        if (!json[feld].is_null()) teil.set(feld, json[feld]);
      TRY(zugang_.schreiben("POST", nach + sammlung, teil));
    }
  }
  return {};
}

// The service cannot move tasks either.
Result<Fundort> GraphBackend::task_move(const Task& task, const CollectionId& target,
                                        const Neuanlage& umzug) {
  if (target.empty()) return std::unexpected(Error::other("Ohne Zielordner laesst sich nichts verschieben."));
  const CollectionId liste = TRY(liste_von(task));
  if (liste == target) return Fundort{task.id, target};
  const std::string hier = aufgabenpfad(liste, task.id);
  const Fundort neu =
      TRY(anlegen(umzug, "Graph hat die neue Aufgabe ohne Kennung bestaetigt.",
                  markierte_aufgabe(umzugsfeld, umzug.marke), [&]() -> Result<std::optional<Fundort>> {
                    Json kopie = TRY(aufgabenkopie(hier));
                    Json zusaetze = kopie["extensions"];
                    zusaetze.push_back(zusatz(umzugsfeld, umzug.marke));
                    kopie.set("extensions", std::move(zusaetze));
                    return aufgabe_anlegen(target, kopie);
                  }));
  const std::string dort = aufgabenpfad(neu.folder, neu.id);
  const auto original = [&] { return zugang_.hole(hier); };
  if (umzug.wiederholt) TRY(kopie_nachziehen(original, dort, aufgabenrumpf));
  if (const auto kopiert = aufgabenteile_kopieren(hier, dort); !kopiert) {
    if (!umzug.wiederholt) (void)zugang_.loeschen(dort);  // half a copy is worse than none
    return std::unexpected(kopiert.error());
  }
  return umzug_beenden(hier, original, neu, dort);
}

}  // namespace tamrek_graph
