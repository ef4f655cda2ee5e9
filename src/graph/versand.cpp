#include <algorithm>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/mimekopf.h"
#include "core/zerlegen.h"
#include "graph/backend.h"

// Drafts and outgoing mail. The outbox repeats a job until it was done, also after a restart, and an answer
// can be lost after the service has acted. Neither may a mail go out twice, nor may one count as sent that is
// not. Its Message-ID tells whether it is in the mailbox already.
namespace tamrek_graph {

using base::Json;

namespace {

constexpr size_t groesste_anfrage = 3'900'000;  // the service takes less than 4 MB, in base64
// A file in a request of its own may have up to 3 MB; an upload in ranges needs at least as many.
constexpr size_t groesste_einzeldatei = (3 << 20) - 1000;

size_t in_base64(size_t bytes) {
  return (bytes + 2) / 3 * 4;
}

Json angaben(const Datei& datei) {
  Json json =
      Json::object({{"name", datei.name.empty() ? "Anhang" : datei.name}, {"contentType", datei.art}});
  if (!datei.kennung.empty()) json.set("contentId", datei.kennung).set("isInline", true);
  return json;
}

}  // namespace

template <class F>
auto GraphBackend::hochladen(const std::string& client_token, F&& tun) -> decltype(tun()) {
  const std::lock_guard lock(hochladen_);
  try {
    return tun();
  } catch (...) {  // it may have been done all the same
    zweifel_.offen(client_token);
    throw;
  }
}

// As a draft, also what is to be sent: a slow server may still get to an attempt that we gave up long ago,
// and a draft can be sent only once.
Result<GraphBackend::Getan> GraphBackend::ablegen(const std::string& client_token,
                                                  const std::string& raw_mime) {
  const auto suchen = [&]() -> Result<std::optional<Vorhandene>> {
    auto gefunden = zweifel_.suchen(client_token, [&] { return vorhanden(raw_mime); });
    // Only where the service refuses to search at all does the mail go up unseen.
    if (!gefunden && !gefunden.error().retry() && gefunden.error().kind() == ErrorKind::Server)
      return std::nullopt;
    return gefunden;
  };
  const std::string nachrichten = zugang_.wurzel() + "/messages";
  // The answer may break off before it tells the id, and nobody could send or replace that draft.
  const auto anlegen = [&](std::string_view nachricht) -> Result<Getan> {
    const Json neu = TRY(zweifel_.merken(client_token, zugang_.mime(nachrichten, nachricht)));
    if (auto id = kennung(neu)) return Getan{std::move(id), neu["changeKey"].text_or()};
    zweifel_.offen(client_token);
    const auto fund = TRY(suchen());
    if (!fund) return std::unexpected(Error::protocol("Graph hat den neuen Entwurf ohne Kennung bestätigt."));
    return Getan{.id = fund->id, .gesendet = !fund->entwurf};
  };
  return hochladen(client_token, [&]() -> Result<Getan> {
    const std::optional<Vorhandene> vorhandene = TRY(suchen());
    if (vorhandene && !vorhandene->entwurf) return Getan{.id = vorhandene->id, .gesendet = true};
    const bool auf_einmal = in_base64(raw_mime.size()) <= groesste_anfrage;
    if (auf_einmal) return vorhandene ? Getan{vorhandene->id} : anlegen(raw_mime);

    const Zerlegt teile = zerlegen(raw_mime);
    Getan getan = vorhandene ? Getan{vorhandene->id} : TRY(anlegen(teile.nachricht));
    const std::string entwurf = nachrichten + "/" + segment(*getan.id);
    if (!teile.dateien.empty()) TRY(dateien_anhaengen(entwurf, teile.dateien));
    getan.fassung =
        vorhandene ? "" : TRY(zugang_.hole(entwurf + "?$select=changeKey"))["changeKey"].text_or();
    return getan;
  });
}

Result<GraphBackend::Getan> GraphBackend::senden(const tamrek_core::Send& brief) {
  Getan entwurf{brief.entwurf};
  if (brief.entwurf.empty()) entwurf = TRY(ablegen(brief.client_token, brief.raw_mime));
  if (entwurf.gesendet) return entwurf;
  return hochladen(brief.client_token, [&]() -> Result<Getan> {
    const auto abschicken = [&]() -> Result<Json> {
      TRY(zweifel_.weitermachen());
      return zweifel_.merken(
          brief.client_token,
          zugang_.schreiben("POST", zugang_.wurzel() + "/messages/" + segment(*entwurf.id) + "/send"));
    };
    auto gesendet = abschicken();
    // An earlier attempt may have been on its way while the search still saw the draft.
    if (!gesendet && !gesendet.error().retry()) {
      zweifel_.offen(brief.client_token);
      const auto fund = TRY(zweifel_.suchen(brief.client_token, [&] { return vorhanden(brief.raw_mime); }));
      if (fund && !fund->entwurf) return Getan{fund->id};
      if (fund && gesendet.error().kind() == ErrorKind::NotFound) {
        if (fund->id == *entwurf.id)
          return std::unexpected(Error::network("Der Entwurf wird vielleicht gerade versandt."));
        entwurf.id = fund->id;  // another device has moved it, or it went with its mailbox
        gesendet = abschicken();
      }
    }
    if (gesendet) return Getan{entwurf.id};  // the letter is called what the draft was
    // Plainly refused: leave no stray draft. After any other failure the next attempt finds it.
    if (gesendet.error().kind() == ErrorKind::Server && !gesendet.error().retry())
      (void)entwurf_entfernen(*entwurf.id);
    return std::unexpected(std::move(gesendet).error());
  });
}

// An ordinary deletion would show it among the deleted elements. Once another device has sent it, this is the
// letter's id, and it lies elsewhere.
Result<GraphBackend::Getan> GraphBackend::entwurf_entfernen(const ItemId& id) const {
  const auto weg = zugang_.schreiben(
      "POST", zugang_.wurzel() + "/mailFolders/drafts/messages/" + segment(id) + "/permanentDelete");
  if (weg) return Getan{};
  if (weg.error().kind() == ErrorKind::NotFound) return Getan{id};
  return std::unexpected(weg.error());
}

// The draft or mail with the Message-ID of this text, when it is in the mailbox already.
Result<std::optional<GraphBackend::Vorhandene>> GraphBackend::vorhanden(const std::string& raw_mime) const {
  const std::string gesucht(message_id(raw_mime));
  if (gesucht.empty()) return std::nullopt;
  const Json antwort =
      TRY(zugang_.hole(zugang_.wurzel() + "/messages?$select=id,internetMessageId,isDraft&$top=1&$filter=" +
                       mit_internet_id(gesucht)));
  const Json& werte = antwort["value"];
  if (!werte.is_list() || werte.size() == 0) return std::nullopt;
  const Json& mail = werte.at(0);
  const auto kennung = tamrek_graph::kennung(mail);
  if (!kennung || mail["internetMessageId"].text_or() != gesucht) return std::nullopt;
  return Vorhandene{*kennung, mail["isDraft"].boolean().value_or(false)};
}

// Those that an earlier attempt has brought up are there already.
Result<void> GraphBackend::dateien_anhaengen(const std::string& entwurf,
                                             const std::vector<Datei>& dateien) const {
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
