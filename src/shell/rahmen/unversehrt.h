#pragma once

#include <exception>

namespace tamrek {

// For what changes nothing in the content of a held lock: an exception on the way lets go of the lock first,
// so that the content doesn't count as damaged.
template <class Griff, class F>
auto unversehrt(Griff& griff, F&& tun) -> decltype(tun()) {
  std::exception_ptr ausnahme;
  try {
    return tun();
  } catch (...) {
    ausnahme = std::current_exception();
  }
  griff.loslassen();
  std::rethrow_exception(ausnahme);
}

}  // namespace tamrek
