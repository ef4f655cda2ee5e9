#pragma once

#include <functional>
#include <memory>
#include <string>

#include "probe/ohne_bildschirm.h"

namespace probe {

using Bildschirmbau =
    std::function<std::unique_ptr<OhneBildschirm>(std::function<void()> bereit, std::string browserliste)>;

// Runs the whole program on the given screen, driven by lines of JSON. Answers the exit status.
int laufen(int argc, char** argv, const Bildschirmbau& bauen);

}  // namespace probe
