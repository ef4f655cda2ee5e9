#pragma once

#include <gio/gio.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

// The bus over which screen readers ask, and where on it the pages' processes describe their pages.
namespace fenster::vorlesebus {

struct Loeschen {
  void operator()(GVariant* wert) const { g_variant_unref(wert); }
};
using Wert = std::unique_ptr<GVariant, Loeschen>;

// Something on the bus: whose it is, and where.
struct Ort {
  std::string name, pfad;
  bool operator==(const Ort&) const = default;
  GVariant* wert() const { return g_variant_new("(so)", name.c_str(), pfad.c_str()); }
};

// Waits for the answer; none when there is none within two seconds, or when it is no longer wanted.
Wert rufen(GDBusConnection* bus, GCancellable* genug, const Ort& wen, const char* schnittstelle,
           const char* was, GVariant* worte = nullptr);

// The pages of this program's own processes, with their addresses, but for those that are known.
std::vector<std::pair<Ort, std::string>> seiten_finden(GDBusConnection* bus, GCancellable* genug,
                                                       const std::vector<Ort>& bekannte);

}  // namespace fenster::vorlesebus
