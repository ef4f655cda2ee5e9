#include "store/protokoll.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

#include <exception>
#include <map>

#include "base/at_end.h"
#include "base/sperre.h"

namespace tamrek_store {
namespace {

// A disk serves one after the other, and whoever saves a task would wait for all that the log has gathered.
// So it gets that in pieces: each time so much was written, this waits until it lies there.
void in_stuecken_schreiben(sqlite3* db) {
  constexpr int stueck = 1 << 20;
  static const sqlite3_io_methods* eigentliche = nullptr;
  static sqlite3_io_methods stueckweise;
  thread_local int offen;
  static std::once_flag einmal;
  sqlite3_file* datei = nullptr;
  if (sqlite3_file_control(db, "main", SQLITE_FCNTL_FILE_POINTER, &datei) != SQLITE_OK || !datei->pMethods)
    return;
  std::call_once(einmal, [&] {
    eigentliche = datei->pMethods;
    stueckweise = *eigentliche;
    stueckweise.xWrite = [](sqlite3_file* datei, const void* inhalt, int laenge, sqlite3_int64 stelle) {
      const int rc = eigentliche->xWrite(datei, inhalt, laenge, stelle);
      if (rc != SQLITE_OK || (offen += laenge) < stueck) return rc;
      offen = 0;
      return eigentliche->xSync(datei, SQLITE_SYNC_NORMAL);
    };
  });
  if (datei->pMethods == eigentliche) datei->pMethods = &stueckweise;
}

}  // namespace

bool protokoll_sichern(sqlite3* db) {
  sqlite3_file* datei = nullptr;
  return sqlite3_file_control(db, "main", SQLITE_FCNTL_JOURNAL_POINTER, &datei) != SQLITE_OK || !datei ||
         !datei->pMethods || datei->pMethods->xSync(datei, SQLITE_SYNC_NORMAL) == SQLITE_OK;
}

std::shared_ptr<Protokoll> Protokoll::von(const std::string& datei) {
  // Outlives all connections.
  static auto& alle = *new base::Sperre<std::map<std::string, std::weak_ptr<Protokoll>>>;
  const auto griff = alle.lock_trotzdem();
  auto& bekanntes = (*griff)[datei];
  auto protokoll = bekanntes.lock();
  if (!protokoll) bekanntes = protokoll = std::make_shared<Protokoll>();
  return protokoll;
}

void Protokoll::leeren(sqlite3* db) {
  const std::lock_guard lock(mutex_);
  in_stuecken_schreiben(db);
  // The log begins anew when all of it is in the file. What others write meanwhile is done as well, which
  // goes quickly; but no connection is kept from writing, as the disk may take long.
  int alle = -1, fertige = 0;
  for (int i = 0, vorher = 0; i < 5 && alle != vorher; ++i) {
    vorher = alle;
    if (sqlite3_wal_checkpoint_v2(db, nullptr, SQLITE_CHECKPOINT_PASSIVE, &alle, &fertige) != SQLITE_OK ||
        fertige < alle)  // another connection still reads what was there before
      return;
  }
}

void Protokoll::gewachsen(const std::string& datei, int seiten, bool viel) {
  constexpr int stueck = 256;
  const int bisher = gesichert_;
  if (seiten < bisher) gesichert_ = seiten;  // it has begun anew
  if (seiten - bisher < stueck) return;
  // SQLite has no locks on this file that closing it would end.
  if (sicherung_.beginnen([name = datei + "-wal"] {
        const int protokoll = ::open(name.c_str(), O_RDONLY | O_CLOEXEC);
        if (protokoll < 0) return;
        ::fdatasync(protokoll);
        ::close(protokoll);
      }))
    gesichert_ = seiten;
  else if (viel && seiten - bisher >= 2 * stueck)
    sicherung_.abwarten();
}

std::unique_lock<std::mutex> Protokoll::fuer_sich() {
  leerung_.abwarten();
  return std::unique_lock(mutex_);
}

bool Protokoll::Nebenarbeit::beginnen(std::function<void()> arbeit) {
  const std::lock_guard lock(beginn_);  // the work may be done before its future is kept
  if (laeuft_.exchange(true)) return false;
  try {
    ende_ = std::async(std::launch::async, [this, arbeit = std::move(arbeit)] {
      const base::AtEnd vorbei([this] {
        laeuft_ = false;
        laeuft_.notify_all();
      });
      arbeit();
    });
    return true;
  } catch (const std::exception&) {  // no thread or memory to be had: the next change tries again
    return laeuft_ = false;
  }
}

}  // namespace tamrek_store
