#pragma once

#include <webkit/webkit.h>

#include <filesystem>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "fenster/plattform.h"

namespace fenster {

// Guests in a window's page can keep it from ever answering again, and so can a message; with it the other
// windows of its process. Then the user is asked whether it shall come anew without them. Nothing is ended
// without his yes: a machine under load can make any page slow.
class Seitenwacht {
public:
  Seitenwacht() = default;
  Seitenwacht(const Seitenwacht&) = delete;
  ~Seitenwacht();

  // Once for all views, before the first: to tell several guests apart. In the folder stands then what their
  // process loads; when that fails, all of them are suspects.
  void langlaeufer_melden_lassen(WebKitWebContext* kontext, const std::filesystem::path& ordner);
  void bewachen(WebKitWebView* ansicht);  // until it goes
  void benutzer_regt_sich();              // in any window
  void gaeste(WebKitWebView* ansicht, std::vector<Gast> alle);
  // Until the user has answered it, the page that asks answers nobody, and neither do others of its process.
  void seite_fragt(GtkWindow* frage);

private:
  struct Seite {
    std::vector<Gast> gaeste;
    gint64 beendet = 0;                 // when its process came to an end the last time
    gint64 gefragt = 0;                 // when it was last asked for a sign of life
    bool wartet = false;                // for that
    guint uhr = 0;                      // runs until it answers quickly again
    std::set<std::string> langlaeufer;  // origins whose scripts ran long meanwhile
  };

  void lebenszeichen(WebKitWebView* ansicht, Seite& seite);
  void geantwortet(WebKitWebView* ansicht);
  void uhr_stellen(WebKitWebView* ansicht, Seite& seite, guint sekunden);
  void beruhigt(Seite& seite);
  void beendet(WebKitWebView* ansicht, bool vom_benutzer);
  void benutzer_fragen(WebKitWebView* ansicht);

  WebKitWebContext* kontext_ = nullptr;
  std::map<WebKitWebView*, Seite> seiten_;
  int fragende_ = 0;  // pages that wait for the user
  GtkWindow* frage_ = nullptr;
  std::set<std::string> genannte_;  // by the last question
  // Null once this is gone: what a page was asked may come back then.
  std::shared_ptr<Seitenwacht*> selbst_ = std::make_shared<Seitenwacht*>(this);
};

}  // namespace fenster
