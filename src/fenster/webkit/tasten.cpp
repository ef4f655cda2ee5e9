#include "fenster/webkit/tasten.h"

#include <gtk/gtk.h>

#include <map>
#include <string>

#include "base/record.h"
#include "fenster/webkit/ansicht.h"

namespace fenster {
namespace {

struct Taste {
  std::string key;
  bool ctrlKey, shiftKey, altKey;
  FIELDS(key, ctrlKey, shiftKey, altKey)
};

// As the page's own events call it.
std::string name_von(guint taste) {
  static const std::map<guint, std::string> namen = {
      {GDK_KEY_Return, "Enter"},    {GDK_KEY_KP_Enter, "Enter"},     {GDK_KEY_Up, "ArrowUp"},
      {GDK_KEY_Down, "ArrowDown"},  {GDK_KEY_Left, "ArrowLeft"},     {GDK_KEY_Right, "ArrowRight"},
      {GDK_KEY_Page_Up, "PageUp"},  {GDK_KEY_Page_Down, "PageDown"}, {GDK_KEY_BackSpace, "Backspace"},
      {GDK_KEY_Menu, "ContextMenu"}};
  if (const auto gefunden = namen.find(taste); gefunden != namen.end()) return gefunden->second;
  char text[7] = {};
  if (const gunichar zeichen = gdk_keyval_to_unicode(taste); g_unichar_isprint(zeichen))
    return {text, static_cast<size_t>(g_unichar_to_utf8(zeichen, text))};
  const char* name = gdk_keyval_name(taste);
  return name ? name : "";
}

gboolean gedrueckt(GtkEventControllerKey*, guint taste, guint, GdkModifierType mit, WebKitWebView* ansicht) {
  const auto haelt = [mit](int umschalter) { return (mit & umschalter) != 0; };
  ereignis_melden(ansicht, "qd-taste",
                  base::to_json(Taste{name_von(taste), haelt(GDK_CONTROL_MASK), haelt(GDK_SHIFT_MASK),
                                      haelt(GDK_ALT_MASK)}));
  return FALSE;
}

// WebKit would bring a choice of emojis that inserts none and leaves the window without the keyboard.
gboolean emojiwahl(GtkEventControllerKey*, guint taste, guint, GdkModifierType mit, gpointer) {
  return (mit & GDK_CONTROL_MASK) != 0 && (taste == GDK_KEY_period || taste == GDK_KEY_semicolon);
}

}  // namespace

void tasten_weitergeben(GtkWindow* rahmen, WebKitWebView* ansicht) {
  GtkEventController* vorher = gtk_event_controller_key_new();
  gtk_event_controller_set_propagation_phase(vorher, GTK_PHASE_CAPTURE);
  g_signal_connect(vorher, "key-pressed", G_CALLBACK(emojiwahl), nullptr);
  gtk_widget_add_controller(GTK_WIDGET(rahmen), vorher);
  GtkEventController* tasten = gtk_event_controller_key_new();
  gtk_event_controller_set_propagation_phase(tasten, GTK_PHASE_BUBBLE);
  g_signal_connect(tasten, "key-pressed", G_CALLBACK(gedrueckt), ansicht);
  gtk_widget_add_controller(GTK_WIDGET(rahmen), tasten);
}

// WebKit keeps a text view in each of its own, to learn what a key does to a text. The menu comes from there,
// and so does the end of the program when F7 hides the cursor of that view while it blinks.
void menuetaste_freigeben(WebKitWebView* ansicht) {
  constexpr const char* f7 = "toggle-cursor-visible";
  for (GtkWidget* kind = gtk_widget_get_first_child(GTK_WIDGET(ansicht)); kind;
       kind = gtk_widget_get_next_sibling(kind)) {
    if (!GTK_IS_TEXT_VIEW(kind)) continue;
    gtk_widget_action_set_enabled(kind, "menu.popup", FALSE);
    g_signal_connect(kind, f7, G_CALLBACK(+[](GtkTextView* t) { g_signal_stop_emission_by_name(t, f7); }),
                     nullptr);
  }
}

}  // namespace fenster
