#pragma once

#include <webkit/webkit.h>

namespace fenster {

// The tooltip of what was clicked would come half a second later and cover the dialogue, card or picture that
// the click has opened. It stays away until the pointer moves on.
void kurzhinweise_nach_klick_halten(WebKitWebView* ansicht);

// The pointer reaches what lies under a tooltip.
void kurzhinweise_durchlaessig_machen();

}  // namespace fenster
