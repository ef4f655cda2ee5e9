#include <algorithm>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/briefweg.h"
#include "core/mimekopf.h"
#include "core/zerlegen.h"
#include "graph/backend.h"

// Drafts and outgoing mail, which are known again by their Message-ID.
namespace tamrek_graph {

using base::Json;

namespace {

constexpr size_t groesste_anfrage = 3'900'000;  // the service takes less than 4 MB, in base64
// A file in a request of its own may have up to 3 MB; an upload in ranges needs at least as many.
constexpr size_t groesste_einzeldatei = (3 << 20) - 1000;

size_t in_base64(size_t bytes) {
  return (bytes + 2) / 3 * 4;
}

bool in_teilen(const std::string& mime) {
  return in_base64(mime.size()) > groesste_anfrage;
}

Json angaben(const Datei& datei) {
  Json json =
      Json::object({{"name", datei.name.empty() ? "Anhang" : datei.name}, {"contentType", datei.art}});
  if (!datei.kennung.empty()) json.set("contentId", datei.kennung).set("isInline", true);
  return json;
}

}  // namespace

class GraphBackend::Post final : public Briefweg {
public:
  Post(GraphBackend& backend, const std::string& client_token, const std::string& raw_mime)
      : Briefweg(backend.zweifel_, client_token), backend_(backend), mime_(raw_mime) {}

private:
  Result<std::optional<Brief>> suchen(bool ueberall) override {
    const std::string gesucht(message_id(mime_));
    if (gesucht.empty()) return std::nullopt;
    const auto antwort = backend_.zugang_.hole(
        nachrichten() + "?$select=id,internetMessageId,isDraft&$top=10&$filter=" + mit_internet_id(gesucht));
    // Where the service refuses to search, a letter that was never tried before goes up all the same.
    if (!antwort && !ueberall && !antwort.error().retry() && antwort.error().kind() == ErrorKind::Server)
      return std::nullopt;
    if (!antwort) return std::unexpected(antwort.error());
    std::optional<Brief> entwurf;
    const Json& werte = (*antwort)["value"];
    for (size_t i = 0; werte.is_list() && i < werte.size(); ++i) {
      const Json& mail = werte.at(i);
      const auto id = kennung(mail);
      if (!id || mail["internetMessageId"].text_or() != gesucht) continue;
      if (!mail["isDraft"].boolean().value_or(false)) return Brief{.id = *id, .gesendet = true};
      entwurf = Brief{.id = *id};
    }
    return entwurf;
  }

  Result<Brief> anlegen() override {
    const Json neu = TRY(backend_.zugang_.mime(
        nachrichten(), in_teilen(mime_) ? std::string_view(zerlegen(mime_).nachricht) : mime_));
    return Brief{kennung(neu).value_or(""), neu["changeKey"].text_or()};
  }

  // What is too large for one request goes up without its files, and they follow.
  Result<void> ergaenzen(Brief& entwurf) override {
    if (!in_teilen(mime_)) return {};
    const std::string pfad = nachrichten() + "/" + segment(entwurf.id);
    TRY(backend_.dateien_anhaengen(pfad, zerlegen(mime_).dateien));
    if (!entwurf.fassung.empty())
      entwurf.fassung = TRY(backend_.zugang_.hole(pfad + "?$select=changeKey"))["changeKey"].text_or();
    return {};
  }

  Result<ItemId> abschicken(const Brief& entwurf) override {
    TRY(backend_.zugang_.schreiben("POST", nachrichten() + "/" + segment(entwurf.id) + "/send"));
    return entwurf.id;  // the letter is called what the draft was
  }

  Result<void> entfernen(const Brief& entwurf) override { return backend_.entwurf_entfernen(entwurf.id); }

  std::string nachrichten() const { return backend_.zugang_.wurzel() + "/messages"; }

  GraphBackend& backend_;
  const std::string& mime_;
};

Result<Brief> GraphBackend::ablegen(const std::string& client_token, const std::string& raw_mime) {
  return Post(*this, client_token, raw_mime).ablegen();
}

Result<Brief> GraphBackend::senden(const tamrek_core::Send& job) {
  Post post(*this, job.client_token, job.raw_mime);
  const Brief entwurf = job.entwurf.empty() ? TRY(post.ablegen()) : Brief{job.entwurf, job.fassung};
  return entwurf.gesendet ? entwurf : post.senden(entwurf);
}

Result<Brief> GraphBackend::verbleib(const tamrek_core::TakeBack& job) {
  return Post(*this, job.client_token, job.raw_mime).verbleib();
}

// An ordinary deletion would show it among the deleted elements. Once it was sent, this is the letter's id,
// and it lies elsewhere.
Result<void> GraphBackend::entwurf_entfernen(const ItemId& id) const {
  TRY(zugang_.schreiben(
      "POST", zugang_.wurzel() + "/mailFolders/drafts/messages/" + segment(id) + "/permanentDelete"));
  return {};
}

// Those that an earlier attempt has brought up are there already.
Result<void> GraphBackend::dateien_anhaengen(const std::string& entwurf,
                                             const std::vector<Datei>& dateien) const {
  if (dateien.empty()) return {};
  const std::string liste = entwurf + "/attachments";
  std::vector<std::string> schon_da;
  for (const Json& json : TRY(zugang_.alle_seiten(liste + "?$select=id,name&$top=100")))
    schon_da.push_back(json["name"].text_or());
  for (const Datei& datei : dateien) {
    Json json = angaben(datei);
    if (const auto da = std::ranges::find(schon_da, json["name"].text_or()); da != schon_da.end()) {
      schon_da.erase(da);
      continue;
    }
    const auto bytes = base::base64_decode_lenient(datei.base64);
    if (!bytes) return std::unexpected(Error::other("Der Anhang „" + datei.name + "“ ist beschädigt."));
    if (bytes->size() <= groesste_einzeldatei) {
      json.set("@odata.type", "#microsoft.graph.fileAttachment");
      json.set("contentBytes", base::base64_encode(*bytes));
      TRY(zugang_.schreiben("POST", liste, json));
      continue;
    }
    json.set("attachmentType", "file").set("size", bytes->size());
    const auto adresse = kennung(TRY(zugang_.schreiben("POST", liste + "/createUploadSession",
                                                       Json::object({{"AttachmentItem", std::move(json)}}))),
                                 "uploadUrl");
    if (!adresse) return std::unexpected(Error::protocol("Graph nimmt den Anhang ohne Adresse entgegen."));
    TRY(zugang_.hochladen(*adresse, *bytes));
  }
  return {};
}

}  // namespace tamrek_graph
