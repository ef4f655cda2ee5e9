#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

#include "base/result.h"

namespace tamrek {

// Between a command that takes long and the page that waits for it: the page sees what there is so far, and
// hangs up when the user no longer wants the answer.
class Leitung {
public:
  using Antworten = std::function<void(std::string json)>;

  ~Leitung();

  void zeigen(const std::string& bisher);  // all of it, not only what is new
  std::stop_token stop() const { return aufgelegt_.get_token(); }
  base::Result<void> noch_gewollt() const;  // asked before anything is kept

  // Answers {"stand": number, "text": what there is so far} as soon as there is more than the page has seen,
  // null when nothing more will come.
  void hoeren(uint64_t gesehener_stand, Antworten antworten);
  void auflegen() { aufgelegt_.request_stop(); }

private:
  std::string bisher() const;

  std::stop_source aufgelegt_;
  std::mutex mutex_;  // guards what follows
  uint64_t stand_ = 0;
  std::string text_;
  Antworten hoerer_;  // waits for more
};

// The lines of the calls that run now, by the mark that the page gave to each.
class Leitungen {
public:
  // Without a mark nobody listens.
  std::shared_ptr<Leitung> oeffnen(const std::string& marke, const std::string& fenster);
  void schliessen(const std::string& marke);
  std::shared_ptr<Leitung> finden(const std::string& marke);  // null when there is none
  void alle_auflegen(const std::string& fenster);             // for a page that can't do so any more

private:
  struct Offene {
    std::string fenster;
    std::shared_ptr<Leitung> leitung;
  };
  std::mutex mutex_;
  std::map<std::string, Offene> offene_;
};

}  // namespace tamrek
