#include "diktat/netz.h"

#include <algorithm>
#include <cmath>

#include "base/result.h"
#include "diktat/klang.h"

namespace tamrek_diktat {
namespace {

constexpr size_t momente = fenster_bilder / 2;  // of a window, after the listener's second convolution

// Rows of a convolution of three: each with its neighbours side by side, as the weights lie.
std::vector<float> nachbarn(const float* x, size_t zeilen, size_t breite, size_t schritt) {
  std::vector<float> reihen(zeilen / schritt * breite * 3);
  for (size_t i = 0; i < zeilen / schritt; ++i)
    for (size_t k = 0; k < 3; ++k) {
      const size_t j = i * schritt + k;  // one further than the row that is meant
      if (j == 0 || j > zeilen) continue;
      for (size_t c = 0; c < breite; ++c) reihen[(i * breite + c) * 3 + k] = x[(j - 1) * breite + c];
    }
  return reihen;
}

// Adds to each moment a pattern that tells when it is.
void plaetze_geben(std::vector<float>& x, size_t breite) {
  const size_t haelfte = breite / 2;
  for (size_t c = 0; c < haelfte; ++c) {
    const double langsam = std::exp(-std::log(10000.0) * static_cast<double>(c) /
                                    std::max(1.0, static_cast<double>(haelfte) - 1));
    for (size_t i = 0; i < momente; ++i) {
      const double winkel = static_cast<double>(i) * langsam;
      x[i * breite + c] += static_cast<float>(std::sin(winkel));
      x[i * breite + haelfte + c] += static_cast<float>(std::cos(winkel));
    }
  }
}

}  // namespace

// Finds the parts of the network by their names.
struct Netz::Leser {
  const Gewichte& gewichte;
  size_t breite;

  // One member after the other: g++ 12 forgets to free a half-filled initialiser that TRY leaves.
  base::Result<Norm> norm(const std::string& name) const {
    Norm norm;
    norm.gewichte = TRY(gewichte.reihe(name + ".weight", breite));
    norm.versatz = TRY(gewichte.reihe(name + ".bias", breite));
    return norm;
  }
  base::Result<Linear> linear(const std::string& name, size_t zeilen, size_t spalten,
                              bool mit_versatz = true) const {
    Linear linear;
    linear.gewichte = TRY(gewichte.matrix(name + ".weight", zeilen, spalten));
    if (mit_versatz) linear.versatz = TRY(gewichte.reihe(name + ".bias", zeilen));
    return linear;
  }
  base::Result<Aufmerksamkeit> aufmerksamkeit(const std::string& name) const {
    Aufmerksamkeit a;
    a.norm = TRY(norm(name + "_layer_norm"));
    a.q = TRY(linear(name + ".q_proj", breite, breite));
    a.k = TRY(linear(name + ".k_proj", breite, breite, false));
    a.v = TRY(linear(name + ".v_proj", breite, breite));
    a.ergebnis = TRY(linear(name + ".out_proj", breite, breite));
    return a;
  }
  base::Result<std::vector<Schicht>> schichten(const std::string& name, size_t anzahl, size_t innen,
                                               bool hoert) const {
    std::vector<Schicht> alle;
    for (size_t i = 0; i < anzahl; ++i) {
      const std::string eine = name + ".layers." + std::to_string(i);
      Schicht schicht;
      schicht.selbst = TRY(aufmerksamkeit(eine + ".self_attn"));
      if (!hoert) schicht.gehoert = TRY(aufmerksamkeit(eine + ".encoder_attn"));
      schicht.norm = TRY(norm(eine + ".final_layer_norm"));
      schicht.hin = TRY(linear(eine + ".fc1", innen, breite));
      schicht.zurueck = TRY(linear(eine + ".fc2", breite, innen));
      alle.push_back(std::move(schicht));
    }
    return alle;
  }
};

base::Result<Netz> Netz::bauen(Gewichte gewichte, const Aufbau& a) {
  for (const uint32_t koepfe : {a.encoder_attention_heads, a.decoder_attention_heads})
    if (koepfe == 0 || a.d_model == 0 || a.d_model % koepfe != 0 || a.d_model % 2 != 0)
      return std::unexpected("d_model " + std::to_string(a.d_model) + " passt nicht zu " +
                             std::to_string(koepfe) + " attention_heads");
  Netz netz(std::move(gewichte));
  const Leser leser{netz.gewichte_, a.d_model};
  const std::string hoerer = "model.encoder", schreiber = "model.decoder";
  netz.breite_ = a.d_model;
  netz.hoerkoepfe_ = a.encoder_attention_heads;
  netz.schreibkoepfe_ = a.decoder_attention_heads;
  netz.erste_faltung_ = TRY(leser.linear(hoerer + ".conv1", a.d_model, size_t{a.num_mel_bins} * 3));
  netz.zweite_faltung_ = TRY(leser.linear(hoerer + ".conv2", a.d_model, size_t{a.d_model} * 3));
  netz.hoerer_ = TRY(leser.schichten(hoerer, a.encoder_layers, a.encoder_ffn_dim, true));
  netz.gehoert_ = TRY(leser.norm(hoerer + ".layer_norm"));
  netz.stuecke_ = {TRY(netz.gewichte_.matrix(schreiber + ".embed_tokens.weight", a.vocab_size, a.d_model)),
                   {}};
  netz.plaetze_ =
      TRY(netz.gewichte_.matrix(schreiber + ".embed_positions.weight", a.max_target_positions, a.d_model));
  netz.schreiber_ = TRY(leser.schichten(schreiber, a.decoder_layers, a.decoder_ffn_dim, false));
  netz.geschrieben_ = TRY(leser.norm(schreiber + ".layer_norm"));
  return netz;
}

void Netz::nachdenken(Kerne& kerne, const Schicht& schicht, std::vector<float>& x, size_t zeilen) {
  std::vector<float> y(x.size()), innen(zeilen * schicht.hin.gewichte.zeilen);
  normieren(schicht.norm, x.data(), zeilen, y.data());
  linear(kerne, schicht.hin, y.data(), zeilen, innen.data(), Danach::gelu);
  linear_dazu(kerne, schicht.zurueck, innen.data(), zeilen, x.data());
}

Netz::Mitschrift Netz::hoeren(Kerne& kerne, const float* bilder) const {
  const size_t tonlagen = erste_faltung_.gewichte.spalten / 3;
  std::vector<float> klang(fenster_bilder * breite_), x(momente * breite_);
  linear(kerne, erste_faltung_, nachbarn(bilder, fenster_bilder, tonlagen, 1).data(), fenster_bilder,
         klang.data(), Danach::gelu);
  linear(kerne, zweite_faltung_, nachbarn(klang.data(), fenster_bilder, breite_, 2).data(), momente, x.data(),
         Danach::gelu);
  plaetze_geben(x, breite_);

  std::vector<float> y(x.size()), q(x.size()), k(x.size()), v(x.size());
  for (const Schicht& schicht : hoerer_) {
    const Aufmerksamkeit& a = schicht.selbst;
    normieren(a.norm, x.data(), momente, y.data());
    linear(kerne, a.q, y.data(), momente, q.data());
    linear(kerne, a.k, y.data(), momente, k.data());
    linear(kerne, a.v, y.data(), momente, v.data());
    aufmerksamkeit(kerne, {q.data(), k.data(), v.data(), momente, momente, hoerkoepfe_, breite_}, y.data());
    linear_dazu(kerne, a.ergebnis, y.data(), momente, x.data());
    nachdenken(kerne, schicht, x, momente);
  }
  normieren(gehoert_, x.data(), momente, y.data());

  Mitschrift mitschrift;
  for (const Schicht& schicht : schreiber_) {
    auto& m = mitschrift.schichten.emplace_back();
    m.gehoert_k.resize(y.size());
    m.gehoert_v.resize(y.size());
    linear(kerne, schicht.gehoert->k, y.data(), momente, m.gehoert_k.data());
    linear(kerne, schicht.gehoert->v, y.data(), momente, m.gehoert_v.data());
  }
  return mitschrift;
}

base::Result<void> Netz::schreiben(Kerne& kerne, Mitschrift& m, uint32_t stueck) const {
  if (stueck >= stuecke_.gewichte.zeilen)
    return std::unexpected("das Netz kennt kein Wort " + std::to_string(stueck));
  if (m.laenge >= plaetze_.zeilen)
    return std::unexpected("das Netz schreibt höchstens " + std::to_string(plaetze_.zeilen) + " Wörter");
  std::vector<float> x(breite_), y(breite_), q(breite_);
  stuecke_.gewichte.auspacken(stueck, 1, x.data());
  plaetze_.auspacken(m.laenge++, 1, y.data());
  std::ranges::transform(x, y, x.begin(), std::plus());

  for (size_t i = 0; i < schreiber_.size(); ++i) {
    const Schicht& schicht = schreiber_[i];
    Mitschrift::Schicht& bisher = m.schichten[i];
    const size_t neu = bisher.geschrieben_k.size();
    bisher.geschrieben_k.resize(neu + breite_);
    bisher.geschrieben_v.resize(neu + breite_);
    const Aufmerksamkeit& a = schicht.selbst;
    normieren(a.norm, x.data(), 1, y.data());
    linear(kerne, a.q, y.data(), 1, q.data());
    linear(kerne, a.k, y.data(), 1, bisher.geschrieben_k.data() + neu);
    linear(kerne, a.v, y.data(), 1, bisher.geschrieben_v.data() + neu);
    aufmerksamkeit(kerne,
                   {q.data(), bisher.geschrieben_k.data(), bisher.geschrieben_v.data(), 1, m.laenge,
                    schreibkoepfe_, breite_},
                   y.data());
    linear_dazu(kerne, a.ergebnis, y.data(), 1, x.data());

    const Aufmerksamkeit& g = *schicht.gehoert;
    normieren(g.norm, x.data(), 1, y.data());
    linear(kerne, g.q, y.data(), 1, q.data());
    aufmerksamkeit(
        kerne,
        {q.data(), bisher.gehoert_k.data(), bisher.gehoert_v.data(), 1, momente, schreibkoepfe_, breite_},
        y.data());
    linear_dazu(kerne, g.ergebnis, y.data(), 1, x.data());
    nachdenken(kerne, schicht, x, 1);
  }
  m.zuletzt = std::move(x);
  return {};
}

std::vector<float> Netz::naechstes(Kerne& kerne, const Mitschrift& mitschrift) const {
  std::vector<float> x(breite_), logits(stuecke_.gewichte.zeilen);
  normieren(geschrieben_, mitschrift.zuletzt.data(), 1, x.data());
  linear(kerne, stuecke_, x.data(), 1, logits.data());
  return logits;
}

}  // namespace tamrek_diktat
