#pragma once

#include <string>
#include <string_view>
#include <vector>

// Outgoing mail that is too large for one request goes up in pieces.
namespace tamrek_graph {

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

}  // namespace tamrek_graph
