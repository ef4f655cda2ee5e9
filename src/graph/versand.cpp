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

Result<GraphBackend::Getan> GraphBackend::hochladen(const std::string& client_token,
                                                    const std::string& raw_mime, bool senden) {
  const std::lock_guard lock(hochladen_);
  if (hochgeladen_.contains(client_token)) return Getan{};
  try {
    auto ergebnis = hochladen_falls_neu(client_token, raw_mime, senden);
    if (ergebnis) hochgeladen_.insert(client_token);
    return ergebnis;
  } catch (...) {  // it may have been sent all the same
    zweifel_.offen(client_token);
    throw;
  }
}

Result<GraphBackend::Getan> GraphBackend::hochladen_falls_neu(const std::string& client_token,
                                                              const std::string& raw_mime, bool senden) {
  const auto suchen = [&]() -> Result<std::optional<Vorhandene>> {
    auto gefunden = zweifel_.suchen(client_token, [&] { return vorhanden(raw_mime); });
    // Only where the service refuses to search at all does the mail go up unseen.
    if (!gefunden && !gefunden.error().retry() && gefunden.error().kind() == ErrorKind::Server)
      return std::nullopt;
    return gefunden;
  };
  const std::string nachrichten = zugang_.wurzel() + "/messages";
  // The answer may break off before it tells the id, and nobody could replace that draft by a newer version.
  const auto anlegen = [&](std::string_view nachricht) -> Result<Getan> {
    const Json neu = TRY(zweifel_.merken(client_token, zugang_.mime(nachrichten, nachricht)));
    if (auto id = kennung(neu)) return Getan{std::move(id), neu["changeKey"].text_or()};
    zweifel_.offen(client_token);
    const auto fund = TRY(suchen());
    return fund ? Getan{fund->id} : Getan{};
  };
  const std::optional<Vorhandene> vorhandene = TRY(suchen());
  const bool auf_einmal = in_base64(raw_mime.size()) <= groesste_anfrage;
  // A draft that another program has sent is none any more, and nothing may take its place.
  if (vorhandene && !vorhandene->entwurf) return senden ? Getan{vorhandene->id} : Getan{};
  if (vorhandene && auf_einmal && !senden) return Getan{vorhandene->id};
  if (auf_einmal && !senden) return anlegen(raw_mime);

  // Small mail is sent as a draft, too: a slow server may still get to an attempt that we gave up long ago,
  // and a draft can be sent only once.
  const Zerlegt teile = auf_einmal ? Zerlegt{raw_mime, {}} : zerlegen(raw_mime);
  Getan getan = vorhandene ? Getan{vorhandene->id} : TRY(anlegen(teile.nachricht));
  if (!getan.id)
    return std::unexpected(Error::protocol("Graph hat den neuen Entwurf ohne Kennung bestätigt."));
  const std::string entwurf = nachrichten + "/" + segment(*getan.id);
  if (!teile.dateien.empty()) TRY(dateien_anhaengen(entwurf, teile.dateien));
  if (!senden) {
    if (!vorhandene) getan.fassung = TRY(zugang_.hole(entwurf + "?$select=changeKey"))["changeKey"].text_or();
    return getan;
  }

  TRY(zweifel_.weitermachen());
  const auto gesendet = zweifel_.merken(client_token, zugang_.schreiben("POST", entwurf + "/send"));
  if (gesendet) return Getan{getan.id};  // the letter is called what the draft was
  // An earlier attempt may have been on its way while the search still saw the draft.
  if (!gesendet.error().retry()) {
    zweifel_.offen(client_token);
    const auto fund = TRY(zweifel_.suchen(client_token, [&] { return vorhanden(raw_mime); }));
    if (fund && !fund->entwurf) return Getan{fund->id};
    if (fund && gesendet.error().kind() == ErrorKind::NotFound)  // … and goes out from there
      return std::unexpected(Error::network("Der Entwurf liegt inzwischen woanders."));
  }
  return std::unexpected(gesendet.error());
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
