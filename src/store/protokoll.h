#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>

struct sqlite3;

// What all connections of this process to one file share: who waits to write into it, and the emptying of its
// log into the file, which takes a slow disk seconds. Only those who write much wait for that.
namespace tamrek_store {

class Protokoll {
public:
  static std::shared_ptr<Protokoll> von(const std::string& datei);

  // SQLite lets them try every now and then, and whoever writes much would begin again before that. So he
  // lets those go first who wait already.
  std::atomic<int> wartende = 0;

  void leeren(sqlite3* db);  // a connection for this alone
  // Does the work, which calls leeren(), beside the caller; nothing while that is still being done.
  void nebenher(std::function<void()> arbeit);
  // Waits until nobody empties it; nor does anybody as long as this is held.
  std::unique_lock<std::mutex> fuer_sich();

private:
  std::mutex mutex_, beginn_;
  std::atomic<bool> laeuft_ = false;
  std::future<void> nebenher_;  // the last connection to be closed waits for it
};

// Waits until the disk has all that was written into the log. That keeps nobody from writing, as the end of a
// transaction would.
void protokoll_sichern(sqlite3* db);

}  // namespace tamrek_store
