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

  void melden_bei(gpointer wem, const char* signal);
  void melden();

  std::map<GtkWindow*, Bekannt> bekannte_;
  unsigned letzte_ = 0;
  GObject* solange_ich_lebe_;  // windows and pages may outlive this one: with it ends what they tell
  Vorlesebus bus_;
};

}  // namespace fenster
