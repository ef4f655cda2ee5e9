#include <fcntl.h>
#include <unistd.h>
#include <zip.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <memory>

#include "base/datei.h"
#include "base/result.h"
#include "base/systemfehler.h"
#include "base/unicode.h"
#include "plugin/lager.h"
#include "plugin/ordner.h"

namespace tamrek_plugin {
namespace {

namespace fs = std::filesystem;
using std::string;
using std::string_view;

constexpr uint64_t entpackt_hoechstens = 4'000'000'000;
constexpr uint64_t manifest_hoechstens = 4 << 20;

struct Schliessen {
  void operator()(zip_t* archiv) const { zip_discard(archiv); }
  void operator()(zip_file_t* datei) const { zip_fclose(datei); }
};

// The library's own words are English.
string zipfehler(zip_error_t* fehler) {
  if (zip_error_system_type(fehler) == ZIP_ET_SYS && zip_error_code_system(fehler) != 0)
    return base::systemfehler(zip_error_code_system(fehler));
  switch (zip_error_code_zip(fehler)) {
    case ZIP_ER_NOZIP:
      return "keine Zip-Datei";
    case ZIP_ER_NOPASSWD:
    case ZIP_ER_ENCRNOTSUPP:
      return "mit Kennwort verschlüsselt";
    default:
      return "die Datei ist beschädigt";
  }
}

class Archiv {
public:
  static tamrek_app::Result<Archiv> oeffnen(const fs::path& pfad) {
    std::ifstream lesbar(pfad, std::ios::binary);
    if (!lesbar) return scheitern(gezeigt(pfad) + " liess sich nicht öffnen: " + base::systemfehler());
    int grund = 0;
    Archiv archiv;
    archiv.zip_.reset(zip_open(pfad.c_str(), ZIP_RDONLY, &grund));
    if (archiv.zip_) return archiv;
    zip_error_t fehler;
    zip_error_init_with_code(&fehler, grund);
    const string text = zipfehler(&fehler);
    zip_error_fini(&fehler);
    return scheitern(gezeigt(pfad) + " ist kein brauchbares Archiv: " + text);
  }

  int64_t anzahl() const { return zip_get_num_entries(zip_.get(), 0); }
  int64_t nummer(string_view name) const { return zip_name_locate(zip_.get(), string(name).c_str(), 0); }
  string name(int64_t nummer) const {
    const char* name = zip_get_name(zip_.get(), static_cast<uint64_t>(nummer), 0);
    return base::valid_utf8(name ? name : "");
  }

  struct Eintrag {
    std::unique_ptr<zip_file_t, Schliessen> datei;
    uint64_t groesse = 0;  // as the archive says
  };
  base::Result<Eintrag, string> eintrag(int64_t nummer) const {
    zip_stat_t angaben;
    zip_stat_init(&angaben);
    const auto i = static_cast<uint64_t>(nummer);
    if (zip_stat_index(zip_.get(), i, 0, &angaben) != 0)
      return std::unexpected(zipfehler(zip_get_error(zip_.get())));
    // Other methods take gigabytes of memory when a file asks for it.
    if (angaben.comp_method != ZIP_CM_STORE && angaben.comp_method != ZIP_CM_DEFLATE)
      return std::unexpected("nur unkomprimiert oder mit Deflate gepackt");
    Eintrag eintrag{std::unique_ptr<zip_file_t, Schliessen>(zip_fopen_index(zip_.get(), i, 0)), angaben.size};
    if (!eintrag.datei) return std::unexpected(zipfehler(zip_get_error(zip_.get())));
    return eintrag;
  }

private:
  std::unique_ptr<zip_t, Schliessen> zip_;
};

// What the archive says about the size is no more than a claim, which must hold to the byte.
base::Result<void, string> auspacken(const Archiv::Eintrag& eintrag,
                                     const std::function<bool(string_view)>& schreiben) {
  char stueck[64 << 10];
  for (uint64_t gelesen = 0;;) {
    const int64_t bytes = zip_fread(eintrag.datei.get(), stueck, sizeof stueck);
    if (bytes < 0) return std::unexpected(zipfehler(zip_file_get_error(eintrag.datei.get())));
    if (bytes == 0) return {};
    gelesen += static_cast<uint64_t>(bytes);
    if (gelesen > eintrag.groesse) return std::unexpected("größer als angegeben");
    if (!schreiben({stueck, static_cast<size_t>(bytes)})) return std::unexpected(base::systemfehler());
  }
}

tamrek_app::Result<string> manifest_text(const Archiv& archiv) {
  const string datei(manifestdatei);
  const int64_t nummer = archiv.nummer(datei);
  auto eintrag = nummer < 0 ? std::unexpected(string()) : archiv.eintrag(nummer);
  if (!eintrag) return scheitern("Im Archiv fehlt " + datei + " — das ist kein QXV Vemra-Plugin.");
  string text;
  auto gelesen = eintrag->groesse > manifest_hoechstens
                     ? std::unexpected(string("zu groß"))
                     : auspacken(*eintrag, [&](string_view stueck) { return text.append(stueck), true; });
  if (gelesen && !base::is_valid_utf8(text)) gelesen = std::unexpected("kein UTF-8");
  if (!gelesen) return scheitern(datei + " im Archiv liess sich nicht lesen: " + gelesen.error());
  return text;
}

tamrek_app::Result<void> ordner_anlegen(const fs::path& ordner) {
  std::error_code fehler;
  fs::create_directories(ordner, fehler);
  if (fehler) return scheitern(gezeigt(ordner) + " liess sich nicht anlegen: " + base::systemfehler(fehler));
  return {};
}

tamrek_app::Result<void> alles_auspacken(const Archiv& archiv, const fs::path& ordner, Eingespielt& paket,
                                         const std::stop_token& stop) {
  for (int64_t i = 0; i < archiv.anzahl(); ++i) {
    const auto eintrag = archiv.eintrag(i);
    if (!eintrag)
      return scheitern("Eintrag " + std::to_string(i) + " im Archiv ist unlesbar: " + eintrag.error());
    string name = base::replace_all(archiv.name(i), "\\", "/");
    const bool ist_ordner = name.ends_with('/');
    while (name.ends_with('/')) name.pop_back();
    if (name.empty()) continue;
    TRY(im_paket(name, "Archiveintrag"));
    const fs::path ziel = ordner / name;
    if (ist_ordner) {
      TRY(ordner_anlegen(ziel));
      continue;
    }
    if (eintrag->groesse > entpackt_hoechstens - paket.bytes)
      return scheitern("Das Archiv ist entpackt grösser als " + std::to_string(entpackt_hoechstens >> 20) +
                       " MB — das nimmt QXV Vemra nicht an.");
    paket.bytes += eintrag->groesse;
    TRY(ordner_anlegen(ziel.parent_path()));
    std::ofstream datei(ziel, std::ios::binary);
    if (const string grund = datei ? "" : base::systemfehler(); !grund.empty())
      return scheitern(gezeigt(ziel) + " liess sich nicht schreiben: " + grund);
    auto ausgepackt = auspacken(*eintrag, [&](string_view stueck) {
      return !stop.stop_requested() &&
             datei.write(stueck.data(), static_cast<std::streamsize>(stueck.size()));
    });
    if (stop.stop_requested()) return scheitern(abgebrochen);
    datei.close();
    if (ausgepackt && !datei) ausgepackt = std::unexpected(base::systemfehler());
    if (!ausgepackt) return scheitern(name + " liess sich nicht entpacken: " + ausgepackt.error());
    ++paket.dateizahl;
  }
  return {};
}

tamrek_app::Result<void> vollstaendig(const fs::path& ordner, const Manifest& manifest,
                                      string_view manifest_text) {
  // An archive can hold two files of one name, of which only the first was checked.
  if (base::datei_lesen(ordner / manifestdatei, manifest_hoechstens) != manifest_text)
    return scheitern(string(manifestdatei) + " im Archiv ist unbrauchbar: mehrfach vorhanden");
  static constexpr std::pair<string_view, string_view> namen[] = {{"einstieg", "Einstiegsseite"},
                                                                  {"gewichte", "Gewichte"},
                                                                  {"wortschatz", "Wortschatz"},
                                                                  {"aufbau", "Aufbau"}};
  std::error_code egal;
  for (const auto& [feld, datei] : manifest.noetige_dateien()) {
    if (fs::is_regular_file(ordner / datei, egal)) continue;
    const auto name = std::ranges::find(namen, feld, &std::pair<string_view, string_view>::first)->second;
    return scheitern("Im Archiv fehlt " + string(name) + " (" + datei + ") — das Paket ist unvollständig.");
  }
  return {};
}

// Everything unpacked must be on disk before the names lead to it, or a power failure leaves empty files.
void auf_die_platte(const fs::path& ordner) {
  const int fd = ::open(ordner.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (fd < 0) return;
  ::syncfs(fd);
  ::close(fd);
}

}  // namespace

tamrek_app::Result<void> Lager::an_seinen_platz(const fs::path& neu, const fs::path& ziel,
                                                const Manifest& manifest) const {
  std::error_code fehler;
  if (fs::exists(ziel, fehler)) {
    fs::remove_all(beiseite(ziel), fehler);
    fs::rename(ziel, beiseite(ziel), fehler);
    if (fehler)
      return scheitern("Die Fassung " + manifest.fassung + " liegt schon da und liess sich nicht ersetzen (" +
                       base::systemfehler(fehler) +
                       "). Wahrscheinlich benutzt QXV Vemra sie gerade — bitte neu starten und noch einmal "
                       "einspielen. Das entpackte Paket liegt bereit unter " +
                       gezeigt(neu) + ".");
  }
  fs::rename(neu, ziel, fehler);
  if (!fehler) return {};
  std::error_code egal;
  fs::rename(beiseite(ziel), ziel, egal);
  return scheitern(gezeigt(neu) + " liess sich nicht an seinen Platz legen: " + base::systemfehler(fehler));
}

tamrek_app::Result<Eingespielt> Lager::einspielen(const fs::path& pfad, std::stop_token stop,
                                                  const Zulassen& zulassen) {
  const auto archiv = TRY(Archiv::oeffnen(pfad));
  const string text = TRY(manifest_text(archiv));
  auto gelesen = base::from_json<Manifest>(text);
  if (!gelesen)
    return scheitern(string(manifestdatei) + " im Archiv ist unbrauchbar: " + gelesen.error().text());
  TRY(gelesen->pruefen());
  Eingespielt paket{.manifest = std::move(*gelesen)};
  const Manifest& manifest = paket.manifest;

  const std::lock_guard einer_nach_dem_anderen(aendern_);
  if (zulassen) TRY(zulassen(manifest));
  reste_entfernen();
  const fs::path plugin = wurzel_ / manifest.kennung, neu = plugin / (string(in_arbeit) + manifest.fassung);
  TRY(ordner_anlegen(plugin));
  std::error_code egal;
  fs::remove_all(neu, egal);
  auto geprueft = [&]() -> tamrek_app::Result<uint64_t> {
    TRY(alles_auspacken(archiv, neu, paket, stop));
    const uint64_t dateien = TRY(pruefsummen_pruefen(neu, manifest, stop));
    TRY(vollstaendig(neu, manifest, text));
    return dateien;
  }();
  if (!geprueft) {
    fs::remove_all(neu, egal);
    fs::remove(plugin, egal);  // unless an earlier version is in it
    return std::unexpected(std::move(geprueft).error());
  }
  paket.geprueft = *geprueft;
  auf_die_platte(neu);
  TRY(an_seinen_platz(neu, plugin / manifest.fassung, manifest));
  if (auto geschrieben = base::datei_ersetzen(plugin / aktuelldatei, manifest.fassung + "\n"); !geschrieben)
    return scheitern(string(aktuelldatei) + " liess sich nicht schreiben: " + geschrieben.error());

  for (const string& name : unterordner(plugin)) {
    if (name.starts_with(in_arbeit))
      fs::remove_all(plugin / name, egal);
    else if (name != manifest.fassung)
      paket.weitere_fassungen.push_back(name);
  }
  return paket;
}

}  // namespace tamrek_plugin
