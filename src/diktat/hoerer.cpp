#include "diktat/hoerer.h"

#include <bit>
#include <limits>

#include "base/datei.h"
#include "base/result.h"
#include "base/unicode.h"

namespace tamrek_diktat {
namespace {

// Adds which file it was, or what was being done.
template <class T>
Result<T> oder_unbrauchbar(const std::string& davor, base::Result<T> gelesen) {
  if (!gelesen) return unbrauchbar(davor + ": " + gelesen.error());
  return std::move(*gelesen);
}

// Numbers in the order of IEEE 754, in which even what is no number has its place.
int32_t rang(float wert) {
  const auto bits = std::bit_cast<int32_t>(wert);
  return bits ^ static_cast<int32_t>(static_cast<uint32_t>(bits >> 31) >> 1);
}

}  // namespace

Result<Hoerer> Hoerer::laden(const Modellpfade& pfade) {
  for (const auto* pfad : {&pfade.gewichte, &pfade.tokenizer, &pfade.konfiguration})
    if (std::error_code egal; !std::filesystem::is_regular_file(*pfad, egal))
      return std::unexpected(HoerFehler{HoerFehler::Art::kein_modell});

  const auto text =
      TRY(oder_unbrauchbar("config.json", base::datei_lesen(pfade.konfiguration, angaben_hoechstens)));
  const auto aufbau = base::from_json<Aufbau>(text);
  if (!aufbau) return unbrauchbar("config.json ist unlesbar: " + aufbau.error().text());
  auto wortschatz = TRY(oder_unbrauchbar("tokenizer.json", Wortschatz::oeffnen(pfade.tokenizer)));
  auto gewichte = TRY(oder_unbrauchbar("model.safetensors", Gewichte::oeffnen(pfade.gewichte)));
  auto netz =
      TRY(oder_unbrauchbar("Das Netz liess sich nicht aufbauen", Netz::bauen(std::move(gewichte), *aufbau)));

  const auto nummer = [&](const char* zeichen) -> Result<uint32_t> {
    if (const auto gefunden = wortschatz.nummer(zeichen)) return *gefunden;
    return unbrauchbar("Im Wortschatz fehlt " + std::string(zeichen) + ".");
  };
  const Zeichen zeichen = {.anfang = TRY(nummer("<|startoftranscript|>")),
                           .ende = TRY(nummer("<|endoftext|>")),
                           .umschreiben = TRY(nummer("<|transcribe|>")),
                           .ohne_zeiten = TRY(nummer("<|notimestamps|>")),
                           .deutsch = TRY(nummer("<|de|>"))};
  if (aufbau->num_mel_bins != 80 && aufbau->num_mel_bins != 128)
    return unbrauchbar("Das Modell verlangt " + std::to_string(aufbau->num_mel_bins) +
                       " Mel-Bänder; mitgeliefert sind 80 und 128.");
  if (const auto geladen = rechenwerk_laden(); !geladen)
    return std::unexpected(HoerFehler{HoerFehler::Art::rechnen, geladen.error()});

  const auto uebersetzen = wortschatz.nummer("<|translate|>");
  Hoerer hoerer(std::move(netz), std::move(wortschatz), zeichen, Klang(aufbau->num_mel_bins));
  hoerer.unterdrueckt_ = aufbau->suppress_tokens.value_or(std::vector<int64_t>());
  if (uebersetzen) hoerer.unterdrueckt_.push_back(*uebersetzen);
  hoerer.hoechstens_ = aufbau->max_target_positions / 2;
  return hoerer;
}

Result<std::string> Hoerer::umschreiben(std::span<const float> aufnahme,
                                        const std::function<void(std::string_view)>& weiter) const {
  if (aufnahme.empty()) return std::unexpected(HoerFehler{HoerFehler::Art::leer});
  Kerne kerne;
  const std::vector<float> bilder = klang_.bilder(kerne, aufnahme);
  const size_t fenster = bilder.size() / klang_.tonlagen() / fenster_bilder;
  std::string text;
  for (size_t i = 0; i < fenster; ++i) {
    const std::string stueck =
        TRY(fenster_umschreiben(kerne, bilder.data() + i * fenster_bilder * klang_.tonlagen()));
    const std::string_view worte = base::trim(stueck);
    const size_t bisher = text.size();
    if (!text.empty() && !worte.empty()) text += ' ';
    text += worte;
    if (weiter && text.size() > bisher) weiter(std::string_view(text).substr(bisher));
  }
  return text;
}

Result<std::string> Hoerer::fenster_umschreiben(Kerne& kerne, const float* bilder) const {
  Netz::Mitschrift mitschrift = netz_.hoeren(kerne, bilder);
  const auto schreiben = [&](uint32_t stueck) -> Result<void> {
    if (const auto getan = netz_.schreiben(kerne, mitschrift, stueck); !getan)
      return std::unexpected(HoerFehler{HoerFehler::Art::rechnen, getan.error()});
    return {};
  };
  std::vector<uint32_t> stuecke;
  uint32_t naechstes = zeichen_.ohne_zeiten;
  for (const uint32_t stueck : {zeichen_.anfang, zeichen_.deutsch, zeichen_.umschreiben})
    TRY(schreiben(stueck));
  while (stuecke.size() < hoechstens_) {
    TRY(schreiben(naechstes));
    std::vector<float> logits = netz_.naechstes(kerne, mitschrift);
    constexpr float nie = -std::numeric_limits<float>::infinity();
    for (const int64_t stueck : unterdrueckt_)
      if (stueck >= 0 && static_cast<uint64_t>(stueck) < logits.size())
        logits[static_cast<size_t>(stueck)] = nie;
    for (size_t i = size_t{zeichen_.ohne_zeiten} + 1; i < logits.size(); ++i) logits[i] = nie;
    size_t bestes = 0;
    for (size_t i = 1; i < logits.size(); ++i)
      if (rang(logits[i]) >= rang(logits[bestes])) bestes = i;
    naechstes = static_cast<uint32_t>(bestes);
    if (naechstes == zeichen_.ende) break;
    stuecke.push_back(naechstes);
  }
  return wortschatz_.text(stuecke);
}

}  // namespace tamrek_diktat
