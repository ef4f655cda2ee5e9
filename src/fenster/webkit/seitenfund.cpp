#include "fenster/webkit/seitenfund.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <string_view>

namespace fenster::vorlesebus {
namespace {

constexpr const char* seiten = "/org/a11y/webkit/accessible";
constexpr int geduld = 2000;  // milliseconds
// So far below the outermost object lies the document, with room for another release of the engine.
constexpr int ebenen_hoechstens = 4;

// The processes of pages run in sandboxes, some levels below.
bool stammt_von_uns(guint32 pid) {
  for (int ebenen = 0; pid > 1 && ebenen < 8; ++ebenen) {
    if (pid == static_cast<guint32>(getpid())) return true;
    std::ifstream stand("/proc/" + std::to_string(pid) + "/status");
    pid = 0;
    for (std::string zeile; std::getline(stand, zeile);)
      if (zeile.starts_with("PPid:")) pid = static_cast<guint32>(std::atoi(zeile.c_str() + 5));
  }
  return false;
}

struct Suche {
  GDBusConnection* bus;
  GCancellable* genug;
  const std::vector<Ort>& bekannte;
  std::vector<std::pair<Ort, std::string>> gefunden = {};

  Wert frage(const Ort& wen, const char* schnittstelle, const char* was, GVariant* worte = nullptr) const {
    return rufen(bus, genug, wen, schnittstelle, was, worte);
  }

  // Of the first document below.
  std::string adresse(const Ort& ort, int ebenen) const {
    if (const Wert antwort =
            frage(ort, "org.a11y.atspi.Document", "GetAttributeValue", g_variant_new("(s)", "URI"))) {
      const char* gefundene = nullptr;
      g_variant_get(antwort.get(), "(&s)", &gefundene);
      return gefundene;
    }
    const Wert antwort = ebenen > 0 ? frage(ort, "org.a11y.atspi.Accessible", "GetChildren") : nullptr;
    if (!antwort) return {};
    std::string gefundene;
    GVariantIter* kinder = nullptr;
    g_variant_get(antwort.get(), "(a(so))", &kinder);
    const char *name = nullptr, *stelle = nullptr;
    while (gefundene.empty() && g_variant_iter_next(kinder, "(&s&o)", &name, &stelle))
      gefundene = adresse({name, stelle}, ebenen - 1);
    g_variant_iter_free(kinder);
    return gefundene;
  }

  void in_prozess(const std::string& name) {
    const Wert knoten = frage({name, seiten}, "org.freedesktop.DBus.Introspectable", "Introspect");
    if (!knoten) return;
    const char* text = nullptr;
    g_variant_get(knoten.get(), "(&s)", &text);
    GDBusNodeInfo* gelesen = g_dbus_node_info_new_for_xml(text, nullptr);
    for (GDBusNodeInfo** einer = gelesen ? gelesen->nodes : nullptr; einer && *einer; ++einer) {
      const Ort seite{name, std::string(seiten) + "/" + (*einer)->path};
      if (std::ranges::count(bekannte, seite)) continue;
      if (std::string wo = adresse(seite, ebenen_hoechstens); !wo.empty()) gefunden.emplace_back(seite, wo);
    }
    if (gelesen) g_dbus_node_info_unref(gelesen);
  }

  void ueberall() {
    const Ort hier{"org.freedesktop.DBus", "/org/freedesktop/DBus"};
    const Wert namen = frage(hier, "org.freedesktop.DBus", "ListNames");
    if (!namen) return;
    GVariantIter* reihe = nullptr;
    g_variant_get(namen.get(), "(as)", &reihe);
    for (const char* name = nullptr; g_variant_iter_next(reihe, "&s", &name);) {
      if (!std::string_view(name).starts_with("org.webkit.")) continue;
      const Wert pid =
          frage(hier, "org.freedesktop.DBus", "GetConnectionUnixProcessID", g_variant_new("(s)", name));
      const Wert wer = frage(hier, "org.freedesktop.DBus", "GetNameOwner", g_variant_new("(s)", name));
      if (!pid || !wer) continue;
      guint32 nummer = 0;
      const char* eigentlich = nullptr;
      g_variant_get(pid.get(), "(u)", &nummer);
      g_variant_get(wer.get(), "(&s)", &eigentlich);
      if (stammt_von_uns(nummer)) in_prozess(eigentlich);
    }
    g_variant_iter_free(reihe);
  }
};

}  // namespace

Wert rufen(GDBusConnection* bus, GCancellable* genug, const Ort& wen, const char* schnittstelle,
           const char* was, GVariant* worte) {
  return Wert(g_dbus_connection_call_sync(bus, wen.name.c_str(), wen.pfad.c_str(), schnittstelle, was, worte,
                                          nullptr, G_DBUS_CALL_FLAGS_NONE, geduld, genug, nullptr));
}

std::vector<std::pair<Ort, std::string>> seiten_finden(GDBusConnection* bus, GCancellable* genug,
                                                       const std::vector<Ort>& bekannte) {
  Suche suche{bus, genug, bekannte};
  suche.ueberall();
  return std::move(suche.gefunden);
}

}  // namespace fenster::vorlesebus
