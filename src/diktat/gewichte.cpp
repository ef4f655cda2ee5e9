#include "diktat/gewichte.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>

#include "base/record.h"
#include "base/result.h"
#include "base/systemfehler.h"

namespace tamrek_diktat {
namespace {

struct Angabe {
  std::string dtype;
  std::vector<uint64_t> shape, data_offsets;
  FIELDS(dtype, shape, data_offsets)
};

std::string gezeigt(std::string_view name, size_t zeilen, size_t spalten) {
  return std::string(name) + " (" + std::to_string(zeilen) + " × " + std::to_string(spalten) + ")";
}

}  // namespace

base::Result<Gewichte> Gewichte::oeffnen(const std::filesystem::path& datei) {
  const int fd = open(datei.c_str(), O_RDONLY | O_CLOEXEC);
  struct stat angaben {};
  if (fd < 0 || fstat(fd, &angaben) != 0) {
    const std::string grund = base::systemfehler();
    if (fd >= 0) close(fd);
    return std::unexpected(grund);
  }
  const auto laenge = static_cast<size_t>(angaben.st_size);
  void* ort = laenge < 8 ? MAP_FAILED : mmap(nullptr, laenge, PROT_READ, MAP_PRIVATE, fd, 0);
  const std::string grund = laenge < 8 ? "die Datei ist zu kurz" : base::systemfehler();
  close(fd);
  if (ort == MAP_FAILED) return std::unexpected(grund);
  madvise(ort, laenge, MADV_WILLNEED);
  Gewichte gewichte(static_cast<const char*>(ort), laenge);
  TRY(gewichte.kopf_lesen());
  return gewichte;
}

Gewichte::Gewichte(Gewichte&& andere) noexcept
    : daten_(std::exchange(andere.daten_, nullptr)),
      laenge_(andere.laenge_),
      tensoren_(std::move(andere.tensoren_)) {}

Gewichte::~Gewichte() {
  if (daten_) munmap(const_cast<char*>(daten_), laenge_);
}

base::Result<void> Gewichte::kopf_lesen() {
  uint64_t kopf = 0;
  std::memcpy(&kopf, daten_, 8);  // little-endian, as the numbers themselves
  if (kopf > laenge_ - 8) return std::unexpected("die Datei ist abgeschnitten");
  const size_t rest = laenge_ - 8 - kopf;
  const auto json = base::Json::parse({daten_ + 8, kopf});
  if (!json) return std::unexpected(json.error());
  for (const auto& [name, wert] : json->members()) {
    if (name == "__metadata__") continue;
    const auto angabe = base::read_json<Angabe>(wert);
    if (!angabe) return std::unexpected(name + ": " + angabe.error().text());

    Matrix matrix;
    if (angabe->dtype == "F32")
      matrix.zahl = Matrix::Zahl::f32;
    else if (angabe->dtype == "F16")
      matrix.zahl = Matrix::Zahl::f16;
    else if (angabe->dtype == "BF16")
      matrix.zahl = Matrix::Zahl::bf16;
    else
      continue;  // the network misses it if it is one of its own
    const auto& grenzen = angabe->data_offsets;
    if (grenzen.size() != 2 || grenzen[0] > grenzen[1] || grenzen[1] > rest)
      return std::unexpected(name + " liegt nicht in der Datei");
    matrix.daten = daten_ + 8 + kopf + grenzen[0];
    matrix.zeilen = angabe->shape.empty() ? 1 : angabe->shape[0];
    matrix.spalten = 1;
    bool passt = true;
    for (size_t i = 1; i < angabe->shape.size(); ++i)
      passt = passt && !__builtin_mul_overflow(matrix.spalten, angabe->shape[i], &matrix.spalten);
    size_t bytes = Matrix::breite(matrix.zahl);
    passt = passt && !__builtin_mul_overflow(bytes, matrix.zeilen, &bytes) &&
            !__builtin_mul_overflow(bytes, matrix.spalten, &bytes);
    if (!passt || bytes != grenzen[1] - grenzen[0])
      return std::unexpected(name + " ist nicht so lang wie angegeben");
    tensoren_.insert_or_assign(name, matrix);
  }
  return {};
}

base::Result<Matrix> Gewichte::matrix(std::string_view name, size_t zeilen, size_t spalten) const {
  const auto gefunden = tensoren_.find(name);
  if (gefunden == tensoren_.end()) return std::unexpected(gezeigt(name, zeilen, spalten) + " fehlt");
  const Matrix& da = gefunden->second;
  if (da.zeilen != zeilen || da.spalten != spalten)
    return std::unexpected(gezeigt(name, da.zeilen, da.spalten) + " statt " + gezeigt("", zeilen, spalten));
  return da;
}

base::Result<std::vector<float>> Gewichte::reihe(std::string_view name, size_t laenge) const {
  const Matrix matrix = TRY(this->matrix(name, laenge, 1));
  std::vector<float> werte(laenge);
  matrix.auspacken(0, laenge, werte.data());
  return werte;
}

}  // namespace tamrek_diktat
