#pragma once

#include <webkit/webkit.h>

// The tooltip of what was clicked would come half a second later and cover the dialogue, card or picture that
// the click has opened. It stays away until the pointer moves on.
namespace fenster {

void kurzhinweise_nach_klick_halten(WebKitWebView* ansicht);

}  // namespace fenster
