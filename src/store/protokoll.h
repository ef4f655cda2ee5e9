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

  // Connections that wait to write. SQLite lets them try every now and then, and one that writes much would
  // begin again before that: it lets them go first.
  std::atomic<int> wartende = 0;

  void leeren(sqlite3* db);  // a connection for this alone
  // After each change: the log of this file has so many pages. What is new of them goes to the disk beside
  // the caller, or the next who has to wait for the disk would wait for all of it. Who writes much (`viel`)
  // waits when the disk can't follow.
  void gewachsen(const std::string& datei, int seiten, bool viel);
  // Does the work, which calls leeren(), beside the caller; nothing while that is still being done.
  void nebenher(std::function<void()> arbeit) { leerung_.beginnen(std::move(arbeit)); }
  // Waits while another thread empties it; none does as long as this is held.
  std::unique_lock<std::mutex> fuer_sich();

private:
  // One piece of work at a time.
  class Nebenarbeit {
  public:
    bool beginnen(std::function<void()> arbeit);  // false: the last one still runs
    void abwarten() const { laeuft_.wait(true); }

  private:
    std::mutex beginn_;
    std::atomic<bool> laeuft_ = false;
    std::future<void> ende_;  // the last connection to be closed waits for it
  };

  std::mutex mutex_;
  std::atomic<int> gesichert_ = 0;  // pages of the log that the disk has, or is about to get
  Nebenarbeit leerung_, sicherung_;
};

// Waits until the disk has all that was written into the log; false when it can't.
bool protokoll_sichern(sqlite3* db);

}  // namespace tamrek_store
