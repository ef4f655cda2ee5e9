#pragma once

#include <cstdint>

namespace tamrek_core {

// What has folders of its own, apart from mail: see Sammelordner.
enum class Sammlung : uint8_t { kontakte, aufgaben, notizen };

}  // namespace tamrek_core
