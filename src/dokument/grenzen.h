#pragma once

#include <cstdint>

namespace tamrek_dokument {

// How much of a file is read. Documents come from strangers: a few kilobytes can unpack to gigabytes.
struct Grenzen {
  // A file that exceeds one of these is refused.
  uint64_t datei_bytes = 64 << 20;
  uint64_t gesamt_bytes = 256 << 20;  // all unpacked parts of a package
  uint64_t teile = 4096;
  uint64_t teil_bytes = 64 << 20;  // one unpacked part
  uint64_t tiefe = 100;            // nested elements

  // At these, reading stops and the rest is missing from the view.
  uint64_t text_bytes = 8 << 20;
  uint64_t bloecke = 50'000;        // after so many no table is added
  uint64_t bausteine = 1'000'000;   // paragraphs, their runs, rows and cells of a text document
  uint64_t zellen = 500'000;        // of a workbook that hold something
  uint64_t mappe_bytes = 96 << 20;  // of a workbook in the view

  // Of a workbook's row: with empty cells, which take as much room as others. Our own viewer needs none.
  bool luecken_fuellen = false;
};

}  // namespace tamrek_dokument
