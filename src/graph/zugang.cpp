#include "graph/zugang.h"

#include "base/bytes.h"
#include "base/shortened.h"
#include "base/try.h"

namespace tamrek_graph {

using base::Json;

std::string segment(std::string_view text) {
  return base::url_encode(text);
}

std::string mit_internet_id(std::string_view internet_id) {
  return "internetMessageId%20eq%20'" + base::url_encode(base::replace_all(internet_id, "'", "''")) + "'";
}

Result<Json> pruefen(Antwort antwort, std::string_view kontext) {
  if (antwort.status >= 200 && antwort.status < 300) return std::move(antwort.koerper);
  if (antwort.status == 503 && antwort.wartezeit)
    return std::unexpected(Error::rate_limited(*antwort.wartezeit));
  std::string text = std::string(kontext) + ": " + antwort.meldung();
  const std::string code = antwort.koerper["error"]["code"].text_or();
  // A window may still show what the mailbox's former server had.
  if (code == "ErrorInvalidIdMalformed") return std::unexpected(Error::not_found(std::move(text)));
  switch (antwort.status) {
    case 429:
      return std::unexpected(Error::rate_limited(antwort.wartezeit.value_or(30)));
    case 404:
      return std::unexpected(Error::not_found(std::move(text)));
    case 401:
      return std::unexpected(Error::auth(std::move(text)));
    default:
      return std::unexpected(Error::server(static_cast<uint16_t>(antwort.status), std::move(text), code));
  }
}

std::optional<std::string> kennung(const Json& json, std::string_view key) {
  const std::string* text = json[key].text();
  if (!text || text->empty()) return std::nullopt;
  return *text;
}

std::string fassung_von(const Json& eintrag) {
  return eintrag["@odata.etag"].text_or();
}

Zugang::Zugang(std::shared_ptr<Transport> transport, const std::optional<std::string>& postfach)
    : transport_(std::move(transport)), wurzel_(postfach ? "/users/" + segment(*postfach) : "/me") {}

Result<Json> Zugang::hole(const std::string& pfad, std::string_view wunsch, std::string_view kontext,
                          std::stop_token stop) const {
  const std::string name = pfad.starts_with("http") ? base::shortened(pfad, 80) : pfad;
  return pruefen(TRY(transport_->anfrage({.ziel = pfad, .wunsch = wunsch, .koepfe = {}, .koerper = {}},
                                         std::move(stop))),
                 kontext.empty() ? name : kontext);
}

Result<Json> Zugang::schreiben(const char* methode, const std::string& pfad,
                               const std::optional<Json>& koerper, const std::string& fassung) const {
  Anfrage anfrage{.methode = methode, .ziel = pfad, .koepfe = {}, .koerper = {}};
  if (!fassung.empty()) anfrage.koepfe.emplace_back("If-Match", fassung);
  if (koerper) {
    anfrage.koepfe.emplace_back("Content-Type", "application/json");
    anfrage.koerper = koerper->write();
  }
  return pruefen(TRY(transport_->anfrage(std::move(anfrage))), pfad);
}

Result<Json> Zugang::mime(const std::string& pfad, std::string_view nachricht) const {
  return pruefen(TRY(transport_->anfrage({.methode = "POST",
                                          .ziel = pfad,
                                          .koepfe = {{"Content-Type", "text/plain"}},
                                          .koerper = base::base64_encode(nachricht)})),
                 pfad);
}

Result<std::string> Zugang::datei(const std::string& pfad) const {
  Antwort antwort = TRY(transport_->anfrage({.ziel = pfad, .koepfe = {}, .koerper = {}, .roh = true}));
  std::string bytes = std::move(antwort.datei);
  TRY(pruefen(std::move(antwort), pfad));
  return bytes;
}

Result<void> Zugang::loeschen(const std::string& pfad) const {
  const auto geloescht = loeschen_was_da_ist(pfad);
  return geloescht || geloescht.error().kind() == ErrorKind::NotFound ? Result<void>() : geloescht;
}

Result<void> Zugang::loeschen_was_da_ist(const std::string& pfad) const {
  TRY(schreiben("DELETE", pfad));
  return {};
}

Result<void> Zugang::hochladen(const std::string& adresse, std::string_view bytes) const {
  constexpr size_t stueck = 12 * 320 * 1024;  // the service takes less than 4 MB at once
  for (size_t von = 0; von < bytes.size(); von += stueck) {
    const std::string_view teil = bytes.substr(von, stueck);
    const std::string bereich = "bytes " + std::to_string(von) + "-" + std::to_string(von + teil.size() - 1) +
                                "/" + std::to_string(bytes.size());
    TRY(pruefen(TRY(transport_->anfrage(
                    {.methode = "PUT",
                     .ziel = adresse,
                     .koepfe = {{"Content-Type", "application/octet-stream"}, {"Content-Range", bereich}},
                     .koerper = std::string(teil),
                     .mit_token = false})),
                "Anhang hochladen"));
  }
  return {};
}

Result<std::vector<Json>> Zugang::alle_seiten(const std::string& pfad, std::string_view wunsch,
                                              std::stop_token stop) const {
  constexpr int hoechstens = 500;
  std::vector<Json> alle;
  std::string adresse = pfad;
  for (int seite = 0; seite < hoechstens; ++seite) {
    const Json antwort = TRY(pruefen(
        TRY(transport_->anfrage({.ziel = adresse, .wunsch = wunsch, .koepfe = {}, .koerper = {}}, stop)),
        base::shortened(adresse, 80)));
    const Json& werte = antwort["value"];
    if (!werte.is_list())
      return std::unexpected(Error::protocol(base::shortened(adresse, 80) + ": Antwort ohne value"));
    for (size_t i = 0; i < werte.size(); ++i) alle.push_back(werte.at(i));
    const std::string* weiter = antwort["@odata.nextLink"].text();
    if (!weiter) return alle;
    adresse = *weiter;
  }
  return std::unexpected(Error::protocol(base::shortened(adresse, 80) + ": mehr als " +
                                         std::to_string(hoechstens) +
                                         " Seiten — der Anbieter verweist im Kreis"));
}

}  // namespace tamrek_graph
