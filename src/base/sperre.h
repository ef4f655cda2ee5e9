#pragma once

#include <atomic>
#include <chrono>
#include <exception>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>

#include "base/result.h"

namespace base {

// Why a Sperre was not given: an earlier holder left by an exception, or (try_lock only) someone holds it.
enum class SperreFehler { beschaedigt, belegt };

// Called after every lock with a name, with the time waited. The performance log sets it.
using Wartemelder = void (*)(std::string_view name, std::chrono::nanoseconds gewartet);
inline std::atomic<Wartemelder> wartemelder = nullptr;

// A mutex that owns what it guards. When an exception leaves a guarded section, the content counts as
// damaged from then on, and lock() says so instead of handing it out.
template <class T>
class Sperre {
public:
  // The held lock; gives access to the content until it is destroyed.
  class [[nodiscard]] Griff {
  public:
    Griff(Griff&& other) noexcept
        : sperre_(std::exchange(other.sperre_, nullptr)), ausnahmen_(other.ausnahmen_) {}
    Griff& operator=(Griff&&) = delete;
    ~Griff() { loslassen(); }

    T& operator*() const { return sperre_->wert_; }
    T* operator->() const { return &sperre_->wert_; }

    // Releases before the end of the scope; the content must not be used afterwards.
    void loslassen() {
      if (!sperre_) return;
      if (std::uncaught_exceptions() > ausnahmen_) sperre_->beschaedigt_ = true;
      std::exchange(sperre_, nullptr)->mutex_.unlock();
    }

  private:
    friend Sperre;
    explicit Griff(Sperre& sperre) : sperre_(&sperre), ausnahmen_(std::uncaught_exceptions()) {}
    Sperre* sperre_;
    int ausnahmen_;
  };

  template <class... Args>
  explicit Sperre(Args&&... args) : wert_(std::forward<Args>(args)...) {}
  Sperre(const Sperre&) = delete;
  Sperre& operator=(const Sperre&) = delete;

  Result<Griff, SperreFehler> lock() {
    mutex_.lock();
    return geprueft();
  }

  // As lock(), and reports the wait under this name to the performance log.
  Result<Griff, SperreFehler> lock(std::string_view name) {
    const auto beginn = std::chrono::steady_clock::now();
    mutex_.lock();
    if (auto melder = wartemelder.load()) melder(name, std::chrono::steady_clock::now() - beginn);
    return geprueft();
  }

  Result<Griff, SperreFehler> try_lock() {
    if (!mutex_.try_lock()) return std::unexpected(SperreFehler::belegt);
    return geprueft();
  }

  // For values that no exception can leave half written: takes the lock, damaged or not.
  Griff lock_trotzdem() {
    mutex_.lock();
    return Griff(*this);
  }

private:
  Result<Griff, SperreFehler> geprueft() {
    Griff griff(*this);
    if (beschaedigt_) return std::unexpected(SperreFehler::beschaedigt);
    return griff;
  }

  std::mutex mutex_;
  bool beschaedigt_ = false;  // guarded by mutex_
  T wert_;
};

}  // namespace base
