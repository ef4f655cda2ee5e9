#include "fenster/webkit/vorlesen.h"

#include <webkit/webkit.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace fenster {

Vorleser::Vorleser() : solange_ich_lebe_(G_OBJECT(g_object_new(G_TYPE_OBJECT, nullptr))) {
  g_object_set_data(solange_ich_lebe_, "vorleser", this);
  melden_bei(gtk_window_get_toplevels(), "items-changed");
}

Vorleser::~Vorleser() {
  g_object_unref(solange_ich_lebe_);
}

void Vorleser::melden_bei(gpointer wem, const char* signal) {
  g_signal_connect_object(wem, signal, G_CALLBACK(+[](GObject* hier) {
                            static_cast<Vorleser*>(g_object_get_data(hier, "vorleser"))->melden();
                          }),
                          solange_ich_lebe_, G_CONNECT_SWAPPED);
}

namespace {

std::string wort(const char* text) {
  return text ? text : "";
}

Vorlesefenster frage(GtkWindow* dialog) {
  char *titel = nullptr, *text = nullptr;
  g_object_get(dialog, "text", &titel, "secondary-text", &text, nullptr);
  Vorlesefenster gezeigt{.titel = wort(titel) + " " + wort(text)};
  g_free(titel);
  g_free(text);
  for (const int antwort : {GTK_RESPONSE_CANCEL, GTK_RESPONSE_ACCEPT}) {
    GtkWidget* knopf = gtk_dialog_get_widget_for_response(GTK_DIALOG(dialog), antwort);
    if (!knopf) continue;
    if (gtk_window_get_focus(dialog) == knopf) gezeigt.gewaehlt = gezeigt.knoepfe.size();
    gezeigt.knoepfe.push_back(wort(gtk_button_get_label(GTK_BUTTON(knopf))));
  }
  return gezeigt;
}

}  // namespace

void Vorleser::melden() {
  GListModel* alle = gtk_window_get_toplevels();
  std::map<GtkWindow*, Bekannt> bekannte;
  std::vector<Vorlesefenster> gezeigte;
  for (guint i = 0; i < g_list_model_get_n_items(alle); ++i) {
    auto* rahmen = static_cast<GtkWindow*>(g_list_model_get_item(alle, i));
    g_object_unref(rahmen);  // the list keeps it
    const auto bekannt = bekannte_.find(rahmen);
    Bekannt& dieses = bekannte[rahmen] = bekannt == bekannte_.end() ? Bekannt{++letzte_} : bekannt->second;
    if (bekannt == bekannte_.end())
      for (const char* was : {"notify::child", "notify::title", "notify::is-active", "notify::focus-widget"})
        melden_bei(rahmen, was);
    Vorlesefenster eines;
    if (GtkWidget* inhalt = gtk_window_get_child(rahmen); WEBKIT_IS_WEB_VIEW(inhalt)) {
      if (!std::exchange(dieses.hat_seite, true)) melden_bei(inhalt, "notify::uri");
      eines.titel = wort(gtk_window_get_title(rahmen));
      eines.adresse = wort(webkit_web_view_get_uri(WEBKIT_WEB_VIEW(inhalt)));
    } else if (GTK_IS_MESSAGE_DIALOG(rahmen)) {
      eines = frage(rahmen);
    } else {
      continue;
    }
    eines.nummer = dieses.nummer;
    eines.vorn = gtk_window_is_active(rahmen);
    gezeigte.push_back(std::move(eines));
  }
  bekannte_ = std::move(bekannte);
  std::ranges::sort(gezeigte, {}, &Vorlesefenster::nummer);
  bus_.zeigen(std::move(gezeigte));
}

}  // namespace fenster
