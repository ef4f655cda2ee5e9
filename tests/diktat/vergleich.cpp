#include "diktat/vergleich.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace diktat_test {
namespace {

using Reihe = std::vector<double>;
using Reihen = std::vector<Reihe>;

double skalarprodukt(const double* a, const double* b, size_t n) {
  double summe = 0;
  for (size_t i = 0; i < n; ++i) summe += a[i] * b[i];
  return summe;
}

// ---- sound

double hz_aus_mel(double mel) {
  return mel < 15 ? mel / 3 * 200 : 1000 * std::pow(6.4, (mel - 15) / 27);
}

Reihen klangbild(const std::vector<float>& aufnahme, size_t fenster, size_t tonlagen) {
  const int laenge = static_cast<int>(fenster) * 480000;
  Reihe cosinus(400), sinus(400), blende(400);
  for (size_t i = 0; i < 400; ++i) {
    cosinus[i] = std::cos(2 * std::numbers::pi * static_cast<double>(i) / 400);
    sinus[i] = std::sin(2 * std::numbers::pi * static_cast<double>(i) / 400);
    blende[i] = (1 - cosinus[i]) / 2;
  }
  const double oben = 15 + std::log(8.0) / std::log(6.4) * 27;
  Reihe ecken(tonlagen + 2);
  for (size_t i = 0; i < ecken.size(); ++i)
    ecken[i] = hz_aus_mel(oben * static_cast<double>(i) / static_cast<double>(tonlagen + 1));

  Reihen bild(fenster * 3000, Reihe(tonlagen));
  double lautestes = -10;
  for (size_t b = 0; b < bild.size(); ++b) {
    Reihe staerke(201), stueck(400);
    for (int i = 0; i < 400; ++i) {
      int stelle = static_cast<int>(b) * 160 - 200 + i;
      if (stelle < 0) stelle = -stelle;
      if (stelle >= laenge) stelle = 2 * laenge - 2 - stelle;
      const auto s = static_cast<size_t>(stelle), j = static_cast<size_t>(i);
      stueck[j] = s < aufnahme.size() ? aufnahme[s] * blende[j] : 0;
    }
    for (size_t f = 0; f < 201; ++f) {
      double re = 0, im = 0;
      for (size_t i = 0; i < 400; ++i) {
        re += stueck[i] * cosinus[f * i % 400];
        im += stueck[i] * sinus[f * i % 400];
      }
      staerke[f] = re * re + im * im;
    }
    for (size_t m = 0; m < tonlagen; ++m) {
      double summe = 0;
      for (size_t f = 0; f < 201; ++f) {
        const double hz = 40.0 * static_cast<double>(f);
        if (hz <= ecken[m] || hz >= ecken[m + 2]) continue;
        const double hoehe = hz < ecken[m + 1] ? (hz - ecken[m]) / (ecken[m + 1] - ecken[m])
                                               : (ecken[m + 2] - hz) / (ecken[m + 2] - ecken[m + 1]);
        summe += staerke[f] * hoehe * 2 / (ecken[m + 2] - ecken[m]);
      }
      bild[b][m] = std::log10(std::max(summe, 1e-10));
      lautestes = std::max(lautestes, bild[b][m]);
    }
  }
  for (Reihe& reihe : bild)
    for (double& wert : reihe) wert = (std::max(wert, lautestes - 8) + 4) / 4;
  return bild;
}

// ---- the network

struct Netz {
  const Modell& modell;

  const Tensor& tensor(const std::string& name) const { return modell.tensoren.at(name); }

  Reihen linear(const std::string& name, const Reihen& x) const {
    const Tensor& gewichte = tensor(name + ".weight");
    const auto versatz = modell.tensoren.find(name + ".bias");
    Reihen y(x.size(), Reihe(gewichte.form[0]));
    for (size_t i = 0; i < x.size(); ++i)
      for (size_t j = 0; j < y[i].size(); ++j)
        y[i][j] = skalarprodukt(x[i].data(), &gewichte.werte[j * x[i].size()], x[i].size()) +
                  (versatz == modell.tensoren.end() ? 0 : versatz->second.werte[j]);
    return y;
  }

  Reihen norm(const std::string& name, Reihen x) const {
    for (Reihe& reihe : x) {
      double mittel = 0, streuung = 0;
      for (const double wert : reihe) mittel += wert / static_cast<double>(reihe.size());
      for (const double wert : reihe)
        streuung += (wert - mittel) * (wert - mittel) / static_cast<double>(reihe.size());
      for (size_t i = 0; i < reihe.size(); ++i)
        reihe[i] = (reihe[i] - mittel) / std::sqrt(streuung + 1e-5) * tensor(name + ".weight").werte[i] +
                   tensor(name + ".bias").werte[i];
    }
    return x;
  }

  static Reihen gelu(Reihen x) {
    for (Reihe& reihe : x)
      for (double& wert : reihe) wert *= (1 + std::erf(wert / std::numbers::sqrt2)) / 2;
    return x;
  }

  // A convolution over three rows.
  Reihen faltung(const std::string& name, const Reihen& x, size_t schritt) const {
    const Tensor& gewichte = tensor(name + ".weight");
    Reihen y(x.size() / schritt, tensor(name + ".bias").werte);
    for (size_t i = 0; i < y.size(); ++i)
      for (size_t k = 0; k < 3; ++k) {
        if (i * schritt + k == 0 || i * schritt + k > x.size()) continue;
        const Reihe& reihe = x[i * schritt + k - 1];
        for (size_t aus = 0; aus < y[i].size(); ++aus)
          for (size_t ein = 0; ein < reihe.size(); ++ein)
            y[i][aus] += reihe[ein] * gewichte.werte[(aus * reihe.size() + ein) * 3 + k];
      }
    return y;
  }

  Reihen aufmerksamkeit(const std::string& name, const Reihen& x, const Reihen& worauf,
                        bool nur_frueheres) const {
    const Reihen q = linear(name + ".q_proj", x), k = linear(name + ".k_proj", worauf),
                 v = linear(name + ".v_proj", worauf);
    const size_t breite = modell.masse.breite / modell.masse.koepfe;
    Reihen y(x.size(), Reihe(modell.masse.breite));
    for (size_t i = 0; i < x.size(); ++i)
      for (size_t ab = 0; ab < modell.masse.breite; ab += breite) {
        Reihe passt(nur_frueheres ? i + 1 : worauf.size());
        double summe = 0;
        for (size_t j = 0; j < passt.size(); ++j)
          passt[j] = skalarprodukt(&q[i][ab], &k[j][ab], breite) / std::sqrt(static_cast<double>(breite));
        const double groesstes = std::ranges::max(passt);
        for (double& wert : passt) summe += wert = std::exp(wert - groesstes);
        for (size_t j = 0; j < passt.size(); ++j)
          for (size_t c = ab; c < ab + breite; ++c) y[i][c] += passt[j] / summe * v[j][c];
      }
    return linear(name + ".out_proj", y);
  }

  static void dazu(Reihen& x, const Reihen& y) {
    for (size_t i = 0; i < x.size(); ++i)
      for (size_t j = 0; j < x[i].size(); ++j) x[i][j] += y[i][j];
  }

  void schichten(const std::string& teil, Reihen& x, const Reihen* gehoert) const {
    for (size_t i = 0; i < modell.masse.hoerschichten; ++i) {
      const std::string eine = teil + ".layers." + std::to_string(i);
      const Reihen selbst = norm(eine + ".self_attn_layer_norm", x);
      dazu(x, aufmerksamkeit(eine + ".self_attn", selbst, selbst, gehoert != nullptr));
      if (gehoert)
        dazu(x, aufmerksamkeit(eine + ".encoder_attn", norm(eine + ".encoder_attn_layer_norm", x), *gehoert,
                               false));
      dazu(x, linear(eine + ".fc2", gelu(linear(eine + ".fc1", norm(eine + ".final_layer_norm", x)))));
    }
    x = norm(teil + ".layer_norm", std::move(x));
  }

  Reihen hoeren(const Reihen& bild) const {
    Reihen x = gelu(faltung("model.encoder.conv2", gelu(faltung("model.encoder.conv1", bild, 1)), 2));
    const size_t haelfte = modell.masse.breite / 2;
    for (size_t i = 0; i < x.size(); ++i)
      for (size_t c = 0; c < haelfte; ++c) {
        const double winkel = static_cast<double>(i) /
                              std::pow(10000, static_cast<double>(c) / static_cast<double>(haelfte - 1));
        x[i][c] += std::sin(winkel);
        x[i][c + haelfte] += std::cos(winkel);
      }
    schichten("model.encoder", x, nullptr);
    return x;
  }

  Reihe weiter(const std::vector<unsigned>& stuecke, const Reihen& gehoert) const {
    const Tensor &worte = tensor("model.decoder.embed_tokens.weight"),
                 &plaetze = tensor("model.decoder.embed_positions.weight");
    Reihen x(stuecke.size(), Reihe(modell.masse.breite));
    for (size_t i = 0; i < x.size(); ++i)
      for (size_t c = 0; c < modell.masse.breite; ++c)
        x[i][c] =
            worte.werte[stuecke[i] * modell.masse.breite + c] + plaetze.werte[i * modell.masse.breite + c];
    schichten("model.decoder", x, &gehoert);
    Reihe logits(worte.form[0]);
    for (size_t i = 0; i < logits.size(); ++i)
      logits[i] = skalarprodukt(x.back().data(), &worte.werte[i * modell.masse.breite], modell.masse.breite);
    return logits;
  }
};

}  // namespace

std::vector<Niederschrift> niederschreiben(const Modell& modell, const std::vector<float>& aufnahme) {
  const size_t fenster = (aufnahme.size() + 479999) / 480000;
  const Reihen bild = klangbild(aufnahme, fenster, modell.masse.tonlagen);
  const Netz netz{modell};
  std::vector<Niederschrift> alle(fenster);
  for (size_t i = 0; i < fenster; ++i) {
    const auto ab = bild.begin() + static_cast<std::ptrdiff_t>(i * 3000);
    const Reihen gehoert = netz.hoeren(Reihen(ab, ab + 3000));
    std::vector<unsigned> stuecke;
    for (const char* zeichen : {"<|startoftranscript|>", "<|de|>", "<|transcribe|>", "<|notimestamps|>"})
      stuecke.push_back(Modell::nummer(zeichen));
    while (alle[i].stuecke.size() < modell.masse.plaetze / 2) {
      const Reihe& logits = alle[i].logits.emplace_back(netz.weiter(stuecke, gehoert));
      unsigned bestes = 0;
      double bisher = -INFINITY;
      for (unsigned s = 0; s <= Modell::nummer("<|notimestamps|>"); ++s) {
        if (s == Modell::nummer("<|translate|>") ||
            std::ranges::find(modell.unterdrueckt, s) != modell.unterdrueckt.end())
          continue;
        if (logits[s] > bisher) bisher = logits[bestes = s];
      }
      if (bestes == Modell::nummer("<|endoftext|>")) break;
      stuecke.push_back(bestes);
      alle[i].stuecke.push_back(bestes);
    }
  }
  return alle;
}

}  // namespace diktat_test
