#include <unistd.h>
#include <webkit/webkit-web-process-extension.h>

#include <chrono>
#include <cstdint>
#include <fstream>
#include <string>
#include <thread>

// Runs in the process of the pages. A few kilobytes of pictures can fill the memory of the whole computer
// once they are unpacked, and then it stands still or ends other programs. Those of mail come from strangers,
// and nothing says in time what is in them. So this process ends before that. Its windows come again, and the
// page shows only the text of a message that it ended with.

namespace {

// What nothing but this process keeps in memory, and what was moved out of it.
uint64_t belegt() {
  uint64_t kilobytes = 0, wert = 0;
  std::ifstream stand("/proc/self/status");
  for (std::string zeile, name; stand >> name; std::getline(stand, zeile))
    if ((name == "RssAnon:" || name == "RssShmem:" || name == "VmSwap:") && stand >> wert) kilobytes += wert;
  return kilobytes * 1024;
}

void wachen(uint64_t grenze) {
  using namespace std::chrono_literals;
  for (;;) {
    const uint64_t jetzt = belegt();
    if (jetzt > grenze) _exit(1);
    // Far below it the process is mostly at rest, where each look counts.
    std::this_thread::sleep_for(jetzt < grenze / 4 ? 2000ms : 200ms);
  }
}

}  // namespace

extern "C" G_MODULE_EXPORT void webkit_web_process_extension_initialize_with_user_data(
    WebKitWebProcessExtension*, GVariant* grenze) {
  std::thread(wachen, g_variant_get_uint64(grenze)).detach();
}
