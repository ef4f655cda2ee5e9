#include <cmath>

#include "base/result.h"
#include "search/queue.h"
#include "search/worte.h"

namespace tamrek_search {
namespace {

// FNV-1a from a start value of its own; the vectors of an existing index depend on it.
uint64_t streuwert(std::string_view wort) {
  uint64_t h = 0x14650FB0739D0383;
  for (const char c : wort) h = (h ^ static_cast<unsigned char>(c)) * 0x100000001B3;
  return h;
}

}  // namespace

std::vector<float> embed_text(std::string_view text) {
  std::vector<float> vektor(demo_breite, 0.0f);
  jedes_wort(text, base::is_alnum, [&](std::string_view wort) {
    vektor[streuwert(base::lower(wort)) % demo_breite] += 1.0f;
    return true;
  });
  float n = 0;
  for (const float wert : vektor) n += wert * wert;
  if (n > 0)
    for (float& wert : vektor) wert /= std::sqrt(n);
  else
    vektor[0] = 1.0f;
  return vektor;
}

base::Result<Embedder::Vektoren, EmbedError> DemoEmbedder::embed(const std::vector<std::string>& texte,
                                                                 std::stop_token) {
  Vektoren vektoren;
  vektoren.reserve(texte.size());
  for (const std::string& text : texte) vektoren.push_back(embed_text(text));
  return vektoren;
}

}  // namespace tamrek_search
