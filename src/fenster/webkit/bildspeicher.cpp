#include "fenster/webkit/bildspeicher.h"

#include <gtk/gtk.h>
#ifdef GDK_WINDOWING_X11
#include <cairo-xlib.h>
#include <gdk/x11/gdkx.h>
#endif

namespace fenster {

void bildspeicher_behalten() {
#ifdef GDK_WINDOWING_X11
  GdkDisplay* bildschirm = gdk_display_get_default();
  if (!GDK_IS_X11_DISPLAY(bildschirm)) return;
  Display* x = gdk_x11_display_get_xdisplay(bildschirm);
  cairo_surface_t* flaeche =
      cairo_xlib_surface_create(x, DefaultRootWindow(x), DefaultVisual(x, DefaultScreen(x)), 1, 1);
  // cairo takes as much at a time as eight pictures like the first one need, and gives it back as soon as
  // none is left in it. The small one stays.
  cairo_surface_t* fenster = cairo_surface_create_similar_image(flaeche, CAIRO_FORMAT_RGB24, 1440, 900);
  [[maybe_unused]] static cairo_surface_t* const bleibt =
      cairo_surface_create_similar_image(flaeche, CAIRO_FORMAT_RGB24, 64, 64);
  cairo_surface_destroy(fenster);
  cairo_surface_destroy(flaeche);
#endif
}

}  // namespace fenster
