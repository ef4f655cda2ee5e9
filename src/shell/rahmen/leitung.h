#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

namespace tamrek {

// Between a command that takes long and the page that waits for it: the page sees what there is so far, and
// hangs up when the user no longer wants the answer.
class Leitung {
public:
  using Antworten = std::function<void(std::string json)>;

  ~Leitung();

  void zeigen(const std::string& bisher);  // all of it, not only what is new
  std::stop_token stop() const { return aufgelegt_.get_token(); }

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
  std::shared_ptr<Leitung> oeffnen(const std::string& marke);  // without a mark nobody listens
  void schliessen(const std::string& marke);
  std::shared_ptr<Leitung> finden(const std::string& marke);  // null when there is none

private:
  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<Leitung>> offene_;
};

}  // namespace tamrek
