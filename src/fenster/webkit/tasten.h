#pragma once

#include <webkit/webkit.h>

// The keys of the program, where WebKit and GTK would keep them.
namespace fenster {

// A key that a frame has no use for is still the program's: the page gets it as the event "qd-taste", with
// the key as its own events name it. `rahmen` is the window around the page. Ctrl+. does nothing.
void tasten_weitergeben(GtkWindow* rahmen, WebKitWebView* ansicht);

// The menu key and Shift+F10 ask for the program's menu, not for one of GTK, and F7 does nothing.
void menuetaste_freigeben(WebKitWebView* ansicht);

}  // namespace fenster
