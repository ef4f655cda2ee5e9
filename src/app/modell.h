#pragma once

#include <memory>
#include <optional>
#include <string>

#include "agent/openai.h"
#include "app/fehler.h"
#include "store/store.h"

// Which language model the program talks to. Its key lies in the keychain, not here.
namespace tamrek_app {

struct ModellEinstellung {
  std::string url, modell;  // as stored; without an address there is no model
  bool denken = false;      // it may think before it answers

  bool eingerichtet() const;
};

ApiResult<ModellEinstellung> modell_einstellung(tamrek_store::Store& store);
ApiResult<void> modell_merken(tamrek_store::Store& store, const ModellEinstellung& einstellung);

// A setting with the key that belongs to it.
struct Modellzugang {
  ModellEinstellung einstellung;
  std::optional<std::string> schluessel;

  tamrek_agent::Endpunkt endpunkt() const { return endpunkt(einstellung.modell); }
  // Another model at the same place. Without a name it is the one that most such places have.
  tamrek_agent::Endpunkt endpunkt(const std::string& modell) const;
  std::shared_ptr<tamrek_agent::LlmProvider> anbieter() const;
};

// What TAMREK_LLM_URL, TAMREK_LLM_MODEL and TAMREK_LLM_KEY name; used while nothing is set up.
std::optional<Modellzugang> modell_der_umgebung();

}  // namespace tamrek_app
