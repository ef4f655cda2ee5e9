#pragma once

#include "shell/werkzeuge/ruempfe.h"
#include "shell/werkzeuge/werkzeuge.h"

namespace tamrek::werkzeuge {

const Rumpf& rumpf_von(const Werkzeug& werkzeug);  // of an entry of katalog()

}  // namespace tamrek::werkzeuge
