#include "fenster/webkit/ersatzkarte.h"

#include <dlfcn.h>

#include <cstdlib>
#include <string>

#include "base/datei.h"
#include "base/json.h"
#include "base/umgebung.h"
#include "fenster/webkit/beigaben.h"

namespace fenster {
namespace {

std::filesystem::path eintrag;  // by which the pages' processes find the driver that can do nothing

}  // namespace

// EGL looks for drivers once: now, as long as no other thread reads the environment.
void ersatzkarte_sparen() {
  constexpr const char* treiber = "__EGL_VENDOR_LIBRARY_FILENAMES";
  constexpr int erweiterungen = 0x3055;  // EGL_EXTENSIONS
  if (std::getenv(treiber)) return;
  setenv(treiber, "/dev/null", 1);
  void* egl = dlopen("libEGL.so.1", RTLD_NOW);
  if (auto* fragen =
          egl ? reinterpret_cast<const char* (*)(void*, int)>(dlsym(egl, "eglQueryString")) : nullptr)
    fragen(nullptr, erweiterungen);
  unsetenv(treiber);
}

// The folders behind it are those that EGL looks into by itself.
void attrappe_ankuendigen(const std::filesystem::path& ordner) {
  base::nur_hier_setzen("__EGL_VENDOR_LIBRARY_DIRS",
                        (ordner.string() + ":/etc/glvnd/egl_vendor.d:/usr/share/glvnd/egl_vendor.d").c_str());
}

void attrappe_ablegen(WebKitWebContext* kontext, const std::filesystem::path& ordner) {
  constexpr const char* treiber = "attrappe.treiber";
  if (!beigabe_ablegen(treiber, ordner)) return;
  std::string inhalt = R"({"file_format_version": "1.0.0", "ICD": {"library_path": )";
  base::write_json_text(inhalt, (ordner / treiber).string());
  inhalt += "}}";
  eintrag = ordner / "attrappe.json";
  if (base::datei_lesen(eintrag) != inhalt) (void)base::datei_ersetzen(eintrag, inhalt);
  webkit_web_context_add_path_to_sandbox(kontext, ordner.c_str(), TRUE);
}

void attrappe_wegnehmen() {
  std::error_code egal;
  if (!eintrag.empty()) std::filesystem::remove(eintrag, egal);
}

}  // namespace fenster
