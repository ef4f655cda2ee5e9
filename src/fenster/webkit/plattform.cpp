#include "fenster/webkit/plattform.h"

#include <glib-unix.h>
#include <gtk/gtk.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <future>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <thread>
#include <utility>

#include "base/heap.h"
#include "base/result.h"
#include "base/umgebung.h"
#include "fenster/webkit/ansicht.h"
#include "fenster/webkit/beigaben.h"
#include "fenster/webkit/bildspeicher.h"
#include "fenster/webkit/ersatzkarte.h"
#include "fenster/webkit/frage.h"
#include "fenster/webkit/kurzhinweise.h"
#include "fenster/webkit/masse.h"
#include "fenster/webkit/reihenfolge.h"
#include "fenster/webkit/seitenwacht.h"
#include "fenster/webkit/tasten.h"
#include "fenster/webkit/ungefragt.h"
#include "fenster/webkit/vorlesen.h"
#include "fenster/webkit/zwischenablage.h"

namespace fenster {
namespace {

// The page kept ready is made when the program has come to rest and somebody uses it.
constexpr std::chrono::milliseconds nach_dem_start(15'000), nach_der_bedienung(1'000);
// That holds up the other windows' pages for a moment, so nobody may be typing.
constexpr std::chrono::milliseconds tipppause(300);
// A user who was away for so long can wait a little for the first window.
constexpr std::chrono::minutes unbenutzt(15);

constexpr const char* ueberholt = "tamrek-ueberholt";  // another window was opened before it was shown
constexpr const char* herkunft = "tamrek-herkunft";    // the windows that it was opened in, from the first on
constexpr const char* kommt = "tamrek-kommt";  // a window that isn't shown yet has the clock that will do it
// Milliseconds. A window shown before its page is complete would wait for it, and all others with it.
constexpr guint laengstens_unsichtbar = 700;

// Who finds no program for something says so much earlier.
constexpr std::chrono::seconds bis_geoeffnet(5);

constexpr const char* kein_programm = "Kein Programm auf diesem Rechner öffnet das.";

// The desktop's register answers at once. xdg-open tries one program after the other: on a busy machine it
// finds none only when nobody waits for it any more.
bool hat_programm(const std::string& ziel) {
  std::error_code fehler;
  if (!ziel.starts_with('/') || !std::filesystem::is_regular_file(ziel, fehler)) return true;
  GFile* datei = g_file_new_for_path(ziel.c_str());
  GAppInfo* programm = g_file_query_default_handler(datei, nullptr, nullptr);
  g_object_unref(datei);
  if (programm) g_object_unref(programm);
  return programm != nullptr;
}

constexpr const char* kein_bildschirm = "Es ist kein Bildschirm erreichbar (DISPLAY, WAYLAND_DISPLAY).";

class WebkitPlattform : public Plattform {
public:
  WebkitPlattform(std::filesystem::path speicher, bool mit_gaesten, uint64_t seitenspeicher)
      : speicher_(std::move(speicher)), mit_gaesten_(mit_gaesten), seitenspeicher_(seitenspeicher) {
    g_set_prgname("qxv-vemra");
    g_set_application_name("QXV Vemra");
    beigaben_anmelden();
    if (gemalt_) {
      ersatzkarte_sparen();
      if (!mit_gaesten_) attrappe_ankuendigen(fuer_seitenprozess());
      // GTK would emulate a graphics card, too, here and in the process of the pages.
      base::nur_hier_setzen("GDK_DEBUG", "gl-disable");
      // The picture of a window is copied for each frame. When its memory comes from the system anew each
      // time, that takes six times as long as the copying. The regular tidying up gives back what is left
      // over.
      base::heap_grosses_behalten();
    }
    base::nur_hier_setzen("GTK_A11Y", "none");
    bildschirm_ = gtk_init_check();
    if (bildschirm_) vorleser_.emplace();
  }

  ~WebkitPlattform() override { *selbst_ = nullptr; }

  // A script that does nothing makes the engine start the process of a page that has no address yet.
  void anlaufen() override {
    if (!bildschirm_ || anlaufende_) return;
    anlaufende_ = ansicht(kontext(), sitzung(), std::string(hauptfenster), nullptr);
    webkit_web_view_evaluate_javascript(anlaufende_, "", 0, nullptr, nullptr, nullptr, nullptr, nullptr);
  }

  void schema(std::string name, Schema bedienen) override {
    auto* eintrag = new Eingetragen{selbst_, std::move(bedienen)};
    webkit_web_context_register_uri_scheme(
        kontext(), name.c_str(),
        [](WebKitURISchemeRequest* anfrage, gpointer daten) {
          auto* schema = static_cast<Eingetragen*>(daten);
          WebkitPlattform* plattform = *schema->plattform;
          if (!plattform) return;
          schema_bedienen(
              anfrage, schema->bedienen,
              [plattform](auto aufgabe) { return plattform->posten(std::move(aufgabe)); },
              plattform->stroeme_);
        },
        eintrag, [](gpointer daten) { delete static_cast<Eingetragen*>(daten); });
    WebKitSecurityManager* sicherheit = webkit_web_context_get_security_manager(kontext());
    webkit_security_manager_register_uri_scheme_as_secure(sicherheit, name.c_str());
    webkit_security_manager_register_uri_scheme_as_cors_enabled(sicherheit, name.c_str());
  }

  base::Result<void> oeffnen(const Fenster& fenster) override {
    return am_hauptfaden([this, fenster] { return hier_oeffnen(fenster); });
  }

  base::Result<void> schliessen(const std::string& label) override {
    return am_hauptfaden([this, label]() -> base::Result<void> {
      const auto gefunden = fenster_.find(label);
      if (gefunden == fenster_.end()) return std::unexpected("window not found");
      tasten_hinterlassen(ansicht_von(label));
      endgueltig_schliessen(gefunden->second);
      return {};
    });
  }

  std::vector<std::string> offene() override {
    std::vector<std::string> alle;
    (void)am_hauptfaden([this, &alle]() -> base::Result<void> {
      for (const auto& [label, rahmen] : fenster_) alle.push_back(label);
      return {};
    });
    return alle;
  }

  base::Result<void> nach_vorn(const std::string& label, const std::string& von,
                               const std::string& marke) override {
    return am_hauptfaden([this, label, von, marke]() -> base::Result<void> {
      const auto gefunden = fenster_.find(label);
      if (gefunden != fenster_.end()) vorstellen(gefunden->second);
      // An invisible one is about to go.
      if (gefunden == fenster_.end() || !gtk_widget_get_visible(GTK_WIDGET(gefunden->second)))
        return std::unexpected("window not found");
      tasten_folgen(ansicht_von(von), ansicht_von(label));
      if (!marke.empty()) gtk_window_set_startup_id(gefunden->second, marke.c_str());
      gtk_window_unminimize(gefunden->second);
      gtk_window_present(gefunden->second);
      return {};
    });
  }

  void tasten_nehmen(const std::string& label) override {
    posten([this, label] {
      if (WebKitWebView* seite = ansicht_von(label)) tasten_geben(seite);
    });
  }

  void gaeste(const std::string& label, std::vector<Gast> alle) override {
    posten([this, label, alle = std::move(alle)]() mutable {
      if (WebKitWebView* seite = ansicht_von(label)) seitenwacht_.gaeste(seite, std::move(alle));
    });
  }

  base::Result<void> datei_ziehen(const std::string& label, const std::filesystem::path& datei) override {
    return am_hauptfaden([this, label, datei] { return hier_ziehen(label, datei); });
  }

  base::Result<Zwischenablage> zwischenablage() override {
    return zwischenablage_lesen([this](auto aufgabe) { return posten(std::move(aufgabe)); });
  }

  base::Result<std::string> kopierter_text(Textart art) override {
    return kopierten_text_lesen([this](auto aufgabe) { return posten(std::move(aufgabe)); }, art);
  }

  base::Result<void> im_system_oeffnen(const std::string& ziel) override {
    if (!hat_programm(ziel)) return std::unexpected(kein_programm);
    std::string befehl = "xdg-open", argument = ziel;
    char* argumente[] = {befehl.data(), argument.data(), nullptr};
    GError* fehler = nullptr;
    GPid helfer = 0;
    const bool gestartet = g_spawn_async(nullptr, argumente, base::Umgebung().data(),
                                         GSpawnFlags(G_SPAWN_SEARCH_PATH | G_SPAWN_STDOUT_TO_DEV_NULL |
                                                     G_SPAWN_STDERR_TO_DEV_NULL | G_SPAWN_DO_NOT_REAP_CHILD),
                                         nullptr, nullptr, &helfer, &fehler);
    if (gestartet) {
      std::packaged_task<int()> abwarten([helfer] {
        int ende = 0;
        waitpid(helfer, &ende, 0);
        return ende;
      });
      auto ende = abwarten.get_future();
      std::thread(std::move(abwarten)).detach();
      // On some desktops it stays until the program that it has found is closed.
      if (ende.wait_for(bis_geoeffnet) != std::future_status::ready || ende.get() == 0) return {};
      return std::unexpected(kein_programm);
    }
    std::string text = g_error_matches(fehler, G_SPAWN_ERROR, G_SPAWN_ERROR_NOENT)
                           ? "Das Programm xdg-open fehlt auf diesem Rechner"
                           : fehler->message;
    g_error_free(fehler);
    return std::unexpected(std::move(text));
  }

  bool melden(const std::string& titel, const std::string& text) override {
    GDBusConnection* bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    if (!bus) return false;
    // The body is markup there, and much of what it holds was written by other people.
    char* sicher = g_markup_escape_text(text.c_str(), -1);
    GVariantBuilder aktionen, hinweise;
    g_variant_builder_init(&aktionen, G_VARIANT_TYPE("as"));
    g_variant_builder_init(&hinweise, G_VARIANT_TYPE("a{sv}"));
    constexpr int hoechstens_ms = 10'000;
    GVariant* nummer =
        g_dbus_connection_call_sync(bus, "org.freedesktop.Notifications", "/org/freedesktop/Notifications",
                                    "org.freedesktop.Notifications", "Notify",
                                    g_variant_new("(susssasa{sv}i)", "QXV Vemra", 0u, "qxv-vemra",
                                                  titel.c_str(), sicher, &aktionen, &hinweise, -1),
                                    nullptr, G_DBUS_CALL_FLAGS_NONE, hoechstens_ms, nullptr, nullptr);
    g_free(sicher);
    g_object_unref(bus);
    if (!nummer) return false;
    g_variant_unref(nummer);
    return true;
  }

  bool posten(std::function<void()> aufgabe) override {
    const std::lock_guard lock(mutex_);
    if (beendet_) return false;
    g_idle_add_full(
        G_PRIORITY_DEFAULT,
        [](gpointer daten) -> gboolean {
          (*static_cast<std::function<void()>*>(daten))();
          return G_SOURCE_REMOVE;
        },
        new std::function<void()>(std::move(aufgabe)),
        [](gpointer daten) { delete static_cast<std::function<void()>*>(daten); });
    return true;
  }

  base::Result<void> laufen(const std::function<bool()>& fertig) override {
    if (!bildschirm_) return std::unexpected(kein_bildschirm);
    // At the end of a session, or of the terminal.
    for (const int signal : {SIGTERM, SIGINT, SIGHUP})
      g_unix_signal_add_full(G_PRIORITY_DEFAULT, signal, alle_schliessen, new Selbst(selbst_),
                             [](gpointer daten) { delete static_cast<Selbst*>(daten); });
    while (!fenster_.empty() || !fertig()) {
      const bool offen = !fenster_.empty();
      g_main_context_iteration(nullptr, TRUE);
      // What a page wrote into its storage at the very end is lost when the program ends right after it, and
      // so is its last call.
      if (offen && fenster_.empty()) {
        vorrat_aufgeben();
        warten(500);
      }
    }
    {
      const std::lock_guard lock(mutex_);
      beendet_ = true;
    }
    warten(0);  // others may wait for what they have posted before
    return {};
  }

private:
  // Null once this is gone: signals, and requests of pages that are about to end, may still come then.
  using Selbst = std::shared_ptr<WebkitPlattform*>;

  struct Eingetragen {
    Selbst plattform;
    Schema bedienen;
  };
  struct Schliessend {
    WebkitPlattform* plattform;
    std::string label;
  };

  base::Result<void> am_hauptfaden(std::function<base::Result<void>()> aufgabe) {
    if (std::this_thread::get_id() == hauptfaden_) return aufgabe();
    auto fertig = std::make_shared<std::promise<base::Result<void>>>();
    auto ergebnis = fertig->get_future();
    if (!posten([fertig, aufgabe = std::move(aufgabe)] { fertig->set_value(aufgabe()); }))
      return std::unexpected("the event loop has ended");
    return ergebnis.get();
  }

  static gboolean alle_schliessen(gpointer daten) {
    WebkitPlattform* plattform = **static_cast<Selbst*>(daten);
    if (!plattform) return G_SOURCE_CONTINUE;
    plattform->ohne_frage_ = true;
    const auto fenster = plattform->fenster_;
    for (const auto& [label, rahmen] : fenster) endgueltig_schliessen(rahmen);
    return G_SOURCE_CONTINUE;
  }

  // Serves the main thread meanwhile.
  static void warten(guint ms) {
    bool genug = false;
    g_timeout_add(
        ms, [](gpointer daten) -> gboolean { return *static_cast<bool*>(daten) = true, G_SOURCE_REMOVE; },
        &genug);
    while (!genug) g_main_context_iteration(nullptr, TRUE);
  }

  // Each web process measures its own memory, every 30 seconds by itself. That is costly, and most of what a
  // window at rest does.
  static auto speicherwacht() {
    std::unique_ptr<WebKitMemoryPressureSettings, decltype(&webkit_memory_pressure_settings_free)> wacht(
        webkit_memory_pressure_settings_new(), webkit_memory_pressure_settings_free);
    webkit_memory_pressure_settings_set_poll_interval(wacht.get(), 180);
    return wacht;
  }

  std::filesystem::path fuer_seitenprozess() const { return speicher_ / "seitenprozess"; }

  // Without the file nothing limits it.
  void speicher_begrenzen() {
    (void)beigabe_ablegen("speichergrenze.so", fuer_seitenprozess());
    const auto vorhanden =
        static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    webkit_web_context_set_web_process_extensions_directory(kontext_, fuer_seitenprozess().c_str());
    webkit_web_context_set_web_process_extensions_initialization_user_data(
        kontext_, g_variant_new_uint64(std::min(seitenspeicher_, vorhanden / 2)));
  }

  WebKitWebContext* kontext() {
    if (!kontext_) {
      const auto wacht = speicherwacht();
      kontext_ = WEBKIT_WEB_CONTEXT(
          g_object_new(WEBKIT_TYPE_WEB_CONTEXT, "memory-pressure-settings", wacht.get(), nullptr));
      // The pages are German on every system, so their date fields must be, too.
      const char* const sprachen[] = {"de-DE", nullptr};
      webkit_web_context_set_preferred_languages(kontext_, sprachen);
      speicher_begrenzen();
      if (mit_gaesten_)
        seitenwacht_.langlaeufer_melden_lassen(kontext_, fuer_seitenprozess());
      else if (gemalt_)
        attrappe_ablegen(kontext_, fuer_seitenprozess());
    }
    return kontext_;
  }
  WebKitNetworkSession* sitzung() {
    if (!sitzung_) {
      webkit_network_session_set_memory_pressure_settings(speicherwacht().get());
      sitzung_ = webkit_network_session_new(speicher_.c_str(), (speicher_ / "zwischenspeicher").c_str());
      // The pictures of mail come from strangers, who would know by them who looks at the next one.
      webkit_cookie_manager_set_accept_policy(webkit_network_session_get_cookie_manager(sitzung_),
                                              WEBKIT_COOKIE_POLICY_ACCEPT_NEVER);
    }
    return sitzung_;
  }

  base::Result<void> hier_oeffnen(const Fenster& gewuenscht) {
    if (!bildschirm_) return std::unexpected(kein_bildschirm);
    const Fenster fenster = fuer_den_bildschirm(gewuenscht);
    if (fenster_.contains(fenster.label))
      return std::unexpected("a window with label `" + fenster.label + "` already exists");
    // A page that loads yet would take the first keys with it when it goes.
    const bool bereit =
        vorrat_ && !webkit_web_view_is_loading(vorrat_) && !fenster.eigener_prozess && !fenster.ungefragt;
    WebKitWebView* seite = bereit ? vorrat_ : neue_ansicht(fenster);
    if (bereit) umbenennen(seite, fenster.label);
    auto* rahmen = GTK_WINDOW(gtk_window_new());
    gtk_window_set_title(rahmen, fenster.titel.c_str());
    gtk_window_set_default_size(rahmen, fenster.breite, fenster.hoehe);
    gtk_widget_set_size_request(GTK_WIDGET(seite), fenster.min_breite, fenster.min_hoehe);
    gtk_window_set_child(rahmen, GTK_WIDGET(seite));
    if (bereit) vorrat_aufgeben();  // it is the window's now
    if (!fenster.geoeffnet_in.empty()) {
      auto* davor = new std::set<std::string>{fenster.geoeffnet_in};
      if (const auto von = fenster_.find(fenster.geoeffnet_in); von != fenster_.end())
        if (const auto* seine = herkunft_von(von->second)) davor->insert(seine->begin(), seine->end());
      g_object_set_data_full(G_OBJECT(rahmen), herkunft, davor,
                             [](gpointer daten) { delete static_cast<std::set<std::string>*>(daten); });
      tasten_aufheben(seite);
      tasten_folgen(ansicht_von(fenster.geoeffnet_in), seite);
    }
    if (fenster.label == hauptfenster)
      geoeffnet_ = zeitpunkt();
    else
      vorrat_anlegen(nach_der_bedienung);
    // A draft is found again by its subject. Until a page names itself, its title is that of the program.
    g_signal_connect(seite, "notify::title",
                     G_CALLBACK(+[](WebKitWebView* ansicht, GParamSpec*, GtkWindow* w) {
                       if (const char* titel = webkit_web_view_get_title(ansicht);
                           titel && *titel && g_strcmp0(titel, g_get_application_name()) != 0)
                         gtk_window_set_title(w, titel);
                     }),
                     rahmen);
    seitenwacht_.bewachen(seite);
    tasten_weitergeben(rahmen, seite);
    g_signal_connect_swapped(rahmen, "notify::is-active", G_CALLBACK(tastatur_ist_hier), seite);
    g_signal_connect(rahmen, "close-request", G_CALLBACK(tippt_zu_ende), seite);
    if (fenster.seite_schliesst) g_signal_connect(rahmen, "close-request", G_CALLBACK(seite_fragen), seite);
    g_signal_connect(rahmen, "close-request", G_CALLBACK(schliesst), seite);
    g_signal_connect(seite, "script-dialog", G_CALLBACK(hat_ungespeichertes), this);
    g_signal_connect_swapped(seite, "close", G_CALLBACK(gtk_window_destroy), rahmen);
    g_signal_connect_data(
        rahmen, "destroy", G_CALLBACK(+[](GtkWindow* w, Schliessend* zu) {
          if (const guint uhr = GPOINTER_TO_UINT(g_object_steal_data(G_OBJECT(w), kommt)))
            g_source_remove(uhr);
          zu->plattform->fenster_.erase(zu->label);
        }),
        new Schliessend{this, fenster.label},
        [](gpointer daten, GClosure*) { delete static_cast<Schliessend*>(daten); }, GConnectFlags(0));
    GtkEventController* bedienung = gtk_event_controller_legacy_new();
    gtk_event_controller_set_propagation_phase(bedienung, GTK_PHASE_CAPTURE);
    g_signal_connect_swapped(bedienung, "event",
                             G_CALLBACK(+[](WebkitPlattform* plattform, GdkEvent* ereignis) {
                               plattform->bedient(gdk_event_get_event_type(ereignis));
                               return gboolean(FALSE);
                             }),
                             this);
    gtk_widget_add_controller(GTK_WIDGET(rahmen), bedienung);
    // Who opens a message and answers it at once writes in the answer, whichever of the two comes later.
    for (const auto& [label, anderes] : fenster_)
      if (g_object_get_data(G_OBJECT(anderes), kommt))
        g_object_set_data(G_OBJECT(anderes), ueberholt, anderes);
    fenster_[fenster.label] = rahmen;
    if (!bereit) {
      webkit_web_view_load_uri(seite, (std::string(eigener_ursprung) + "/" + fenster.seite).c_str());
      if (!std::exchange(bebildert_, true)) bebildern();
      if (fenster.ungefragt) g_object_set_data(G_OBJECT(rahmen), ueberholt, rahmen);
      zeigen(rahmen);
      return {};
    }
    // To paint an empty window first would take as long as the page needs to be complete.
    const guint uhr = g_timeout_add(
        laengstens_unsichtbar,
        [](gpointer daten) -> gboolean { return vorstellen(GTK_WINDOW(daten)), G_SOURCE_REMOVE; }, rahmen);
    g_object_set_data(G_OBJECT(rahmen), kommt, GUINT_TO_POINTER(uhr));
    seite_wechseln(seite, fenster.seite, [](WebKitWebView* fertige) {
      if (GtkRoot* wurzel = gtk_widget_get_root(GTK_WIDGET(fertige))) vorstellen(GTK_WINDOW(wurzel));
    });
    return {};
  }

  WebKitWebView* neue_ansicht(const Fenster& fenster) {
    if (anlaufende_ && fenster.label == hauptfenster) return std::exchange(anlaufende_, nullptr);
    return ansicht(kontext(), sitzung(), fenster.label, fenster.eigener_prozess ? nullptr : hauptansicht());
  }

  // What the first window needs to be drawn takes a while, and the process of its page starts meanwhile.
  void bebildern() const {
    if (gemalt_) bildspeicher_behalten();
    gtk_icon_theme_add_resource_path(gtk_icon_theme_get_for_display(gdk_display_get_default()),
                                     "/tamrek/symbole");
    gtk_window_set_default_icon_name("qxv-vemra");
    kurzhinweise_durchlaessig_machen();
  }

  // Shows a window that only waits for its page.
  static void vorstellen(GtkWindow* rahmen) {
    const guint uhr = GPOINTER_TO_UINT(g_object_steal_data(G_OBJECT(rahmen), kommt));
    if (!uhr) return;
    g_source_remove(uhr);
    zeigen(rahmen);
  }
  static const std::set<std::string>* herkunft_von(GtkWindow* rahmen) {
    return static_cast<std::set<std::string>*>(g_object_get_data(G_OBJECT(rahmen), herkunft));
  }
  // Whoever has gone to another window since keeps the keyboard there.
  static void zeigen(GtkWindow* rahmen) {
    const auto* davor = herkunft_von(rahmen);
    bool woanders = g_object_get_data(G_OBJECT(rahmen), ueberholt) != nullptr;
    GListModel* alle = gtk_window_get_toplevels();
    for (guint i = 0; davor && i < g_list_model_get_n_items(alle); ++i) {
      auto* anderes = static_cast<GtkWindow*>(g_list_model_get_item(alle, i));
      GtkWidget* seite = gtk_window_get_child(anderes);
      woanders |= gtk_window_is_active(anderes) && WEBKIT_IS_WEB_VIEW(seite) &&
                  !davor->contains(label_von(WEBKIT_WEB_VIEW(seite)));
      g_object_unref(anderes);
    }
    if (woanders)
      ohne_tastatur_zeigen(rahmen);
    else
      gtk_window_present(rahmen);
  }

  WebKitWebView* hauptansicht() { return ansicht_von(std::string(hauptfenster)); }
  WebKitWebView* ansicht_von(const std::string& label) {
    const auto gefunden = fenster_.find(label);
    return gefunden == fenster_.end() ? nullptr : WEBKIT_WEB_VIEW(gtk_window_get_child(gefunden->second));
  }

  static std::chrono::microseconds zeitpunkt() { return std::chrono::microseconds(g_get_monotonic_time()); }

  void bedient(GdkEventType ereignis) {
    seitenwacht_.benutzer_regt_sich();
    // A pointer also counts as moved when something moves under it.
    if (ereignis != GDK_KEY_PRESS && ereignis != GDK_BUTTON_PRESS && ereignis != GDK_SCROLL &&
        ereignis != GDK_TOUCH_BEGIN)
      return;
    bedient_ = zeitpunkt();
    if (vorrat_ || vorratsuhr_) return;
    const auto bis_zur_ruhe =
        std::chrono::ceil<std::chrono::milliseconds>(geoeffnet_ + nach_dem_start - bedient_);
    vorrat_anlegen(std::max(bis_zur_ruhe, nach_der_bedienung));
  }

  // To start a page takes longer than to fill it. So one is kept ready in the main window's process: it has
  // read the program's scripts and stands empty until a window needs it.
  void vorrat_anlegen(std::chrono::milliseconds nach) {
    if (vorrat_) return;
    vorrat_aufgeben();
    vorratsuhr_ = g_timeout_add(
        static_cast<guint>(nach.count()),
        [](gpointer daten) -> gboolean {
          auto* plattform = static_cast<WebkitPlattform*>(daten);
          plattform->vorratsuhr_ = 0;
          if (zeitpunkt() - plattform->bedient_ < tipppause)
            return plattform->vorrat_anlegen(tipppause), G_SOURCE_REMOVE;
          WebKitWebView* neben = plattform->hauptansicht();
          if (!neben) return G_SOURCE_REMOVE;
          plattform->vorrat_ = ansicht(plattform->kontext(), plattform->sitzung(), "vorrat", neben);
          g_object_ref_sink(plattform->vorrat_);
          // It would come again in a process of its own.
          g_signal_connect_swapped(plattform->vorrat_, "web-process-terminated",
                                   G_CALLBACK(+[](WebkitPlattform* wirt, int, WebKitWebView* beendete) {
                                     wirt->posten([wirt, beendete] {
                                       if (wirt->vorrat_ == beendete) wirt->vorrat_aufgeben();
                                     });
                                   }),
                                   plattform);
          // What is laid out before it is shown is as wide as it will be.
          auto* widget = GTK_WIDGET(plattform->vorrat_);
          gtk_widget_measure(widget, GTK_ORIENTATION_HORIZONTAL, -1, nullptr, nullptr, nullptr, nullptr);
          const GtkAllocation platz{0, 0, 1080, 780};
          gtk_widget_size_allocate(widget, &platz, -1);
          webkit_web_view_load_uri(plattform->vorrat_,
                                   (std::string(eigener_ursprung) + std::string(vorratsseite)).c_str());
          plattform->vorratsuhr_ = g_timeout_add_seconds(
              300,
              [](gpointer gleicher) -> gboolean {
                auto* wirt = static_cast<WebkitPlattform*>(gleicher);
                if (zeitpunkt() - wirt->bedient_ < unbenutzt) return G_SOURCE_CONTINUE;
                wirt->vorratsuhr_ = 0;
                wirt->vorrat_aufgeben();
                return G_SOURCE_REMOVE;
              },
              plattform);
          return G_SOURCE_REMOVE;
        },
        this);
  }
  void vorrat_aufgeben() {
    if (vorratsuhr_) g_source_remove(std::exchange(vorratsuhr_, 0));
    if (vorrat_) g_object_unref(std::exchange(vorrat_, nullptr));
  }

  static void endgueltig_schliessen(GtkWindow* rahmen) {
    vorstellen(rahmen);  // nothing else can be closed
    g_signal_handlers_disconnect_matched(rahmen, G_SIGNAL_MATCH_FUNC, 0, 0, nullptr,
                                         reinterpret_cast<gpointer>(seite_fragen), nullptr);
    gtk_window_close(rahmen);
  }

  // What was typed last belongs to what the page keeps as it goes, and a busy one gets it late.
  static gboolean tippt_zu_ende(GtkWindow* rahmen, WebKitWebView* seite) {
    if (!gtk_widget_get_visible(GTK_WIDGET(rahmen)) || !tippt_noch(seite)) return FALSE;
    g_timeout_add_full(
        G_PRIORITY_DEFAULT, 20,
        [](gpointer daten) -> gboolean {
          gtk_window_close(GTK_WINDOW(daten));
          return G_SOURCE_REMOVE;
        },
        g_object_ref(rahmen), g_object_unref);
    return TRUE;
  }

  // True: the page closes the window when it has nothing to lose.
  static gboolean seite_fragen(GtkWindow*, WebKitWebView* seite) {
    if (webkit_web_view_is_loading(seite) || !webkit_web_view_get_is_web_process_responsive(seite))
      return FALSE;
    ereignis_melden(seite, "qd-schliessen");
    return TRUE;
  }

  // The window vanishes at once, but the page gets a moment to hear of it and save what it has.
  static gboolean schliesst(GtkWindow* rahmen, WebKitWebView* seite) {
    if (!gtk_widget_get_visible(GTK_WIDGET(rahmen))) return TRUE;
    if (gtk_window_is_active(rahmen)) tastatur_geht();
    gtk_widget_set_visible(GTK_WIDGET(rahmen), FALSE);
    g_timeout_add_full(
        G_PRIORITY_DEFAULT, 1000,
        [](gpointer daten) -> gboolean {
          gtk_window_destroy(GTK_WINDOW(daten));
          return G_SOURCE_REMOVE;
        },
        g_object_ref(rahmen), g_object_unref);
    webkit_web_view_try_close(seite);
    return TRUE;
  }

  // A frame that is to show something else, or the page, would lose something by going.
  static gboolean hat_ungespeichertes(WebKitWebView* seite, WebKitScriptDialog* frage,
                                      WebkitPlattform* plattform) {
    if (webkit_script_dialog_get_dialog_type(frage) != WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM)
      return FALSE;
    auto* rahmen = GTK_WINDOW(gtk_widget_get_root(GTK_WIDGET(seite)));
    // A user who has decided to close isn't asked again, and at a session's end none may be there to answer.
    if (plattform->ohne_frage_ || !gtk_widget_get_visible(GTK_WIDGET(rahmen))) {
      webkit_script_dialog_confirm_set_confirmed(frage, TRUE);
      return TRUE;
    }
    webkit_script_dialog_ref(frage);
    plattform->seitenwacht_.seite_fragt(
        fragen(rahmen,
               {.titel = "Nicht gespeicherte Änderungen verwerfen?",
                .text = "Was du seit dem letzten Speichern geändert hast, geht dann verloren.",
                .nein = "Weiter bearbeiten",
                .ja = "Verwerfen"},
               [frage](bool ja) {
                 webkit_script_dialog_confirm_set_confirmed(frage, ja);
                 webkit_script_dialog_close(frage);
                 webkit_script_dialog_unref(frage);
               }));
    return TRUE;
  }

  base::Result<void> hier_ziehen(const std::string& label, const std::filesystem::path& datei) {
    const auto gefunden = fenster_.find(label);
    if (gefunden == fenster_.end()) return std::unexpected("window not found");
    GdkSurface* flaeche = gtk_native_get_surface(GTK_NATIVE(gefunden->second));
    GdkSeat* platz = gdk_display_get_default_seat(gdk_surface_get_display(flaeche));
    GdkDevice* zeiger = platz ? gdk_seat_get_pointer(platz) : nullptr;
    if (!zeiger) return std::unexpected("no pointer");
    // Perhaps the file took a while. A drag that begins now would only end with the next click, wherever that
    // is.
    GdkModifierType gedrueckt{};
    gdk_surface_get_device_position(flaeche, zeiger, nullptr, nullptr, &gedrueckt);
    if (!(gedrueckt & GDK_BUTTON1_MASK)) return std::unexpected("Die Maustaste ist schon losgelassen.");

    char* adresse = g_filename_to_uri(datei.c_str(), nullptr, nullptr);
    if (!adresse) return std::unexpected("no absolute path");
    const std::string liste = std::string(adresse) + "\r\n";
    g_free(adresse);
    GBytes* bytes = g_bytes_new(liste.data(), liste.size());
    GdkContentProvider* inhalt = gdk_content_provider_new_for_bytes("text/uri-list", bytes);
    g_bytes_unref(bytes);
    GdkDrag* zug = gdk_drag_begin(flaeche, zeiger, inhalt, GDK_ACTION_COPY, 0, 0);
    if (zug) {
      GIcon* bild = g_themed_icon_new("text-x-generic");
      GtkWidget* zeichen = gtk_image_new_from_gicon(bild);
      gtk_image_set_pixel_size(GTK_IMAGE(zeichen), 32);
      gtk_drag_icon_set_child(GTK_DRAG_ICON(gtk_drag_icon_get_for_drag(zug)), zeichen);
      gdk_drag_set_hotspot(zug, 16, 16);
      g_object_unref(bild);
      // The drag lives until it is dropped or given up.
      g_signal_connect(zug, "dnd-finished", G_CALLBACK(g_object_unref), nullptr);
      g_signal_connect(zug, "cancel", G_CALLBACK(+[](GdkDrag* z, GdkDragCancelReason) { g_object_unref(z); }),
                       nullptr);
    }
    g_object_unref(inhalt);
    if (!zug) return std::unexpected("no drag possible now");
    return {};
  }

  const Selbst selbst_ = std::make_shared<WebkitPlattform*>(this);
  const std::filesystem::path speicher_;
  const bool mit_gaesten_;
  const uint64_t seitenspeicher_;
  const std::thread::id hauptfaden_ = std::this_thread::get_id();
  const bool gemalt_ = !hat_grafikkarte();  // by the processor
  bool bildschirm_ = false, bebildert_ = false;
  std::mutex mutex_;  // guards beendet_
  bool beendet_ = false;
  WebKitWebContext* kontext_ = nullptr;
  WebKitNetworkSession* sitzung_ = nullptr;
  WebKitWebView* anlaufende_ = nullptr;  // the main window's, until that opens
  std::map<std::string, GtkWindow*> fenster_;
  bool ohne_frage_ = false;  // the session ends
  WebKitWebView* vorrat_ = nullptr;
  guint vorratsuhr_ = 0;  // makes it, and gives it up
  // When the main window was, and any of them the last time.
  std::chrono::microseconds geoeffnet_{}, bedient_{};
  Stroeme stroeme_;
  Seitenwacht seitenwacht_;
  std::optional<Vorleser> vorleser_;
};

}  // namespace

std::unique_ptr<Plattform> webkit_plattform(std::filesystem::path speicher, bool mit_gaesten,
                                            uint64_t seitenspeicher) {
  return std::make_unique<WebkitPlattform>(std::move(speicher), mit_gaesten, seitenspeicher);
}

}  // namespace fenster
