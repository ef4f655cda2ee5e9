#include "diktat/modell.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <fstream>
#include <random>

#include "base/bytes.h"
#include "base/json.h"

namespace diktat_test {
namespace {

// The number's bits in the file's type, and what they stand for.
std::pair<uint32_t, double> gerundet(double wert, const std::string& zahl) {
  const auto einfach = static_cast<float>(wert);
  if (zahl == "F32") return {std::bit_cast<uint32_t>(einfach), einfach};
  if (zahl == "BF16") {
    const uint32_t oben = std::bit_cast<uint32_t>(einfach) >> 16;
    return {oben, std::bit_cast<float>(oben << 16)};
  }
  // 16 bits: a sign, 5 for the exponent and 10 for the fraction.
  int exponent = 0;
  std::frexp(wert, &exponent);
  const int stufe = std::max(exponent, -13) - 11;
  const auto betrag = static_cast<uint32_t>(std::lround(std::ldexp(std::abs(wert), -stufe)));
  const uint32_t bits = (static_cast<uint32_t>(stufe + 24) << 10) + betrag;
  return {(wert < 0 ? 0x8000U : 0) | bits, std::copysign(std::ldexp(betrag, stufe), wert)};
}

}  // namespace

void datei(const std::filesystem::path& pfad, const std::string& inhalt) {
  std::ofstream(pfad, std::ios::binary) << inhalt;
}

std::vector<std::pair<std::string, std::vector<size_t>>> Masse::formen() const {
  std::vector<std::pair<std::string, std::vector<size_t>>> alle;
  const auto linear = [&](const std::string& name, std::vector<size_t> form, bool mit_versatz = true) {
    const size_t zeilen = form[0];
    alle.emplace_back(name + ".weight", std::move(form));
    if (mit_versatz) alle.push_back({name + ".bias", {zeilen}});
  };
  const auto aufmerksamkeit = [&](const std::string& name) {
    for (const char* teil : {".q_proj", ".k_proj", ".v_proj", ".out_proj"})
      linear(name + teil, {breite, breite}, teil != std::string(".k_proj"));
    linear(name + "_layer_norm", {breite});
  };
  linear("model.encoder.conv1", {breite, tonlagen, 3});
  linear("model.encoder.conv2", {breite, breite, 3});
  linear("model.decoder.embed_tokens", {wortschatz, breite}, false);
  linear("model.decoder.embed_positions", {plaetze, breite}, false);
  for (const std::string teil : {"model.encoder", "model.decoder"}) {
    const bool schreibt = teil == "model.decoder";
    for (size_t i = 0; i < (schreibt ? schreibschichten : hoerschichten); ++i) {
      const std::string eine = teil + ".layers." + std::to_string(i);
      aufmerksamkeit(eine + ".self_attn");
      if (schreibt) aufmerksamkeit(eine + ".encoder_attn");
      linear(eine + ".fc1", {innen, breite});
      linear(eine + ".fc2", {breite, innen});
      linear(eine + ".final_layer_norm", {breite});
    }
    linear(teil + ".layer_norm", {breite});
  }
  return alle;
}

std::string Masse::konfiguration(const std::vector<size_t>& unterdrueckt) const {
  return base::Json::object({{"architectures", base::Json::list({"WhisperForConditionalGeneration"})},
                             {"d_model", breite},
                             {"num_mel_bins", tonlagen},
                             {"vocab_size", wortschatz},
                             {"encoder_layers", hoerschichten},
                             {"encoder_attention_heads", koepfe},
                             {"encoder_ffn_dim", innen},
                             {"decoder_layers", schreibschichten},
                             {"decoder_attention_heads", koepfe},
                             {"decoder_ffn_dim", innen},
                             {"max_source_positions", 1500},
                             {"max_target_positions", plaetze},
                             {"dropout", 0.0},
                             {"suppress_tokens", unterdrueckt}})
      .write();
}

Modell::Modell(size_t tonlagen, std::string zahl, unsigned saat)
    : masse{.tonlagen = tonlagen}, zahl(std::move(zahl)) {
  std::mt19937 zufall(saat);
  for (auto& [name, form] : masse.formen()) {
    size_t anzahl = 1;
    for (const size_t n : form) anzahl *= n;
    // Strong enough for the network to say now this, now that.
    double mitte = 0, streuung = 0.1;
    if (name.ends_with("norm.weight"))
      mitte = 1;
    else if (name.ends_with("tokens.weight"))
      streuung = 0.4;
    else if (name.ends_with("positions.weight"))
      streuung = 2;
    else if (form.size() > 1)
      streuung = 1.5 / std::sqrt(static_cast<double>(anzahl / form[0]));
    std::normal_distribution<double> verteilung(mitte, streuung);
    Tensor tensor{form, std::vector<double>(anzahl)};
    for (double& wert : tensor.werte) wert = gerundet(verteilung(zufall), this->zahl).second;
    tensoren[name] = std::move(tensor);
  }
}

const std::vector<std::pair<std::string, std::string>>& Modell::worte() {
  static const std::vector<std::pair<std::string, std::string>> alle = {{"ĠHallo", " Hallo"},
                                                                        {",", ","},
                                                                        {"Ġwir", " wir"},
                                                                        {"Ġnie", " nie"},
                                                                        {"Ġtreffen", " treffen"},
                                                                        {"Ġuns", " uns"},
                                                                        {"Ġum", " um"},
                                                                        {"Ġnimmer", " nimmer"},
                                                                        {"Ġdrei", " drei"},
                                                                        {"ĠGr", " Gr"},
                                                                        {"Ã¼", "ü"},
                                                                        {"ÃŁ", "ß"},
                                                                        {"e", "e"},
                                                                        {".", "."},
                                                                        {"Ċ", "\n"},
                                                                        {"Ġdas", " das"},
                                                                        {"ĠAngebot", " Angebot"},
                                                                        {"Ġist", " ist"},
                                                                        {"Ġfertig", " fertig"},
                                                                        {"Ġheute", " heute"}};
  return alle;
}

const std::vector<std::string>& Modell::zeichen() {
  static const std::vector<std::string> alle = {"<|endoftext|>", "<|startoftranscript|>", "<|de|>",
                                                "<|translate|>", "<|transcribe|>",        "<|notimestamps|>",
                                                "<|0.00|>"};
  return alle;
}

unsigned Modell::nummer(const std::string& eines) {
  return static_cast<unsigned>(worte().size() +
                               static_cast<size_t>(std::ranges::find(zeichen(), eines) - zeichen().begin()));
}

std::string Modell::tokenizer(const std::vector<std::string>& ohne) {
  base::Json stuecke = base::Json::object(), zusaetze = base::Json::list();
  for (size_t i = 0; i < worte().size(); ++i) stuecke.set(worte()[i].first, i);
  for (const std::string& eines : zeichen())
    if (std::ranges::find(ohne, eines) == ohne.end())
      zusaetze.push_back(base::Json::object({{"id", nummer(eines)},
                                             {"content", eines},
                                             {"special", !eines.starts_with("<|0")},
                                             {"lstrip", false}}));
  return base::Json::object({{"version", "1.0"},
                             {"added_tokens", zusaetze},
                             {"model", base::Json::object({{"type", "BPE"}, {"vocab", stuecke}})}})
      .write();
}

std::string Modell::gewichte() const {
  std::string daten;
  base::Json kopf = base::Json::object({{"__metadata__", base::Json::object({{"format", "pt"}})}});
  for (const auto& [name, tensor] : tensoren) {
    const size_t ab = daten.size();
    for (const double wert : tensor.werte) {
      const uint32_t bits = gerundet(wert, zahl).first;
      daten.append(reinterpret_cast<const char*>(&bits), zahl == "F32" ? 4 : 2);
    }
    kopf.set(name, base::Json::object({{"dtype", zahl},
                                       {"shape", tensor.form},
                                       {"data_offsets", base::Json::list({ab, daten.size()})}}));
  }
  const std::string text = kopf.write();  // its length is odd at times, and the numbers lie askew
  const uint64_t laenge = text.size();
  return std::string(reinterpret_cast<const char*>(&laenge), 8) + text + daten;
}

tamrek_diktat::Modellpfade Modell::schreiben(const std::filesystem::path& ordner) const {
  const tamrek_diktat::Modellpfade pfade{ordner / "model.safetensors", ordner / "tokenizer.json",
                                         ordner / "config.json"};
  datei(pfade.gewichte, gewichte());
  datei(pfade.tokenizer, tokenizer());
  datei(pfade.konfiguration, masse.konfiguration(unterdrueckt));
  return pfade;
}

std::vector<float> ton(double sekunden) {
  std::vector<float> werte(static_cast<size_t>(sekunden * 16000));
  std::mt19937 zufall(7);
  std::uniform_real_distribution<float> rauschen(-0.02F, 0.02F);
  for (size_t i = 0; i < werte.size(); ++i) {
    const double t = static_cast<double>(i) / 16000;
    werte[i] =
        static_cast<float>(0.4 * std::sin(t * (900 + 700 * std::sin(3 * t))) * std::abs(std::sin(5 * t))) +
        rauschen(zufall);
  }
  return werte;
}

}  // namespace diktat_test
