#include "diktat/wortschatz.h"

#include "base/datei.h"
#include "base/record.h"
#include "base/result.h"
#include "base/unicode.h"

namespace tamrek_diktat {
namespace {

struct Zusatz {
  uint32_t id = 0;
  std::string content;
  bool special = false;
  FIELDS(id, content, special)
  DEFAULTED(special)
};
struct Modell {
  base::Json vocab;
  FIELDS(vocab)
};
struct Datei {
  std::vector<Zusatz> added_tokens;
  Modell model;
  FIELDS(added_tokens, model)
  DEFAULTED(added_tokens)
};

// Pieces are written with a visible character for each byte: itself where it is printable, else the next free
// one from U+0100.
std::string als_bytes(std::string_view stueck) {
  static const auto tafel = [] {
    std::unordered_map<char32_t, char> bytes;
    char32_t frei = 0x100;
    for (unsigned b = 0; b < 256; ++b) {
      const bool sichtbar = (b > 0x20 && b < 0x7f) || (b > 0xa0 && b != 0xad);
      bytes[sichtbar ? b : frei++] = static_cast<char>(b);
    }
    return bytes;
  }();
  std::string bytes;
  for (size_t i = 0; i < stueck.size();) {
    const auto gefunden = tafel.find(base::next_char(stueck, i));
    if (gefunden == tafel.end()) return std::string(stueck);
    bytes += gefunden->second;
  }
  return bytes;
}

}  // namespace

base::Result<Wortschatz> Wortschatz::oeffnen(const std::filesystem::path& datei) {
  const std::string text = TRY(base::datei_lesen(datei, angaben_hoechstens));
  const auto gelesen = base::from_json<Datei>(text);
  if (!gelesen) return std::unexpected(gelesen.error().text());
  if (!gelesen->model.vocab.is_object()) return std::unexpected("model.vocab is no object");

  Wortschatz wortschatz;
  for (const auto& [stueck, nummer] : gelesen->model.vocab.members()) {
    const auto zahl = nummer.uint64();
    if (!zahl || *zahl > UINT32_MAX) return std::unexpected("model.vocab: " + stueck);
    wortschatz.bytes_[static_cast<uint32_t>(*zahl)] = als_bytes(stueck);
    wortschatz.nummern_[stueck] = static_cast<uint32_t>(*zahl);
  }
  for (const Zusatz& zusatz : gelesen->added_tokens) {
    wortschatz.bytes_[zusatz.id] = zusatz.special ? "" : als_bytes(zusatz.content);
    wortschatz.nummern_[zusatz.content] = zusatz.id;
  }
  return wortschatz;
}

std::optional<uint32_t> Wortschatz::nummer(const std::string& stueck) const {
  const auto gefunden = nummern_.find(stueck);
  return gefunden == nummern_.end() ? std::nullopt : std::optional(gefunden->second);
}

std::string Wortschatz::text(std::span<const uint32_t> nummern) const {
  std::string text;
  for (const uint32_t nummer : nummern)
    if (const auto gefunden = bytes_.find(nummer); gefunden != bytes_.end()) text += gefunden->second;
  return base::valid_utf8(std::move(text));
}

}  // namespace tamrek_diktat
