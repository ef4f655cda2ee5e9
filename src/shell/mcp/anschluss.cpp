#include "shell/mcp/anschluss.h"

#include <unistd.h>

#include <fstream>
#include <sstream>
#include <string>

#include "base/number.h"

namespace tamrek::mcp {

bool fremder_lauscht(uint16_t port, std::istream& tabelle, uint32_t ich) {
  bool eigener = false;
  std::string zeile;
  std::getline(tabelle, zeile);  // the columns' names
  while (std::getline(tabelle, zeile)) {
    std::istringstream spalten(zeile);
    std::string nummer, hier, dort, zustand, schlangen, uhr, versuche, benutzer;
    spalten >> nummer >> hier >> dort >> zustand >> schlangen >> uhr >> versuche >> benutzer;
    constexpr const char* lauscht = "0A";
    if (zustand != lauscht || base::parse_number<uint16_t>(hier.substr(hier.rfind(':') + 1), 16) != port)
      continue;
    if (base::parse_number<uint32_t>(benutzer) != ich) return true;
    eigener = true;
  }
  return !eigener;
}

bool fremder_lauscht(uint16_t port) {
  std::stringstream beide;
  for (const char* datei : {"/proc/net/tcp", "/proc/net/tcp6"})
    if (std::ifstream tabelle(datei); tabelle.peek() != EOF) beide << tabelle.rdbuf();
  return fremder_lauscht(port, beide, geteuid());
}

}  // namespace tamrek::mcp
