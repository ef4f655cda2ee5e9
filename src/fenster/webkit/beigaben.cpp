#include "fenster/webkit/beigaben.h"

#include <gio/gio.h>

#include <mutex>
#include <string>
#include <string_view>

#include "base/datei.h"

extern "C" void beigaben_register_resource();  // made from beigaben.gresource.xml

namespace fenster {

// A second time before the first look at them would close GLib's list to a circle.
void beigaben_anmelden() {
  static std::once_flag einmal;
  std::call_once(einmal, beigaben_register_resource);
}

bool beigabe_ablegen(const char* name, const std::filesystem::path& ordner) {
  GBytes* beigabe = g_resources_lookup_data((std::string("/tamrek/seitenprozess/") + name).c_str(),
                                            G_RESOURCE_LOOKUP_FLAGS_NONE, nullptr);
  if (!beigabe) return false;
  gsize laenge = 0;
  const auto* anfang = static_cast<const char*>(g_bytes_get_data(beigabe, &laenge));
  const std::string_view inhalt(anfang, laenge);
  const auto datei = ordner / name;
  std::error_code egal;
  std::filesystem::create_directories(ordner, egal);
  const bool steht = base::datei_lesen(datei) == inhalt || base::datei_ersetzen(datei, inhalt);
  g_bytes_unref(beigabe);
  return steht;
}

}  // namespace fenster
