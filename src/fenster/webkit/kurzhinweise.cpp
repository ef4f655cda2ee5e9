#include "fenster/webkit/kurzhinweise.h"

#include <cmath>

namespace fenster {
namespace {

constexpr double ruhig = 4;  // pixels that a hand trembles while it clicks

struct Klick {
  bool eben = false;
  double x = 0, y = 0;

  void kommt(GdkEvent* ereignis) {
    const GdkEventType art = gdk_event_get_event_type(ereignis);
    if (art != GDK_BUTTON_PRESS && art != GDK_MOTION_NOTIFY) return;
    double jetzt_x = 0, jetzt_y = 0;
    gdk_event_get_position(ereignis, &jetzt_x, &jetzt_y);
    if (art == GDK_BUTTON_PRESS)
      *this = {true, jetzt_x, jetzt_y};
    else if (std::hypot(jetzt_x - x, jetzt_y - y) > ruhig)
      eben = false;
  }
};

gboolean fragen(GtkWidget* ansicht, int, int, gboolean, GtkTooltip*, const Klick* klick) {
  if (klick->eben) g_signal_stop_emission_by_name(ansicht, "query-tooltip");
  return FALSE;
}

}  // namespace

void kurzhinweise_nach_klick_halten(WebKitWebView* ansicht) {
  auto* klick = new Klick;
  GtkEventController* waechter = gtk_event_controller_legacy_new();
  gtk_event_controller_set_propagation_phase(waechter, GTK_PHASE_CAPTURE);
  g_signal_connect(waechter, "event",
                   G_CALLBACK(+[](GtkEventController*, GdkEvent* ereignis, Klick* hier) -> gboolean {
                     hier->kommt(ereignis);
                     return FALSE;
                   }),
                   klick);
  gtk_widget_add_controller(GTK_WIDGET(ansicht), waechter);
  g_signal_connect(ansicht, "query-tooltip", G_CALLBACK(fragen), klick);
  g_object_set_data_full(G_OBJECT(ansicht), "tamrek-klick", klick,
                         [](gpointer daten) { delete static_cast<Klick*>(daten); });
}

// GTK takes a tooltip away when the pointer comes upon it, and frees it half a second later. Was the mouse
// button pressed there before that, GTK still looks for the tooltip when the button is let go: the end of the
// program.
void kurzhinweise_durchlaessig_machen() {
  g_signal_add_emission_hook(
      g_signal_lookup("realize", GTK_TYPE_WIDGET), 0,
      [](GSignalInvocationHint*, guint, const GValue* werte, gpointer) -> gboolean {
        gpointer entstanden = g_value_get_object(werte);
        if (g_str_equal(G_OBJECT_TYPE_NAME(entstanden), "GtkTooltipWindow")) {
          cairo_region_t* nirgends = cairo_region_create();
          gdk_surface_set_input_region(gtk_native_get_surface(GTK_NATIVE(entstanden)), nirgends);
          cairo_region_destroy(nirgends);
        }
        return TRUE;
      },
      nullptr, nullptr);
}

}  // namespace fenster
