#include "store/protokoll.h"

#include <sqlite3.h>

#include <map>
#include <system_error>

#include "base/sperre.h"

namespace tamrek_store {
namespace {

void sichern(sqlite3* db, int welche) {
  sqlite3_file* datei = nullptr;
  if (sqlite3_file_control(db, "main", welche, &datei) == SQLITE_OK && datei && datei->pMethods)
    datei->pMethods->xSync(datei, SQLITE_SYNC_NORMAL);
}

}  // namespace

void protokoll_sichern(sqlite3* db) {
  sichern(db, SQLITE_FCNTL_JOURNAL_POINTER);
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
  // What others write meanwhile would keep the log from beginning anew, and it would grow and grow. So that
  // is done as well; the last few pages while nobody writes, for the disk has the rest by then.
  constexpr int wenige = 250;
  int alle = 0, fertige = 0;
  for (int i = 0; i < 3 && (i == 0 || alle - fertige > wenige); ++i)
    if (sqlite3_wal_checkpoint_v2(db, nullptr, SQLITE_CHECKPOINT_PASSIVE, &alle, &fertige) != SQLITE_OK)
      return;
  if (fertige == alle || alle - fertige > wenige) return;
  sichern(db, SQLITE_FCNTL_FILE_POINTER);
  protokoll_sichern(db);
  sqlite3_busy_timeout(db, 0);  // whoever still reads what was there before isn't waited for
  sqlite3_wal_checkpoint_v2(db, nullptr, SQLITE_CHECKPOINT_FULL, nullptr, nullptr);
}

std::unique_lock<std::mutex> Protokoll::fuer_sich() {
  laeuft_.wait(true);
  return std::unique_lock(mutex_);
}

void Protokoll::nebenher(std::function<void()> arbeit) {
  const std::lock_guard lock(beginn_);  // the work may be done before its future is kept
  if (laeuft_.exchange(true)) return;
  try {
    nebenher_ = std::async(std::launch::async, [this, arbeit = std::move(arbeit)] {
      arbeit();
      laeuft_ = false;
      laeuft_.notify_all();
    });
  } catch (const std::system_error&) {  // no thread to be had: the next change tries again
    laeuft_ = false;
  }
}

}  // namespace tamrek_store
