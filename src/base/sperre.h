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
// The same after every hold of a lock that has a name itself, with the time it was held.
inline std::atomic<Wartemelder> haltemelder = nullptr;

// A mutex that owns what it guards. When an exception leaves a guarded section, the content counts as
// damaged from then on, and lock() says so instead of handing it out.
template <class T>
class Sperre {
public:
  // The held lock; gives access to the content until it is destroyed.
  class [[nodiscard]] Griff {
  public:
    Griff(Griff&& other) noexcept
        : sperre_(std::exchange(other.sperre_, nullptr)),
          ausnahmen_(other.ausnahmen_),
          beginn_(other.beginn_) {}
    Griff& operator=(Griff&&) = delete;
    ~Griff() { loslassen(); }

    T& operator*() const { return sperre_->wert_; }
    T* operator->() const { return &sperre_->wert_; }

    // Releases before the end of the scope; the content must not be used afterwards.
    void loslassen() {
      if (!sperre_) return;
      if (std::uncaught_exceptions() > ausnahmen_) sperre_->beschaedigt_ = true;
      const std::string_view name = sperre_->name_;
      std::exchange(sperre_, nullptr)->mutex_.unlock();
      if (name.empty()) return;
      if (auto melder = haltemelder.load()) melder(name, std::chrono::steady_clock::now() - beginn_);
    }

  private:
    friend Sperre;
    explicit Griff(Sperre& sperre) : sperre_(&sperre), ausnahmen_(std::uncaught_exceptions()) {
      if (!sperre.name_.empty()) beginn_ = std::chrono::steady_clock::now();
    }
    Sperre* sperre_;
    int ausnahmen_;
    std::chrono::steady_clock::time_point beginn_;
  };

  template <class... Args>
  explicit Sperre(Args&&... args) : wert_(std::forward<Args>(args)...) {}
  Sperre(const Sperre&) = delete;

  // For a lock that everybody needs: who keeps it for long stands in the performance log. The name outlives
  // it.
  void benennen(std::string_view name) {
    const std::lock_guard lock(mutex_);
    name_ = name;
  }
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
  bool beschaedigt_ = false;  // this and the name are guarded by mutex_
  std::string_view name_;
  T wert_;
};

}  // namespace base
