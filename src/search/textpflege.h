#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>

#include "base/result.h"
#include "search/queue.h"
#include "search/volltext.h"

namespace tamrek_search {

// Brings the text index in line with the store. `arbeit` is called with what takes long. Ends early, without
// losing anything, when `stoerung` answers true, and then answers false.
base::Result<bool, QueueError> textindex_nachziehen(
    tamrek_store::Store& store, Volltext& volltext,
    const std::function<void(const std::function<void()>&)>& arbeit, const std::function<bool()>& stoerung);

// The text half of the index: keeps it in line with the store in the background, with time that nobody else
// wants. Any thread may use it, and only who asks for an answer waits for the library.
class Textpflege {
public:
  using Oeffner = std::function<tamrek_store::Result<tamrek_store::Store>()>;

  Textpflege(Oeffner store, const std::filesystem::path& ordner, const IndexSettings& settings);
  ~Textpflege();  // breaks off; the rest is done another time
  Textpflege(const Textpflege&) = delete;

  void anstossen();
  uint64_t anzahl() const;  // messages in it
  // Nothing is done for as long as the result lives: a first sync is through sooner without this beside it.
  std::shared_ptr<void> ruhe();
  // Starts over with new files, so that the old ones keep nothing of what was removed. Waits until they are
  // gone; the new ones are filled later.
  Result<void> leeren(std::chrono::milliseconds hoechstens = std::chrono::minutes(5));
  void loslassen();  // the end needn't wait until it has let go of the folder

private:
  struct Werkstatt;
  std::shared_ptr<Werkstatt> werkstatt_;
};

}  // namespace tamrek_search
