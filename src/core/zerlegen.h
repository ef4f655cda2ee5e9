#pragma once

#include <string>
#include <string_view>
#include <vector>

// The files of outgoing mail: what is too large for one request goes up in pieces, and the files of a draft
// that only this computer has can be opened.
namespace tamrek_core {

struct Datei {
  std::string name, art;
  std::string kennung;      // content id of a picture in the text
  std::string_view base64;  // lies in the message
};
struct Zerlegt {
  std::string nachricht;  // without the files
  std::vector<Datei> dateien;
};

// For mail as the outbox keeps it, see core/mimekopf.h.
Zerlegt zerlegen(std::string_view mime);

}  // namespace tamrek_core
