#include "fenster/webkit/vorlesebus.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <thread>
#include <utility>

#include "base/patient_thread.h"
#include "fenster/webkit/seitenfund.h"

namespace fenster {

using vorlesebus::Ort;
using vorlesebus::Wert;

namespace {

constexpr const char* alle_objekte = "/org/a11y/atspi/accessible";
constexpr const char* wurzel = "/org/a11y/atspi/accessible/root";
constexpr const char* nichts = "/org/a11y/atspi/null";
const Ort zugang{"org.a11y.Bus", "/org/a11y/bus"};

// Numbers of the bus' protocol.
struct Rolle {
  guint32 nummer;
  const char* name;
};
constexpr Rolle dialog{16, "dialog"}, rahmen{23, "frame"}, knopf{43, "push button"},
    programm{75, "application"};
constexpr guint32 aktiv = 1, eingeschaltet = 8, waehlbar = 11, gewaehlt = 12, bedienbar = 24, zu_sehen = 25,
                  sichtbar = 30;

constexpr const char* beschreibung = R"xml(<node>
<interface name="org.a11y.atspi.Accessible">
  <method name="GetChildAtIndex"><arg type="i" direction="in"/><arg type="(so)" direction="out"/></method>
  <method name="GetChildren"><arg type="a(so)" direction="out"/></method>
  <method name="GetIndexInParent"><arg type="i" direction="out"/></method>
  <method name="GetRelationSet"><arg type="a(ua(so))" direction="out"/></method>
  <method name="GetRole"><arg type="u" direction="out"/></method>
  <method name="GetRoleName"><arg type="s" direction="out"/></method>
  <method name="GetLocalizedRoleName"><arg type="s" direction="out"/></method>
  <method name="GetState"><arg type="au" direction="out"/></method>
  <method name="GetAttributes"><arg type="a{ss}" direction="out"/></method>
  <method name="GetApplication"><arg type="(so)" direction="out"/></method>
  <method name="GetInterfaces"><arg type="as" direction="out"/></method>
  <property name="Name" type="s" access="read"/>
  <property name="Description" type="s" access="read"/>
  <property name="Parent" type="(so)" access="read"/>
  <property name="ChildCount" type="i" access="read"/>
  <property name="Locale" type="s" access="read"/>
  <property name="AccessibleId" type="s" access="read"/>
</interface>
<interface name="org.a11y.atspi.Application">
  <method name="GetLocale"><arg type="u" direction="in"/><arg type="s" direction="out"/></method>
  <property name="ToolkitName" type="s" access="read"/>
  <property name="Version" type="s" access="read"/>
  <property name="AtspiVersion" type="s" access="read"/>
  <property name="Id" type="i" access="readwrite"/>
</interface>
</node>)xml";

GDBusNodeInfo* schnittstellen() {
  static GDBusNodeInfo* const alle = g_dbus_node_info_new_for_xml(beschreibung, nullptr);
  return alle;
}

// One object as it is asked for.
struct Ding {
  Rolle rolle;
  std::string name;
  Ort eltern;
  int stelle = 0;
  std::vector<Ort> kinder = {};
  std::vector<guint32> zustand = {eingeschaltet, bedienbar, zu_sehen, sichtbar};
};

GVariant* zustand_von(const Ding& ding) {
  guint64 alle = 0;
  for (const guint32 einer : ding.zustand) alle |= guint64{1} << einer;
  return g_variant_new("(@au)", g_variant_new_parsed("[%u, %u]", static_cast<guint32>(alle),
                                                     static_cast<guint32>(alle >> 32)));
}

GVariant* kinder_von(const Ding& ding) {
  GVariantBuilder reihe;
  g_variant_builder_init(&reihe, G_VARIANT_TYPE("a(so)"));
  for (const Ort& kind : ding.kinder) g_variant_builder_add_value(&reihe, kind.wert());
  return g_variant_new("(a(so))", &reihe);
}

}  // namespace

class Vorlesebus::Faden {
public:
  Faden() {
    faden_ = base::patient_thread([this] {
      g_main_context_push_thread_default(kontext_);
      zuhoeren();
      g_main_loop_run(schleife_);
      aufraeumen();
      g_main_context_pop_thread_default(kontext_);
    });
  }
  ~Faden() {
    g_cancellable_cancel(genug_);
    tun([this] { g_main_loop_quit(schleife_); });
    faden_.join();
    g_object_unref(genug_);
    g_main_loop_unref(schleife_);
    g_main_context_unref(kontext_);
  }
  Faden(const Faden&) = delete;

  void zeigen(std::vector<Vorlesefenster> alle) {
    tun([this, alle = std::move(alle)] { uebernehmen(alle); });
  }

private:
  struct Blatt : Vorlesefenster {
    std::optional<Ort> seite = {};
    std::string pfad() const { return std::string(alle_objekte) + "/fenster" + std::to_string(nummer); }
    std::string pfad(std::size_t knopf) const { return pfad() + "_" + std::to_string(knopf); }
  };

  void tun(std::function<void()> aufgabe, guint in_ms = 0) {
    GSource* quelle = g_timeout_source_new(in_ms);
    g_source_set_callback(
        quelle,
        [](gpointer daten) -> gboolean {
          (*static_cast<std::function<void()>*>(daten))();
          return G_SOURCE_REMOVE;
        },
        new std::function<void()>(std::move(aufgabe)),
        [](gpointer daten) { delete static_cast<std::function<void()>*>(daten); });
    g_source_attach(quelle, kontext_);
    g_source_unref(quelle);
  }

  // ---- whether a screen reader listens

  void zuhoeren() {
    sitzung_ = g_bus_get_sync(G_BUS_TYPE_SESSION, genug_, nullptr);
    if (!sitzung_) return;
    anmeldung_ = g_dbus_connection_signal_subscribe(
        sitzung_, zugang.name.c_str(), "org.freedesktop.DBus.Properties", "PropertiesChanged",
        zugang.pfad.c_str(), nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
        [](GDBusConnection*, const char*, const char*, const char*, const char*, GVariant*, gpointer daten) {
          static_cast<Faden*>(daten)->pruefen();
        },
        this, nullptr);
    pruefen();
  }

  void pruefen() {
    for (const char* was : {"IsEnabled", "ScreenReaderEnabled"}) {
      if (bus_) return;
      const Wert antwort = vorlesebus::rufen(sitzung_, genug_, zugang, "org.freedesktop.DBus.Properties",
                                             "Get", g_variant_new("(ss)", "org.a11y.Status", was));
      if (!antwort) return;
      GVariant* inhalt = nullptr;
      g_variant_get(antwort.get(), "(v)", &inhalt);
      const Wert gelesen(inhalt);
      if (g_variant_is_of_type(inhalt, G_VARIANT_TYPE_BOOLEAN) && g_variant_get_boolean(inhalt)) anfangen();
    }
  }

  void anfangen() {
    const Wert antwort = vorlesebus::rufen(sitzung_, genug_, zugang, "org.a11y.Bus", "GetAddress");
    if (!antwort) return;
    const char* adresse = nullptr;
    g_variant_get(antwort.get(), "(&s)", &adresse);
    bus_ = g_dbus_connection_new_for_address_sync(
        adresse,
        GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                             G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
        nullptr, genug_, nullptr);
    if (!bus_) return;
    ich_ = g_dbus_connection_get_unique_name(bus_);
    static const GDBusSubtreeVTable objekte{aufzaehlen, beschreiben, zustaendig, {}};
    g_dbus_connection_register_subtree(bus_, alle_objekte, &objekte,
                                       G_DBUS_SUBTREE_FLAGS_DISPATCH_TO_UNENUMERATED_NODES, this, nullptr,
                                       nullptr);
    if (const Wert eltern = fragen({"org.a11y.atspi.Registry", wurzel}, "org.a11y.atspi.Socket", "Embed",
                                   g_variant_new("(@(so))", Ort{ich_, wurzel}.wert()))) {
      const char *name = nullptr, *stelle = nullptr;
      g_variant_get(eltern.get(), "((&s&o))", &name, &stelle);
      schreibtisch_ = {name, stelle};
    }
    // The process of a page may end, and the page comes again in another one.
    g_dbus_connection_signal_subscribe(
        bus_, "org.freedesktop.DBus", "org.freedesktop.DBus", "NameOwnerChanged", "/org/freedesktop/DBus",
        "org.webkit", G_DBUS_SIGNAL_FLAGS_MATCH_ARG0_NAMESPACE,
        [](GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* wer,
           gpointer daten) {
          const char* vorher = nullptr;
          g_variant_get(wer, "(&s&s&s)", nullptr, &vorher, nullptr);
          auto* hier = static_cast<Faden*>(daten);
          for (Blatt& blatt : hier->blaetter_)
            if (blatt.seite && blatt.seite->name == vorher) blatt.seite.reset();
          hier->suchen();
        },
        this, nullptr);
    for (const Blatt& blatt : blaetter_)
      if (blatt.vorn) nach_vorn(blatt, true);
    suchen();
  }

  void aufraeumen() {
    if (sucher_.joinable()) sucher_.join();
    if (bus_) g_object_unref(bus_);
    if (!sitzung_) return;
    g_dbus_connection_signal_unsubscribe(sitzung_, anmeldung_);
    g_object_unref(sitzung_);
  }

  Wert fragen(const Ort& wen, const char* schnittstelle, const char* was, GVariant* worte = nullptr) {
    return vorlesebus::rufen(bus_, genug_, wen, schnittstelle, was, worte);
  }

  // ---- what changes

  void uebernehmen(const std::vector<Vorlesefenster>& alle) {
    std::vector<Blatt> alte = std::exchange(blaetter_, {});
    for (const Vorlesefenster& eines : alle) blaetter_.push_back({eines});
    if (!bus_) return;
    for (std::size_t i = 0; i < blaetter_.size(); ++i) {
      Blatt& neu = blaetter_[i];
      const auto alt = std::ranges::find(alte, neu.nummer, &Blatt::nummer);
      if (alt == alte.end()) {
        geaendert(wurzel, "add", static_cast<int>(i), {ich_, neu.pfad()});
        if (neu.vorn) nach_vorn(neu, true);
        continue;
      }
      neu.seite = alt->seite;
      if (neu.vorn != alt->vorn)
        nach_vorn(neu, neu.vorn);
      else if (neu.gewaehlt != alt->gewaehlt)
        auswahl_melden(neu);
      alte.erase(alt);
    }
    for (const Blatt& alt : alte) geaendert(wurzel, "remove", 0, {ich_, alt.pfad()});
    suchen();
  }

  void nach_vorn(const Blatt& blatt, bool ja) {
    melden(blatt.pfad(), "Object", "StateChanged", "active", ja, g_variant_new_int32(0));
    melden(blatt.pfad(), "Window", ja ? "Activate" : "Deactivate", "", 0,
           g_variant_new_string(blatt.titel.c_str()));
    if (ja) auswahl_melden(blatt);
  }

  void auswahl_melden(const Blatt& blatt) {
    if (blatt.gewaehlt < blatt.knoepfe.size())
      melden(blatt.pfad(blatt.gewaehlt), "Object", "StateChanged", "focused", 1, g_variant_new_int32(0));
  }

  void geaendert(const std::string& wo, const char* wie, int stelle, const Ort& was) {
    melden(wo, "Object", "ChildrenChanged", wie, stelle, was.wert());
  }

  void melden(const std::string& wo, const char* art, const char* ereignis, const char* wie, int wert,
              GVariant* mehr) {
    g_dbus_connection_emit_signal(bus_, nullptr, wo.c_str(),
                                  (std::string("org.a11y.atspi.Event.") + art).c_str(), ereignis,
                                  g_variant_new("(siiva{sv})", wie, wert, 0, mehr, nullptr), nullptr);
  }

  // ---- the pages in the windows

  static bool fehlt(const Blatt& blatt) { return !blatt.adresse.empty() && !blatt.seite; }

  // A page may take long to answer, and it isn't there as soon as its window is.
  void suchen() {
    if (!bus_ || sucht_ || std::ranges::none_of(blaetter_, fehlt)) return;
    sucht_ = true;
    std::vector<Ort> bekannte;
    for (const Blatt& blatt : blaetter_)
      if (blatt.seite) bekannte.push_back(*blatt.seite);
    if (sucher_.joinable()) sucher_.join();
    try {
      sucher_ = std::thread([this, bekannte = std::move(bekannte)] {
        tun([this, gefundene = vorlesebus::seiten_finden(bus_, genug_, bekannte)] { einsetzen(gefundene); });
      });
    } catch (const std::system_error&) {  // no thread to be had: it tries again
      einsetzen({});
    }
  }

  void einsetzen(const std::vector<std::pair<Ort, std::string>>& gefundene) {
    for (const auto& [seite, adresse] : gefundene) {
      const auto hierher = std::ranges::find_if(
          blaetter_, [&](const Blatt& blatt) { return fehlt(blatt) && blatt.adresse == adresse; });
      if (hierher == blaetter_.end()) continue;
      hierher->seite = seite;
      g_dbus_connection_call(bus_, seite.name.c_str(), seite.pfad.c_str(), "org.a11y.atspi.Socket",
                             "Embedded", g_variant_new("(s)", hierher->pfad().c_str()), nullptr,
                             G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
      geaendert(hierher->pfad(), "add", 0, seite);
      if (hierher->vorn) nach_vorn(*hierher, true);
    }
    versuche_ = std::ranges::any_of(blaetter_, fehlt) ? versuche_ + 1 : 0;
    constexpr guint pause = 250, laengste = 5000;  // milliseconds
    tun(
        [this] {
          sucht_ = false;
          suchen();
        },
        std::min(pause << std::min(versuche_, 5u), laengste));
  }

  // ---- the questions of those who listen

  Ding ding(std::string_view wo) const {
    Ding alles{programm, g_get_application_name(), schreibtisch_};
    for (const Blatt& blatt : blaetter_) {
      const Ort hier{ich_, blatt.pfad()};
      Ding fenster{blatt.knoepfe.empty() ? rahmen : dialog,
                   blatt.titel,
                   {ich_, wurzel},
                   static_cast<int>(alles.kinder.size())};
      if (blatt.vorn) fenster.zustand.push_back(aktiv);
      if (blatt.seite) fenster.kinder.push_back(*blatt.seite);
      for (std::size_t i = 0; i < blatt.knoepfe.size(); ++i) {
        fenster.kinder.push_back({ich_, blatt.pfad(i)});
        if (wo != blatt.pfad(i)) continue;
        Ding einer{knopf, blatt.knoepfe[i], hier, static_cast<int>(i)};
        einer.zustand.push_back(waehlbar);
        if (blatt.vorn && i == blatt.gewaehlt) einer.zustand.push_back(gewaehlt);
        return einer;
      }
      if (wo == hier.pfad) return fenster;
      alles.kinder.push_back(hier);
    }
    return alles;
  }

  GVariant* antwort(std::string_view wo, std::string_view frage, GVariant* worte) const {
    const Ding dieses = ding(wo);
    if (frage == "GetChildAtIndex") {
      int stelle = 0;
      g_variant_get(worte, "(i)", &stelle);
      const bool da = stelle >= 0 && static_cast<std::size_t>(stelle) < dieses.kinder.size();
      const Ort keines{"", nichts};
      return g_variant_new("(@(so))", (da ? dieses.kinder[static_cast<std::size_t>(stelle)] : keines).wert());
    }
    if (frage == "GetChildren") return kinder_von(dieses);
    if (frage == "GetIndexInParent") return g_variant_new("(i)", dieses.stelle);
    if (frage == "GetRelationSet") return g_variant_new("(a(ua(so)))", nullptr);
    if (frage == "GetRole") return g_variant_new("(u)", dieses.rolle.nummer);
    if (frage.ends_with("RoleName")) return g_variant_new("(s)", dieses.rolle.name);
    if (frage == "GetState") return zustand_von(dieses);
    if (frage == "GetAttributes") return g_variant_new("(a{ss})", nullptr);
    if (frage == "GetApplication") return g_variant_new("(@(so))", Ort{ich_, wurzel}.wert());
    if (frage == "GetInterfaces") {
      const char* namen[] = {schnittstellen()->interfaces[0]->name,
                             wo == wurzel ? schnittstellen()->interfaces[1]->name : nullptr, nullptr};
      return g_variant_new("(^as)", namen);
    }
    return g_variant_new("(s)", "de_DE");  // GetLocale
  }

  GVariant* eigenschaft(std::string_view wo, std::string_view was) const {
    const Ding dieses = ding(wo);
    if (was == "Name") return g_variant_new_string(dieses.name.c_str());
    if (was == "Parent") return dieses.eltern.wert();
    if (was == "ChildCount") return g_variant_new_int32(static_cast<int>(dieses.kinder.size()));
    if (was == "Locale") return g_variant_new_string("de_DE");
    if (was == "ToolkitName") return g_variant_new_string("WebKitGTK");
    if (was == "AtspiVersion") return g_variant_new_string("2.1");
    if (was == "Id") return g_variant_new_int32(id_);
    return g_variant_new_string("");
  }

  static char** aufzaehlen(GDBusConnection*, const char*, const char*, gpointer) {
    return g_new0(char*, 1);  // windows come and go
  }
  static GDBusInterfaceInfo** beschreiben(GDBusConnection*, const char*, const char*, const char* knoten,
                                          gpointer) {
    auto** alle = g_new0(GDBusInterfaceInfo*, 3);
    if (!knoten) return alle;
    alle[0] = g_dbus_interface_info_ref(schnittstellen()->interfaces[0]);
    if (std::string_view(knoten) == "root")
      alle[1] = g_dbus_interface_info_ref(schnittstellen()->interfaces[1]);
    return alle;
  }
  static const GDBusInterfaceVTable* zustaendig(GDBusConnection*, const char*, const char*, const char*,
                                                const char*, gpointer* daten, gpointer hier) {
    static const GDBusInterfaceVTable antworten{
        [](GDBusConnection*, const char*, const char* wo, const char*, const char* frage, GVariant* worte,
           GDBusMethodInvocation* anruf, gpointer faden) {
          g_dbus_method_invocation_return_value(anruf, static_cast<Faden*>(faden)->antwort(wo, frage, worte));
        },
        [](GDBusConnection*, const char*, const char* wo, const char*, const char* was, GError**,
           gpointer faden) { return static_cast<Faden*>(faden)->eigenschaft(wo, was); },
        [](GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* wert, GError**,
           gpointer faden) -> gboolean {
          static_cast<Faden*>(faden)->id_ = g_variant_get_int32(wert);
          return TRUE;
        },
        {}};
    *daten = hier;
    return &antworten;
  }

  GMainContext* const kontext_ = g_main_context_new();
  GMainLoop* const schleife_ = g_main_loop_new(kontext_, FALSE);
  GCancellable* const genug_ = g_cancellable_new();
  GDBusConnection* sitzung_ = nullptr;
  guint anmeldung_ = 0;
  GDBusConnection* bus_ = nullptr;  // as soon as a screen reader listens
  std::string ich_;
  Ort schreibtisch_{"", nichts};
  std::vector<Blatt> blaetter_;
  bool sucht_ = false;
  unsigned versuche_ = 0;
  int id_ = 0;
  std::thread sucher_, faden_;
};

Vorlesebus::Vorlesebus() : faden_(std::make_unique<Faden>()) {}
Vorlesebus::~Vorlesebus() = default;
void Vorlesebus::zeigen(std::vector<Vorlesefenster> alle) {
  faden_->zeigen(std::move(alle));
}

}  // namespace fenster
