#include "app/modell.h"

#include <cstdlib>

#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_app {

using tamrek_agent::LlmProvider;
using tamrek_agent::OpenAiCompatible;

namespace {

constexpr const char* uebliches_modell = "qwen3";

std::optional<std::string> umgebung(const char* name) {
  const char* wert = std::getenv(name);
  if (!wert || !base::is_valid_utf8(wert)) return std::nullopt;
  return wert;
}

}  // namespace

bool ModellEinstellung::eingerichtet() const {
  return !base::blank(url);
}

ApiResult<ModellEinstellung> modell_einstellung(tamrek_store::Store& store) {
  return ModellEinstellung{.url = TRY(store.meta("llm_url")).value_or(""),
                           .modell = TRY(store.meta("llm_modell")).value_or(""),
                           .denken = TRY(store.meta("llm_denken")) == "1"};
}

ApiResult<void> modell_merken(tamrek_store::Store& store, const ModellEinstellung& einstellung) {
  TRY(store.set_meta("llm_url", base::trim(einstellung.url)));
  TRY(store.set_meta("llm_modell", base::trim(einstellung.modell)));
  TRY(store.set_meta("llm_denken", einstellung.denken ? "1" : "0"));
  return {};
}

tamrek_agent::Endpunkt Modellzugang::endpunkt(const std::string& modell) const {
  return {einstellung.url, base::blank(modell) ? uebliches_modell : modell, schluessel};
}
std::shared_ptr<LlmProvider> Modellzugang::anbieter() const {
  return std::make_shared<OpenAiCompatible>(endpunkt(), einstellung.denken);
}

std::optional<Modellzugang> modell_der_umgebung() {
  const auto url = umgebung("TAMREK_LLM_URL");
  if (!url || base::blank(*url)) return std::nullopt;
  return Modellzugang{{*url, umgebung("TAMREK_LLM_MODEL").value_or(""), /*denken=*/true},
                      umgebung("TAMREK_LLM_KEY")};
}

}  // namespace tamrek_app
