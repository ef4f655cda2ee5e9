#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>
#include <stop_token>

#include "mitarbeiter/speicher.h"

namespace tamrek::mitarbeiter {

// What the assistant is doing just now, and how commands reach it. They tell it everything through the
// database; this only makes it look there at once, and spares it an answer that nobody wants any more.
class Klingel {
  struct Laufender {
    int64_t gespraech = 0;
    bool nebenher = false;
    bool weicht = false;  // to a question of the user
    std::chrono::steady_clock::time_point seit = std::chrono::steady_clock::now();
    std::stop_source stop;
  };

public:
  void laeuten();                     // a command has changed something
  void anhalten(int64_t gespraech);   // ends the model's work for this conversation
  void vorlassen(int64_t gespraech);  // … but lets its tool finish
  void neu_fragen();                  // lets all that ask a model begin anew

  // For the worker.
  void warten(std::chrono::milliseconds hoechstens);  // until it rings or a step has ended
  void ausklingen();                                  // until no step runs any more
  // `modell_stockt`: what has waited for the model for long holds up nobody else.
  Belegung belegung(bool modell_stockt = false);

  // A step of a job, as long as it exists.
  class Schritt {
  public:
    Schritt(Klingel& klingel, const Arbeit& arbeit);
    Schritt(Schritt&& anderer) noexcept
        : klingel_(std::exchange(anderer.klingel_, nullptr)), platz_(anderer.platz_) {}
    ~Schritt();
    std::stop_token stop() const { return platz_->stop.get_token(); }

  private:
    Klingel* klingel_;
    std::list<Laufender>::iterator platz_;
  };

  // While one exists, what is new in the mailboxes may be the assistant's own work.
  class Aenderung {
  public:
    explicit Aenderung(Klingel& klingel) : klingel_(klingel) { ++klingel_.aenderungen_; }
    Aenderung(const Aenderung&) = delete;
    ~Aenderung() { --klingel_.aenderungen_; }

  private:
    Klingel& klingel_;
  };
  bool aendert() const { return aenderungen_ > 0; }

private:
  std::atomic<int> aenderungen_ = 0;
  std::mutex mutex_;
  std::condition_variable_any geklingelt_;
  bool geklingelt_worden_ = false;
  std::list<Laufender> laufende_;
};

}  // namespace tamrek::mitarbeiter
