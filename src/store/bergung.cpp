#include "store/bergung.h"

#include <sqlite3.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <fstream>
#include <iterator>
#include <limits>
#include <map>
#include <optional>

#include "base/systemfehler.h"
#include "base/unicode.h"

namespace tamrek_store {

namespace fs = std::filesystem;

namespace {

constexpr size_t seite = 4096, kopf = 100;

// Numbers in these files have their highest byte first.
uint32_t zahl(std::string_view bytes, size_t stelle) {
  uint32_t wert = 0;
  std::memcpy(&wert, bytes.data() + stelle, sizeof wert);
  return std::byteswap(wert);
}
void setzen(std::string& bytes, size_t stelle, uint32_t wert) {
  wert = std::byteswap(wert);
  std::memcpy(bytes.data() + stelle, &wert, sizeof wert);
}

std::string lesen(std::istream& strom, size_t anzahl) {
  std::string bytes(anzahl, '\0');
  strom.read(bytes.data(), static_cast<std::streamsize>(anzahl));
  bytes.resize(static_cast<size_t>(strom.gcount()));
  return bytes;
}
std::string anfang(const fs::path& datei, size_t anzahl) {
  std::ifstream strom(datei, std::ios::binary);
  return lesen(strom, anzahl);
}

// All that is the same in every file that this program makes.
bool kopf_gilt(std::string_view bytes) {
  using namespace std::string_view_literals;
  if (bytes.size() < kopf || !bytes.starts_with("SQLite format 3\0"sv)) return false;
  const bool fassung = bytes[18] >= 1 && bytes[18] <= 2 && bytes[19] >= 1 && bytes[19] <= 2;
  return fassung && bytes.substr(20, 4) == "\0\x40\x20\x20"sv && zahl(bytes, 44) <= 4 &&
         zahl(bytes, 56) <= 1 && zahl(bytes, 60) < 10'000 && bytes.substr(72, 20) == std::string(20, '\0');
}

// The pages that were written last stand in the log until there is time to put them into their places.
void protokoll_einarbeiten(const fs::path& protokoll, std::fstream& ziel, const fs::path& zieldatei) {
  std::ifstream strom(protokoll, std::ios::binary);
  const std::string beginn = lesen(strom, 32);
  if (beginn.size() < 32 || zahl(beginn, 8) != seite) return;
  std::map<uint32_t, std::streamoff> gueltige, offene;  // by the page's number, where it stands
  uint32_t groesse = 0;
  for (std::string satz; (satz = lesen(strom, 24)).size() == 24;) {
    if (satz.substr(8, 8) != beginn.substr(16, 8)) break;  // of an earlier round
    offene[zahl(satz, 0)] = strom.tellg();
    if (lesen(strom, seite).size() < seite) break;
    if (const uint32_t abschluss = zahl(satz, 4)) {
      groesse = abschluss;
      for (const auto& [nummer, stelle] : offene) gueltige[nummer] = stelle;
      offene.clear();
    }
  }
  strom.clear();
  for (const auto& [nummer, stelle] : gueltige) {
    strom.seekg(stelle);
    ziel.seekp(static_cast<std::streamoff>(nummer - 1) * static_cast<std::streamoff>(seite));
    const std::string inhalt = lesen(strom, seite);
    ziel.write(inhalt.data(), static_cast<std::streamsize>(inhalt.size()));
  }
  ziel.flush();
  std::error_code egal;
  if (groesse) fs::resize_file(zieldatei, uintmax_t{groesse} * seite, egal);
}

// The pages below the first one that hold the list of tables, too.
std::vector<uint32_t> listenseiten(std::ifstream& strom, uint32_t nummer = 1) {
  strom.clear();
  strom.seekg(static_cast<std::streamoff>(nummer - 1) * static_cast<std::streamoff>(seite));
  const std::string inhalt = lesen(strom, seite);
  const size_t beginn = nummer == 1 ? kopf : 0;
  constexpr char verzweigung = 5;
  if (inhalt.size() < seite || inhalt[beginn] != verzweigung) return {};
  const auto kurz = [&](size_t stelle) { return zahl(inhalt, stelle) >> 16; };
  std::vector<uint32_t> seiten{zahl(inhalt, beginn + 8)};
  for (uint32_t i = 0; i < kurz(beginn + 3); ++i) seiten.push_back(zahl(inhalt, kurz(beginn + 12 + 2 * i)));
  for (const uint32_t jede : std::vector(seiten))
    std::ranges::copy(listenseiten(strom, jede), std::back_inserter(seiten));
  return seiten;
}

bool tabellen_lesbar(const fs::path& datei) {
  const auto db = Datenbank::open_readonly(datei);
  return db && (*db)->one<int64_t>("SELECT COUNT(*) FROM sqlite_schema");
}

// A connection without any of the checks that the program's own ones make.
class Verbindung {
public:
  struct Schliessen {
    void operator()(sqlite3* db) const { sqlite3_close(db); }
    void operator()(sqlite3_stmt* stmt) const { sqlite3_finalize(stmt); }
  };
  using Anweisung = std::unique_ptr<sqlite3_stmt, Schliessen>;

  explicit Verbindung(const fs::path& datei) {
    sqlite3* roh = nullptr;
    sqlite3_open_v2(datei.c_str(), &roh, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
    db_.reset(roh);
    // Triggers would do their work a second time.
    sqlite3_db_config(roh, SQLITE_DBCONFIG_ENABLE_TRIGGER, 0, nullptr);
  }
  Anweisung vorbereiten(const std::string& sql) const {
    sqlite3_stmt* stmt = nullptr;
    sqlite3_prepare_v2(db_.get(), sql.c_str(), -1, &stmt, nullptr);
    return Anweisung(stmt);
  }
  std::vector<std::string> texte(const std::string& sql) const {
    std::vector<std::string> alle;
    const Anweisung frage = vorbereiten(sql);
    while (frage && sqlite3_step(frage.get()) == SQLITE_ROW)
      alle.emplace_back(reinterpret_cast<const char*>(sqlite3_column_text(frage.get(), 0)));
    return alle;
  }
  void ausfuehren(const std::string& sql) const { (void)texte(sql); }

private:
  std::unique_ptr<sqlite3, Schliessen> db_;
};
using Anweisung = Verbindung::Anweisung;

// One table on its way. The two files are never attached to one another: damage in one would undo what was
// written to the other.
class Tabelle {
public:
  Tabelle(const Verbindung& neu, const Verbindung& alt, std::string name, std::string bedingung,
          Vorhandene vorhandene)
      : alt_(alt), name_(std::move(name)), bedingung_(std::move(bedingung)) {
    const std::string info = " FROM pragma_table_info('" + name_ + "')";
    mit_nummern_ =
        !neu.texte("SELECT 1 FROM pragma_table_list WHERE schema = 'main' AND wr = 0 AND name = '" + name_ +
                   "'")
             .empty();
    schluessel_ = base::join(neu.texte("SELECT name || ' DESC'" + info + " WHERE pk ORDER BY pk"), ", ");
    // The old file may lack columns that came later.
    std::vector<std::string> spalten = neu.texte("SELECT name" + info);
    const std::vector<std::string> alte = alt.texte("SELECT name" + info);
    std::erase_if(spalten, [&](const std::string& jede) { return std::ranges::count(alte, jede) == 0; });
    if (spalten.empty()) return;
    const bool bleiben = vorhandene == Vorhandene::bleiben;
    if (bleiben && schluessel_.empty() && !neu.texte("SELECT 1 FROM " + name_ + " LIMIT 1").empty()) return;
    if (mit_nummern_) spalten.insert(spalten.begin(), "rowid");
    spalten_ = base::join(spalten, ", ");
    std::vector<std::string> werte(spalten.size(), "?");
    if (bleiben && mit_nummern_)
      werte.front() = "iif(?, NULL, NULL)";  // the same number may be another row's
    schreiben_ = neu.vorbereiten(std::string("INSERT OR ") + (bleiben ? "IGNORE" : "REPLACE") + " INTO " +
                                 name_ + " (" + spalten_ + ") VALUES (" + base::join(werte, ",") + ")");
  }

  uint64_t bergen() {
    alles_bergen();
    return anzahl_;
  }

private:
  void alles_bergen() {
    if (!mit_nummern_) {  // from both ends up to the damage
      if (!kopieren("", "")) kopieren("", " ORDER BY " + schluessel_);
      return;
    }
    constexpr int64_t letzte = std::numeric_limits<int64_t>::max();
    for (int64_t ab = std::numeric_limits<int64_t>::min();
         !kopieren(" AND rowid >= " + std::to_string(ab), "");) {
      // Jumps ahead until there is something to read again, and fetches from there what it jumped over.
      const int64_t bis = zuletzt_.value_or(std::max<int64_t>(ab, 0));
      int64_t weiter = bis;
      for (int64_t sprung = 1; !lesbar_ab(weiter); sprung *= 2) {
        if (sprung > letzte / 4 || bis > letzte - sprung) return;
        weiter = bis + sprung;
      }
      kopieren(" AND rowid < " + std::to_string(weiter) + " AND rowid > " + std::to_string(bis),
               " ORDER BY rowid DESC");
      ab = weiter;
    }
  }

  std::string abfrage(const std::string& bereich, const std::string& ordnung) const {
    return "SELECT " + spalten_ + " FROM " + name_ + " WHERE " + bedingung_ + bereich + ordnung;
  }
  bool lesbar_ab(int64_t nummer) {
    const Anweisung lesen = alt_.vorbereiten(abfrage(" AND rowid > " + std::to_string(nummer), " LIMIT 1"));
    const int stand = sqlite3_step(lesen.get());
    return stand == SQLITE_ROW || stand == SQLITE_DONE;
  }

  // False when it came upon damage; zuletzt_ is the last row before it.
  bool kopieren(const std::string& bereich, const std::string& ordnung) {
    const Anweisung lesen = alt_.vorbereiten(abfrage(bereich, ordnung));
    if (!lesen || !schreiben_) return true;  // not there at all
    zuletzt_.reset();
    int stand;
    while ((stand = sqlite3_step(lesen.get())) == SQLITE_ROW) {
      for (int i = 0; i < sqlite3_column_count(lesen.get()); ++i)
        sqlite3_bind_value(schreiben_.get(), i + 1, sqlite3_column_value(lesen.get(), i));
      anzahl_ +=
          sqlite3_step(schreiben_.get()) == SQLITE_DONE;  // a row that doesn't fit is one of the damaged
      sqlite3_reset(schreiben_.get());
      if (mit_nummern_) zuletzt_ = sqlite3_column_int64(lesen.get(), 0);
    }
    return stand == SQLITE_DONE;
  }

  const Verbindung& alt_;
  std::string name_, bedingung_, schluessel_, spalten_;
  bool mit_nummern_ = false;
  Anweisung schreiben_;
  std::optional<int64_t> zuletzt_;
  uint64_t anzahl_ = 0;
};

}  // namespace

bool kopf_lesbar(const fs::path& datei) {
  std::error_code fehler;
  fs::path protokoll = datei;
  protokoll += "-wal";
  if (fs::file_size(datei, fehler) == 0) return fs::file_size(protokoll, fehler) == 0 || fehler;
  return kopf_gilt(anfang(datei, kopf));
}

Result<fs::path> lesbar_machen(const fs::path& datei, const fs::path& kopie, const fs::path& muster) {
  if (kopf_lesbar(datei) && tabellen_lesbar(datei)) return datei;
  std::error_code egal, fehler;
  fs::copy_file(datei, kopie, fs::copy_options::overwrite_existing, fehler);
  if (fehler) return std::unexpected(StoreError::datenbank(base::systemfehler(fehler)));
  fs::path protokoll = datei;
  std::fstream ziel(kopie, std::ios::binary | std::ios::in | std::ios::out);
  protokoll_einarbeiten(protokoll += "-wal", ziel, kopie);

  // A page that is missing altogether is better an empty table than none.
  std::ifstream neu(muster, std::ios::binary);
  const std::string nichts(seite, '\0');
  for (std::streamoff stelle = 0;; stelle += static_cast<std::streamoff>(seite)) {
    const std::string gute = lesen(neu, seite);
    if (gute.size() < seite) break;
    ziel.seekg(stelle);
    const std::string vorhandene = lesen(ziel, seite);
    ziel.clear();
    if (vorhandene.size() == seite && vorhandene != nichts) continue;
    ziel.seekp(stelle);
    ziel.write(gute.data(), static_cast<std::streamsize>(seite));
  }
  ziel.flush();

  ziel.seekg(0);
  std::string erste = lesen(ziel, seite);
  ziel.clear();
  const std::string gut = anfang(muster, seite);
  if (gut.size() < seite || erste.size() < seite) return kopie;  // nothing there
  const auto einsetzen = [&](size_t anzahl) {
    const auto seiten = static_cast<uint32_t>(fs::file_size(kopie, egal) / seite);
    erste.replace(0, anzahl, gut, 0, anzahl);
    setzen(erste, 28, seiten);
    setzen(erste, 92, zahl(erste, 24));  // the number of pages counts only with this mark
    setzen(erste, 32, 0);                // nothing is known of free pages
    setzen(erste, 36, 0);
    ziel.seekp(0);
    ziel.write(erste.data(), static_cast<std::streamsize>(erste.size()));
    ziel.flush();
  };
  if (!kopf_gilt(erste)) einsetzen(kopf);
  // The list of tables begins on the first page. Files with the same history have them in the same
  // places.
  if (tabellen_lesbar(kopie)) return kopie;
  einsetzen(seite);
  neu.clear();
  for (const uint32_t nummer : listenseiten(neu)) {
    const auto stelle = static_cast<std::streamoff>(nummer - 1) * static_cast<std::streamoff>(seite);
    neu.clear();
    neu.seekg(stelle);
    ziel.seekp(stelle);
    const std::string gute = lesen(neu, seite);
    ziel.write(gute.data(), static_cast<std::streamsize>(gute.size()));
  }
  ziel.flush();
  return kopie;
}

uint64_t zeilen_bergen(const fs::path& neu, const fs::path& alt, const std::string& tabelle,
                       const std::string& bedingung, Vorhandene vorhandene) {
  const Verbindung hin(neu), her(alt);
  hin.ausfuehren("BEGIN IMMEDIATE");
  const uint64_t anzahl = Tabelle(hin, her, tabelle, bedingung, vorhandene).bergen();
  hin.ausfuehren("COMMIT");
  return anzahl;
}

}  // namespace tamrek_store
