#pragma once

#include "fenster/plattform.h"

namespace fenster {

// The window's sizes where a screen has no room for them: one that is shown twice as large has half of it.
Fenster fuer_den_bildschirm(Fenster fenster);

}  // namespace fenster
