#pragma once

#include <chrono>
#include <stop_token>

// The end of the program, for whatever waits or talks to a server: without listening for it, a thread would
// keep the program from ending cleanly.
namespace base {

std::stop_token shutdown_token();
void shut_down();  // once, by whoever ends the program

// A sign to stop that comes with `own` and also with the end of the program.
class StopSign {
public:
  explicit StopSign(const std::stop_token& own = {});
  std::stop_token token() const { return either_.get_token(); }

private:
  struct Forward {
    std::stop_source* to;
    void operator()() const { to->request_stop(); }
  };
  std::stop_source either_;
  std::stop_callback<Forward> own_, end_;
};

// Lets time pass. False when it is time to stop.
bool rest(std::chrono::milliseconds time, const std::stop_token& stop = {});

}  // namespace base
