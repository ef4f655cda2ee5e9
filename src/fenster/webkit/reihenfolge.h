#pragma once

#include <webkit/webkit.h>

// WebKit hands a busy page one key after the other, each when the page is done with the last, but clicks at
// once. So a click would overtake what was typed before it: a button saves half a sentence, and the rest is
// lost. Here keys and clicks reach the page in the order in which the user made them.
namespace fenster {

void reihenfolge_halten(WebKitWebView* ansicht);

}  // namespace fenster
