#pragma once

#include <gtk/gtk.h>

#include <map>

#include "fenster/webkit/vorlesebus.h"

namespace fenster {

// Screen readers ask a program over a bus of their own what stands in its windows. GTK would answer that
// nothing does: it hands no web page on. So the program answers in its place.
class Vorleser {
public:
  Vorleser();  // GTK_A11Y is "none" since before GTK was initialised
  ~Vorleser();
  Vorleser(const Vorleser&) = delete;

private:
  struct Bekannt {
    unsigned nummer = 0;
    bool hat_seite = false;
  };

  void melden();

  std::map<GtkWindow*, Bekannt> bekannte_;
  unsigned letzte_ = 0;
  gulong anmeldung_ = 0;
  Vorlesebus bus_;
};

}  // namespace fenster
