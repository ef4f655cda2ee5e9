#include "fenster/webkit/vorlesen.h"

#include <webkit/webkit.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace fenster {

Vorleser::Vorleser() {
  anmeldung_ = g_signal_connect_swapped(gtk_window_get_toplevels(), "items-changed",
                                        G_CALLBACK(+[](Vorleser* hier) { hier->melden(); }), this);
}

Vorleser::~Vorleser() {
  g_signal_handler_disconnect(gtk_window_get_toplevels(), anmeldung_);
  for (const auto& [rahmen, _] : bekannte_) {
    g_signal_handlers_disconnect_by_data(rahmen, this);
    if (GtkWidget* inhalt = gtk_window_get_child(rahmen)) g_signal_handlers_disconnect_by_data(inhalt, this);
  }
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
  const auto bei = [this](gpointer wem, const char* was) {
    g_signal_connect_swapped(wem, was, G_CALLBACK(+[](Vorleser* hier) { hier->melden(); }), this);
  };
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
        bei(rahmen, was);
    Vorlesefenster eines;
    if (GtkWidget* inhalt = gtk_window_get_child(rahmen); WEBKIT_IS_WEB_VIEW(inhalt)) {
      if (!std::exchange(dieses.hat_seite, true)) bei(inhalt, "notify::uri");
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
