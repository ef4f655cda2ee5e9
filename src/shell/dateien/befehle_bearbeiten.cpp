// Documents in the office editor: opened, put into a folder or a new message, discarded; and its fonts.
#include "app/bearbeitungen.h"
#include "app/uebernahme.h"
#include "base/datei.h"
#include "base/media_type.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "shell/dateien/anhangdateien.h"
#include "shell/dateien/dateien.h"
#include "shell/dateien/editor.h"
#include "shell/dateien/schriften.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {
namespace {

using std::string;
using tamrek_app::Bearbeitungen;
using tamrek_app::BearbeitungStandDto;
using tamrek_app::Kontowahl;
using tamrek_plugin::Geladen;
using tamrek_plugin::Manifest;

// The media type of a document.
string art_fuer(const string& name) {
  const string endung = tamrek_plugin::endung_von(name).value_or("");
  return string(base::media_type("." + endung, {"docx", "xlsx", "pptx", "odt", "ods", "odp", "pdf"}));
}

struct PluginEditorDto {
  bool da = false;
  string klage, name = "Editor", fassung, lizenz, quelltext;
  string ursprung = tamrek_plugin::ursprung(Editor::schema);
  string einstieg;
  std::vector<string> endungen, vorlagen, kann;
  FIELDS(da, klage, name, fassung, lizenz, quelltext, ursprung, einstieg, endungen, vorlagen, kann)
};

std::vector<string> vorlagen_von(const Manifest& manifest) {
  std::vector<string> endungen;
  for (const auto& [endung, _] : manifest.vorlagen) endungen.push_back(endung);
  return endungen;
}

PluginEditorDto plugin_editor(AppState& state) {
  PluginEditorDto dto;
  if (!state.editor->paket) {
    dto.klage = state.editor->paket.error();
    return dto;
  }
  const Manifest& manifest = state.editor->paket->manifest;
  dto.da = true;
  dto.name = manifest.name;
  dto.fassung = manifest.fassung;
  dto.lizenz = manifest.lizenz;
  dto.quelltext = manifest.quelltext;
  dto.einstieg = dto.ursprung + "/" + manifest.einstieg;
  dto.endungen = manifest.endungen;
  dto.vorlagen = vorlagen_von(manifest);
  dto.kann = manifest.kann;
  return dto;
}

string aufzaehlung(const std::vector<string>& woerter) {
  string text;
  for (const string& wort : woerter) text += (text.empty() ? "" : ", ") + wort;
  return text;
}

Result<Geladen> editorpaket(const AppState& state) {
  if (!state.editor->paket)
    return std::unexpected("Der eingebaute Editor steht nicht bereit: " + state.editor->paket.error());
  return *state.editor->paket;
}

Result<void> bearbeitbar(const AppState& state, const string& name) {
  const Manifest manifest = TRY(editorpaket(state)).manifest;
  if (manifest.bearbeitet(name)) return {};
  return std::unexpected("„" + manifest.name + "“ bearbeitet " + name + " nicht — es kann " +
                         aufzaehlung(manifest.endungen) + ".");
}

Result<BearbeitungStandDto> beginnen(AppState& state, Bearbeitungen::Dokument dokument,
                                     Bearbeitungen::Herkunft herkunft = {}) {
  return TRY(state.bearbeitungen->stand(
      TRY(state.bearbeitungen->beginnen(std::move(dokument), std::move(herkunft), now_ms()))));
}

Result<BearbeitungStandDto> bearbeitung_beginnen(AppState& state, Anhangwahl wahl) {
  TRY(bearbeitbar(state, wahl.name));
  string inhalt = TRY(anhang_holen(state, wahl.konto, wahl.id, wahl.anhang));
  return beginnen(
      state,
      {.name = anhang_name_saeubern(wahl.name), .art = art_fuer(wahl.name), .inhalt = std::move(inhalt)},
      {.nachricht = wahl.id, .konto = wahl.konto, .anhang = wahl.anhang});
}

Result<BearbeitungStandDto> bearbeitung_datei(AppState& state, string pfad) {
  TRY(editorpaket(state));
  const string name = base::valid_utf8(std::filesystem::path(pfad).filename().string());
  TRY(bearbeitbar(state, name));
  string inhalt = TRY(dateien::datei_lesen(pfad, Bearbeitungen::dokument_hoechstens));
  return beginnen(state, {.name = name, .art = art_fuer(name), .inhalt = std::move(inhalt)},
                  {.pfad = std::move(pfad)});
}

Result<BearbeitungStandDto> bearbeitung_neu(AppState& state, string endung, std::optional<string> name) {
  const Geladen editor = TRY(editorpaket(state));
  endung = base::trim(endung);
  endung = base::lower_ascii(endung.erase(0, endung.find_first_not_of('.')));
  const auto vorlage = editor.manifest.vorlage(endung);
  if (!vorlage) {
    const string vorhandene = aufzaehlung(vorlagen_von(editor.manifest));
    return std::unexpected("„" + editor.manifest.name + "“ kann kein neues ." + endung +
                           " anlegen — es hat Vorlagen für " + (vorhandene.empty() ? "nichts" : vorhandene) +
                           ".");
  }
  const auto datei = editor.ordner / *vorlage;
  auto inhalt = base::datei_lesen(datei);
  if (!inhalt)
    return std::unexpected("Die Vorlage " + tamrek_plugin::gezeigt(datei) +
                           " liess sich nicht lesen: " + inhalt.error() + ".");
  const string wunsch = name && !base::blank(*name) ? anhang_name_saeubern(*name) : "Neu." + endung;
  return beginnen(state, {.name = wunsch, .art = art_fuer(wunsch), .inhalt = std::move(*inhalt)});
}

struct Ablageziel {
  string schluessel, ordner, name;
  bool ueberschreiben = false;
  FIELDS(schluessel, ordner, name, ueberschreiben)
};

// The user's own file, which another program or another window may have changed since it was opened. The page
// asks about that in other words than about a file that merely has the same name.
bool inzwischen_geaendert(AppState& state, const string& schluessel, const std::filesystem::path& ziel) {
  const auto stand = state.bearbeitungen->stand(schluessel);
  std::error_code fehler;
  if (!stand || !stand->pfad || !std::filesystem::equivalent(dateien::auf_platte(*stand->pfad), ziel, fehler))
    return false;
  const auto auf_platte = base::datei_lesen(ziel);
  return auf_platte && state.bearbeitungen->fremd_geaendert(schluessel, *auf_platte);
}

Result<string> bearbeitung_ablegen(AppState& state, Ablageziel ziel) {
  auto dokument = TRY(state.bearbeitungen->ergebnis(ziel.schluessel));
  const string name = TRY(ablagename(ziel.name, dokument.name));
  const auto ordner = dateien::auf_platte(ziel.ordner);
  if (inzwischen_geaendert(state, ziel.schluessel, ordner / name))
    return std::unexpected(Absage(
        "Die Datei wurde geändert, seit du sie geöffnet hast. Beim Ersetzen gehen diese Änderungen verloren.",
        base::Grund::geaendert));
  string gezeigt = base::valid_utf8(TRY(datei_ablegen(ordner, name, dokument.inhalt, ziel.ueberschreiben)));
  state.bearbeitungen->abgelegt(ziel.schluessel, std::move(dokument), gezeigt);
  state.neuigkeiten->melden(Neuigkeit::dokumente);
  return gezeigt;
}

tamrek_app::Result<string> bearbeitung_abschliessen(AppState& state, string schluessel) {
  return state.bearbeitungen->abschliessen(schluessel, [&](Bearbeitungen::Dokument dokument) {
    return state.uebernahmen->aus_datei(std::move(dokument.name), std::move(dokument.art),
                                        std::move(dokument.inhalt), now_ms());
  });
}

Result<SchriftenStandDto> schriften_bauen(AppState& state, Leitung& leitung) {
  return state.schriften->bauen(TRY(state.editor->paket), [&](size_t gelesen, size_t von) {
    if (gelesen % 10 == 0)
      leitung.zeigen(std::to_string(gelesen) + " von " + std::to_string(von) + " Schriftdateien gelesen");
  });
}

}  // namespace

BEFEHLE(bearbeiten) {
  return {
      befehl("bearbeitung_ablegen", bearbeitung_ablegen).nebenher(),
      befehl("bearbeitung_abschliessen", bearbeitung_abschliessen, "schluessel").nebenher(),
      befehl("bearbeitung_beginnen", bearbeitung_beginnen)
          .nebenher()
          .abriss("Das Holen des Anhangs ist abgerissen."),
      befehl("bearbeitung_datei", bearbeitung_datei, "pfad")
          .nebenher()
          .abriss("Das Lesen der Datei ist abgerissen."),
      befehl("bearbeitung_neu", bearbeitung_neu, "endung", "name").nebenher(),
      befehl(
          "bearbeitung_stand",
          [](AppState& state, string schluessel) { return state.bearbeitungen->stand(schluessel); },
          "schluessel"),
      befehl(
          "bearbeitung_verwerfen",
          [](AppState& state, string schluessel) { state.bearbeitungen->verwerfen(schluessel); },
          "schluessel")
          .nebenher(),
      befehl("bearbeitungen_offen", [](AppState& state) { return state.bearbeitungen->offene(); }),
      befehl("plugin_editor", plugin_editor),
      befehl("schriften_bauen", schriften_bauen)
          .nebenher()
          .abriss("Das Einlesen der Schriften ist abgerissen."),
      befehl("schriften_stand", [](AppState& state) { return state.schriften->stand(); }).nebenher(),
      befehl("schriften_verwerfen", [](AppState& state) { return state.schriften->verwerfen(); }).nebenher(),
  };
}

}  // namespace tamrek
