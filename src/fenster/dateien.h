#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "fenster/plattform.h"

// The files of the user interface, carried compressed in the program.
namespace fenster {

struct Datei {
  std::string_view schluessel;  // path below the user interface's folder, with a leading "/"
  std::string_view gepackt;     // brotli
  size_t groesse;               // unpacked
  std::string_view sha256;      // of the unpacked content, in Base64
};

const std::vector<Datei>& dateien();  // sorted by key

// None when it is damaged. `groesse` is what it is expected to become.
std::optional<std::string> brotli_entpacken(std::string_view gepackt, size_t groesse = 0);

// The unpacked file; none when no key is equal byte by byte, or the file doesn't unpack.
std::optional<std::string> datei(std::string_view schluessel);

// What a page needs besides the configured policy: schemes that it may frame and call.
struct Richtlinie {
  std::vector<std::string> rahmen_schemata;  // added to frame-src
  std::vector<std::string> aufruf_schemata;  // added to connect-src
};
// The content-security policy of the program's pages, completed with the hashes of its scripts.
std::string inhaltsrichtlinie(const Richtlinie& dazu = {});

// Answers a page's request for one of the files.
Antwort datei_antwort(const Anfrage& anfrage, const std::string& richtlinie);

}  // namespace fenster
