#include "shell/start.h"

#ifdef __linux__
#include <malloc.h>
#endif

#include <csignal>
#include <cstdlib>
#include <future>
#include <iostream>

#include "app/api.h"
#include "app/datenschutz.h"
#include "app/dto/abgleich.h"
#include "app/erinnerungen.h"
#include "app/leser.h"
#include "app/uebernahme.h"
#include "base/http.h"
#include "base/leistung.h"
#include "shell/anhangdateien.h"
#include "shell/fassung.h"
#include "shell/hintergrund.h"
#include "shell/kern.h"
#include "shell/oberflaeche.h"
#include "shell/waechter.h"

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
T muss(tamrek_app::ApiResult<T> ergebnis, const char* text) {
  if (ergebnis) return std::move(*ergebnis);
  std::cerr << text << ": " << ergebnis.error().text() << "\n";
  std::_Exit(101);
}

void leser_oeffnen(AppState& state) {
  auto leser = tamrek_app::Leser::oeffnen(state.datenverzeichnis);
  if (!leser) {
    std::cerr << "Der lesende Zugang liess sich nicht oeffnen: " << leser.error().text() << "\n";
    leser = muss(tamrek_app::Leser::fluechtig(), "Ein Leser im Arbeitsspeicher muss sich einrichten lassen");
  }
  state.leser = geteilt<tamrek_app::Leser>(std::move(*leser));
  auto zweiter = tamrek_app::Leser::oeffnen(state.datenverzeichnis);
  state.zweitleser = zweiter ? geteilt<tamrek_app::Leser>(std::move(*zweiter)) : state.leser;
}

// Restoring the account opens the search index and may make the keychain ask the user something, so it runs
// beside the window. Whoever needs the kernel finds its lock taken until it is done.
void kern_oeffnen(AppState& state) {
  state.kern = geteilt<tamrek_app::Api>(muss(tamrek_app::Api::ohne_konto(std::nullopt),
                                             "Ein Kern im Arbeitsspeicher muss sich einrichten lassen"));
  std::promise<void> gesperrt;
  auto bald = gesperrt.get_future();
  state.pool->post([&state, gesperrt = std::move(gesperrt)]() mutable {
    auto kern = state.kern->lock();
    gesperrt.set_value();
    if (!kern) return;
    konto_wiederherstellen(state, **kern);
    waechter_starten(state);
  });
  bald.wait();
}

void anmeldung_einrichten(AppState& state, const Optionen& optionen) {
  auto registrierung = optionen.identitaet.empty()
                           ? tamrek_auth::registrierung_aus_umgebung()
                           : tamrek_auth::registrierung_aus_umgebung(optionen.identitaet);
  const auto im_browser = [&plattform =
                               *state.plattform](const std::string& url) -> tamrek_auth::AuthResult<void> {
    auto offen = plattform.im_system_oeffnen(url);
    if (!offen) return std::unexpected(tamrek_auth::AuthError::ein_ausgabe(offen.error()));
    return {};
  };
  state.anmeldedienst = std::make_shared<tamrek_auth::Anmeldedienst>(
      tamrek_auth::Anmelder(std::move(registrierung), {.ca_files = optionen.ca}), base::system_clock(),
      im_browser);
  state.anbieter = std::make_shared<Anbieter>(state.anmeldedienst, optionen.graph, optionen.ca);
}

void zustand_anlegen(AppState& state) {
  state.fortschritt = geteilt<tamrek_app::FortschrittDto>();
  state.modell_bereit = geteilt<bool>(false);
  state.modell = geteilt<std::shared_ptr<tamrek_agent::LlmProvider>>();
  state.hinweis = geteilt<std::optional<std::string>>();
  state.push_waechter = geteilt<std::optional<std::stop_source>>();
  state.geteilt_waechter = geteilt<std::vector<std::stop_source>>();
  state.freigaben_suche = geteilt<std::optional<std::stop_source>>();
  state.unvergessen = geteilt<std::vector<std::string>>();
  state.letzter_status = geteilt<std::optional<tamrek_app::StatusDto>>();
  state.uebernahmen = std::make_shared<tamrek_app::Uebernahmen>();
}

}  // namespace

int starten(fenster::Plattform& plattform, const Optionen& optionen) {
  // A server that hangs up must not end the program; OpenSSL writes without telling the system so.
  std::signal(SIGPIPE, SIG_IGN);
#ifdef __GLIBC__
  // Otherwise each of the many short-lived threads gets a heap of its own, which keeps what it once held.
  mallopt(M_ARENA_MAX, 4);
#endif
  // Everything that background threads use stays until the process ends.
  auto& state = *new AppState;
  state.plattform = &plattform;
  state.datenverzeichnis = datenverzeichnis();
  state.pool = std::make_shared<base::Pool>();

  state.zeitraffer = optionen.zeitraffer;
  if (!tamrek_app::datenschutz::vorbereiten(state.datenverzeichnis)) return 1;
  zustand_anlegen(state);
  anmeldung_einrichten(state, optionen);
  leser_oeffnen(state);
  kern_oeffnen(state);

  leistung::oeffnen(state.datenverzeichnis);
  leistung::schreiben("start", 0, std::string(anzeigename) + " " + std::string(fassung));

  auto& verteiler = *new Verteiler(&state, plattform, *state.pool);
  seiten_anbinden(plattform, *state.pool, {});
  aufrufe_anbinden(plattform, verteiler);
  auto gelaufen = hauptfenster_oeffnen(plattform);
  if (gelaufen) {
    volltext_aufbau_starten(state);
    anhaenge_aufraeumen_starten(state);
    new tamrek_app::erinnerungen::Melder(state.kern, state.hinweis,
                                         [&plattform](const std::string& titel, const std::string& text) {
                                           plattform.melden(titel, text);
                                           return true;
                                         });
    leistung::waechter_starten(
        [&plattform](std::function<void()> aufgabe) { return plattform.posten(std::move(aufgabe)); });
    gelaufen = plattform.laufen();
  }
  if (gelaufen) return 0;
  std::cerr << "Das Fenster liess sich nicht starten: " << gelaufen.error() << "\n";
  return 101;
}

}  // namespace tamrek
