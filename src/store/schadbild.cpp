#include "store/schadbild.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <map>
#include <string_view>
#include <utility>

namespace tamrek_store {

namespace fs = std::filesystem;
using namespace std::string_view_literals;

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

// All that is the same in every file that this program makes.
bool kopf_gilt(std::string_view bytes) {
  if (bytes.size() < kopf || !bytes.starts_with("SQLite format 3\0"sv)) return false;
  const bool fassung = bytes[18] >= 1 && bytes[18] <= 2 && bytes[19] >= 1 && bytes[19] <= 2;
  return fassung && bytes.substr(20, 4) == "\0\x40\x20\x20"sv && zahl(bytes, 44) <= 4 &&
         zahl(bytes, 56) <= 1 && zahl(bytes, 60) < 10'000 && bytes.substr(72, 20) == std::string(20, '\0');
}

// A file of which any part may be missing: what isn't there reads as zeros. SQLite opens it, for others may
// have it open, too: closing a handle of one's own would end all locks that this process has on it.
class Rohdatei {
public:
  explicit Rohdatei(const fs::path& pfad) : db_(pfad, SQLITE_OPEN_READONLY), offen_(db_.datei()) {}
  Rohdatei(const Rohdatei&) = delete;

  uint64_t groesse() const {
    sqlite3_int64 groesse = 0;
    if (offen_) offen_->pMethods->xFileSize(offen_, &groesse);
    return static_cast<uint64_t>(groesse);
  }
  std::string lesen(uint64_t ab, size_t anzahl) const {
    std::string bytes(anzahl, '\0');
    if (offen_)
      offen_->pMethods->xRead(offen_, bytes.data(), static_cast<int>(anzahl), static_cast<sqlite3_int64>(ab));
    return bytes;
  }

private:
  const Rohverbindung db_;
  sqlite3_file* offen_;
};

// The sum that a write-ahead log carries through all its entries.
struct Pruefsumme {
  bool hohe_zuerst;
  uint32_t a = 0, b = 0;

  void weiter(std::string_view bytes) {
    const auto wort = [&](size_t stelle) {
      const uint32_t wert = zahl(bytes, stelle);
      return hohe_zuerst ? wert : std::byteswap(wert);
    };
    for (size_t i = 0; i + 8 <= bytes.size(); i += 8) {
      a += wort(i) + b;
      b += wort(i + 4) + a;
    }
  }
  bool stimmt(std::string_view bytes, size_t stelle) const {
    return a == zahl(bytes, stelle) && b == zahl(bytes, stelle + 4);
  }
};

}  // namespace

struct Schadbild::Werk {
  explicit Werk(const fs::path& pfad) : datei(pfad), protokoll(fs::path(pfad) += "-wal") {}

  std::string lesen(uint32_t nummer) const {
    if (const auto da = eigene.find(nummer); da != eigene.end()) return da->second;
    if (const auto da = im_protokoll.find(nummer); da != im_protokoll.end())
      return protokoll.lesen(da->second, seite);
    return datei.lesen(uint64_t{nummer - 1} * seite, seite);
  }

  // The pages that were written last stand in the log until there is time to put them into their places.
  void protokoll_lesen() {
    const std::string beginn = protokoll.lesen(0, 32);
    constexpr uint32_t kennzeichen = 0x377f0682;
    if ((zahl(beginn, 0) & ~1u) != kennzeichen || zahl(beginn, 8) != seite) return;
    Pruefsumme summe{.hohe_zuerst = (zahl(beginn, 0) & 1) != 0};
    summe.weiter(std::string_view(beginn).substr(0, 24));
    std::map<uint32_t, uint64_t> offene;
    const uint64_t ende = protokoll.groesse();
    for (uint64_t stelle = 32; stelle + 24 + seite <= ende; stelle += 24 + seite) {
      const std::string satz = protokoll.lesen(stelle, 24 + seite);
      summe.weiter(std::string_view(satz).substr(0, 8));
      summe.weiter(std::string_view(satz).substr(24));
      // Of an earlier round, or only half written.
      if (satz.substr(8, 8) != beginn.substr(16, 8) || !summe.stimmt(satz, 16)) break;
      offene[zahl(satz, 0)] = stelle + 24;
      const uint32_t abschluss = zahl(satz, 4);
      if (!abschluss) continue;
      anzahl = abschluss;
      for (const auto& [nummer, wo] : offene) im_protokoll[nummer] = wo;
      offene.clear();
    }
  }

  void kopf_einrichten(const std::string& gut) {
    std::string erste = lesen(1);
    constexpr uint32_t hoechstens = 1 << 22;  // pages that may have been cut off: 16 GB
    if (!kopf_gilt(erste))
      erste.replace(0, kopf, gut, 0, kopf);
    else if (zahl(erste, 28) > anzahl && zahl(erste, 28) - anzahl < hoechstens)
      anzahl = zahl(erste, 28);
    anzahl = std::max(anzahl, uint32_t{1});
    erste[18] = erste[19] = 1;  // the log is worked in already
    setzen(erste, 32, 0);       // nothing is known of free pages
    setzen(erste, 36, 0);
    setzen(erste, 92, zahl(erste, 24));  // the number of pages counts only with this mark
    setzen(erste, 28, anzahl);
    eigene[1] = erste;
  }

  // Takes the list of tables from the pattern and puts it at the end. Its branches name the pages below them.
  uint32_t liste_uebernehmen(const Rohdatei& muster, uint32_t nummer) {
    std::string inhalt = muster.lesen(uint64_t{nummer - 1} * seite, seite);
    const size_t beginn = nummer == 1 ? kopf : 0;
    constexpr char verzweigung = 5;
    if (inhalt[beginn] == verzweigung) {
      const auto kurz = [&](size_t stelle) { return zahl(inhalt, stelle) >> 16; };
      const auto ersetzen = [&](size_t stelle) {
        setzen(inhalt, stelle, liste_uebernehmen(muster, zahl(inhalt, stelle)));
      };
      ersetzen(beginn + 8);
      for (uint32_t i = 0; i < kurz(beginn + 3); ++i) ersetzen(kurz(beginn + 12 + 2 * i));
    }
    const uint32_t neu = nummer == 1 ? 1 : ++anzahl;
    eigene[neu] = std::move(inhalt);
    return neu;
  }

  // ---- as SQLite sees it

  struct Offen : sqlite3_file {
    const Werk* werk;
  };

  static int oeffnen(sqlite3_vfs* vfs, const char*, sqlite3_file* datei, int art, int* geworden) {
    datei->pMethods = nullptr;
    if (!(art & SQLITE_OPEN_MAIN_DB)) return SQLITE_CANTOPEN;
    static constexpr sqlite3_io_methods methoden = {
        .iVersion = 1,
        .xClose = [](sqlite3_file*) { return SQLITE_OK; },
        .xRead = stueck_lesen,
        .xWrite = [](sqlite3_file*, const void*, int, sqlite3_int64) { return SQLITE_READONLY; },
        .xTruncate = [](sqlite3_file*, sqlite3_int64) { return SQLITE_READONLY; },
        .xSync = [](sqlite3_file*, int) { return SQLITE_OK; },
        .xFileSize = [](sqlite3_file* datei, sqlite3_int64* groesse) -> int {
          *groesse = static_cast<sqlite3_int64>(static_cast<Offen*>(datei)->werk->anzahl) *
                     static_cast<sqlite3_int64>(seite);
          return SQLITE_OK;
        },
        .xLock = [](sqlite3_file*, int) { return SQLITE_OK; },
        .xUnlock = [](sqlite3_file*, int) { return SQLITE_OK; },
        .xCheckReservedLock = [](sqlite3_file*, int* ja) -> int { return *ja = 0, SQLITE_OK; },
        .xFileControl = [](sqlite3_file*, int, void*) { return SQLITE_NOTFOUND; },
        .xSectorSize = [](sqlite3_file*) { return static_cast<int>(seite); },
        .xDeviceCharacteristics = [](sqlite3_file*) { return SQLITE_IOCAP_IMMUTABLE; },
        .xShmMap = nullptr,
        .xShmLock = nullptr,
        .xShmBarrier = nullptr,
        .xShmUnmap = nullptr,
        .xFetch = nullptr,
        .xUnfetch = nullptr};
    static_cast<Offen*>(datei)->werk = static_cast<const Werk*>(vfs->pAppData);
    datei->pMethods = &methoden;
    if (geworden) *geworden = SQLITE_OPEN_READONLY | SQLITE_OPEN_MAIN_DB;
    return SQLITE_OK;
  }
  // Never across the border of two pages.
  static int stueck_lesen(sqlite3_file* datei, void* ziel, int anzahl, sqlite3_int64 ab) {
    const Werk& werk = *static_cast<Offen*>(datei)->werk;
    const auto nummer = static_cast<uint32_t>(static_cast<size_t>(ab) / seite + 1);
    const std::string inhalt =
        werk.lesen(nummer).substr(static_cast<size_t>(ab) % seite, static_cast<size_t>(anzahl));
    std::memset(ziel, 0, static_cast<size_t>(anzahl));
    std::memcpy(ziel, inhalt.data(), inhalt.size());
    return nummer > werk.anzahl ? SQLITE_IOERR_SHORT_READ : SQLITE_OK;
  }

  void anmelden() {
    static std::atomic<int> zaehler = 0;
    name = "schadbild-" + std::to_string(++zaehler);
    vfs = *sqlite3_vfs_find(nullptr);
    vfs.iVersion = 1;
    vfs.szOsFile = sizeof(Offen);
    vfs.pNext = nullptr;
    vfs.zName = name.c_str();
    vfs.pAppData = this;
    vfs.xOpen = oeffnen;
    vfs.xAccess = [](sqlite3_vfs*, const char*, int, int* ja) -> int { return *ja = 0, SQLITE_OK; };
    vfs.xFullPathname = [](sqlite3_vfs*, const char* kurz, int platz, char* ganz) -> int {
      sqlite3_snprintf(platz, ganz, "%s", kurz);
      return SQLITE_OK;
    };
    sqlite3_vfs_register(&vfs, 0);
  }

  Rohdatei datei, protokoll;
  std::map<uint32_t, uint64_t> im_protokoll;  // by the page's number, where it stands
  std::map<uint32_t, std::string> eigene;     // what was made anew
  uint32_t anzahl = 0;
  std::string name;
  sqlite3_vfs vfs{};
};

Schadbild::Schadbild(const fs::path& datei, const fs::path& muster) : werk_(std::make_unique<Werk>(datei)) {
  const Rohdatei gut(muster);
  werk_->anzahl = static_cast<uint32_t>((werk_->datei.groesse() + seite - 1) / seite);
  werk_->protokoll_lesen();
  werk_->kopf_einrichten(gut.lesen(0, seite));
  werk_->anmelden();
  if (!oeffnen().texte("SELECT COUNT(*) FROM sqlite_schema").empty()) return;
  // Far behind all places where a table may have begun.
  constexpr uint32_t weit_hinten = 1'000'000'000;
  werk_->anzahl = std::max(werk_->anzahl, weit_hinten);
  werk_->liste_uebernehmen(gut, 1);
  werk_->kopf_einrichten(gut.lesen(0, seite));
}

Schadbild::~Schadbild() {
  sqlite3_vfs_unregister(&werk_->vfs);
}

Rohverbindung Schadbild::oeffnen() const {
  return Rohverbindung("bild", SQLITE_OPEN_READONLY, werk_->name.c_str());
}

bool kopf_lesbar(const fs::path& datei) {
  std::error_code fehler;
  const fs::path protokoll = fs::path(datei) += "-wal";
  if (fs::file_size(datei, fehler) == 0) return fs::file_size(protokoll, fehler) == 0 || fehler;
  return kopf_gilt(Rohdatei(datei).lesen(0, kopf));
}

}  // namespace tamrek_store
