#include "fenster/webkit/reihenfolge.h"

#include <gtk/gtk.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>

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

bool kopiert(GdkEvent* ereignis) {
  const auto ist = [ereignis](guint taste) {
    return gdk_key_event_matches(ereignis, taste, GDK_CONTROL_MASK) != GDK_KEY_MATCH_NONE;
  };
  return gdk_event_get_event_type(ereignis) == GDK_KEY_PRESS && (ist(GDK_KEY_c) || ist(GDK_KEY_Insert));
}

// No hand is quite still.
constexpr double zittern = 6;

bool selbe_stelle(GdkEvent* a, GdkEvent* b) {
  double ax = 0, ay = 0, bx = 0, by = 0;
  return gdk_event_get_position(a, &ax, &ay) && gdk_event_get_position(b, &bx, &by) &&
         std::hypot(ax - bx, ay - by) <= zittern;
}

struct Loslassen {
  void operator()(GdkEvent* ereignis) const { gdk_event_unref(ereignis); }
};
using Ereignis = std::unique_ptr<GdkEvent, Loslassen>;

// A key of another window as if it had been pressed in this one. GTK makes keys for input methods only, so
// one that hands out what it gets has to do.
Ereignis taste_fuer(GdkSurface* flaeche, GdkEvent* taste) {
  struct Umschlag {
    GtkIMContext eltern;
    GdkEvent* taste;
  };
  static const GType type = g_type_register_static_simple(
      GTK_TYPE_IM_CONTEXT, "TamrekUmschlag", sizeof(GtkIMContextClass),
      [](gpointer klasse, gpointer) {
        GTK_IM_CONTEXT_CLASS(klasse)->filter_keypress = [](GtkIMContext* hier, GdkEvent* neue) -> gboolean {
          reinterpret_cast<Umschlag*>(hier)->taste = gdk_event_ref(neue);
          return TRUE;
        };
      },
      sizeof(Umschlag), nullptr, GTypeFlags(0));
  auto* umschlag = static_cast<Umschlag*>(g_object_new(type, nullptr));
  gtk_im_context_filter_key(&umschlag->eltern, gdk_event_get_event_type(taste) == GDK_KEY_PRESS, flaeche,
                            gdk_event_get_device(taste), gdk_event_get_time(taste),
                            gdk_key_event_get_keycode(taste), gdk_event_get_modifier_state(taste),
                            static_cast<int>(gdk_key_event_get_layout(taste)));
  Ereignis neue(umschlag->taste);
  g_object_unref(umschlag);
  return neue;
}

constexpr const char* schluessel = "tamrek-reihenfolge";
constexpr size_t hoechstens_gegeben = 32;  // more than WebKit has under way
constexpr gint64 hoechstens_warten = 5 * G_USEC_PER_SEC;

// In another window so soon after a click or a closing, the same once more was begun for the one before.
constexpr guint32 nachklang = 500;  // milliseconds

// The key that has closed a window, with those held down beside it: pressed twice or too long, it does
// nothing in another one. Behind another key it is meant.
class Schlusstaste {
public:
  void geschlossen() {
    schluss_ = letzte_;
    bis_ = g_get_monotonic_time() + nachklang * G_TIME_SPAN_MILLISECOND;
  }
  bool eben_geschlossen() const { return g_get_monotonic_time() < bis_; }
  // A page got it.
  void gegeben(GdkEvent* ereignis) {
    if (art_von(ereignis) == Art::klick || gedrueckt(ereignis)) letzte_ = taste_von(ereignis);
  }
  // Hears of each key in its order.
  bool ist(GdkEvent* ereignis) {
    const Taste diese = taste_von(ereignis);
    // While it is held down it comes again, and nothing else does.
    const bool gehalten = diese == std::exchange(davor_, diese);
    if (!gedrueckt(ereignis)) return false;
    if (diese != schluss_) schluss_ = {};
    return diese == schluss_ && (gehalten || eben_geschlossen());
  }

private:
  using Taste = std::pair<guint, guint>;
  static bool gedrueckt(GdkEvent* ereignis) {
    return gdk_event_get_event_type(ereignis) == GDK_KEY_PRESS && !gdk_key_event_is_modifier(ereignis);
  }
  static Taste taste_von(GdkEvent* ereignis) {
    if (!gedrueckt(ereignis)) return {};
    return {gdk_key_event_get_keyval(ereignis),
            gdk_event_get_modifier_state(ereignis) & gtk_accelerator_get_default_mod_mask()};
  }
  Taste davor_, letzte_, schluss_;
  gint64 bis_ = 0;
};
Schlusstaste schlusstaste;

// Where it was for the main window, whatever lies over that: the others come and go.
struct Klick {
  guint32 um = 0;
  double x = NAN, y = NAN;
};

class Reihenfolge {
public:
  static Reihenfolge* von(WebKitWebView* ansicht) {
    return static_cast<Reihenfolge*>(g_object_get_data(G_OBJECT(ansicht), schluessel));
  }

  explicit Reihenfolge(WebKitWebView* seite) : seite_(seite) {
    g_signal_connect_swapped(seite, "load-changed",
                             G_CALLBACK(+[](Reihenfolge* hier, WebKitLoadEvent was) { hier->laedt(was); }),
                             this);
    g_signal_connect_swapped(seite, "map", G_CALLBACK(+[](Reihenfolge* hier) { hier->nachreichen(); }), this);
    alle_.insert(this);
  }
  ~Reihenfolge() {
    g_clear_weak_pointer(&geoeffnet_);
    if (klickort_ == this) klickort_ = nullptr;
    alle_.erase(this);
    g_signal_handlers_disconnect_by_data(seite_, this);
    behalten();
    if (gleich_) g_source_remove(gleich_);
    absagen();
  }

  void aufheben() { hebt_auf_ = true; }
  void geben() {
    hebt_auf_ = false;
    ankommen();
    nachreichen();
  }
  // From now on keys are for that page, and so are those that this one hasn't got yet.
  void vererben(WebKitWebView* erbe) {
    if (erbe == seite_) return;
    von(erbe)->behalten();
    g_set_weak_pointer(&erbe_, erbe);
    g_set_weak_pointer(&geoeffnet_, erbe);
    for (auto& ereignis : std::exchange(wartend_, {})) nimm(ereignis.get());
  }
  // The page closes its window. What it hasn't got yet was typed since it began to.
  void hinterlassen() {
    hinterlassene_ = std::exchange(wartend_, {});
    if (!hat_tastatur()) hinterlassene_.clear();
    absagen();
    unterwegs_ = 0;
  }
  // Where the keyboard is and the page takes keys, they stay.
  void ankommen() {
    if (!bereit() || !hat_tastatur()) return;
    const bool gleich = schlusstaste.eben_geschlossen();
    for (const auto& jedes : std::exchange(hinterlassene_, {}))
      if (gleich && art_von(jedes.get()) == Art::taste && !schlusstaste.ist(jedes.get())) nimm(jedes.get());
    if (erbe_ && von(erbe_)->bereit()) behalten();
    for (Reihenfolge* andere : alle_)
      if (andere->erbe_ == seite_) andere->behalten();
  }

  bool tippt_noch() {
    const bool noch = bereit() && (unterwegs_ || !wartend_.empty());
    const gint64 jetzt = g_get_monotonic_time();
    if (!noch)
      geht_seit_ = 0;
    else if (!geht_seit_)
      geht_seit_ = jetzt;
    return noch && jetzt - geht_seit_ < hoechstens_warten;
  }

  // True: it is kept back and comes again.
  bool kommt(GdkEvent* ereignis) {
    const Art art = art_von(ereignis);
    // What its page had no use for WebKit gives to the window around it, perhaps when others have followed.
    if (art == Art::anderes || std::ranges::count(gegebene_, ereignis, &Ereignis::get)) return false;
    if (!reicht_nach_) {
      if (art == Art::taste ? schlusstaste.ist(ereignis) : zweite_haelfte(ereignis)) return true;
      if (art == Art::bewegung && zittert(ereignis)) return true;
      if (Reihenfolge* erbe = erbe_fuer(ereignis)) return erbe->nimm(ereignis), true;
      // A click isn't meant for what will stand there.
      if (!bereit()) return art == Art::klick || (art == Art::taste && tippt_voraus() && halte(ereignis));
      if (!wartend_.empty() || !hat_zeit_fuer(art) || kopiert(ereignis)) return halte(ereignis);
    }
    if (art == Art::bewegung) return false;
    schlusstaste.gegeben(ereignis);
    gegebene_.emplace_back(gdk_event_ref(ereignis));
    if (gegebene_.size() > hoechstens_gegeben) gegebene_.pop_front();
    if (gdk_event_get_event_type(ereignis) == GDK_KEY_PRESS &&
        (gdk_event_get_modifier_state(ereignis) & GDK_CONTROL_MASK))
      akzent_lassen();
    // Before a click the page may still have to hear where the pointer is, and where it was.
    if (art == Art::klick && !unterwegs_) ++unterwegs_;
    unterwegs_art_ = art;
    unterwegs_ += 2;
    fragen();
    return false;
  }

private:
  bool bereit() const { return !laedt_ && !hebt_auf_; }
  bool hat_tastatur() const {
    return gtk_window_is_active(GTK_WINDOW(gtk_widget_get_root(GTK_WIDGET(seite_))));
  }

  // WebKit would take a click for dragging after three pixels. Text is marked by each of them, and lines are
  // moved: there the pointer is no arrow.
  bool zeigt_pfeil() const {
    GdkCursor* zeiger = gtk_widget_get_cursor(GTK_WIDGET(seite_));
    const char* name = zeiger ? gdk_cursor_get_name(zeiger) : nullptr;
    return !name || std::string_view(name) == "default";
  }
  // Once it has moved, each step counts, and also when the button was let go of at the end of a drag.
  bool zittert(GdkEvent* bewegung) {
    haelt_still_ = haelt_still_ && (gdk_event_get_modifier_state(bewegung) & GDK_BUTTON1_MASK) &&
                   selbe_stelle(gedrueckt_.get(), bewegung);
    return haelt_still_;
  }

  static Klick klick_von(GdkEvent* ereignis) {
    Klick hier{.um = gdk_event_get_time(ereignis)};
    for (const Reihenfolge* eine : alle_) {
      GtkNative* rahmen = gtk_widget_get_native(GTK_WIDGET(eine->seite_));
      GdkSurface* flaeche = rahmen ? gtk_native_get_surface(rahmen) : nullptr;
      if (flaeche && label_von(eine->seite_) == hauptfenster)
        gdk_surface_get_device_position(flaeche, gdk_event_get_device(ereignis), &hier.x, &hier.y, nullptr);
    }
    return hier;
  }
  // The first has opened or closed a window: the second is for nothing that lies under the mouse now.
  bool zweite_haelfte(GdkEvent* ereignis) {
    if (gdk_event_get_event_type(ereignis) != GDK_BUTTON_PRESS) return false;
    haelt_still_ = false;
    const Klick hier = klick_von(ereignis);
    const bool nochmal =
        hier.um - klick_.um < nachklang && std::hypot(hier.x - klick_.x, hier.y - klick_.y) <= zittern;
    if (nochmal && (klickort_ != this || geoeffnet_)) {
      // It brings this window to the front, before the one that is open now.
      if (klickort_ == this && gtk_widget_get_mapped(GTK_WIDGET(geoeffnet_)))
        gtk_window_present(GTK_WINDOW(gtk_widget_get_root(GTK_WIDGET(geoeffnet_))));
      return true;
    }
    klick_ = hier;
    klickort_ = this;
    g_clear_weak_pointer(&geoeffnet_);
    gedrueckt_.reset(gdk_event_ref(ereignis));
    haelt_still_ = zeigt_pfeil();
    return false;
  }

  // Clicks the page takes in one go.
  bool hat_zeit_fuer(Art art) const {
    return !unterwegs_ || art == Art::bewegung || (art == Art::klick && unterwegs_art_ == Art::klick);
  }

  bool halte(GdkEvent* ereignis) {
    wartend_.emplace_back(gdk_event_ref(ereignis));
    nachreichen();
    return true;
  }
  void nimm(GdkEvent* ereignis) {
    if (Reihenfolge* erbe = erbe_fuer(ereignis))
      erbe->nimm(ereignis);
    else
      halte(ereignis);
  }
  // Whoever clicks here is back at work here, unless that is the rest of the click that has opened the
  // window.
  Reihenfolge* erbe_fuer(GdkEvent* ereignis) {
    const Art art = art_von(ereignis);
    if (erbe_ && art == Art::klick &&
        (von(erbe_)->bereit() || gegebene_.empty() || !selbe_stelle(gegebene_.back().get(), ereignis)))
      behalten();
    return erbe_ && art == Art::taste ? von(erbe_) : nullptr;
  }
  void behalten() { g_clear_weak_pointer(&erbe_); }

  // One that waits for its letter would swallow the command.
  void akzent_lassen() {
    if (WebKitInputMethodContext* eingabe = webkit_web_view_get_input_method_context(seite_))
      webkit_input_method_context_reset(eingabe);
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

  // The first question reaches the page before the event that it is asked for. As long as something waits for
  // the page, it takes one more of it before each further answer. The answers count down.
  void fragen() {
    if (frage_) return;
    // WebKit gives out what follows a movement of the pointer only when the page has been drawn after it. One
    // that isn't seen may never be drawn, and nobody's keys shall wait for that.
    std::string skript = unterwegs_art_ == Art::klick
                             ? "let gezeichnet = false;"
                               "requestAnimationFrame(() => (gezeichnet = true));"
                               "for (let i = 0; i < 100 && !gezeichnet && !document.hidden; ++i)"
                               "  await new Promise((weiter) => setTimeout(weiter, 4));"
                             : "";
    // What follows is for the window that the page is just opening, see tasten_folgen(), or for the next one.
    skript +=
        "while (document.documentElement.hasAttribute('data-oeffnet'))"
        "  await new Promise((weiter) => setTimeout(weiter, 4));";
    frage(std::move(skript));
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
  }

  // After what GTK has to do now: WebKit may just have given back the last key.
  void nachreichen() {
    if (gleich_ || wartend_.empty()) return;
    gleich_ = g_idle_add_full(
        GDK_PRIORITY_EVENTS + 1,
        [](gpointer daten) -> gboolean {
          auto* hier = static_cast<Reihenfolge*>(daten);
          hier->gleich_ = 0;
          hier->reiche_nach();
          return G_SOURCE_REMOVE;
        },
        this, nullptr);
  }
  void reiche_nach() {
    if (!gtk_widget_get_mapped(GTK_WIDGET(seite_))) return;
    GdkSurface* flaeche = gtk_native_get_surface(gtk_widget_get_native(GTK_WIDGET(seite_)));
    while (bereit() && !wartend_.empty() && hat_zeit_fuer(art_von(wartend_.front().get()))) {
      // The page hears of it before: a message's text keeps this key to itself.
      if (kopiert(wartend_.front().get()) && !std::exchange(angekuendigt_, true)) {
        ereignis_melden(seite_, "qd-kopiert");
        unterwegs_art_ = Art::taste;
        ++unterwegs_;
        return fragen();
      }
      angekuendigt_ = false;
      Ereignis ereignis = std::move(wartend_.front());
      wartend_.pop_front();
      if (gdk_event_get_surface(ereignis.get()) != flaeche) ereignis = taste_fuer(flaeche, ereignis.get());
      if (!ereignis) continue;
      gboolean genommen = FALSE;
      reicht_nach_ = true;
      g_signal_emit_by_name(flaeche, "event", ereignis.get(), &genommen);
      reicht_nach_ = false;
    }
  }

  WebKitWebView* const seite_;
  bool laedt_ = true;
  bool hebt_auf_ = false;  // until its page says that it takes keys
  Art unterwegs_art_ = Art::taste;
  int unterwegs_ = 0;  // at most so many of them the page hasn't taken yet
  GCancellable* frage_ = nullptr;
  std::deque<Ereignis> wartend_;
  guint gleich_ = 0;  // gives it what waits
  gint64 geht_seit_ = 0;
  bool reicht_nach_ = false;
  bool angekuendigt_ = false;      // the first of those that wait, to the page
  std::deque<Ereignis> gegebene_;  // the last keys and clicks that the page got
  // Gets the keys until its window has the keyboard and its page takes them.
  WebKitWebView* erbe_ = nullptr;
  static inline std::set<Reihenfolge*> alle_;
  static inline std::deque<Ereignis> hinterlassene_;     // of the window that has closed last
  Ereignis gedrueckt_;                                   // a button, the last time
  bool haelt_still_ = false;                             // … and the hand hasn't moved since
  WebKitWebView* geoeffnet_ = nullptr;                   // the last window that was called for here
  static inline const Reihenfolge* klickort_ = nullptr;  // where somebody has clicked last
  static inline Klick klick_;
};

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
  Reihenfolge::von(ansicht)->aufheben();
}
void tasten_geben(WebKitWebView* ansicht) {
  Reihenfolge::von(ansicht)->geben();
}
void tasten_folgen(WebKitWebView* alte, WebKitWebView* neue) {
  if (alte) Reihenfolge::von(alte)->vererben(neue);
}
bool tippt_noch(WebKitWebView* ansicht) {
  return Reihenfolge::von(ansicht)->tippt_noch();
}
void tastatur_ist_hier(WebKitWebView* ansicht) {
  Reihenfolge::von(ansicht)->ankommen();
}
void tasten_hinterlassen(WebKitWebView* ansicht) {
  Reihenfolge::von(ansicht)->hinterlassen();
}
void tastatur_geht() {
  schlusstaste.geschlossen();
}

}  // namespace fenster
