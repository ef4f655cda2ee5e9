#include "fenster/webkit/frage.h"

#include <utility>

namespace fenster {

GtkWindow* fragen(GtkWindow* ueber, const Frage& frage, std::function<void(bool ja)> antwort) {
  GtkWidget* dialog =
      gtk_message_dialog_new(ueber, GtkDialogFlags(GTK_DIALOG_MODAL | GTK_DIALOG_DESTROY_WITH_PARENT),
                             GTK_MESSAGE_QUESTION, GTK_BUTTONS_NONE, "%s", frage.titel.c_str());
  gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s", frage.text.c_str());
  gtk_dialog_add_button(GTK_DIALOG(dialog), frage.nein.c_str(), GTK_RESPONSE_CANCEL);
  gtk_dialog_add_button(GTK_DIALOG(dialog), frage.ja.c_str(), GTK_RESPONSE_ACCEPT);
  gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_CANCEL);
  using Antwort = std::function<void(bool)>;
  g_signal_connect_data(
      dialog, "response", G_CALLBACK(+[](GtkWindow* beantwortet, int wahl, const Antwort* wartende) {
        const Antwort antworten = *wartende;
        gtk_window_destroy(beantwortet);
        antworten(wahl == GTK_RESPONSE_ACCEPT);
      }),
      new Antwort(std::move(antwort)),
      [](gpointer antworten, GClosure*) { delete static_cast<Antwort*>(antworten); }, GConnectFlags(0));
  gtk_window_present(GTK_WINDOW(dialog));
  return GTK_WINDOW(dialog);
}

}  // namespace fenster
