#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "dokument/ansicht.h"
#include "dokument/grenzen.h"

// The way into this folder: makes any file that the program can show into what is shown. Nothing here touches
// the disk or the network; a call takes up to some seconds and, for the largest files, some hundred
// megabytes.
namespace tamrek_dokument {

enum class Sorte { docx, xlsx, klartext, bild, pdf, video };

// By the name alone; none when such a file can't be shown.
std::optional<Sorte> sorte_aus(std::string_view name);

// The error is a German sentence for the user.
base::Result<Ansicht> ansehen(const std::string& name, std::string bytes, const Grenzen& grenzen = {});
std::string nicht_zeigbar(std::string_view name);  // that sentence for a name without a kind

}  // namespace tamrek_dokument
