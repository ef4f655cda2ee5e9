#pragma once

#include <string>

#include "dokument/ansicht.h"
#include "dokument/fehler.h"
#include "dokument/grenzen.h"

// Excel workbooks: what stands in the cells of each sheet. Nothing is calculated; dates are written in
// German, all other numbers stay as they are stored.
namespace tamrek_dokument::xlsx {

Result<Mappe> lesen(std::string daten, const Grenzen& grenzen);

}  // namespace tamrek_dokument::xlsx
