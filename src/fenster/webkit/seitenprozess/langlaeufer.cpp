#include <dlfcn.h>
#include <webkit/webkit-web-process-extension.h>

#include <map>
#include <string>
#include <string_view>

// Runs in the process of the pages. All their scripts share its thread: when one never ends, none of them can
// say whose it is. So the script engine is asked to: it counts the time that a script runs without a pause,
// and while that goes on, the origin of its page is reported again and again.

namespace {

// The engine exports these, but declares them nowhere. Without one of them nothing is reported.
using Kontext = const void*;
constexpr double sekunden = 0.2;  // of the processor's time: a busy machine makes nobody a suspect
Kontext (*roh)(JSCContext*);
Kontext (*global)(Kontext);
Kontext (*gruppe)(Kontext);
void (*zeitgrenze)(Kontext gruppe, double sekunden, bool (*erreicht)(Kontext, void*), void*);

template <class F>
bool finden(F& funktion, const char* name) {
  return (funktion = reinterpret_cast<F>(dlsym(RTLD_DEFAULT, name)));
}

WebKitWebProcessExtension* prozess = nullptr;
std::map<Kontext, std::string> urspruenge;  // an address that is used again is entered anew

bool laeuft_lange(Kontext kontext, void*) {
  if (const auto gefunden = urspruenge.find(global(kontext)); gefunden != urspruenge.end())
    webkit_web_process_extension_send_message_to_context(
        prozess, webkit_user_message_new("langlaeufer", g_variant_new_string(gefunden->second.c_str())),
        nullptr, nullptr, nullptr);
  zeitgrenze(gruppe(kontext), sekunden, laeuft_lange, nullptr);
  return false;  // it may go on
}

// Before the first script of a page or frame. Where there are only the program's own, nobody counts.
void beginnt(WebKitScriptWorld* welt, WebKitWebPage*, WebKitFrame* rahmen, void*) {
  const char* genannt = webkit_frame_get_uri(rahmen);
  const std::string_view adresse = genannt ? genannt : "";
  const size_t wirt = adresse.find("://");
  if (urspruenge.empty() && (wirt == adresse.npos || adresse.starts_with("tamrek:"))) return;
  JSCContext* kontext = webkit_frame_get_js_context_for_script_world(rahmen, welt);
  urspruenge.insert_or_assign(roh(kontext), adresse.substr(0, adresse.find('/', wirt + 3)));
  zeitgrenze(gruppe(roh(kontext)), sekunden, laeuft_lange, nullptr);
  g_object_unref(kontext);
}

}  // namespace

extern "C" G_MODULE_EXPORT void webkit_web_process_extension_initialize(WebKitWebProcessExtension* hier) {
  if (!finden(roh, "_Z22jscContextGetJSContextP11_JSCContext") ||
      !finden(global, "JSContextGetGlobalContext") || !finden(gruppe, "JSContextGetGroup") ||
      !finden(zeitgrenze, "JSContextGroupSetExecutionTimeLimit"))
    return;
  prozess = hier;
  g_signal_connect(webkit_script_world_get_default(), "window-object-cleared", G_CALLBACK(beginnt), nullptr);
}
