#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "base/result.h"
#include "diktat/kerne.h"

// The arithmetic of the network. Matrices lie in memory row after row.
namespace tamrek_diktat {

// A matrix as it lies in the model's file, at any address; no number of it is copied before it is needed.
struct Matrix {
  enum class Zahl : uint8_t { f32, f16, bf16 };
  static size_t breite(Zahl zahl) { return zahl == Zahl::f32 ? 4 : 2; }

  const char* daten = nullptr;
  Zahl zahl = Zahl::f32;
  size_t zeilen = 0, spalten = 0;

  void auspacken(size_t zeile, size_t anzahl, float* ziel) const;  // whole rows
};

// A row of numbers times the matrix, plus an offset where there is one.
struct Linear {
  Matrix gewichte;
  std::vector<float> versatz;
};

struct Norm {
  std::vector<float> gewichte, versatz;
};

// Loads the library for products of matrices. Must be called before anything below; again does no harm.
base::Result<void> rechenwerk_laden();

enum class Danach : uint8_t { nichts, gelu };
// ziel = x times the matrix, for so many rows of x.
void linear(Kerne& kerne, const Linear& schicht, const float* x, size_t zeilen, float* ziel,
            Danach danach = Danach::nichts);
// The same, added to what stands there.
void linear_dazu(Kerne& kerne, const Linear& schicht, const float* x, size_t zeilen, float* ziel);

void normieren(const Norm& norm, const float* x, size_t zeilen, float* ziel);

// Each row of q looks at all rows of k, and gets their v by how well they match; each head by itself.
struct Blick {
  const float *q, *k, *v;
  size_t zeilen, laenge;  // of q; of k and v
  size_t koepfe, breite;  // of a whole row
};
void aufmerksamkeit(Kerne& kerne, const Blick& blick, float* ziel);

// ziel[m × n] = a[m × k] · b[k × n], in double precision.
void produkt(const double* a, const double* b, double* ziel, size_t m, size_t k, size_t n);

}  // namespace tamrek_diktat
