#include "app/modell.h"

#include <cstdlib>

#include "base/try.h"
#include "base/unicode.h"
#include "store/konten.h"

namespace tamrek_app {

using tamrek_agent::OpenAiCompatible;

namespace {

constexpr const char* uebliches_modell = "qwen3";

std::optional<std::string> umgebung(const char* name) {
  const char* wert = std::getenv(name);
  if (!wert || !base::is_valid_utf8(wert)) return std::nullopt;
  return wert;
}

Result<uint32_t> zahl(tamrek_store::Store& store, std::string_view schluessel) {
  return base::parse_u32(TRY(meta(store, schluessel)).value_or("")).value_or(0);
}

}  // namespace

bool ModellEinstellung::eingerichtet() const {
  return !base::blank(url);
}

Result<void> modell_merken(tamrek_store::Store& store, const ModellEinstellung& einstellung) {
  TRY(set_meta(store, "llm_url", base::trim(einstellung.url)));
  TRY(set_meta(store, "llm_modell", base::trim(einstellung.modell)));
  TRY(set_meta(store, "llm_denken", einstellung.denken ? "1" : "0"));
  TRY(set_meta(store, "llm_eigenheiten", std::to_string(einstellung.eigenheiten)));
  TRY(set_meta(store, "llm_fenster", std::to_string(einstellung.fenster)));
  return {};
}

tamrek_agent::Endpunkt Modellzugang::endpunkt(const std::string& modell) const {
  return {einstellung.url, base::blank(modell) ? uebliches_modell : modell, schluessel};
}
std::shared_ptr<OpenAiCompatible> Modellzugang::anbieter() const {
  return std::make_shared<OpenAiCompatible>(endpunkt(), einstellung.denken, einstellung.eigenheiten,
                                            tamrek_agent::Grenzen{.fenster = einstellung.fenster});
}
std::string Modellzugang::adresse() const {
  std::string_view url = base::trim(einstellung.url);
  while (url.ends_with('/')) url.remove_suffix(1);
  return std::string(url);
}

Result<Modellzugang> geltendes_modell(tamrek_store::Store& store) {
  const auto gemerkt = TRY(meta(store, "llm_url"));
  const auto url = umgebung("TAMREK_LLM_URL");
  // A blank one was stored when the user switched the model off.
  if (!gemerkt && url && !base::blank(*url))
    return Modellzugang{{*url, umgebung("TAMREK_LLM_MODEL").value_or(""), /*denken=*/true},
                        umgebung("TAMREK_LLM_KEY"),
                        /*aus_umgebung=*/true};
  return Modellzugang{{.url = gemerkt.value_or(""),
                       .modell = TRY(meta(store, "llm_modell")).value_or(""),
                       .denken = TRY(meta(store, "llm_denken")) == "1",
                       .eigenheiten = TRY(zahl(store, "llm_eigenheiten")),
                       .fenster = TRY(zahl(store, "llm_fenster"))},
                      {}};
}

}  // namespace tamrek_app
