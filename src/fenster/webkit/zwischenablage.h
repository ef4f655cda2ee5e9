#pragma once

#include "fenster/plattform.h"
#include "fenster/webkit/ansicht.h"

namespace fenster {

// See Plattform. They wait, and must not be called on the main thread.
base::Result<Zwischenablage> zwischenablage_lesen(const Posten& posten);
base::Result<std::string> kopierten_text_lesen(const Posten& posten, Textart art);

}  // namespace fenster
