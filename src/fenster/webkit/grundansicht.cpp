#include "fenster/webkit/grundansicht.h"

#include <array>
#include <optional>

namespace fenster {
namespace {

// Where WebKit looks for the colour.
constexpr std::array akzente = {"accent_bg_color", "accent_color", "accentColor", "theme_selected_bg_color"};
using Farben = std::array<std::optional<GdkRGBA>, akzente.size()>;

Farben farben_des_themas(GtkWidget* ansicht) {
  Farben farben;
  GtkStyleContext* stil = gtk_widget_get_style_context(ansicht);
  for (std::size_t i = 0; i < akzente.size(); ++i)
    if (GdkRGBA farbe; gtk_style_context_lookup_color(stil, akzente[i], &farbe)) farben[i] = farbe;
  return farben;
}

bool gleich(const Farben& a, const Farben& b) {
  for (std::size_t i = 0; i < a.size(); ++i)
    if (a[i].has_value() != b[i].has_value() || (a[i] && !gdk_rgba_equal(&*a[i], &*b[i]))) return false;
  return true;
}

GtkWidgetClass* elternklasse = nullptr;  // WebKit's
GtkWidgetClass* widgetklasse = nullptr;  // GTK's own

void stil_geaendert(GtkWidget* ansicht, GtkCssStyleChange* aenderung) {
  static std::optional<Farben> bekannte;
  const Farben jetzige = farben_des_themas(ansicht);
  const bool neue = !bekannte || !gleich(*bekannte, jetzige);
  bekannte = jetzige;
  (neue ? elternklasse : widgetklasse)->css_changed(ansicht, aenderung);
}

}  // namespace

GType grundansicht_type() {
  static const GType type = g_type_register_static_simple(
      WEBKIT_TYPE_WEB_VIEW, "TamrekAnsicht", sizeof(WebKitWebViewClass),
      [](gpointer klasse, gpointer) {
        elternklasse = GTK_WIDGET_CLASS(g_type_class_peek_parent(klasse));
        widgetklasse = GTK_WIDGET_CLASS(g_type_class_peek(GTK_TYPE_WIDGET));
        GTK_WIDGET_CLASS(klasse)->css_changed = stil_geaendert;
      },
      sizeof(WebKitWebView), nullptr, GTypeFlags(0));
  return type;
}

}  // namespace fenster
