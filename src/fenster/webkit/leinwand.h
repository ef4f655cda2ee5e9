#pragma once

#include <webkit/webkit.h>

namespace fenster {

// The type of a web view that shows the same as any other, and tells GTK which parts of it have changed. By
// itself a view is new as a whole for each key that is typed, and where the processor paints, the whole
// window goes to the screen for it.
GType leinwand_type();

}  // namespace fenster
