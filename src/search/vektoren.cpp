#include "search/vektoren.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <usearch/index_dense.hpp>

#include "base/result.h"

namespace tamrek_search {
namespace {

namespace us = unum::usearch;
using Index = us::index_dense_gt<us::default_key_t, us::default_slot_t>;

constexpr size_t mindestplatz = 1024;
// Up to so many vectors all are compared, which takes three milliseconds at most: the library's graph can
// lose the way to a vector when others around it are replaced.
constexpr size_t alle_vergleichen = 4096;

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

// A file's bytes at an address. What is read stays the system's to keep or to drop; what is written goes into
// memory of our own and never into the file.
class Abbild {
public:
  Abbild() = default;
  explicit Abbild(const std::filesystem::path& pfad) {
    const int datei = ::open(pfad.c_str(), O_RDONLY | O_CLOEXEC);
    struct stat angaben = {};
    if (datei >= 0 && fstat(datei, &angaben) == 0 && angaben.st_size > 0) {
      laenge_ = static_cast<size_t>(angaben.st_size);
      void* ort = mmap(nullptr, laenge_, PROT_READ | PROT_WRITE, MAP_PRIVATE, datei, 0);
      if (ort != MAP_FAILED) ort_ = static_cast<char*>(ort);
    }
    if (datei >= 0) ::close(datei);
  }
  Abbild(Abbild&& anderes) noexcept { *this = std::move(anderes); }
  Abbild& operator=(Abbild&& anderes) noexcept {
    std::swap(ort_, anderes.ort_);
    std::swap(laenge_, anderes.laenge_);
    return *this;
  }
  ~Abbild() {
    if (ort_) munmap(ort_, laenge_);
  }

  char* ort() const { return ort_; }
  size_t laenge() const { return ort_ ? laenge_ : 0; }
  // Gives back what the file still holds. The system keeps it as long as there is room, so reading it again
  // costs next to nothing.
  void vergessen() const {
    if (!ort_) return;
    const auto seite = static_cast<size_t>(sysconf(_SC_PAGESIZE));
    std::vector<uint64_t> seiten(1024);
    const int seitentafel = ::open("/proc/self/pagemap", O_RDONLY | O_CLOEXEC);
    for (size_t ab = 0; seitentafel >= 0 && ab < laenge_; ab += seiten.size() * seite) {
      const auto stelle =
          static_cast<off_t>((reinterpret_cast<uintptr_t>(ort_) + ab) / seite * sizeof(uint64_t));
      const ssize_t gelesen = pread(seitentafel, seiten.data(), seiten.size() * sizeof(uint64_t), stelle);
      const auto anzahl = std::min(static_cast<size_t>(std::max<ssize_t>(gelesen, 0)) / sizeof(uint64_t),
                                   (laenge_ - ab + seite - 1) / seite);
      // A call for each page would take longer than all the rest of loading.
      for (size_t i = 0, bis = 0; i < anzahl; i = bis + 1) {
        for (bis = i; bis < anzahl && seiten[bis] & unveraendert;) ++bis;
        if (bis > i) madvise(ort_ + ab + i * seite, (bis - i) * seite, MADV_DONTNEED);
      }
    }
    if (seitentafel >= 0) ::close(seitentafel);
  }

  template <class T>
  std::optional<T> zahl(uint64_t stelle) const {
    T zahl;
    if (stelle > laenge() || laenge() - stelle < sizeof zahl) return {};
    std::memcpy(&zahl, ort_ + stelle, sizeof zahl);
    return zahl;
  }

private:
  // How the system marks a page that belongs to the file. What was written belongs to the process.
  static constexpr uint64_t unveraendert = uint64_t{1} << 61;

  char* ort_ = nullptr;
  size_t laenge_ = 0;
};

}  // namespace

struct Vektormenge::Inneres {
  Index index;
  uint64_t breite = 0;
  Abbild abbild = {};  // holds the vectors that were loaded
  // At most so many places of the library's table of numbers were ever in use. What is removed leaves its
  // mark there, and without a place that never had one the library looks for ever. Only growing clears the
  // marks.
  size_t benutzt = 0;

  bool reservieren(size_t anzahl) {
    benutzt = index.size();
    return index.try_reserve(us::index_limits_t(anzahl, 1));
  }
  base::Result<void> passt(const std::vector<float>& vektor) const {
    if (vektor.size() == breite) return {};
    return std::unexpected("vector has " + std::to_string(vektor.size()) + " components instead of " +
                           std::to_string(breite));
  }
};

Vektormenge::Vektormenge(std::unique_ptr<Inneres> inneres) : inneres_(std::move(inneres)) {}
Vektormenge::Vektormenge(Vektormenge&&) noexcept = default;
Vektormenge& Vektormenge::operator=(Vektormenge&&) noexcept = default;
Vektormenge::~Vektormenge() = default;

base::Result<Vektormenge> Vektormenge::neu(uint64_t breite, VectorScalar scalar) {
  return gefangen([&]() -> base::Result<Vektormenge> {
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

uint64_t Vektormenge::luecken() const {
  return inneres_->index.stats(0).nodes - size();
}

base::Result<void> Vektormenge::add(uint64_t label, const std::vector<float>& vektor) {
  return gefangen([&]() -> base::Result<void> {
    if (auto passt = inneres_->passt(vektor); !passt) return passt;
    Index& index = inneres_->index;
    if (++inneres_->benutzt >= index.capacity() &&
        !inneres_->reservieren(std::max(mindestplatz, 2 * index.capacity())))
      return std::unexpected("out of memory");
    auto ergebnis = index.add(label, vektor.data());
    if (!ergebnis) return fehler(ergebnis.error);
    return {};
  });
}

base::Result<void> Vektormenge::remove(uint64_t label) {
  return gefangen([&]() -> base::Result<void> {
    auto ergebnis = inneres_->index.remove(label);
    if (!ergebnis) return fehler(ergebnis.error);
    return {};
  });
}

base::Result<std::vector<float>> Vektormenge::get(uint64_t label) const {
  return gefangen([&]() -> base::Result<std::vector<float>> {
    std::vector<float> vektor(inneres_->breite);
    if (!inneres_->index.get(label, vektor.data())) return std::unexpected("no such vector");
    return vektor;
  });
}

base::Result<std::vector<std::pair<uint64_t, float>>> Vektormenge::search(const std::vector<float>& query,
                                                                          uint64_t k) const {
  return gefangen([&]() -> base::Result<std::vector<std::pair<uint64_t, float>>> {
    if (auto passt = inneres_->passt(query); !passt) return std::unexpected(passt.error());
    auto ergebnis = inneres_->index.search(query.data(), std::min<uint64_t>(k, size()), Index::any_thread(),
                                           /*exact=*/size() <= alle_vergleichen);
    if (!ergebnis) return fehler(ergebnis.error);
    std::vector<std::pair<uint64_t, float>> treffer;
    for (size_t i = 0; i < ergebnis.size(); ++i)
      treffer.emplace_back(uint64_t{ergebnis[i].member.key}, ergebnis[i].distance);
    return treffer;
  });
}

base::Result<void> Vektormenge::save(const std::filesystem::path& pfad) const {
  return gefangen([&]() -> base::Result<void> {
    auto ergebnis = inneres_->index.save(pfad.c_str());
    if (!ergebnis) return fehler(ergebnis.error);
    return {};
  });
}

void Vektormenge::ruhen() const {
  inneres_->abbild.vergessen();
}

// The vectors, by far the largest part of most files, stay in the file; only the ways between them are
// copied.
base::Result<void> Vektormenge::load(const std::filesystem::path& pfad) {
  return gefangen([&]() -> base::Result<void> {
    // The file begins with the number of vectors and the bytes of each. Behind the vectors comes a head, and
    // then the number again with two bytes for each. The library believes all of it, whatever the file's
    // length and the width that our vectors have.
    Abbild abbild(pfad);
    const auto anzahl = abbild.zahl<uint32_t>(0), zeile = abbild.zahl<uint32_t>(4);
    if (!anzahl || !zeile) return std::unexpected("file too short");
    if (*zeile != inneres_->index.metric().bytes_per_vector() && *anzahl != 0)
      return std::unexpected("vectors of another width");
    const uint64_t wege = 8 + uint64_t{*anzahl} * *zeile + sizeof(us::index_dense_head_buffer_t);
    const auto nochmals = abbild.zahl<uint64_t>(wege);
    if (!nochmals || abbild.laenge() - wege < sizeof(us::index_serialized_header_t) + 2 * uint64_t{*anzahl})
      return std::unexpected("file too short");
    if (*nochmals != *anzahl) return std::unexpected("another number of vectors");
    if (*anzahl == 0) return {};

    us::index_dense_config_t teilen;
    teilen.exclude_vectors = true;
    us::index_dense_copy_config_t ohne_vektoren;  // the copy points to the same ones
    ohne_vektoren.force_vector_copy = false;
    auto datei = Index::make(inneres_->index.metric(), teilen);
    if (!datei) return fehler(datei.error);
    auto gelesen = datei.index.view(us::memory_mapped_file_t(abbild.ort(), abbild.laenge()));
    if (!gelesen) return fehler(gelesen.error);
    const auto& index = datei.index;
    if (index.dimensions() != inneres_->breite || index.metric().metric_kind() != us::metric_kind_t::cos_k)
      return std::unexpected("vectors of another width");
    auto kopie = index.copy(ohne_vektoren);
    if (!kopie) return fehler(kopie.error);
    abbild.vergessen();
    inneres_->index = std::move(kopie.index);
    inneres_->abbild = std::move(abbild);
    if (!inneres_->reservieren(inneres_->index.size() + mindestplatz))
      return std::unexpected("out of memory");
    return {};
  });
}

}  // namespace tamrek_search
