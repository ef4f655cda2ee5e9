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
  std::string url, modell;   // as stored; without an address there is no model
  bool denken = false;       // it may think before it answers
  uint32_t eigenheiten = 0;  // of the endpoint, as far as they have shown: tamrek_agent::Eigenheit
  uint32_t fenster = 0;      // tokens that the model can hold; 0: it doesn't tell

  bool eingerichtet() const;
};

Result<void> modell_merken(tamrek_store::Store& store, const ModellEinstellung& einstellung);

// A setting with the key that belongs to it.
struct Modellzugang {
  ModellEinstellung einstellung;
  std::optional<std::string> schluessel;
  bool aus_umgebung = false;

  tamrek_agent::Endpunkt endpunkt() const { return endpunkt(einstellung.modell); }
  // Another model at the same place. Without a name it is the one that most such places have.
  tamrek_agent::Endpunkt endpunkt(const std::string& modell) const;
  std::shared_ptr<tamrek_agent::OpenAiCompatible> anbieter() const;
  std::string adresse() const;  // the same for "https://firma.example/v1" and "https://firma.example/v1/"
  bool gleicher_dienst(const Modellzugang& anderer) const { return adresse() == anderer.adresse(); }
};

// The stored setting, without its key. Until the user has set up a model or switched it off, it is what
// TAMREK_LLM_URL, TAMREK_LLM_MODEL and TAMREK_LLM_KEY name.
Result<Modellzugang> geltendes_modell(tamrek_store::Store& store);

}  // namespace tamrek_app
