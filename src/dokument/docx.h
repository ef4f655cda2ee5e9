#pragma once

#include <optional>
#include <string>

#include "dokument/ansicht.h"
#include "dokument/fehler.h"
#include "dokument/grenzen.h"

// Word documents: the text with headings, lists, quotations, tables and the simple looks of letters. Headers,
// notes, comments and pictures are left out; fields show what they last showed.
namespace tamrek_dokument::docx {

Result<Dokument> lesen(std::string bytes, const Grenzen& grenzen);

// An on/off property is on when it is there and doesn't say otherwise.
bool an(const std::optional<std::string>& wert);

}  // namespace tamrek_dokument::docx
