#include <algorithm>
#include <deque>
#include <set>
#include <unordered_map>

#include "base/bytes.h"
#include "base/unicode.h"
#include "core/bilder.h"
#include "core/zeit.h"
#include "graph/backend.h"
#include "graph/modell.h"

// Folders, changes and contents of mail.
namespace tamrek_graph {

namespace {

constexpr const char* alle_felder =
    "id,conversationId,subject,receivedDateTime,isRead,hasAttachments,parentFolderId,flag,from,toRecipients,"
    "ccRecipients,body,bodyPreview,categories";
constexpr const char* knappe_felder = "id,receivedDateTime";
constexpr size_t stapelgroesse = 20;  // what the service takes at once
constexpr size_t mit_bildern = 5;     // as many ids at most: an opened message, or mail that has just come
constexpr uint64_t groesstes_bild = 10 << 20;

std::unexpected<Error> unerwartet(std::string text) {
  return std::unexpected(Error::protocol(std::move(text)));
}

// Files only; pictures of the text and attached items are left out.
std::vector<Attachment> anhaenge_aus_json(const std::vector<Json>& liste) {
  std::vector<Attachment> anhaenge;
  for (const Json& json : liste) {
    const std::string* id = json["id"].text();
    if (!id || json["isInline"].boolean().value_or(false) ||
        json["@odata.type"].text_or() != "#microsoft.graph.fileAttachment")
      continue;
    anhaenge.push_back({.id = *id,
                        .filename = json["name"].text_or("Anhang"),
                        .mime_type = json["contentType"].text_or("application/octet-stream"),
                        .size = json["size"].uint64().value_or(0)});
  }
  return anhaenge;
}

}  // namespace

Result<std::vector<Folder>> GraphBackend::folders(std::stop_token stop) {
  std::vector<Folder> alle;
  std::set<FolderId> gesehen;
  std::deque<std::optional<FolderId>> offen = {std::nullopt};  // none: the top
  while (!offen.empty()) {
    const std::optional<FolderId> eltern = std::move(offen.front());
    offen.pop_front();
    const std::string pfad =
        eltern ? "/mailFolders/" + segment(*eltern) + "/childFolders?$top=100" : "/mailFolders?$top=100";
    for (const Json& json : TRY(zugang_.alle_seiten(zugang_.wurzel() + pfad, {}, stop))) {
      auto ordner = folder_aus_json(json, konto_);
      if (!ordner || !gesehen.insert(ordner->id).second) continue;
      if (eltern) ordner->parent = eltern;
      offen.push_back(ordner->id);
      alle.push_back(std::move(*ordner));
    }
    if (gesehen.size() > 2000)
      return unerwartet("Das Postfach hat mehr als 2.000 Ordner oder zyklische Ordnerverweise.");
  }
  return alle;
}

Result<ChangeBatch> GraphBackend::sync(const CollectionId& collection, const SyncRequest& request) {
  auto aenderungen = seite(collection, request);
  // The service forgets old tokens. Listing everything again is slow but loses nothing.
  if (!aenderungen && aenderungen.error().status() == 410 && request.state)
    return seite(collection, {.since = request.since, .state = std::nullopt});
  return aenderungen;
}

Result<ChangeBatch> GraphBackend::seite(const CollectionId& collection, const SyncRequest& request) const {
  // Without the wish the service answers ten at a time, and a large folder takes thousands of round trips.
  static const base::http::Headers grosse_seiten = {{"Prefer", "odata.maxpagesize=100"}};
  const Json antwort = TRY(zugang_.hole(
      request.state.value_or(zugang_.wurzel() + "/mailFolders/" + segment(collection) +
                             "/messages/delta?$select=" + (request.since ? knappe_felder : alle_felder)),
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
    if (json.find("@removed")) {
      ergebnis.changes.push_back({.art = Change::Art::remove, .id = *id, .item = {}});
      continue;
    }
    Change aenderung{.art = Change::Art::upsert, .id = *id, .item = {}};
    if (request.since) {
      const auto eingang = zeit::zeit_aus_iso(json["receivedDateTime"].text_or());
      if (eingang && *eingang < *request.since) continue;
    } else if (vollstaendige_mail(json)) {
      if (auto mail = TRY(nachricht(json, false))) {
        if (mail->folder.empty()) mail->folder = collection;
        aenderung.item = std::move(*mail);
      }
    }
    ergebnis.changes.push_back(std::move(aenderung));
  }

  const std::string* weiter = antwort["@odata.nextLink"].text();
  const std::string* zustand = weiter ? weiter : antwort["@odata.deltaLink"].text();
  if (!zustand) return unerwartet("Delta-Antwort ohne nextLink und ohne deltaLink");
  ergebnis.state = *zustand;
  ergebnis.more = weiter != nullptr;
  return ergebnis;
}

// The whole message of a complete object; none when it has vanished meanwhile.
Result<std::optional<Message>> GraphBackend::nachricht(const Json& json, bool bilder) const {
  const auto ohne_verschwundene = [](const Error& error) -> Result<std::optional<Message>> {
    if (error.kind() == ErrorKind::NotFound) return std::nullopt;
    return std::unexpected(error);
  };
  std::optional<Message> mail;
  if (ist_ereignis_nachricht(json)) {  // its appointment comes only when asked for
    const auto mit_termin = ereignis_nachricht(json["id"].text_or());
    if (!mit_termin) return ohne_verschwundene(mit_termin.error());
    mail = message_aus_json(*mit_termin, konto_);
  } else {
    mail = message_aus_json(json, konto_);
  }
  const bool braucht_bilder = bilder && mail && mail->body_html && !bildverweise(*mail->body_html).empty();
  if (mail && (mail->has_attachments || braucht_bilder)) {
    const auto liste = zugang_.alle_seiten(zugang_.wurzel() + "/messages/" + segment(mail->id) +
                                           "/attachments?$select=id,name,contentType,size,isInline&$top=100");
    if (!liste) return ohne_verschwundene(liste.error());
    if (mail->has_attachments) mail->attachments = anhaenge_aus_json(*liste);
    if (braucht_bilder) bilder_laden(*liste, *mail);
  }
  return mail;
}

// Puts the pictures into the text. When one cannot be had the text stays as it is, and the next opening of
// the message tries again.
void GraphBackend::bilder_laden(const std::vector<Json>& anhaenge, Message& mail) const {
  std::unordered_map<std::string, std::string> adressen;
  for (const Json& json : anhaenge) {
    if (!json["isInline"].boolean().value_or(false) || json["size"].uint64().value_or(0) > groesstes_bild ||
        !ist_bildart(json["contentType"].text_or(), json["name"].text_or()))
      continue;
    const auto bild = zugang_.hole(zugang_.wurzel() + "/messages/" + segment(mail.id) + "/attachments/" +
                                   segment(json["id"].text_or()));
    if (!bild) return;
    const auto bytes = base::base64_decode((*bild)["contentBytes"].text_or());
    const std::string name = kennung(*bild, "contentId").value_or((*bild)["name"].text_or());
    if (auto adresse = bild_adresse(bytes.value_or("")))
      adressen.try_emplace(bild_schluessel(name), std::move(*adresse));
  }
  mail.body_html = bilder_einsetzen(*mail.body_html, adressen);
}

Result<std::vector<Item>> GraphBackend::fetch(const std::vector<ItemId>& ids) {
  std::vector<Item> geladen;
  for (size_t i = 0; i < ids.size(); i += stapelgroesse)
    TRY(stapel_nachladen({ids.begin() + i, ids.begin() + std::min(i + stapelgroesse, ids.size())},
                         ids.size() <= mit_bildern, geladen));
  return geladen;
}

Result<void> GraphBackend::stapel_nachladen(const std::vector<ItemId>& ids, bool bilder,
                                            std::vector<Item>& geladen) const {
  Json anfragen = Json::list();
  for (size_t i = 0; i < ids.size(); ++i)
    anfragen.push_back(Json::object(
        {{"id", std::to_string(i)},
         {"method", "GET"},
         {"url", zugang_.wurzel() + "/messages/" + segment(ids[i]) + "?$select=" + alle_felder}}));
  const Json antwort =
      TRY(zugang_.schreiben("POST", "/$batch", Json::object({{"requests", std::move(anfragen)}})));
  const Json& teile = antwort["responses"];
  if (!teile.is_list()) return unerwartet("Graph-Stapel ohne Teilantworten");

  std::vector<bool> beantwortet(ids.size());
  for (size_t i = 0; i < teile.size(); ++i) {
    const Json& teil = teile.at(i);
    const auto nummer = base::parse_u32(teil["id"].text_or());
    if (!nummer || *nummer >= ids.size()) return unerwartet("Graph-Stapel mit unbekannter Teilantwort");
    if (beantwortet[*nummer]) return unerwartet("Graph-Stapel mit doppelter Teilantwort");
    beantwortet[*nummer] = true;
    const auto status = teil["status"].uint64();
    if (!status || *status > UINT16_MAX) return unerwartet("Graph-Teilantwort ohne HTTP-Status");
    if (*status == 404) continue;

    const Json koerper =
        TRY(pruefen({.status = static_cast<int>(*status), .koerper = teil["body"]}, "Nachricht nachladen"));
    const ItemId& id = ids[*nummer];
    const bool brauchbar = koerper["id"].text_or() == id && vollstaendige_mail(koerper);
    if (auto mail = TRY(brauchbar ? nachricht(koerper, bilder) : einzeln_nachladen(id, bilder)))
      geladen.push_back(std::move(*mail));
  }
  if (std::ranges::find(beantwortet, false) != beantwortet.end())
    return unerwartet("Graph-Stapel hat nicht alle Teilanfragen beantwortet");
  return {};
}

// Batches sometimes leave members out; a request of its own then has to give everything.
Result<std::optional<Message>> GraphBackend::einzeln_nachladen(const ItemId& id, bool bilder) const {
  const auto json = zugang_.hole(zugang_.wurzel() + "/messages/" + segment(id) + "?$select=" + alle_felder);
  if (!json) {
    if (json.error().kind() == ErrorKind::NotFound) return std::nullopt;
    return std::unexpected(json.error());
  }
  if ((*json)["id"].text_or() != id)
    return unerwartet("Graph-Einzelantwort mit fehlender oder fremder Nachrichtenkennung");
  if (!vollstaendige_mail(*json)) {
    std::vector<std::string> fehlend;
    for (const char* feld : {"receivedDateTime", "subject", "body", "isRead"})
      if ((*json)[feld].is_null()) fehlend.push_back(feld);
    return unerwartet("Graph-Nachricht unvollständig; fehlende Felder: " + base::join(fehlend, ", ") +
                      ". Eingangszeit oder Lesestatus gegebenenfalls ungültig.");
  }
  return nachricht(*json, bilder);
}

}  // namespace tamrek_graph
