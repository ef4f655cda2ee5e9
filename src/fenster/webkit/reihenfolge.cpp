#include "fenster/webkit/reihenfolge.h"

#include <gtk/gtk.h>

#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "fenster/webkit/ansicht.h"

namespace fenster {
namespace {

enum class Art { taste, klick, bewegung, anderes };

Art art_von(GdkEvent* ereignis) {
  switch (gdk_event_get_event_type(ereignis)) {
    case GDK_KEY_PRESS:
    case GDK_KEY_RELEASE:
      return Art::taste;
    case GDK_BUTTON_PRESS:
    case GDK_BUTTON_RELEASE:
      return Art::klick;
    case GDK_MOTION_NOTIFY:
      return Art::bewegung;
    default:
      return Art::anderes;
  }
}

bool dasselbe(GdkEvent* a, GdkEvent* b) {
  // GTK may have made a copy of it on the way.
  return gdk_event_get_event_type(a) == gdk_event_get_event_type(b) &&
         gdk_event_get_time(a) == gdk_event_get_time(b);
}

struct Loslassen {
  void operator()(GdkEvent* ereignis) const { gdk_event_unref(ereignis); }
};
using Ereignis = std::unique_ptr<GdkEvent, Loslassen>;

class Reihenfolge {
public:
  explicit Reihenfolge(WebKitWebView* seite) : seite_(seite) {
    g_signal_connect_swapped(seite, "load-changed",
                             G_CALLBACK(+[](Reihenfolge* hier, WebKitLoadEvent was) { hier->laedt(was); }),
                             this);
  }
  ~Reihenfolge() {
    g_signal_handlers_disconnect_by_data(seite_, this);
    if (hebeuhr_) g_source_remove(hebeuhr_);
    if (verlustuhr_) g_source_remove(verlustuhr_);
    absagen();
    for (const auto& tu : danach_) tu();
  }

  void aufheben() {
    hebt_auf_ = true;
    // A page that fails would keep them for ever.
    hebeuhr_ = g_timeout_add(
        laengstens_aufgehoben,
        [](gpointer daten) -> gboolean {
          static_cast<Reihenfolge*>(daten)->hebeuhr_ = 0;
          static_cast<Reihenfolge*>(daten)->geben();
          return G_SOURCE_REMOVE;
        },
        this);
  }
  void geben() {
    if (const guint uhr = std::exchange(hebeuhr_, 0)) g_source_remove(uhr);
    if (std::exchange(hebt_auf_, false) && !laedt_) nachreichen();
  }
  void danach(std::function<void()> tu) {
    danach_.push_back(std::move(tu));
    if (!unterwegs_) alles_genommen();
  }

  // True: it is kept back and comes again.
  bool kommt(GdkEvent* ereignis) {
    const Art art = art_von(ereignis);
    if (art == Art::anderes) return false;
    // A click isn't meant for what will stand there.
    if (laedt_ || hebt_auf_)
      return art == Art::klick || (art == Art::taste && tippt_voraus() && halte(ereignis));
    if (!nachgereicht_.empty() && dasselbe(nachgereicht_.front().get(), ereignis)) {
      nachgereicht_.pop_front();
    } else if (!nachgereicht_.empty() || !wartend_.empty() ||
               (unterwegs_ && art != Art::bewegung && art != unterwegs_art_)) {
      return halte(ereignis);
    }
    if (art != Art::bewegung) {
      // Before a click the page may still have to hear where the pointer is, and where it was.
      if (art == Art::klick && !unterwegs_) ++unterwegs_;
      unterwegs_art_ = art;
      unterwegs_ += art == Art::klick ? 2 : 1;
      fragen();
    } else if (!unterwegs_) {
      nachreichen();
    }
    return false;
  }

private:
  bool halte(GdkEvent* ereignis) {
    wartend_.emplace_back(gdk_event_ref(ereignis));
    return true;
  }

  // Who opens a window types at once, before its page is there. In the main window keys are commands, and
  // what was typed for a page that has gone must not become some.
  bool tippt_voraus() const { return label_von(seite_) != hauptfenster; }

  void laedt(WebKitLoadEvent was) {
    if (was == WEBKIT_LOAD_REDIRECTED || (was == WEBKIT_LOAD_FINISHED && !laedt_)) return;
    absagen();  // a page that has gone may never answer
    laedt_ = true;
    unterwegs_ = 0;
    if (!tippt_voraus()) wartend_.clear();
    // It takes keys as soon as its scripts have run, long before the last picture is there. WebKit may call
    // it finished before that.
    if (was != WEBKIT_LOAD_STARTED)
      frage(
          "if (document.readyState !== 'complete' && !performance.timing.domContentLoadedEventStart)"
          "  await new Promise((da) => document.addEventListener('DOMContentLoaded', da));");
  }

  // As long as something waits for the page, it takes one more of it before each answer. The answers count
  // down.
  void fragen() {
    if (frage_) return;
    // WebKit gives out what follows a movement of the pointer only when the page has been drawn after it. One
    // that isn't seen may never be drawn, and nobody's keys shall wait for that.
    frage(unterwegs_art_ == Art::klick ? "let gezeichnet = false;"
                                         "requestAnimationFrame(() => (gezeichnet = true));"
                                         "for (let i = 0; i < 100 && !gezeichnet && !document.hidden; ++i)"
                                         "  await new Promise((weiter) => setTimeout(weiter, 4));"
                                       : "");
  }
  void frage(std::string skript) {
    // To bring a value here, WebKit needs a script engine in this process. It gives it up after ten seconds
    // and makes it anew with the next click, before the picture that follows is drawn. An exception needs
    // none.
    skript += "throw 'da';";
    frage_ = g_cancellable_new();
    webkit_web_view_call_async_javascript_function(
        seite_, skript.data(), static_cast<gssize>(skript.size()), nullptr, "reihenfolge", nullptr, frage_,
        [](GObject* seite, GAsyncResult* ergebnis, gpointer daten) {
          GError* fehler = nullptr;
          webkit_web_view_call_async_javascript_function_finish(WEBKIT_WEB_VIEW(seite), ergebnis, &fehler);
          const bool abgesagt = g_error_matches(fehler, G_IO_ERROR, G_IO_ERROR_CANCELLED);
          g_clear_error(&fehler);
          if (!abgesagt) static_cast<Reihenfolge*>(daten)->geantwortet();
        },
        this);
  }
  void absagen() {
    if (frage_) g_cancellable_cancel(frage_);
    g_clear_object(&frage_);
  }
  void geantwortet() {
    g_clear_object(&frage_);
    if (!std::exchange(laedt_, false) && --unterwegs_ > 0) return fragen();
    nachreichen();
    if (!unterwegs_) alles_genommen();
  }
  void alles_genommen() {
    if (!nachgereicht_.empty() || !wartend_.empty()) return;
    for (const auto& tu : std::exchange(danach_, {})) tu();
  }

  // What the page takes in one go: keys up to the next click, or clicks up to the next key.
  void nachreichen() {
    if (hebt_auf_ || !nachgereicht_.empty() || wartend_.empty()) return;
    Art erste = Art::bewegung;
    while (!wartend_.empty()) {
      const Art art = art_von(wartend_.front().get());
      if (erste == Art::bewegung) erste = art;
      if (art != Art::bewegung && art != erste) break;
      nachgereicht_.push_back(std::move(wartend_.front()));
      wartend_.pop_front();
      GdkEvent* ereignis = nachgereicht_.back().get();
      gdk_display_put_event(gdk_event_get_display(ereignis), ereignis);
    }
    // GTK drops what is no longer for this window. That must not hold up the rest.
    if (verlustuhr_) g_source_remove(verlustuhr_);
    verlustuhr_ = g_timeout_add_full(
        G_PRIORITY_LOW, 1000,
        [](gpointer daten) -> gboolean {
          auto* hier = static_cast<Reihenfolge*>(daten);
          hier->verlustuhr_ = 0;
          hier->nachgereicht_.clear();
          if (!hier->unterwegs_) hier->nachreichen();
          return G_SOURCE_REMOVE;
        },
        this, nullptr);
  }

  WebKitWebView* const seite_;
  bool laedt_ = true;
  Art unterwegs_art_ = Art::taste;
  int unterwegs_ = 0;  // at most so many of them the page hasn't taken yet
  GCancellable* frage_ = nullptr;
  std::deque<Ereignis> wartend_;
  std::deque<Ereignis> nachgereicht_;  // on their way through GTK again
  guint verlustuhr_ = 0;
  static constexpr guint laengstens_aufgehoben = 10'000;
  bool hebt_auf_ = false;
  guint hebeuhr_ = 0;
  std::vector<std::function<void()>> danach_;
};

constexpr const char* schluessel = "tamrek-reihenfolge";
Reihenfolge* von(WebKitWebView* ansicht) {
  return static_cast<Reihenfolge*>(g_object_get_data(G_OBJECT(ansicht), schluessel));
}

}  // namespace

void reihenfolge_halten(WebKitWebView* ansicht) {
  auto* reihenfolge = new Reihenfolge(ansicht);
  g_object_set_data(G_OBJECT(ansicht), schluessel, reihenfolge);
  GtkEventController* waechter = gtk_event_controller_legacy_new();
  gtk_event_controller_set_propagation_phase(waechter, GTK_PHASE_CAPTURE);
  g_signal_connect_data(
      waechter, "event",
      G_CALLBACK(+[](GtkEventController*, GdkEvent* ereignis, Reihenfolge* reihenfolge) -> gboolean {
        return reihenfolge->kommt(ereignis);
      }),
      reihenfolge, [](gpointer daten, GClosure*) { delete static_cast<Reihenfolge*>(daten); },
      GConnectFlags(0));
  gtk_widget_add_controller(GTK_WIDGET(ansicht), waechter);
}

void tasten_aufheben(WebKitWebView* ansicht) {
  von(ansicht)->aufheben();
}
void tasten_geben(WebKitWebView* ansicht) {
  von(ansicht)->geben();
}
void nach_den_tasten(WebKitWebView* ansicht, std::function<void()> tu) {
  von(ansicht)->danach(std::move(tu));
}

}  // namespace fenster
