#pragma once

#include <webkit/webkit.h>

#include <functional>

// WebKit hands a busy page one key after the other, each when the page is done with the last, but clicks at
// once. So a click would overtake what was typed before it: a button saves half a sentence, and the rest is
// lost. Here keys and clicks reach the page in the order in which the user made them.
namespace fenster {

void reihenfolge_halten(WebKitWebView* ansicht);

// From now on keys wait, however ready the page is, until it takes them. Its clicks are dropped meanwhile.
void tasten_aufheben(WebKitWebView* ansicht);
void tasten_geben(WebKitWebView* ansicht);
// Calls when the page has taken all keys that were pressed so far.
void nach_den_tasten(WebKitWebView* ansicht, std::function<void()> tu);

}  // namespace fenster
