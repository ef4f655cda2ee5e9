#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "search/queue.h"
#include "search/volltext.h"

namespace tamrek_search {

// Brings the text index in line with the store. `arbeit` is called with what takes long. Ends early, without
// losing anything, when `halt` answers true.
QueueResult<void> textindex_nachziehen(tamrek_store::Store& store, Volltext& volltext,
                                       const std::function<void(const std::function<void()>&)>& arbeit,
                                       const std::function<bool()>& halt);

// Does so in the background, with time that nobody else wants.
class Textpflege {
public:
  using Oeffner = std::function<tamrek_store::Result<tamrek_store::Store>()>;

  Textpflege(Oeffner store, std::shared_ptr<Volltext> volltext);
  ~Textpflege();  // breaks off; the rest is done another time
  Textpflege(const Textpflege&) = delete;

  void anstossen();
  // Nothing is done for as long as the result lives: a first sync is through sooner without this beside it.
  std::shared_ptr<void> ruhe();

private:
  void laufen(const std::stop_token& stop);

  Oeffner store_;
  std::shared_ptr<Volltext> volltext_;
  std::mutex mutex_;
  std::condition_variable_any neues_;
  bool gewuenscht_ = false;
  std::shared_ptr<std::atomic<int>> ruhende_ = std::make_shared<std::atomic<int>>(0);
  std::jthread faden_;
};

}  // namespace tamrek_search
