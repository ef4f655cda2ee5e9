#pragma once

#include <gtk/gtk.h>

#include <functional>
#include <string>

namespace fenster {

struct Frage {
  std::string titel, text, nein, ja;
};

// Asks in a window of its own, which goes with the one below it; then `antwort` isn't called. To close it is
// a no.
GtkWindow* fragen(GtkWindow* ueber, const Frage& frage, std::function<void(bool ja)> antwort);

}  // namespace fenster
