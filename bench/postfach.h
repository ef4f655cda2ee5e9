#pragma once

#include <filesystem>
#include <stdexcept>
#include <string>

#include "base/bytes.h"
#include "post.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"

namespace bench {

template <class T, class E>
T ok(std::expected<T, E> ergebnis) {
  if (!ergebnis) throw std::runtime_error(ergebnis.error().text());
  if constexpr (!std::is_void_v<T>) return std::move(*ergebnis);
}

inline constexpr const char* konto = "eva.muster@firma-beispiel.de";

// A folder for a benchmark's files: the given one, which is kept, or one that goes with the object.
struct Ordner {
  std::filesystem::path pfad;
  bool behalten;

  explicit Ordner(std::string_view gegeben)
      : pfad(gegeben.empty()
                 ? std::filesystem::temp_directory_path() / ("tamrek-bench-" + base::random_uuid())
                 : std::filesystem::path(gegeben)),
        behalten(!gegeben.empty()) {
    std::filesystem::create_directories(pfad);
  }
  Ordner(const Ordner&) = delete;
  ~Ordner() {
    std::error_code egal;
    if (!behalten) std::filesystem::remove_all(pfad, egal);
  }
};

// Fills the store up to this many generated messages; those that are there stay.
inline void fuellen(tamrek_store::Store& store, uint64_t menge) {
  ok(ensure_account(store, konto, "Eva Muster"));
  ok(set_meta(store, "ms_konto", konto));
  ok(store.fuer_grosse_mengen());
  const uint64_t da = ok(message_count(store, konto));
  Post post;
  for (uint64_t i = 0; i < da; ++i) post.naechste();
  for (uint64_t i = da; i < menge;)
    ok(store.gebuendelt([&]() -> tamrek_store::Result<void> {
      for (int j = 0; j < 500 && i < menge; ++i, ++j)
        if (auto gut = upsert_message(store, post.naechste()); !gut) return gut;
      return {};
    }));
}

}  // namespace bench
