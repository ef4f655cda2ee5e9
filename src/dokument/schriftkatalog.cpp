#include "dokument/schriftkatalog.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <memory>
#include <set>

#include "base/bytes.h"
#include "base/datei.h"
#include "base/indented_json.h"
#include "base/result.h"
#include "base/systemfehler.h"
#include "base/try.h"
#include "base/unicode.h"
#include "dokument/schnitte.h"

namespace tamrek_dokument::schriftkatalog {
namespace {

namespace fs = std::filesystem;
using std::string;
using std::string_view;

constexpr size_t dateien_hoechstens = 4000;
constexpr uint64_t datei_mindestens = 64, datei_bytes_hoechstens = 64 << 20;
constexpr size_t klagen_hoechstens = 20;

constexpr string_view anfang_dateien = "window[\"__fonts_files\"] = [";
constexpr string_view anfang_familien = "window[\"__fonts_infos\"] = [";
constexpr string_view anfang_bereiche = "window[\"__fonts_ranges\"] = [";
constexpr string_view anfang_auswahl = "window[\"g_fonts_selection_bin\"] = \"";

// ---- the package's own list

std::optional<string_view> zwischen(string_view text, string_view anfang, string_view ende) {
  const size_t a = text.find(anfang);
  if (a == text.npos) return std::nullopt;
  text.remove_prefix(a + anfang.size());
  const size_t e = text.find(ende);
  if (e == text.npos) return std::nullopt;
  return text.substr(0, e);
}

struct Bestand {
  std::vector<string> dateien;
  std::vector<string_view> saetze;
  std::set<string> familien;  // in lower case
  string_view bereiche, auswahl;
};

template <class F>
void teilen(string_view text, char trenner, F tun) {
  while (true) {
    const size_t ende = std::min(text.find(trenner), text.size());
    tun(text.substr(0, ende));
    if (ende == text.size()) return;
    text.remove_prefix(ende + 1);
  }
}

base::Result<Bestand> bestand_lesen(string_view text) {
  Bestand bestand;
  const auto dateien = zwischen(text, anfang_dateien, "];");
  if (!dateien) return std::unexpected("In AllFonts.js fehlt __fonts_files.");
  teilen(*dateien, '"', [&](string_view name) {
    if (!base::blank(name) && name.find_first_of(",\n") == name.npos) bestand.dateien.emplace_back(name);
  });
  const auto familien = zwischen(text, anfang_familien, "];");
  if (!familien) return std::unexpected("In AllFonts.js fehlt __fonts_infos.");
  teilen(*familien, '\n', [&](string_view zeile) {
    zeile = base::trim(zeile);
    while (zeile.ends_with(',')) zeile.remove_suffix(1);
    if (zeile.size() < 2 || !zeile.starts_with('[') || !zeile.ends_with(']')) return;
    const string_view satz = zeile.substr(1, zeile.size() - 2);
    bestand.saetze.push_back(satz);
    string_view familie = satz.substr(std::min(satz.find('"'), satz.size()));
    if (!familie.empty()) familie.remove_prefix(1);
    bestand.familien.insert(base::lower(familie.substr(0, familie.find('"'))));
  });
  if (bestand.saetze.empty()) return std::unexpected("__fonts_infos in AllFonts.js ist leer.");
  bestand.bereiche = zwischen(text, anfang_bereiche, "];").value_or("");
  bestand.auswahl = zwischen(text, anfang_auswahl, "\"").value_or("");
  return bestand;
}

// ---- the new list

// By style, regular, italic, bold and both: the file and the face in it.
using Familie = std::array<std::optional<std::pair<uint32_t, uint32_t>>, 4>;

string familienzeile(const string& name, const Familie& familie) {
  string zeile = "[\"";
  for (const char c : name) {
    if (c == '\\' || c == '"') zeile += '\\';
    zeile += c;
  }
  zeile += '"';
  for (const auto& stil : familie)
    zeile += stil ? "," + std::to_string(stil->first) + "," + std::to_string(stil->second) : ",-1,-1";
  return zeile + "]";
}

// Whatever doesn't belong to Base64 is skipped.
string auswahl_lesen(string_view text) {
  string rein;
  for (const char c : text)
    if (std::isalnum(static_cast<unsigned char>(c)) || c == '+' || c == '/') rein += c;
  if (rein.size() % 4 == 1) rein.pop_back();
  rein.append((4 - rein.size() % 4) % 4, '=');
  return base::base64_decode(rein).value_or("");
}

base::Result<string> auswahl_ergaenzen(string_view paket, uint64_t neue, string_view saetze) {
  string auswahl = auswahl_lesen(paket);
  if (auswahl.size() < 4)
    return std::unexpected("Die Schriftliste in AllFonts.js ist zu kurz für ihre Satzzahl.");
  uint64_t anzahl = neue;
  for (int i = 0; i < 4; ++i) anzahl += uint64_t{static_cast<unsigned char>(auswahl[i])} << (8 * i);
  if (anzahl > UINT32_MAX) return std::unexpected("Zu viele Schriften für eine Schriftliste.");
  for (int i = 0; i < 4; ++i) auswahl[i] = static_cast<char>(anzahl >> (8 * i) & 0xff);
  return auswahl.append(saetze);
}

string mit_nullen(size_t zahl, size_t stellen) {
  string text = std::to_string(zahl);
  if (text.size() < stellen) text.insert(0, stellen - text.size(), '0');
  return text;
}

// ---- what is kept

struct Abgelegt {
  string generation, paket, summe;
  std::vector<Eintrag> dateien;
  uint64_t neue_familien = 0, neue_dateien = 0;
  FIELDS(generation, paket, summe, dateien, neue_familien, neue_dateien)
};
constexpr const char* katalogdatei = "AllFonts.js";
constexpr const char* listendatei = "dateien.json";

// ---- the key

constexpr size_t schluessellaenge = 16, verkleidete_bytes = 32;

// All keys with which the first bytes become the beginning of a font. Behind them the directory of its tables
// goes on in the clear, so most of what they must say is known.
std::set<string> moegliche_schluessel(string_view schrift) {
  static constexpr string_view tabellen[] = {
      "BASE", "CBDT", "CBLC", "CFF ", "CFF2", "COLR", "CPAL", "DSIG", "EBDT", "EBLC", "FFTM", "GDEF",
      "GPOS", "GSUB", "HVAR", "JSTF", "LTSH", "MATH", "MVAR", "OS/2", "PCLT", "STAT", "SVG ", "TSI0",
      "VDMX", "VORG", "VVAR", "avar", "cmap", "cvt ", "fpgm", "fvar", "gasp", "glyf", "gvar", "hdmx",
      "head", "hhea", "hmtx", "kern", "loca", "maxp", "meta", "name", "post", "prep", "vhea", "vmtx"};
  std::set<string> moegliche;
  const string_view dritte = ausschnitt(schrift, 44, 4);
  for (const uint32_t art : {0x00010000u, 0x4f54544fu, 0x74727565u})
    for (uint32_t zahl_der = 3; zahl_der < 64; ++zahl_der) {
      uint32_t bits = 0;
      while (2u << bits <= zahl_der) ++bits;
      const uint32_t suchbereich = 16u << bits;
      string kopf;
      for (const auto& [wert, bytes] :
           {std::pair{art, 4}, {zahl_der, 2}, {suchbereich, 2}, {bits, 2}, {16 * zahl_der - suchbereich, 2}})
        for (int i = bytes - 1; i >= 0; --i) kopf += static_cast<char>(wert >> (8 * i) & 0xff);
      string klar(schrift.substr(0, verkleidete_bytes));
      string schluessel = kopf;
      for (size_t i = 0; i < kopf.size(); ++i) schluessel[i] ^= klar[i];
      schluessel.resize(schluessellaenge);
      verkleiden(klar, schluessel);
      // The first table lies where its entry says, and has the sum that stands there.
      const uint32_t ab = zahl(klar, 20, 4), laenge = zahl(klar, 24, 4);
      if (ab < 12 + 16 * zahl_der || ab % 4 || laenge == 0) continue;
      const string_view tabelle = ausschnitt(schrift, ab, laenge);
      if (tabelle.empty()) continue;
      uint32_t summe = 0;
      for (size_t i = 0; i < tabelle.size(); ++i)
        summe += uint32_t{static_cast<unsigned char>(tabelle[i])} << (24 - 8 * (i % 4));
      if (summe != zahl(klar, 16, 4)) continue;
      // The same four bytes of the key hide the names of the first two tables, which are in order.
      for (const string_view erste : tabellen) {
        for (size_t i = 0; i < 4; ++i) schluessel[12 + i] = static_cast<char>(schrift[12 + i] ^ erste[i]);
        string zweite(schrift.substr(28, 4));
        verkleiden(zweite, string_view(schluessel).substr(12));
        if (erste < zweite && zweite < dritte && std::ranges::count(tabellen, zweite))
          moegliche.insert(schluessel);
      }
    }
  return moegliche;
}

struct Muster {
  void operator()(FcPattern* muster) const { FcPatternDestroy(muster); }
  void operator()(FcObjectSet* felder) const { FcObjectSetDestroy(felder); }
  void operator()(FcFontSet* schriften) const { FcFontSetDestroy(schriften); }
};

bool ist_schriftdatei(const fs::path& datei) {
  const string endung = base::lower_ascii(datei.extension().string());
  std::error_code fehler;
  return (endung == ".ttf" || endung == ".otf" || endung == ".ttc" || endung == ".otc") &&
         fs::is_regular_file(datei, fehler);
}

std::vector<fs::path> ordner_der_umgebung() {
  std::vector<fs::path> alle;
  if (const char* system = std::getenv("WINDIR")) alle.push_back(fs::path(system) / "Fonts");
  if (const char* eigene = std::getenv("LOCALAPPDATA"))
    alle.push_back(fs::path(eigene) / "Microsoft" / "Windows" / "Fonts");
  return alle;
}

bool hat_umgebung() {
  return std::getenv("WINDIR") || std::getenv("LOCALAPPDATA");
}

}  // namespace

std::vector<fs::path> ordner() {
  std::vector<fs::path> alle = ordner_der_umgebung();
  if (!hat_umgebung())
    if (FcStrList* liste = FcConfigGetFontDirs(nullptr)) {
      while (const FcChar8* name = FcStrListNext(liste))
        alle.emplace_back(reinterpret_cast<const char*>(name));
      FcStrListDone(liste);
    }
  // Folders inside others say nothing new.
  std::ranges::sort(alle);
  std::vector<fs::path> oberste;
  std::error_code fehler;
  for (const fs::path& einer : alle)
    if (fs::is_directory(einer, fehler) &&
        (oberste.empty() || !einer.string().starts_with(oberste.back().string() + "/")))
      oberste.push_back(einer);
  return oberste;
}

std::vector<fs::path> dateien() {
  std::set<fs::path> alle;
  std::error_code fehler;
  for (const fs::path& einer : ordner_der_umgebung())
    for (fs::directory_iterator i(einer, fehler); !fehler && i != fs::directory_iterator();
         i.increment(fehler))
      if (ist_schriftdatei(i->path())) alle.insert(i->path());
  if (!hat_umgebung()) {
    const std::unique_ptr<FcPattern, Muster> jede(FcPatternCreate());
    const std::unique_ptr<FcObjectSet, Muster> felder(FcObjectSetBuild(FC_FILE, nullptr));
    const std::unique_ptr<FcFontSet, Muster> schriften(FcFontList(nullptr, jede.get(), felder.get()));
    for (int i = 0; schriften && i < schriften->nfont; ++i) {
      FcChar8* name = nullptr;
      if (FcPatternGetString(schriften->fonts[i], FC_FILE, 0, &name) == FcResultMatch &&
          ist_schriftdatei(reinterpret_cast<const char*>(name)))
        alle.emplace(reinterpret_cast<const char*>(name));
    }
  }
  return {alle.begin(), alle.end()};
}

base::Result<Katalog> erzeugen(string_view paketliste, const fs::path& paketschriften,
                               const std::vector<fs::path>& dateien, const string& kennzeichen,
                               const Fortschritt& fortschritt) {
  if (kennzeichen.empty() || kennzeichen.size() > 16 ||
      kennzeichen.find_first_not_of("0123456789abcdefghijklmnopqrstuvwxyz") != kennzeichen.npos)
    return std::unexpected("„" + kennzeichen +
                           "“ taugt nicht als Kennzeichen eines Katalogs — erlaubt sind a–z und 0–9.");
  const Bestand bestand = TRY(bestand_lesen(paketliste));
  Katalog katalog;
  for (const string& name : bestand.dateien)
    katalog.dateien.push_back(
        {kennzeichen + "/" + name, base::valid_utf8((paketschriften / name).string()), true});

  std::map<string, Familie> familien;
  string saetze;
  uint64_t neue_schnitte = 0;
  const auto klagen = [&](const string& klage) {
    if (katalog.klagen.size() < klagen_hoechstens) katalog.klagen.push_back(klage);
  };
  const size_t alle = std::min(dateien.size(), dateien_hoechstens);
  for (size_t i = 0; i < alle; ++i) {
    if (fortschritt) fortschritt(i, alle);
    const string pfad = base::valid_utf8(dateien[i].string());
    std::error_code fehler;
    const uint64_t groesse = fs::file_size(dateien[i], fehler);
    if (fehler || groesse < datei_mindestens || groesse > datei_bytes_hoechstens) continue;
    const auto inhalt = base::datei_lesen(dateien[i]);
    if (!inhalt || pfad != dateien[i].string()) {  // by its shown name it would not be found again
      klagen(pfad + " liess sich nicht lesen");
      continue;
    }
    auto schnitte = schnitte_lesen(*inhalt, static_cast<uint32_t>(katalog.dateien.size()));
    if (!schnitte) {
      klagen(pfad + ": " + schnitte.error());
      continue;
    }
    std::erase_if(*schnitte,
                  [&](const Schnitt& s) { return bestand.familien.contains(base::lower(s.familie)); });
    if (schnitte->empty()) continue;
    katalog.dateien.push_back({"", pfad, false});
    ++katalog.neue_dateien;
    neue_schnitte += schnitte->size();
    for (const Schnitt& schnitt : *schnitte) {
      auto& stil = familien[schnitt.familie][schnitt.kursiv + 2 * schnitt.fett];
      if (!stil) stil = {schnitt.datei, schnitt.nummer};
      saetze += satz_schreiben(schnitt, pfad);
    }
  }
  katalog.neue_familien = familien.size();
  const size_t stellen = katalog.dateien.size() < 1000 ? 3 : 4;
  for (size_t i = bestand.dateien.size(); i < katalog.dateien.size(); ++i)
    katalog.dateien[i].id = kennzeichen + "/" + mit_nullen(i, stellen);

  string& text = katalog.text;
  text.reserve(paketliste.size() + 65'536);
  text.append("window[\"__all_fonts_js_version__\"] = 2;\n\n").append(anfang_dateien) += '\n';
  for (size_t i = 0; i < katalog.dateien.size(); ++i)
    text += "\"" + katalog.dateien[i].id + (i + 1 < katalog.dateien.size() ? "\",\n" : "\"\n");
  text.append("];\n\n").append(anfang_familien) += '\n';
  string_view davor;
  const auto zeile = [&](const string& eine) {
    text.append(davor) += eine;
    davor = ",\n";
  };
  for (const string_view satz : bestand.saetze) zeile("[" + string(satz) + "]");
  for (const auto& [name, familie] : familien) zeile(familienzeile(name, familie));
  text.append("\n];\n\n").append(anfang_bereiche) += '\n';
  text.append(bestand.bereiche).append("];\n\n").append(anfang_auswahl);
  text += base::base64_encode(TRY(auswahl_ergaenzen(bestand.auswahl, neue_schnitte, saetze))) + "\";\n";
  return katalog;
}

string kennzeichen(int64_t jetzt) {
  static std::atomic<uint32_t> lauf = 0;
  const auto zur_basis_36 = [](uint64_t wert) {
    string text;
    for (; wert; wert /= 36) text.insert(text.begin(), "0123456789abcdefghijklmnopqrstuvwxyz"[wert % 36]);
    return text;
  };
  return "k" + zur_basis_36(static_cast<uint64_t>(std::abs(jetzt))) + zur_basis_36(lauf++ % 36);
}

string paket_summe(string_view paketliste) {
  return base::hex(base::sha256(paketliste)).substr(0, 16);
}

base::Result<void> ablegen(const fs::path& wurzel, const Katalog& katalog, const string& kennzeichen,
                           const string& paket, const string& summe) {
  std::error_code fehler;
  fs::create_directories(wurzel, fehler);
  if (fehler)
    return std::unexpected(wurzel.string() + " liess sich nicht anlegen: " + base::systemfehler(fehler));
  const Abgelegt liste{kennzeichen,         paket, summe, katalog.dateien, katalog.neue_familien,
                       katalog.neue_dateien};
  for (const auto& [name, inhalt] :
       {std::pair<string, string>{listendatei, base::indented_json(base::to_json(liste))},
        {katalogdatei, katalog.text}})
    if (auto geschrieben = base::datei_ersetzen(wurzel / name, inhalt); !geschrieben)
      return std::unexpected(name + " liess sich nicht schreiben: " + geschrieben.error());
  return {};
}

std::optional<Katalog> abgelegt_holen(const fs::path& wurzel, const string& paket, const string& summe) {
  const auto json = base::datei_lesen(wurzel / listendatei);
  auto text = base::datei_lesen(wurzel / katalogdatei);
  if (!json || !text) return std::nullopt;
  auto liste = base::from_json<Abgelegt>(*json);
  // After a crash the list may lie beside an older catalogue.
  if (!liste || liste->paket != paket || liste->summe != summe ||
      !text->contains("\"" + liste->generation + "/"))
    return std::nullopt;
  return Katalog{std::move(*text), std::move(liste->dateien), {}, liste->neue_familien, liste->neue_dateien};
}

base::Result<void> verwerfen(const fs::path& wurzel) {
  for (const char* name : {katalogdatei, listendatei}) {
    std::error_code fehler;
    fs::remove(wurzel / name, fehler);
    if (fehler)
      return std::unexpected(string(name) + " liess sich nicht entfernen: " + base::systemfehler(fehler));
  }
  return {};
}

string schluessel_finden(const fs::path& paketschriften) {
  std::set<string> uebrig;
  std::error_code fehler;
  for (fs::directory_iterator i(paketschriften, fehler); !fehler && i != fs::directory_iterator();
       i.increment(fehler)) {
    const auto schrift = base::datei_lesen(i->path());
    if (!schrift || schrift->size() < datei_mindestens) continue;
    const auto moegliche = moegliche_schluessel(*schrift);
    if (moegliche.empty()) continue;  // not one of the usual ones
    std::set<string> beide;
    std::ranges::set_intersection(uebrig.empty() ? moegliche : uebrig, moegliche,
                                  std::inserter(beide, beide.end()));
    if (!beide.empty()) uebrig = std::move(beide);
    if (uebrig.size() == 1) break;
  }
  return uebrig.empty() ? string(schluessellaenge, '\0') : *uebrig.begin();
}

void verkleiden(string& schrift, string_view schluessel) {
  for (size_t i = 0; i < std::min(schrift.size(), verkleidete_bytes); ++i)
    schrift[i] = static_cast<char>(schrift[i] ^ schluessel[i % schluessel.size()]);
}

}  // namespace tamrek_dokument::schriftkatalog
