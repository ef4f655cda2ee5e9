// What a screen reader is told. It asks over a bus of its own, as this does.
#include <gio/gio.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "base/bald.h"
#include "fenster/webkit/plattform.h"

namespace {

constexpr const char* lesbar = "org.a11y.atspi.Accessible";

struct Ort {
  std::string name, pfad;
};

class Vorleser {
public:
  Vorleser() {
    GDBusConnection* sitzung = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    const Ort zugang{"org.a11y.Bus", "/org/a11y/bus"};
    bus_ = sitzung;
    fragen(zugang, "org.freedesktop.DBus.Properties", "Set",
           g_variant_new("(ssv)", "org.a11y.Status", "IsEnabled", g_variant_new_boolean(TRUE)));
    const std::string adresse = text(fragen(zugang, "org.a11y.Bus", "GetAddress"));
    bus_ = g_dbus_connection_new_for_address_sync(
        adresse.c_str(),
        GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                             G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
        nullptr, nullptr, nullptr);
    g_object_unref(sitzung);
  }
  ~Vorleser() { g_object_unref(bus_); }
  Vorleser(const Vorleser&) = delete;

  // All that it would read: each thing in a line, below what holds it.
  std::string alles() { return alles({"org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root"}, ""); }

private:
  GVariant* fragen(const Ort& wen, const char* schnittstelle, const char* was, GVariant* worte = nullptr) {
    return g_dbus_connection_call_sync(bus_, wen.name.c_str(), wen.pfad.c_str(), schnittstelle, was, worte,
                                       nullptr, G_DBUS_CALL_FLAGS_NONE, 3000, nullptr, nullptr);
  }

  static std::string text(GVariant* antwort) {
    if (!antwort) return "gone";
    GVariant* inhalt = g_variant_get_child_value(antwort, 0);
    if (g_variant_is_of_type(inhalt, G_VARIANT_TYPE_VARIANT)) {
      GVariant* innen = g_variant_get_variant(inhalt);
      g_variant_unref(std::exchange(inhalt, innen));
    }
    std::string wort = g_variant_get_string(inhalt, nullptr);
    g_variant_unref(inhalt);
    g_variant_unref(antwort);
    return wort;
  }

  std::string alles(const Ort& ort, const std::string& einzug) {
    const std::string name =
        text(fragen(ort, "org.freedesktop.DBus.Properties", "Get", g_variant_new("(ss)", lesbar, "Name")));
    std::string zeilen = einzug + text(fragen(ort, lesbar, "GetRoleName")) + " " + name + "\n";
    GVariant* kinder = fragen(ort, lesbar, "GetChildren");
    if (!kinder) return zeilen;
    GVariantIter* reihe = nullptr;
    g_variant_get(kinder, "(a(so))", &reihe);
    const char *wessen = nullptr, *pfad = nullptr;
    while (g_variant_iter_next(reihe, "(&s&o)", &wessen, &pfad))
      zeilen += alles({wessen, pfad}, einzug + " ");
    g_variant_iter_free(reihe);
    g_variant_unref(kinder);
    return zeilen;
  }

  GDBusConnection* bus_ = nullptr;
};

TEST(Vorlesen, AScreenReaderGetsEveryWindowWithItsPageAndTheProgramsQuestions) {
  const auto plattform = fenster::webkit_plattform(std::filesystem::path(std::getenv("HOME")) / "vorlesen");
  plattform->schema("tamrek", [](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    antworten({200,
               {{"Content-Type", "text/html; charset=utf-8"}},
               anfrage.pfad == "/brief.html"
                   ? "<title>Brief</title><input aria-label='Betreff'>"
                   : "<title>Post</title><button>Antworten</button><script>"
                     "addEventListener('beforeunload', (e) => e.preventDefault());"
                     "addEventListener('click', () => location.reload())</script>"});
  });
  ASSERT_TRUE(plattform->oeffnen({.label = "main"}));
  std::jthread hoerer([&] {
    Vorleser vorleser;
    std::string da;
    const auto liest = [&](const std::vector<std::string>& zeilen) {
      return bald([&] {
        da = vorleser.alles();
        size_t ab = 0;
        for (const std::string& zeile : zeilen)
          if ((ab = da.find(zeile + "\n", ab)) == std::string::npos) return false;
        return true;
      });
    };
    EXPECT_TRUE(liest({"frame Post", " Antworten"})) << da;
    EXPECT_TRUE(plattform->oeffnen({.label = "brief", .seite = "brief.html", .eigener_prozess = true}));
    EXPECT_TRUE(liest({"frame Post", " Antworten", "frame Brief", " Betreff"})) << da;
    EXPECT_TRUE(plattform->schliessen("brief"));
    EXPECT_TRUE(bald([&] { return !vorleser.alles().contains("Betreff"); }));
    EXPECT_EQ(std::system("xdotool mousemove 300 300 click 1"), 0);
    EXPECT_TRUE(
        liest({"dialog Nicht gespeicherte Änderungen verwerfen? Was du seit dem letzten Speichern geändert "
               "hast, geht dann verloren.",
               "push button Weiter bearbeiten", "push button Verwerfen"}))
        << da;
    EXPECT_TRUE(plattform->schliessen("main"));
  });
  ASSERT_TRUE(plattform->laufen());
}

}  // namespace
