#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

#include "store/fehler.h"

namespace tamrek_store {

// Puts a damaged tamrek.db aside and makes a new one, with what can still be read of accounts, settings,
// unsent mail, notes and tasks; all else comes again from the providers. Answers where the old file lies,
// none when nothing was wrong. Nobody else may have the file open.
Result<std::optional<std::filesystem::path>> beschaedigte_beiseitelegen(const std::filesystem::path& datei,
                                                                        int64_t jetzt);

// The file beside the database that is there once an operation found it damaged: not every part of a database
// is read at the start.
std::filesystem::path schadensmarke(const std::filesystem::path& datei);

}  // namespace tamrek_store
