#pragma once

#include <webkit/webkit.h>

#include <string>
#include <string_view>

#include "fenster/plattform.h"
#include "fenster/webkit/stroeme.h"

// What one web view may do.
namespace fenster {

// What a view shows that is kept ready for the next window.
inline constexpr std::string_view vorratsseite = "/index.html?fenster=vorrat";

// Makes the view of a window. It stays on the program's own pages: other addresses that the user clicks
// arrive in the page as the event "qd-link", everything else that would lead away is cancelled.
// With `neben` it shares that view's process, which saves 50 MB and the time to start one.
WebKitWebView* ansicht(WebKitWebContext* kontext, WebKitNetworkSession* sitzung, const std::string& label,
                       WebKitWebView* neben = nullptr);

// Without one the processor paints everything. Doing so the way a graphics card would costs 150 MB more and
// half of the work at the start.
bool hat_grafikkarte();

// The page gets it at its document, with a text as `detail`.
void ereignis_melden(WebKitWebView* ansicht, std::string_view name, std::string_view detail = "");

// A page that was kept ready becomes another one on the event "qd-fenster". `fertig` is called when its
// window can come, and also when it doesn't say so; then the other page is loaded in its place.
void seite_wechseln(WebKitWebView* ansicht, const std::string& seite, void (*fertig)(WebKitWebView*));

const std::string& label_von(WebKitWebView* ansicht);
void umbenennen(WebKitWebView* ansicht, const std::string& label);

// Hands a page's request to the handler and the handler's answer back to the page. `posten` runs a task on
// the main thread, on which alone the request may be touched.
using Posten = std::function<bool(std::function<void()>)>;
void schema_bedienen(WebKitURISchemeRequest* anfrage, const Schema& bedienen, const Posten& posten,
                     Stroeme& stroeme);

}  // namespace fenster
