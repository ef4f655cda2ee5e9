#include "base/media_type.h"
#include "fenster/webkit/plattform.h"

#include <gtest/gtest.h>
#include <gtk/gtk.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <latch>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/datei.h"
#include "base/http_server.h"
#include "base/leistung.h"
#include "fenster/dateien.h"
#include "fenster/webkit/ansicht.h"
#include "shell/rahmen/fassung.h"
#include "shell/start/oberflaeche.h"

namespace {

using Bericht = std::map<std::string, std::string>;

// A page that does nothing but this.
fenster::Antwort skriptseite(const std::string& skript) {
  return {200, {{"Content-Type", "text/html"}}, "<script>" + skript + "</script>"};
}

// One real window whose page tries everything; see seiten/pruefung.js.
TEST(Webkit, GivesTheOwnPagesWhatTheyNeedAndOthersNothing) {
  const std::filesystem::path daten = std::filesystem::path(std::getenv("HOME")) / "daten";
  std::filesystem::create_directories(daten);
  tamrek::leistung::oeffnen(daten);
  const auto plattform = fenster::webkit_plattform(daten / "seiten");
  base::Pool pool;
  tamrek::AppState state;
  tamrek::Verteiler verteiler(&state, *plattform, pool);
  tamrek::Neuigkeiten neuigkeiten;
  tamrek::aufrufe_anbinden(*plattform, verteiler, neuigkeiten);

  const std::string richtlinie = fenster::inhaltsrichtlinie({{"fremd"}, {"aufruf", "bericht", "strom"}});
  const auto seite = [&richtlinie](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    auto inhalt = base::datei_lesen(SEITEN + anfrage.pfad);
    if (!inhalt) return antworten({404, {}, ""});
    fenster::Antwort antwort{200, {{"Content-Type", base::content_type(anfrage.pfad)}}, *inhalt};
    if (!anfrage.pfad.ends_with("fremd.html"))
      antwort.kopf.emplace_back("Content-Security-Policy", richtlinie);
    antworten(std::move(antwort));
  };
  plattform->schema("tamrek", seite);
  plattform->schema("fremd", seite);
  const auto gezogen = daten / "Änderung 1.txt";
  ASSERT_TRUE(base::datei_ersetzen(gezogen, "gezogen"));

  std::latch weiter(1), bemerkt(1);
  const base::Stream stuecke = [&](base::Sink& senke) {
    senke.write("eins");
    weiter.wait();
    senke.write("zwei");
    while (senke.write("x")) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    bemerkt.count_down();
    return false;
  };
  plattform->schema("strom", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    const fenster::Kopfzeilen kopf = {{"Access-Control-Allow-Origin", "*"}, {"Content-Type", "text/plain"}};
    if (anfrage.pfad == "/weiter") weiter.count_down();
    if (anfrage.pfad == "/stuecke") return antworten({200, kopf, "", stuecke});
    if (anfrage.pfad == "/abbruch")
      return antworten({200, kopf, "", [](base::Sink& senke) { return senke.write("halb") && false; }});
    if (anfrage.pfad == "/datei") {
      auto teil =
          base::http::file_response(*base::OpenFile::open(gezogen), "text/plain", anfrage.kopfzeile("Range"));
      teil.headers.push_back(kopf.front());
      return antworten({teil.status, std::move(teil.headers), "", std::move(teil.stream)});
    }
    pool.post([&bemerkt, antworten, kopf, warten = anfrage.pfad == "/bemerkt"] {
      if (warten) bemerkt.wait();
      antworten({200, kopf, "bemerkt"});
    });
  });
  Bericht bericht;
  plattform->schema("bericht", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    antworten({200, {{"Access-Control-Allow-Origin", "*"}}, ""});
    EXPECT_EQ(anfrage.fenster, "main");
    const auto maus = [&pool](const char* was) {
      pool.post([befehl = std::string("xdotool ") + was] { EXPECT_EQ(std::system(befehl.c_str()), 0); });
    };
    if (anfrage.pfad == "/klick") return maus("mouseup 1 mousemove 500 400 click 1");
    if (anfrage.pfad == "/druecken") return maus("mouseup 1 mousemove 500 400 mousedown 1");
    if (anfrage.pfad == "/ziehen") {
      EXPECT_TRUE(plattform->datei_ziehen("main", gezogen));
      return maus(
          "sleep 0.3 mousemove 520 420 sleep 0.1 mousemove 600 500 sleep 0.3 mousemove 610 510 sleep 0.3 "
          "mouseup 1");
    }
    bericht = base::from_json<Bericht>(anfrage.koerper).value_or(Bericht());
    // The button is up by now. Such a drag would end with the next click.
    EXPECT_FALSE(plattform->datei_ziehen("main", gezogen));
    plattform->schliessen("main");
  });

  ASSERT_TRUE(tamrek::hauptfenster_oeffnen(*plattform));
  ASSERT_TRUE(plattform->laufen());
  const Bericht erwartet = {
      {"fassung", "200 \"" + std::string(tamrek::fassung) + "\""},
      {"unbekannt", R"(400 {"text":"Command diktat not found","grund":"aufruf"})"},
      {"kaputt", R"(400 {"text":"invalid args for )"},
      {"umlaute", "400 \"Unbekannte Fensterart „Über „mail““.\""},
      {"gross",
       std::to_string(12'000'000 + std::u32string_view(U"400 \"Unbekannte Fensterart „“.\"").size())},
      {"viele", "10000"},
      {"strom", "eins zwei bemerkt 206 zog Fehler"},
      {"eigenesSkript", "false"},
      {"fremderRahmen", "fremd://localhost TypeError opaque SecurityError"},
      {"verboteneNetzadresse", "gesperrt"},
      {"wegnavigieren", "tamrek://localhost/index.html"},
      {"andereFenster", "qd.probe=vom zweiten Fenster: belegt"},
      {"datei", "Änderung 1.txt: gezogen"},
      {"klick", "https://example.org/a?b=c%20d"},
  };
  for (const auto& [versuch, ergebnis] : erwartet) EXPECT_EQ(bericht[versuch], ergebnis) << versuch;
  EXPECT_FALSE(tamrek::leistung::auszug()->contains("fremd"));
  EXPECT_FALSE(plattform->posten([] {}));
}

// The second further window takes the view that the first one left ready. It shows its own page under its own
// name, and none that is left over keeps the program from ending.
TEST(Webkit, AViewKeptReadyBecomesAWindowLikeAnyOther) {
  const auto plattform = fenster::webkit_plattform(std::filesystem::path(std::getenv("HOME")) / "vorrat");
  using Uhr = std::chrono::steady_clock;
  Uhr::time_point beginn;
  std::vector<std::string> gesehen;
  const auto oeffnen = [&](const std::string& label) {
    beginn = Uhr::now();
    EXPECT_TRUE(plattform->oeffnen({.label = label, .seite = "index.html?fenster=" + label}));
  };
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    if (anfrage.pfad != "/da")
      return antworten(skriptseite("onload = () => setTimeout(() => fetch('/da' + location.search))"));
    antworten({200, {}, ""});
    gesehen.push_back(anfrage.fenster + " " + anfrage.query);
    std::printf("%s after %lld ms\n", gesehen.back().c_str(),
                static_cast<long long>((Uhr::now() - beginn) / std::chrono::milliseconds(1)));
    if (anfrage.fenster == "main") oeffnen("erstes");
    if (anfrage.fenster == "vorrat" && gesehen.size() == 3) oeffnen("zweites");
    if (gesehen.size() < 5) return;
    for (const char* label : {"main", "erstes", "zweites"}) EXPECT_TRUE(plattform->schliessen(label));
  });
  oeffnen("main");
  ASSERT_TRUE(plattform->laufen());
  EXPECT_EQ(gesehen,
            (std::vector<std::string>{"main fenster=main", "erstes fenster=erstes", "vorrat fenster=vorrat",
                                      "zweites fenster=zweites", "vorrat fenster=vorrat"}));
}

// Mail brings pictures from strangers. With a mark of his own, one of them would know who looks at the next
// mail.
TEST(Webkit, NoServerKnowsTheReaderAgainByACookie) {
  std::mutex schloss;
  std::vector<std::string> kekse;
  auto fremder = base::http::Server::start({}, [&](const base::http::Server::Request& anfrage) {
    const std::lock_guard sperre(schloss);
    kekse.emplace_back(anfrage.header("Cookie").value_or("none"));
    return base::http::Server::Response{
        .headers = {{"Set-Cookie", "leser=1"}, {"Content-Type", "image/png"}}};
  });
  ASSERT_TRUE(fremder);
  const auto plattform = fenster::webkit_plattform(std::filesystem::path(std::getenv("HOME")) / "kekse");
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    const std::string adresse = "http://127.0.0.1:" + std::to_string(fremder->port());
    antworten({200,
               {{"Content-Type", "text/html"}},
               "<img src='" + adresse + "/1' onerror=\"this.onerror = () => fetch('/fertig'); this.src = '" +
                   adresse + "/2'\">"});
    if (anfrage.pfad != "/fertig") return;
    EXPECT_TRUE(plattform->schliessen("main"));
  });
  ASSERT_TRUE(plattform->oeffnen({.label = "main", .seite = "index.html"}));
  ASSERT_TRUE(plattform->laufen());
  EXPECT_EQ(kekse, (std::vector<std::string>{"none", "none"}));
}

// A long text, and how long the page needs to lay it out. Nothing may stop the page for so long while another
// window opens. A busy machine may, so there are several of them. A page with a font of its own lays out
// everything when it hears of new colours.
constexpr const char* ruhige_seite = R"(<!doctype html>
<style>@font-face { font-family: Zeichen; src: local("Carlito") }</style><body><script>
const zeit = (tu) => { const beginn = performance.now(); tu(); return performance.now() - beginn; };
const hoehe = () => document.body.offsetHeight;
async function pruefe() {
  let dauer = 0;
  for (let zeilen = 1000; dauer < 300; zeilen *= 2) {
    document.body.innerHTML = "<p>Eine Zeile in einem langen Schriftverkehr</p>".repeat(zeilen);
    hoehe();
    dauer = Math.min(...[20, 10, 20, 10, 20, 10].map((groesse) => {
      document.body.style.fontSize = groesse + "px";
      return zeit(hoehe);
    }));
  }
  for (let fenster = 0; fenster < 60; ++fenster) {
    await fetch("/bereit");
    let offen = true, zuletzt = performance.now(), laengste = 0;
    const takt = () => {
      const jetzt = performance.now();
      laengste = Math.max(laengste, jetzt - zuletzt);
      zuletzt = jetzt;
      if (offen) setTimeout(takt);
    };
    takt();
    await fetch("/auf");
    hoehe();
    takt();
    offen = false;
    console.log(`laid out in ${dauer} ms, stopped for ${laengste} ms`);
    if (laengste < dauer / 2) return fetch("/ungestoert");
  }
  return fetch("/gestoert");
}
onload = () => setTimeout(() => {
  if (location.search === "?main") pruefe();
  else if (location.search === "?fenster=vorrat") fetch("/wartet");
  else requestAnimationFrame(() => requestAnimationFrame(() => fetch("/gezeichnet")));
});
</script>)";

TEST(Webkit, AFurtherWindowLeavesWhatTheOthersHaveLaidOut) {
  const auto plattform = fenster::webkit_plattform(std::filesystem::path(std::getenv("HOME")) / "ruhe");
  std::string ergebnis;
  bool bereit = true;  // the first one has to do without a view that is kept ready
  std::optional<fenster::Antworter> wer_wartet, wer_oeffnet;
  int nummer = 0;
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    if (anfrage.pfad == "/index.html") return antworten({200, {{"Content-Type", "text/html"}}, ruhige_seite});
    if (anfrage.pfad == "/bereit") {
      wer_wartet = antworten;
    } else if (anfrage.pfad == "/wartet") {
      bereit = true;
    } else if (anfrage.pfad == "/auf") {
      wer_oeffnet = antworten;
      const std::string label = "brief" + std::to_string(++nummer);
      EXPECT_TRUE(plattform->oeffnen({.label = label, .seite = "index.html?" + label}));
    } else if (anfrage.pfad == "/gezeichnet") {
      (*wer_oeffnet)({200, {}, ""});
      EXPECT_TRUE(plattform->schliessen(anfrage.fenster));
    } else {
      ergebnis = anfrage.pfad;
      EXPECT_TRUE(plattform->schliessen("main"));
    }
    if (bereit && wer_wartet) {
      bereit = false;
      (*std::exchange(wer_wartet, std::nullopt))({200, {}, ""});
    }
  });
  ASSERT_TRUE(plattform->oeffnen({.label = "main", .seite = "index.html?main"}));
  ASSERT_TRUE(plattform->laufen());
  EXPECT_EQ(ergebnis, "/ungestoert");
}

// What the user does about a page that doesn't answer: he moves the mouse, and says yes when he is asked.
gboolean ungeduldig(gpointer) {
  EXPECT_EQ(std::system("xdotool mousemove 300 300 mousemove 310 300"), 0);
  GListModel* offene = gtk_window_get_toplevels();
  for (guint i = 0; i < g_list_model_get_n_items(offene); ++i) {
    auto* fenster = static_cast<GtkWindow*>(g_list_model_get_item(offene, i));
    if (GTK_IS_DIALOG(fenster)) gtk_dialog_response(GTK_DIALOG(fenster), GTK_RESPONSE_ACCEPT);
    g_object_unref(fenster);
  }
  return G_SOURCE_CONTINUE;
}

// Both windows share a process with the pages in the frames. So both come again, and the one that never lets
// go doesn't.
TEST(Webkit, TheUserGetsRidOfAGuestThatNeverLetsGo) {
  const auto plattform = fenster::webkit_plattform(std::filesystem::path(std::getenv("HOME")) / "gast");
  std::vector<std::string> abgewiesen, gesehen;
  std::optional<fenster::Antworter> hauptfenster;
  const fenster::Kopfzeilen html = {{"Content-Type", "text/html"}};
  const auto gast = [&](std::string name, std::string schema, std::string skript) {
    plattform->schema(schema, [&, skript](const fenster::Anfrage&, const fenster::Antworter& antworten) {
      antworten({200, html, "<script>" + skript + "</script>"});
    });
    return fenster::Gast{name, schema + "://localhost", [&, name] { abgewiesen.push_back(name); }};
  };
  const std::vector gaeste = {gast("Schleife", "fremd", "setTimeout(() => { for (;;); }, 100)"),
                              gast("Nachbar", "nachbar", "setInterval(() => document.title += '.', 10)")};
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    if (anfrage.pfad != "/da")
      return antworten(
          {200, html,
           "<body><script>fetch('/da').then(a => a.text()).then(t => document.body.innerHTML = t)"
           "</script>"});
    if (anfrage.fenster == "vorrat") return;
    gesehen.push_back(anfrage.fenster);
    if (gesehen.size() == 1) {
      hauptfenster = antworten;
      EXPECT_TRUE(plattform->oeffnen({.label = "zweites"}));
    } else if (gesehen.size() == 2) {
      plattform->gaeste("main", gaeste);
      (*hauptfenster)(
          {200, html,
           "<iframe src='fremd://localhost/'></iframe><iframe src='nachbar://localhost/'></iframe>"});
    } else if (gesehen.size() == 4) {
      for (const char* label : {"main", "zweites"}) EXPECT_TRUE(plattform->schliessen(label));
    }
  });
  ASSERT_TRUE(plattform->oeffnen({.label = "main"}));
  const guint hand = g_timeout_add(500, ungeduldig, nullptr);
  ASSERT_TRUE(plattform->laufen());
  g_source_remove(hand);
  EXPECT_EQ(abgewiesen, std::vector<std::string>{"Schleife"});
  std::ranges::sort(gesehen);
  EXPECT_EQ(gesehen, (std::vector<std::string>{"main", "main", "zweites", "zweites"}));
}

// A message does that, which is part of the page.
TEST(Webkit, AGuestThatIsOnlyInSightStaysWhenThePageItselfHangs) {
  const auto plattform = fenster::webkit_plattform(std::filesystem::path(std::getenv("HOME")) / "still");
  std::vector<std::string> abgewiesen;
  int geladen = 0;
  const fenster::Kopfzeilen html = {{"Content-Type", "text/html"}};
  plattform->schema("fremd", [&](const fenster::Anfrage&, const fenster::Antworter& antworten) {
    antworten({200, html, "<script>setInterval(() => document.title += '.', 10)</script>"});
  });
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    if (anfrage.pfad != "/da")
      return antworten({200, html,
                        "<body><iframe src='fremd://localhost/'></iframe><script>fetch('/da').then(() => "
                        "setTimeout(() => { for (;;); }, 1000))</script>"});
    if (anfrage.fenster == "vorrat") return;
    plattform->gaeste("main", {{"Gast", "fremd://localhost", [&] { abgewiesen.push_back("Gast"); }}});
    if (++geladen == 2) {
      EXPECT_TRUE(plattform->schliessen("main"));
    }
    antworten({200, html, ""});
  });
  ASSERT_TRUE(plattform->oeffnen({.label = "main"}));
  const guint hand = g_timeout_add(500, ungeduldig, nullptr);
  ASSERT_TRUE(plattform->laufen());
  g_source_remove(hand);
  EXPECT_EQ(geladen, 2);
  EXPECT_EQ(abgewiesen, std::vector<std::string>());
}

// It is slow to ask, and somebody uses the window meanwhile.
TEST(Webkit, APageThatAsksWhetherToLoseSomethingIsntStuck) {
  const auto plattform = fenster::webkit_plattform(std::filesystem::path(std::getenv("HOME")) / "frage");
  int geladen = 0;
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    if (anfrage.fenster == "vorrat") return;
    if (++geladen == 2) {
      EXPECT_TRUE(plattform->schliessen("main"));
    }
    antworten(
        {200,
         {{"Content-Type", "text/html"}},
         "<html style='height:100%' onclick='location.reload()'><script>addEventListener('beforeunload', "
         "(e) => { for (const bis = Date.now() + 1500; Date.now() < bis;); e.preventDefault(); })</script>"});
  });
  ASSERT_TRUE(plattform->oeffnen({.label = "main"}));
  plattform->gaeste("main", {{"Gast", "fremd://localhost", [] {}}});

  struct Benutzer {
    std::set<std::string> fragen;
    int ueberlegt = 0;  // in half seconds
  } benutzer;
  const guint hand = g_timeout_add(
      500,
      [](gpointer daten) -> gboolean {
        auto* hier = static_cast<Benutzer*>(daten);
        GListModel* offene = gtk_window_get_toplevels();
        for (guint i = 0; i < g_list_model_get_n_items(offene); ++i) {
          auto* fenster = static_cast<GtkWindow*>(g_list_model_get_item(offene, i));
          g_object_unref(fenster);
          if (!GTK_IS_DIALOG(fenster)) continue;
          char* titel = nullptr;
          g_object_get(fenster, "text", &titel, nullptr);
          hier->fragen.insert(titel);
          g_free(titel);
          constexpr int zu_lange = 25;
          if (++hier->ueberlegt >= zu_lange) gtk_dialog_response(GTK_DIALOG(fenster), GTK_RESPONSE_ACCEPT);
        }
        EXPECT_EQ(std::system(hier->ueberlegt ? "xdotool mousemove 300 300 mousemove 310 300"
                                              : "xdotool mousemove 300 300 click 1"),
                  0);
        return G_SOURCE_CONTINUE;
      },
      &benutzer);
  ASSERT_TRUE(plattform->laufen());
  g_source_remove(hand);
  EXPECT_EQ(benutzer.fragen, std::set<std::string>{"Nicht gespeicherte Änderungen verwerfen?"});
}

TEST(Webkit, WhatNoProgramOpensIsAFailure) {
  const auto ordner = std::filesystem::path(std::getenv("HOME")) / "programme";
  std::filesystem::create_directories(ordner);
  ASSERT_TRUE(base::datei_ersetzen(ordner / "xdg-open", "#!/bin/sh\nexit ${1##*.}"));
  ASSERT_TRUE(base::datei_ersetzen(ordner / "messwerte.0", "\1\2\3"));
  std::filesystem::permissions(ordner / "xdg-open", std::filesystem::perms::owner_all);
  const std::string bisher = std::getenv("PATH");
  setenv("PATH", (ordner.string() + ":" + bisher).c_str(), 1);
  const auto plattform = fenster::webkit_plattform(ordner / "seiten");
  EXPECT_TRUE(plattform->im_system_oeffnen("0"));
  EXPECT_FALSE(plattform->im_system_oeffnen("3"));
  EXPECT_FALSE(
      plattform->im_system_oeffnen(ordner / "messwerte.0"));  // the desktop knows none for its content
  setenv("PATH", bisher.c_str(), 1);
}

// The processes of pages are somewhere below this one, in a sandbox.
void toete_seiten(const std::string& unter) {
  std::ifstream kinder("/proc/" + unter + "/task/" + unter + "/children");
  for (std::string kind; kinder >> kind;) {
    std::string name;
    std::getline(std::ifstream("/proc/" + kind + "/comm") >> std::ws, name);
    if (name.starts_with("WebKitWebProces")) kill(std::stoi(kind), SIGKILL);
    toete_seiten(kind);
  }
}

TEST(Webkit, AGuestStaysWhenTheWindowsProcessEndsOnceAndGoesAtTheSecondTime) {
  const auto plattform = fenster::webkit_plattform(std::filesystem::path(std::getenv("HOME")) / "ende");
  int geladen = 0;
  std::vector<int> abgewiesen;
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    if (anfrage.pfad != "/da") return antworten(skriptseite("fetch('/da')"));
    if (++geladen == 3) {
      EXPECT_TRUE(plattform->schliessen("main"));
      return;
    }
    plattform->gaeste("main", {{"Gast", "", [&] { abgewiesen.push_back(geladen); }}});
    plattform->posten([] { toete_seiten(std::to_string(getpid())); });
  });
  ASSERT_TRUE(plattform->oeffnen({.label = "main"}));
  ASSERT_TRUE(plattform->laufen());
  EXPECT_EQ(abgewiesen, std::vector<int>{2});
}

TEST(Webkit, APageEndsBeforeItFillsTheMemoryAndComesAgain) {
  const auto plattform = fenster::webkit_plattform(std::filesystem::path(std::getenv("HOME")) / "voll",
                                                   /*mit_gaesten=*/true, /*seitenspeicher=*/1'000'000'000);
  int geladen = 0;
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    if (anfrage.pfad != "/da")
      return antworten(
          skriptseite("const alles = []; fetch('/da').then(() => setInterval(() => "
                      "alles.length < 60 && alles.push(new Uint8Array(5e7).fill(1)), 50))"));
    if (++geladen == 2) {
      EXPECT_TRUE(plattform->schliessen("main"));
    }
    antworten({200, {}, ""});
  });
  ASSERT_TRUE(plattform->oeffnen({.label = "main"}));
  ASSERT_TRUE(plattform->laufen());
  EXPECT_EQ(geladen, 2);
}

// It may have ended for want of a graphics card.
TEST(Webkit, WithoutAGraphicsCardOnlyAPageWhoseProcessHasEndedGetsAStandIn) {
  if (fenster::hat_grafikkarte()) GTEST_SKIP() << "there is a card";
  const auto plattform =
      fenster::webkit_plattform(std::filesystem::path(std::getenv("HOME")) / "karte", /*mit_gaesten=*/false);
  std::vector<std::string> gesehen;
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    if (anfrage.pfad != "/da")
      return antworten(
          skriptseite("const karte = document.createElement('canvas').getContext('webgl');"
                      "fetch('/da', {method: 'POST', body: karte ? 'Ersatz' : 'keine'})"));
    gesehen.push_back(anfrage.koerper);
    if (gesehen.size() == 2)
      EXPECT_TRUE(plattform->schliessen("main"));
    else
      plattform->posten([] { toete_seiten(std::to_string(getpid())); });
  });
  ASSERT_TRUE(plattform->oeffnen({.label = "main"}));
  ASSERT_TRUE(plattform->laufen());
  EXPECT_EQ(gesehen, (std::vector<std::string>{"keine", "Ersatz"}));
}

// Whoever saves a long text and deletes its entry at once means it in this order.
TEST(Webkit, ASmallCallDoesNotOvertakeALargeOne) {
  const auto plattform = fenster::webkit_plattform(std::filesystem::path(std::getenv("HOME")) / "folge",
                                                   /*mit_gaesten=*/false);
  std::vector<std::string> gesehen;
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    if (anfrage.pfad != "/da")
      return antworten(
          skriptseite("for (const wort of ['eins' + ' '.repeat(3e6), 'zwei', 'drei' + "
                      "' '.repeat(3e5), 'vier']) fetch('/da', {method: 'POST', body: wort})"));
    gesehen.push_back(anfrage.koerper.substr(0, 4));
    antworten({200, {}, ""});
    if (gesehen.size() == 4) {
      EXPECT_TRUE(plattform->schliessen("main"));
    }
  });
  ASSERT_TRUE(plattform->oeffnen({.label = "main"}));
  ASSERT_TRUE(plattform->laufen());
  EXPECT_EQ(gesehen, (std::vector<std::string>{"eins", "zwei", "drei", "vier"}));
}

}  // namespace
