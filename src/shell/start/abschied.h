#pragma once

#include <stop_token>

#include "shell/rahmen/verteiler.h"
#include "shell/rahmen/zustand.h"

namespace tamrek {

// What the program still has to do once its last window is closed. It lives on without one until the mail
// that was accepted for sending has gone out and everything that the user saved is at its provider. Of mail
// that has to wait the desktop tells the user.
//
// Only the main thread may use it.
class Abschied {
public:
  Abschied(AppState& state, Verteiler& verteiler) : state_(state), verteiler_(verteiler) {}

  // Whether the program may end. Begins with what is left to do when it is asked first, and wakes the main
  // thread when that is done.
  bool genommen();
  void verschieben();  // there is a window again

private:
  enum class Stand { keiner, laeuft, genommen };

  void nehmen(const std::stop_token& verschoben);

  AppState& state_;
  Verteiler& verteiler_;
  Stand stand_ = Stand::keiner;
  std::stop_source verschoben_;
};

}  // namespace tamrek
