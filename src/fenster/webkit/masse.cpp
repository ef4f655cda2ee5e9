#include "fenster/webkit/masse.h"

#include <gtk/gtk.h>

#include <algorithm>

namespace fenster {

Fenster fuer_den_bildschirm(Fenster fenster) {
  // The title and the desktop's own bars.
  constexpr int leisten = 80;
  GListModel* bildschirme = gdk_display_get_monitors(gdk_display_get_default());
  for (guint i = 0; i < g_list_model_get_n_items(bildschirme); ++i) {
    auto* bildschirm = static_cast<GdkMonitor*>(g_list_model_get_item(bildschirme, i));
    GdkRectangle platz;
    gdk_monitor_get_geometry(bildschirm, &platz);
    g_object_unref(bildschirm);
    for (int* breite : {&fenster.breite, &fenster.min_breite}) *breite = std::min(*breite, platz.width);
    for (int* hoehe : {&fenster.hoehe, &fenster.min_hoehe}) *hoehe = std::min(*hoehe, platz.height - leisten);
  }
  return fenster;
}

}  // namespace fenster
