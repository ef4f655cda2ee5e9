#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "agent/fehler.h"
#include "app/modell.h"
#include "base/result.h"
#include "shell/rahmen/leitung.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"

// The language model that the whole program uses, and its books.
namespace tamrek {

// To be asked without holding any lock. A call may go on with it when the settings change.
base::Result<std::shared_ptr<tamrek_agent::LlmProvider>> modell_nehmen(AppState& state);

// What is set up: the stored setting, else what the environment names, else an empty one. Reads the keychain.
base::Result<tamrek_app::Modellzugang> modellzugang(AppState& state);

std::string dienst(std::string_view url);  // scheme, host and port; "" when it is no address

// The key in the keychain, and for whom the user has entered it: nobody else ever gets it.
struct Modellschluessel {
  std::string schluessel;
  std::string dienst;  // "" when nobody knows any more

  bool gilt_fuer(std::string_view url) const { return !dienst.empty() && dienst == tamrek::dienst(url); }
};
std::optional<Modellschluessel> modellschluessel(AppState& state);
base::Result<void> modellschluessel_merken(AppState& state, const std::string& schluessel,
                                           std::string_view url);
base::Result<void> modellschluessel_loeschen(AppState& state);

void modell_einsetzen(AppState& state, std::shared_ptr<tamrek_agent::LlmProvider> modell);  // null: none
// The model for the search by meaning is one of the same service.
base::Result<void> einbetter_einsetzen(AppState& state, const tamrek_app::Modellzugang& zugang);
base::Result<void> einbetter_abschalten(AppState& state);
void modell_starten(AppState& state);  // at start, in the background: the keychain may ask the user

// When a model has failed too often, nobody asks it unbidden any more, also after a restart, until the user
// has seen it work or has changed its settings. They are told once.
void modellruhe_beginnen(AppState& state, const std::string& klage);
void modellruhe_beenden(AppState& state);
bool modellruhe(AppState& state);

// Books what a call cost. Nothing else depends on it, so a failure only gets into the log.
void verbrauch_buchen(AppState& state, std::string_view konto, std::string_view anlass,
                      std::string_view modell, const tamrek_agent::Verbrauch& verbrauch);

// Books a task and answers its result, or what to tell the user.
template <class T>
Result<T> gebucht(AppState& state, tamrek_agent::AgentErgebnis<T> ergebnis, std::string_view konto,
                  std::string_view anlass, std::string_view modell) {
  verbrauch_buchen(state, konto, anlass, modell, ergebnis ? ergebnis->second : ergebnis.error().verbrauch());
  if (ergebnis) return std::move(ergebnis->first);
  return std::unexpected(tamrek_app::ApiError::agent(ergebnis.error().text(), ergebnis.error().grund()));
}

// The page that called the command.
tamrek_agent::Wartender wartender(Leitung& leitung);

// Whether the model has nothing to say to whom it was asked for long. Nobody waits for that any longer.
bool modell_stockt(AppState& state);

// Whether the user waits for an answer that comes: then the model is his alone.
bool modell_vergeben(AppState& state);

// Exists while the user waits for a model. What nobody waits for steps back meanwhile.
class Modellarbeit {
public:
  explicit Modellarbeit(AppState& state) : zaehler_(state.modellarbeiten) { ++zaehler_; }
  ~Modellarbeit() { --zaehler_; }
  Modellarbeit(const Modellarbeit&) = delete;

private:
  std::atomic<uint64_t>& zaehler_;
};

}  // namespace tamrek
