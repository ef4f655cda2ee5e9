#include "base/shutdown.h"

#include <condition_variable>
#include <mutex>

namespace base {
namespace {

// Never destroyed: threads may ask until the process is gone.
std::stop_source& end_of_program() {
  static auto* const source = new std::stop_source;
  return *source;
}

}  // namespace

std::stop_token shutdown_token() {
  return end_of_program().get_token();
}
void shut_down() {
  end_of_program().request_stop();
}

StopSign::StopSign(const std::stop_token& own)
    : own_(own, Forward{&either_}), end_(shutdown_token(), Forward{&either_}) {}

bool rest(std::chrono::milliseconds time, const std::stop_token& stop) {
  const StopSign sign(stop);
  std::mutex mutex;
  std::condition_variable_any never;
  std::unique_lock lock(mutex);
  never.wait_for(lock, sign.token(), time, [] { return false; });
  return !sign.token().stop_requested();
}

}  // namespace base
