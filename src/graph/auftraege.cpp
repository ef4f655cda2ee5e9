#include "base/bytes.h"
#include "base/unicode.h"
#include "graph/backend.h"
#include "graph/modell.h"

// Changes to mail, and what else is done with folders and attachments.
namespace tamrek_graph {

namespace {

// What mail programs note about the last answer; read back in modell_mail.cpp.
const char* antwortwert(tamrek_core::Antwort antwort) {
  switch (antwort) {
    case tamrek_core::Antwort::geantwortet:
      return "102";
    case tamrek_core::Antwort::allen_geantwortet:
      return "103";
    case tamrek_core::Antwort::weitergeleitet:
      return "104";
    case tamrek_core::Antwort::keine:
      break;
  }
  return "0";
}

std::optional<std::string> message_id(std::string_view raw_mime) {
  constexpr std::string_view name = "message-id:";
  for (std::string_view zeile : base::split(raw_mime.substr(0, raw_mime.find("\r\n\r\n")), '\n'))
    if (base::equal_ignoring_ascii_case(zeile.substr(0, name.size()), name))
      return std::string(base::trim(zeile.substr(name.size())));
  return std::nullopt;
}

}  // namespace

Result<std::vector<MutationResult>> GraphBackend::apply(const std::vector<Mutation>& mutations) {
  std::vector<MutationResult> ergebnisse;
  ergebnisse.reserve(mutations.size());
  for (const Mutation& mutation : mutations) {
    auto neue_id = ausfuehren(mutation);
    ergebnisse.push_back(neue_id ? MutationResult{.ok = true, .new_id = std::move(*neue_id), .text = {}}
                                 : MutationResult::from(neue_id.error()));
  }
  return ergebnisse;
}

Result<std::optional<ItemId>> GraphBackend::ausfuehren(const Mutation& mutation) {
  struct {
    GraphBackend& backend;

    std::string pfad(const ItemId& id) const { return backend.zugang_.wurzel() + "/messages/" + segment(id); }
    Result<std::optional<ItemId>> aendern(const ItemId& id, const char* feld, Json wert) const {
      TRY(backend.zugang_.schreiben("PATCH", pfad(id), Json::object({{feld, std::move(wert)}})));
      return std::nullopt;
    }

    Result<std::optional<ItemId>> operator()(const MarkRead& m) const {
      return aendern(m.id, "isRead", m.read);
    }
    Result<std::optional<ItemId>> operator()(const Flag& m) const {
      return aendern(m.id, "flag", Json::object({{"flagStatus", m.flagged ? "flagged" : "notFlagged"}}));
    }
    Result<std::optional<ItemId>> operator()(const MarkAnswered& m) const {
      return aendern(
          m.id, "singleValueExtendedProperties",
          Json::list({Json::object({{"id", "Integer 0x1081"}, {"value", antwortwert(m.antwort)}})}));
    }
    Result<std::optional<ItemId>> operator()(const SetCategories& m) const {
      return aendern(m.id, "categories", m.kategorien);
    }
    Result<std::optional<ItemId>> operator()(const Move& m) const {
      const Json antwort = TRY(
          backend.zugang_.schreiben("POST", pfad(m.id) + "/move", Json::object({{"destinationId", m.to}})));
      return kennung(antwort);
    }
    Result<std::optional<ItemId>> operator()(const Delete& m) const {
      TRY(backend.zugang_.schreiben("DELETE", pfad(m.id)));
      return std::nullopt;
    }
    Result<std::optional<ItemId>> operator()(const SaveDraft& m) const {
      return backend.einmal_hochladen(m.client_token, m.raw_mime, "/messages");
    }
    Result<std::optional<ItemId>> operator()(const Send& m) const {
      return backend.einmal_hochladen(m.client_token, m.raw_mime, "/sendMail");
    }
  } ausfuehrung{*this};
  return std::visit(ausfuehrung, mutation);
}

// The draft or mail with the Message-ID of this text, when it is in the mailbox already.
Result<std::optional<ItemId>> GraphBackend::vorhanden(const std::string& raw_mime) const {
  const auto id = message_id(raw_mime);
  if (!id) return std::nullopt;
  const Json antwort = TRY(zugang_.hole(
      zugang_.wurzel() + "/messages?$select=id,internetMessageId&$top=1&$filter=internetMessageId%20eq%20'" +
      base::url_encode(base::replace_all(*id, "'", "''")) + "'"));
  const Json& werte = antwort["value"];
  if (!werte.is_list() || werte.size() == 0 || werte.at(0)["internetMessageId"].text_or() != *id)
    return std::nullopt;
  return kennung(werte.at(0));
}

// The outbox repeats a job until it was done, also after a restart, and an answer can be lost after the
// service has acted. Neither may a mail go out twice, nor may one count as sent that is not.
Result<std::optional<ItemId>> GraphBackend::einmal_hochladen(const std::string& client_token,
                                                             const std::string& raw_mime,
                                                             const std::string& pfad) {
  const std::lock_guard lock(hochladen_);
  if (hochgeladen_.contains(client_token)) return std::nullopt;

  const auto schon_da = vorhanden(raw_mime);
  if (schon_da && *schon_da) {
    hochgeladen_.insert(client_token);
    return *schon_da;
  }
  // Only where the service refuses to search at all does the mail go up unseen.
  if (!schon_da && (schon_da.error().retry() || schon_da.error().kind() != ErrorKind::Server))
    return std::unexpected(schon_da.error());

  const auto antwort = zugang_.mime(zugang_.wurzel() + pfad, raw_mime);
  if (!antwort) return std::unexpected(antwort.error());
  hochgeladen_.insert(client_token);
  return kennung(*antwort);
}

// One page of `liste` is read and each of its elements deleted below `ziel`.
Result<void> GraphBackend::loeschen_was_darin_ist(const std::string& liste, const std::string& ziel,
                                                  bool& leer) const {
  const Json antwort = TRY(zugang_.hole(liste));
  const Json& werte = antwort["value"];
  // The caller clears its own copy afterwards, so "nothing left" must be certain.
  if (!werte.is_list()) return std::unexpected(Error::protocol(liste + ": Antwort ohne value"));
  leer = true;
  for (size_t i = 0; i < werte.size(); ++i) {
    const std::string* id = werte.at(i)["id"].text();
    if (!id) continue;
    leer = false;
    const auto geloescht = zugang_.schreiben("DELETE", ziel + segment(*id));
    if (!geloescht && geloescht.error().kind() != ErrorKind::NotFound)
      return std::unexpected(geloescht.error());
  }
  return {};
}

Result<void> GraphBackend::folder_empty(const FolderId& folder) {
  constexpr int durchgaenge = 500;
  const std::string ordner = zugang_.wurzel() + "/mailFolders/";
  const std::string hier = ordner + segment(folder);
  bool leer = false;
  for (int i = 0; i < durchgaenge && !leer; ++i)
    TRY(loeschen_was_darin_ist(hier + "/childFolders?$select=id&$top=50", ordner, leer));
  leer = false;
  for (int i = 0; i < durchgaenge && !leer; ++i)
    TRY(loeschen_was_darin_ist(hier + "/messages?$select=id&$top=50", zugang_.wurzel() + "/messages/", leer));
  if (!leer)
    return std::unexpected(
        Error::protocol("Der Ordner liess sich nach vielen Durchgängen nicht leeren — es kamen immer wieder "
                        "Nachrichten nach."));
  return {};
}

Result<Folder> GraphBackend::folder_create(const std::string& name, const std::optional<FolderId>& parent) {
  if (base::blank(name)) return std::unexpected(Error::other("Ein Ordner braucht einen Namen."));
  const std::string pfad =
      zugang_.wurzel() + "/mailFolders" + (parent ? "/" + *parent + "/childFolders" : std::string());
  const Json antwort =
      TRY(zugang_.schreiben("POST", pfad, Json::object({{"displayName", base::trim(name)}})));
  auto ordner = folder_aus_json(antwort, konto_);
  if (!ordner)
    return std::unexpected(
        Error::protocol("Ordner anlegen: Graph hat geantwortet, aber ohne Kennung fuer den neuen Ordner."));
  return std::move(*ordner);
}

Result<AnhangInhalt> GraphBackend::attachment(const ItemId& message, const std::string& attachment) {
  const Json json = TRY(zugang_.hole(zugang_.wurzel() + "/messages/" + segment(message) + "/attachments/" +
                                     segment(attachment)));
  if (json["@odata.type"].text_or() != "#microsoft.graph.fileAttachment")
    return std::unexpected(Error::unsupported("Dieser Anhang ist keine herunterladbare Datei."));
  const std::string* inhalt = json["contentBytes"].text();
  if (!inhalt)
    return std::unexpected(Error::protocol("Graph hat den Dateiinhalt des Anhangs nicht geliefert."));
  auto bytes = base::base64_decode(*inhalt);
  if (!bytes) return std::unexpected(Error::protocol("Graph hat einen beschädigten Dateiinhalt geliefert."));
  return AnhangInhalt{kennung(json, "contentType").value_or("application/octet-stream"), std::move(*bytes)};
}

}  // namespace tamrek_graph
