#include "app/anbindungen/konfiguration.h"

#include <algorithm>
#include <set>

#include "app/jsonschema.h"
#include "base/bytes.h"
#include "base/datei.h"
#include "base/indented_json.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_app::anbindungen {
namespace {

using base::Json;

constexpr size_t datei_hoechstens = 2 << 20;
constexpr std::string_view datei_zu_gross = "Die Anbindungskonfiguration ist zu groß.";

base::Result<void> wenn(bool bedingung, std::string_view sonst) {
  if (!bedingung) return std::unexpected(std::string(sonst));
  return {};
}

bool ist_zeiger(std::string_view text) {
  return text.empty() || text.starts_with('/');
}

bool ist_headername(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](unsigned char c) {
    return std::isalnum(c) || std::string_view("!#$%&'*+-.^_`|~").contains(static_cast<char>(c));
  });
}

base::Result<void> schluesselheader_pruefen(const std::string& header) {
  if (header.empty()) return {};
  const std::string name = base::lower_ascii(header);
  TRY(wenn(name != "x-forwarded-for" && name != "x-forwarded-host",
           "Dieser Header ist kein Schlüsselheader."));
  const bool bekannt =
      name == "authorization" || name == "api-key" || name == "x-api-key" || name.starts_with("x-");
  return wenn(bekannt && ist_headername(name),
              "Als Schlüsselheader ist Authorization, API-Key oder ein X-Header zulässig.");
}

// The path stays below the base address, whatever the server makes of it.
bool bleibt_unten(std::string_view pfad) {
  if (pfad.find_first_of("#?\\%") != std::string_view::npos || pfad.starts_with("//") || pfad.contains("://"))
    return false;
  return std::ranges::none_of(base::split(pfad, '/'),
                              [](std::string_view teil) { return teil == "." || teil == ".."; });
}

base::Result<void> rest_pruefen(const Werkzeug& werkzeug) {
  static constexpr std::string_view methoden[] = {"GET", "POST", "PUT", "PATCH", "DELETE"};
  TRY(wenn(std::ranges::count(methoden, werkzeug.methode) != 0 &&
               (werkzeug.methode != "DELETE" || werkzeug.wirkung == Wirkung::schreiben),
           "HTTP-Methode oder Wirkung des Werkzeugs ist ungültig."));
  TRY(wenn(bleibt_unten(werkzeug.pfad),
           "Werkzeugpfade bleiben unter der Basisadresse, ohne URL-Parameter oder Pfadausbrüche."));
  return wenn(werkzeug.methode != "GET" || werkzeug.rumpf.is_null(),
              "GET-Werkzeuge verwenden Parameter statt eines Anfragekörpers.");
}

base::Result<void> quellen_pruefen(const Quellen& quellen) {
  bool zeiger = !quellen.text.empty();
  Quellen::each_field(
      quellen, [&](std::string_view, const std::string& jeder) { zeiger = zeiger && ist_zeiger(jeder); });
  return wenn(zeiger, "Quellen brauchen einen Text-Pointer; alle Pfade müssen JSON-Pointer sein.");
}

base::Result<void> werkzeug_pruefen(const Werkzeug& werkzeug, Protokoll protokoll) {
  TRY(schema_pruefen(werkzeug.schema));
  TRY(wenn(ist_zeiger(werkzeug.ergebnisPfad), "Ergebnis-Pfade sind JSON-Pointer, z. B. /data."));
  if (werkzeug.quellen) TRY(quellen_pruefen(*werkzeug.quellen));
  if (protokoll == Protokoll::rest) return rest_pruefen(werkzeug);
  return wenn(!werkzeug.remoteName.empty() && werkzeug.remoteName.size() <= 128 &&
                  (!werkzeug.aktiv || werkzeug.remoteStand.size() == 64),
              "Ein MCP-Werkzeug braucht seinen ursprünglichen Werkzeugnamen.");
}

// Whether all references in it stay inside.
bool nur_eigene_verweise(const Json& wert) {
  for (size_t i = 0; wert.is_list() && i < wert.size(); ++i)
    if (!nur_eigene_verweise(wert.at(i))) return false;
  return std::ranges::all_of(wert.members(), [](const Json::Member& glied) {
    return glied.first == "$ref" ? glied.second.text_or().starts_with('#')
                                 : nur_eigene_verweise(glied.second);
  });
}

std::filesystem::path datei(const std::filesystem::path& datenverzeichnis) {
  return datenverzeichnis / "anbindungen.json";
}

}  // namespace

Json objekt_schema() {
  return Json::object({{"type", "object"}, {"properties", Json::object()}, {"additionalProperties", false}});
}

bool ist_kennung(std::string_view text) {
  return !text.empty() && text.size() <= 64 && std::ranges::all_of(text, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_';
  });
}

base::Result<void> schema_pruefen(const Json& schema) {
  TRY(wenn(schema["type"].text_or() == "object" && schema.write().size() <= 64'000,
           "Das Eingabeschema muss ein JSON-Objektschema sein (maximal 64 KB)."));
  TRY(wenn(nur_eigene_verweise(schema),
           "Externe Schema-Verweise sind nicht erlaubt; bitte ein vollständiges lokales Schema verwenden."));
  return wenn(jsonschema::pruefen(schema).has_value(), "Das JSON-Eingabeschema ist ungültig.");
}

// ---- a connection

base::Result<void> Verbindung::pruefen() const {
  TRY(wenn(ist_kennung(kennung) && !base::blank(name) && name.size() <= 120 && werkzeuge.size() <= 128,
           "Anbindung braucht eine eindeutige Kennung (a–z, 0–9, _) und einen Namen; höchstens 128 "
           "Werkzeuge."));
  if (aktiv || !basisUrl.empty()) TRY(url());
  TRY(schluesselheader_pruefen(schluesselHeader));
  std::set<std::string_view> kennungen;
  for (const Werkzeug& werkzeug : werkzeuge) {
    TRY(wenn(ist_kennung(werkzeug.kennung) && kennungen.insert(werkzeug.kennung).second &&
                 !base::blank(werkzeug.beschreibung) && werkzeug.beschreibung.size() <= 4000,
             "Werkzeuge brauchen eindeutige Kennungen und eine Beschreibung."));
    TRY(werkzeug_pruefen(werkzeug, protokoll));
  }
  return {};
}

base::Result<base::http::Url> Verbindung::url() const {
  auto url = base::http::parse_url(basisUrl);
  TRY(wenn(url && basisUrl.contains("://"), "Bitte eine vollständige HTTP(S)-Basisadresse eingeben."));
  TRY(wenn(url->user.empty() && url->password.empty() && !url->host.empty() &&
               basisUrl.find_first_of("?#") == std::string::npos,
           "Zugangsdaten, Parameter und Fragmente gehören nicht in die Basisadresse."));
  static constexpr std::string_view dieser_rechner[] = {"localhost", "127.0.0.1", "[::1]"};
  TRY(wenn(url->scheme == "https" ||
               (url->scheme == "http" && (httpErlaubt || std::ranges::count(dieser_rechner, url->host) != 0)),
           "Bitte HTTPS verwenden oder HTTP im eigenen Netz ausdrücklich erlauben."));
  return std::move(*url);
}

std::string Verbindung::werkzeugname(const Werkzeug& werkzeug) const {
  return "anbindung." + kennung + "." + werkzeug.kennung;
}

std::string Verbindung::abdruck() const {
  return base::hex(base::sha256(base::to_json(*this)));
}

// ---- the file

base::Result<Konfiguration> Konfiguration::laden(const std::filesystem::path& datenverzeichnis) {
  constexpr std::string_view unlesbar = "Anbindungen konnten nicht gelesen werden.";
  std::error_code fehler;
  const auto status = std::filesystem::status(datei(datenverzeichnis), fehler);
  if (status.type() == std::filesystem::file_type::not_found) return Konfiguration{};
  TRY(wenn(!fehler, unlesbar));
  const auto groesse = std::filesystem::file_size(datei(datenverzeichnis), fehler);
  TRY(wenn(!fehler, unlesbar));
  TRY(wenn(groesse <= datei_hoechstens, datei_zu_gross));
  const auto text = base::datei_lesen(datei(datenverzeichnis));
  TRY(wenn(text.has_value(), unlesbar));
  auto gelesen = base::from_json<Konfiguration>(*text);
  TRY(wenn(gelesen.has_value(), "Die gespeicherten Anbindungen sind ungültig."));
  TRY(gelesen->pruefen());
  return std::move(*gelesen);
}

std::optional<std::filesystem::path> Konfiguration::retten(const std::filesystem::path& datenverzeichnis,
                                                           int64_t jetzt) {
  const auto text = base::datei_lesen(datei(datenverzeichnis));
  if (!text || laden(datenverzeichnis)) return std::nullopt;
  const auto json = Json::parse(*text);
  if (json && (*json)["version"].int64().value_or(1) > 1) return std::nullopt;  // of a newer program
  Konfiguration neu;
  if (json)
    for (size_t i = 0; (*json)["verbindungen"].is_list() && i < (*json)["verbindungen"].size(); ++i) {
      auto jede = base::from_json<Verbindung>((*json)["verbindungen"].at(i).write());
      if (jede && jede->pruefen() && !neu.verbindung(jede->kennung) && neu.verbindungen.size() < 32)
        neu.verbindungen.push_back(std::move(*jede));
    }
  const auto beiseite = datenverzeichnis / ("anbindungen-beschaedigt-" + std::to_string(jetzt) + ".json");
  if (!base::datei_ersetzen(beiseite, *text) || !neu.speichern(datenverzeichnis)) return std::nullopt;
  return beiseite;
}

base::Result<void> Konfiguration::speichern(const std::filesystem::path& datenverzeichnis) const {
  TRY(pruefen());
  const std::string text = base::indented_json(base::to_json(*this));
  TRY(wenn(text.size() <= datei_hoechstens, datei_zu_gross));
  return wenn(base::datei_ersetzen(datei(datenverzeichnis), text).has_value(),
              "Anbindungen konnten nicht gespeichert werden.");
}

base::Result<void> Konfiguration::pruefen() const {
  TRY(wenn(version == 1 && verbindungen.size() <= 32,
           "Anbindungsversion oder Anzahl wird nicht unterstützt."));
  std::set<std::string_view> kennungen;
  for (const Verbindung& jede : verbindungen) {
    TRY(wenn(kennungen.insert(jede.kennung).second, "Anbindungskennungen müssen eindeutig sein."));
    TRY(jede.pruefen());
  }
  return {};
}

Verbindung* Konfiguration::verbindung(std::string_view kennung) {
  const auto gefunden = std::ranges::find(verbindungen, kennung, &Verbindung::kennung);
  return gefunden == verbindungen.end() ? nullptr : &*gefunden;
}

}  // namespace tamrek_app::anbindungen
