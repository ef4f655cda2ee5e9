#include "plugin/seiten.h"

#include <algorithm>
#include <set>

#include "base/bytes.h"
#include "base/datei.h"
#include "base/media_type.h"
#include "base/unicode.h"
#include "fenster/dateien.h"

namespace tamrek_plugin {
namespace {

namespace fs = std::filesystem;
using std::string;
using std::string_view;
using tamrek_app::ApiError;

constexpr uint64_t datei_hoechstens = 10'000'000;
constexpr uint64_t plugin_hoechstens = 30'000'000;

// The program's part of every page: its typeface, its look, and the way to its tools.
constexpr string_view beigelegt = "_tamrek/";
constexpr string_view einbindung =
    "<link rel=stylesheet href=/_tamrek/ui.css><script src=/_tamrek/sdk.js></script>";

// A page reaches nothing but its own files.
constexpr string_view richtlinie =
    "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data:; font-src "
    "'self'; connect-src 'none'; frame-src 'none'; form-action 'none'; base-uri 'none'";
constexpr string_view quarantaene_richtlinie =
    "default-src 'none'; script-src 'self'; style-src 'self'; connect-src 'none'; img-src 'none'; "
    "form-action "
    "'none'; base-uri 'none'";

fenster::Antwort antworten(int status, string inhalt, string_view typ, string_view csp) {
  return {status,
          {{"Content-Type", string(typ)},
           {"Content-Security-Policy", string(csp)},
           {"X-Content-Type-Options", "nosniff"},
           {"Cache-Control", "no-store"}},
          std::move(inhalt)};
}

std::unexpected<ApiError> untauglich(string warum) {
  return std::unexpected(ApiError::ungueltig(std::move(warum)));
}

string megabyte(uint64_t bytes) {
  return std::to_string(bytes / 1'000'000) + " MB";
}

// Pages are made of these. Whatever else a plugin brings is nothing that a window would show by itself.
string seitentyp(string_view pfad) {
  const string_view art =
      base::media_type(pfad, {"js", "css", "html", "json", "svg", "png", "jpg", "jpeg", "woff2"});
  return string(art) + (art.starts_with("text/") ? "; charset=utf-8" : "");
}

bool ist_sicher(string_view pfad) {
  return pfad.find('%') == pfad.npos && im_paket(pfad, "");
}

std::optional<string> eigene_datei(string_view pfad) {
  if (pfad == "_tamrek/sdk.js" || pfad == "_tamrek/ui.css") return fenster::datei("/" + string(pfad));
  if (pfad != "_tamrek/font.woff2") return std::nullopt;
  // The user interface's own, whose name changes with its content.
  for (const auto& datei : fenster::dateien())
    if (datei.schluessel.starts_with("/assets/instrument-sans-latin-400-normal-") &&
        datei.schluessel.ends_with(".woff2"))
      return fenster::datei(datei.schluessel);
  return std::nullopt;
}

string mit_einbindung(string inhalt) {
  string seite = base::valid_utf8(std::move(inhalt));
  const size_t kopfende = base::lower_ascii(seite).find("</head>");
  seite.insert(kopfende == string::npos ? 0 : kopfende, einbindung);
  return seite;
}

}  // namespace

tamrek_app::Result<Seiten::Paket> Seiten::paket(const Geladen& plugin) {
  Paket paket{plugin.manifest, {}};
  std::error_code fehler;
  const fs::path wurzel = fs::canonical(plugin.ordner, fehler);
  uint64_t gesamt = 0;
  for (const auto& [summe, pfad] : TRY(pruefliste_lesen(plugin.ordner, plugin.manifest))) {
    const fs::path datei = fs::canonical(plugin.ordner / pfad, fehler);
    const bool im_ordner = !fehler && std::ranges::mismatch(wurzel, datei).in1 == wurzel.end();
    if (!ist_sicher(pfad) || pfad.starts_with(beigelegt) || !im_ordner)
      return untauglich(pfad + " darf nicht unter den Seiten eines Plugins sein.");
    const uint64_t groesse = fs::file_size(datei, fehler);
    gesamt += fehler ? 0 : groesse;
    if (fehler || groesse > datei_hoechstens || gesamt > plugin_hoechstens)
      return untauglich(pfad + " ist zu groß: Eine Datei darf " + megabyte(datei_hoechstens) +
                        " haben, alle zusammen " + megabyte(plugin_hoechstens) + ".");
    auto inhalt = base::datei_lesen(datei, datei_hoechstens);
    if (!inhalt || base::hex(base::sha256(*inhalt)) != summe)
      return untauglich(pfad + " stimmt nicht mit der Prüfliste überein.");
    paket.dateien.insert_or_assign(pfad, std::move(*inhalt));
  }
  for (const UiBeitrag& beitrag : plugin.manifest.ui->beitraege)
    if (!paket.dateien.contains(beitrag.seite))
      return untauglich(beitrag.seite + " steht nicht in der Prüfliste.");
  return paket;
}

Seiten::Seiten(const Lager& lager) {
  std::set<string> doppelte;
  const auto abweisen = [&](const Manifest& manifest, const ApiError& warum) {
    abgewiesene_.emplace_back(manifest, "Die Seiten lassen sich nicht zeigen: " + warum.text());
  };
  const auto schon_vergeben = [](const string& schema) {
    return ApiError::ungueltig("Das „schema“ " + schema + " benutzt noch ein anderes Plugin.");
  };
  for (const auto& plugin : lager.liste()) {
    if (!plugin || !plugin->manifest.ui) continue;
    const string& schema = plugin->manifest.schema;
    if (pakete_.contains(schema)) {
      doppelte.insert(schema);
      abweisen(plugin->manifest, schon_vergeben(schema));
    } else if (auto verifiziert = paket(*plugin)) {
      pakete_.emplace(schema, std::move(*verifiziert));
    } else {
      abweisen(plugin->manifest, verifiziert.error());
    }
  }
  for (const string& schema : doppelte)
    abweisen(pakete_.extract(schema).mapped().manifest, schon_vergeben(schema));
}

std::vector<string> Seiten::schemata() const {
  std::vector<string> alle;
  for (const auto& [schema, _] : pakete_) alle.push_back(schema);
  return alle;
}

bool Seiten::hat(string_view kennung) const {
  return std::ranges::any_of(pakete_,
                             [&](const auto& paket) { return paket.second.manifest.kennung == kennung; });
}

bool Seiten::aktiv(const Manifest& manifest) const {
  const auto gefunden = pakete_.find(manifest.schema);
  return gefunden != pakete_.end() && gefunden->second.manifest == manifest;
}

string Seiten::klage(const Manifest& manifest) const {
  const auto gefunden = std::ranges::find(abgewiesene_, manifest, &std::pair<Manifest, string>::first);
  return gefunden == abgewiesene_.end() ? "" : gefunden->second;
}

fenster::Antwort Seiten::antwort(const string& schema, const fenster::Anfrage& anfrage) const {
  string_view pfad = anfrage.pfad;
  pfad.remove_prefix(std::min(pfad.find_first_not_of('/'), pfad.size()));
  std::optional<string> inhalt;
  if (anfrage.methode == "GET" && ist_sicher(pfad)) {
    inhalt = eigene_datei(pfad);
    if (const auto paket = pakete_.find(schema); !inhalt && paket != pakete_.end())
      if (const auto datei = paket->second.dateien.find(pfad); datei != paket->second.dateien.end())
        inhalt = pfad.ends_with(".html") ? mit_einbindung(datei->second) : datei->second;
  }
  if (inhalt) return antworten(200, std::move(*inhalt), seitentyp(pfad), richtlinie);
  return antworten(404, "Plugin-Seite nicht verfuegbar. Nach dem Einspielen QXV Vemra neu starten.",
                   seitentyp(pfad), richtlinie);
}

fenster::Antwort quarantaeneseite(const Lager& lager, const fenster::Anfrage& anfrage) {
  const auto datei = [&]() -> tamrek_app::Result<std::pair<string, string>> {
    const string name = anfrage.pfad == "/" ? "index.html" : anfrage.pfad.substr(1);
    const bool vorgesehen = name == "index.html" || name == "app.js" || name == "style.css";
    if (anfrage.methode != "GET" || !vorgesehen) return scheitern("Diese Seite gibt es nicht.");
    const auto plugin = TRY(lager.laden("sperr-werk"));
    if (plugin.manifest.schema != "quarantaene") return scheitern("Das ist nicht der Spamfilter.");
    TRY(pruefsummen_pruefen(plugin.ordner, plugin.manifest));
    auto inhalt = base::datei_lesen(plugin.ordner / name, datei_hoechstens);
    if (!inhalt) return scheitern(inhalt.error());
    return std::pair(seitentyp(name), std::move(*inhalt));
  }();
  if (datei) return antworten(200, datei->second, datei->first, quarantaene_richtlinie);
  return antworten(404, "Sperrwerk-Plugin bitte zuerst unter Einstellungen > Plugins installieren.",
                   "text/plain; charset=utf-8", quarantaene_richtlinie);
}

}  // namespace tamrek_plugin
