#include <algorithm>
#include <deque>
#include <set>

#include "base/unicode.h"
#include "core/zeit.h"
#include "graph/backend.h"
#include "graph/modell.h"

// Folders, changes and contents of mail.
namespace tamrek_graph {

namespace {

constexpr const char* anhangfelder = "id,name,contentType,size,isInline";
constexpr const char* antwortvermerk = "singleValueExtendedProperties($filter=id%20eq%20'Integer%200x1081')";
constexpr size_t mit_bildern = 5;  // as many ids at most: an opened message, or mail that has just come

// The service reports only changes of what the first request of a chain names.
constexpr const char* verfolgte_felder = "id,receivedDateTime,isRead,flag,categories,lastModifiedDateTime";
// Ends each stored state, so that those of other choices are recognised.
constexpr std::string_view fassung = "#2";

constexpr std::pair<const char*, FolderRole> bekannte_ordner[] = {
    {"inbox", FolderRole::inbox},        {"drafts", FolderRole::drafts},  {"sentitems", FolderRole::sent},
    {"deleteditems", FolderRole::trash}, {"junkemail", FolderRole::junk}, {"archive", FolderRole::archive}};

std::unexpected<Error> unerwartet(std::string text) {
  return std::unexpected(Error::protocol(std::move(text)));
}

}  // namespace

// The ids of the folders that most mailboxes have.
Result<std::map<FolderId, FolderRole>> GraphBackend::rollen(const std::stop_token& stop) const {
  std::vector<std::string> pfade;
  for (const auto& [name, rolle] : bekannte_ordner)
    pfade.push_back(zugang_.wurzel() + "/mailFolders/" + name + "?$select=id");
  std::map<FolderId, FolderRole> rollen;
  std::vector<Antwort> antworten = TRY(zugang_.stapel(pfade, stop));
  for (size_t i = 0; i < antworten.size(); ++i) {
    // Missing here, or in somebody else's mailbox not for us.
    if (const int status = antworten[i].status; status == 400 || status == 403 || status == 404) continue;
    const Json ordner = TRY(pruefen(std::move(antworten[i]), pfade[i]));
    rollen[ordner["id"].text_or()] = bekannte_ordner[i].second;
  }
  return rollen;
}

// Far more than a mailbox holds; only a faulty service reaches it.
constexpr size_t hoechstens_ordner = 100'000;

Result<std::vector<Folder>> GraphBackend::folders(std::stop_token stop) {
  const auto bekannte = TRY(rollen(stop));
  std::vector<Folder> alle;
  std::set<FolderId> gesehen;
  std::deque<std::optional<FolderId>> offen = {std::nullopt};  // none: the top
  while (!offen.empty()) {
    const std::optional<FolderId> eltern = std::move(offen.front());
    offen.pop_front();
    const std::string pfad =
        eltern ? "/mailFolders/" + segment(*eltern) + "/childFolders?$top=100" : "/mailFolders?$top=100";
    auto liste = zugang_.alle_seiten(zugang_.wurzel() + pfad, {}, stop);
    if (!liste) {
      const Error& error = liste.error();
      if (!eltern || stop.stop_requested() || error.kind() == ErrorKind::RateLimited ||
          error.kind() == ErrorKind::Auth || (error.unbeantwortet() && !erreichbar()))
        return std::unexpected(error);
      // One folder that fails must not hide all others.
      if (error.kind() != ErrorKind::NotFound)
        std::ranges::find(alle, *eltern, &Folder::id)->unterordner_unbekannt = true;
      continue;
    }
    for (const Json& json : *liste) {
      auto ordner = folder_aus_json(json, konto_);
      if (!ordner || !gesehen.insert(ordner->id).second) continue;
      if (eltern) ordner->parent = eltern;
      if (const auto rolle = bekannte.find(ordner->id); rolle != bekannte.end()) ordner->role = rolle->second;
      if (json["childFolderCount"].uint64() != 0) offen.push_back(ordner->id);
      alle.push_back(std::move(*ordner));
    }
    if (gesehen.size() > hoechstens_ordner)
      return unerwartet("Das Postfach hat mehr als 100.000 Ordner oder zyklische Ordnerverweise.");
  }
  return alle;
}

Result<ChangeBatch> GraphBackend::sync(const CollectionId& collection, const SyncRequest& request) {
  SyncRequest anfrage = request;
  if (anfrage.state && anfrage.state->ends_with(fassung))
    anfrage.state->resize(anfrage.state->size() - fassung.size());
  else
    anfrage.state.reset();
  auto aenderungen = seite(collection, anfrage);
  // The service forgets old tokens. Listing everything again is slow but loses nothing.
  if (!aenderungen && aenderungen.error().status() == 410 && anfrage.state)
    return seite(collection, {.since = request.since, .state = std::nullopt});
  return aenderungen;
}

Result<ChangeBatch> GraphBackend::seite(const CollectionId& collection, const SyncRequest& request) const {
  // Without the wish the service answers ten at a time, and a large folder takes thousands of round trips.
  constexpr std::string_view grosse_seiten = "odata.maxpagesize=100";
  const Json antwort =
      TRY(zugang_.hole(request.state.value_or(zugang_.wurzel() + "/mailFolders/" + segment(collection) +
                                              "/messages/delta?$select=" + verfolgte_felder),
                       grosse_seiten));

  ChangeBatch ergebnis;
  ergebnis.reset = !request.state;
  const Json& werte = antwort["value"];
  const size_t anzahl = werte.is_list() ? werte.size() : 0;
  ergebnis.changes.reserve(anzahl);
  for (size_t i = 0; i < anzahl; ++i) {
    const Json& json = werte.at(i);
    const std::string* id = json["id"].text();
    if (!id) continue;
    const bool weg = json.find("@removed");
    const auto eingang = zeit::zeit_aus_iso(json["receivedDateTime"].text_or());
    if (!weg && request.since && eingang && *eingang < *request.since) continue;
    ergebnis.changes.push_back(
        {.art = weg ? Change::Art::remove : Change::Art::upsert, .id = *id, .item = {}});
  }

  // One that left and came back is reported as both, and is there.
  std::set<ItemId> da;
  for (const Change& eine : ergebnis.changes)
    if (eine.art == Change::Art::upsert) da.insert(eine.id);
  std::erase_if(ergebnis.changes,
                [&](const Change& eine) { return eine.art == Change::Art::remove && da.contains(eine.id); });

  const std::string* weiter = antwort["@odata.nextLink"].text();
  const std::string* zustand = weiter ? weiter : antwort["@odata.deltaLink"].text();
  if (!zustand) return unerwartet("Delta-Antwort ohne nextLink und ohne deltaLink");
  ergebnis.state = *zustand + std::string(fassung);
  ergebnis.more = weiter != nullptr;
  return ergebnis;
}

Result<std::vector<Item>> GraphBackend::fetch(const std::vector<ItemId>& ids) {
  const auto pfad = [&](const ItemId& id) {
    return zugang_.wurzel() + "/messages/" + segment(id) + "?$select=" + mailfelder +
           "&$expand=attachments($select=" + anhangfelder + ")," + antwortvermerk;
  };
  std::vector<std::string> pfade;
  for (const ItemId& id : ids) pfade.push_back(pfad(id));
  std::vector<Antwort> antworten = TRY(zugang_.stapel(pfade));

  std::vector<Json> nachrichten;
  for (size_t i = 0; i < ids.size(); ++i) {
    auto geprueft = pruefen(std::move(antworten[i]), "Nachricht nachladen");
    if (!geprueft && geprueft.error().kind() == ErrorKind::NotFound) continue;
    Json json = TRY(std::move(geprueft));
    if (json["id"].text_or() != ids[i] || !vollstaendige_mail(json)) {
      // Batches sometimes leave members out; a request of its own then has to give everything.
      auto einzeln = einzeln_nachladen(ids[i], pfad(ids[i]));
      if (!einzeln && einzeln.error().kind() == ErrorKind::NotFound) continue;
      json = TRY(std::move(einzeln));
    }
    nachrichten.push_back(std::move(json));
  }
  TRY(termine_ergaenzen(nachrichten));

  std::vector<Item> geladen;
  for (const Json& json : nachrichten) {
    auto mail = message_aus_json(json, konto_);
    if (!mail) return unerwartet("Unvollständige Graph-Nachricht");
    TRY(anhaenge_lesen(json["attachments"], ids.size() <= mit_bildern, *mail));
    geladen.push_back(std::move(*mail));
  }
  return geladen;
}

// Only mail has a key here, so nobody asks for anything else.
Result<std::vector<ItemId>> GraphBackend::vorhandene(const std::vector<ItemId>& ids) {
  std::vector<std::string> pfade;
  for (const ItemId& id : ids) pfade.push_back(zugang_.wurzel() + "/messages/" + segment(id) + "?$select=id");
  std::vector<Antwort> antworten = TRY(zugang_.stapel(pfade));
  std::vector<ItemId> da;
  for (size_t i = 0; i < ids.size(); ++i)
    if (const auto mail = pruefen(std::move(antworten[i]), "Nachricht suchen"))
      da.push_back(ids[i]);
    else if (mail.error().kind() != ErrorKind::NotFound)
      return std::unexpected(mail.error());
  return da;
}

// The service looks for mail alone, and in the whole mailbox at once.
Result<std::vector<tamrek_core::Fundort>> GraphBackend::wiederfinden(
    const tamrek_core::Wiederkennung& internet_id, const std::vector<CollectionId>& ordner) {
  std::vector<tamrek_core::Fundort> funde;
  for (const Json& mail : TRY(zugang_.alle_seiten(
           zugang_.wurzel() +
           "/messages?$select=id,parentFolderId,internetMessageId&$filter=" + mit_internet_id(internet_id))))
    if (mail["internetMessageId"].text_or() == internet_id &&
        std::ranges::count(ordner, mail["parentFolderId"].text_or()) > 0)
      funde.push_back({mail["id"].text_or(), mail["parentFolderId"].text_or()});
  return funde;
}

Result<Json> GraphBackend::einzeln_nachladen(const ItemId& id, const std::string& pfad) const {
  Json json = TRY(zugang_.hole(pfad, {}, "Nachricht einzeln nachladen"));
  const auto heute = kennung(json);
  if (!heute) return unerwartet("Graph-Einzelantwort mit fehlender oder fremder Nachrichtenkennung");
  // A window may know it from Exchange, which calls everything something else.
  if (heute != id) return std::unexpected(Error::not_found(id));
  if (vollstaendige_mail(json)) return json;
  std::vector<std::string> fehlend;
  for (const char* feld : {"receivedDateTime", "subject", "body", "isRead"})
    if (json[feld].is_null()) fehlend.push_back(feld);
  return unerwartet("Graph-Nachricht unvollständig; fehlende Felder: " + base::join(fehlend, ", ") +
                    ". Eingangszeit oder Lesestatus gegebenenfalls ungültig.");
}

// The appointment of an invitation comes only when asked for.
Result<void> GraphBackend::termine_ergaenzen(std::vector<Json>& nachrichten) const {
  std::vector<Json*> einladungen;
  std::vector<std::string> pfade;
  for (Json& json : nachrichten) {
    if (!ist_ereignis_nachricht(json)) continue;
    einladungen.push_back(&json);
    pfade.push_back(ereignispfad(json["id"].text_or()));
  }
  std::vector<Antwort> antworten = TRY(zugang_.stapel(pfade));
  for (size_t i = 0; i < antworten.size(); ++i) {
    if (antworten[i].status == 404) continue;
    const Json ganz = TRY(pruefen(std::move(antworten[i]), "Einladung nachladen"));
    for (const char* feld :
         {"event", "meetingMessageType", "meetingRequestType", "startDateTime", "endDateTime"})
      einladungen[i]->set(feld, ganz[feld]);
  }
  return {};
}

}  // namespace tamrek_graph
