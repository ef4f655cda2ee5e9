#pragma once

#include <webkit/webkit.h>

// WebKit hands a busy page one key after the other, each when the page is done with the last, but clicks at
// once. So a click would overtake what was typed before it: a button saves half a sentence, and the rest is
// lost. And of two keys the first may open the window that the second is for. Here keys and clicks reach the
// page that they are meant for, in the order in which the user made them.
namespace fenster {

void reihenfolge_halten(WebKitWebView* ansicht);

// Until tasten_geben() the page gets no keys, but keeps them. Its clicks are dropped.
void tasten_aufheben(WebKitWebView* ansicht);
void tasten_geben(WebKitWebView* ansicht);
// The user of `alte` has called for the window of `neue`. What is typed in `alte` is for that page until its
// window has the keyboard and the page takes keys. `alte` may be null.
void tasten_folgen(WebKitWebView* alte, WebKitWebView* neue);
// The user closes the page's window. True: the page hasn't got yet what was typed before, and has to be
// waited for. A page that doesn't take it is waited for a few seconds only.
bool tippt_noch(WebKitWebView* ansicht);
// The window of this page has got the keyboard, or lost it.
void tastatur_ist_hier(WebKitWebView* ansicht);
// The page closes its window. Keys that it hasn't got yet are for the one that has the keyboard next.
void tasten_hinterlassen(WebKitWebView* ansicht);
// The window that has the keyboard closes.
void tastatur_geht();

}  // namespace fenster
