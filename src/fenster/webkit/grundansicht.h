#pragma once

#include <webkit/webkit.h>

namespace fenster {

// The type of a web view that tells its page the desktop's accent colour only when that has changed. By
// itself a view does so whenever GTK looks at its style: as its window opens, or goes to the back. Each time
// all pages of the process are laid out anew, which takes a long mail a tenth of a second and more.
GType grundansicht_type();

}  // namespace fenster
