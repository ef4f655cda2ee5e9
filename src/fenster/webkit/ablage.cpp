#include "fenster/webkit/ablage.h"

#include <gtk/gtk.h>

#include <map>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/record.h"
#include "base/unicode.h"

namespace fenster {
namespace {

constexpr std::string_view ordner = "/.abgelegt/";

struct Abgelegt {
  std::string adresse, name, typ;
  FIELDS(adresse, name, typ)
};

// What lies ready to be fetched, by the address's path. Only the main thread comes here.
std::map<std::string, GFile*>& bereit() {
  static auto& dateien = *new std::map<std::string, GFile*>;
  return dateien;
}

// Dispatches an event at a point of the page, for `drop` with the files and before that with a sign of them.
constexpr std::string_view ereignis_skript = R"((async (art, x, y, dateien) => {
  const daten = new DataTransfer();
  for (const { adresse, name, typ } of dateien) {
    const inhalt = adresse ? await (await fetch(adresse)).blob() : "";
    daten.items.add(new File([inhalt], name, { type: typ }));
  }
  (document.elementFromPoint(x, y) ?? document.body).dispatchEvent(new DragEvent(art, {
    bubbles: true, cancelable: true, composed: true, clientX: x, clientY: y, dataTransfer: daten }));
}))";

void ereignis(GtkEventController* ablage, const char* art, double x, double y,
              const std::vector<Abgelegt>& dateien = {{"", "", ""}}) {
  auto* ansicht = WEBKIT_WEB_VIEW(gtk_event_controller_get_widget(ablage));
  const double zoom = webkit_web_view_get_zoom_level(ansicht);
  const std::string skript = std::string(ereignis_skript) + "(" + base::to_json(std::string_view(art)) + "," +
                             base::to_json(x / zoom) + "," + base::to_json(y / zoom) + "," +
                             base::to_json(dateien) + "); undefined";
  webkit_web_view_evaluate_javascript(ansicht, skript.c_str(), static_cast<gssize>(skript.size()), nullptr,
                                      nullptr, nullptr, nullptr, nullptr);
}

GdkDragAction herein(GtkDropTarget* ablage, double x, double y, gpointer) {
  ereignis(GTK_EVENT_CONTROLLER(ablage), "dragenter", x, y);
  return GDK_ACTION_COPY;
}

GdkDragAction darueber(GtkDropTarget* ablage, double x, double y, gpointer) {
  ereignis(GTK_EVENT_CONTROLLER(ablage), "dragover", x, y);
  return GDK_ACTION_COPY;
}

void hinaus(GtkDropTarget* ablage, gpointer) {
  ereignis(GTK_EVENT_CONTROLLER(ablage), "dragleave", -1, -1);
}

gboolean losgelassen(GtkDropTarget* ablage, const GValue* wert, double x, double y, gpointer) {
  std::vector<Abgelegt> dateien;
  GSList* liste = gdk_file_list_get_files(static_cast<GdkFileList*>(g_value_get_boxed(wert)));
  for (GSList* zeiger = liste; zeiger; zeiger = zeiger->next) {
    auto* datei = G_FILE(zeiger->data);
    if (g_file_query_file_type(datei, G_FILE_QUERY_INFO_NONE, nullptr) != G_FILE_TYPE_REGULAR) continue;
    char* name = g_file_get_basename(datei);
    char* art = g_content_type_guess(name, nullptr, 0, nullptr);
    char* typ = g_content_type_get_mime_type(art);
    const std::string pfad = std::string(ordner) + base::random_uuid();
    bereit()[pfad] = G_FILE(g_object_ref(datei));
    dateien.push_back({pfad, base::valid_utf8(name), typ ? typ : ""});
    g_free(typ);
    g_free(art);
    g_free(name);
  }
  g_slist_free(liste);
  ereignis(GTK_EVENT_CONTROLLER(ablage), "drop", x, y, dateien);
  return TRUE;
}

}  // namespace

void ablage_einrichten(WebKitWebView* ansicht) {
  GtkDropTarget* ablage = gtk_drop_target_new(GDK_TYPE_FILE_LIST, GDK_ACTION_COPY);
  gtk_event_controller_set_propagation_phase(GTK_EVENT_CONTROLLER(ablage), GTK_PHASE_CAPTURE);
  g_signal_connect(ablage, "enter", G_CALLBACK(herein), nullptr);
  g_signal_connect(ablage, "motion", G_CALLBACK(darueber), nullptr);
  g_signal_connect(ablage, "leave", G_CALLBACK(hinaus), nullptr);
  g_signal_connect(ablage, "drop", G_CALLBACK(losgelassen), nullptr);
  gtk_widget_add_controller(GTK_WIDGET(ansicht), GTK_EVENT_CONTROLLER(ablage));
}

bool ablage_bedienen(WebKitURISchemeRequest* anfrage) {
  const char* pfad = webkit_uri_scheme_request_get_path(anfrage);
  const auto gefunden = bereit().find(pfad ? pfad : "");
  if (gefunden == bereit().end()) return false;
  GFile* datei = gefunden->second;
  bereit().erase(gefunden);
  GError* fehler = nullptr;
  if (GFileInputStream* inhalt = g_file_read(datei, nullptr, &fehler)) {
    webkit_uri_scheme_request_finish(anfrage, G_INPUT_STREAM(inhalt), -1, "application/octet-stream");
    g_object_unref(inhalt);
  } else {
    webkit_uri_scheme_request_finish_error(anfrage, fehler);
    g_error_free(fehler);
  }
  g_object_unref(datei);
  return true;
}

}  // namespace fenster
