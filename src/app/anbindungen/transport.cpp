#include "app/anbindungen/transport.h"

#include <algorithm>

#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_app::anbindungen {

using base::Json;
using namespace std::chrono_literals;

Json saeubern(const Json& wert, const Schluessel& schluessel) {
  if (!schluessel || schluessel->empty()) return wert;
  if (const std::string* text = wert.text())
    return text->contains(*schluessel)
               ? Json(base::replace_all(*text, *schluessel, "[Zugangsschlüssel entfernt]"))
               : wert;
  if (wert.is_list() && !wert.bytes()) {
    Json liste = Json::list();
    for (size_t i = 0; i < wert.size(); ++i) liste.push_back(saeubern(wert.at(i), schluessel));
    return liste;
  }
  if (wert.is_object()) {
    std::vector<Json::Member> glieder;
    glieder.reserve(wert.size());
    for (const auto& [name, glied] : wert.members())
      glieder.emplace_back(base::replace_all(name, *schluessel, "[entfernt]"), saeubern(glied, schluessel));
    return Json::object(std::move(glieder));
  }
  return wert;
}

base::Result<base::http::Request> Transport::anfrage(std::string methode, std::string url) const {
  base::http::Request anfrage{.method = std::move(methode),
                              .url = std::move(url),
                              .limits = {.connect = 10s, .total = 45s, .max_body = 2 << 20}};
  if (verbindung_.schluesselHeader.empty()) return anfrage;
  if (!schluessel_ || schluessel_->empty())
    return std::unexpected("Für diese Verbindung fehlt der Zugangsschlüssel in den Einstellungen.");
  if (std::ranges::any_of(*schluessel_, [](unsigned char c) { return (c < 0x20 && c != '\t') || c == 0x7F; }))
    return std::unexpected("Der Verbindungsschlüssel ist kein gültiger Headerwert.");
  anfrage.headers.emplace_back(verbindung_.schluesselHeader,
                               (verbindung_.bearer ? "Bearer " : "") + *schluessel_);
  return anfrage;
}

base::Result<base::http::Response> Transport::senden(base::http::Request anfrage,
                                                     const Klagen& klagen) const {
  int status = 0;
  anfrage.on_headers = [&status, weiter = std::move(anfrage.on_headers)](int neu, const auto& headers) {
    status = neu;
    if (weiter) weiter(neu, headers);
  };
  auto antwort = client_.send(anfrage);
  if (status == 0)
    return std::unexpected(
        "Das System ist nicht erreichbar oder die Antwort kam nicht rechtzeitig. Schreibausgang vor einer "
        "Wiederholung prüfen.");
  if (status < 200 || status > 299)
    return std::unexpected("Das System antwortet mit HTTP " + std::to_string(status) +
                           ". Bei Schreibaktionen den Ausgang prüfen; es wird nicht automatisch wiederholt.");
  if (!antwort)
    return std::unexpected(std::string(
        antwort.error().kind == base::http::Error::Kind::too_large ? klagen.zu_gross : klagen.unterbrochen));
  return std::move(*antwort);
}

base::Result<Json> Transport::json(std::string_view koerper) const {
  if (koerper.empty()) return Json::object({{"erfolgreich", true}});
  const auto gelesen = Json::parse(koerper);
  if (!gelesen)
    return std::unexpected(
        "Das System hat keine gültige JSON-Antwort geliefert. Schreibausgang gegebenenfalls prüfen.");
  return saeubern(*gelesen, schluessel_);
}

}  // namespace tamrek_app::anbindungen
