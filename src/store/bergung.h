#pragma once

#include <filesystem>
#include <string>

#include "store/datenbank.h"

// Reading what a damaged database file still holds.
namespace tamrek_store {

// Whether the file begins as databases of this program do. SQLite itself only looks at the first bytes, and a
// file of 0 bytes is a new one to it, even when its write-ahead log is full.
bool kopf_lesbar(const std::filesystem::path& datei);

// Answers the file from which to read: the damaged one itself when it opens, else a copy at `kopie` that
// opens as far as possible. There the write-ahead log is worked in, and what is unreadable at the beginning
// comes from `muster`, a sound file with the same tables.
Result<std::filesystem::path> lesbar_machen(const std::filesystem::path& datei,
                                            const std::filesystem::path& kopie,
                                            const std::filesystem::path& muster);

// Copies the rows of a table that both files have from the damaged file `alt` into `neu`, and passes over the
// places that can't be read. Answers how many there were. Rows that `neu` has already are replaced or stay;
// if they stay, a table whose rows have no key gets none, once it has any.
enum class Vorhandene { ersetzen, bleiben };
uint64_t zeilen_bergen(const std::filesystem::path& neu, const std::filesystem::path& alt,
                       const std::string& tabelle, const std::string& bedingung,
                       Vorhandene vorhandene = Vorhandene::ersetzen);

}  // namespace tamrek_store
