#include "fenster/webkit/seitenwacht.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/unicode.h"
#include "fenster/webkit/beigaben.h"
#include "fenster/webkit/frage.h"

namespace fenster {
namespace {

constexpr guint geduld = 10, weitere_geduld = 30;  // seconds
constexpr guint ohne_gaeste = 20;                  // then it is the program's own work, or a message's
// While the user works, a page is asked so often. One that answers later hasn't recovered: it may
// do one long calculation after the other.
constexpr gint64 takt = G_USEC_PER_SEC;
// Any page can end its process once.
constexpr gint64 bald_wieder = 600 * G_USEC_PER_SEC;

guint geduld_mit(const std::vector<Gast>& gaesten) {
  return gaesten.empty() ? ohne_gaeste : geduld;
}

}  // namespace

Seitenwacht::~Seitenwacht() {
  *selbst_ = nullptr;
  if (kontext_) g_signal_handlers_disconnect_by_data(kontext_, this);
  for (auto& [ansicht, seite] : seiten_) {
    beruhigt(seite);
    g_signal_handlers_disconnect_by_data(ansicht, this);
  }
}

void Seitenwacht::langlaeufer_melden_lassen(WebKitWebContext* kontext, const std::filesystem::path& ordner) {
  if (!beigabe_ablegen("langlaeufer.so", ordner)) return;
  kontext_ = kontext;
  g_signal_connect_swapped(kontext, "user-message-received",
                           G_CALLBACK(+[](Seitenwacht* wacht, WebKitUserMessage* nachricht) -> gboolean {
                             GVariant* ursprung = webkit_user_message_get_parameters(nachricht);
                             for (auto& [_, seite] : wacht->seiten_)
                               if (seite.uhr)
                                 seite.langlaeufer.insert(g_variant_get_string(ursprung, nullptr));
                             return TRUE;
                           }),
                           this);
}

void Seitenwacht::bewachen(WebKitWebView* ansicht) {
  seiten_[ansicht];
  g_signal_connect_swapped(
      ansicht, "web-process-terminated",
      G_CALLBACK(+[](Seitenwacht* wacht, WebKitWebProcessTerminationReason grund, WebKitWebView* welche) {
        wacht->beendet(welche, grund == WEBKIT_WEB_PROCESS_TERMINATED_BY_API);
      }),
      this);
  g_signal_connect_swapped(ansicht, "destroy", G_CALLBACK(+[](Seitenwacht* wacht, WebKitWebView* gehende) {
                             wacht->beruhigt(wacht->seiten_[gehende]);
                             wacht->seiten_.erase(gehende);
                             // An open question keeps it for a while, and its process may end then.
                             g_signal_handlers_disconnect_by_data(gehende, wacht);
                           }),
                           this);
}

void Seitenwacht::gaeste(WebKitWebView* ansicht, std::vector<Gast> alle) {
  seiten_[ansicht].gaeste = std::move(alle);
}

void Seitenwacht::seite_fragt(GtkWindow* frage) {
  ++fragende_;
  g_signal_connect_data(
      frage, "destroy", G_CALLBACK(+[](GtkWindow*, const std::shared_ptr<Seitenwacht*>* selbst) {
        Seitenwacht* wacht = **selbst;
        if (!wacht) return;
        --wacht->fragende_;
        for (auto& [ansicht, seite] : wacht->seiten_)
          if (seite.uhr) wacht->uhr_stellen(ansicht, seite, geduld_mit(seite.gaeste));
      }),
      new std::shared_ptr(selbst_),
      [](gpointer selbst, GClosure*) { delete static_cast<std::shared_ptr<Seitenwacht*>*>(selbst); },
      GConnectFlags(0));
}

// A guest holds up all windows of its process, so it doesn't matter which of them is used. A web process
// tells by itself when it doesn't take the user's clicks, but not reliably with several windows.
void Seitenwacht::benutzer_regt_sich() {
  for (auto& [ansicht, seite] : seiten_)
    if (!seite.wartet && g_get_monotonic_time() - seite.gefragt > takt) lebenszeichen(ansicht, seite);
}

void Seitenwacht::lebenszeichen(WebKitWebView* ansicht, Seite& seite) {
  seite.gefragt = g_get_monotonic_time();
  seite.wartet = true;
  if (!seite.uhr) uhr_stellen(ansicht, seite, geduld_mit(seite.gaeste));
  webkit_web_view_evaluate_javascript(
      ansicht, "0", -1, nullptr, nullptr, nullptr,
      [](GObject* quelle, GAsyncResult* ergebnis, gpointer daten) {
        const std::unique_ptr<std::shared_ptr<Seitenwacht*>> wacht(
            static_cast<std::shared_ptr<Seitenwacht*>*>(daten));
        auto* hier = WEBKIT_WEB_VIEW(quelle);
        if (JSCValue* wert = webkit_web_view_evaluate_javascript_finish(hier, ergebnis, nullptr))
          g_object_unref(wert);
        if (**wacht) (**wacht)->geantwortet(hier);
      },
      new std::shared_ptr(selbst_));
}

void Seitenwacht::geantwortet(WebKitWebView* ansicht) {
  const auto gefunden = seiten_.find(ansicht);
  if (gefunden == seiten_.end()) return;
  Seite& seite = gefunden->second;
  seite.wartet = false;
  if (g_get_monotonic_time() - seite.gefragt > takt)
    lebenszeichen(ansicht, seite);
  else
    beruhigt(seite);
}

void Seitenwacht::uhr_stellen(WebKitWebView* ansicht, Seite& seite, guint sekunden) {
  using Wecker = std::pair<Seitenwacht*, WebKitWebView*>;
  if (seite.uhr) g_source_remove(seite.uhr);
  seite.uhr = g_timeout_add_seconds_full(
      G_PRIORITY_DEFAULT, sekunden,
      [](gpointer daten) -> gboolean {
        const auto& [wacht, haengende] = *static_cast<Wecker*>(daten);
        wacht->benutzer_fragen(haengende);
        return G_SOURCE_CONTINUE;
      },
      new Wecker(this, ansicht), [](gpointer daten) { delete static_cast<Wecker*>(daten); });
}

void Seitenwacht::beruhigt(Seite& seite) {
  if (!seite.uhr) return;
  g_source_remove(std::exchange(seite.uhr, 0));
  seite.langlaeufer.clear();
  const bool keine_mehr = std::ranges::none_of(seiten_, [](const auto& jede) { return jede.second.uhr; });
  if (frage_ && keine_mehr) gtk_window_destroy(frage_);
}

// Whether the user ended the page or it broke down: to load it again and again could go on for ever.
void Seitenwacht::beendet(WebKitWebView* ansicht, bool vom_benutzer) {
  Seite& seite = seiten_[ansicht];
  beruhigt(seite);
  const gint64 jetzt = g_get_monotonic_time(), vorher = std::exchange(seite.beendet, jetzt);
  const auto gaeste = std::exchange(seite.gaeste, {});
  const bool schon_wieder = vorher && jetzt - vorher < bald_wieder;
  for (const Gast& gast : gaeste)
    if (vom_benutzer ? genannte_.contains(gast.name) : schon_wieder) gast.abweisen();
}

void Seitenwacht::benutzer_fragen(WebKitWebView* ansicht) {
  if (frage_ || fragende_) return;
  auto* ueber = GTK_WINDOW(gtk_widget_get_root(GTK_WIDGET(ansicht)));
  std::set<std::string> alle, ueberfuehrte;
  bool schon_wieder = false;
  for (const auto& [jede, seite] : seiten_) {
    if (auto* fenster = GTK_WINDOW(gtk_widget_get_root(GTK_WIDGET(jede))); gtk_window_is_active(fenster))
      ueber = fenster;
    if (!seite.uhr) continue;
    schon_wieder = schon_wieder || (seite.beendet && g_get_monotonic_time() - seite.beendet < bald_wieder);
    for (const Gast& gast : seite.gaeste) {
      alle.insert(gast.name);
      if (seite.langlaeufer.contains(gast.ursprung)) ueberfuehrte.insert(gast.name);
    }
  }
  // A guest whose script doesn't run is only in sight while a message holds the window. One that holds it by
  // other means does so again, and then no message is left that could.
  const bool nachricht = alle.empty() || (kontext_ && ueberfuehrte.empty() && !schon_wieder);
  genannte_ = nachricht ? std::set<std::string>() : ueberfuehrte.empty() ? alle : ueberfuehrte;
  const bool einer = genannte_.size() == 1;
  const std::string aufzaehlung = "„" + base::join({genannte_.begin(), genannte_.end()}, "“, „") + "“";
  const Frage am_plugin{
      .titel = "QXV Vemra reagiert nicht",
      .text = (einer ? "Das liegt vermutlich am Plugin " : "Das liegt vermutlich an einem dieser Plugins: ") +
              aufzaehlung + ". Schaltest du " + (einer ? "es" : "sie") +
              " ab, geht es gleich weiter. Was du geschrieben hast, bleibt erhalten.",
      .nein = "Warten",
      .ja = "Abschalten"};
  // The page knows which message it was showing.
  const Frage an_der_nachricht{
      .titel = "QXV Vemra reagiert nicht",
      .text =
          "Das liegt vermutlich an der Nachricht, die du zuletzt geöffnet hast. Zeigst "
          "du sie nur als Text, geht es gleich weiter. Was du geschrieben hast, bleibt "
          "erhalten.",
      .nein = "Warten",
      .ja = "Nur als Text zeigen"};
  GtkWindow* frage = fragen(ueber, nachricht ? an_der_nachricht : am_plugin, [this, ansicht](bool ja) {
    const auto gefunden = seiten_.find(ansicht);
    if (gefunden == seiten_.end() || !gefunden->second.uhr) return;
    if (ja) return webkit_web_view_terminate_web_process(ansicht);
    uhr_stellen(ansicht, gefunden->second, weitere_geduld);
  });
  g_set_weak_pointer(&frage_, frage);
}

}  // namespace fenster
