#pragma once

#include <filesystem>

namespace tamrek {

// Only one running program may work with the mailboxes of a data directory. Answers whether this one may now;
// then it keeps the right until it ends.
bool alleinrecht_nehmen(const std::filesystem::path& datenverzeichnis);

}  // namespace tamrek
