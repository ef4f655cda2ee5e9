#include "shell/start/start.h"

#include <csignal>
#include <cstdlib>
#include <iostream>

#include "app/api.h"
#include "app/bearbeitungen.h"
#include "app/datenschutz.h"
#include "app/erinnerungen.h"
#include "app/leser.h"
#include "app/postfaecher.h"
#include "app/sperrwerk/sperrwerk.h"
#include "app/uebernahme.h"
#include "base/http.h"
#include "base/leistung.h"
#include "base/open_files.h"
#include "base/shutdown.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/klingel.h"
#include "shell/abgleich/abgleichstand.h"
#include "shell/abgleich/abgleichtakt.h"
#include "shell/abgleich/pflege.h"
#include "shell/abgleich/postausgang.h"
#include "shell/dateien/anhangdateien.h"
#include "shell/dateien/anlagen.h"
#include "shell/dateien/editor.h"
#include "shell/dateien/medien.h"
#include "shell/konten/alleinrecht.h"
#include "shell/konten/kern.h"
#include "shell/konten/kontenstand.h"
#include "shell/konten/uhrwacht.h"
#include "shell/konten/waechter.h"
#include "shell/mail/suchlauf.h"
#include "shell/mcp/zugang.h"
#include "shell/mitarbeiter/arbeiter.h"
#include "shell/modell/einbetten.h"
#include "shell/modell/einschaetzung.h"
#include "shell/modell/modell.h"
#include "shell/plugins/plugins.h"
#include "shell/rahmen/angefangenes.h"
#include "shell/rahmen/fassung.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "shell/start/abschied.h"
#include "shell/start/oberflaeche.h"
#include "shell/start/schaeden.h"
#include "shell/start/updates.h"
#include "shell/start/zweitstart.h"
#include "shell/werkzeuge/rueckfragen.h"
#include "store/rettung.h"

namespace tamrek {

std::filesystem::path datenverzeichnis() {
  std::filesystem::path basis = ".";
  if (const char* daten = std::getenv("XDG_DATA_HOME"))
    basis = daten;
  else if (const char* heim = std::getenv("HOME"))
    basis = std::filesystem::path(heim) / ".local/share";
  return basis / "TAMREK";
}

namespace {

template <class T, class... Args>
Geteilt<T> geteilt(Args&&... args) {
  return std::make_shared<base::Sperre<T>>(std::forward<Args>(args)...);
}

// For what cannot fail as long as there is memory.
template <class T>
T muss(tamrek_app::Result<T> ergebnis, const char* text) {
  if (ergebnis) return std::move(*ergebnis);
  std::cerr << text << ": " << ergebnis.error().text() << "\n";
  std::_Exit(101);
}

void leser_oeffnen(AppState& state) {
  auto leser = tamrek_app::Leser::oeffnen(state.datenverzeichnis);
  if (!leser) {
    leistung::fehler("Der lesende Zugang liess sich nicht oeffnen: " + leser.error().text());
    leser = muss(tamrek_app::Leser::fluechtig(), "Ein Leser im Arbeitsspeicher muss sich einrichten lassen");
  }
  state.leser = geteilt<tamrek_app::Leser>(std::move(*leser));
  for (auto* weiterer : {&state.ansicht, &state.zweitleser}) {
    auto eigener = tamrek_app::Leser::oeffnen(state.datenverzeichnis);
    *weiterer = eigener ? geteilt<tamrek_app::Leser>(std::move(*eigener)) : state.leser;
  }
  state.ansicht->benennen("ansicht");
  state.zweitleser->benennen("zweitleser");
  state.leser->benennen("leser");
}

// Before anybody opens the database.
void datenverzeichnis_vorbereiten(AppState& state) {
  const auto& ort = state.datenverzeichnis;
  std::error_code egal;
  std::filesystem::create_directories(ort, egal);
  std::filesystem::permissions(ort, std::filesystem::perms::owner_all, egal);  // all mail lies in it
  leistung::oeffnen(ort);
  if (state.anderswo) return;
  schaeden_beheben(state);
}

// Answers whether this program shall go on: otherwise the one that runs already shows its window. One that is
// about to end, or hangs, may not.
bool platz_nehmen(AppState& state) {
  constexpr int versuche = 20;
  for (int i = 0; i < versuche; ++i) {
    if (alleinrecht_nehmen(state.datenverzeichnis)) return true;
    const Ruf ruf = laufendes_zeigen(state.datenverzeichnis);
    if (ruf == Ruf::gezeigt) return false;
    state.konten->anderes_haengt = ruf == Ruf::stumm;
    if (state.konten->anderes_haengt) break;
    base::rest(std::chrono::milliseconds(100));
  }
  state.anderswo = true;
  return true;
}

void anmeldung_einrichten(AppState& state, const Optionen& optionen) {
  const base::http::Options postfachnetz{
      .ca_files = optionen.ca,
      .on_certificate = [wacht = std::make_shared<Uhrwacht>(state.hinweise)](const std::string& server,
                                                                             bool ausser_der_zeit) {
        wacht->gesehen(server, ausser_der_zeit);
      }};
  auto registrierung = optionen.identitaet.empty()
                           ? tamrek_auth::registrierung_aus_umgebung()
                           : tamrek_auth::registrierung_aus_umgebung(optionen.identitaet);
  const auto im_browser = [&plattform =
                               *state.plattform](const std::string& url) -> tamrek_auth::Result<void> {
    auto offen = plattform.im_system_oeffnen(url);
    if (!offen) return std::unexpected(tamrek_auth::AuthError::ein_ausgabe(offen.error()));
    return {};
  };
  state.anmeldedienst = std::make_shared<tamrek_auth::Anmeldedienst>(
      tamrek_auth::Anmelder(std::move(registrierung), postfachnetz), base::system_clock(), im_browser);
  state.netz = std::make_shared<base::http::Client>(base::http::Options{.ca_files = optionen.ca});
  state.sperrwerk = std::make_shared<tamrek_app::sperrwerk::Sperrwerk>(
      im_browser, base::http::Options{.ca_files = optionen.ca});
  state.anbieter =
      std::make_shared<Anbieter>(state.anmeldedienst, optionen.graph, postfachnetz, state.zeitraffer);
}

void zustand_anlegen(AppState& state, const Optionen& optionen) {
  state.abgleich = std::make_shared<Abgleichstand>();
  state.angefangenes = std::make_shared<Angefangenes>(
      state.datenverzeichnis / "angefangen", *state.pool, std::chrono::seconds(5) / state.zeitraffer,
      [&state] { state.neuigkeiten->melden(Neuigkeit::hinweise); });
  state.anhangholungen = std::make_shared<Anhangholungen>();
  state.hinweise = std::make_shared<Hinweise>([&state] { state.neuigkeiten->melden(Neuigkeit::hinweise); });
  state.konten = std::make_shared<Kontenstand>();
  state.mcp = std::make_shared<mcp::Zugang>(state, optionen.agentenanschluss);
  state.medien = std::make_shared<Medienausgabe>();
  state.mitarbeiter = std::make_shared<mitarbeiter::Klingel>();
  state.postausgang = std::make_shared<Postausgang>(state);
  state.rueckfragen = std::make_shared<werkzeuge::Rueckfragen>(
      [&state] { state.neuigkeiten->melden(Neuigkeit::rueckfragen); });
  state.suchlauf = std::make_shared<Suchlauf>();
  state.postfaecher = std::make_shared<tamrek_app::Postfaecher>(state.datenverzeichnis);
  state.waechter = std::make_shared<Waechterstand>();
  state.modell_bereit = geteilt<bool>(false);
  state.modell = geteilt<std::shared_ptr<tamrek_agent::LlmProvider>>();
  state.uebernahmen = std::make_shared<tamrek_app::Uebernahmen>();
}

// Everything that the pages ask for.
void daten_oeffnen(AppState& state, const Optionen& optionen) {
  anmeldung_einrichten(state, optionen);
  leser_oeffnen(state);
  // Restoring the accounts opens the search index and may make the keychain ask the user something, so it
  // runs beside the window. Commands that need the kernel or a mailbox wait for it.
  state.kern = geteilt<tamrek_app::Api>(muss(tamrek_app::Api::ohne_konto(std::nullopt),
                                             "Ein Kern im Arbeitsspeicher muss sich einrichten lassen"));
  state.kern->benennen("kern");
  state.kern->lock_trotzdem()->postfaecher_setzen(state.postfaecher);
  kern_oeffnen(state);
  modell_starten(state);
}

void erinnerungen_starten(AppState& state) {
  state.pool->keep("Erinnerungen", [&state] {
    tamrek_app::erinnerungen::bewachen(
        state.datenverzeichnis,
        {.melden = [&state](const std::string& titel,
                            const std::string& text) { return state.plattform->melden(titel, text); },
         .klagen =
             [&state](std::optional<std::string> klage) {
               state.hinweise->setzen(Hinweisquelle::erinnerungen, std::move(klage));
             },
         .neue = [&state] { state.neuigkeiten->melden(Neuigkeit::erinnerungen); }});
  });
}

// The old window may still be about to go.
bool hauptfenster_zeigen(fenster::Plattform& plattform, Abschied& abschied, const std::string& marke) {
  for (int i = 0; i < 30; ++i) {
    if (plattform.nach_vorn(std::string(fenster::hauptfenster), "", marke)) return true;
    if (hauptfenster_oeffnen(plattform)) return plattform.posten([&abschied] { abschied.verschieben(); });
    if (!base::rest(std::chrono::milliseconds(100))) break;
  }
  return false;
}

// Ends all threads. Those that don't end in time are named, and then nothing may be destroyed any more.
void faeden_beenden(AppState& state, int status) {
  tamrek_store::bei_schaden({});
  state.mcp->beenden();  // or an open question of an agent would keep a thread waiting
  base::shut_down();
  const auto uebrige = state.pool->finish(std::chrono::seconds(10));
  state.angefangenes->schreiben();
  if (uebrige.empty()) {
    state.mcp.reset();  // its connections have threads of their own
    return;
  }
  leistung::fehler("Das Programm endete, während noch lief: " + base::join(uebrige, ", "));
  std::cout.flush();
  if (state.updates->neustart) state.updates->neu_starten();
  std::_Exit(status);
}

int durchlaufen(fenster::Plattform& plattform, const Optionen& optionen,
                const std::shared_ptr<Updates>& updates) {
  // A server that hangs up must not end the program; OpenSSL writes without telling the system so.
  std::signal(SIGPIPE, SIG_IGN);
  AppState state;
  state.plattform = &plattform;
  state.updates = updates;
  state.datenverzeichnis = datenverzeichnis();
  state.pool = std::make_shared<base::Pool>();

  state.zeitraffer = optionen.zeitraffer;
  if (!tamrek_app::datenschutz::vorbereiten(state.datenverzeichnis)) return 0;  // the user has been told
  zustand_anlegen(state, optionen);
  std::error_code egal;
  std::filesystem::create_directories(state.datenverzeichnis, egal);
  if (!platz_nehmen(state)) return 0;
  plattform.anlaufen();
  state.plugins = std::make_shared<Plugins>(state.datenverzeichnis, *state.pool,
                                            base::http::Options{.ca_files = optionen.ca},
                                            /*allein=*/!state.anderswo);
  datenverzeichnis_vorbereiten(state);
  editor_anbinden(state, state.plugins->lager);
  leistung::schreiben("start", 0, std::string(anzeigename) + " " + std::string(fassung));

  Verteiler verteiler(&state, plattform, *state.pool);
  Abschied abschied(state, verteiler);
  pluginseiten_anbinden(state);
  seiten_anbinden(plattform, verteiler, *state.neuigkeiten, *state.pool, state.plugins->seiten().schemata(),
                  anlagen::ordner(state.datenverzeichnis));
  aufrufe_anbinden(plattform, verteiler, *state.neuigkeiten);
  auto gelaufen = hauptfenster_oeffnen(plattform);
  if (gelaufen) {
    // The process of the pages takes longer to start than all this. What it asks for is answered after it.
    daten_oeffnen(state, optionen);
    abgleichtakt_starten(state, optionen.abgleich_alle);
    volltext_aufbau_starten(state);
    aufraeumen_im_speicher_starten(state);
    sicherheitskopie_starten(state);
    schaeden_bewachen(state);
    warteschlange_starten(state);
    einbetten_starten(state);
    postausgang_im_hintergrund(state);  // what the last session left
    if (!state.anderswo) verteiler.wiederaufnehmen();
    anhaenge_aufraeumen_starten(state);
    erinnerungen_starten(state);
    mitarbeiter::starten(state);
    state.pool->keep("Zugang", [&state] { state.mcp->starten(); });
    state.pool->keep("Fensterwacht", [&plattform] {
      leistung::fenster_bewachen(
          [&plattform](std::function<void()> aufgabe) { return plattform.posten(std::move(aufgabe)); });
    });
    zweitstarts_annehmen(state, [&](const std::string& marke) {
      postausgang_im_hintergrund(state);  // what the other one took on while this one hung
      return hauptfenster_zeigen(plattform, abschied, marke);
    });
    gelaufen = plattform.laufen([&abschied] { return abschied.genommen(); });
  }
  const int status = gelaufen ? 0 : 101;
  if (!gelaufen) std::cerr << "Das Fenster liess sich nicht starten: " << gelaufen.error() << "\n";
  faeden_beenden(state, status);
  return status;
}

}  // namespace

int starten(fenster::Plattform& plattform, const Optionen& optionen) {
  base::allow_many_open_files();
  const auto updates = std::make_shared<Updates>(optionen);
  const int status = durchlaufen(plattform, optionen, updates);
  if (updates->neustart) updates->neu_starten();
  return status;
}

}  // namespace tamrek
