#include "fenster/webkit/ungefragt.h"

#ifdef GDK_WINDOWING_X11
#include <gdk/x11/gdkx.h>
#endif

namespace fenster {

void ohne_tastatur_zeigen(GtkWindow* rahmen) {
  gtk_widget_realize(GTK_WIDGET(rahmen));
#ifdef GDK_WINDOWING_X11
  GdkSurface* flaeche = gtk_native_get_surface(GTK_NATIVE(rahmen));
  if (GDK_IS_X11_SURFACE(flaeche)) gdk_x11_surface_set_user_time(flaeche, 0);  // nobody has asked for it
#endif
  gtk_widget_set_visible(GTK_WIDGET(rahmen), TRUE);
}

}  // namespace fenster
