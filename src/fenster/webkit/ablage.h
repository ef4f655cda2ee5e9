#pragma once

#include <webkit/webkit.h>

// Files that the user drops on a window. WebKitGTK gives a page the drop but not the files, so the window
// takes them and hands the page the events that it would get elsewhere: dragenter, dragover, dragleave and
// drop, with the files in their data transfer.
namespace fenster {

void ablage_einrichten(WebKitWebView* ansicht);

// The page fetches the content of dropped files from its own origin, each once. False when the request is for
// something else.
bool ablage_bedienen(WebKitURISchemeRequest* anfrage);

}  // namespace fenster
