#include "plugin/manifest.h"

#include <algorithm>
#include <set>

#include "base/unicode.h"

namespace tamrek_plugin {
namespace {

using std::string;
using std::string_view;
using tamrek_app::Recht;

constexpr uint32_t vertrag_hoechstens = 2;  // the newest kind of plugin that this program knows

constexpr string_view kleine = "abcdefghijklmnopqrstuvwxyz";
constexpr string_view kleine_und_ziffern = "abcdefghijklmnopqrstuvwxyz0123456789";
constexpr string_view fuer_kennungen = "abcdefghijklmnopqrstuvwxyz0123456789-";
constexpr string_view fuer_symbole = "abcdefghijklmnopqrstuvwxyz-";
constexpr string_view fuer_fassungen = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789.+-_";

std::unexpected<tamrek_app::ApiError> unbrauchbar(const string& warum) {
  return scheitern("Das Plugin-Manifest ist unbrauchbar: " + warum);
}

string genannt(string_view name) {
  return "„" + string(name) + "“";
}

std::unexpected<tamrek_app::ApiError> falsche_zeichen(string_view wert, string_view feld) {
  return unbrauchbar(genannt(feld) + " enthält Zeichen, die dort nicht stehen dürfen (" + string(wert) +
                     ").");
}

tamrek_app::Result<void> nur(string_view wert, string_view erlaubt, size_t hoechstens, string_view feld) {
  if (wert.empty() || wert.size() > hoechstens)
    return unbrauchbar(genannt(feld) + " ist leer oder länger als " + std::to_string(hoechstens) +
                       " Zeichen.");
  if (wert.find_first_not_of(erlaubt) != wert.npos) return falsche_zeichen(wert, feld);
  return {};
}

// The user knows plugins by their names, so they look like what they are.
bool ist_lesbar(string_view name) {
  return std::ranges::none_of(base::chars(name), [](char32_t c) {
    return c < 0x20 || (c >= 0x7f && c <= 0x9f) || base::turns_text(c);
  });
}

bool ist_titel(string_view titel) {
  return !base::blank(titel) && base::char_count(titel) <= 60 && ist_lesbar(titel);
}

tamrek_app::Result<void> ui_pruefen(const Manifest& manifest) {
  const PluginUi& ui = *manifest.ui;
  if (manifest.vertrag != 2 || ui.vertrag != 1 || manifest.art != Art::editor ||
      !manifest.schema.starts_with("plug") || manifest.schema.size() < 5 || ui.beitraege.empty() ||
      ui.beitraege.size() > 16)
    return scheitern("UI-Vertrag 1 benötigt ein eigenes plug…-Schema und 1–16 Beiträge.");

  static constexpr string_view orte[] = {"sidebar", "mail-kontext", "einstellungen", "werkzeugleiste"};
  std::set<string_view> kennungen;
  for (const UiBeitrag& beitrag : ui.beitraege) {
    TRY(nur(beitrag.id, fuer_kennungen, 40, "ui.id"));
    if (!kennungen.insert(beitrag.id).second || std::ranges::count(orte, beitrag.ort) == 0 ||
        !ist_titel(beitrag.titel))
      return scheitern("Ungültiger oder doppelter UI-Beitrag.");
    if (beitrag.ort == "mail-kontext" &&
        std::ranges::count(manifest.rechte_, base::text_of(Recht::mail_lesen)) == 0)
      return scheitern("Mail-Kontext benötigt das Recht mail-lesen.");
    TRY(nur(beitrag.icon, fuer_symbole, 50, "ui.icon"));
    TRY(im_paket(beitrag.seite, "ui.seite"));
    if (!beitrag.seite.ends_with(".html")) return scheitern("Eine Plugin-Seite muss auf .html enden.");
  }
  return {};
}

tamrek_app::Result<void> art_pruefen(const Manifest& manifest) {
  if (manifest.art == Art::editor) {
    TRY(nur(manifest.schema, kleine, 20, "schema"));
    TRY(im_paket(manifest.einstieg, "einstieg"));
    if (!manifest.einstieg.ends_with(".html")) return unbrauchbar("„einstieg“ ist keine .html-Seite.");
    return {};
  }
  if (!manifest.schema.empty() || !manifest.einstieg.empty())
    return scheitern(
        "Ein Modell-Plugin darf weder „schema“ noch „einstieg“ nennen — es hat keine Seite und bekommt "
        "keinen "
        "eigenen Ursprung.");
  if (!manifest.modell) return unbrauchbar("art ist „modell“, aber „modell“ fehlt.");
  TRY(nur(manifest.modell->zweck, kleine, 20, "modell.zweck"));
  for (const auto& [feld, pfad] : manifest.noetige_dateien()) TRY(im_paket(pfad, "modell." + string(feld)));
  return {};
}

tamrek_app::Result<void> rechte_pruefen(const std::vector<string>& rechte) {
  std::vector<string> alle;
  for (const auto& [recht, text] : enum_texts(Recht{}))
    if (recht != Recht::dokumente_bearbeiten) alle.emplace_back(text);
  for (const string& recht : rechte) {
    if (std::ranges::count(alle, recht) != 0) continue;
    return scheitern("Das Plugin-Manifest verlangt das Recht " + genannt(recht) +
                     ", das es nicht gibt.                      Bekannt sind: " + base::join(alle, ", ") +
                     ".");
  }
  return {};
}

}  // namespace

std::unexpected<tamrek_app::ApiError> scheitern(const string& satz) {
  return std::unexpected(tamrek_app::ApiError::ablage(satz));
}

tamrek_app::Result<void> kennung_pruefen(string_view kennung, string_view feld) {
  return nur(kennung, fuer_kennungen, 40, feld);
}

tamrek_app::Result<void> fassung_pruefen(string_view fassung, string_view feld) {
  TRY(nur(fassung, fuer_fassungen, 60, feld));
  if (fassung.starts_with('.') || fassung.starts_with("aktuell.txt")) return falsche_zeichen(fassung, feld);
  return {};
}

tamrek_app::Result<void> im_paket(string_view pfad, string_view feld) {
  if (pfad.empty()) return unbrauchbar(genannt(feld) + " fehlt.");
  if (pfad.size() > 200)
    return unbrauchbar(genannt(feld) + " ist zu lang (" + string(base::first_chars(pfad, 60)) + " …).");
  const auto abschnitte = base::split(pfad, '/');
  if (pfad.find_first_of(string_view("\\:\0", 3)) != pfad.npos ||
      std::ranges::any_of(abschnitte, [](string_view a) { return a.empty() || a == "." || a == ".."; }))
    return unbrauchbar(genannt(feld) + " ist kein Pfad im Paket (" + string(pfad) + ").");
  return {};
}

tamrek_app::Result<void> Manifest::pruefen() const {
  if (ui) TRY(ui_pruefen(*this));
  TRY(kennung_pruefen(kennung, "kennung"));
  if (kennung.starts_with('-') || kennung.ends_with('-'))
    return unbrauchbar("„kennung“ fängt oder endet mit einem Strich.");
  TRY(fassung_pruefen(fassung, "fassung"));
  TRY(art_pruefen(*this));
  TRY(rechte_pruefen(rechte_));
  for (const string& endung : endungen) TRY(nur(endung, kleine_und_ziffern, 8, "endungen"));
  for (const auto& [endung, pfad] : vorlagen) {
    TRY(nur(endung, kleine_und_ziffern, 8, "vorlagen"));
    TRY(im_paket(pfad, "vorlagen"));
  }
  if (base::blank(name) || name.size() > 60) return unbrauchbar("„name“ fehlt oder ist zu lang.");
  if (!ist_lesbar(name)) return unbrauchbar("„name“ enthält Zeichen, die man nicht sieht.");
  if (vertrag < 1 || vertrag > vertrag_hoechstens)
    return scheitern(genannt(name) + " ist für eine andere Fassung von QXV Vemra gebaut (Plugin-Vertrag " +
                     std::to_string(vertrag) + ", QXV Vemra spricht " + std::to_string(vertrag_hoechstens) +
                     "). Bitte das passende Paket installieren.");
  return {};
}

std::vector<Recht> Manifest::rechte() const {
  std::vector<Recht> bekannte;
  // It gets them by its place, whatever its manifest asks for.
  if (schema == "editor") bekannte.push_back(Recht::dokumente_bearbeiten);
  for (const string& text : rechte_)
    if (const auto recht = base::enum_from<Recht>(text); recht && std::ranges::count(bekannte, *recht) == 0)
      bekannte.push_back(*recht);
  return bekannte;
}

bool Manifest::bearbeitet(string_view dateiname) const {
  const auto endung = endung_von(dateiname);
  return endung && std::ranges::count(endungen, *endung) != 0;
}

std::optional<string> Manifest::vorlage(string_view endung) const {
  const auto gefunden = vorlagen.find(base::lower_ascii(endung));
  if (gefunden == vorlagen.end()) return std::nullopt;
  return gefunden->second;
}

std::vector<std::pair<string_view, string>> Manifest::noetige_dateien() const {
  if (art == Art::editor) return {{"einstieg", einstieg}};
  if (!modell) return {};
  return {{"gewichte", modell->gewichte}, {"wortschatz", modell->wortschatz}, {"aufbau", modell->aufbau}};
}

std::optional<string> endung_von(string_view dateiname) {
  dateiname = base::trim(dateiname);
  const size_t punkt = dateiname.rfind('.');
  if (punkt == 0 || punkt == dateiname.npos) return std::nullopt;
  string endung = base::lower_ascii(dateiname.substr(punkt + 1));
  if (endung.empty() || endung.size() > 8 || endung.find_first_not_of(kleine_und_ziffern) != endung.npos)
    return std::nullopt;
  return endung;
}

string ursprung(string_view schema) {
  return schema.empty() ? "" : string(schema) + "://localhost";
}

}  // namespace tamrek_plugin
