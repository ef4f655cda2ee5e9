#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "base/record.h"
#include "shell/rahmen/sperren.h"

// Files that wait for the messages they are attached to. The program keeps a copy in its data directory, and
// the page knows no more than its mark: the content never travels through a window, what goes out is what the
// user attached, whatever becomes of the original, and a text that is continued tomorrow still has its files.
//
// Everything blocks as long as the disk takes. All errors are German sentences.
namespace tamrek::anlagen {

struct Anlage {
  std::string marke, name, art;  // art: the media type
  uint64_t groesse = 0;
  FIELDS(marke, name, art, groesse)
};

// Whether a compartment for a file may have this name.
bool ist_marke(std::string_view text);

// The folder for them. What nobody has sent or discarded is cleared from it when it has become very old.
std::filesystem::path ordner(const std::filesystem::path& datenverzeichnis);

Result<Anlage> aus_datei(const std::filesystem::path& ordner, const std::string& pfad);
// For files that only the page has: begins one without a mark, else adds to it, and answers the mark.
Result<std::string> anfuegen(const std::filesystem::path& ordner, const std::string& marke,
                             std::string_view stueck);
Result<std::string> lesen(const std::filesystem::path& ordner, const Anlage& anlage);
void freigeben(const std::filesystem::path& ordner, const std::string& marke);

}  // namespace tamrek::anlagen
