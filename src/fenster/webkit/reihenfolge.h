#pragma once

#include <webkit/webkit.h>

// WebKit hands a busy page one key after the other, each when the page is done with the last, but clicks at
// once. So a click would overtake what was typed before it: a button saves half a sentence, and the rest is
// lost. And of two keys the first may open the window that the second is for. Here keys and clicks reach the
// page that they are meant for, in the order in which the user made them.
namespace fenster {

void reihenfolge_halten(WebKitWebView* ansicht);

// The page of `neue` was opened from `alte`. Whatever is typed there before the new window has the keyboard
// is for the new page, which gets it as soon as it takes keys. Until then its clicks are dropped. `alte` may
// be null.
void tasten_folgen(WebKitWebView* alte, WebKitWebView* neue);
void tasten_geben(WebKitWebView* ansicht);
// Its window has got the keyboard, or lost it.
void tasten_behalten(WebKitWebView* ansicht);

}  // namespace fenster
