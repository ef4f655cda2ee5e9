#include "plugin/lager.h"

#include <openssl/evp.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <memory>

#include "base/bytes.h"
#include "base/datei.h"
#include "base/result.h"
#include "base/systemfehler.h"
#include "base/unicode.h"
#include "plugin/ordner.h"

namespace tamrek_plugin {
namespace {

namespace fs = std::filesystem;
using std::string;
using std::string_view;

string genannt(string_view name) {
  return "„" + string(name) + "“";
}

// Packages with models have files of gigabytes.
base::Result<string, string> sha256_hex(const fs::path& datei, const std::stop_token& stop) {
  std::error_code fehler;
  if (!fs::is_regular_file(datei, fehler))
    return std::unexpected(fehler ? base::systemfehler(fehler) : string("keine Datei"));
  std::ifstream strom(datei, std::ios::binary);
  const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> summe(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  EVP_DigestInit_ex(summe.get(), EVP_sha256(), nullptr);
  std::vector<char> stueck(256 << 10);
  while (strom && !stop.stop_requested()) {
    strom.read(stueck.data(), static_cast<std::streamsize>(stueck.size()));
    EVP_DigestUpdate(summe.get(), stueck.data(), static_cast<size_t>(strom.gcount()));
  }
  if (!stop.stop_requested() && !strom.eof()) return std::unexpected(base::systemfehler());
  string bytes(32, '\0');
  EVP_DigestFinal_ex(summe.get(), reinterpret_cast<unsigned char*>(bytes.data()), nullptr);
  return base::hex(bytes);
}

}  // namespace

fs::path wurzel(const fs::path& datenverzeichnis) {
  std::error_code egal;
  if (const char* gesetzt = std::getenv("TAMREK_PLUGINS"); gesetzt && fs::is_directory(gesetzt, egal))
    return gesetzt;
  if (const char* lokal = std::getenv("LOCALAPPDATA")) return fs::path(lokal) / "TAMREK/plugins";
  return datenverzeichnis / "plugins";
}

string gezeigt(const fs::path& pfad) {
  return base::valid_utf8(pfad.string());
}

tamrek_app::Result<Manifest> manifest_lesen(const fs::path& ordner) {
  const fs::path pfad = ordner / manifestdatei;
  const auto text = base::datei_lesen(pfad, angaben_hoechstens);
  if (!text) return scheitern(gezeigt(pfad) + " liess sich nicht lesen: " + text.error());
  auto manifest = base::from_json<Manifest>(*text);
  if (!manifest)
    return scheitern(gezeigt(pfad) + " ist kein brauchbares Manifest: " + manifest.error().text());
  TRY(manifest->pruefen());
  std::error_code egal;
  for (const auto& [feld, datei] : manifest->noetige_dateien())
    if (!fs::exists(ordner / datei, egal))
      return scheitern(genannt(manifest->name) + " nennt " + datei + " als " +
                       (manifest->art == Art::editor ? "Einstieg" : string(feld)) +
                       ", aber die Datei fehlt im Paket.");
  return std::move(*manifest);
}

tamrek_app::Result<std::vector<Pruefzeile>> pruefliste_lesen(const fs::path& ordner,
                                                             const Manifest& manifest) {
  const fs::path pfad = ordner / pruefliste;
  const auto liste = base::datei_lesen(pfad, angaben_hoechstens);
  if (!liste) return scheitern(gezeigt(pfad) + " liess sich nicht lesen: " + liste.error());
  constexpr string_view anfang = "sha256:";
  if (!manifest.pruefsumme.starts_with(anfang))
    return scheitern("Das Manifest nennt keine Prüfsumme der Form „sha256:…“.");
  const string erwartet = manifest.pruefsumme.substr(anfang.size()),
               gefunden = base::hex(base::sha256(*liste));
  if (!base::equal_ignoring_ascii_case(erwartet, gefunden))
    return scheitern("Die Prüfliste von " + genannt(manifest.name) + " passt nicht zum Manifest (erwartet " +
                     erwartet + ", gefunden " + gefunden +
                     "). Das Paket ist unterwegs verändert worden — bitte neu holen.");

  std::vector<Pruefzeile> zeilen;
  const string text = base::valid_utf8(*liste);
  for (string_view zeile : base::split(text, '\n')) {
    zeile = base::trim(zeile);
    if (zeile.empty()) continue;
    const size_t trennung = zeile.find("  ");
    if (trennung == zeile.npos)
      return scheitern("Unbrauchbare Zeile in " + string(pruefliste) + ": " + string(zeile));
    const string_view datei = zeile.substr(trennung + 2);
    TRY(im_paket(datei, pruefliste));
    zeilen.push_back({string(zeile.substr(0, trennung)), string(datei)});
  }
  return zeilen;
}

tamrek_app::Result<uint64_t> pruefsummen_pruefen(const fs::path& ordner, const Manifest& manifest,
                                                 const std::stop_token& stop) {
  const auto zeilen = TRY(pruefliste_lesen(ordner, manifest));
  for (const auto& [summe, pfad] : zeilen) {
    const auto gefunden = sha256_hex(ordner / pfad, stop);
    if (stop.stop_requested()) return scheitern(abgebrochen);
    if (!gefunden) return scheitern(pfad + " fehlt im Paket oder ist unlesbar: " + gefunden.error());
    if (!base::equal_ignoring_ascii_case(summe, *gefunden))
      return scheitern(pfad + " stimmt nicht mit der Prüfliste überein — das Paket ist beschädigt.");
  }
  return zeilen.size();
}

uint64_t groesse_von(const fs::path& ordner) {
  uint64_t bytes = 0;
  std::error_code fehler;
  for (fs::recursive_directory_iterator eintrag(ordner, fs::directory_options::skip_permission_denied,
                                                fehler);
       !fehler && eintrag != fs::recursive_directory_iterator(); eintrag.increment(fehler)) {
    struct stat angaben {};
    if (::lstat(eintrag->path().c_str(), &angaben) == 0 && !S_ISDIR(angaben.st_mode))
      bytes += static_cast<uint64_t>(angaben.st_size);
  }
  return bytes;
}

tamrek_app::Result<Geladen> Lager::laden(string_view kennung) const {
  const fs::path plugin = wurzel_ / kennung, aktuell = plugin / aktuelldatei;
  const auto text = base::datei_lesen(aktuell);
  if (!text)
    return scheitern(genannt(kennung) + " ist nicht installiert (" + gezeigt(aktuell) +
                     " liess sich nicht lesen: " + text.error() + ").");
  const string inhalt = base::valid_utf8(*text), fassung(base::trim(inhalt));
  TRY(fassung_pruefen(fassung, aktuelldatei));

  // An installation moves the old files of the same version aside just before the new ones take their place.
  std::error_code egal;
  fs::path ordner = plugin / fassung;
  if (!fs::is_directory(ordner, egal) && fs::is_directory(beiseite(ordner), egal) &&
      !fs::is_directory(ordner, egal))
    ordner = beiseite(ordner);
  if (!fs::is_directory(ordner, egal))
    return scheitern(genannt(kennung) + " verweist auf die Fassung " + fassung + ", aber " + gezeigt(ordner) +
                     " gibt es nicht.");
  auto manifest = TRY(manifest_lesen(ordner));
  if (manifest.kennung != kennung)
    return scheitern("Das Paket in " + gezeigt(ordner) + " nennt sich " + genannt(manifest.kennung) +
                     ", liegt aber unter " + genannt(kennung) + ".");
  return Geladen{std::move(ordner), std::move(manifest)};
}

std::vector<tamrek_app::Result<Geladen>> Lager::liste() const {
  std::vector<tamrek_app::Result<Geladen>> alle;
  for (const string& name : unterordner(wurzel_))
    if (!name.starts_with('.')) alle.push_back(laden(name));
  return alle;
}

std::optional<Geladen> Lager::diktatmodell() const {
  for (auto& eines : liste())
    if (eines && eines->manifest.art == Art::modell && eines->manifest.modell->zweck == "diktat")
      return std::move(*eines);
  return std::nullopt;
}

tamrek_app::Result<string> Lager::lizenzdatei(string_view kennung, string_view datei) const {
  if (std::ranges::count(lizenzdateien, datei) == 0)
    return scheitern(genannt(datei) + " ist keine Lizenzdatei eines Plugins.");
  const auto geladen = TRY(laden(kennung));
  auto text = base::datei_lesen(geladen.ordner / datei, angaben_hoechstens);
  if (!text)
    return scheitern(genannt(geladen.manifest.name) + " legt " + string(datei) + " nicht bei (" +
                     text.error() + ").");
  return base::valid_utf8(std::move(*text));
}

void Lager::reste_entfernen() const {
  std::error_code egal;
  for (const string& name : unterordner(wurzel_))
    if (name.starts_with(auf_dem_weg_hinaus)) fs::remove_all(wurzel_ / name, egal);
}

void Lager::aufraeumen() {
  const std::lock_guard einer_nach_dem_anderen(aendern_);
  reste_entfernen();
  std::error_code egal;
  for (const string& kennung : unterordner(wurzel_)) {
    const fs::path plugin = wurzel_ / kennung;
    const auto in_gebrauch = laden(kennung);
    std::vector<string> fassungen;
    for (const string& name : unterordner(plugin)) {
      if (!name.starts_with(in_arbeit))
        fassungen.push_back(name);
      else if (!in_gebrauch || in_gebrauch->ordner != plugin / name)
        fs::remove_all(plugin / name, egal);
    }
    if (fs::exists(plugin / aktuelldatei, egal)) continue;
    // It was the plugin's first installation, which either had nothing in place yet or only the name to
    // write.
    if (fassungen.empty())
      fs::remove(plugin, egal);
    else if (fassungen.size() == 1 && manifest_lesen(plugin / fassungen[0]))
      (void)base::datei_ersetzen(plugin / aktuelldatei, fassungen[0] + "\n");
  }
}

tamrek_app::Result<Entfernt> Lager::entfernen(string_view kennung) {
  TRY(kennung_pruefen(kennung, "kennung"));
  const std::lock_guard einer_nach_dem_anderen(aendern_);
  reste_entfernen();
  fs::path ordner = wurzel_ / kennung;
  std::error_code fehler;
  if (!fs::is_directory(ordner, fehler)) return scheitern(genannt(kennung) + " ist nicht installiert.");
  Entfernt entfernt{string(kennung), unterordner(ordner), groesse_von(ordner)};

  // Gone in one step: nobody finds half a plugin, even if the program ends before all files are deleted.
  const fs::path hinaus = wurzel_ / (string(auf_dem_weg_hinaus) + string(kennung));
  fs::rename(ordner, hinaus, fehler);
  if (!fehler) {
    ordner = hinaus;
    fs::remove_all(ordner, fehler);
  }
  if (fehler)
    return scheitern(
        genannt(kennung) + " liess sich nicht entfernen (" + base::systemfehler(fehler) +
        "). Wahrscheinlich benutzt QXV Vemra das Paket gerade — bitte neu starten und noch einmal "
        "versuchen. Der Ordner liegt unter " +
        gezeigt(ordner) + ".");
  return entfernt;
}

}  // namespace tamrek_plugin
