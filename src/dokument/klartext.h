#pragma once

#include <string>

#include "dokument/ansicht.h"
#include "dokument/fehler.h"
#include "dokument/grenzen.h"

// Text files in UTF-8, UTF-16 with its mark, or else what older Windows programs write.
namespace tamrek_dokument::klartext {

Result<Klartext> lesen(std::string bytes, const Grenzen& grenzen);

}  // namespace tamrek_dokument::klartext
