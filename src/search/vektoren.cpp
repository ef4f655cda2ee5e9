#include "search/vektoren.h"

#include <algorithm>
#include <fstream>
#include <usearch/index_dense.hpp>

namespace tamrek_search {
namespace {

namespace us = unum::usearch;
using Index = us::index_dense_gt<us::default_key_t, us::default_slot_t>;

constexpr size_t mindestplatz = 1024;

us::scalar_kind_t art(VectorScalar scalar) {
  switch (scalar) {
    case VectorScalar::F16:
      return us::scalar_kind_t::f16_k;
    case VectorScalar::I8:
      return us::scalar_kind_t::i8_k;
    default:
      return us::scalar_kind_t::f32_k;
  }
}

// The library's error throws when nobody takes its message.
std::unexpected<std::string> fehler(us::error_t& error) {
  return std::unexpected(std::string(error.release()));
}

template <class F>
auto gefangen(F&& f) -> decltype(f()) {
  try {
    return f();
  } catch (const std::exception& ausnahme) {
    return std::unexpected(std::string(ausnahme.what()));
  }
}

}  // namespace

struct Vektormenge::Inneres {
  Index index;
  uint64_t breite = 0;

  bool reservieren(size_t anzahl) { return index.try_reserve(us::index_limits_t(anzahl, 1)); }
  Ergebnis<void> passt(const std::vector<float>& vektor) const {
    if (vektor.size() == breite) return {};
    return std::unexpected("vector has " + std::to_string(vektor.size()) + " components instead of " +
                           std::to_string(breite));
  }
};

Vektormenge::Vektormenge(std::unique_ptr<Inneres> inneres) : inneres_(std::move(inneres)) {}
Vektormenge::Vektormenge(Vektormenge&&) noexcept = default;
Vektormenge& Vektormenge::operator=(Vektormenge&&) noexcept = default;
Vektormenge::~Vektormenge() = default;

Vektormenge::Ergebnis<Vektormenge> Vektormenge::neu(uint64_t breite, VectorScalar scalar) {
  return gefangen([&]() -> Ergebnis<Vektormenge> {
    auto zustand = Index::make(us::metric_punned_t(breite, us::metric_kind_t::cos_k, art(scalar)));
    if (!zustand) return fehler(zustand.error);
    auto inneres = std::make_unique<Inneres>(std::move(zustand.index), breite);
    if (!inneres->reservieren(mindestplatz)) return std::unexpected("out of memory");
    return Vektormenge(std::move(inneres));
  });
}

uint64_t Vektormenge::size() const {
  return inneres_->index.size();
}
bool Vektormenge::contains(uint64_t label) const {
  return inneres_->index.contains(label);
}

Vektormenge::Ergebnis<void> Vektormenge::add(uint64_t label, const std::vector<float>& vektor) {
  return gefangen([&]() -> Ergebnis<void> {
    if (auto passt = inneres_->passt(vektor); !passt) return passt;
    Index& index = inneres_->index;
    if (index.size() + 1 >= index.capacity() &&
        !inneres_->reservieren(std::max(mindestplatz, 2 * index.capacity())))
      return std::unexpected("out of memory");
    auto ergebnis = index.add(label, vektor.data());
    if (!ergebnis) return fehler(ergebnis.error);
    return {};
  });
}

Vektormenge::Ergebnis<void> Vektormenge::remove(uint64_t label) {
  return gefangen([&]() -> Ergebnis<void> {
    auto ergebnis = inneres_->index.remove(label);
    if (!ergebnis) return fehler(ergebnis.error);
    return {};
  });
}

Vektormenge::Ergebnis<std::vector<float>> Vektormenge::get(uint64_t label) const {
  return gefangen([&]() -> Ergebnis<std::vector<float>> {
    std::vector<float> vektor(inneres_->breite);
    if (!inneres_->index.get(label, vektor.data())) return std::unexpected("no such vector");
    return vektor;
  });
}

Vektormenge::Ergebnis<std::vector<std::pair<uint64_t, float>>> Vektormenge::search(
    const std::vector<float>& query, uint64_t k) const {
  return gefangen([&]() -> Ergebnis<std::vector<std::pair<uint64_t, float>>> {
    if (auto passt = inneres_->passt(query); !passt) return std::unexpected(passt.error());
    auto ergebnis = inneres_->index.search(query.data(), std::min<uint64_t>(k, size()));
    if (!ergebnis) return fehler(ergebnis.error);
    std::vector<std::pair<uint64_t, float>> treffer;
    for (size_t i = 0; i < ergebnis.size(); ++i)
      treffer.emplace_back(uint64_t{ergebnis[i].member.key}, ergebnis[i].distance);
    return treffer;
  });
}

Vektormenge::Ergebnis<void> Vektormenge::save(const std::filesystem::path& pfad) const {
  return gefangen([&]() -> Ergebnis<void> {
    auto ergebnis = inneres_->index.save(pfad.c_str());
    if (!ergebnis) return fehler(ergebnis.error);
    return {};
  });
}

Vektormenge::Ergebnis<void> Vektormenge::load(const std::filesystem::path& pfad) {
  return gefangen([&]() -> Ergebnis<void> {
    // The file begins with the number of vectors and the bytes of each. The library believes both, whatever
    // the file's length and the width that our vectors have.
    uint32_t masse[2] = {};
    std::ifstream datei(pfad, std::ios::binary);
    if (!datei.read(reinterpret_cast<char*>(masse), sizeof masse)) return std::unexpected("file too short");
    const uint64_t zeile = inneres_->index.metric().bytes_per_vector();
    if (masse[1] != zeile && masse[0] != 0) return std::unexpected("vectors of another width");
    if (uint64_t{masse[0]} * masse[1] > std::filesystem::file_size(pfad))
      return std::unexpected("file too short");
    auto ergebnis = inneres_->index.load(pfad.c_str());
    if (!ergebnis) return fehler(ergebnis.error);
    const auto& index = inneres_->index;
    if (index.dimensions() != inneres_->breite || index.metric().metric_kind() != us::metric_kind_t::cos_k)
      return std::unexpected("vectors of another width");
    if (!inneres_->reservieren(index.size() + mindestplatz))
      return std::unexpected("out of memory");
    return {};
  });
}

}  // namespace tamrek_search
