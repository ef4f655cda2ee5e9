#include "diktat/rechnen.h"

#include <cblas.h>
#include <dlfcn.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "base/result.h"

// The same function for several generations of processors; the right one is chosen when the program starts,
// which is too early for the sanitizers.
#if defined(__x86_64__) && !defined(__SANITIZE_THREAD__) && !defined(__SANITIZE_ADDRESS__)
#define JE_PROZESSOR __attribute__((target_clones("avx512f", "avx2", "default")))
#else
#define JE_PROZESSOR
#endif
#define IMMER_HINEIN [[gnu::always_inline]] inline

namespace tamrek_diktat {
namespace {

decltype(&cblas_sgemm) sgemm = nullptr;
decltype(&cblas_dgemm) dgemm = nullptr;

// ---- numbers of the file

template <Matrix::Zahl zahl>
IMMER_HINEIN float wert(const char* daten, size_t i) {
  if constexpr (zahl == Matrix::Zahl::f32) {
    float w;
    std::memcpy(&w, daten + 4 * i, 4);
    return w;
  } else {
    uint16_t w;
    std::memcpy(&w, daten + 2 * i, 2);
    if constexpr (zahl == Matrix::Zahl::bf16) {
      return std::bit_cast<float>(uint32_t{w} << 16);
    } else {
      // Exponents are moved from a bias of 15 to one of 127. The smallest numbers have no leading one.
      const uint32_t betrag = uint32_t{w & 0x7fffU} << 13;
      const float gross = std::bit_cast<float>(betrag + (112U << 23));
      const float klein = std::bit_cast<float>(betrag + (113U << 23)) - 0x1p-14F;
      const uint32_t ohne_vorzeichen = std::bit_cast<uint32_t>(betrag < (1U << 23) ? klein : gross);
      return std::bit_cast<float>(ohne_vorzeichen | uint32_t{w & 0x8000U} << 16);
    }
  }
}

template <Matrix::Zahl zahl>
IMMER_HINEIN void auspacken_als(const char* daten, size_t anzahl, float* ziel) {
  for (size_t i = 0; i < anzahl; ++i) ziel[i] = wert<zahl>(daten, i);
}

template <Matrix::Zahl zahl>
IMMER_HINEIN float skalarprodukt(const char* daten, const float* x, size_t anzahl) {
  float summe = 0;
#pragma omp simd reduction(+ : summe)
  for (size_t i = 0; i < anzahl; ++i) summe += wert<zahl>(daten, i) * x[i];
  return summe;
}

JE_PROZESSOR void auspacken_f16(const char* daten, size_t anzahl, float* ziel) {
  auspacken_als<Matrix::Zahl::f16>(daten, anzahl, ziel);
}
JE_PROZESSOR void auspacken_bf16(const char* daten, size_t anzahl, float* ziel) {
  auspacken_als<Matrix::Zahl::bf16>(daten, anzahl, ziel);
}
JE_PROZESSOR float produkt_f32(const char* daten, const float* x, size_t anzahl) {
  return skalarprodukt<Matrix::Zahl::f32>(daten, x, anzahl);
}
JE_PROZESSOR float produkt_f16(const char* daten, const float* x, size_t anzahl) {
  return skalarprodukt<Matrix::Zahl::f16>(daten, x, anzahl);
}
JE_PROZESSOR float produkt_bf16(const char* daten, const float* x, size_t anzahl) {
  return skalarprodukt<Matrix::Zahl::bf16>(daten, x, anzahl);
}

// ---- functions of single numbers, for the compiler to do many at a time; right to about 1e-7

IMMER_HINEIN float e_hoch(float x) {  // x <= 0
  x = x < -87 ? -87 : x;
  const float rund = 12582912;  // adding it leaves no room for a fraction
  const float mit = x * 1.44269504F + rund;
  const float n = mit - rund;
  const float r = x - n * 0.693359375F + n * 2.12194440e-4F;
  const float hinten =
      ((1.9875691500e-4F * r + 1.3981999507e-3F) * r + 8.3334519073e-3F) * r + 4.1665795894e-2F;
  const float p = (((hinten * r + 1.6666665459e-1F) * r + 0.5F) * r + 1) * r + 1;
  return std::bit_cast<float>(std::bit_cast<uint32_t>(p) + (std::bit_cast<uint32_t>(mit) << 23));
}

JE_PROZESSOR void gelu(float* x, size_t anzahl) {
  for (size_t i = 0; i < anzahl; ++i) {
    const float z = std::abs(x[i]) * 0.70710678F;
    const float t = 1 / (1 + 0.3275911F * z);
    const float rest =
        ((((1.061405429F * t - 1.453152027F) * t + 1.421413741F) * t - 0.284496736F) * t + 0.254829592F) * t *
        e_hoch(-z * z);
    // Half of 1 + erf, the distribution function; `rest` is what erf lacks to 1.
    x[i] *= x[i] < 0 ? 0.5F * rest : 1 - 0.5F * rest;
  }
}

JE_PROZESSOR void softmax(float* x, size_t anzahl) {
  float groesster = x[0];
#pragma omp simd reduction(max : groesster)
  for (size_t i = 0; i < anzahl; ++i) groesster = x[i] > groesster ? x[i] : groesster;
  float summe = 0;
#pragma omp simd reduction(+ : summe)
  for (size_t i = 0; i < anzahl; ++i) {
    x[i] = e_hoch(x[i] - groesster);
    summe += x[i];
  }
  const float faktor = 1 / summe;
  for (size_t i = 0; i < anzahl; ++i) x[i] *= faktor;
}

// One head of one row. A product of matrices would first copy all that it looks at.
JE_PROZESSOR void einer_blickt(const Blick& b, size_t spalte, size_t kopf, float faktor, float* passt,
                               float* ziel) {
  for (size_t j = 0; j < b.laenge; ++j) {
    const float *q = b.q + spalte, *k = b.k + j * b.breite + spalte;
    float summe = 0;
#pragma omp simd reduction(+ : summe)
    for (size_t c = 0; c < kopf; ++c) summe += q[c] * k[c];
    passt[j] = summe * faktor;
  }
  softmax(passt, b.laenge);
  std::fill_n(ziel + spalte, kopf, 0.F);
  for (size_t j = 0; j < b.laenge; ++j) {
    const float* v = b.v + j * b.breite + spalte;
    for (size_t c = 0; c < kopf; ++c) ziel[spalte + c] += passt[j] * v[c];
  }
}

JE_PROZESSOR void dazu(float* ziel, const float* x, size_t anzahl) {
  for (size_t i = 0; i < anzahl; ++i) ziel[i] += x[i];
}

JE_PROZESSOR void normieren(const float* x, const float* gewichte, const float* versatz, size_t anzahl,
                            float* ziel) {
  float summe = 0, quadrate = 0;
#pragma omp simd reduction(+ : summe)
  for (size_t i = 0; i < anzahl; ++i) summe += x[i];
  const float mittel = summe / static_cast<float>(anzahl);
#pragma omp simd reduction(+ : quadrate)
  for (size_t i = 0; i < anzahl; ++i) quadrate += (x[i] - mittel) * (x[i] - mittel);
  const float faktor = 1 / std::sqrt(quadrate / static_cast<float>(anzahl) + 1e-5F);
  for (size_t i = 0; i < anzahl; ++i) ziel[i] = (x[i] - mittel) * faktor * gewichte[i] + versatz[i];
}

// ---- matrices

size_t teile(size_t ganzes, size_t teil) {
  return (ganzes + teil - 1) / teil;
}

// One row: every weight is needed once, so reading them takes longest.
void zeile_mal(Kerne& kerne, const Linear& schicht, const float* x, float* ziel, bool dazu) {
  const Matrix& m = schicht.gewichte;
  const size_t zeile = m.spalten * Matrix::breite(m.zahl);
  const auto produkt = m.zahl == Matrix::Zahl::f32   ? produkt_f32
                       : m.zahl == Matrix::Zahl::f16 ? produkt_f16
                                                     : produkt_bf16;
  const size_t auf_einmal = std::max<size_t>(1, 500'000 / zeile);  // less isn't worth waking another core
  kerne.fuer(teile(m.zeilen, auf_einmal), [&](size_t teil) {
    const size_t ende = std::min(m.zeilen, (teil + 1) * auf_einmal);
    for (size_t i = teil * auf_einmal; i < ende; ++i) {
      const float summe =
          produkt(m.daten + i * zeile, x, m.spalten) + (schicht.versatz.empty() ? 0 : schicht.versatz[i]);
      ziel[i] = dazu ? ziel[i] + summe : summe;
    }
  });
}

void zeilen_mal(Kerne& kerne, const Linear& schicht, const float* x, size_t zeilen, float* ziel,
                bool dazu_zaehlen, Danach danach) {
  constexpr size_t hoch = 256, breit = 128;
  const Matrix& m = schicht.gewichte;
  const size_t nebeneinander = teile(m.zeilen, breit);
  kerne.fuer(nebeneinander * teile(zeilen, hoch), [&](size_t teil) {
    const size_t spalte = teil % nebeneinander * breit, zeile = teil / nebeneinander * hoch;
    const size_t n = std::min(breit, m.zeilen - spalte), t = std::min(hoch, zeilen - zeile);
    thread_local std::vector<float> gewichte;
    gewichte.resize(n * m.spalten);
    m.auspacken(spalte, n, gewichte.data());
    float* ecke = ziel + zeile * m.zeilen + spalte;
    sgemm(CblasRowMajor, CblasNoTrans, CblasTrans, static_cast<int>(t), static_cast<int>(n),
          static_cast<int>(m.spalten), 1, x + zeile * m.spalten, static_cast<int>(m.spalten), gewichte.data(),
          static_cast<int>(m.spalten), dazu_zaehlen ? 1 : 0, ecke, static_cast<int>(m.zeilen));
    for (size_t i = 0; i < t; ++i) {
      if (!schicht.versatz.empty()) dazu(ecke + i * m.zeilen, schicht.versatz.data() + spalte, n);
      if (danach == Danach::gelu) gelu(ecke + i * m.zeilen, n);
    }
  });
}

}  // namespace

base::Result<void> rechenwerk_laden() {
  if (dgemm) return {};
  // The work is shared out here, in Kerne. Threads of the library's own would come on top.
  setenv("OPENBLAS_NUM_THREADS", "1", 1);
  void* bibliothek = dlopen("libopenblas.so.0", RTLD_NOW | RTLD_LOCAL);
  if (!bibliothek) return std::unexpected(dlerror());
  sgemm = reinterpret_cast<decltype(sgemm)>(dlsym(bibliothek, "cblas_sgemm"));
  dgemm = reinterpret_cast<decltype(dgemm)>(dlsym(bibliothek, "cblas_dgemm"));
  if (!sgemm || !dgemm) return std::unexpected("libopenblas.so.0: cblas_sgemm");
  return {};
}

void Matrix::auspacken(size_t zeile, size_t anzahl, float* ziel) const {
  const char* ab = daten + zeile * spalten * breite(zahl);
  anzahl *= spalten;
  if (zahl == Zahl::f32)
    std::memcpy(ziel, ab, 4 * anzahl);
  else if (zahl == Zahl::f16)
    auspacken_f16(ab, anzahl, ziel);
  else
    auspacken_bf16(ab, anzahl, ziel);
}

void linear(Kerne& kerne, const Linear& schicht, const float* x, size_t zeilen, float* ziel, Danach danach) {
  if (zeilen > 1) return zeilen_mal(kerne, schicht, x, zeilen, ziel, false, danach);
  zeile_mal(kerne, schicht, x, ziel, false);
  if (danach == Danach::gelu) gelu(ziel, schicht.gewichte.zeilen);
}

void linear_dazu(Kerne& kerne, const Linear& schicht, const float* x, size_t zeilen, float* ziel) {
  if (zeilen > 1) return zeilen_mal(kerne, schicht, x, zeilen, ziel, true, Danach::nichts);
  zeile_mal(kerne, schicht, x, ziel, true);
}

void normieren(const Norm& norm, const float* x, size_t zeilen, float* ziel) {
  const size_t breite = norm.gewichte.size();
  for (size_t i = 0; i < zeilen; ++i)
    normieren(x + i * breite, norm.gewichte.data(), norm.versatz.data(), breite, ziel + i * breite);
}

void aufmerksamkeit(Kerne& kerne, const Blick& b, float* ziel) {
  constexpr size_t hoch = 128;
  const size_t kopf = b.breite / b.koepfe;
  const int abstand = static_cast<int>(b.breite), laenge = static_cast<int>(b.laenge),
            k = static_cast<int>(kopf);
  const float faktor = 1 / std::sqrt(static_cast<float>(kopf));
  kerne.fuer(b.koepfe * teile(b.zeilen, hoch), [&](size_t teil) {
    const size_t ab = teil / b.koepfe * hoch * b.breite + teil % b.koepfe * kopf;
    const size_t zeilen = std::min(hoch, b.zeilen - teil / b.koepfe * hoch);
    const size_t spalte = teil % b.koepfe * kopf;
    thread_local std::vector<float> passt;
    passt.resize(zeilen * b.laenge);
    if (b.zeilen == 1) return einer_blickt(b, spalte, kopf, faktor, passt.data(), ziel);
    const int m = static_cast<int>(zeilen);
    sgemm(CblasRowMajor, CblasNoTrans, CblasTrans, m, laenge, k, faktor, b.q + ab, abstand, b.k + spalte,
          abstand, 0, passt.data(), laenge);
    for (size_t i = 0; i < zeilen; ++i) softmax(passt.data() + i * b.laenge, b.laenge);
    sgemm(CblasRowMajor, CblasNoTrans, CblasNoTrans, m, k, laenge, 1, passt.data(), laenge, b.v + spalte,
          abstand, 0, ziel + ab, abstand);
  });
}

void produkt(const double* a, const double* b, double* ziel, size_t m, size_t k, size_t n) {
  dgemm(CblasRowMajor, CblasNoTrans, CblasNoTrans, static_cast<int>(m), static_cast<int>(n),
        static_cast<int>(k), 1, a, static_cast<int>(k), b, static_cast<int>(n), 0, ziel, static_cast<int>(n));
}

}  // namespace tamrek_diktat
