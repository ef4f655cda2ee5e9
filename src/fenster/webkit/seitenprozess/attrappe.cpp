#include <glvnd/libeglabi.h>

#include <string_view>

// A driver for a graphics card that can do nothing. The engine ends a pages' process that finds none, but
// where pages are painted by the processor it never draws with it. The software that stands in for a card
// would take a tenth of a second to load, and that is what the first picture waits for.

namespace {

char karte;  // its address is all that anybody gets of it

EGLDisplay bildschirm(EGLenum art, void*, const EGLAttrib*) {
  return art == EGL_PLATFORM_SURFACELESS_MESA ? &karte : EGL_NO_DISPLAY;
}

EGLBoolean beginnen(EGLDisplay, EGLint* fassung, EGLint* unterfassung) {
  if (fassung) *fassung = 1;
  if (unterfassung) *unterfassung = 4;
  return EGL_TRUE;
}

const char* auskunft(EGLDisplay, EGLint was) {
  return was == EGL_VERSION ? "1.4" : "";
}

EGLint kein_fehler() {
  return EGL_SUCCESS;
}

EGLBoolean geht_nicht() {
  return EGL_FALSE;
}

void* funktion(const char* gesucht) {
  const std::string_view name = gesucht;
  if (name == "eglInitialize") return reinterpret_cast<void*>(beginnen);
  if (name == "eglQueryString") return reinterpret_cast<void*>(auskunft);
  if (name == "eglGetError") return reinterpret_cast<void*>(kein_fehler);
  return name.starts_with("egl") ? reinterpret_cast<void*>(geht_nicht) : nullptr;
}

}  // namespace

extern "C" __attribute__((visibility("default"))) EGLBoolean __egl_Main(uint32_t fassung,
                                                                        const __EGLapiExports*,
                                                                        __EGLvendorInfo*,
                                                                        __EGLapiImports* treiber) {
  if (EGL_VENDOR_ABI_GET_MAJOR_VERSION(fassung) != EGL_VENDOR_ABI_MAJOR_VERSION) return EGL_FALSE;
  treiber->getPlatformDisplay = bildschirm;
  treiber->getSupportsAPI = [](EGLenum) -> EGLBoolean { return EGL_TRUE; };
  treiber->getVendorString = [](int) { return "EGL_MESA_platform_surfaceless"; };
  treiber->getProcAddress = funktion;
  treiber->getDispatchAddress = [](const char*) -> void* { return nullptr; };
  treiber->setDispatchIndex = [](const char*, int) {};
  return EGL_TRUE;
}
