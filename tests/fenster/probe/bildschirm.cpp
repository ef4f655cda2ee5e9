#include "fenster/probe/bildschirm.h"

#include <gdk/x11/gdkx.h>
#include <gtk/gtk.h>

#include "fenster/webkit/ansicht.h"
#include "fenster/webkit/plattform.h"
#include "shell/start/start.h"

namespace probe {
namespace {

using fenster::Anfrage;
using fenster::Antworter;

WebKitWebView* seite(const std::string& label) {
  GListModel* offene = gtk_window_get_toplevels();
  for (guint i = 0; i < g_list_model_get_n_items(offene); ++i) {
    auto* rahmen = static_cast<GtkWindow*>(g_list_model_get_item(offene, i));
    GtkWidget* inhalt = gtk_window_get_child(rahmen);
    g_object_unref(rahmen);
    if (gtk_widget_get_mapped(GTK_WIDGET(rahmen)) && WEBKIT_IS_WEB_VIEW(inhalt) &&
        fenster::label_von(WEBKIT_WEB_VIEW(inhalt)) == label)
      return WEBKIT_WEB_VIEW(inhalt);
  }
  return nullptr;
}

void skript(const Anfrage& anfrage, const Antworter& antworten) {
  WebKitWebView* hier = seite(anfrage.fenster);
  if (!hier) return antworten({404, {}, "no window " + anfrage.fenster});
  webkit_web_view_call_async_javascript_function(
      hier, anfrage.koerper.c_str(), static_cast<gssize>(anfrage.koerper.size()), nullptr, "probe", nullptr,
      nullptr,
      [](GObject* ansicht, GAsyncResult* ergebnis, gpointer daten) {
        const std::unique_ptr<const Antworter> antwort(static_cast<const Antworter*>(daten));
        GError* fehler = nullptr;
        JSCValue* wert = webkit_web_view_call_async_javascript_function_finish(WEBKIT_WEB_VIEW(ansicht),
                                                                               ergebnis, &fehler);
        if (!wert) {
          (*antwort)({500, {}, fehler->message});
          g_error_free(fehler);
          return;
        }
        char* text = jsc_value_to_string(wert);
        (*antwort)({200, {}, text});
        g_free(text);
        g_object_unref(wert);
      },
      new Antworter(antworten));
}

struct Lage {
  uint64_t flaeche;
  double x, y;
  int massstab;
  FIELDS(flaeche, x, y, massstab)
};

void lage(const Anfrage& anfrage, const Antworter& antworten) {
  WebKitWebView* hier = seite(anfrage.fenster);
  if (!hier) return antworten({404, {}, "no window " + anfrage.fenster});
  GtkNative* rahmen = gtk_widget_get_native(GTK_WIDGET(hier));
  GdkSurface* flaeche = gtk_native_get_surface(rahmen);
  double rand_x = 0, rand_y = 0, x = 0, y = 0;
  gtk_native_get_surface_transform(rahmen, &rand_x, &rand_y);
  gtk_widget_translate_coordinates(GTK_WIDGET(hier), GTK_WIDGET(rahmen), 0, 0, &x, &y);
  G_GNUC_BEGIN_IGNORE_DEPRECATIONS
  const Lage ort{gdk_x11_surface_get_xid(flaeche), rand_x + x, rand_y + y,
                 gdk_surface_get_scale_factor(flaeche)};
  G_GNUC_END_IGNORE_DEPRECATIONS
  antworten({200, {}, base::to_json(ort)});
}

}  // namespace

Bildschirm::Bildschirm(std::function<void()> bereit, std::string browserliste)
    : OhneBildschirm(std::move(bereit), std::move(browserliste)),
      echte_(fenster::webkit_plattform(tamrek::datenverzeichnis() / "seiten")) {
  OhneBildschirm::schema("skript", skript);
  OhneBildschirm::schema("lage", lage);
}

void Bildschirm::beenden() {
  for (const auto& label : offene()) (void)schliessen(label);
}

void Bildschirm::schema(std::string name, fenster::Schema bedienen) {
  OhneBildschirm::schema(name, bedienen);
  echte_->schema(std::move(name), std::move(bedienen));
}

std::expected<void, std::string> Bildschirm::oeffnen(const fenster::Fenster& fenster) {
  (void)OhneBildschirm::oeffnen(fenster);
  return echte_->oeffnen(fenster);
}

std::expected<void, std::string> Bildschirm::schliessen(const std::string& label) {
  (void)OhneBildschirm::schliessen(label);
  return echte_->schliessen(label);
}

std::vector<std::string> Bildschirm::offene() {
  return echte_->offene();
}

std::expected<void, std::string> Bildschirm::nach_vorn(const std::string& label, const std::string& von,
                                                       const std::string& marke) {
  return echte_->nach_vorn(label, von, marke);
}

void Bildschirm::gaeste(const std::string& label, std::vector<fenster::Gast> alle) {
  echte_->gaeste(label, std::move(alle));
}

std::expected<void, std::string> Bildschirm::datei_ziehen(const std::string& label,
                                                          const std::filesystem::path& datei) {
  return echte_->datei_ziehen(label, datei);
}

std::expected<fenster::Zwischenablage, std::string> Bildschirm::zwischenablage() {
  return echte_->zwischenablage();
}

std::expected<std::string, std::string> Bildschirm::kopierter_text(fenster::Textart art) {
  return echte_->kopierter_text(art);
}

bool Bildschirm::posten(std::function<void()> aufgabe) {
  return echte_->posten(std::move(aufgabe));
}

std::expected<void, std::string> Bildschirm::laufen(const std::function<bool()>& fertig) {
  bereit_();
  return echte_->laufen(fertig);
}

}  // namespace probe
