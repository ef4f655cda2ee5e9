#include "shell/dateien/editor.h"

#include <algorithm>

#include "app/bearbeitungen.h"
#include "base/bytes.h"
#include "base/datei.h"
#include "base/media_type.h"
#include "base/unicode.h"
#include "fenster/dateien.h"
#include "shell/dateien/schriften.h"
#include "shell/rahmen/hinweise.h"

namespace tamrek {
namespace {

namespace fs = std::filesystem;
using fenster::Anfrage;
using std::string;
using std::string_view;

constexpr string_view richtlinie =
    "default-src 'self'; script-src 'self' 'unsafe-inline' 'unsafe-eval' blob:; style-src 'self' "
    "'unsafe-inline'; img-src 'self' data: blob:; font-src 'self' data:; connect-src 'self' blob: data:; "
    "worker-src 'self' blob:; frame-src 'self'; object-src 'none'; base-uri 'self'; form-action 'none'";

string typ_von(const fs::path& datei) {
  const string_view art =
      base::media_type(base::lower_ascii(datei.filename().string()),
                       {"js",  "mjs", "html", "htm",   "css", "json", "wasm", "png", "jpg", "jpeg", "gif",
                        "svg", "ico", "woff", "woff2", "ttf", "otf",  "txt",  "dic", "aff", "pdf"});
  return string(art) + (art == "text/html" || art == "text/plain" ? "; charset=utf-8" : "");
}

fenster::Antwort text_antwort(int status, string text) {
  return {status,
          {{"Content-Type", "text/plain; charset=utf-8"}, {"Cache-Control", "no-store"}},
          std::move(text)};
}

fenster::Antwort bytes_antwort(string_view typ, string bytes) {
  fenster::Antwort antwort{
      200,
      {{"Content-Type", string(typ)}, {"Cache-Control", "no-cache"}, {"X-Content-Type-Options", "nosniff"}},
      std::move(bytes)};
  if (typ.starts_with("text/html")) antwort.kopf.emplace_back("Content-Security-Policy", string(richtlinie));
  return antwort;
}

fenster::Antwort dokument(const tamrek_app::Bearbeitungen& bearbeitungen, const string& schluessel) {
  auto dokument = bearbeitungen.quelle(schluessel);
  if (!dokument) return text_antwort(404, dokument.error().text());
  string name = std::move(dokument->name);
  std::erase_if(name, [](unsigned char c) { return c < 0x20 || c == 0x7f; });
  std::ranges::replace(name, '"', '\'');
  auto antwort = bytes_antwort(dokument->art, std::move(dokument->inhalt));
  antwort.kopf.emplace_back("Content-Disposition", "inline; filename=\"" + name + "\"");
  return antwort;
}

fenster::Antwort ergebnis(tamrek_app::Bearbeitungen& bearbeitungen, const string& schluessel,
                          Anfrage anfrage) {
  if (anfrage.methode != "POST") return text_antwort(405, "Das Ergebnis kommt per POST.");
  if (auto abgelegt = bearbeitungen.ergebnis_ablegen(schluessel, std::move(anfrage.koerper)); !abgelegt)
    return text_antwort(400, abgelegt.error().text());
  return text_antwort(204, "");
}

// The window doesn't unpack compressed answers itself, so they are unpacked here.
fenster::Antwort paketdatei(const fs::path& ordner, const string& pfad) {
  fs::path datei = ordner;
  for (size_t anfang = 0; anfang < pfad.size();) {
    const size_t ende = std::min(pfad.find('/', anfang), pfad.size());
    const string teil = pfad.substr(anfang, ende - anfang);
    anfang = ende + 1;
    if (teil == ".." || teil.find_first_of("\\:") != teil.npos)
      return text_antwort(400, "Kein gültiger Pfad im Paket.");
    if (!teil.empty() && teil != ".") datei /= teil;
  }
  std::error_code fehler;
  if (fs::is_directory(datei, fehler)) datei /= "index.html";
  const string typ = typ_von(datei);
  const bool gepackt = !fs::exists(datei, fehler);
  const fs::path vorhanden = gepackt ? datei.string() + ".br" : datei.string();
  if (gepackt && !fs::exists(vorhanden, fehler)) return text_antwort(404, "Nicht im Editor-Paket: " + pfad);
  const auto unlesbar = [&](const string& ursache) {
    return text_antwort(500, tamrek_plugin::gezeigt(vorhanden) + " liess sich nicht lesen: " + ursache);
  };
  if (!gepackt) {
    auto offen = base::OpenFile::open(datei);
    if (!offen) return unlesbar(offen.error());
    auto antwort = bytes_antwort(typ, "");
    const uint64_t groesse = offen->size;
    antwort.strom = base::file_stream(std::move(*offen), 0, groesse);
    return antwort;
  }
  const auto inhalt = base::datei_lesen(vorhanden);
  if (!inhalt) return unlesbar(inhalt.error());
  auto entpackt = fenster::brotli_entpacken(*inhalt);
  if (!entpackt) return unlesbar("Die Datei ist beschädigt.");
  return bytes_antwort(typ, std::move(*entpackt));
}

Result<tamrek_plugin::Geladen> laden(const tamrek_plugin::Lager& lager) {
  auto paket = TRY(lager.laden(Editor::kennung));
  const auto& manifest = paket.manifest;
  if (manifest.schema != Editor::schema)
    return std::unexpected("„" + manifest.name + "“ will das Protokoll „" + manifest.schema +
                           "“, QXV Vemra meldet aber „editor“ an — ein Schema ist ein Ursprung und steht "
                           "beim Start fest. Dieses Paket passt nicht zu dieser Fassung.");
  return paket;
}

}  // namespace

Editor::Editor(const tamrek_plugin::Lager& lager)
    : paket(laden(lager)), pluginordner(tamrek_plugin::gezeigt(lager.wurzel())) {}

fenster::Antwort Editor::antwort(tamrek_app::Bearbeitungen& bearbeitungen, Schriften& schriften,
                                 Anfrage anfrage) const {
  // Pages of plugins and mails can reach this scheme, too. A page names its origin whenever it asks another
  // one, and can't choose it.
  const string_view ursprung = anfrage.kopfzeile("Origin");
  const bool eigene = ursprung.empty() || ursprung == tamrek_plugin::ursprung(schema);
  const string pfad = anfrage.pfad;
  for (const string_view weg : {"/dokument/", "/downloadfile/", "/ergebnis/"}) {
    if (!pfad.starts_with(weg)) continue;
    if (!eigene) return text_antwort(403, "Dokumente bekommt nur der Editor.");
    const string schluessel = pfad.substr(weg.size());
    return weg == "/ergebnis/" ? ergebnis(bearbeitungen, schluessel, std::move(anfrage))
                               : dokument(bearbeitungen, schluessel);
  }
  if (pfad == "/sdkjs/common/AllFonts.js")
    if (auto katalog = schriften.katalog()) return bytes_antwort("text/javascript", std::move(*katalog));
  if (constexpr string_view weg = "/fonts/"; pfad.starts_with(weg))
    if (auto schrift = schriften.datei(pfad.substr(weg.size()), paket ? &*paket : nullptr))
      return *schrift ? bytes_antwort("application/octet-stream", std::move(**schrift))
                      : text_antwort(404, schrift->error());
  if (!paket)
    return text_antwort(404, "Das Editor-Plugin ist nicht geladen: " + paket.error() +
                                 "\n\nPlugins liegen unter " + pluginordner + ".");
  return paketdatei(paket->ordner, pfad);
}

void editor_anbinden(AppState& state, const tamrek_plugin::Lager& plugins) {
  state.bearbeitungen =
      std::make_shared<tamrek_app::Bearbeitungen>(state.datenverzeichnis / "bearbeitungen", [&state] {
        state.neuigkeiten->melden(Neuigkeit::dokumente);
        state.pool->post([&state] {  // the documents are locked here
          if (state.bearbeitungen->offene().empty())
            state.hinweise->setzen(Hinweisquelle::bearbeitungen, std::nullopt);
        });
      });
  if (const auto offene = state.bearbeitungen->offene(); !offene.empty())
    state.hinweise->setzen(
        Hinweisquelle::bearbeitungen,
        "„" + offene.front().name + "“" + (offene.size() > 1 ? " und anderes" : "") +
            " ist bearbeitet, aber noch nirgends abgelegt. Unter „Dateien“ geht es weiter.");
  state.editor = std::make_shared<const Editor>(plugins);
  state.schriften = std::make_shared<Schriften>(state.datenverzeichnis);
  if (state.editor->paket)
    state.pool->post([&state] { state.schriften->wiederfinden(*state.editor->paket); });
  state.plattform->schema(string(Editor::schema), [&state](Anfrage anfrage, const auto& antworten) {
    state.pool->post([&state, anfrage = std::move(anfrage), antworten]() mutable {
      antworten(state.editor->antwort(*state.bearbeitungen, *state.schriften, std::move(anfrage)));
    });
  });
}

}  // namespace tamrek
