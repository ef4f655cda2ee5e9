#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "base/result.h"

namespace base {

// The error is the operating system's own text. Files of strangers need a bound: a few kilobytes can unpack
// to gigabytes.
base::Result<std::string> datei_lesen(const std::filesystem::path& pfad, uint64_t hoechstens = UINT64_MAX);

// Writes beside the target with the extension ".neu", syncs, and moves it over the target: readers see the
// old content or the new one, never a part, also after a crash. Without `rechte` the new file is readable by
// the user only.
base::Result<void> datei_ersetzen(const std::filesystem::path& pfad, std::string_view inhalt,
                                  unsigned rechte = 0600);
// The last two of these steps, for a file that others have written.
base::Result<void> datei_nachruecken(const std::filesystem::path& neu, const std::filesystem::path& pfad);

// Continues a file at this place, cuts off what was behind it, and syncs. After a crash any part of the new
// content may be there.
base::Result<void> datei_fortsetzen(const std::filesystem::path& pfad, uint64_t ab, std::string_view inhalt);

// Adds to the end of a file, or begins it, readable by the user only. Leaves the time of syncing to the
// system.
base::Result<void> datei_anhaengen(const std::filesystem::path& pfad, std::string_view inhalt);

// What a program asks for when it makes a file for its user. His own mask and the folder's rules take from
// it.
inline constexpr unsigned uebliche_rechte = 0666;

// The same as datei_ersetzen for a file in a folder that others use as well: never touches another file than
// this one, and answers false, without having written, when it exists and must not be replaced. One that is
// replaced keeps its rights.
base::Result<bool> datei_anlegen(const std::filesystem::path& pfad, std::string_view inhalt, bool ersetzen,
                                 unsigned rechte = 0600);

}  // namespace base
