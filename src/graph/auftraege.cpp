#include "base/unicode.h"
#include "core/briefweg.h"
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

}  // namespace

Result<std::vector<MutationResult>> GraphBackend::apply(const std::vector<Mutation>& mutations,
                                                        const Anlauf& anlauf) {
  std::vector<MutationResult> ergebnisse;
  ergebnisse.reserve(mutations.size());
  for (const Mutation& mutation : mutations) {
    auto getan = ausfuehren(mutation, anlauf);
    ergebnisse.push_back(getan ? MutationResult{.ok = true,
                                                .new_id = std::move(getan->id),
                                                .fassung = std::move(getan->fassung),
                                                .text = {}}
                               : MutationResult::from(getan.error()));
  }
  return ergebnisse;
}

Result<GraphBackend::Getan> GraphBackend::ausfuehren(const Mutation& mutation, const Anlauf& anlauf) {
  struct {
    GraphBackend& backend;
    const Anlauf& anlauf;

    std::string pfad(const ItemId& id) const { return backend.zugang_.wurzel() + "/messages/" + segment(id); }
    Result<Json> setzen(const ItemId& id, const char* feld, Json wert) const {
      return backend.zugang_.schreiben("PATCH", pfad(id), Json::object({{feld, std::move(wert)}}));
    }
    Result<Getan> aendern(const ItemId& id, const char* feld, Json wert) const {
      TRY(setzen(id, feld, std::move(wert)));
      return Getan{};
    }
    Result<Json> lesen(const ItemId& id, const std::string& feld) const {
      return backend.zugang_.hole(pfad(id) + "?$select=" + feld);
    }
    Result<void> losgehen(const ItemId& id) const {
      return anlauf.wird_vermerkt() ? anlauf.los(fassung_von(TRY(lesen(id, "id")))) : Result<void>();
    }

    // The service would send a receipt to whoever asked for one, a stranger included. Answers the mail.
    Result<Json> ohne_lesebestaetigung(const ItemId& id) const {
      constexpr const char* gewuenscht = "isReadReceiptRequested";
      Json mail = TRY(lesen(id, gewuenscht));
      if (!mail[gewuenscht].boolean().value_or(false)) return mail;
      auto geaendert = setzen(id, gewuenscht, false);
      // A mail that can't be changed so is still to be marked.
      return geaendert || geaendert.error().retry() ? std::move(geaendert) : std::move(mail);
    }

    Result<Getan> operator()(const MarkRead& m) const {
      TRY(m.read ? anlauf.los(fassung_von(TRY(ohne_lesebestaetigung(m.id)))) : losgehen(m.id));
      return aendern(m.id, "isRead", m.read);
    }
    Result<Getan> operator()(const Flag& m) const {
      TRY(losgehen(m.id));
      return aendern(m.id, "flag", Json::object({{"flagStatus", m.flagged ? "flagged" : "notFlagged"}}));
    }
    Result<Getan> operator()(const MarkAnswered& m) const {
      return aendern(m.id, eigenschaften,
                     Json::list({eigenschaft("Integer 0x1081", antwortwert(m.antwort))}));
    }
    Result<Getan> operator()(const SetCategories& m) const {
      std::vector<std::string> dort;
      const Json mail = TRY(lesen(m.id, "categories"));
      const Json& namen = mail["categories"];
      for (size_t i = 0; namen.is_list() && i < namen.size(); ++i) dort.push_back(namen.at(i).text_or());
      const auto danach = m.auf(dort);
      if (danach == dort) return Getan{};
      TRY(anlauf.los(fassung_von(mail)));
      return aendern(m.id, "categories", danach);
    }
    Result<Getan> operator()(const Move& m) const {
      TRY(losgehen(m.id));
      const Json antwort = TRY(
          backend.zugang_.schreiben("POST", pfad(m.id) + "/move", Json::object({{"destinationId", m.to}})));
      return Getan{kennung(antwort)};
    }
    // What another device has deleted meanwhile keeps its id, and an ordinary deletion would take it out of
    // the deleted elements for good.
    Result<Getan> operator()(const Delete& m) const {
      TRY((*this)(Move{m.id, "deleteditems"}));
      return Getan{};
    }
    Result<Getan> operator()(const DropDraft& m) const {
      TRY(backend.entwurf_entfernen(m.id));
      return Getan{};
    }
    static Getan als_entwurf(Brief entwurf) {
      if (entwurf.gesendet) return Getan{};  // nothing may take its place any more
      return Getan{std::move(entwurf.id), std::move(entwurf.fassung)};
    }
    Result<Getan> operator()(const SaveDraft& m) const {
      return als_entwurf(TRY(backend.ablegen(m.client_token, m.raw_mime)));
    }
    Result<Getan> operator()(const TakeBack& m) const { return als_entwurf(TRY(backend.verbleib(m))); }
    Result<Getan> operator()(const Send& m) const { return Getan{TRY(backend.senden(m)).id}; }
  } ausfuehrung{*this, anlauf};
  return std::visit(ausfuehrung, mutation);
}

Result<FolderId> GraphBackend::folder_parent(const FolderId& folder) {
  const Json ordner =
      TRY(zugang_.hole(zugang_.wurzel() + "/mailFolders/" + segment(folder) + "?$select=parentFolderId"));
  return ordner["parentFolderId"].text_or();
}

// It may take half an hour. What is thrown away meanwhile isn't among what the user wanted to be gone for
// good.
Result<void> GraphBackend::folder_empty(const FolderId& folder) {
  const std::string ordner = zugang_.wurzel() + "/mailFolders/", hier = ordner + segment(folder);
  const auto unterordner = TRY(zugang_.alle_seiten(hier + "/childFolders?$select=id&$top=100"));
  const auto nachrichten = TRY(zugang_.alle_seiten(hier + "/messages?$select=id&$top=1000"));
  for (const Json& jeder : unterordner)
    if (const std::string* id = jeder["id"].text()) TRY(zugang_.loeschen(ordner + segment(*id)));
  for (const Json& jede : nachrichten)
    if (const std::string* id = jede["id"].text())
      TRY(zugang_.loeschen(hier + "/messages/" + segment(*id)));  // unless somebody has taken it out
  return {};
}

Result<Folder> GraphBackend::folder_create(const std::string& name, const std::optional<FolderId>& parent,
                                           const Neuanlage& anlage) {
  if (base::blank(name)) return std::unexpected(Error::other("Ein Ordner braucht einen Namen."));
  const std::string pfad =
      zugang_.wurzel() + "/mailFolders" + (parent ? "/" + segment(*parent) + "/childFolders" : std::string());
  auto ordner = TRY(zweifel_.einmal(
      anlage, [&] { return ordner_wie(name, parent); },
      [&]() -> Result<std::optional<Folder>> {
        return folder_aus_json(
            TRY(zugang_.schreiben("POST", pfad, Json::object({{"displayName", base::trim(name)}}))), konto_);
      }));
  if (!ordner)
    return std::unexpected(
        Error::protocol("Ordner anlegen: Graph hat geantwortet, aber ohne Kennung fuer den neuen Ordner."));
  return std::move(*ordner);
}

}  // namespace tamrek_graph
