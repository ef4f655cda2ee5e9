// Gives every document reader what a stranger could have sent. The first byte says which reader; the rest is
// the file, or the parts of an office document one after the other, so that the search doesn't have to get
// through the compression first.
//
//   cmake --preset fuzz && ninja -C build/fuzz fuzz_dokument
//   build/fuzz/bin/fuzz_dokument -max_total_time=600 -timeout=10 -rss_limit_mb=1500 FOLDER
//
// FOLDER keeps what was found; begin it with the files beside the tests.
#include <array>
#include <cstdlib>

#include "base/unicode.h"
#include "dokument/ansehen.h"
#include "server/dateien.h"

namespace {

constexpr std::array namen = {"a.docx", "a.xlsx", "a.txt", "a.png", "a.pdf", "a.mp4"};
constexpr std::array teile = {"xl/worksheets/sheet1.xml", "xl/sharedStrings.xml", "xl/styles.xml",
                              "xl/workbook.xml", "xl/_rels/workbook.xml.rels"};

std::string mappe(std::string_view text) {
  std::vector<std::pair<std::string, std::string>> dateien;
  size_t i = 0;
  for (const std::string_view teil : base::split(text, '\0'))
    if (i < teile.size()) dateien.emplace_back(teile[i++], teil);
  return server::zip(dateien);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* daten, size_t laenge) {
  if (laenge == 0) return 0;
  const std::string text(reinterpret_cast<const char*>(daten) + 1, laenge - 1);
  const size_t art = daten[0] % (namen.size() + 2);
  const auto ansicht = art < namen.size() ? tamrek_dokument::ansehen(namen[art], text)
                       : art == namen.size()
                           ? tamrek_dokument::ansehen("a.docx", server::zip({{"word/document.xml", text}}))
                           : tamrek_dokument::ansehen("a.xlsx", mappe(text));
  // A few kilobytes must not become more than a window can take, and what it gets must be text.
  if (!ansicht) return base::valid_utf8(ansicht.error()) == ansicht.error() ? 0 : (std::abort(), 0);
  const std::string json = base::to_json(*ansicht);
  if (json.size() > (150 << 20) || base::valid_utf8(json) != json) std::abort();
  return 0;
}
