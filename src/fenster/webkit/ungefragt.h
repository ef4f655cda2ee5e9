#pragma once

#include <gtk/gtk.h>

namespace fenster {

// Shows a new window without taking the keyboard from the one in which somebody types. Wayland leaves that to
// the desktop.
void ohne_tastatur_zeigen(GtkWindow* rahmen);

}  // namespace fenster
