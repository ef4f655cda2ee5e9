#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>

#include "fenster/plattform.h"

namespace fenster {

// Real windows, with GTK and WebKitGTK. Must be made on the main thread. All windows share one page storage,
// which lies in the given folder; nothing is created there before the first window opens. Without guests in
// their pages, see Plattform::gaeste, windows come sooner. When the process of the pages takes more than
// `seitenspeicher` bytes, or half of the computer's memory, it ends and they come again.
std::unique_ptr<Plattform> webkit_plattform(std::filesystem::path speicher, bool mit_gaesten = true,
                                            uint64_t seitenspeicher = uint64_t{4} << 30);

}  // namespace fenster
